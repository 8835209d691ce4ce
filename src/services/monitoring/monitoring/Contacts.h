#pragma once
// Who is alerted, and with which texts. The element of a contact is told in Watchmgr/Objects.h.
#include "Watchmgr/Objects.h"
#include <array>

namespace monitoring {

using Watchmgr::TmonObject;

struct TMessageKind
{
    const char *Caption;
    const char *Switch; // of the contact's <service>
    const char *Name;   // of its element in the file of templates
    const char *Box;
};
// The kinds in the order of their `ct_id`.
inline constexpr std::array<TMessageKind, 5> MessageKinds{{
    {"Failure", "cl_Failure", "failure", "cbFailure"},
    {"30 min down time", "cl_Repeat", "downtime", "cbDownTime"},
    {"Recovered from failure", "cl_Recovery", "recover", "cbRecovery"},
    {"Simulated failure", "cl_Simulate", "simulate", "cbSimulate"},
    {"Weekly monitoring report", "cl_WeekReport", "weekreport", "cbWeekReport"},
}};
constexpr int WeekReport = 4;

struct TMessageTemplate
{
    QString Subject, Body; // lines end with LF
};

TmonObject NewLabel(); // gets all messages, with the default texts
TmonObject CopyOfLabel(const TmonObject &contact); // without what identifies it at the online service
bool Receives(const TmonObject &contact, const char *messageSwitch);
TMessageTemplate ReadTemplate(const TmonObject &contact, int kind);
void WriteTemplate(TmonObject &contact, int kind, const TMessageTemplate &message);
QString WithoutMarkup(const QString &body); // the messages are plain text

// What ships in Templates/monitoring/templates.xml.
class TDefaultTemplates
{
public:
    TDefaultTemplates();
    TMessageTemplate Template(int kind) const;
    QStringList Tags(int kind) const;
    QString Description(const QString &tag) const;

private:
    zqxml::TXmlNode elementOf(int kind) const;

    zqxml::TXmlDocument m_document;
};

} // namespace monitoring
