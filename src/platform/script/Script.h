#pragma once
// JavaScript. An engine belongs to the thread that made it; a thread may have several, each with globals of its own.
//
//     Script script;
//     script.set("utils", ScriptObject().field("cArg1", text).property("Upper", [&] { return text.toUpper(); }));
//     script.text("utils.cArg1 = 'a'; utils.upper"); // "A"
//
// Values: undefined is an empty variant, null is Null, numbers are int or double; arrays are QVariantList, other objects
// QVariantMap, dates QDateTime; a ScriptObject goes in and comes out as itself.
// An exception of a native function reaches the script as an Error and, when it isn't caught there, the caller as it was.
#include "platform/objects/Exception.h"
#include <QVariant>
#include <chrono>
#include <functional>
#include <memory>

namespace platform {

// Its text is "Notice type: Error", "Message: …" and "Line: …" on three lines.
class ScriptError : public Exception
{
public:
    ScriptError(const QString &message, int line);
    ~ScriptError() override;
    const QString &message() const { return m_message; }
    int line() const { return m_line; } // 0: unknown

private:
    QString m_message;
    int m_line;
};

using ScriptFunction = std::function<QVariant(const QVariantList &arguments)>;

// What a script sees of an object of ours. Scripts may write the names in any letter case. What the functions and fields
// refer to has to live as long as the engine, or until the object is removed and no script variable holds it any more.
class ScriptObject
{
public:
    ScriptObject();
    ~ScriptObject();
    ScriptObject(const ScriptObject &);
    ScriptObject &operator=(const ScriptObject &);

    ScriptObject &property(const QString &name, std::function<QVariant()> get, std::function<void(const QVariant &)> set = {});
    ScriptObject &method(const QString &name, ScriptFunction function);
    template<class T>
    ScriptObject &field(const QString &name, T &value)
    {
        const auto set = [&value](const QVariant &given) { value = given.value<T>(); };
        return property(name, [&value] { return QVariant::fromValue(value); }, set);
    }

private:
    friend class ScriptMember;
    class Private;
    std::shared_ptr<Private> d; // copies are the same object
};

class Script
{
public:
    Script();
    ~Script();
    std::chrono::milliseconds timeLimit{}; // of each call of the next three; 0: none

    QVariant evaluate(const QString &code); // the value of the last statement
    QString text(const QString &code);      // the same, as the script itself would write it
    QVariant call(const QString &function, const QVariantList &arguments = {});

    // Global names.
    void set(const QString &name, const QVariant &value);
    void set(const QString &name, const ScriptObject &object);
    void setFunction(const QString &name, ScriptFunction function);
    void remove(const QString &name);
    bool has(const QString &name) const;

    void stop(); // from any thread: the running call and all that follow throw Abort
    void collectGarbage();

private:
    class Private;
    std::unique_ptr<Private> d;
};

} // namespace platform

Q_DECLARE_METATYPE(platform::ScriptObject)
