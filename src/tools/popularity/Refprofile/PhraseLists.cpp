#include "Refprofile/PhraseLists.h"
#include "JXSECmn/Tools.h"
#include "Refcore/Garbage.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/Waiting.h"
#include "zqListMgr/ListMgr.h"
#include "zqScanUtils/UrlParse.h"
#include "zqStSkins/Pictures.h"
#include <QMessageBox>

using namespace JXSECmn;
using namespace JXSEPhrases;
using namespace zqScanUtils;
using namespace zqStSkinCtrls;

namespace Refprofile {
namespace {

constexpr int LongestName = 252; // the database would cut it, which makes it another address

bool isWebScheme(const QString &scheme)
{
    return scheme.isEmpty() || scheme == u"http" || scheme == u"https";
}

QString normalizeCompetitor(const QString &entered)
{
    TUrlParse url;
    const QString address = UrlParse(url, WithoutSource(entered), uoAddress) && isWebScheme(url.Scheme) ? WithoutStartPage(UrlToUnicode(url, upPage | upPort | upNoLastSlash)) : QString();
    return address.size() > LongestName ? QString() : address;
}

class TErrorForm : public zqdlgs::TdlgSimple1
{
public:
    TErrorForm(const QStringList &entries, const QString &projectUrl)
        : TdlgSimple1(tr("One or more URLs are invalid"), tr("One or more URLs entered do not appear to be valid links in your domain"), 10001,
                      QDialogButtonBox::Ok)
    {
        setWindowTitle(tr("Incorrect URL entered"));
        auto errors = named("ErrorsEdit", new QPlainTextEdit(entries.join(u'\n')));
        errors->setReadOnly(true);
        errors->setTabChangesFocus(true);
        errors->setLineWrapMode(QPlainTextEdit::NoWrap);
        QTextCharFormat red;
        red.setForeground(QColor(0xC6, 0x28, 0x28));
        QTextCursor all(errors->document());
        all.select(QTextCursor::Document);
        all.mergeCharFormat(red);
        const QString site = RemoveHttpSlash(projectUrl).toHtmlEscaped();
        QLabel *forms = text(tr("<p>A page can be entered in three ways:</p><p>its full URL,<br><b>http://%1/page.html</b></p>"
                                "<p>the same without the scheme,<br><b>%1/page.html</b></p><p>or a path that begins with a slash,<br><b>/page.html</b></p>"
                                "<p>Any other combination and any external URL is rejected, and so is a path of more than %2 characters.</p>")
                                 .arg(site, QString::number(LongestName)));
        setContent(row({grow(group(tr("Invalid URLs"), grow(errors))), grow(group(tr("What's this?"), column({forms, stretch})))}));
        resize(680, 440);
    }
};

void keepOwnPages(TPhrases &pages, const QString &projectUrl)
{
    QStringList refused;
    for (TPhrase &page : pages) {
        const QString entered = std::exchange(page.Text, NormalizePage(projectUrl, page.Text));
        if (page.Text.isEmpty())
            refused += entered;
    }
    pages.removeIf([](const TPhrase &page) { return page.Text.isEmpty(); });
    if (!refused.isEmpty())
        TErrorForm(refused, projectUrl).exec();
}

// Lines arrive in the open dialog as the crawl finds them.
void crawlInto(TPhraseEditForm &dialog, zqListMgr::IListMgrSiteScan &scan, const Ref<core::InamedValues> &settings, const QString &projectUrl)
{
    constexpr int options = uoHost | uoPath | uoQuery | uoDropWww;
    TUrlParse site;
    UrlParse(site, projectUrl, options);
    QSet<QString> found;
    bool stopped = false;
    QString warning;
    {
        const zqDialogUtils::TWaiting waiting(dialog, tr("Retrieving URLs... Please wait.\r\n"), tr("Stop"), [&] { stopped = true, scan.StopScan(); });
        warning = scan.ScanSite(settings, [&](const QString &address) {
            TUrlParse url;
            UrlParse(url, address, options);
            UrlSkipBase(url, site);
            QString path = UrlToAnsi(url, upPath | upQuery);
            if (!path.startsWith(u'/'))
                path.prepend(u'/');
            if (url.Host.isEmpty() && !found.contains(path)) {
                found += path;
                QMetaObject::invokeMethod(&dialog, [&dialog, path] { dialog.AddLines(path); }, Qt::QueuedConnection);
            }
        });
    }
    if (found.isEmpty())
        warning = tr("No page of this site could be read at that address.");
    if (!warning.isEmpty() && !stopped)
        QMessageBox::information(&dialog, dialog.windowTitle(), warning);
}

void importFromSite(TPhraseFrame &list, zqListMgr::IListMgrFactory &factory, const QString &projectUrl)
{
    const auto scan = factory.NewSiteScan();
    const auto settings = NewNamedValues();
    settings->SetValue("c_attr_resourceurl", projectUrl);
    settings->SetValue("c_attr_level", 2);
    settings->SetValue("c_attr_ignore_www", true);
    if (!scan->EditScanSettings(settings))
        return;
    list.AddPhrasesByDialog([&](TPhraseEditForm &dialog) {
        QMetaObject::invokeMethod(&dialog, [&] { crawlInto(dialog, *scan, settings, projectUrl); }, Qt::QueuedConnection);
    });
}

TPhraseFrameConfig pagesConfig(const QString &projectUrl)
{
    return {
        .ColumName = tr("My pages"),
        .DataType = "page",
        .AddText = tr("Add pages manually"),
        .EditText = tr("Colors"),
        .EmptyText = tr("Please <a href='add'>add the pages</a> whose links you want to know."),
        .Dialog = {.Caption = tr("Pages"), .Header = tr("Enter URLs for link popularity check"), .Info = tr("Begin each URL on a new line."),
                   .MultiEdit = true, .NameText = tr("&URLs:"), .HelpContext = 10001},
        .EditHeader = tr("Edit URL color"),
        .OnPhrase = [projectUrl](TPhrases &pages) { keepOwnPages(pages, projectUrl); },
    };
}

TPhraseFrameConfig competitorsConfig()
{
    return {
        .ColumName = tr("Website"),
        .ShowDescription = true,
        .DataType = "competitor",
        .AddText = tr("Add manually"),
        .EditText = tr("Colors and Description"),
        .EmptyText = tr("Please <a href='add'>add the websites</a> of your competitors."),
        .Dialog = {.Caption = tr("Website"), .Header = tr("Add competing website"), .NameText = tr("&Website URL:"), .HelpContext = 10002,
                   .Normalize = normalizeCompetitor},
        .EditHeader = tr("Change website color or description"),
    };
}

TPhraseFrame *newList(const TProfEditOptions &options, const ReportStore &store)
{
    const int kind = Refcore::PhraseKindOf(options.Analysis);
    TPhraseFrameConfig config = kind == ptOwnPage ? pagesConfig(options.ProjectUrl) : competitorsConfig();
    config.PluginName = GetPluginName(store);
    config.ProjectId = options.ProjectGlobalId;
    config.Dialog.AreAddresses = true;
    config.AdvancedImport = [store, kind] {
        TPhrases phrases;
        for (const TImportedPhrase &row : ImportPhrases(store, kind))
            phrases += {.Text = row.Text, .Description = row.Description, .Mark = row.Mark, .Checked = row.Checked};
        return phrases;
    };
    if (options.Profile.Data.isEmpty())
        reg_SetBool(config.PluginName + "\\Profiles", QString("Confirm_Remove_%1_%2").arg(config.DataType).arg(config.ProjectId), true);

    const auto list = new TPhraseFrame(config);
    if (const auto lists = kind == ptOwnPage ? core::manager<zqListMgr::IListMgrFactory>("zqListMgr") : nullptr)
        list->AddImport(zqStSkins::icon("main/mimetypes/site"), tr("My site"), [list, lists, site = options.ProjectUrl] { importFromSite(*list, *lists, site); });
    return list;
}

// The dashboard shows counts of the deleted pages or competitors by other profiles, too.
void noteChange(TFib &fib, int project, int kind, const QList<int> &deleted)
{
    const auto isDeleted = [&](int id) { return deleted.contains(id); };
    for (TTextProfile &profile : db_GetProfiles(fib, Refcore::ProfileGroupOf(project, kind == ptOwnPage ? Refcore::scanMySite : Refcore::scanCompetitors))) {
        if (std::ranges::none_of(StringToIdsArray(Refcore::GetProfileParam(profile.Lines, "URLsChecked")), isDeleted))
            continue;
        Refcore::NoteProfileChange(profile.Lines);
        db_ProfileSave(fib, profile.Id, profile.Lines);
    }
}

} // namespace

QString NormalizePage(const QString &projectUrl, const QString &entered)
{
    constexpr int options = uoHost | uoScheme | uoCheckPort | uoDropWww;
    QString path = WithoutSource(entered.section(u'#', 0, 0));
    TUrlParse site, page;
    UrlParse(site, projectUrl, options);
    if (path.startsWith(u'/')) {
        // Statistics list the pages of "/shop/" with that folder.
        if (const QString below = site.Path.size() > 1 ? NormalizePage(projectUrl, site.Host + path) : QString(); !below.isEmpty())
            return below;
    } else {
        if (!UrlParse(page, path, options) || !isWebScheme(page.Scheme) || page.Host != site.Host)
            return {};
        const auto isBelow = [&] {
            if (site.Path.endsWith(u'/'))
                site.Path.chop(1);
            return QString(page.Path + u'/').startsWith(site.Path + u'/', Qt::CaseInsensitive); // as Windows' servers do
        };
        if (!isBelow()) { // browsers show "/été/", WordPress writes "/%c3%a9t%c3%a9/", and the project has "/%C3%A9t%C3%A9/"
            UrlParse(site, projectUrl, options | uoPath);
            UrlParse(page, path, options | uoPath);
            if (!isBelow())
                return {};
        }
        path = page.Path.size() == site.Path.size() ? QString(u'/') : page.Path.sliced(site.Path.size());
        if (!page.Query.isNull())
            path += u'?' + page.Query;
    }
    while (path.size() > 1 && path.endsWith(u'/') && !path.contains(u'?'))
        path.chop(1);
    if (path.size() > LongestName) // each Cyrillic letter has six characters in links
        path = UrlNormW(path, uoPath | uoQuery, upPath | upQuery);
    return path.size() > LongestName ? QString() : path;
}

TStoredPhrases::TStoredPhrases(const TProfEditOptions &options, const ReportStore &store)
    : List(newList(options, store)), m_store(store), m_kind(Refcore::PhraseKindOf(options.Analysis))
{
}

void TStoredPhrases::Load(const QList<int> &checked)
{
    TFib fib("SEDATA");
    const QSet<int> isChecked(checked.begin(), checked.end());
    TPhrases phrases;
    for (const TDescription &row : db_LoadPhrases(fib, m_store, m_kind))
        phrases += {.Text = row.Name, .Description = row.Description, .Mark = row.Image, .Checked = isChecked.contains(row.Id), .Id = row.Id};
    List->SetPhrases(phrases);
    if (phrases.isEmpty()) // the home page; the own site, for comparison
        List->AddPhrases({{.Text = m_kind == ptOwnPage ? QString(u'/') : GetProjectUrl(m_store), .Checked = false}});
}

TStoredPhrases::TSaved TStoredPhrases::Save(TFib &fib) const
{
    constexpr TDescription::TState states[] = {TDescription::Stored, TDescription::New, TDescription::Changed, TDescription::Deleted};
    TDescriptions rows;
    QList<int> deleted;
    for (const TPhrase &phrase : List->Phrases()) {
        if (phrase.State == TPhrase::Dropped)
            continue;
        if (phrase.State == TPhrase::Deleted)
            deleted += phrase.Id;
        rows += {.Id = phrase.Id, .Name = phrase.Text, .Description = phrase.Description, .Image = phrase.Mark, .Checked = phrase.Checked,
                 .State = states[phrase.State]};
    }
    Refcore::DeleteResults(fib, deleted);
    noteChange(fib, GetProjectLocalId(m_store), m_kind, deleted);
    TSaved saved{db_SavePhrase(fib, m_store, m_kind, rows), {}};
    for (const TDescription &row : std::as_const(rows)) {
        if (row.Checked)
            saved.Checked += row.Id;
    }
    std::ranges::sort(saved.Checked);
    return saved;
}

} // namespace Refprofile
