/*
 * Turns the bytes of a page's file into text and back, and finds in that text what can be edited.
 * Loading, saving and editing first ask whether the folder answers, then let the file's own bytes
 * choose the character set. The analysis works on the text alone: the parser walks a markup copy
 * of it, and the places found there are used to cut pieces from the text itself. Template regions
 * are found before the walk, since every detail is checked against them as it is added.
 */
#include "Headedit/PageDocument.h"
#include "Headedit/PageTags.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "platform/threads/Worker.h"
#include "zqSourceEdit/PageCharset.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QFileInfo>
#include <QRegularExpression>
#include <atomic>
#include <ranges>
#include <set>

using namespace std::chrono_literals;

namespace Headedit {

using zqSourceEdit::PageCharset;

using JXHtmlLib::TjxWideTagNode;

// The folder, since an answer serves all that ask for the same one.
void RequireFolder(const QString &fileName)
{
    platform::requireAnswer(QFileInfo(fileName).path(), 10s); // a sleeping disk takes some seconds
}

PageText LoadPage(const QString &fileName)
{
    RequireFolder(fileName);
    const QByteArray page = platform::readFile(fileName);
    const PageCharset charset(page);
    return {charset.decode(page), charset.isGuessed()};
}

// The old bytes are read even though the text is complete, because they tell PageCharset how to
// encode it. A file that doesn't exist yet is written even when the text is empty; otherwise equal
// bytes mean no write.
void SavePage(const QString &fileName, const QString &text)
{
    RequireFolder(fileName);
    const bool exists = QFile::exists(fileName);
    const QByteArray old = exists ? platform::readFile(fileName) : QByteArray(), page = PageCharset(old).encode(text);
    if (page != old || !exists)
        platform::writeFile(fileName, page);
}

void EditPage(const QString &fileName, const std::function<bool(PageText &page)> &edit, bool correctsCharset)
{
    RequireFolder(fileName);
    // Keeps the bytes that were read, since changeFile gets them beside the new ones and the same
    // charset object must decode and encode.
    const QByteArray old = platform::readFile(fileName);
    const PageCharset charset(old);
    PageText page{charset.decode(old), charset.isGuessed()};
    if (edit(page))
        platform::changeFile(fileName, old, charset.encode(page.text, correctsCharset));
}

// Hands out the indexes 0 to count - 1 through one shared counter, so no page is worked on twice.
// The calling thread takes part: 3 pages use two workers and the caller, 10 pages use three and
// the caller, and a count of 0 or 1 starts no worker. After a false no new page begins, but those
// already begun in other threads run to their end, so `work` must bear being called at the same
// time.
void ForEachPage(int count, const std::function<bool(int page)> &work)
{
    std::atomic next = 0;
    std::atomic goesOn = true;
    const auto run = [&] {
        for (int page = next++; goesOn && page < count; page = next++) {
            if (!work(page))
                goesOn = false;
        }
    };
    // The workers refer to the counter, the flag and `run` on this stack, so they must be finished
    // before the function returns.
    std::vector<std::unique_ptr<platform::Worker>> others;
    for (int i = 1; i < std::min(count, 4); ++i)
        others.push_back(std::make_unique<platform::Worker>([&](platform::Worker &) { run(); }));
    run();
    for (const auto &other : others)
        other->finish();
}

bool MayExist(const QString &fileName)
{
    return !platform::responds(fileName) || QFile::exists(fileName);
}

void LogPageError(int project, const QString &fileName)
{
    const QString missing = tr("File %1 not found. It might have been deleted. "
                               "Please select \"Setup\" tab and click \"Manage list\" button.");
    zqVaxoUtils::MessageToMeX("Editor", project, MayExist(fileName) ? platform::currentExceptionText() : missing.arg(fileName), core::LogError);
}

// The whole template comes first as locked, then the inside of each editable part as not locked;
// the marker comments around a part stay locked. Without the closing InstanceEnd there is no
// template, and editable markers alone give no regions.
TemplateRegions FindTemplateRegions(const QString &text)
{
    static const auto options = QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption;
    static const QRegularExpression whole("<!-- InstanceBegin template=.*?<!-- InstanceEnd -->", options);
    static const QRegularExpression part("<!-- InstanceBeginEditable name=.*?-->(.*?)<!-- InstanceEndEditable -->", options);
    TemplateRegions regions;
    if (const auto match = whole.match(text); match.hasMatch())
        regions.push_back({int(match.capturedStart()), int(match.capturedEnd()), true});
    for (auto parts = part.globalMatch(text); !regions.empty() && parts.hasNext();) {
        const auto match = parts.next();
        regions.push_back({int(match.capturedStart(1)), int(match.capturedEnd(1)), false});
    }
    return regions;
}

// Locked means touching the template without lying wholly in one editable part. With a template
// from 10 to 50 and a part from 20 to 30, place 22 with length 5 is free, but place 28 with length
// 5 ends at 33 and is locked. For length 0 the added 1 lets place 10 count as inside; place 30 is
// still held by the part.
bool InLockedRegion(int place, const TemplateRegions &regions, int length)
{
    const int end = place + length;
    const auto holds = [&](const TemplateRegion &region) { return !region.locked && region.from <= place && end <= region.to; };
    const auto touches = [&](const TemplateRegion &region) {
        return region.locked && region.from < end + !length && place < region.to;
    };
    return std::ranges::any_of(regions, touches) && std::ranges::none_of(regions, holds);
}

namespace {

class Analyser
{
public:
    explicit Analyser(const QString &text) : m_text(text), m_markup(MarkupOf(text)) { m_page.regions = FindTemplateRegions(text); }
    PageAnalysis run();

private:
    void addContent(std::vector<PageDetail> &list, PageDetail::Kind kind, const TjxWideTagNode &node, const QString &address);
    void addAlt(std::vector<PageDetail> &list, PageDetail::Kind kind, const TjxWideTagNode &node, const QString &address);

