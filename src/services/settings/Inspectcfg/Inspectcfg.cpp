// The audit's page of the settings dialog.
#include "Inspectcfg/AuditSettings.h"
#include "Inspectcfg/Editors.h"
#include "core/Coreinst.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/Hubcfg.h"
#include "platform/objects/ClassTable.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoNav/SettingsPages.h"
#include <QPointer>
#include <QRegularExpression>
#include <QScopeGuard>

namespace Inspectcfg {

using namespace zqStSkinCtrls;
using platform::Registry;

namespace {

const QString DefaultProfile = QStringLiteral("default"), LastProfileName = QStringLiteral("LastProfile");

// The box is tied to `value` by reference, so what is passed must live as long as the box. Here
// these are fields of m_edited.
QSpinBox *number(const char *name, int &value, int least, int most, int step = 1)
{
    QSpinBox *box = named(name, editor(value, least, most));
    box->setSingleStep(step);
    return box;
}

// An empty answer means that the expression is valid, as TMaskList::check() expects. It tests the
// text without "(?g)", the same form that ScriptSearchMask() hands out.
QString problemOfExpression(const QString &expression)
{
    const QRegularExpression pattern(PlainExpression(expression));
    return pattern.isValid() ? QString() : tr("This is not a valid regular expression: %1.").arg(pattern.errorString());
}

// The pages edit m_edited in place: their editors are made with references to its fields, and
// Record() later takes the values from there without asking the widgets. Show() has to come before
// Record(), because it creates the three mask lists that Record() goes through. It may be called
// again, and then builds the pages anew.
class TAuditGenCfgBox : public zqVaxoNav::TSettingsPages
{
public:
    explicit TAuditGenCfgBox(QWidget *owner) : TSettingsPages(owner) { setProperty("helpContext", 25042); }

    void Show(const TAuditGenReg &record);
    TAuditGenReg Record(); // throws Abort when it has told of a mistake

private:
    QLayout *limitsPage();
    QLayout *evaluationPage();
    QWidget *slowGroup();
    QLayout *scriptsPage();
    QLayout *webPagesPage();
    QLayout *formsPage();

