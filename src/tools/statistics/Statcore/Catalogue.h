#pragma once
// The statistics' part of the online reports' catalogue; data/reports/README.md tells how it is written.
#include "Statcore/StatTypes.h"

namespace Statcore {

QByteArray ShippedCatalogue();
TCatalogue ReadCatalogue(const QByteArray &xml);

} // namespace Statcore
