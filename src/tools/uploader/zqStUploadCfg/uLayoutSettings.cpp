/*
 * Keeps the file list's colours by mask and builds the page that edits them. The colours lie in
 * one map under the mask's name plus a suffix for font or background. The page's widget changes
 * that map directly, then rebuilds its list from it, which also selects a row and refreshes the
 * colour buttons. ColorOf turns a stored number into a colour to paint with.
 */
#include "zqStSkins/cssColors.h"
#include "zqStUploadCfg/Pages.h"
#include <QApplication>
#include <QColorDialog>
#include <QListWidget>
#include <QPainter>

using namespace zqStSkinCtrls;

namespace zqStUploadCfg {
namespace {

// The suffixes make the map's keys, as in "*.css fnt_Color". Both must end in "_Color", the mask
// under which the map is registered.
const QString Font = QStringLiteral(" fnt_Color"), Background = QStringLiteral(" bkg_Color");
// These stay in the list even without colours in the map, and Delete is disabled for them. They
// are parts of the stored keys, so they are not translated.
const QStringList FixedEntries{"Normal files", "Folders", "Hidden files"};

class Tfrm_LayoutCfg : public QWidget
{
public:
    explicit Tfrm_LayoutCfg(QVariantMap &colors) : m_colors(colors)
    {
        m_mask->setAccessibleName(tr("Mask"));
        m_mask->setPlaceholderText(QStringLiteral("*.css"));
        const auto add = named("btnAddMask", button(tr("&Add"), [this] { addMask(); }));
        setLayout(zqStSkinCtrls::fill(column({grow(group(tr("Mask files  (*.htm*)"), {
            row({grow(m_mask), add, m_delete}),
            grow(m_list),
            row({QString(tr("Font")), m_font, space(8), QString(tr("Background")), m_background, stretch, m_defaults}),
        }))})));
        connect(m_mask, &QLineEdit::returnPressed, add, &QPushButton::click); // before it presses the dialog's OK
        connect(m_list, &QListWidget::currentRowChanged, this, [this] { showEntry(); });
        connect(m_list, &QListWidget::itemDoubleClicked, this, [this] { m_mask->setText(entry()); });
        // Filled after the connections are made, so that selecting the first row already runs
        // showEntry.
        fill({});
    }

private:
    QString entry() const { return m_list->currentItem() ? m_list->currentItem()->text() : QString(); }
    // A name without a stored colour falls back to window text on window.
    QColor color(const QString &name, const QString &kind) const { return ColorOf(m_colors.value(name + kind, kind == Font ? clWindowText : clWindow).toInt()); }

    void fill(const QString &chosen)
    {
        QStringList names = FixedEntries;
        // Names are found by their background key alone, so an entry must have both keys;
        // setColors and the defaults write them as a pair.
        for (const QString &key : m_colors.keys()) {
            if (key.endsWith(Background))
                names += key.chopped(Background.size());
        }
        names.removeDuplicates();
        names.sort(Qt::CaseInsensitive);
        // Clearing also drops the current row. Setting it again below therefore signals a change
        // even for the same row, and the buttons get their new colours.
        m_list->clear();
        for (const QString &name : std::as_const(names)) {
            const auto item = new QListWidgetItem(name, m_list);
            item->setForeground(color(name, Font));
            item->setBackground(color(name, Background));
        }
        // A name that isn't found has index -1, which becomes row 0.
        m_list->setCurrentRow(qMax(0, int(names.indexOf(chosen))));
    }

    void showEntry()
    {
        m_delete->setEnabled(!FixedEntries.contains(entry()));
        for (const auto &[picker, kind] : {std::pair(m_font, Font), {m_background, Background}}) {
            QPixmap sample(32, 32);
            sample.fill(zqStSkins::HTMLToColor("edge"));
            // A field of 28 by 28 leaves a border of 2 pixels in the edge colour. The painter is a
            // temporary that ends with this statement, before the pixmap is made into an icon.
            QPainter(&sample).fillRect(2, 2, 28, 28, color(entry(), kind));
            picker->setIcon(sample);
        }
    }

