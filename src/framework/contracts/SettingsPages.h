#pragma once
#include <QString>

namespace core {

// What a tool's page of the settings dialog is too when it is several: the host shows the one that it was asked for.
class ISettingsPages
{
public:
    virtual ~ISettingsPages() = default;
    virtual void open(const QString &name) = 0; // in any letter case
};

} // namespace core
