#pragma once
#include "platform/objects/Exception.h"

namespace zqcommon {

// A failure that the online service or its client numbers, for callers that act by the number. A cancelled call throws Abort.
class NumberedError : public Exception
{
public:
    NumberedError(int number, const QString &text) : Exception(text), m_number(number) {}
    ~NumberedError() override;
    int number() const { return m_number; }

private:
    int m_number;
};

} // namespace zqcommon
