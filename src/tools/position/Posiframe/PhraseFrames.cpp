// The pages of keywords and of competitors.
#include "JXSECmn/Tools.h"
#include "JXSEPhrases/uPhraseFrame.h"
#include "JXSEHttpPageScan/MetaKeywords.h"
#include "platform/threads/Worker.h"
#include "Posicore/Profile.h"
#include "Posiframe/Posiframe.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqDataStore/uIdStoreTools.h"
#include "zqDialogUtils/Waiting.h"
#include "zqScanUtils/UrlParse.h"
#include "zqStSkins/Pictures.h"
#include <QMessageBox>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using JXSEPhrases::TPhrase;
using JXSEPhrases::TPhrases;
using Posicore::TProfileDocument;
using zqDataStore::IIdStore;

namespace Posiframe {
namespace {

// Used as the competitor dialog's Normalize function. Text that doesn't parse as an address gives
// an empty string. Otherwise the result is rebuilt from the parsed parts, without a last slash and
// without a start page, so that different spellings of one site come closer to a single text.
QString NormalizeSiteUrl(const QString &text)
{
    using namespace zqScanUtils;
    TUrlParse url;
    return UrlParse(url, WithoutSource(text), uoAddress) ? WithoutStartPage(UrlToUnicode(url, upPage | upNoLastSlash)) : QString();
}

// Where a page's phrases lie in the document.
struct TPhraseKind
{
    // Pointers to members of the document let one page class serve both lists: `list` reads the
    // records and `put` stores one and returns its id. `selection` is the child of the profile
    // that holds the check marks under those ids.
    QList<Posicore::TPhrase> (TProfileDocument::*list)() const;
    int (TProfileDocument::*put)(const Posicore::TPhrase &);
    int selection;
    JXSECmn::TPhraseType import;
};
const TPhraseKind keywords{&TProfileDocument::Keywords, &TProfileDocument::PutKeyword, Posicore::field::SelectedKeywords, JXSECmn::ptKeyword};
const TPhraseKind competitors{&TProfileDocument::Competitors, &TProfileDocument::PutCompetitor, Posicore::field::SelectedCompetitors,
                              JXSECmn::ptCompetitor};

// The path is the same for both kinds: load() copies active records and their check marks into the
// list widget, the user changes them there, and Save() writes them back. Until Save() runs, the
// document stays as it was.
class TPhrasePage : public TSetupFrame
{
public:
    TPhrasePage(const TPhraseKind &kind, const TSetupParams &params, JXSEPhrases::TPhraseFrameConfig config);

    void Save(TProfileDocument &document, const Ref<IIdStore> &profile) override;
    QStringList CheckedNames() const override;
    bool CheckedOnly() const override { return List->CheckedOnly(); }
    void SetCheckedOnly(bool only) override { List->SetCheckedOnly(only); }
    bool HasTyped() const override { return List->HasTyped(); }
    QMap<QString, int> ImportedVisits() const override { return m_visits; }

    // Public because the functions that create the pages add an import or a first phrase to it
    // after construction.
    JXSEPhrases::TPhraseFrame *List;

private:
    TPhrases load(const Ref<IIdStore> &profile) const;
    TPhrases importFromTools();

