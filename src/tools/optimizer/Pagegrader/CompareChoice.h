#pragma once
// What a page is compared with: nothing, a competitor's page, or those that an engine ranks.
#include "Pagegrader/AnDB.h"
#include <QButtonGroup>
#include <QComboBox>

namespace Pagegrader {

class CompareChoice : public QWidget
{
    Q_OBJECT

public:
    CompareChoice(const QString &prefix, const QString &rankedText, QWidget *ranks); // the prefix of its controls' names

    void load(const TComparison &comparison, bool engineHasRanks);
    int type() const { return m_types.checkedId(); }
    [[nodiscard]] bool readCompetitor(QString &address); // if one is chosen. False: it is no address, and the user has been told
    void takeAddress(); // what is just being typed counts

Q_SIGNALS:
    void changed(const Pagegrader::TComparison &comparison);

private:
    QString typed() const;
    void showAddresses();

    QButtonGroup m_types;
    QComboBox *m_address;
    QStringList m_competitors;
};

} // namespace Pagegrader
