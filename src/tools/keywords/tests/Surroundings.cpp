/*
 * Registers the environment, built around FakeEngines, before any test runs.
 */
#include "FakeEngines.h"
#include "Surroundings.h"

static const auto *const surroundings = testing::AddGlobalTestEnvironment(new Surroundings<FakeEngines>("Termhunter.dll"));
