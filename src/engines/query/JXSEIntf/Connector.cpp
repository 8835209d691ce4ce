#include "JXSEIntf/Connector.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

namespace JXSEIntf {

TScanProjectData TJXSEScanTaskConnectorCmp::DoGetProjectData() const
{
    if (!OnGetProjectData)
        throw Exception(tr("Cannot determine the active project."));
    TScanProjectData project;
    OnGetProjectData(project);
    return project;
}

} // namespace JXSEIntf
