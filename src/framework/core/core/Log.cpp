#include "core/Coreinst.h"
#include "core/Logmessages.h"
#include "core/Managers.h"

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

class Manager : public Object<ILogManager>
{
public:
    void Add(TLogItemRecord record) override
    {
        if (record.data.metaType().id() == QMetaType::QString) {
            if (const auto templates = query<IMessageTemplateWrapper>(Core()->Find("notify.templates")))
                record.text = templates->WrapInTemplate(record.data.toString(), record.text);
        }
        record.time = QDateTime::currentDateTime();
        const auto item = std::make_shared<LogItem>(std::move(record));
        {
            const std::lock_guard lock(m_mutex);
            m_items.append(item);
        }
        if (const auto events = EventManager())
            events->Channel("log::messages")->Post({}, 0, toVariant(Ref<ILogItem>(item)));
    }

    QString Text() const override
    {
        const std::lock_guard lock(m_mutex);
        QString text;
        for (const auto &item : m_items) {
            const TLogItemRecord &record = item->Record();
            text += QStringLiteral("%1 %2: %3\n").arg(record.time.toString(u"yyyy-MM-dd HH:mm:ss"), record.source, record.text);
        }
        return text;
    }

private:
    mutable std::mutex m_mutex;
    QList<Ref<ILogItem>> m_items;
};

} // namespace

Ref<IInterface> makeLogManager()
{
    return std::make_shared<Manager>();
}

Ref<ILogItem> CreateLogMessage(int kind, const LogText &text, const QDateTime &time, const QVariant &data)
{
    return std::make_shared<LogItem>(TLogItemRecord{.text = text.html, .kind = kind, .time = time, .data = data});
}

void logError(const QString &source, const QString &text)
{
    static thread_local bool failing = false; // what shows the log may be what fails
    const auto log = LogManager();
    if (!log || failing) {
        qWarning("%s: %s", qPrintable(source), qPrintable(text));
        return;
    }
    failing = true;
    log->Add({.source = source, .text = LogText(text).html});
    failing = false;
}

} // namespace core
