/*
 * Keeps the online service's XML packed in the database, one row for each catalogue name or for
 * each site in the table of a block. The methods of TmonStore share its transaction. The stamp of
 * the last state is kept apart from it, in the settings and in the project file.
 */
#include "Watchmgr/Store.h"
#include "Sessionxml/xmlBlocks.h"
#include "core/Coreinst.h"
#include "platform/system/Application.h"
#include <QDir>

using platform::Query, zqxml::TXmlDocument, zqxml::TXmlNode;

namespace Watchmgr {

static std::optional<TmonObject> readElement(Query row)
{
    // No row and a row without data mean the same to callers: nothing is stored.
    if (!row.next() || row.isNull(0))
        return {};
    return TmonObject(TXmlDocument::CreateFromDoc(row.bytes(0)).GetRootNode());
}

std::optional<TmonObject> TmonStore::ReadManual(const QString &name)
{
    return readElement(Query(m_transaction, "SELECT DATA FROM MANUALS WHERE NAME = :NAME", name));
}

void TmonStore::WriteManual(TXmlNode element)
{
    // The element's own name is the key, so an element is found again by ReadManual under that
    // name.
    m_transaction.execute("UPDATE OR INSERT INTO MANUALS (NAME, DATA) VALUES (:NAME, :DATA)",
                          element.GetName(), Sessionxml::PackedXml(DocumentOf(element)));
}

std::optional<TmonObject> TmonStore::ReadSite(const TSiteBlock &block, int site)
{
    // A table name can't be a bound parameter, so it is put into the text. The site's number is
    // bound.
    return readElement(Query(m_transaction, QString("SELECT DATA FROM %1 WHERE SITE_ID = :SITE").arg(block.Table), site));
}

void TmonStore::WriteSite(const TSiteBlock &block, int site, TXmlNode element)
{
    m_transaction.execute(QString("UPDATE OR INSERT INTO %1 (SITE_ID, DATA) VALUES (:SITE, :DATA)").arg(block.Table),
                          site, Sessionxml::PackedXml(DocumentOf(element)));
}

void TmonStore::DeleteSite(const TSiteBlock &block, int site)
{
    m_transaction.execute(QString("DELETE FROM %1 WHERE SITE_ID = :SITE").arg(block.Table), site);
}

static Ref<core::IDbParams> section()
{
    return core::Storage()->Section("Watchmgr.dll");
}

QString ReadServerStamp()
{
    return section()->Read("s_mntControl_crc").toString();
}

void WriteServerStamp(const QString &stamp)
{
    bool isNumber = false;
    // The stamp is a hexadecimal number of seconds since 1970: "5A" is 90 seconds after its start.
    // One that isn't a number, or is already stored, changes nothing.
    const qint64 time = stamp.toLongLong(&isNumber, 16);
    if (!isNumber || stamp.compare(ReadServerStamp(), Qt::CaseInsensitive) == 0)
        return;
    platform::Database projects(core::Storage()->File());
    platform::execute(projects, "UPDATE OR INSERT INTO KTB$HIST (TABLE_NAME, DATE_TIME, SRV_STAMP) VALUES ('MONDATA', :CHANGED, :STAMP)",
                      {{"CHANGED", QDateTime::fromSecsSinceEpoch(time, Qt::UTC)}, {"STAMP", stamp}});
    // Written last: if the database throws, the old stamp remains and the next comparison still
    // finds a difference.
    section()->Write("s_mntControl_crc", stamp);
}

TXmlDocument DocumentOf(TXmlNode element)
{
    TXmlDocument document = TXmlDocument::Create();
    // A clone, so that the element stays in the document it came from.
    document.SetRootNode(element.Clone());
    return document;
}

void KeepForDebugging(const QString &name, TXmlNode element)
{
    const QString folder = platform::programFolder() + "/Debug/Monitoring";
    try {
        // The switch is tested first, so without it no folder is made.
        if (platform::hasSwitch("debug") && QDir().mkpath(folder))
            DocumentOf(element).SaveToFile(folder + u'/' + name + ".xml");
    } catch (const Exception &) { // nothing depends on it
    }
}

} // namespace Watchmgr
