/*
 * Edits the keywords of the page chosen in a PageSheet and previews that page. load() copies the
 * chosen row into the widgets, and edits go back through PageSheet::change(): from the fields on
 * their edited signal, from the free list when it loses the focus or the sheet announces that it
 * is leaving the page. The preview is loaded anew only if the address or the file's time differs
 * from m_previewed and m_changed, which hold what it was last told to show.
 */
#include "Pagegrader/SetupTab.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/TextFiles.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/Csv.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/TypedText.h"
#include "zqie/PageViewer.h"
#include <QFileDialog>

namespace Pagegrader {

using namespace zqStSkinCtrls;

// A blank addition returns the list as it stands, spaces and all. Otherwise one comma at its end
// is dropped before joining: "tea, " and "cups" give "tea, cups".
QString WithKeywords(const QString &list, const QString &more)
{
    if (more.trimmed().isEmpty())
        return list;
    QString old = list.trimmed();
    if (old.endsWith(u','))
        old = old.chopped(1).trimmed();
    return old.isEmpty() ? more.trimmed() : old + ", " + more.trimmed();
}

// The old entries and the accepted ones share one list, so a keyword that comes twice among the
// new is added once. Only the part behind the old entries is appended, and the text that was there
// keeps its spelling. "Green tea, pots" with "green  tea", "cups" and "Cups" gives "Green tea,
// pots, cups".
QString WithNewKeywords(const QString &list, const QStringList &keywords)
{
    QStringList all;
    for (const QString &line : list.split(u'\n')) { // as loaded files have them
        for (const QString &keyword : line.split(QRegularExpression(zqUtils::KeywordComma(line))))
            all += keyword.simplified();
    }
    const qsizetype old = all.size();
    for (const QString &keyword : keywords) {
        if (!all.contains(keyword.simplified(), Qt::CaseInsensitive))
            all += keyword.simplified();
    }
    return WithKeywords(list, all.mid(old).join(", "));
}

SetupTab::SetupTab(PageSheet &pages)
    : m_pages(pages), m_fields(new Pagelists::KeywordFields(LongestKeyword)), m_list(named("memKeywords", new QPlainTextEdit)),
      m_retrieve(named("btnGetKeywords", button({}, [this] { Q_EMIT retrieveClicked(); }))),
      m_load(named("btnLoadKeywords", button(tr("Load keywords from file"), [this] { loadKeywords(); }, "main/import_from_file"))),
      m_preview(named("PreviewWB", new zqie::PageViewer))
{
    m_list->setFixedHeight(68);
    m_list->setTabChangesFocus(true);
    m_list->setAccessibleName(tr("More keywords"));
    m_list->setPlaceholderText(tr("More keywords for this page, with commas between them; drag them into the fields above"));
    m_list->installEventFilter(this);
    setLayout(fill(column({
        group(tr("Enter keywords you want to optimize the selected page for"),
              {row({grow(m_fields)}), column({m_list, row({stretch, m_retrieve, m_load, stretch})})}),
        grow(group(tr("Page preview"), grow(m_preview)))})));
    setRetrieving(false);

    connect(m_fields, &Pagelists::KeywordFields::edited, this,
            [this](const Pagelists::Keywords &keywords) { m_pages.change([&](TPageRow &page) { page.Keywords = keywords; }); });
    // The list may still have the focus at this moment, and the next load() would then replace
    // text that isn't in the row yet.
    connect(&pages, &PageSheet::leaving, this, [this] {
        m_fields->tell();
        saveList();
    });
}

void SetupTab::load()
{
    const TPageRow page = m_pages.page() ? *m_pages.page() : TPageRow();
    m_fields->setKeywords(page.Keywords);
    zqdlgs::ShowStored(m_list, page.KeywordList);
    setEnabled(m_pages.page());
    const QString address = m_pages.page() ? m_pages.address() : QString();
    if (m_pages.isLocal() && !platform::responds(address)) {
        m_previewed.clear();
        return m_preview->tell(platform::noAnswer(address));
    }
    const QDateTime changed = m_pages.isLocal() ? QFileInfo(address).lastModified() : QDateTime();
    // After reload() on another tab, an empty name doesn't mean an empty preview.
    if (isHidden() || (!address.isEmpty() && address == m_previewed && changed == m_changed))
        return;
    // Set only behind the return for a hidden tab: an address recorded there would make the load()
    // after showing the tab skip the preview.
    m_previewed = address;
    m_changed = changed;
    showPreview();
}

void SetupTab::reload()
{
    m_previewed.clear();
    load();
}

void SetupTab::setRetrieving(bool retrieving)
{
    m_retrieve->setText(retrieving ? tr("Stop") : tr("Retrieve keywords from page"));
    m_retrieve->setIcon(zqStSkins::icon(retrieving ? "main/colored-buttons/stop" : "optimization/retrieve-keywords-from-page"));
    for (QWidget *each : std::initializer_list<QWidget *>{m_fields, m_list, m_load})
        each->setEnabled(!retrieving);
}

bool SetupTab::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::FocusOut)
        saveList();
    return false;
}

void SetupTab::saveList()
{
    if (!m_list->document()->isModified())
        return;
    m_list->document()->setModified(false);
    m_pages.change([this](TPageRow &page) { page.KeywordList = m_list->toPlainText(); });
}

void SetupTab::loadKeywords()
{
    const QString file = QFileDialog::getOpenFileName(this, tr("Choose file with keywords"), platform::dialogStart(), tr("All files (*);;Text files (*.txt)"));
    if (file.isEmpty())
        return;
    // Typed text has to be in the row first: the keywords are added to the row, and ShowStored()
    // then shows the row's list in place of the editor's.
    saveList();
    constexpr auto wanted = zqUtils::Texts::Phrases;
    const QString keywords = zqUtils::TextColumn(zqUtils::CsvAsCopied(zqUTF::TextOfFile(platform::readFile(file)), wanted), wanted);
    m_pages.change([&](TPageRow &page) { page.KeywordList = WithKeywords(page.KeywordList, keywords); });
    zqdlgs::ShowStored(m_list, m_pages.page()->KeywordList);
}

// Fields beyond the last keyword are emptied, as value() gives an empty string there. The fields
// get their keywords cut to LongestKeyword, the list gets them whole. What stood in the fields
// before is read first, since the loop overwrites it.
void SetupTab::takeKeywords(const QString &content)
{
    const QStringList keywords = zqUtils::SplitMetaKeywords(content);
    m_pages.change([&](TPageRow &page) {
        const QStringList replaced = page.keywords(); // they stay in the list
        for (size_t i = 0; i < page.Keywords.size(); ++i)
            page.Keywords[i] = keywords.value(qsizetype(i)).left(LongestKeyword);
        page.KeywordList = WithNewKeywords(page.KeywordList, replaced + keywords);
    });
    load();
}

void SetupTab::showPreview()
{
    // An empty address and one on the web go to the viewer unchecked; only a local file can be
    // found missing here.
    if (m_previewed.isEmpty() || !m_pages.isLocal() || QFileInfo(m_previewed).isFile())
        return m_preview->load(m_previewed, m_pages.isLocal() ? m_pages.data().root() : QString());
    const QString why = tr("File \"%1\" is not found. It might have been deleted. Please open the \"Manage list\" dialog window "
                           "and click the \"Rescan\" button.").arg(m_previewed);
    zqVaxoUtils::MessageToMeX(PluginName, m_pages.data().project(), why, core::LogWarning);
    m_preview->tell(why);
}

} // namespace Pagegrader

#include "moc_SetupTab.cpp"
