#pragma once
// What has been done to an account, as a package for the service and in words for the user.
#include "Clientcore/Store.h"
#include "zqxml/Xml.h"

namespace Clientcore {

enum class TEditState { New, Delete, Edit, StateChange };

struct TClientChange
{
    TEditState state = TEditState::Edit;
    TClientViewer before{}, client{};
    zqxml::TXmlDocument package{};
    QStringList texts{};       // of an edit, a line each; none: nothing has changed
    bool uploadNeeded = false; // the service doesn't hear of a site without any service
};
TClientChange RegisterClientChange(const TViewerManager &engine, TEditState state, const TClientViewer &before, const TClientViewer &client);

zqxml::TXmlDocument NewClientPackage();
QString UpdateParameters(const zqxml::TXmlDocument &package); // they list its sites once more

} // namespace Clientcore
