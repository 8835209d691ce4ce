/*
 * Turns a page's text into a tree of nodes under Root, by the rules of the chosen dialect. Parse()
 * works in rounds: it finds the next opening bracket, stores the text before it, and lets one of
 * the read functions consume the markup. These share m_at, the reading position, and m_open, the
 * stack of elements whose end is still awaited. Nodes hold views into m_source and m_kept and lie
 * in the memory of m_nodes, so they last until the next Parse() or Clear(). Handlers run while the
 * tree is growing: OnStartTag before an element has children, OnTag once it is closed.
 */
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "JXHtmlLib/TagNames.h"
#include <QScopedValueRollback>
#include <algorithm>
#include <deque>
#include <memory_resource>

namespace JXHtmlLib {

// Cuts control characters as well as blanks, as both sort at or below the space. A non-breaking
// space stays.
static QStringView trimmed(QStringView text)
{
    while (!text.isEmpty() && text.front() <= u' ')
        text = text.sliced(1);
    while (!text.isEmpty() && text.back() <= u' ')
        text.chop(1);
    return text;
}

static bool isLetter(QChar c)
{
    return lower(c) >= u'a' && lower(c) <= u'z';
}

class TjxWideCustomMLParser::Private
{
public:
    // The parser is kept as a plain pointer, as its Root and handlers are used throughout; it owns
    // this object and so outlives it.
    Private(TjxWideCustomMLParser *parser, Dialect dialect) : q(parser), m_dialect(dialect) {}

    void parse(const QString &text);
    void clear();
    TjxWideTagNode *createNode(TjxWideNodeType type);
    // Takes over a text that is not part of the page and gives a view of it. The deque leaves its
    // elements where they are as it grows, so earlier views stay valid until clear().
    QStringView keep(QString text) { return m_kept.emplace_back(std::move(text)); }
    std::span<TjxWideParam> keep(std::span<const TjxWideParam> params);
    // The result of find() is used as an index without a check, here and in the functions that
    // read tags.
    quint16 traitsOf(QStringView name) { return m_names[m_names.find(name)].traits; }
    // True while parse() runs. A handler that calls Parse() or Clear() then gets no effect;
    // otherwise the nodes would vanish under the running loop.
    bool busy = false;

private:
    // An element that waits for its end. The tag is its index in m_names, so comparing names on
    // the stack is comparing numbers.
    struct Open
    {
        TjxWideTagNode *node;
        int tag;
    };

    // Positions count from 0; each function that reads markup leaves m_at behind it.
    QChar at(qsizetype place) const { return place < m_size ? m_text[place] : QChar(); }
    // From the first place up to, but without, the second. Nothing is checked: callers must see to
    // it that from <= end <= m_size.
    QStringView text(qsizetype from, qsizetype end) const { return QStringView(m_text + from, end - from); }
    qsizetype find(char16_t c, qsizetype from) const;
    bool startsTag(qsizetype sign) const;
    bool endsElement(qsizetype sign, QStringView name) const;
    qsizetype nextTag(qsizetype from) const;
    qsizetype nextSignInScript(qsizetype from, bool inTag) const;
    qsizetype endOfStartTag(qsizetype from);
    qsizetype endOfDeclaration(qsizetype from) const;

    // Each reader is entered with m_at just behind the opening bracket, whose own place is in
    // m_tagStart.
    void readMarkup();
    void readStartTag();
    void readEndTag();
    void readExclamation();
    void readComment(qsizetype from, bool isShort);
    void readDeclaration(qsizetype from);
    void readInstruction();
    QStringView split(QStringView tag);
    QStringView withoutQuotes(QStringView word);
    bool endsInAddress(QStringView tag) const;

    void *take(size_t size);
    void addText(qsizetype from, qsizetype end);
    TjxWideTagNode *add(TjxWideNodeType type, qsizetype place);
    TjxWideTagNode *parent() const { return m_open.empty() ? &q->Root : m_open.back().node; }
    void closeImplied(int tag);
    void closeElement(int tag, QStringView name);
    TjxWideTagNode *pop();
    bool topIs(int trait) { return !m_open.empty() && m_names[m_open.back().tag].traits & trait; }

