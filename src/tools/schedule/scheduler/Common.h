#pragma once
// What the scheduler's pages and dialogs share.
#include "Timetabstub/Schedulerutils.h"
#include <QMap>

class QCheckBox;
class QPlainTextEdit;

namespace zqHtmlPreview {
class HtmlView;
}

namespace scheduler {

using Definition = Ref<Timetabstub::ITaskDefinition>;

Ref<Timetabstub::IScheduler> engine(); // throws when there is none
QString projectName(const Timetabstub::ITaskDefinition &definition); // as all lists have it

inline constexpr char ResetFiltersQuestion[] = "scheduler_auto_reset_filter"; // its name for Coreforms/DSAMsg.h
constexpr int LongestText = 2000;
QPlainTextEdit *memo(QString &value); // an editor for no more than that

// A choice that isn't possible is off, but `withheld` until it is: who only passes by such a report still wants his mails.
void allow(QCheckBox &choice, bool possible, bool &withheld);

// Shows a page of Templates/scheduler, or why it can't. "%NAME%" becomes that value, which is HTML; what stands between
// "<!-- IF NAME START -->" and "<!-- IF NAME END -->" goes when the value is empty.
using PageValues = QMap<QString, QString>;
void showPage(zqHtmlPreview::HtmlView &view, const QString &fileName, PageValues values = {});

} // namespace scheduler
