/*
 * Reads the XML tables of the service's answers into typed values, and holds the helpers for
 * logging and for support messages. LoadDataPacket finds the field list and the rows at whatever
 * depth they are, takes the column types from the list and converts the attributes of the rows by
 * them. A figure or a part of a date that can't be read falls back to a default, whereas malformed
 * XML gives no packet at all.
 */
#include "Statcore/StatCommon.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/uDebugLogs.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqxml/Xml.h"
#include <QDir>
#include <cmath>

using zqxml::TXmlAttribute, zqxml::TXmlNode;

namespace Statcore {
namespace {

bool same(const QString &name, QStringView other)
{
    return name.compare(other, Qt::CaseInsensitive) == 0;
}

// Searches depth first and starts with the node itself, so the first match in document order wins.
// An empty node, which tests as false, stands for no match.
TXmlNode findElement(TXmlNode node, QStringView name)
{
    if (same(node.GetName(), name))
        return node;
    for (const TXmlNode child : node.Elements()) {
        if (const TXmlNode found = findElement(child, name))
            return found;
    }
    return TXmlNode();
}

TPacketField fieldOf(TXmlNode element)
{
    // The position here is the value of TPacketField::Type, so both must keep the same order: "r8"
    // is at 2, which is Float. An unlisted type gives -1, raised to 0 for Unknown, and valueOf()
    // then leaves its cells invalid.
    static const QStringList types{"", "i4", "r8", "string", "date", "datetime", "time"};
    TPacketField field;
    for (TXmlAttribute attribute = element.GetAttributes(); attribute; attribute = attribute.GetNext()) {
        if (same(attribute.GetName(), u"attrname"))
            field.Name = attribute.GetValue();
        else if (same(attribute.GetName(), u"fieldtype"))
            field.FieldType = TPacketField::Type(std::max<qsizetype>(0, types.indexOf(attribute.GetValue().toLower())));
    }
    return field;
}

int numberOr(QStringView text, int otherwise)
{
    bool isNumber = false;
    const int number = text.toInt(&isNumber);
    return isNumber ? number : otherwise;
}

QDate dateOf(QStringView text) // "20260309"
{
    // Parts that are missing or no number take the defaults: "202603" gives 1 March 2026.
    return {numberOr(text.mid(0, 4), 1900), numberOr(text.mid(4, 2), 1), numberOr(text.mid(6, 2), 1)};
}

QTime timeOf(QStringView text) // "14:05:09045"
{
    // The milliseconds follow the seconds without a separator: "14:05:09045" is 14:05:09 and 45
    // ms. Missing parts count as 0.
    return {text.mid(0, 2).toInt(), text.mid(3, 2).toInt(), text.mid(6, 2).toInt(), text.mid(8, 3).toInt()};
}

double realOf(const QString &text)
{
    const double number = text.toDouble();
    // The bound also keeps whole numbers within qint64, which ends near 9.2e18, before valueOf()
    // casts them.
    return std::abs(number) < 1e18 ? number : 0; // "nan" and "inf" are no figures
}

QVariant valueOf(const QString &text, TPacketField::Type type)
{
    switch (type) {
    case TPacketField::Integer: return qint64(std::nearbyint(realOf(text))); // halves to the even neighbour
    case TPacketField::Float: return realOf(text);
    case TPacketField::String: return text;
    case TPacketField::Date: return dateOf(text);
    // Nine characters are skipped: the eight digits of the date and one separator.
    case TPacketField::DateTime: return QDateTime(dateOf(text), timeOf(QStringView(text).mid(9)));
    case TPacketField::Time: return timeOf(text);
    default: return {};
    }
}

} // namespace

int TDataPacket::IndexOf(const QString &field) const
{
    const auto found = std::ranges::find_if(Fields, [&](const TPacketField &each) { return same(each.Name, field); });
    return found == Fields.end() ? -1 : int(found - Fields.begin());
}

std::optional<TDataPacket> LoadDataPacket(const QString &text)
{
    zqxml::TXmlDocument document;
    try {
        // The text is decoded already, whatever encoding it declares.
        document = zqxml::TXmlDocument::CreateFromDoc(QStringView(text).mid(text.startsWith("<?xml") ? text.indexOf("?>") + 2 : 0).toUtf8());
    } catch (const Exception &) {
        return {};
    }
    const TXmlNode fields = findElement(document.GetRootNode(), u"fields"), rows = findElement(document.GetRootNode(), u"rowdata");
    TDataPacket packet;
    for (const TXmlNode field : fields.Elements()) {
        if (same(field.GetName(), u"FIELD"))
            packet.Fields += fieldOf(field);
    }
    // An empty rowdata still makes a valid packet, with no rows. At least one field is certain
    // from here on, so a row has a first value.
    if (!rows || packet.Fields.isEmpty())
        return {};
    for (const TXmlNode row : rows.Elements()) {
        if (!same(row.GetName(), u"ROW"))
            continue;
        // The row starts with an invalid value for each field, and only attributes with a known
        // name and some text replace one. With the fields Page and Visits, a row that has just
        // Visits="4" becomes {invalid, 4}.
        QVariantList &values = packet.Rows.emplace_back(packet.Fields.size());
        for (TXmlAttribute attribute = row.GetAttributes(); attribute; attribute = attribute.GetNext()) {
            const int column = packet.IndexOf(attribute.GetName());
            if (const QString value = attribute.GetValue(); column >= 0 && !value.isEmpty())
                values[column] = valueOf(value, packet.Fields[column].FieldType);
        }
    }
    return packet;
}

QDate MonthKeyToDate(const QString &key)
{
    // "2026-3" gives 1 March 2026; a key without a month gives January.
    return {numberOr(key.section(u'-', 0, 0), 2000), numberOr(key.section(u'-', 1), 1), 1};
}

void DebugLog(const QString &text)
{
    static zqBase::TEventLog log;
    // Worked out once, in the first call, even if several threads log at the same time. The folder
    // is created only when the switch is set.
    static const bool wanted = [] {
        log.FileName = platform::programFolder() + "/Debug/Pomvia.log";
        log.DateTimeFormat = "hh:mm:ss:zzz";
        return log.Enabled = platform::hasSwitch("debug") && QDir().mkpath(platform::programFolder() + "/Debug");
    }();
    if (wanted)
        log.WriteEventString(QString("ThrId: %1 %2").arg(platform::isMainThread() ? 0 : platform::currentThreadId()).arg(text));
}

void PostToLog(const core::LogText &text, core::LogKind severity, int project)
{
    zqVaxoUtils::MessageToMeX("Pomvia", project, text, severity);
}

QString SupportLink()
{
    return "<a href=\"sendmgr://SupportRequest\">" + tr("contact Sorvane Support Team") + "</a>";
}

} // namespace Statcore
