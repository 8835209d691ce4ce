/*
 * Declares the factory that builds the wizard's dialog from its setup.
 */
#pragma once
#include "Trackwizard/Tracking.h"
#include <QDialog>

namespace Trackwizard {

std::unique_ptr<QDialog> CreateStatWizard(const TWizardSetup &setup);

} // namespace Trackwizard