    // Only m_text is a reference, so the caller's text must outlive the object; m_markup is a copy
    // of its own. Places must mean the same in both.
    const QString &m_text, m_markup;
    PageAnalysis m_page;
    // Elements come in the order of the page, so a name without an end tag after one place has
    // none after later ones either. This spares a search to the end of the page for each unclosed
    // tag.
    std::set<QString> m_neverClosed; // from some place on
};

// The only thing in a link.
const TjxWideTagNode *onlyImage(const TjxWideTagNode &link)
{
    const TjxWideTagNode *image = nullptr;
    for (const TjxWideTagNode *node = link.FirstChild(); node; node = node->Next()) {
        if (node->NodeType == JXHtmlLib::ntPCData && node->Text.trimmed().isEmpty())
            continue;
        if (image || !node->Is(u"img"))
            return nullptr;
        image = node;
    }
    return image;
}

// "</abbr>" ends no link. An expression would look at the rest of the page once for each.
int endTag(const QString &markup, const QString &name, int from)
{
    const QString end = "</" + name;
    qsizetype place = markup.indexOf(end, from, Qt::CaseInsensitive);
    while (place >= 0 && !QStringLiteral(" \t\r\n\f/>").contains(QStringView(markup).mid(place + end.size(), 1)))
        place = markup.indexOf(end, place + 1, Qt::CaseInsensitive);
    return int(place);
}

PageAnalysis Analyser::run()
{
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(m_markup);
    for (const TjxWideTagNode *node = parser.Root.FirstChild(); node; node = node->Following(&parser.Root)) {
        if (node->NodeType != JXHtmlLib::ntElement || node->InScript)
            continue;
        const QStringView name = node->Name;
        // Looks the address up in the page's text, as the node comes from the markup copy.
        const auto address = [&](QStringView param) { return AsWritten(m_text, *node, node->GetParam(param)); };
        if (name.size() == 2 && name[0].toLower() == u'h' && name[1] >= u'1' && name[1] <= u'6')
            addContent(m_page.headings, PageDetail::Heading, *node, {});
        else if (node->Is(u"img") && node->ParamExists(u"src"))
            addAlt(m_page.images, PageDetail::Image, *node, address(u"src"));
        else if (node->Is(u"area") && node->ParamExists(u"href"))
            addAlt(m_page.links, PageDetail::Area, *node, address(u"href"));
        else if (node->Is(u"a") && node->ParamExists(u"href")) {
            // The ALT text of the image is what can be edited here, while the address is that of
            // the link.
            if (const TjxWideTagNode *image = onlyImage(*node))
                addAlt(m_page.links, PageDetail::ImageLink, *image, address(u"href"));
            else
                addContent(m_page.links, PageDetail::TextLink, *node, address(u"href"));
        }
    }
    // A member isn't moved by a plain return. The object is used up afterwards, so run() is good
    // for one call.
    return std::move(m_page);
}

// Takes all between the start tag and the next end tag of that name, inner tags included:
// "<h1>Hi</h1>" at 0 gives place 4 and length 2. An element that is never closed isn't listed.
void Analyser::addContent(std::vector<PageDetail> &list, PageDetail::Kind kind, const TjxWideTagNode &node, const QString &address)
{
    const QString name = node.Name.toString().toLower();
    const int from = EndOfTag(m_markup, node);
    const int to = m_neverClosed.contains(name) ? -1 : endTag(m_markup, name, from);
    if (to < 0) {
        m_neverClosed.insert(name);
        return;
    }
    list.push_back({kind, node.Name.toString(), address, m_text.sliced(from, to - from), from, to - from, {},
        InLockedRegion(from, m_page.regions, to - from)});
}

void Analyser::addAlt(std::vector<PageDetail> &list, PageDetail::Kind kind, const TjxWideTagNode &node, const QString &address)
{
    static const QRegularExpression value("\\s*=\\s*(\"[^\"]*\"|'[^']*'|\\S*)");
    const QStringView tag = node.TagText;
    PageDetail detail{kind, node.Name.toString(), address, {}, int(node.Position + tag.trimmed().size()), 0, " alt="};
    // A name with quotes in it isn't one of the page's own.
    const auto isAlt = [tag](const JXHtmlLib::TjxWideParam &param) {
        // Compares addresses, to accept only a name that points into the tag's own text; the
        // offset below would be meaningless for another buffer. std::less orders unrelated
        // pointers too, which a plain < doesn't promise.
        const std::less<> before;
        return !param.Name.compare(u"alt", Qt::CaseInsensitive) && !before(param.Name.data(), tag.data())
            && before(param.Name.data(), tag.end());
    };
    if (const auto alt = std::ranges::find_if(node.Params, isAlt); alt != node.Params.end()) {
        const qsizetype name = alt->Name.data() - tag.data();
        const auto match = value.match(
            tag, name + 3, QRegularExpression::NormalMatch, QRegularExpression::AnchorAtOffsetMatchOption);
        // In the tag text img alt="Cat" the name is at 4 and the value with its quotes at 8,
        // length 5. An alt without a value is replaced as a whole: the place is the name's, the
        // length 3, and "alt=" goes in front of the new text.
        const bool hasValue = match.hasMatch();
        detail.place = int(node.Position + (hasValue ? match.capturedStart(1) : name));
        detail.length = hasValue ? int(match.capturedLength(1)) : 3;
        detail.before = hasValue ? QString() : QStringLiteral("alt=");
        detail.text = m_text.sliced(detail.place, match.capturedLength(1));
        // Only the text loses its quotes; place and length still cover them, so a replacement has
        // to bring its own.
        if (detail.text.startsWith(u'"') || detail.text.startsWith(u'\''))
            detail.text = detail.text.mid(1, std::max<qsizetype>(detail.text.size() - 2, 0));
    }
    detail.locked = InLockedRegion(detail.place, m_page.regions, detail.length);
    list.push_back(detail);
}

} // namespace

PageAnalysis AnalysePage(const QString &text)
{
    return Analyser(text).run();
}

} // namespace Headedit
