#pragma once
#include <QString>

class QAbstractItemModel;
class QWidget;

namespace zqdlgs {

// Lets the user add, rename and delete the rows of the model, whose names stand in one column. True: there were changes, and OK was
// pressed. Otherwise they are the caller's to undo, as a table's in a transaction.
bool ExecuteGroupsEditor(QWidget *parent, QAbstractItemModel *groups, const QString &caption, int nameColumn = 0);

} // namespace zqdlgs
