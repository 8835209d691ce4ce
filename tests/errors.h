// What an action fails with; empty when it succeeds.
#pragma once
#include "platform/objects/Exception.h"
#include <functional>

inline QString errorOf(const std::function<void()> &action)
{
    try {
        action();
    } catch (const Exception &error) {
        return error.text();
    }
    return {};
}
