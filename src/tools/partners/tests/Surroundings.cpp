/*
 * Registers the shared test environment before main; GoogleTest takes ownership of it.
 */
#include "PartnerEngines.h"
#include "Surroundings.h"

static const auto *const surroundings = testing::AddGlobalTestEnvironment(new Surroundings<PartnerEngines>("Allyscout"));
