#include "Refprofile/uRefprofile.h"
#include "Crawlcommon/ScannerConsts.h"
#include "JXSECmn/Values.h"
#include "Refcore/Garbage.h"
#include "Refprofile/PhraseLists.h"
#include "Refprofile/uSEFrame.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqdlgs/TypedText.h"
#include <QMessageBox>

using namespace JXSECmn;
using namespace Refcore;
using namespace zqStSkinCtrls;

namespace Refprofile {
namespace {

struct TAnalysis
{
    TScanCode code;
    int helpContext;
    const char *header, *info;
    bool rank = false, exclude = false;
};

const TAnalysis &analysisOf(TScanCode code)
{
    static constexpr TAnalysis all[] = {
        {scanMySite, 10003, QT_TR_NOOP("Set up a profile to monitor the link popularity of your site"),
         QT_TR_NOOP("Set up or edit a profile to be run when you check your link popularity")},
        {scanCompetitors, 10004, QT_TR_NOOP("Set up a profile to monitor the link popularity of competition"),
         QT_TR_NOOP("Set up or edit a profile to check the link popularity of your competition")},
        {scanLinkingPages, 10005, QT_TR_NOOP("Set up a profile to analyze inbound links"),
         QT_TR_NOOP("Set up or edit a profile to see who links to your Web pages"), true, true},
        {scanLinkTexts, 10006, QT_TR_NOOP("Set up a profile to analyze the text of your inbound links"),
         QT_TR_NOOP("Set up or edit a profile used for inbound link text analysis"), false, true},
        {scanLinkingSites, 10007, QT_TR_NOOP("Set up a profile for linking sites overview"),
         QT_TR_NOOP("Set up or edit a profile to be run when you analyze linking sites"), true}};
    return *std::ranges::find(all, code, &TAnalysis::code);
}

ReportStore storeOf(const TProfEditOptions &options)
{
    const int project = DezariProjectId(options.ProjectUrl);
    RememberSite(options.ProjectGlobalId, options.ProjectUrl); // all data of a project begin with a profile
    const ReportStore store = zqDataStore::CreateDataStore();
    SetPluginName(store, "Dezari");
    SetPluginCode(store, toolLinks);
    SetReportCode(store, TabOfScan(options.Analysis));
    SetProjectGlobalId(store, options.ProjectGlobalId);
    SetProjectLocalId(store, project);
    SetProjectUrl(store, options.ProjectUrl);
    SetProfileId(store, options.Profile.Id);
    return store;
}

QString commaList(const QList<int> &ids)
{
    QStringList texts;
    for (const int id : ids)
        texts += QString::number(id);
    return texts.join(u',');
}

class TRefprofileForm : public zqdlgs::TdlgSimple3
{
public:
    explicit TRefprofileForm(const TProfEditOptions &options);
    std::optional<int> ShowModal() { return exec() ? m_changedId : std::nullopt; }
    void accept() override;
    void reject() override;

private:
    enum { EnginesTab, PhrasesTab, RulesTab };
    QLayout *rulesPage();
    void updateControls();
    bool isComplete();
    bool masksAreValid();
    void save(QStringList lines);
    QString checkedOnlyName() const { return m_ofCompetitors ? "CompetitionCheckedStatus" : "URLsCheckedStatus"; }

    const TProfEditOptions m_options;
    const TAnalysis &m_analysis = analysisOf(m_options.Analysis);
    const bool m_ofCompetitors = IsOfCompetitors(m_options.Analysis);
    const ReportStore m_store = storeOf(m_options);
    const QStringList m_loaded = Crawlcommon::SplitCommaText(m_options.Profile.Data);
    bool m_rank = m_analysis.rank && StringToIdsArray(GetProfileParam(m_loaded, "SEsChecked")).contains(seTrafficRank);
    std::optional<int> m_changedId;

