#pragma once
// What ships about search engines and directories. data/tables/README.md tells how an entry is written.
#include <QHash>
#include <QStringList>

namespace Announcetask {

struct TSubData
{
    QString SENAME{};
    QString MainURL{}, RegURL{}, RegMask{}, SubmDescrScr{}, RegSkript{}; // its script
    QString RegConfirmStr{}, DescrRegExp{};                              // what tells success
    QString RegRules{};
    QString grName{}; // of the engine that heads its group
    QString Deskription{}, QueryLanguage{};
    int Priority = 0;

    bool IsManual() const { return RegMask.contains(u"tmManual"); }
    bool CanBeChosen() const { return !IsManual() && grName.isEmpty(); }
    bool Takes(const QString &detail) const; // one of KeyWords
    bool TakesOnePageADay() const;
    QString Country() const;
    QString Language() const;
};

// What a user can record of a submission by hand.
struct TManualStatus
{
    int ID = 0;
    QString Description;
    bool Status = false; // it means success
};

class TEngineData
{
public:
    TEngineData(); // throws without the engines' table; the others may be missing

    QList<TSubData> Engines; // those that take part in submission
    QList<TManualStatus> Statuses;
    const TSubData *Find(const QString &name) const;
    const TManualStatus *FindStatus(int id) const;

    QStringList Categories() const; // sorted, as the next
    QStringList SubCategories(const QString &category) const;
    QString CategoryFor(const QString &engine, const QString &category, const QString &subcategory) const; // as that engine calls it

private:
    QHash<QString, int> m_categories, m_engineIds;
    QHash<int, QHash<QString, int>> m_subcategories;
    QHash<qint64, QString> m_substitutes;
};

} // namespace Announcetask
