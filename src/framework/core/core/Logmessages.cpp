#include "core/Logmessages.h"

namespace core {

namespace {

class LogItem : public Object<ILogItem>
{
public:
    explicit LogItem(TLogItemRecord record) : m_record(std::move(record)) {}
    const TLogItemRecord &Record() const override { return m_record; }

private:
    const TLogItemRecord m_record;
};

} // namespace

Ref<ILogItem> makeLogItem(TLogItemRecord record)
{
    return std::make_shared<LogItem>(std::move(record));
}

Ref<ILogItem> CreateLogMessage(int kind, const QString &text, const QDateTime &time, const QVariant &data)
{
    return makeLogItem({.text = text, .kind = kind, .time = time, .data = data});
}

} // namespace core
