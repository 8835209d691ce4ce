/*
 * Registers the LinkEngines surroundings with googletest during static initialisation; googletest
 * then owns the object.
 */
#include "LinkEngines.h"
#include "Surroundings.h"

static const auto *const surroundings = testing::AddGlobalTestEnvironment(new Surroundings<LinkEngines>("SEDATA"));