    void warn(const char *message, qsizetype place);
    void warnOfSigns(qsizetype from, qsizetype end);

    TjxWideCustomMLParser *q;
    const Dialect m_dialect;
    QString m_source;
    const QChar *m_text = nullptr;
    qsizetype m_size = 0, m_at = 0, m_tagStart = 0;
    std::unique_ptr<std::byte[]> m_room; // kept for the next page: asking the system each time took a fifth of the time
    size_t m_roomSize = 0;
    // Declared after m_room and so destroyed before it: the resource must not outlive the block it
    // hands out from.
    std::optional<std::pmr::monotonic_buffer_resource> m_nodes{std::in_place};
    // Bytes asked for since the last clear(), also those that did not fit into m_room; clear()
    // sizes the next room by it.
    size_t m_used = 0;
    std::deque<QString> m_kept; // texts that stand nowhere in the page
    // Filled by split() and reused for the next tag, so a node needs its own copy by way of
    // keep().
    std::vector<TjxWideParam> m_params;
    TagNames m_names = knownNames();
    // Innermost last. Pushing and popping must go along with the counters in m_names, on which
    // closeElement() relies.
    std::vector<Open> m_open;
    int m_lastClosed = -1;
    bool m_inScript = false, m_inStyle = false;
    qsizetype m_rowStart = 0, m_counted = 0; // for warnings
    int m_row = 1;
};

// Makes every node and view of the last page invalid. Root and the stack go first, as they point
// into the memory released below.
void TjxWideCustomMLParser::Private::clear()
{
    q->Root = {};
    m_open.clear();
    m_names = knownNames();
    m_kept.clear();
    m_nodes->release();
    // The room grows when the last page did not fit, up to 1 MiB. After a page of 300,000 bytes in
    // no room at all it gets 600,000; if the next one needs 700,000, twice that is over the limit
    // and it gets 1,048,576, which is final. Larger pages take the rest from the resource's
    // fallback. The release above must come first, since the old block is freed here.
    if (constexpr size_t most = 1 << 20; m_used > m_roomSize && m_roomSize < most) {
        m_roomSize = std::min(2 * m_used, most);
        m_room = std::make_unique_for_overwrite<std::byte[]>(m_roomSize); // what no page needs is never touched
        m_nodes.emplace(m_room.get(), m_roomSize);
    }
    m_used = 0;
    m_source.clear();
}

void TjxWideCustomMLParser::Private::parse(const QString &text)
{
    clear();
    m_source = text;
    m_text = m_source.constData();
    m_size = m_source.size();
    m_at = m_rowStart = m_counted = 0;
    m_row = 1;
    m_lastClosed = -1;
    while (m_at < m_size) {
        // Found anew in each round, as the last tag may have changed the stack. For Html, InScript
        // is inherited, so elements inside a script count too; for Links just the innermost
        // element decides, and its content is raw text.
        m_inScript = m_dialect == Links ? topIs(Script | Style | PlainText) : m_dialect == Html && parent()->InScript;
        m_inStyle = m_dialect == Html && topIs(Style);
        m_tagStart = nextTag(m_at);
        addText(m_at, m_tagStart);
        // Without further markup m_tagStart equals m_size, so this steps beyond the end and the
        // loop stops.
        m_at = m_tagStart + 1;
        if (m_tagStart < m_size)
            readMarkup();
    }
}

// The alignment is that of a node, also for arrays of parameters, which must not need a stricter
// one.
void *TjxWideCustomMLParser::Private::take(size_t size)
{
    m_used += size;
    return m_nodes->allocate(size, alignof(TjxWideTagNode));
}

TjxWideTagNode *TjxWideCustomMLParser::Private::createNode(TjxWideNodeType type)
{
    // The resource gives its memory back without running destructors, so a node must not own
    // anything that needs one.
    auto node = new (take(sizeof(TjxWideTagNode))) TjxWideTagNode;
    node->NodeType = type;
    return node;
}

std::span<TjxWideParam> TjxWideCustomMLParser::Private::keep(std::span<const TjxWideParam> params)
{
    if (params.empty())
        return {};
    const auto kept = static_cast<TjxWideParam *>(take(params.size_bytes()));
    // The memory is raw: the parameters have to be constructed there, not assigned.
    std::uninitialized_copy(params.begin(), params.end(), kept);
    return {kept, params.size()};
}

// ---- finding the next piece of markup

qsizetype TjxWideCustomMLParser::Private::find(char16_t c, qsizetype from) const
{
    // "Not found" is m_size rather than -1, so callers can use the result as an end and compare it
    // with m_size.
    const qsizetype found = text(from, m_size).indexOf(c);
    return found < 0 ? m_size : from + found;
}

bool TjxWideCustomMLParser::Private::startsTag(qsizetype sign) const
{
    // In "a < b" or "1 <2" the sign stays text, as a blank or a digit follows. In XML each sign
    // opens markup.
    const QChar next = at(sign + 1);
    return m_dialect == Xml || isLetter(next) || next == u'/' || next == u'!' || next == u'?';
}

bool TjxWideCustomMLParser::Private::endsElement(qsizetype sign, QStringView name) const
{
    // The place behind the name. For "</script>" at 10 that is 10 + 2 + 6 = 18, where a bracket or
    // blank must stand; "</scripts>" has an "s" there and does not match. At the very end of the
    // page nothing follows, so it is no end either.
    const qsizetype end = sign + 2 + name.size();
    return end < m_size && at(sign + 1) == u'/' && sameName(text(sign + 2, end), name) && (at(end) == u'>' || isBlank(at(end)));
}

qsizetype TjxWideCustomMLParser::Private::nextTag(qsizetype from) const
{
    if (m_inScript && m_dialect == Html)
        return nextSignInScript(from, false);
    qsizetype sign = find(u'<', from);
    // In raw text just the end tag of the innermost element counts. The stack can't be empty then,
    // since both flags come from topIs() here.
    while (sign < m_size && !(m_inScript || m_inStyle ? endsElement(sign, m_open.back().node->Name) : startsTag(sign)))
        sign = find(u'<', sign + 1);
    return sign;
}

// Nothing in a script's comments and strings is markup, except the script's own end.
qsizetype TjxWideCustomMLParser::Private::nextSignInScript(qsizetype from, bool inTag) const
{
    enum { Code, LineComment, BlockComment } state = Code;
    QChar quote;
    for (qsizetype i = from; i < m_size; ++i) {
        const QChar c = m_text[i], next = at(i + 1);
        // Tested before the state, so that an open string or comment can't hide the script's end.
        if (c == u'<' && endsElement(i, u"script"))
            return i;
        if (state != Code) {
            if (state == LineComment ? c == u'\n' : c == u'/' && m_text[i - 1] == u'*')
                state = Code;
        } else if (!quote.isNull()) {
            if (c == quote)
                quote = {};
            else if (c == u'\\' && (next == quote || next == u'\\'))
                ++i;
        } else if (c == u'"' || c == u'\'') {
            quote = c;
        } else if (c == u'/' && (next == u'/' || next == u'*')) {
            state = next == u'/' ? LineComment : BlockComment;
            // Within a tag the closing bracket or the start of an end tag is wanted; outside of
            // one, an opening bracket that can begin markup.
            ++i;
        } else if (inTag ? c == u'>' || (c == u'<' && next == u'/') : c == u'<' && startsTag(i)) {
            return i;
        }
    }
    return m_size;
}

// The closing bracket; or an opening one, when other markup begins before the tag has ended.
qsizetype TjxWideCustomMLParser::Private::endOfStartTag(qsizetype from)
{
    if (m_inScript)
        return nextSignInScript(from, true);
    bool valueDue = false; // only there quotes have a meaning
    for (qsizetype i = from; i < m_size; ++i) {
        const char16_t c = m_text[i].unicode();
        if (c == u'>')
            return i;
        if (valueDue && (c == u'"' || c == u'\'')) {
            // Brackets within a quoted value are skipped, as in title="a > b". If the closing
            // quote is missing, this is m_size and the tag counts as unfinished.
            i = find(c, i + 1);
        } else if (c == u'<' && startsTag(i)) {
            warn("Unexpected \"<\" encountered", i);
            // With "<b <i>" there is just a warning and the second sign remains part of the tag.
            // With "<b </i>" the tag ends here, and the sign is left for the next round.
            if (!isLetter(at(i + 1)))
                return i;
        }
        // Stays set across blanks, so the quote in "alt = 'x'" still opens a value, while the one
        // in "<p don't>" does not.
        valueDue = c == u'=' || (valueDue && isBlank(c));
    }
    return m_size;
}

// ---- reading it

void TjxWideCustomMLParser::Private::readMarkup()
{
    // In a script of the Html dialect, "!" and "?" fall through to the start tag, since comments
    // and declarations aren't read there.
    const QChar c = at(m_at);
    if (c == u'/')
        readEndTag();
    else if (c == u'!' && !m_inScript)
        readExclamation();
    else if (c == u'?' && m_dialect == Html && !m_inScript)
        readComment(m_at, true);
    else if (c == u'?' && m_dialect == Links)
        readDeclaration(m_at);
    else if (c == u'?' && m_dialect == Xml)
        readInstruction();
    else
        readStartTag();
}

void TjxWideCustomMLParser::Private::readStartTag()
{
    const qsizetype start = m_at;
    const qsizetype end = endOfStartTag(start);
    m_at = end;
    // An unfinished tag becomes text, without its opening bracket.
    if (end == m_size)
        return addText(start, end);
    // The tag was cut off by other markup. It leaves no node, and m_at already stands on the new
    // sign.
    if (m_text[end] == u'<')
        return;
    m_at = end + 1;
    QStringView tag = text(start, end);
    const auto isOf = [tag](QStringView name) { return tag.size() > name.size() && sameName(tag.first(name.size()), name) && isBlank(tag[name.size()]); };
    const bool keepsSlash = m_dialect == Links || (m_dialect == Html && (isOf(u"a") || isOf(u"base") || isOf(u"link")));
    const bool closed = tag.endsWith(u'/') && !(keepsSlash && endsInAddress(tag));
    tag.chop(closed);

    const QStringView name = split(tag);
    const int id = m_names.find(name);
    const int traits = m_names[id].traits;
    // Must precede add(), which hangs the node below whatever is then on top of the stack.
    if (m_dialect != Xml)
        closeImplied(id);
    TjxWideTagNode *node = add(ntElement, m_tagStart);
    node->Name = name;
    node->TagText = tag;
    node->Params = keep(m_params);
    node->m_traits = quint16(traits);
    // The element's own kind is added to what it inherits, so a script element is itself InScript
    // and is counted in openInScript below.
    node->InScript |= bool(traits & Script);
    node->InMap |= bool(traits & Map);
    node->InNoframes |= bool(traits & Noframes);
    node->InNoscript |= bool(traits & Noscript);
    node->InDrawing |= bool(traits & Drawing);
    // XML knows no elements that are empty by name: there just the slash closes one at once.
    node->Closed = closed || (traits & Empty && m_dialect != Xml);
    if (q->OnStartTag)
        q->OnStartTag(node);
    if (!node->Closed) {
        m_open.push_back({node, id});
        ++m_names[id].open;
        m_names[id].openInScript += node->InScript;
    } else if (q->OnTag) {
        q->OnTag(node);
    }
}

// "<a href=http://a.test/>": the slash belongs to the address.
bool TjxWideCustomMLParser::Private::endsInAddress(QStringView tag) const
{
    // Looks back from the end for the nearest border. In "a href=x/" that is the equals sign, so
    // the slash is part of the value; in "a href=x /" it is the blank and in a quoted value the
    // quote, so the slash closes the element.
    const auto isBorder = [](QChar c) { return isBlank(c) || c == u'=' || c == u'"' || c == u'\''; };
    const auto border = std::find_if(tag.rbegin(), tag.rend(), isBorder);
    return border != tag.rend() && *border == u'=';
}

// Gives the name and fills m_params.
QStringView TjxWideCustomMLParser::Private::split(QStringView tag)
{
    m_params.clear();
    const QChar *at = tag.begin(), *const end = tag.end();
    const auto skipBlanks = [&] { while (at < end && isBlank(*at)) ++at; };
    // Reads up to a blank or the given sign. Usually the result is a view into the page; a word
    // with quotes in it needs a cleaned copy.
    const auto word = [&](char16_t stop) {
        const QChar *const start = at;
        bool quotes = false;
        for (; at < end && !isBlank(*at) && *at != stop; ++at)
            quotes |= *at == u'"' || *at == u'\'';
        const QStringView found(start, at);
        return quotes ? withoutQuotes(found) : found;
    };

    skipBlanks();
    const QStringView name = word(u' ');
    for (skipBlanks(); at < end; skipBlanks()) {
        // "type = text checked alt=" gives type with "text", checked with a null value and alt
        // with an empty one that isn't null. Users can thus tell a missing value from an empty
        // one.
        TjxWideParam param{word(u'='), {}};
        skipBlanks();
        if (at < end && *at == u'=') {
            ++at;
            skipBlanks();
            if (at < end && (*at == u'"' || *at == u'\'')) {
                const QChar *const close = std::find(at + 1, end, *at);
                param.Value = QStringView(at + 1, close);
                // Steps over the closing quote, but not beyond the end when there is none.
                at = close + (close < end);
            } else {
                param.Value = at < end ? word(u' ') : QStringView(u"");
            }
        }
        // A stray quote gives an empty name and no value, and is dropped.
        if (!param.Name.isEmpty() || !param.Value.isNull())
            m_params.push_back(param);
    }
    return name;
}

QStringView TjxWideCustomMLParser::Private::withoutQuotes(QStringView word)
{
    QString text = word.toString();
    text.removeIf([](QChar c) { return c == u'"' || c == u'\''; });
    return keep(std::move(text));
}

void TjxWideCustomMLParser::Private::readEndTag()
{
    const qsizetype start = m_at + 1;
    qsizetype end = start;
    while (end < m_size && m_text[end] != u'>' && m_text[end] != u'<')
        ++end;
    // Steps over a closing bracket, but leaves an opening one to the next round.
    m_at = end + (at(end) == u'>');
    if (end == m_size)
        return addText(start, end);
    const QStringView name = trimmed(text(start, end));
    // First the tree, then the handler: OnTag for the closed elements comes before OnEndTag, which
    // is also called when nothing matched.
    closeElement(m_names.find(name), name);
    if (q->OnEndTag)
        q->OnEndTag(name.toString().toLower());
}

void TjxWideCustomMLParser::Private::readExclamation()
{
    const qsizetype start = m_at + 1;
    // Links is content with one dash, Html and Xml want two.
    const bool isComment = at(start) == u'-' && (m_dialect == Links || at(start + 1) == u'-');
    const bool isDocType = start + 7 <= m_size && sameName(text(start, start + 7), u"DOCTYPE");
    const bool isBlankComment = m_dialect == Links && at(start) == u' ';
    if (isBlankComment)
        warn("Illegal comment style detected: \"<!\"", start);
    // What is left for declarations: a DOCTYPE in Html, and in Xml and Links everything that is no
    // comment, CDATA sections included.
    if (isComment)
        readComment(start, false);
    else if (isBlankComment || (m_dialect == Html && !isDocType))
        readComment(start, true);
    else
        readDeclaration(start);
}

// A short comment ends at the first closing bracket.
void TjxWideCustomMLParser::Private::readComment(qsizetype from, bool isShort)
{
    qsizetype end = find(u'>', from);
    // Looks at the text before the bracket at end, which is captured by reference and moves on
    // with the loop below. Blanks between the dashes and the bracket are allowed. "<!-->" is
    // complete, as no blank separates its dashes from the bracket.
    const auto isClosed = [&] {
        qsizetype last = end;
        while (last > from && m_text[last - 1] <= u' ')
            --last;
        const bool hasOnlyBegun = last < end && last <= from + 2; // "<!-- >> menu -->"
        // Needs more than four characters, so that the opening dashes don't serve as closing ones:
        // "<!--!>" remains open, "<!----!>" is closed.
        if (last > from + 4 && m_text[last - 1] == u'!') // browsers take "--!>" for the end, too
            --last;
        return !hasOnlyBegun && text(from, last).endsWith(u"--");
    };
    while (end < m_size && !isShort && !isClosed())
        end = find(u'>', end + 1);
    m_at = end + 1;
    if (end == m_size)
        return addText(from, end);
    QStringView comment = trimmed(text(from, end));
    comment.chop(!isShort && comment.endsWith(u"--!"));
    // With two or three dashes the opening and closing pairs overlap, and cutting both would reach
    // beyond the text; such a comment is empty.
    if (comment.startsWith(u"--") && comment.endsWith(u"--"))
        comment = comment.size() < 4 ? QStringView() : trimmed(comment.sliced(2).chopped(2));
    add(ntComment, m_tagStart)->Text = comment;
}

// A declaration may hold comments in double dashes and, in square brackets, further markup.
qsizetype TjxWideCustomMLParser::Private::endOfDeclaration(qsizetype from) const
{
    enum { Plain, Comment, Brackets } state = Plain;
    for (qsizetype i = from; i < m_size; ++i) {
        const QChar c = m_text[i], next = at(i + 1);
        if (c == u'>' && state == Plain)
            return i;
        // Dashes open a comment just after a blank, but close one anywhere. In "<![endif]-->" they
        // follow the square bracket, so they open nothing and the declaration ends right behind
        // them.
        if (c == u'-' && next == u'-' && state != Brackets && (state == Comment || isBlank(m_text[i - 1]))) {
            state = state == Plain ? Comment : Plain;
            ++i;
        } else if (c == u'[' && state == Plain) {
            // Brackets within brackets aren't counted. In "<![CDATA[a > b]]>" the inner ">" is
            // passed over, and the second "]" ends the section because ">" follows it.
            state = Brackets;
        } else if (c == u']' && state == Brackets && (next == u'>' || text(i + 1, m_size).startsWith(u"-->"))) {
            state = Plain;
        }
    }
    return m_size;
}

void TjxWideCustomMLParser::Private::readDeclaration(qsizetype from)
{
    const qsizetype end = endOfDeclaration(from);
    m_at = end + 1;
    if (end == m_size)
        return addText(from, end);
    const QStringView whole = trimmed(text(from, end));
    if (whole.startsWith(u"[CDATA[")) {
        TjxWideTagNode *node = add(ntCData, m_tagStart);
        node->Name = u"CDATA";
        // Seven is the length of "[CDATA[": "[CDATA[a > b]]" leaves "a > b".
        node->Text = whole.sliced(7).chopped(whole.endsWith(u"]]") ? 2 : 0);
        return;
    }
    TjxWideTagNode *node = add(whole.isEmpty() ? ntNone : ntDTDItem, m_tagStart);
    if (whole.isEmpty())
        return;
    const qsizetype space = whole.indexOf(u' ');
    // "DOCTYPE html" gives the name "!DOCTYPE" and the text "html". The name with its sign is put
    // together here, so it has to be kept.
    node->Name = keep(u'!' + whole.first(space < 0 ? whole.size() : space).toString());
    node->Text = space < 0 ? QStringView() : whole.sliced(space + 1);
}

void TjxWideCustomMLParser::Private::readInstruction()
{
    // The first ">" ends an instruction, even within quotes.
    const qsizetype start = m_at + 1, end = find(u'>', start);
    m_at = end + 1;
    if (end == m_size)
        return;
    QStringView instruction = text(start, end);
    if (instruction.endsWith(u'?'))
        instruction.chop(1);
    else
        warn("\"?>\" expected but \">\" found", end);
    const QStringView name = split(instruction);
    TjxWideTagNode *node = add(ntPI, m_tagStart);
    node->Name = name;
    node->Params = keep(m_params);
}

// ---- building the tree

void TjxWideCustomMLParser::Private::addText(qsizetype from, qsizetype end)
{
    // Empty stretches, such as between two adjacent tags, make no node.
    if (from >= end || (m_dialect == Xml && end == m_size)) // XML ends with a tag
        return;
    warnOfSigns(from, end);
    TjxWideTagNode *node = add(ntPCData, from);
    node->Name = u"PCDATA";
    node->Text = text(from, end);
}

TjxWideTagNode *TjxWideCustomMLParser::Private::add(TjxWideNodeType type, qsizetype place)
{
    TjxWideTagNode *node = createNode(type), *above = parent();
    // Positions in nodes count from 1, unlike those in here.
    node->Position = qint32(place + 1);
    // Each node carries what it lies in, so a look at one node is enough and nobody has to climb
    // the tree. The flags must be copied before the caller adds the element's own.
    node->InMap = above->InMap;
    node->InScript = above->InScript;
    node->InNoframes = above->InNoframes;
    node->InNoscript = above->InNoscript;
    node->InDrawing = above->InDrawing;
    above->AddChild(node);
    return node;
}

void TjxWideCustomMLParser::Private::closeImplied(int tag)
{
    if (m_open.empty())
        return;
    const int top = m_open.back().tag;
    // Looks at the innermost element alone: it ends when the same Ambiguous one begins again, or
    // when it is a Paragraph and a Block begins.
    if ((top == tag && topIs(Ambiguous)) || (topIs(Paragraph) && m_names[tag].traits & Block))
        pop();
}

void TjxWideCustomMLParser::Private::closeElement(int tag, QStringView name)
{
    if (m_dialect == Xml) {
        if (!m_open.empty() && m_open.back().tag == tag)
            pop();
        else if (q->OnSyntaxWarning)
            q->OnSyntaxWarning(QStringLiteral("Missing end tag"));
        return;
    }
    // An end tag of an element that a start tag has just closed comes late.
    const bool isLate = m_names[tag].traits & Ambiguous && tag == m_lastClosed;
    // What looks like an end tag in a script ends nothing around it.
    const int open = parent()->InScript ? m_names[tag].openInScript : m_names[tag].open;
    // If x is Ambiguous, take an x in a y in an x: the first "</x>" closes the inner one. A second
    // finds y on top and x closed last, so it is ignored instead of closing y and the outer x.
    if (open > 0 && (m_open.back().tag == tag || !isLate)) {
        // What a script writes or compares may look like further scripts, which have no end of their own.
        const bool closesAll = m_names[tag].traits & Script;
        // Closes from the inside out whatever lies within the element. The count above zero
        // ensures that a match is on the stack before it runs empty. For scripts the loop goes on
        // until the outermost: with two open, the first match has open == 2 and isn't the last.
        for (bool last = false; !last;) {
            last = m_open.back().tag == tag && (!closesAll || m_names[tag].open == 1);
            TjxWideTagNode *node = pop();
            if (q->OnTag)
                q->OnTag(node);
        }
    } else if (q->OnSyntaxWarning) {
        // m_at is already behind the tag, so the place given is that of its closing bracket.
        warn(("End tag found without matching start tag: </" + name.toUtf8().toLower() + ">").constData(), m_at - 1);
    }
}

TjxWideTagNode *TjxWideCustomMLParser::Private::pop()
{
    // The stack must not be empty. Both counters are lowered here by what readStartTag() added, so
    // InScript must not change while an element is open.
    const Open closed = m_open.back();
    m_open.pop_back();
    --m_names[closed.tag].open;
    m_names[closed.tag].openInScript -= closed.node->InScript;
    m_lastClosed = closed.tag;
    // Browsers show a template in its element's place when it says so.
    if (m_dialect == Links && m_names[closed.tag].traits & Inert && !closed.node->ParamExists(u"shadowrootmode"))
        closed.node->m_first = closed.node->m_last = nullptr;
    return closed.node;
}

// ---- warnings

void TjxWideCustomMLParser::Private::warn(const char *message, qsizetype place)
{
    if (!q->OnSyntaxWarning)
        return;
    // Counts on from the last warning, so the page is scanned for line ends once at most. In a
    // text "ab", line end, two blanks and ">", the sign is at 5 and its row starts at 3: row 2,
    // column 5 - 3 + 1 = 3.
    for (; m_counted < place; ++m_counted) {
        if (m_text[m_counted] == u'\n') {
            ++m_row;
            m_rowStart = m_counted + 1;
        }
    }
    const qsizetype column = place - m_rowStart + 1;
    q->OnSyntaxWarning(QStringLiteral("%1 [Row:%2,Col:%3]").arg(QString::fromUtf8(message)).arg(m_row).arg(column));
}

void TjxWideCustomMLParser::Private::warnOfSigns(qsizetype from, qsizetype end)
{
    // Without a handler the loop ends at once. In scripts the sign is mostly a comparison, so it
    // isn't reported.
    for (qsizetype i = from; q->OnSyntaxWarning && !m_inScript && i < end; ++i) {
        if (m_text[i] == u'>')
            warn("Unexpected \">\" encountered", i);
    }
}

// ---- the parser

TjxWideCustomMLParser::TjxWideCustomMLParser(Dialect dialect) : d(std::make_unique<Private>(this, dialect)) {}

TjxWideCustomMLParser::~TjxWideCustomMLParser() = default;

void TjxWideCustomMLParser::Parse(const QString &text)
{
    if (d->busy)
        return;
    // Resets the flag even when a handler throws; otherwise the parser would refuse all further
    // pages.
    const QScopedValueRollback busy(d->busy, true);
    d->parse(text);
}

void TjxWideCustomMLParser::Clear()
{
    if (!d->busy)
        d->clear();
}

// The node isn't put into the tree; that is up to the caller. It lives as long as those of the
// page, until the next Parse() or Clear(). As busy isn't asked, handlers may call this too.
TjxWideTagNode *TjxWideCustomMLParser::CreateNode(TjxWideNodeType type, const QString &name, const QString &text)
{
    TjxWideTagNode *node = d->createNode(type);
    node->Name = d->keep(name);
    node->Text = d->keep(text);
    node->m_traits = type == ntElement ? d->traitsOf(node->Name) : 0;
    node->Closed = node->m_traits & Empty;
    return node;
}

void TjxWideCustomMLParser::SetParam(TjxWideTagNode *node, const QString &name, const QString &value)
{
    // Null would mean a parameter without a value, as split() has it, so it becomes an empty text.
    const QStringView kept = d->keep(value.isNull() ? QStringLiteral("") : value);
    for (TjxWideParam &param : node->Params) {
        // Replaces the value of the first match; further parameters of that name keep theirs.
        // TagText still shows the tag as it was read.
        if (sameName(param.Name, name)) {
            param.Value = kept;
            return;
        }
    }
    // An array in the nodes' memory can't grow, so a longer one is made and the old one lies idle
    // until clear().
    std::vector<TjxWideParam> params(node->Params.begin(), node->Params.end());
    params.push_back({d->keep(name), kept});
    node->Params = d->keep(params);
}

} // namespace JXHtmlLib
