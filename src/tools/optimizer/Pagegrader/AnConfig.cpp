// The analyser's page of the settings dialog.
#include "Gradecommon/AnCache.h"
#include "Gradecommon/AnData.h"
#include "Pagegrader/CheckBoxes.h"
#include "platform/system/Application.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoNav/SettingsPages.h"
#include <QMessageBox>

namespace Pagegrader {

using namespace Gradecommon;
using namespace zqStSkinCtrls;

namespace {

// The left margin sets dependent options off below the box that they belong to.
QWidget *indented(QLayout *layout)
{
    QWidget *made = panel(layout);
    layout->setContentsMargins(24, 0, 0, 0);
    return made;
}

// Edits the settings through members: Load or a reset hands settings to show, which fills the
// members and then builds both pages with editors on them, and Save writes what the members hold.
class TAnConfigFrm : public QWidget
{
public:
    explicit TAnConfigFrm(QWidget *parent);
    void Load();
    void Save();

private:
    void show(const TAnSettings &settings);
    QLayout *generalPage();
    QLayout *cachePage();

    zqVaxoNav::TSettingsPages *m_pages = new zqVaxoNav::TSettingsPages;
    TAnCache m_cache{platform::programFile(_AnCacheFolder)};
    TAnSettings m_settings;
    // The names double as entries of TAnSettings::Dictionaries, so they must stay untranslated;
    // only the labels go through tr.
    std::vector<std::pair<QString, bool>> m_languages{{"French", false}, {"Russian", false}, {"Spanish", false}};
    std::map<QString, bool> m_cached; // by the cache's parameters
    int m_days = 0;
};

TAnConfigFrm::TAnConfigFrm(QWidget *parent) : QWidget(parent)
{
    helped(3003, this);
    // Takes effect at once, as the defaults are saved right after they are shown. The user's
    // choices are cleared before show, which reads the flags and the days back from m_cache.
    QPushButton *reset = button(tr("Reset to default"), [this] {
        m_cache.UserParams.clear();
        m_cache.LifeTime = TAnCache({}).LifeTime;
        show({});
        Save();
    });
    setLayout(fill(column({grow(m_pages), row({named("SetDefaultBtn", reset), stretch})})));
}

void TAnConfigFrm::Load()
{
    // Must precede show, which copies the cache's flags and days into the members.
    m_cache.ReadUserParams();
    show(GetAnSettings());
}

void TAnConfigFrm::show(const TAnSettings &settings)
{
    // The old pages go before the members change, and the new ones are built last, because their
    // editors start from the members' values.
    m_pages->clear();
    m_settings = settings;
    for (auto &[language, used] : m_languages)
        used = settings.Dictionaries.contains(language);
    for (const QString &name : {_AnCacheMYOFFTHEPAGE, _AnCacheCOMPETITORS, _AnCacheCOMPONTHEPAGE, _AnCacheCOMPOFFTHEPAGE})
        m_cached[name] = m_cache.GetUserNameValueB(name, true);
    m_days = m_cache.LifeTime;

    QTreeWidgetItem *all = m_pages->addOverview(tr("Optimization settings"), {
        text(tr("General"), "bold"),
        text(tr("Configure the options for the off-page analysis, including intelligent analysis (morphology, syntax), backlinks theme "
                "analysis, and the maximum backlinks count.")),
        text(tr("Cache"), "bold"),
        text(tr("To build reports faster, Sorvane caches some data on your hard drive. In this section, you may clear this cache to "
                "retrieve the fresh data again."))});
    m_pages->add(tr("General"), generalPage(), all);
    m_pages->add(tr("Cache"), cachePage(), all);
}

QLayout *TAnConfigFrm::generalPage()
{
    // Shown for information only: the box is fixed, has no flag in m_languages, and Save doesn't
    // look at it.
    auto english = named("EnglishCB", new QCheckBox(tr("English (default)")));
    english->setChecked(true);
    english->setEnabled(false);
    QHBoxLayout *boxes = row({english});
    for (auto &[language, used] : m_languages)
        boxes->addWidget(named(qPrintable(language + "CB"), editor(used, tr(qPrintable(language)))));
    boxes->addStretch();
    QWidget *languages = indented(column({text(tr("Analyze morphology and syntax using the specified language dictionaries:")), boxes,
        text(tr("Note: select only those languages you really need: with each, more words count as forms of one another."), "hint_text")}));
    QWidget *backLinks = indented(column({named("BLThemeCB", editor(m_settings.AnalyzeBLTheme, tr("Backlinks theme"))),
        form({{tr("Maximum backlinks count:"), row({helped(3113, named("MaxBLSpin", editor(m_settings.MaxBackLinksCnt, 1, 300))), stretch})}})}));
    QCheckBox *morphology = editor(m_settings.UseMorpho, tr("Use intelligent analysis for optimization (morphology, syntax)"));
    QCheckBox *analysis = editor(m_settings.AnalyzeBackLinks, tr("Backlinks analysis"));
    // Each main box is tied to the panel of options below it, which is why the panels are made
    // first.
    return column({group(tr("General"), {column({enables(helped(3111, named("MorphoCB", morphology)), {languages}), languages}),
                                         column({enables(helped(3112, named("BackLinksCB", analysis)), {backLinks}), backLinks})}),
                   stretch});
}

QLayout *TAnConfigFrm::cachePage()
{
    // Indexing m_cached gives the editor the very flag that Save stores under the same name.
    const auto box = [this](const char *name, const QString &parameter, const QString &text) {
        return named(name, editor(m_cached[parameter], text));
    };
    QCheckBox *own = helped(3114, box("myOffThePageCB", _AnCacheMYOFFTHEPAGE, tr("Cache off-the-page factors of 'my site' pages")));
    QCheckBox *others = helped(3115, box("CompCB", _AnCacheCOMPETITORS, tr("Cache competitors' data")));
    QCheckBox *onPage = box("CompOnThePageCB", _AnCacheCOMPONTHEPAGE, tr("Cache on-the-page factors"));
    QCheckBox *offPage = box("CompOffThePageCB", _AnCacheCOMPOFFTHEPAGE, tr("Cache off-the-page factors"));
    // Keeps at least one kind chosen. With only onPage checked, a click clears it, both are then
    // off, and the expression checks it again. The signal is clicked, which setChecked doesn't
    // send, so the handler doesn't call itself.
    for (QCheckBox *each : {onPage, offPage})
        connect(each, &QCheckBox::clicked, each, [=] { each->setChecked(each->isChecked() || (!onPage->isChecked() && !offPage->isChecked())); });
    QWidget *kinds = helped(3115, indented(column({onPage, offPage})));
    QWidget *lifeTime = helped(3116, panel(fill(form({{tr("Do not delete cached data within"),
                                                       row({named("CacheActiveSpeenEdit", editor(m_days, 1, 31)), tr("day(s)"), stretch})}}))));
    // The number of days can be edited while either cache is in use, so one checked box is enough.
    const auto update = [=] { lifeTime->setEnabled(own->isChecked() || others->isChecked()); };
    for (QCheckBox *each : {own, others})
        connect(each, &QCheckBox::toggled, lifeTime, update);
    // toggled reports only changes, so the state at opening has to be set here.
    update();
    // Acts right after the confirmation and doesn't wait for Save.
    QPushButton *clear = named("ClearCacheBtn", button(tr("Clear cache"), [this] {
        if (QMessageBox::question(this, "Sorvane", tr("Do you really want to clear cache?")) == QMessageBox::Yes)
            m_cache.ClearCache();
    }));
    return column({group(tr("Cache"), {
        column({text(tr("These settings only affect optimization reports."), "gray_text"),
                own, enables(others, {kinds}), kinds, lifeTime}),
        row({clear, stretch})}), stretch});
}

void TAnConfigFrm::Save()
{
    // The days and flags go into m_cache first, since SaveUserParams is given nothing else to
    // store from.
    m_cache.LifeTime = m_days;
    for (const auto &[name, on] : m_cached)
        m_cache.SetUserNameValueB(name, on);
    m_cache.SaveUserParams();
    // Starting from the default list drops the languages that are no longer checked. With French
    // and Spanish checked, the result is the default entries followed by these two.
    m_settings.Dictionaries = TAnSettings().Dictionaries;
    for (const auto &[language, used] : m_languages) {
        if (used)
            m_settings.Dictionaries += language;
    }
    WriteSettingsToDB(m_settings);
    SubscribeGrammar();
}

using TAnalyserConfig = core::PageConfigurator<TAnConfigFrm>;

} // namespace
} // namespace Pagegrader

// C linkage keeps the exported name unmangled, so it can be looked up by name. The second argument
// isn't used.
extern "C" Ref<core::IPluginExtension> CreatePluginConfigurator(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Pagegrader::TAnalyserConfig>(helper);
}