    TAuditGenReg m_edited;
    TMaskList *m_simple = nullptr, *m_expressions = nullptr, *m_extensions = nullptr;
};

void TAuditGenCfgBox::Show(const TAuditGenReg &record)
{
    clear();
    // Copied before the pages are built, since the editors take their first values from m_edited.
    // The member itself must stay in place while they exist; a record local to this method would
    // be gone too early.
    m_edited = record;
    QTreeWidgetItem *const scan = addOverview(tr("Scan rules"), {
        text(tr("How far Radovoz goes on a site, where it looks for links, and what it reports as deep, small, old or slow. "
                "These settings apply to all projects."))});
    add(tr("Limits"), limitsPage(), scan);
    add(tr("Page evaluation"), evaluationPage(), scan);
    add(tr("Script scanning"), scriptsPage(), scan);
    add(tr("Web pages"), webPagesPage(), scan);
    QTreeWidgetItem *const afterwards = addOverview(tr("Post-scan rules"), {
        text(tr("What Radovoz does with the forms and broken links that it has found, and what goes into its reports."))});
    add(tr("HTML forms"), formsPage(), afterwards);
    add(tr("Reports"), column({
        group(tr("Reports"), column({helped(5812, named("repIncludeHelp", editor(m_edited.repIncludeHelp, tr("Include help &topics in reports"))))})),
        stretch}), afterwards);
    add(tr("Miscellaneous"), column({
        group(tr("Miscellaneous"), column({
            helped(5813, named("ScanBadAfter", editor(m_edited.ScanBadAfter, tr("&Rescan broken links before scan completion")))),
            helped(5814, named("IgnoreCookies", editor(m_edited.IgnoreCookies, tr("&Ignore cookies"))))})),
        stretch}), afterwards);
}

QLayout *TAuditGenCfgBox::limitsPage()
{
    // The buttons are addressed by their TScanLimit further down, so a choice stays tied to its
    // number box even if the texts change their order.
    const auto extent = radios(m_edited.ScanLimit, {{tr("Scan &entire site"), slEntireSite}, {tr("Scan no &deeper than"), slDepth},
                                                    {tr("Scan no &more than"), slPages}});
    QSpinBox *depth = number("ScanDeep", m_edited.ScanDeep, 1, 99), *pages = number("ScanLinks", m_edited.ScanLinks, 1, 10000, 10);
    // Changing a number also chooses the limit that it belongs to: turning the depth from 10 to 11
    // selects the second button even if the entire site was chosen. The boxes have their first
    // values before this is connected, so building the page doesn't change the stored choice.
    connect(depth, &QSpinBox::valueChanged, extent[slDepth], [button = extent[slDepth]] { button->setChecked(true); });
    connect(pages, &QSpinBox::valueChanged, extent[slPages], [button = extent[slPages]] { button->setChecked(true); });
    auto *grid = new QGridLayout;
    grid->setSpacing(8);
    grid->addWidget(named("rbEntireSite", extent[slEntireSite]), 0, 0);
    grid->addWidget(named("rbDepth", extent[slDepth]), 1, 0);
    grid->addWidget(depth, 1, 1);
    grid->addWidget(text(tr("links away from the initial page")), 1, 2);
    grid->addWidget(named("rbPages", extent[slPages]), 2, 0);
    grid->addWidget(pages, 2, 1);
    grid->addWidget(text(tr("pages")), 2, 2);
    grid->setColumnStretch(2, 1);

    QSpinBox *size = number("StopNeedSize", m_edited.StopNeedSize, 1, 10000, 10);
    auto *stop = enables(named("StopNeed", editor(m_edited.StopNeed, tr("&Stop loading the file when its size exceeds"))), {size});
    return column({helped(5801, group(tr("Scan limits"), grid)),
                   helped(5802, group(tr("Files other than web pages"), row({stop, size, tr("Kb"), stretch}))), stretch});
}

QLayout *TAuditGenCfgBox::evaluationPage()
{
    // Label, words, number, unit: each in its column.
    const auto addLine = [](QGridLayout *grid, int context, const QString &label, const QString &words, QSpinBox *value, QWidget *unit) {
        // Taken once for the whole line. After the first addWidget() the count is one higher, and
        // the other cells would slip into the next row.
        const int line = grid->rowCount();
        auto *caption = helped(context, new QLabel(label));
        // The ampersand in a label's text makes a shortcut, and the buddy is where it puts the
        // focus: the one of "&Deep:" leads to its number box.
        caption->setBuddy(value);
        grid->addWidget(caption, line, 0);
        grid->addWidget(helped(context, new QLabel(words)), line, 1);
        grid->addWidget(helped(context, value), line, 2);
        grid->addWidget(helped(context, unit), line, 3);
        grid->setColumnStretch(3, 1);
        grid->setSpacing(8);
    };
    // Each length has its own unit, kept as a bool where true stands for characters. By default
    // the keywords are the one length counted in words.
    const auto unit = [](const char *name, bool &inCharacters) {
        return panel(row({named(name, choice(inCharacters, {{tr("characters"), true}, {tr("words"), false}})), stretch}));
    };
    auto *kinds = new QGridLayout, *lengths = new QGridLayout;
    addLine(kinds, 5803, tr("&Deep:"), tr("more than"), number("DeepPage", m_edited.DeepPage, 1, 99), text(tr("links away")));
    addLine(kinds, 5804, tr("&Small:"), tr("less than"), number("SmallPage", m_edited.SmallPage, 0, 99), text(tr("Kb")));
    addLine(kinds, 5805, tr("&New:"), tr("modified no earlier than"), number("NewPage", m_edited.NewPage, 1, 52), text(tr("weeks ago")));
    addLine(kinds, 5806, tr("O&ld:"), tr("created earlier than"), number("OldPage", m_edited.OldPage, 1, 12), text(tr("months ago")));
    // The steps of 20 and 50 apply to the arrows only; any whole number within the range can be
    // typed.
    addLine(lengths, 5808, tr("&TITLE length:"), tr("no more than"), number("MaxLenTitle", m_edited.MaxLenTitle, 0, 999, 20),
            unit("LenTitleInChar", m_edited.LenTitleInChar));
    addLine(lengths, 5808, tr("&META Description length:"), tr("no more than"), number("MaxLenDesc", m_edited.MaxLenDesc, 0, 500, 50),
            unit("LenDescInChar", m_edited.LenDescInChar));
    addLine(lengths, 5808, tr("META &Keywords length:"), tr("no more than"), number("MaxLenKW", m_edited.MaxLenKW, 0, 1024, 50),
            unit("LenKWInChar", m_edited.LenKWInChar));
    return column({group(tr("Pages"), kinds), slowGroup(), group(tr("Titles and META tags"), lengths), stretch});
}

// Shows what the chosen size and speed come to, and stores the time in the record as well. With
// the defaults, 2048 KB at 256 KB per second take 8 seconds: the label says 00:00:08, SlowPageTime
// becomes 8/86400 of a day, and the size is also shown as 2097152 bytes.
QWidget *TAuditGenCfgBox::slowGroup()
{
    Choices<int> speeds;
    for (const TSpeed &speed : SpeedTable())
        speeds += {speed.listText, int(speeds.size())};
    QSpinBox *size = number("SlowPageSize", m_edited.SlowPageSize, 1, 99999, 5);
    QComboBox *speed = named("SlowPageSpeed", choice(m_edited.SlowPageSpeed, speeds));
    QLabel *bytes = named("lblSlowBytes", new QLabel), *time = named("SlowPageTime", new QLabel);
    const auto estimate = [=, this] {
        // Cut to whole seconds, for the label and the stored time alike: 2100 KB at 256 KB per
        // second are 8.2 and count as 8.
        const auto seconds = qint64(m_edited.SlowPageSize / ConnectionSpeed(m_edited.SlowPageSpeed).kilobytesPerSecond);
        m_edited.SlowPageTime = double(seconds) / 86400;
        time->setText(FormatClock(seconds));
        bytes->setText(tr("Kb (%1 bytes)").arg(m_edited.SlowPageSize * qint64(1024)));
    };
    // The estimate reads m_edited and not the boxes, so the new value must be stored there before
    // it runs. Qt calls slots in the order of their connection, so these have to be connected
    // after the editors are made. The label is the context, which ends the connections when it is
    // deleted.
    connect(size, &QSpinBox::valueChanged, time, estimate);
    connect(speed, &QComboBox::currentIndexChanged, time, estimate);
    // Nothing has changed yet, so no signal would fill the labels. This also puts a freshly
    // calculated SlowPageTime in place of the one loaded.
    estimate();
    return helped(5807, group(tr("Slow"), form({{tr("&Page larger than"), row({size, bytes, stretch})},
                                                {tr("Connection sp&eed"), row({speed, stretch})},
                                                {tr("Estimated download time"), time}})));
}

// Simple masks and expressions share one place on the page, and the box for advanced masks decides
// which of the two lists is visible. Both stay in m_edited, so switching back and forth loses
// neither; ScriptSearchMask() later picks the one in force.
QLayout *TAuditGenCfgBox::scriptsPage()
{
    // May end with this method, because offerDefault() keeps copies of the lists.
    const TAuditGenReg defaults;
    m_simple = new TMaskList(m_edited.ScriptSearchSimple, {"ScriptSearchSimple", "ssAdd", "ssEdit", "ssDelete", "ssClear"});
    m_simple->offerDefault("ssDefault", tr("Default"), defaults.ScriptSearchSimple);
    m_expressions = new TMaskList(m_edited.ScriptSearchAdv, {"ScriptSearchAdv", "saAdd", "saEdit", "saDelete", "saClear"});
    m_expressions->offerDefault("saDefault", tr("Default"), defaults.ScriptSearchAdv);
    auto *advanced = named("ScriptAdvanced", editor(m_edited.ScriptAdvanced, tr("Set ad&vanced script masks")));
    const auto showList = [this](bool isAdvanced) {
        m_simple->setHidden(isAdvanced);
        m_expressions->setHidden(!isAdvanced);
    };
    connect(advanced, &QCheckBox::toggled, this, showList);
    auto *syntax = named("lnkSyntax", link(tr("Syntax of regular expressions"), [] { core::Host()->openHelp("RegExp.chm"); }));
    auto *scan = enables(named("AllowScanScript", editor(m_edited.AllowScanScript, tr("&Scan for URLs in scripts"))),
                         {advanced, m_simple, m_expressions, syntax});
    QWidget *sheet = group(tr("Script scanning"), grow(column({scan, advanced, grow(m_simple), grow(m_expressions), row({syntax, stretch})})));
    // toggled() comes only with a change, so the first state has to be set by hand. Otherwise both
    // lists would be visible at first.
    showList(m_edited.ScriptAdvanced);
    return column({grow(helped(5809, sheet))});
}

QLayout *TAuditGenCfgBox::webPagesPage()
{
    m_extensions = new TMaskList(m_edited.WebPagesExt, {"WebPagesExt", "wpAdd", "wpEdit", "wpDelete", "wpClear"});
    m_extensions->offerDefault("wpDefault", tr("Default"), TAuditGenReg().WebPagesExt);
    return column({grow(helped(5810, group(tr("Web pages"), grow(column({
        text(tr("Files with these extensions are web pages, as is everything that the server sends as HTML.")), grow(m_extensions)})))))});
}

// The boxes edit the ch_ fields, which remember what is ticked even where a box is disabled. The
// values that count, without the ch_, are worked out in Record(). Only frmRealInput depends on no
// other box and is edited directly.
QLayout *TAuditGenCfgBox::formsPage()
{
    auto *save = named("frmSave", editor(m_edited.ch_frmSave, tr("Sa&ve data which has been entered into forms")));
    auto *clear = named("frmClear", editor(m_edited.ch_frmClear, tr("C&lear data that has been entered into forms before the scan")));
    auto *use = named("frmUseExist", editor(m_edited.ch_frmUseExist, tr("&Use saved data")));
    // Clearing makes sense only together with saving, and using saved data only if it isn't
    // cleared first. Disabling a box leaves its tick alone, so it comes back as it was when the
    // box is enabled again.
    const auto enable = [=] {
        clear->setEnabled(save->isChecked());
        use->setEnabled(save->isChecked() && !clear->isChecked());
    };
    connect(save, &QCheckBox::toggled, use, enable);
    connect(clear, &QCheckBox::toggled, use, enable);
    // Sets the first state, before either box has been toggled.
    enable();
    return column({helped(5811, group(tr("HTML forms"), column({
        named("frmPrompt", editor(m_edited.ch_frmPrompt, tr("&Suggest filling out forms that have been found"))),
        save,
        row({space(24), column({clear, use}), stretch}),
        named("frmRealInput", editor(m_edited.frmRealInput, tr("&Forms are <FORM> tags with input fields")))}))), stretch});
}

// Works in a fixed order: take what is being typed, check it, copy m_edited, then tidy the copy.
// The page keeps showing what the user entered, while the caller gets the values in force.
TAuditGenReg TAuditGenCfgBox::Record()
{
    // A mask whose editor is still open isn't in m_edited yet. Without this, saving straight after
    // typing would miss it.
    for (TMaskList *list : {m_simple, m_expressions, m_extensions})
        list->EndLabelEdit();
    // Expressions are checked only when they are in force, so a wrong one in the hidden or
    // disabled list doesn't keep the user from saving. check() has shown the message by the time
    // of the Abort.
    if (m_edited.AllowScanScript && m_edited.ScriptAdvanced && !m_expressions->check(problemOfExpression))
        throw Abort();
    TAuditGenReg record = m_edited;
    // Turns "*.aspx" into ".aspx", the form of the default endings. Only a star at the start goes,
    // and the expressions are left out, since there a star is part of the syntax.
    for (QStringList *endings : {&record.ScriptSearchSimple, &record.WebPagesExt}) // "*.aspx"
        endings->replaceInStrings(QRegularExpression("^\\*"), QString());
    record.frmPrompt = record.ch_frmPrompt;
    record.frmSave = record.ch_frmSave;
    // Follows the same rules as the enabling of the boxes, and in this order, because each line
    // builds on the ones before. With all three ticked, saving and clearing hold and frmUseExist
    // is false. With only saving unticked all three are false, though the other ch_ fields stay
    // true for the next time.
    record.frmClear = record.ch_frmClear && record.frmSave;
    record.frmUseExist = record.ch_frmUseExist && record.frmSave && !record.frmClear;
    return record;
}

// Connects the page with the store. CreatePage() comes first, then Load() fills the page and
// Save() or SaveTo() stores what it shows; these fail with a message if there is no page.
// GetRecord() reads the store directly and needs none.
class TInspectcfg : public Object<IInspectcfg, core::IPluginConfigurator, core::IPluginExtension, core::IHelperReceiver>
{
public:
    Guid GetIID() const override { return core::IPluginConfigurator::iid; }
    Ref<core::IPluginHelper> GetPluginHelper() const override { return m_helper; }
    void SetHelper(const Ref<core::IPluginHelper> &helper) override { m_helper = helper; }

