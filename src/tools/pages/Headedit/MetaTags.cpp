#include "Headedit/MetaTags.h"
#include "Headedit/PageTags.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqUTF/EncodingUtils.h"
#include <QCache>
#include <QDateTime>
#include <QFileInfo>
#include <QRegularExpression>
#include <algorithm>
#include <mutex>

namespace Headedit {

using JXHtmlLib::TjxWideTagNode;

const std::array<QString, MetaTagCount> &MetaTagNames()
{
    static const std::array<QString, MetaTagCount> names{"Title", "Description", "Keywords", "Robots", "Author", "Email",
        "Copyright", "Content-Type", "Revisit-After", "Pragma", "Distribution", "Rating", "Language", "Refresh", "Generator",
        "Expires"};
    return names;
}

namespace {

struct Tag
{
    QString name; // in lower case; of a meta tag what it tells
    int from, to; // a title ends behind its end tag
    QString value;
    QString others; // attributes that aren't the editor's: 'property="og:description"' serves social networks with the same text
    int part = 0; // how often server code stands before it, which may choose among the tags
};

struct Head
{
    std::vector<Tag> tags; // the title and the meta tags
    QString markup;
    int start = -1;        // behind the head's start tag
    int html = -1;         // behind that one
    int end = INT_MAX;     // where the body begins: pasted documents leave meta tags of their own in it, which nobody reads
};

QString otherAttributes(const QString &text, const TjxWideTagNode &node)
{
    static const QStringList own{"name", "http-equiv", "content", "charset"};
    QString others;
    for (const JXHtmlLib::TjxWideParam &param : node.Params) {
        if (own.contains(param.Name, Qt::CaseInsensitive))
            continue;
        others += ' ' + AsWritten(text, node, param.Name);
        const QString quote = param.Value.contains(u'"') ? "'" : "\"";
        if (!param.Value.isNull())
            others += '=' + quote + AsWritten(text, node, param.Value) + quote;
    }
    return others;
}

Tag titleTag(const QString &text, const QString &markup, const TjxWideTagNode &node)
{
    const int from = EndOfTag(markup, node);
    int end = int(markup.indexOf(u"</title", from, Qt::CaseInsensitive));
    const int value = end;
    if (end < 0) // it was never closed
        end = int(markup.indexOf(u'<', from));
    else
        end = int(markup.indexOf(u'>', end)) + 1;
    return {"title", node.Position - 1, end > 0 ? end : from, value < 0 ? QString() : text.sliced(from, value - from),
        otherAttributes(text, node)};
}

Tag metaTag(const QString &text, const QString &markup, const TjxWideTagNode &node)
{
    Tag tag{{}, node.Position - 1, EndOfTag(markup, node), AsWritten(text, node, node.GetParam(u"content")), otherAttributes(text, node)};
    for (const char16_t *param : {u"name", u"http-equiv"}) {
        if (tag.name.isEmpty())
            tag.name = node.GetParam(param).trimmed().toString().toLower();
    }
    if (tag.name.isEmpty() && node.ParamExists(u"charset")) { // says the same
        tag.name = "content-type";
        tag.value = "text/html; charset=" + AsWritten(text, node, node.GetParam(u"charset"));
    }
    if (tag.name == "title") // for social networks
        tag.name = "meta title";
    return tag;
}

// A picture's title isn't the page's, and engines, which run scripts, take no orders from <noscript>.
bool isOfPage(const TjxWideTagNode &node)
{
    return !node.InDrawing && !node.InNoscript;
}

Head readHead(const QString &text)
{
    static thread_local JXHtmlLib::TjxWideHTMLParser parser; // its memory serves the next page
    Head head;
    head.markup = MarkupOf(text);
    parser.Parse(head.markup);
    bool hasTitle = false;
    for (const TjxWideTagNode *node = parser.Root.FirstChild(); node; node = node->Following(&parser.Root)) {
        if (node->NodeType != JXHtmlLib::ntElement || node->InScript)
            continue;
        if (node->Is(u"meta")) {
            if (const Tag tag = metaTag(text, head.markup, *node); !tag.name.isEmpty() && isOfPage(*node))
                head.tags.push_back(tag);
        } else if (!hasTitle && node->Is(u"title") && isOfPage(*node)) {
            hasTitle = true;
            head.tags.push_back(titleTag(text, head.markup, *node));
        } else if (head.start < 0 && node->Is(u"head")) {
            head.start = EndOfTag(head.markup, *node);
        } else if (head.html < 0 && node->Is(u"html")) {
            head.html = EndOfTag(head.markup, *node);
        } else if (head.end == INT_MAX && node->Is(u"body")) {
            head.end = node->Position;
        }
    }
    int part = 0;
    for (int before = std::max(head.start, 0); Tag &tag : head.tags) {
        const int length = std::max(tag.from - before, 0);
        part += QStringView(text).sliced(tag.from - length, length) != QStringView(head.markup).sliced(tag.from - length, length);
        tag.part = part;
        before = tag.to;
    }
    return head;
}

// What the page's lines end with; nothing when it has only one.
QString lineEnd(const QString &text)
{
    static const QRegularExpression end("\\r\\n?|\\n");
    return end.match(text).captured();
}

bool isSpace(QChar c)
{
    return c == u' ' || c == u'\t';
}

// A tag on lines of its own goes with them.
void removeTag(QString &text, const Tag &tag)
{
    int from = tag.from, to = tag.to;
    while (from > 0 && isSpace(text[from - 1]))
        --from;
    while (to < text.size() && isSpace(text[to]))
        ++to;
    const bool startsLine = !from || text[from - 1] == u'\n' || text[from - 1] == u'\r';
    const QString end = lineEnd(text.sliced(to, std::min<qsizetype>(2, text.size() - to)));
    if (startsLine && !end.isEmpty() && text.sliced(to).startsWith(end))
        text.remove(from, to + end.size() - from);
    else
        text.remove(tag.from, tag.to - tag.from);
}

// Inserts it behind another tag, on a line of its own when that one ends its line.
void insertTag(QString &text, int behind, int indentOf, const QString &tag)
{
    static const QRegularExpression rest("[ \\t]*(\\r\\n?|\\n)([ \\t]*)");
    const auto match = rest.match(text, behind, QRegularExpression::NormalMatch, QRegularExpression::AnchorAtOffsetMatchOption);
    if (!match.hasMatch()) {
        text.insert(behind, tag);
        return;
    }
    int from = indentOf;
    while (from > 0 && isSpace(text[from - 1]))
        --from;
    const QString indent = indentOf < 0 ? match.captured(2) : text.sliced(from, indentOf - from);
    text.insert(match.capturedEnd(1), indent + tag + match.captured(1));
}

void addHead(QString &text, int html, const QString &tag)
{
    static const QRegularExpression documentType("^(?:\\s|<!--.*?-->)*<!DOCTYPE[^>]*>\\s*",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    const QString end = text.contains(u'\n') ? lineEnd(text) : "\r\n";
    const QString head = "<head>" + end + tag + end + "</head>" + end;
    if (html >= 0) {
        text.insert(html, end + head);
        return;
    }
    text.insert(documentType.match(text).capturedLength(), "<html>" + end + head + "<body>" + end);
    text += "</body></html>";
}

} // namespace

// But "&lt;?php" in a tutorial's title would become code that the server runs.
static QString decoded(const QString &part)
{
    const QString text = zqUTF::DecodeAmpersand(part);
    return MarkupOf(text) == text ? text : part;
}

PageMeta MetaOfText(const QString &text)
{
    PageMeta meta;
    const TemplateRegions regions = FindTemplateRegions(text);
    for (const Tag &tag : readHead(text).tags) {
        const auto isIt = [&tag](const QString &name) { return !name.compare(tag.name, Qt::CaseInsensitive); };
        const auto found = std::ranges::find_if(MetaTagNames(), isIt);
        if (found == MetaTagNames().end())
            continue;
        const size_t index = size_t(found - MetaTagNames().begin());
        if (meta.values[index].isEmpty())
            meta.values[index] = AroundCode(tag.value, decoded);
        meta.locked[index] = InLockedRegion(tag.from, regions, tag.to - tag.from);
    }
    return meta;
}

PageMeta AnalyzePageMeta(const QString &fileName)
{
    struct Known
    {
        QDateTime time;
        qint64 size;
        PageMeta meta;
    };
    static std::mutex mutex;
    static QCache<QString, Known> cache(20000);
    RequireFolder(fileName);
    const QFileInfo file(fileName);
    {
        const std::lock_guard lock(mutex);
        const Known *known = cache[fileName];
        if (known && known->time == file.lastModified() && known->size == file.size())
            return known->meta;
    }
    const PageMeta meta = MetaOfText(LoadPage(fileName).text);
    const std::lock_guard lock(mutex);
    cache.insert(fileName, new Known{file.lastModified(), file.size(), meta});
    return meta;
}

bool ApplyTagChange(QString &text, const TagChange &change, bool keepLocked)
{
    const TemplateRegions regions = keepLocked ? FindTemplateRegions(text) : TemplateRegions();
    const Head head = readHead(text);
    const QString name = change.name.toLower();
    std::vector<Tag> same;
    std::ranges::copy_if(head.tags, std::back_inserter(same), [&](const Tag &tag) { return tag.name == name; });
    if (std::ranges::any_of(same, [&](const Tag &tag) { return InLockedRegion(tag.from, regions, tag.to - tag.from); }))
        return false;
    for (size_t i = same.size(); i-- > 1;) {
        if (change.tag.isEmpty() || same[i].part == same.front().part) // else the server may send that one in place of the first
            removeTag(text, same[i]);
    }

    QString tag = change.tag;
    const auto close = [&](bool closed) {
        if (closed && tag.startsWith("<meta") && !tag.endsWith("/>"))
            tag.insert(tag.size() - 1, u'/');
    };
    if (!same.empty()) {
        const Tag &old = same.front();
        if (tag.isEmpty()) {
            removeTag(text, old);
            return name != u"title" || ApplyTagChange(text, change, keepLocked); // browsers would show the next one
        }
        close(text[old.to - 2] == u'/');
        static const QRegularExpression element("^<\\w+");
        tag.insert(element.match(tag).capturedLength(), old.others);
        text.replace(old.from, old.to - old.from, tag);
        return true;
    }
    if (tag.isEmpty())
        return true;
    close(text.contains("/>"));
    const auto insert = [&](int behind, int indentOf) {
        const bool allowed = !InLockedRegion(behind, regions);
        if (allowed)
            insertTag(text, behind, indentOf, tag);
        return allowed;
    };
    // What stands behind code may be sent only now and then. Behind a template's locked tags nothing is the page's own.
    const Tag *last = nullptr, *lastButTitle = nullptr;
    for (const Tag &each : head.tags) {
        if (each.part || each.from > head.end || InLockedRegion(each.to, regions))
            continue;
        last = &each;
        if (each.name != "title")
            lastButTitle = &each;
    }
    if (lastButTitle && name != "title")
        return insert(lastButTitle->to, lastButTitle->from);
    if (head.start >= 0 && (!last || !InLockedRegion(head.start, regions)))
        return insert(head.start, -1);
    if (last)
        return insert(last->to, last->from);
    // What it includes may bring the head. Laravel's pages begin with "@extends('layout')", WordPress puts its own around blocks.
    static const QRegularExpression includes("<!--#include|<!-- wp:|^\\s*@(?:extends|section|include|component)\\s*\\(",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::MultilineOption);
    // A menu or a footer that other pages include has neither, nor has the file by which Google knows the site's owner.
    static const QRegularExpression wholePage("<!DOCTYPE|<html|<body", QRegularExpression::CaseInsensitiveOption);
    if (head.markup != text || text.contains(includes) || !text.contains(wholePage))
        return false;
    addHead(text, head.html, tag);
    return true;
}

std::vector<MetaFailure> SaveMeta(
    const QStringList &fileNames, const std::vector<TagChange> &changes, const SaveMetaOptions &options)
{
    std::mutex mutex; // asks and tells one at a time
    std::vector<std::vector<MetaFailure>> failures(size_t(fileNames.size()));
    const auto mayWrite = [&](const PageText &page, const QString &fileName) {
        const std::lock_guard lock(mutex);
        return !page.guessedCharset || !options.correctCharset || options.correctCharset(fileName);
    };
    int started = 0;
    ForEachPage(int(fileNames.size()), [&](int index) {
        {
            const std::lock_guard lock(mutex);
            if (options.progress && !options.progress(started++))
                return false;
        }
        bool goesOn = true;
        const QString &fileName = fileNames[index];
        try {
            EditPage(fileName, [&](PageText &page) {
                const bool keepLocked = options.keepsLocked && !FindTemplateRegions(page.text).empty() && options.keepsLocked();
                for (const TagChange &change : changes) {
                    if (!ApplyTagChange(page.text, change, keepLocked))
                        failures[size_t(index)].push_back({fileName, change.name, keepLocked ? MetaFailure::Locked : MetaFailure::NoHead});
                }
                return goesOn = mayWrite(page, fileName);
            });
        } catch (...) {
            LogPageError(options.project, fileName);
            failures[size_t(index)].clear();
            for (const TagChange &change : MayExist(fileName) ? changes : std::vector<TagChange>())
                failures[size_t(index)].push_back({fileName, change.name, MetaFailure::NotWritten});
        }
        return goesOn;
    });
    std::vector<MetaFailure> all;
    for (const auto &some : failures)
        all.insert(all.end(), some.begin(), some.end());
    return all;
}

} // namespace Headedit
