#pragma once
// The local copy of the monitoring data. One object is one transaction, on one thread.
#include "Watchmgr/Objects.h"
#include "platform/database/Database.h"
#include <optional>

namespace Watchmgr {

// What the online service keeps of each site.
struct TSiteBlock
{
    const char *Element, *Table;
    const char *Crc; // the attribute of CRC/site that tells whether it has changed
};
inline constexpr TSiteBlock ServicesBlock{"cntService", "SERVICES", "Service_crc"}, LabelsBlock{"cntLabel", "LABELS", "Label_crc"};

class TmonStore
{
public:
    std::optional<TmonObject> ReadManual(const QString &name); // mnHosts, mnService, CRC
    void WriteManual(zqxml::TXmlNode element);                 // under its name
    std::optional<TmonObject> ReadSite(const TSiteBlock &block, int site);
    void WriteSite(const TSiteBlock &block, int site, zqxml::TXmlNode element);
    void DeleteSite(const TSiteBlock &block, int site);
    void Commit() { m_transaction.commit(); }

private:
    platform::Database m_database = platform::openDatabase("xmldata");
    platform::Transaction m_transaction{m_database};
};

// The online service's stamp of what we have.
QString ReadServerStamp();
void WriteServerStamp(const QString &stamp); // unless it is the stored one, or no hexadecimal number

zqxml::TXmlDocument DocumentOf(zqxml::TXmlNode element);     // a copy
void KeepForDebugging(const QString &name, zqxml::TXmlNode element); // with the switch `debug`, in Debug/Monitoring

} // namespace Watchmgr
