#pragma once
#include "Headedit/MetaTags.h"

class QWidget;

namespace Headedit {

// Tells which meta tags weren't changed, since they lie in locked regions. Page names are shown without the site's root folder.
void ShowFailedChanges(QWidget *parent, const std::vector<MetaFailure> &failures, const QString &root);

} // namespace Headedit