    TSEFrame *m_engines;
    TStoredPhrases m_phrases{m_options, m_store};
    QStringList m_domains = GetProfileParam(m_loaded, "DBDomainFilter").split(u'\n');
    QPlainTextEdit *m_excluded = nullptr;
    QTabWidget *m_tabs;
    QLabel *m_summary = named("lblConfig", new QLabel), *m_incomplete = named("lblConfigRed", styled("red", new QLabel));
    QCheckBox *m_checkedOnly = named("cbCheckedOnly", new QCheckBox(tr("Show checked &only")));
};

TRefprofileForm::TRefprofileForm(const TProfEditOptions &options)
    : TdlgSimple3(tr(analysisOf(options.Analysis).header), tr(analysisOf(options.Analysis).info), HelpContextOf(options.Analysis)), m_options(options)
{
    const zqDialogUtils::Splash loading(tr("Loading profile. Please wait..."), options.Owner);
    setObjectName("RefprofileForm");
    if (options.Owner)
        setParent(options.Owner->window(), windowFlags());
    setWindowTitle(tr("Profile manager") + " - " + options.Profile.Name);

    const QString sources = !options.Sources ? "" : IsCountScan(options.Analysis) ? "count" : "links";
    m_engines = named("SePage", new TSEFrame({.ProjectGlobalId = options.ProjectGlobalId, .ProjectUrl = options.ProjectUrl, .Majestic = sources,
                                              .Gwt = options.Sources}));
    m_engines->setProperty("helpContext", 10008);
    named(m_ofCompetitors ? "CompPage" : "PagePage", m_phrases.List)->setProperty("helpContext", m_ofCompetitors ? 10002 : 10001);
    QList<Tab> pages{{tr("Select search engines"), column({m_engines})}, {m_ofCompetitors ? tr("Add competition") : tr("Add pages"), column({m_phrases.List})}};
    if (m_analysis.exclude || (m_analysis.rank && CanAskRank(seTrafficRank)))
        pages.append({tr("Set scan rules"), rulesPage()});
    m_tabs = named("TabControl", tabs(pages));
    setContent(column({grow(m_tabs), m_summary, m_incomplete}), {m_checkedOnly});

    m_engines->Load(m_loaded);
    m_phrases.Load(StringToIdsArray(GetProfileParam(m_loaded, "URLsChecked")));
    m_phrases.List->SetCheckedOnly(TibStrToBool(GetProfileParam(m_loaded, checkedOnlyName()), false));
    m_engines->OnChange = m_phrases.List->OnChange = [this] { updateControls(); };
    connect(m_tabs, &QTabWidget::currentChanged, this, &TRefprofileForm::updateControls);
    connect(m_checkedOnly, &QCheckBox::clicked, this, [this](bool only) {
        m_tabs->currentIndex() == EnginesTab ? m_engines->SetCheckedOnly(only) : m_phrases.List->SetCheckedOnly(only);
    });
    for (QPushButton *each : m_tabs->findChildren<QPushButton *>())
        each->setAutoDefault(false);
    updateControls();
    m_engines->setFocus();
    resize(840, 600);
    zqUtils::storePlacement(this, "Dezari\\UI\\Profile");
}

QLayout *TRefprofileForm::rulesPage()
{
    QList<LayoutItem> items;
    if (m_analysis.rank && CanAskRank(seTrafficRank)) {
        const QString note = m_analysis.code == scanLinkingSites ? u' ' + tr("(for Summary report only)") : QString();
        items += named("cbAlexaRank", editor(m_rank, tr("Get Alexa Traffic &Rank of linking domains") + note));
    }
    if (!m_analysis.exclude)
        return column(items << stretch);
    m_excluded = named("ScanEdit", editor(m_domains));
    m_excluded->setProperty("helpContext", 10050);
    items += grow(field(tr("&Domains to exclude from the analysis, each on a new line:"), m_excluded, tr("(e.g. forum.example.com or *.example.com)")));
    return column(items << row({JXSEPhrases::HelpLink(tr("More examples"), 10050), stretch}));
}

void TRefprofileForm::updateControls()
{
    const int engines = m_engines->CheckedCount(), phrases = m_phrases.List->CheckedCount(), unconfigured = m_engines->UnconfiguredCount();
    QStringList counts{tr("Search Engines - %1").arg(engines), (m_ofCompetitors ? tr("Competitors - %1") : tr("Web pages - %1")).arg(phrases)};
    if (unconfigured)
        counts += tr("Unconfigured services - %1").arg(unconfigured);
    const bool complete = engines && phrases && !unconfigured;
    for (QLabel *label : {m_summary, m_incomplete}) {
        label->setText(counts.join(", ") + u'.');
        label->setVisible(complete == (label == m_summary));
    }

    const int tab = m_tabs->currentIndex();
    m_checkedOnly->setVisible(tab != RulesTab);
    m_checkedOnly->setEnabled(tab == EnginesTab ? engines : phrases);
    m_checkedOnly->setChecked(tab == EnginesTab ? engines && m_engines->CheckedOnly() : m_phrases.List->CheckedOnly());
}

bool TRefprofileForm::isComplete()
{
    const struct { bool fails; int tab; QString text; } checks[] = {
        {!m_engines->CheckedCount(), EnginesTab, tr("No search engines checked!")},
        {!m_phrases.List->CheckedCount(), PhrasesTab, m_ofCompetitors ? tr("No competing websites checked!") : tr("No web pages checked!")},
        {m_engines->UnconfiguredCount() > 0, EnginesTab, tr("Unconfigured services - %1").arg(m_engines->UnconfiguredCount())}};
    const auto failed = std::ranges::find_if(checks, [](const auto &check) { return check.fails; });
    if (failed == std::end(checks))
        return true;
    m_tabs->setCurrentIndex(failed->tab);
    QMessageBox::warning(this, tr("Warning"), tr("Required information is missing:\n\n%1\n\nPlease enter these data to save the profile.").arg(failed->text));
    failed->tab == EnginesTab ? m_engines->setFocus() : m_phrases.List->setFocus();
    return false;
}

bool TRefprofileForm::masksAreValid()
{
    if (!m_excluded)
        return true;
    for (const QString &line : m_excluded->toPlainText().split(u'\n')) {
        if (line.trimmed().isEmpty() || IsSiteMask(line.trimmed()))
            continue;
        m_tabs->setCurrentIndex(RulesTab);
        tellWrong(m_excluded, tr("\"%1\" is neither a domain nor a mask of domains.").arg(plain(line.trimmed())));
        return false;
    }
    return true;
}

void TRefprofileForm::save(QStringList lines)
{
    if (m_rank)
        SetProfileParam(lines, "SEsChecked", commaList(QList<int>{seTrafficRank} + StringToIdsArray(GetProfileParam(lines, "SEsChecked"))));
    if (m_excluded)
        SetProfileParam(lines, "DBDomainFilter", m_excluded->toPlainText());

    TFib fib("SEDATA");
    const TFibOpen open(fib);
    const TStoredPhrases::TSaved phrases = m_phrases.Save(fib);
    SetProfileParam(lines, "URLsChecked", commaList(phrases.Checked));
    SetProfileParam(lines, checkedOnlyName(), TibBoolToStr(m_phrases.List->CheckedOnly()));
    const bool changed = phrases.Changed || lines != m_loaded;
    if (changed)
        NoteProfileChange(lines);
    int id = m_options.Profile.Id;
    if (id && db_ProfileLoad(fib, id)) // another window may have deleted it
        db_ProfileSave(fib, id, lines);
    else
        id = db_ProfileSave(fib, JXSECmn::ProfileGroupOf(m_store), m_options.Profile.Name, lines, m_options.Profile.Image);
    db_SetActiveProfile(fib, m_store, id, lines);
    m_changedId = changed || id != m_options.Profile.Id ? std::optional(id) : std::nullopt;
}

void TRefprofileForm::reject()
{
    const bool hasDomains = m_excluded && m_excluded->blockCount() > 1 && m_excluded->document()->isModified();
    if (zqdlgs::MayDrop(this, m_phrases.List->HasTyped() || hasDomains))
        TdlgSimple3::reject();
}

void TRefprofileForm::accept()
{
    if (!isComplete() || !masksAreValid())
        return;
    try {
        QStringList lines = m_loaded;
        const TSEFrame::TSaved engines = m_engines->Save(lines);
        if (engines == TSEFrame::VerificationCancelled)
            return reject();
        if (engines == TSEFrame::Failed)
            return;
        save(lines);
        TdlgSimple3::accept();
    } catch (const Exception &error) {
        QMessageBox::critical(this, tr("Error"), tr("The profile could not be saved: %1").arg(error.text()));
    }
}

} // namespace

int HelpContextOf(TScanCode analysis)
{
    return analysisOf(analysis).helpContext;
}

std::optional<int> CreateRefprofile(const TProfEditOptions &options)
{
    return TRefprofileForm(options).ShowModal();
}

} // namespace Refprofile
