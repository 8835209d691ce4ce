#pragma once
// The tables in the service's answers, and how the tool tells of its work.
#include "core/Logmessages.h"
#include <QVariant>
#include <optional>

namespace Statcore {

struct TPacketField
{
    enum Type { Unknown, Integer, Float, String, Date, DateTime, Time };
    QString Name;
    Type FieldType = Unknown;

    bool IsNumber() const { return FieldType == Integer || FieldType == Float; }
    // Such a column isn't shown: it makes the one before it a link, to a web page or to another report.
    bool IsHLink() const { return Name.startsWith(u"hlink", Qt::CaseInsensitive); }
    bool IsRLink() const { return Name.startsWith(u"rlink", Qt::CaseInsensitive); }
    bool IsLink() const { return IsHLink() || IsRLink(); }
};

struct TDataPacket
{
    QList<TPacketField> Fields;
    QList<QVariantList> Rows; // a value for each field, an invalid one where the row has none

    int IndexOf(const QString &field) const; // in any letter case; -1: there is none
    QVariant Value(const QVariantList &row, const QString &field) const { return row.value(IndexOf(field)); }
};

// <fields><FIELD attrname="Visits" fieldtype="i4"/></fields> and <rowdata><ROW Visits="4"/></rowdata>, at any depth.
// None: it is no such packet.
std::optional<TDataPacket> LoadDataPacket(const QString &text);

QDate MonthKeyToDate(const QString &key); // "2026-3": its first day

void DebugLog(const QString &text); // with the switch "debug": into Debug/Pomvia.log
void PostToLog(const core::LogText &text, core::LogKind severity, int project = 0);
QString SupportLink(); // HTML: "contact Sorvane Support Team"

} // namespace Statcore
