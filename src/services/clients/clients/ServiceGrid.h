#pragma once
// Sites against services, as the Client Manager's lists show them.
#include "Clientcore/Client.h"
#include "zqStSkinTree/TreeCtrl.h"

class QAbstractButton;

namespace clients {

QStringList ServiceOrder(); // those whose tools are installed, as the features bar has them

// That column, and one for each service, which says "Enabled" where the row's site has it.
std::vector<zqStSkinTree::TColumn> ServiceColumns(const zqStSkinTree::TColumn &first, bool sortable,
                                                  const std::function<Clientcore::TSitesClient(const zqStSkinTree::TNode &row)> &siteOf);

// A double click or Enter presses that button, and not the dialog's main one.
void OpenRowsBy(zqStSkinTree::TTree &tree, QAbstractButton &button);

// Picture and address of each project, looked up once for all the rows of a list.
QHash<int, zqStSkinTree::TCell> SiteCells();

} // namespace clients
