#pragma once
#include "Clientcore/Client.h"

class QWidget;

namespace clients {

// The wizard for an account; for one without an id it makes a new one. Gives the id, which is 0 when none was made.
int EditClient(QWidget *parent, const Clientcore::TClientViewer &client);

} // namespace clients
