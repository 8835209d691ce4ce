#pragma once
// The rule base: search engines, the rows of the advice report, and what each engine wants of them. data/tables/README.md tells
// how it is written.
#include <QHash>
#include <QStringList>

namespace Gradecore {

struct TSearchEngine
{
    QString Name, MainUrl; // without "http://"; empty: the entry that stands for no engine in particular
    int Code = 0;          // for queries
    QString Bot;           // its crawler's user agent
    int DensityAreas = 0, ViewFlags = 0;
    double MinDensity = 0;

    bool IsGeneral() const { return MainUrl.isEmpty(); }
    QString RobotName() const; // in robots.txt: "Googlebot"
};

// The engines in the order whose indexes are stored with pages. Throws a text for the log.
QList<TSearchEngine> LoadEngineList();

struct TParameter
{
    enum Type { Measured, Title, Subtitle, ParTitle };
    QString ParId, Parent, Name;
    Type ParType = Measured;
};

struct TMessage
{
    QString Id, Text; // "MESSAGE01" to "MESSAGE05": the list that it goes to
};

struct TRule
{
    int MinValue = 0, MaxValue = 0; // a maximum below the minimum is none; yes or no: the minimum is the right answer
    TMessage TooLow{}, Within{}, TooHigh{};
    bool Controled = false;
};

class TdmSeData
{
public:
    explicit TdmSeData(const QString &engineName); // an unknown one counts as the first. Throws a text for the log

    TSearchEngine Engine;
    QList<TParameter> Parameters; // in the order of the report
    QHash<QString, TRule> Rules;  // of the parameters that are judged

    void HideParameters(const QString &beginning); // of their ids
    void HideOffPageParameters() { HideParameters(QStringLiteral("ADDP_")); }
};

} // namespace Gradecore
