#pragma once
#include "Vaultcommon/Vaultry.h"
#include <QFile>

namespace Vaultcommon {

// Appends each "message" to DB/Vaultry/Vaultconsole.log, with the time before each line. One handler has the file at a time: others
// write nothing. A log that can't be written stops no work.
class TdbmTextLogEventHandler : public Object<IdbmEventHandler>
{
public:
    TdbmTextLogEventHandler();
    void Handle(const Ref<InamedValues> &values) override;

private:
    QFile m_file;
    bool m_atLineStart = true;
};

} // namespace Vaultcommon
