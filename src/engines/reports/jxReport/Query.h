#pragma once
#include "jxReport/DataProcessor.h"
#include <optional>

namespace jxReport {

class TtransformNode;

// The rows of a table for which an element of a transformation is written, with those of the tables joined to it:
// JOIN="sites(id=site);*links(page=url);-users(id=user)" means sites, each of the links, and only rows that have a user.
class TtransformQuery
{
public:
    struct Clauses
    {
        QString from, join = {}, groupBy = {}, depth = {};
    };
    TtransformQuery(TtransformNode &owner, const Clauses &clauses) : m_owner(owner), m_clauses(clauses) {}

    void SetWhere(const QString &text); // starts anew: "status='404';:$[links]>3"
    bool Fetch();                       // false: that was the last row; the next call starts anew
    zqxml::TXmlNode Row() const { return m_row; }
    std::optional<QString> ResolveField(const QString &reference); // "url", "links::url"
    bool HasField(const QString &reference) const; // whether its tables have that column, though this row may lack it
    zqxml::TXmlNode FindObject(const QString &refId);
    zqxml::TXmlNodeSet Objects(); // the row's and then those of the joined rows whose ref_ids are new

private:
    struct Join
    {
        QString keys;
        std::unique_ptr<TtransformQuery> query;
        bool iterates = false, required = false;
        bool stale = true;     // belongs to a former row
        bool exhausted = true; // no further rows of an iterating one
    };
    struct Condition
    {
        QString field, value;
        QString script = {}; // in place of both
    };
    void parse();
    void parseJoin(QString text);
    void reset();
    bool moveJoins();
    bool moveRow();
    void nextRow();
    bool holds(const Condition &condition);
    bool isNewGroup();
    bool hasRequired();
    TtransformQuery *joined(Join &join); // none without a row
    QString value(const QString &text);
    std::optional<QString> column(const QString &reference) const;

    TtransformNode &m_owner;
    const Clauses m_clauses;
    bool m_parsed = false;
    QString m_from;
    QStringList m_groupBy;
    int m_depth = 0;
    std::vector<Join> m_joins;
    std::vector<Condition> m_conditions;
    QStringList m_keyColumns, m_keyValues; // when the conditions are plain ones, the rows come from an index

    std::shared_ptr<jxRenderer::TreportTree> m_tree;
    zqxml::TXmlNode m_row;
    qsizetype m_position = 0; // in the index
    QSet<QString> m_groups;   // seen so far
};

} // namespace jxReport
