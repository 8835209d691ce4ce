#pragma once
#include "core/NamedValues.h"

// Turns the tables in which older versions kept projects, profiles and rankings into the documents of today. "src" and "dst" name
// the two databases ("SEDATA", "zarazi"). What the second held is replaced; after an error, which is thrown, it is as it was.
extern "C" void Convert811(const Ref<core::InamedValues> &parameters);
