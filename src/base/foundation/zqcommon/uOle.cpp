#include "zqcommon/uOle.h"

namespace zqcommon {

NumberedError::~NumberedError() = default; // here, so that all libraries mean one class

} // namespace zqcommon
