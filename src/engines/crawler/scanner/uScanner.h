#pragma once
#include "scanner/uScannerHandler.h"

namespace scanner {

// The engine's options are a tree below these.
Ref<IScanner> CreateScanner(const Ref<Crawlobjects::ILinkedParams> &options);

QString WhyNobodyOpens(const QString &url); // whatever the connection; empty: a visitor may try

} // namespace scanner
