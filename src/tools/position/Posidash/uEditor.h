#pragma once
#include "core/NamedValues.h"

class QWidget;

namespace Posidash {

// The settings of a dashboard block: which profile it shows and, of competitors, the top level. They go straight into the block's
// values ("profile::id", "top_level"). None for a block without project, or one that isn't the position checker's.
QWidget *CreateEditor(QWidget *parent, const Ref<core::InamedValues> &values);
int ReportOfBlock(const QString &id); // a Posicore::TReportCode; 0 for the blocks of others

} // namespace Posidash
