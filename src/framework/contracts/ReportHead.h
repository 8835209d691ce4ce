#pragma once
// The head of a report tells, below "Created on" with today's date, of which day its figures are and what a filter has left out:
//
//     jxReport::AddFact(*report->GetData()->Params(), "Last scanning on:", lastScan);
//     jxReport::AddFact(*report->GetData()->Params(), "Filter:", filter.Name);
#include "core/NamedValues.h"
#include "platform/objects/Text.h"
#include <QDateTime>
#include <QRegularExpression>

namespace jxReport {

// Reports translate the caption. Without a value it stands alone.
inline void AddFact(core::InamedValues &params, const QString &caption, const QVariant &value = {})
{
    int line = 1;
    const auto name = [&](const char *part) { return QString("report::info_%1_%2").arg(part).arg(line); };
    while (!params.GetValue(name("name")).isNull())
        ++line;
    params.SetValue(name("name"), caption);
    const bool isDay = value.typeId() == QMetaType::QDate;
    if (isDay || value.typeId() == QMetaType::QDateTime) {
        params.SetValue(name("value"), value.toDateTime());
        params.SetValue(name("sformat"), isDay ? "ddddd" : "d mmmm yyyy, hh:nn");
    } else if (!value.isNull()) {
        params.SetValue(name("value"), value.toString().toHtmlEscaped());
    }
}

// A message for those who read a report: its last sentences, from "Please" on, tell what to do about it to who has this program, and so
// does one that names a file of this computer.
inline QString WithoutAdvice(const QString &message)
{
    static const QRegularExpression file(R"(:?[^.:!?]*\s"?/\w[^/]*/.*)", QRegularExpression::DotMatchesEverythingOption);
    return QString(u' ' + message).section(" Please ", 0, 0).remove(file).trimmed();
}

} // namespace jxReport
