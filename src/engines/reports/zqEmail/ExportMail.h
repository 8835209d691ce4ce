#pragma once
// Mails a report that a tool shows, as one message with all that it needs. Main thread; with no mail manager they throw.
//
//     SendReport({.FileName = page, .Name = title, .Project = project}, "radovoz", this);
#include "zqExport/Exporter.h"

class QWidget;

namespace zqEmail {

// The user chooses receiver and form. False: cancelled, not sent, or there is no such page.
struct TLetter // what the dialog begins with
{
    QString Subject = {}, Body = {};
};
bool SendReport(const zqExport::TReportPage &report, const QString &plugin, QWidget *window = nullptr, const TLetter &letter = {});

// Mails to the suite's support, from the user's default account; the name is the subject.
bool SendError(const zqExport::TReportPage &report, QWidget *window = nullptr);

} // namespace zqEmail