    // Only a reference, so the kind has to outlive the page; both kinds are constants at namespace
    // level.
    const TPhraseKind &m_kind;
    const TSetupParams m_params;
    // Filled by importFromTools(), keyed by the text as it was imported. A later import overwrites
    // the count of the same text, and nothing here takes an entry out when its phrase leaves the
    // list.
    QMap<QString, int> m_visits;
};

TPhrasePage::TPhrasePage(const TPhraseKind &kind, const TSetupParams &params, JXSEPhrases::TPhraseFrameConfig config) : m_kind(kind), m_params(params)
{
    // The settings that both kinds share are added here, before the list is built from the
    // configuration.
    config.PluginName = u"Zarazi"_s;
    config.ProjectId = params.ProjectGlobalId;
    config.AdvancedImport = [this] { return importFromTools(); };
    List = new JXSEPhrases::TPhraseFrame(config);
    if (params.Profile)
        List->SetPhrases(load(params.Profile));
    // Connected after SetPhrases(), so filling the list can't be reported as a change by the user.
    List->OnChange = [this] { changed(); };
    setLayout(fill(column({List})));
    setFocusProxy(List);
}

TPhrases TPhrasePage::load(const Ref<IIdStore> &profile) const
{
    // Check marks are kept apart from the phrases, in the profile: the phrases belong to the
    // document, and each profile has its own selection. An id without a value reads as unchecked.
    const auto selection = profile->GetChild(m_kind.selection);
    TPhrases phrases;
    for (const Posicore::TPhrase &each : (TProfileDocument(zqDataStore::IdStore_Root(profile)).*m_kind.list)()) {
        if (each.Active) { // a deleted one comes back in Save(), by its text
            phrases += {.Text = each.Text, .Description = each.Name, .Mark = each.Mark, .Checked = selection->GetValue(each.Id).toBool(),
                        .Subdomains = each.Subdomains, .Mirrors = each.Mirrors, .Id = each.Id};
        }
    }
    return phrases;
}

// Matches by text as well as by id, because the document may have gained entries since the list
// was loaded. The records that aren't in the list are left alone.
void TPhrasePage::Save(TProfileDocument &document, const Ref<IIdStore> &profile)
{
    // Stored texts and those of the list must go through the same function, or equal phrases would
    // miss each other and be stored twice.
    const auto keyOf = [this](const QString &text) { return JXSEPhrases::KeyOf(text, m_kind.import == JXSECmn::ptCompetitor); };
    QHash<QString, Posicore::TPhrase> byText;
    for (const Posicore::TPhrase &each : (document.*m_kind.list)()) {
        // An active record wins over an inactive one with the same key, in whichever order they
        // come. With inactive 3 and active 7, the entry is 7 either way: 7 replaces 3, but 3
        // doesn't replace 7. An inactive one is kept only if there is nothing else, so that its id
        // can be used again.
        if (const QString key = keyOf(each.Text); each.Active || !byText.contains(key))
            byText[key] = each;
    }
    const auto selection = profile->GetChild(m_kind.selection);
    for (const TPhrase &phrase : List->Phrases()) {
        // A dropped phrase gets neither a record nor a check mark.
        if (phrase.State == TPhrase::Dropped)
            continue;
        Posicore::TPhrase record{.Id = phrase.Id, .Text = phrase.Text, .Mark = phrase.Mark, .Active = phrase.IsActive(),
                                 .Name = phrase.Description, .Subdomains = phrase.Subdomains, .Mirrors = phrase.Mirrors};
        // Only a newly added phrase looks for an existing record. It takes over that record's id,
        // so typing a deleted phrase again doesn't make a second entry. The mark of an active
        // record is kept if the user chose none; that of an inactive one isn't brought back.
        if (const auto known = byText.constFind(keyOf(phrase.Text)); phrase.State == TPhrase::Added && known != byText.cend()) {
            record.Id = known->Id;
            if (known->Active && record.Mark == JXSEPhrases::NoMark)
                record.Mark = known->Mark;
        }
        // A stored phrase hasn't been changed in the list, so its record isn't written and newer
        // values in the document remain. For the others the id comes from the put function, as a
        // new phrase has none before that.
        const int id = phrase.State == TPhrase::Stored ? phrase.Id : (document.*m_kind.put)(record);
        if (phrase.State == TPhrase::Deleted)
            document.NoteChange(m_kind.selection, id);
        // An unchecked phrase is written as an empty value rather than as false; load() reads both
        // as unchecked.
        selection->SetValue(id, phrase.Checked ? QVariant(true) : QVariant());
    }
}

// Reads the list and not the profile, so choices that haven't been saved yet count too.
QStringList TPhrasePage::CheckedNames() const
{
    QStringList names;
    for (const TPhrase &phrase : List->Phrases()) {
        if (phrase.Checked)
            names += phrase.Text;
    }
    return names;
}

TPhrases TPhrasePage::importFromTools()
{
    TPhrases phrases;
    // For report 2 and profile 5 this gives "Zarazi_2_5".
    const QString own = u"Zarazi_%1_%2"_s.arg(m_params.Report).arg(m_params.ProfileId); // each report counts its profiles from 1
    for (const auto &row : JXSECmn::ImportPhrases(own, m_params.ProjectGlobalId, m_kind.import)) {
        phrases += {.Text = row.Text, .Description = row.Description, .Mark = row.Mark, .Checked = row.Checked};
        // Tests whether there is a count, not whether it is above zero: a count of 0 is kept,
        // while a row without one adds no entry.
        if (row.Visits)
            m_visits[row.Text] = *row.Visits;
    }
    return phrases;
}

// Both fields are tied to their editors, and importMetaKeywords() reads them once the dialog has
// been accepted.
class TMetaKeywordsForm : public zqdlgs::TdlgSimple3
{
public:
    explicit TMetaKeywordsForm(const QString &site) : TdlgSimple3(tr("Get keywords from web pages"), {}, 4003), Addresses{site}
    {
        setWindowTitle(tr("META Keywords scanner"));
        auto lines = named("Edit", editor(Addresses));
        lines->setLineWrapMode(QPlainTextEdit::NoWrap);
        lines->setProperty("texts", QVariant::fromValue(zqUtils::Texts::Addresses));
        setContent(column({
            grow(field(tr("Enter Web addresses to extract META Keywords from:"), lines)),
            named("cbScanLinks", editor(ScanLinks, tr("Also scan top-level links for META Keywords tags"))),
        }));
        lblInfo()->hide();
        // Blank lines alone don't enable OK. The call below sets the first state, since the text
        // was there before the signal was connected; an empty site therefore starts with OK
        // disabled.
        const auto update = [this, lines] { button(QDialogButtonBox::Ok)->setEnabled(!lines->toPlainText().trimmed().isEmpty()); };
        connect(lines, &QPlainTextEdit::textChanged, this, update);
        update();
        lines->setFocus();
    }

