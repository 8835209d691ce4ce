#pragma once
#include "platform/objects/Interface.h"
#include <QDateTime>

namespace core {

// The low 16 bits say where it shows.
enum LogKind {
    MessageWindow = 0, // an error, in the Messages Log
    LogError = 1, // this and the next two: a balloon, and the history of messages
    LogWarning = 2,
    LogInformation = 3,
    HidesByItself = 0x10000,
    GoesWhenClicked = 0x40000 // its link
};

struct TLogItemRecord
{
    QString source{};   // a tool's name or caption
    int projectId = -1; // below 1: none
    QString text{};     // HTML
    int kind = MessageWindow;
    QDateTime time = QDateTime::currentDateTime();
    QVariant data{}; // may name a message template
};

class ILogItem : public virtual IInterface
{
public:
    static constexpr Iid<ILogItem> iid{"{5E2BDDDE-755D-40CB-92A1-559A853D7EA0}"};
    virtual const TLogItemRecord &Record() const = 0;
};

class ILogManager : public virtual IInterface
{
public:
    static constexpr Iid<ILogManager> iid{"{23CF4B18-512C-4E23-BAB8-D50A6E461AD3}"};
    virtual void Add(TLogItemRecord item) = 0; // kept, and posted on "log::messages"
    virtual QString Text() const = 0;          // the whole log
};

// Registered as "notify.templates".
class IMessageTemplateWrapper : public virtual IInterface
{
public:
    static constexpr Iid<IMessageTemplateWrapper> iid{"{F7CC1B5E-5ABF-47CB-84EA-94FFB0E7F945}"};
    virtual QString WrapInTemplate(const QString &name, const QString &text) = 0; // unchanged without such a template
};

} // namespace core
