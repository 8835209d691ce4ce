/*
 * Keeps an application's settings as named variables, loads and saves them by group, and shows
 * their pages in a dialog. LoadParams fills the variables and remembers each value as Saved;
 * saving writes those that differ from it. Codings and masks are used while loading, so they must
 * be set before. When the dialog saves, its pages go first, and the owner stores the variables
 * once no page has refused.
 */
#include "zqStBaseConfig/uBaseConfig.h"
#include "platform/objects/Exception.h"
#include "core/StoredSettings.h"
#include <QTimer>

namespace zqStBaseConfig {

TzqBaseConfig::TzqBaseConfig(TzqMainConfig &owner, const QString &caption, const TzqBaseConfig *above) : Owner(owner), Caption(caption), Above(above)
{
    owner.m_pages += this;
}

void TzqMainConfig::add(const QString &name, TVar var)
{
    if (m_vars.contains(name))
        throw Exception(QObject::tr("There is a setting \"%1\" already.").arg(name));
    m_vars.insert(name, std::move(var));
}

auto TzqMainConfig::find(const QString &name) -> TVar &
{
    if (!m_vars.contains(name))
        throw Exception(QObject::tr("There is no setting \"%1\".").arg(name));
    return m_vars[name];
}

// The variable stands for the stored names with this ending, and its value is a map of them: for
// "Width", both "ListWidth" and "TreeWidth".
void TzqMainConfig::AddParamMask(const QString &ending, QVariantMap &values)
{
    AddVars(ending, values);
    find(ending).IsMask = true;
}

void TzqMainConfig::SetCoding(const QString &name, TCoding toStored, TCoding fromStored)
{
    find(name).ToStored = std::move(toStored);
    find(name).FromStored = std::move(fromStored);
}

void TzqMainConfig::LoadParams(const TConfigParams &params)
{
    m_params = params;
    QHash<QString, QVariantMap> groups;
    for (const auto &[name, var] : m_vars.asKeyValueRange()) {
        const QString group = groupOf(var);
        // A group is read once, however many variables share it.
        if (!groups.contains(group))
            groups[group] = core::ReadGroup(params.Project, group);
        QVariant value = groups[group].value(name);
        if (var.IsMask) {
            QVariantMap matching = groups[group];
            matching.removeIf([ending = name](QVariantMap::iterator each) { return !each.key().endsWith(ending); });
            value = matching.isEmpty() ? var.Default : matching;
        }
        SetParams(name, var.FromStored ? var.FromStored(value) : value);
        // Taken from the variable, not from storage, so a value that was converted or replaced by
        // its default doesn't count as modified.
        var.Saved = var.Get();
    }
}

void TzqMainConfig::save(const QStringList &names)
{
    QMap<QString, QVariantMap> groups;
    for (const QString &name : names) {
        const TVar &var = find(name);
        const QVariant value = var.Get();
        if (value == var.Saved)
            continue;
        QVariantMap &group = groups[groupOf(var)];
        if (var.IsMask) {
            // Old names get an invalid value first, then the current map goes over them. From {a,
            // b} to {b, c}, a stays invalid while b and c carry their values.
            for (const QString &old : var.Saved.toMap().keys())
                group[old] = {};
            group.insert(value.toMap());
        } else {
            group[name] = var.ToStored ? var.ToStored(value) : value;
        }
    }
    // Comes before Saved is renewed: if writing throws, the variables still count as modified.
    if (!groups.isEmpty())
        core::WriteGroups(m_params.Project, groups);
    for (const QString &name : names)
        find(name).Saved = GetParams(name);
}

void TzqMainConfig::SaveParams()
{
    save(m_vars.keys());
}

bool TzqMainConfig::Modified() const
{
    return std::ranges::any_of(m_vars, [](const TVar &var) { return var.Get() != var.Saved; });
}

// An unknown name gives an invalid value here, while SetParams throws.
QVariant TzqMainConfig::GetParams(const QString &name) const
{
    const auto var = m_vars.constFind(name);
    return var == m_vars.cend() ? QVariant() : var->Get();
}

void TzqMainConfig::SetParams(const QString &name, const QVariant &value)
{
    const TVar &var = find(name);
    QVariant fitting = value;
    // The default decides the type: for a number, "12" is converted, while "abc" or a missing
    // value gives the default.
    var.Set(fitting.convert(var.Default.metaType()) ? fitting : var.Default);
}

void TzqMainConfig::OnlyThisSave(const QString &name, const QVariant &value)
{
    SetParams(name, value);
    // Other changed variables stay unsaved and still count as modified.
    save({name});
}

Tfrm_zqBaseConfig::Tfrm_zqBaseConfig(const QList<TzqBaseConfig *> &pages) : m_shown(pages)
{
    // A page finds its parent here only if the page above it came earlier in the list.
    QHash<const TzqBaseConfig *, QTreeWidgetItem *> items;
    for (TzqBaseConfig *page : pages)
        items[page] = add(page->Caption, page->CreateFrame(), items.value(page->Above));

    // Each signal restarts the timer, so several in a row end in one call of OnChange.
    const auto later = new QTimer(this); // when the control has done its work
    later->setSingleShot(true);
    later->callOnTimeout([this] {
        if (OnChange)
            OnChange();
    });
    // Reaches the controls that exist now, so the pages' frames must have been made before;
    // controls added later are not followed.
    const auto follow = [&]<class Control, class... Arguments>(void (Control::*signal)(Arguments...)) {
        for (Control *control : findChildren<Control *>())
            connect(control, signal, later, [later] { later->start(); });
    };
    follow(&QAbstractButton::clicked);
    follow(&QLineEdit::textChanged);
    follow(&QComboBox::currentIndexChanged);
    follow(&QComboBox::activated);
    follow(&QSpinBox::valueChanged);
}

bool Tfrm_zqBaseConfig::SaveParams()
{
    // The first page that refuses is opened, and nothing is stored by the owner.
    for (TzqBaseConfig *page : m_shown) {
        if (!page->SaveParams()) {
            open(page->Caption);
            return false;
        }
    }
    // Needs at least one page, and takes the first one's owner as the owner of them all.
    m_shown.first()->Owner.SaveParams();
    return true;
}

} // namespace zqStBaseConfig
