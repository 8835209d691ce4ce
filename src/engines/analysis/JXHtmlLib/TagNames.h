#pragma once
// What the parser knows about elements, and comparing their names.
#include <QStringView>
#include <vector>

namespace JXHtmlLib {

enum Traits : quint16 {
    Ambiguous = 1, // the end tag may be missing
    Block = 2,
    Empty = 4, // never has content
    Inline = 8,
    Script = 16,
    Style = 32,
    Map = 64,
    Noframes = 128,
    Paragraph = 256,
    LineBreak = 512,
    PlainText = 1024,
    Inert = 2048, // nobody sees its content
    Noscript = 4096,
    Drawing = 8192,
};

constexpr bool isBlank(QChar c) { return c == u' ' || c == u'\n' || c == u'\t' || c == u'\r' || c == u'\f'; }
constexpr char16_t lower(QChar c) { return c >= u'A' && c <= u'Z' ? c.unicode() | 0x20 : c.unicode(); }

inline bool sameName(QStringView a, QStringView b)
{
    if (a.size() != b.size())
        return false;
    for (qsizetype i = 0; i < a.size(); ++i) {
        if (a[i] != b[i] && lower(a[i]) != lower(b[i]))
            return false;
    }
    return true;
}

// The element names of one page, found in a few nanoseconds.
class TagNames
{
public:
    struct Tag
    {
        QStringView name;
        quint16 traits = 0;
        int open = 0, openInScript = 0; // elements of this name
    };

    TagNames();
    int find(QStringView name); // adds it when it is new
    Tag &operator[](int tag) { return m_tags[size_t(tag)]; }

private:
    void grow();
    size_t place(QStringView name) const;
    std::vector<Tag> m_tags;
    std::vector<int> m_places; // -1: free; always a power of two, at most half full
    quint64 m_seed;            // pages can't choose names that share a place
};

const TagNames &knownNames(); // to copy: faster than to build

} // namespace JXHtmlLib
