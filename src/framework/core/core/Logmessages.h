#pragma once
#include "core/Log.h"

namespace core {

// An item without source and project, for "task::message".
Ref<ILogItem> CreateLogMessage(int kind, const QString &text, const QDateTime &time = QDateTime::currentDateTime(),
                               const QVariant &data = {});

} // namespace core
