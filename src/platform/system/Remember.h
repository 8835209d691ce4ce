#pragma once
#include <QVariant>
#include <functional>

namespace platform {

// For what is only kept in the registry from one time to the next, as a window's place: when it can't be written, that is logged,
// and holds for this program at least. Several changes are written together, or none.
void remember(const QString &key, const QString &name, const QVariant &value) noexcept;
void remember(const std::function<void()> &changes) noexcept;

// The same for any other step that may fail.
void attempt(const std::function<void()> &step) noexcept;

} // namespace platform