    QStringList Addresses;
    bool ScanLinks = false;
};

void importMetaKeywords(JXSEPhrases::TPhraseFrame &list, const QString &site)
{
    TMetaKeywordsForm form(site);
    if (!form.exec())
        return;
    QList<JXSEHttpPageScan::TMetaKeyword> found;
    // These locals are shared with the worker by reference and are used again after the block, so
    // they are declared outside it.
    std::stop_source stop;
    QStringList unread;
    int result = 0;
    {
        // The block closes the waiting window before any message box or dialog appears. The scan
        // must be finished by then, too, because its callback writes to that window.
        const QString text = tr("Scanning META Keywords... Please wait.\n");
        zqDialogUtils::TWaiting waiting(list, text, tr("Stop"), [&] { stop.request_stop(); });
        platform::Worker([&](platform::Worker &) {
            result = JXSEHttpPageScan::DoMetaKeywordScan(form.Addresses, form.ScanLinks, found,
                [&](const QString &address) { waiting.setText(text + address); }, stop.get_token(), &unread);
        }).finish(platform::Serve::Messages);
    }
    // The list may have been hidden while messages were served during the scan. A stop with
    // nothing found ends silently, but keywords found before a stop are still offered.
    if (!list.isVisible() || (stop.stop_requested() && found.isEmpty()))
        return;
    if (!unread.isEmpty())
        QMessageBox::warning(&list, form.windowTitle(), tr("These pages could not be read:") + u"\n\n"_s + unread.join(u'\n'));
    if (found.isEmpty()) {
        // If the scan failed and unread pages were listed, the warning above has said it already.
        // A result of 0 or more means that pages were read but had no keywords.
        if (result >= 0 || unread.isEmpty())
            QMessageBox::information(&list, form.windowTitle(),
                result < 0 ? tr("None of these pages could be read.") : tr("These pages have no META Keywords."));
        return;
    }
    // The keywords go into the edit dialog first, so the user can change them before they reach
    // the list.
    list.AddPhrasesByDialog([&](JXSEPhrases::TPhraseEditForm &dialog) {
        for (const auto &keyword : std::as_const(found))
            dialog.AddLines(keyword.Text);
    });
}

} // namespace

TSetupFrame *NewKeywordsFrame(const TSetupParams &params)
{
    const auto page = new TPhrasePage(keywords, params, {
        .ColumName = tr("Search keyword or phrase"),
        .DataType = u"keyword"_s,
        .AddText = tr("Add keywords manually"),
        .EditText = tr("Colors"),
        .EmptyText = tr("Please <a href='add'>add the keywords</a> for which you want to be found."),
        .Dialog = {.Caption = tr("Keywords"), .Header = tr("Enter keywords for ranking"), .Info = tr("Type a new keyword/keyphrase on a new line."),
                   .MultiEdit = true, .NameText = tr("&Keywords:"), .HelpContext = 4003},
        .EditHeader = tr("Edit keyword color"),
    });
    // The function for the address is copied and called only on the click, so it gives the address
    // of that moment. Without one the form starts empty.
    page->List->AddImport(zqStSkins::icon(u"optimization/retrieve-keywords-from-page"_s), tr("Current site - META keywords"),
        [page, site = params.SiteUrl] { importMetaKeywords(*page->List, site ? site() : QString()); });
    return page;
}

// The own site is added unchecked, and only while the document as a whole has no competitors. It
// is therefore not offered again for a second profile once the first has stored some.
TSetupFrame *NewSitiesFrame(const TSetupParams &params)
{
    const auto page = new TPhrasePage(competitors, params, {
        .ColumName = tr("Website"),
        .ShowDescription = true,
        .DataType = u"competitor"_s,
        .AddText = tr("Add manually"),
        .EditText = tr("Colors and Description"),
        .EmptyText = tr("Please <a href='add'>add the websites</a> of your competitors."),
        .Dialog = {.Caption = tr("Website"), .Header = tr("Add competing website"),
                   .Info = tr("Of an address such as competitor.com/shop, only the pages below it count."), .NameText = tr("&Website URL:"),
                   .Mirror = params.Mirrors, .HelpContext = 4004, .AreAddresses = true, .Normalize = NormalizeSiteUrl},
        .EditHeader = tr("Change website color or description"),
    });
    // The own site is offered once, for comparison.
    if (params.SiteUrl && (!params.Profile || TProfileDocument(zqDataStore::IdStore_Root(params.Profile)).Competitors().isEmpty()))
        page->List->AddPhrases({{.Text = params.SiteUrl(), .Checked = false}});
    return page;
}

} // namespace Posiframe
