/*
 * Gets the object that does the work from a function looked up by name in the library JXSEJob,
 * giving it the component as its set of handlers.
 */
#include "JXSEJobCmn/Job.h"
#include "platform/system/Application.h"

namespace JXSEJobCmn {

using MakeObject = std::unique_ptr<TJXSEObject>(const TSEJobEvents &events);

TJXSEJobCmp::TJXSEJobCmp() : m_object(platform::exported<MakeObject>("JXSEJob", "GetTJXSEObject")(*this)) {}

} // namespace JXSEJobCmn
