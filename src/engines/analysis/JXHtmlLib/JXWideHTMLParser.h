#pragma once
// Web pages as trees of nodes, as they come: it never fails on bad markup.
//
//     TjxWideHTMLParser parser;
//     parser.Parse(page);
//     for (const TjxWideTagNode *link : parser.Root.GetTags(u"a"))
//         use(link->GetParam(u"href"), link->GetPCData());
//
// Nodes and their texts belong to the parser, most of them views into the page's text: they live until the next Parse or
// Clear. Names compare without regard to letter case.
#include <QString>
#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace JXHtmlLib {

enum TjxWideNodeType { ntNone, ntElement, ntPCData, ntComment, ntDTDItem, ntCData, ntPI };
inline constexpr const char *TjxWideNodeTypeNames[] = {"None", "Element", "PCData", "Comment", "DTDItem", "CData", "PI"};

struct TjxWideParam
{
    QStringView Name, Value; // without quotes, references not decoded; the value of a bare name is null
};

class TjxWideTagNode;
using TjxWideTagNodeList = std::vector<TjxWideTagNode *>;

class TjxWideTagNode
{
public:
    QStringView Name;    // as written; "PCDATA", "CDATA", "!DOCTYPE"
    QStringView Text;    // of texts, comments, declarations
    QStringView TagText; // all between the angle brackets of a start tag
    std::span<TjxWideParam> Params;
    qint32 Position = 0; // of the first character in the page, counted from 1
    TjxWideNodeType NodeType = ntNone;
    bool Closed = false; // has no end tag
    bool InMap = false, InScript = false, InNoframes = false, InNoscript = false; // is one or lies in one
    bool InDrawing = false; // whose title isn't the page's

    bool Is(QStringView name) const;
    QStringView GetParam(QStringView name) const; // empty when there is none
    bool ParamExists(QStringView name) const;     // with a value, be it empty
    bool ParamHasWord(QStringView name, QStringView word) const; // as in rel="preload stylesheet"

    TjxWideTagNode *GetParent() const { return m_parent; }
    TjxWideTagNode *FirstChild() const { return m_first; }
    TjxWideTagNode *Next() const { return m_next; }
    TjxWideTagNode *Next(TjxWideNodeType type) const;
    TjxWideTagNode *Previous() const { return m_previous; }
    int GetChildCount() const; // counts them
    int GetLevel() const;
    QString GetPedigree() const; // "/html/body/p"
    // The next node in the order of the page, to the end of the tree below `root`.
    TjxWideTagNode *Following(const TjxWideTagNode *root) const;

    // Looks below this node, in the order of the page. An empty name or "*" stands for every node.
    TjxWideTagNode *Find(QStringView name) const;
    TjxWideTagNodeList GetTags(QStringView name) const;
    TjxWideTagNodeList GetTagsByType(QStringView name, std::initializer_list<TjxWideNodeType> types) const;
    TjxWideTagNodeList GetTagsByParam(QStringView name, QStringView param, QStringView value) const;

    QString GetPCData(QChar border = u' ') const; // the text: a line for each br, the border between blocks
    qsizetype GetPCDataLength() const;
    QString Render() const;            // back to markup

    // For changing a tree; new nodes and texts come from the parser.
    void AddChild(TjxWideTagNode *node) { InsertChild(nullptr, node); }
    void InsertChild(TjxWideTagNode *before, TjxWideTagNode *node); // null: at the end
    void Detach();

private:
    friend class TjxWideCustomMLParser;
    TjxWideTagNode *m_parent = nullptr, *m_first = nullptr, *m_last = nullptr, *m_next = nullptr, *m_previous = nullptr;
    quint16 m_traits = 0;
};

class TjxWideCustomMLParser
{
public:
    virtual ~TjxWideCustomMLParser();
    TjxWideCustomMLParser(const TjxWideCustomMLParser &) = delete;
    TjxWideCustomMLParser &operator=(const TjxWideCustomMLParser &) = delete;

    void Parse(const QString &text); // does nothing when called by one of its own events
    void Clear();
    TjxWideTagNode Root;

    TjxWideTagNode *CreateNode(TjxWideNodeType type, const QString &name, const QString &text = {});
    void SetParam(TjxWideTagNode *node, const QString &name, const QString &value);

    std::function<void(TjxWideTagNode *)> OnStartTag, OnTag; // begun; complete
    std::function<void(const QString &lowerCaseName)> OnEndTag;
    std::function<void(const QString &message)> OnSyntaxWarning;

protected:
    enum Dialect { Html, Links, Xml };
    explicit TjxWideCustomMLParser(Dialect dialect);

private:
    class Private;
    std::unique_ptr<Private> d;
};

// Keeps texts of scripts and styles, closes elements whose end tag is optional.
class TjxWideHTMLParser : public TjxWideCustomMLParser
{
public:
    TjxWideHTMLParser() : TjxWideCustomMLParser(Html) {}
};

// The same for finding links: nothing in scripts, styles, titles and text fields is markup, templates hold nothing, and an address without
// quotes keeps its last slash.
class TjxWideHTMLParserForLinks : public TjxWideCustomMLParser
{
public:
    TjxWideHTMLParserForLinks() : TjxWideCustomMLParser(Links) {}
};

class TjxWideXMLParser : public TjxWideCustomMLParser
{
public:
    TjxWideXMLParser() : TjxWideCustomMLParser(Xml) {}
};

QString OptimizeStr(QStringView text); // trimmed, with single blanks
QString jxConvertParamsToTag(QStringView name, std::span<const TjxWideParam> params); // "<a href="x">"

} // namespace JXHtmlLib
