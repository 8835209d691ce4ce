#pragma once
#include "jxReport/Model.h"
#include <QHash>
#include <QLocale>

namespace jxRenderer {

using namespace jxReport;
using Keeper = std::shared_ptr<const void>; // what holds an element's document

class TreportAttributes : public Object<jxFactory::IXmlObject, IreportAttributes>
{
public:
    TreportAttributes(zqxml::TXmlNode node, const Keeper &keeper) : m_node(node), m_keeper(keeper) {}
    zqxml::TXmlNode GetNode() override { return m_node; }
    QString ByName(QAnyStringView name) override { return m_node.GetAttrValue(name); }
    QString NodeName() override { return m_node.GetName(); }
    QList<Ref<IreportAttributes>> Children() override;

protected:
    template<class T>
    std::shared_ptr<T> over(zqxml::TXmlNode node) const
    {
        return node ? std::make_shared<T>(node, m_keeper) : nullptr;
    }
    template<class T>
    std::shared_ptr<T> next() const
    {
        zqxml::TXmlNode node = m_node.GetNext();
        while (node && !node.IsElement(m_node.GetName()))
            node = node.GetNext();
        return over<T>(node);
    }

    const zqxml::TXmlNode m_node;
    const Keeper m_keeper;
};

// A <rows> element as a table.
class TreportTree : public Extend<TreportAttributes, IreportTree>
{
public:
    using Extend::Extend;
    Ref<IreportRow> Header() override { return row(HeaderNode()); }
    Ref<IreportRow> FirstRow() override { return row(m_node.FirstElement("row")); }
    void AppendTo(zqxml::TXmlNode node, const Check &check = {}) override;
    Ref<IreportTree> SubTree(int depth, const Check &check = {}) override { return Merged(depth, check); }

    zqxml::TXmlNode HeaderNode();
    std::shared_ptr<TreportTree> Merged(int depth, const Check &check = {});
    // Rows by the values of these columns, joined by NUL; rows of one key in the table's order. Made once.
    using Rows = QHash<QString, zqxml::TXmlNodeSet>;
    const Rows &Index(const QStringList &columns);

private:
    Ref<IreportRow> row(zqxml::TXmlNode node) const;

    zqxml::TXmlNode m_header; // mostly behind thousands of rows
    QHash<QStringList, Rows> m_indexes;
    QHash<int, std::shared_ptr<TreportTree>> m_merged;
};

// A row's <object> of that column.
zqxml::TXmlNode Cell(zqxml::TXmlNode row, QAnyStringView refId);
// The value of a cell, or of what stands in it, as people of that locale write it: the numbers that tools give have a point.
QString ValueText(zqxml::TXmlNode cell, const QLocale &locale);
// The number, date or moment that such a text stands for, where the report tells it: by the type that a tool has stored, or as
// format('%.{#,##0}', '1234').
QVariant ValueOf(zqxml::TXmlNode cell);
// Names stand at the left, and may consist of figures: only other texts are read as values.
bool MayBeFigure(const QString &align);

} // namespace jxRenderer