    void setColors(const QString &name, int font, int background)
    {
        m_colors[name + Font] = font;
        m_colors[name + Background] = background;
        fill(name);
    }

    void pick(const QString &kind)
    {
        const QColor chosen = QColorDialog::getColor(color(entry(), kind), this);
        if (!chosen.isValid())
            return;
        // Red goes into the lowest byte and blue into the third: red 0, green 0x80 and blue 0xC0
        // give 0xC08000. ColorOf takes them apart in the same order.
        m_colors[entry() + kind] = qMax(1, chosen.blue() << 16 | chosen.green() << 8 | chosen.red()); // 0 would switch the rule off
        fill(entry());
    }

    void addMask()
    {
        const QString mask = m_mask->text().trimmed();
        // A mask already there is just selected, so adding it again doesn't reset its colours.
        if (m_colors.contains(mask + Background))
            fill(mask);
        else if (!mask.isEmpty())
            setColors(mask, clWindowText, clWindow);
    }

    void deleteMask()
    {
        // Taken before fill selects the first row. With row 4 of five deleted, four remain and
        // min(4, 3) selects row 3, the new last one.
        const int row = m_list->currentRow();
        m_colors.remove(entry() + Font);
        m_colors.remove(entry() + Background);
        fill({});
        m_list->setCurrentRow(std::min(row, m_list->count() - 1)); // a further Delete must not meet the list's first
    }

    // Belongs to the configuration and must outlive this widget; edits reach it at once, before a
    // save.
    QVariantMap &m_colors;
    QLineEdit *const m_mask = named("edMask", new QLineEdit);
    QListWidget *const m_list = named("lstColors", new QListWidget);
    QPushButton *const m_delete = named("btnDeleteMask", button(tr("&Delete"), [this] { deleteMask(); }));
    QToolButton *const m_font = toolButton({}, tr("Font"), [this] { pick(Font); });
    QToolButton *const m_background = toolButton({}, tr("Background"), [this] { pick(Background); });
    QPushButton *const m_defaults = button(tr("Default colors"), [this] { setColors(entry(), clWindowText, clWindow); });
};

class TUplLayoutCfg : public TzqBaseConfig
{
public:
    explicit TUplLayoutCfg(TMainUploaderCfg &config) : TzqBaseConfig(config, tr("Interface")), m_values(config.Values)
    {
        const std::pair<QStringList, int> defaults[] = {
            {{"Normal files", "Folders"}, clWindowText},
            {{"Hidden files"}, clGrayText},
            {{"*.htm*", "*.asp", "*.sml", "*.cfm", "*.swf", "*.cfml"}, 0xC08000},
            {{"*.php*", "*.phtml", "*.pl", "*.pm"}, 0x408080},
            {{"*.wml", "*.xml"}, 0x408000},
        };
        for (const auto &[names, font] : defaults) {
            for (const QString &name : names)
                m_values.Colors.insert({{name + Font, font}, {name + Background, int(clWindow)}});
        }
        // Masks are added by the user, so their names can't be registered one by one; the shared
        // ending stands for them.
        config.AddParamMask("_Color", m_values.Colors);
        config.AddVars("ShowHidden", m_values.ShowHidden);
        config.AddVars("LocalStartDir", m_values.LocalStartDir);
    }

    QLayout *CreateFrame() override
    {
        return column({editor(m_values.ShowHidden, tr("Show hidden files")), grow(new Tfrm_LayoutCfg(m_values.Colors))});
    }

private:
    TUploaderSettings &m_values;
};

} // namespace

QColor ColorOf(int stored)
{
    // Numbers from zero up are plain colours with red lowest. Negative ones name a role and follow
    // the palette or skin; a role other than window or grey text gets the normal ink.
    if (stored >= 0)
        return {stored & 0xFF, stored >> 8 & 0xFF, stored >> 16 & 0xFF};
    return stored == clWindow ? QApplication::palette().color(QPalette::Base) : zqStSkins::HTMLToColor(stored == clGrayText ? "ink3" : "ink");
}

TPage LayoutSettingsPage(TMainUploaderCfg &config)
{
    return std::make_unique<TUplLayoutCfg>(config);
}

} // namespace zqStUploadCfg
