#pragma once
#include "jxReport/Format.h"
#include "jxReport/Query.h"

namespace jxReport {

// An element of a transformation at work.
class TtransformNode
{
public:
    enum Kind { Rows, Header, Row, Object, Item };
    TtransformNode(TreportDataProcessor &processor, zqxml::TXmlNode source, Kind kind, TtransformNode *parent);

    void Process();
    void SetOutput(zqxml::TXmlNode output) { m_output = output; }

    // For the queries.
    TreportDataProcessor &Processor() const { return m_processor; }
    TtransformNode *Parent() const { return m_parent; }
    QString ExpandText(const QString &text); // with the fields that "$[…]" names, scripts evaluated
    std::optional<QString> ResolveField(const QString &reference); // here or further up
    using Resolver = std::function<std::optional<QString>(const QString &reference)>;
    QString Value(const QString &text, const Resolver &resolve); // "%.2 price", "'text'", ":script"

private:
    struct Attribute
    {
        QString name, value;
        bool computed;
    };
    void readAttributes();
    void readChildren();
    Kind kindOf(zqxml::TXmlNode child) const;
    void emitOnce();
    bool beginOutput(); // false: the children aren't run
    TtransformQuery *nearestQuery() const; // here or further up
    void copyAttributes();
    void copySourceAttributes();
    void copyObjects(TtransformQuery *query, zqxml::TXmlNode row, const QString &list, const zqxml::TXmlNodeSet &filters = {});

    TreportDataProcessor &m_processor;
    const zqxml::TXmlNode m_source;
    const Kind m_kind;
    TtransformNode *const m_parent;
    QString m_if, m_repeat, m_where, m_excluded, m_objects;
    QString m_copied; // the objects that stand in for this one
    QList<Attribute> m_attributes;
    std::unique_ptr<TtransformQuery> m_query;
    std::vector<std::unique_ptr<TtransformNode>> m_children;
    zqxml::TXmlNode m_output;
    QString m_class; // of the values written last
};

} // namespace jxReport
