#pragma once
// Help books are folders of HTML topics below Help in the program folder. F1 opens the topic of the widget's property
// "helpContext", a number; it counts for all that lies in the widget. Each tool has a range of numbers, and its own book:
// see data/help/README.md.
#include <QString>

class QWidget;

namespace zqVaxoKrnl {

class THostForm;

constexpr int HostHelp = 20000; // to 29999: the main window and its dialogs

bool OpenHelp(const QString &book, const QString &topic = {}); // false: there is no such topic
bool OpenHelpContext(int context);
int HelpContextOf(const QWidget *widget); // 0: none
QString WhatsThis(const QWidget *widget); // HTML; empty: nothing is known of it

void GotoUrl(const QString &page); // a named page of the maker's site, in the browser

void AddHelpCommands(THostForm &form);
void ShowTips(); // once a run, while the user wants them

} // namespace zqVaxoKrnl
