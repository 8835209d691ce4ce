#pragma once
// A search engine as a file of data/engines describes it.
#include <QList>
#include <QMap>
#include <QString>

namespace JXSEPars {

struct Description
{
    using Values = QMap<QString, QString>;
    QList<Values> engines;        // itself, then its editions
    QMap<QString, QString> rules; // by section, as they are written

    // The section's rules with those for all sections and the engine's own values. Other names in braces are known when a page is
    // asked for.
    QString rulesOf(const Values &engine, const QString &section) const;
};

Description readDescription(const QString &fileName); // throws

} // namespace JXSEPars
