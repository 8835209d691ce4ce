#pragma once
// A result page while rules look at it, and the part of a rule that finds something there.
#include "JXSEPars/Expression.h"
#include "zqxml/Xml.h"

namespace JXSEPars {

// XPath, in which class("name") asks whether the element has that class.
class Path
{
public:
    explicit Path(QString text); // throws when it is none, or finds something else than nodes
    const QString &text() const { return m_text; }

private:
    QString m_text;
};

QStringList attributesAskedFor(const QString &rules); // none: any may be

// Whatever looks at it throws once the page's time is over.
class Page
{
public:
    Page(const QString &html, const QStringList &attributes, std::chrono::milliseconds limit)
        : html(html), deadline(limit), m_attributes(attributes) {}

    const QString html; // valid UTF-16
    const QDeadlineTimer deadline;

    zqxml::TXmlNode root(); // parsed when first asked for, without scripts, styles and comments
    zqxml::TXmlNodeSet find(const Path &path, zqxml::TXmlNode from = zqxml::TXmlNode());
    // The text of the first element or attribute found that has any; texts found are joined.
    QString text(const Path &path, zqxml::TXmlNode from);

private:
    const QStringList m_attributes; // that the parsed page keeps
    zqxml::TXmlDocument m_document;
};

// An expression over the page's source, a path, or "path ~ expression" over the texts of what the path finds.
class Finder
{
public:
    explicit Finder(const QString &rule);

    std::optional<Path> path;
    std::optional<Expression> expression;

    zqxml::TXmlNode node(Page &page) const;        // the first one; there has to be a path
    std::optional<QString> text(Page &page) const; // group 1, without an expression the node's text; none: not found
};

} // namespace JXSEPars
