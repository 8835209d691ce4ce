#pragma once
// The online reports that a client can be permitted one by one.
#include "zqxml/Xml.h"
#include <QMap>

namespace Clientcore {

struct TMenuReport
{
    QString id, name, description;
};
struct TMenuGroup
{
    QString name;
    QList<TMenuReport> reports;
};
using TViewerMenu = QMap<QString, QList<TMenuGroup>>; // by service; the others have no such choice

TViewerMenu LoadViewerMenu(); // from the catalogue of online reports
TViewerMenu ReadViewerMenu(const zqxml::TXmlNode &catalogue);

// "{V002},{V003}"
QString ReportListText(const QStringList &ids);
QStringList ReportListIds(const QString &text);

} // namespace Clientcore