    QWidget *CreatePage(QWidget *owner) override { return m_page = new TAuditGenCfgBox(owner); }
    // The record is read while the list of profiles is locked. If reading throws, the page keeps
    // its old contents and the lock is released.
    void Load(const QString &) override { withProfiles([this] { page().Show(Registry2Record()); }); }
    void Save() override { SaveTo(DefaultProfile); }
    void SaveTo(const QString &last) override
    {
        // Taken before the lock, as it may stop to show the user a mistake, and other threads
        // shouldn't wait for the answer. If it throws Abort, nothing has been written and no
        // message goes out.
        const TAuditGenReg record = page().Record();
        withProfiles([&] {
            SetLastProfile(last);
            Record2Registry(record);
        });
        // Posted after the lock is released and only if both writes went well, so listeners who
        // read the settings get the new ones.
        core::EventManager()->Channel(SettingsChannel)->Post(self(), 0);
    }

    QString ProfileID() const override { return DefaultProfile; }
    QString ProfileCaption() const override { return tr("<default>"); }
    TAuditGenReg GetRecord() const override { return Registry2Record(); }
    QString RegRadovoz() const override { return zqBase::RegPomviaRootKey() + u'\\' + PluginName; }
    QString LastProfile() const override { return orDefault(Registry::value(profilesKey(RegRadovoz()), LastProfileName, QString()).toString()); }
    void SetLastProfile(const QString &profile) override { write(profilesKey(RegRadovoz()), LastProfileName, orDefault(profile)); }
    QString GetProjectLastProfile(const QString &) const override { return DefaultProfile; }
    // Writes the name under the project's Profiles key and the two texts in the profile's own key
    // below it, such as Profiles\default for an empty name. An empty text leaves the stored value
    // as it was instead of erasing it.
    void SetProjectLastProfile(const QString &projectKey, const QString &general, const QString &plugin, const QString &profile) override
    {
        const QString key = profilesKey(projectKey);
        write(key, LastProfileName, orDefault(profile));
        if (!general.isEmpty())
            write(key + u'\\' + orDefault(profile), QStringLiteral("profile.general"), general);
        if (!plugin.isEmpty())
            write(key + u'\\' + orDefault(profile), QStringLiteral("profile.plugin"), plugin);
    }

private:
    static QString orDefault(const QString &profile) { return profile.isEmpty() ? DefaultProfile : profile; }
    static QString profilesKey(const QString &key) { return key + QStringLiteral("\\Profiles"); }
    static void write(const QString &key, const QString &name, const QString &value)
    {
        // Puts a message that names the key in place of the registry's own exception, whatever its
        // cause.
        try {
            Registry::setValue(key, name, value);
        } catch (const Exception &) {
            throw Exception(tr("The registry key \"%1\" is not found. Please check if the Radovoz settings match those you configured, or try "
                               "restarting Radovoz. If the error persists, please contact Sorvane Support Team.").arg(key));
        }
    }
    TAuditGenCfgBox &page() const
    {
        // The pointer is null before CreatePage() and again after the owner has deleted the page,
        // so the other methods go through here instead of using m_page directly.
        if (!m_page) {
            throw Exception(tr("Frame could not be created. Please restart Sorvane and try your operation again. If the error persists, please "
                               "contact Sorvane Support Team."));
        }
        return *m_page;
    }
    // Runs `work` while this thread holds a read lock on the audit's key. The list that comes back
    // isn't needed; the call is made for the lock.
    void withProfiles(const std::function<void()> &work) const
    {
        const auto provider = core::manager<Hubcfg::IHubcfgProvider>(QStringLiteral("Hubcfg"));
        provider->LockProfilesList(RegRadovoz(), Hubcfg::lmRead);
        // Unlocks on the same thread, as ProfileLocks requires, and also when `work` throws;
        // otherwise a later writer would wait forever. The guard uses `provider` by reference and
        // is declared after it, so it runs while that still exists.
        const auto unlock = qScopeGuard([&] { provider->UnLockProfilesList(RegRadovoz()); });
        work();
    }

    Ref<core::IPluginHelper> m_helper;
    // The page is a child of the widget that CreatePage() was given. QPointer turns null when the
    // page is deleted, where a plain pointer would dangle.
    QPointer<TAuditGenCfgBox> m_page;
};

// Does its work by being constructed when the module is loaded. Nothing here refers to it by name,
// yet without it the factory for TInspectcfg wouldn't be handed over.
const platform::ClassEntry entry("{86977B2F-9B60-4AF5-BB7A-C8585124C6C6}", [] { return std::make_shared<TInspectcfg>(); });

} // namespace
} // namespace Inspectcfg
