#pragma once
// Messages that several callers send, by name: the object "notify.templates".
#include "platform/objects/Interface.h"

namespace notify {

class IMessageTemplateFormatter : public virtual IInterface
{
public:
    static constexpr Iid<IMessageTemplateFormatter> iid{"{A89E4FD7-2DEB-46FB-A636-E8B858124C69}"};
    // HTML, as the arguments are. Empty when there is no such template; "connection.test" takes the error.
    virtual QString FormatTemplate(const QString &name, const QStringList &arguments) = 0;
};

struct TemplatesRegistration
{
    TemplatesRegistration();
    ~TemplatesRegistration();
};

} // namespace notify
