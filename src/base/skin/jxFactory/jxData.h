/*
 * Declares the function that makes data objects, whose class stays private to its source file.
 */
#pragma once
#include "jxFactory/Data.h"

namespace jxFactory {

Ref<IjxData> CreateData(zqxml::TXmlNode element);

} // namespace jxFactory
