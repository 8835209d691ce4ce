#pragma once
// Takes a page apart, once, and measures it for any number of keywords. Scripts aren't run.
#include "Gradecore/PageSource.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include <QHash>

namespace Gradecore {

class TCSSParser;

struct TSEViewResult
{
    QString Address, Text;
    bool operator==(const TSEViewResult &) const = default;
};
using TSEViewResults = std::vector<TSEViewResult>;

// The values by the ids of the rule base's parameters. A value is markup for the report: a number, a token such as TI2_YES, or
// escaped text. What couldn't be measured has none.
using TAnalyseValues = QHash<QString, QString>;
inline const QString TI2_YES = QStringLiteral("TI2_YES"), TI2_NO = QStringLiteral("TI2_NO");
inline const QString TAG_PRESENT = QStringLiteral("TAG_PRESENT"), TAG_MISSING = QStringLiteral("TAG_MISSING");
inline const QString TIT_NOTFND = QStringLiteral("TIT_NOTFND"), TIT_NOTSUP = QStringLiteral("TIT_NOTSUP"); // unknown; can't be asked
QString Percent(double value);
QString Finding(const QString &value); // what a "yes" has found, if it tells; else the value itself

struct TAnalyseOptions
{
    const TStopWords &StopWords;
    QString Robot{};                  // the name that robots.txt and META tags have for the engine's crawler; empty: any
    bool UnderscoreSeparates = false; // words in addresses
    TStopCheck Stopped{};
};

class THTMLAnaliser
{
public:
    explicit THTMLAnaliser(const TPageSource &page); // which has to outlive it

    // Plain texts with single blanks. Their character references are decoded: don't prepare them again.
    QString GetTitle() const;
    QString GetDescription() const { return meta(u"description").value(0); }
    QString GetKeywords() const { return meta(u"keywords").value(0); }
    QString GetBodyText() const;
    QString GetHeadingTexts() const;
    QString GetAllLinkTexts() const;
    QString GetLinkTexts() const; // of the links to pages
    QString GetAltTexts() const;
    TSEViewResults GetLinkList() const; // addresses as the page writes them
    TSEViewResults GetImageList() const;

    TStopWords WithOwnStopWords(TStopWords words) const; // and those of the page's language, if it tells one

    const QString &GetUrl() const { return m_url; } // after redirects; "file:///…" of a local page
    QString Resolve(const QString &link) const;     // without its fragment; empty: it leads to no page or file
    QString GetCanonical() const;                   // the address that it names for itself; empty: none, or its own
    QStringList GetSiteLinks() const;               // other addresses of its host, each once
    QStringList GetStyleSheetLinks() const;         // those that the page record lacks, as far as it shows
    TLinkedPage AsLinkedPage(const TPageSource &readFor) const;

    // One for each keyword; fewer when stopped.
    QList<TAnalyseValues> Analyse(const QStringList &keywords, const TAnalyseOptions &options) const;

private:
    class Measurement;
    QStringList meta(QStringView name) const; // the contents that aren't empty
    bool isOwnHost(const QString &address) const;
    TCSSParser styles(const QMap<QString, QString> &sheets) const;
    JXHtmlLib::TjxWideTagNodeList tags(QStringView name) const { return m_parser.Root.GetTags(name); }

    const TPageSource &m_page;
    QString m_url, m_base;
    JXHtmlLib::TjxWideHTMLParser m_parser;
    bool m_isFilledByScript = false;
    // Taken out of the tree, since they are no text of the page.
    JXHtmlLib::TjxWideTagNodeList m_titles, m_scripts, m_metas, m_styles; // styles: link and style elements, in their order
    bool m_titleIsFirst = false;
};

} // namespace Gradecore
