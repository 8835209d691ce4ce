/*
 * Runs JavaScript with SpiderMonkey and passes values and calls between scripts and C++. A thread
 * has one Context, made at its first use and shared by its Scripts, each with a global object of
 * its own; a Script therefore belongs to the thread that made it. Code runs through
 * Script::Private::run(), which sets the stop flag and the time limit and turns a failure into a
 * C++ exception. toScript() and fromScript() convert values; a ScriptObject goes in as a wrapper
 * whose members are made when a script first names them. Exceptions from C++ functions cross the
 * engine as script errors and are thrown again behind it.
 */
#include "platform/script/Script.h"
#include "platform/objects/Text.h"
#include <QDateTime>
#include <QHash>
#include <condition_variable>
#include <js/Array.h>
#include <js/BuildId.h>
#include <js/CallAndConstruct.h>
#include <js/CompilationAndEvaluation.h>
#include <js/Conversions.h>
#include <js/Date.h>
#include <js/Exception.h>
#include <js/Initialization.h>
#include <js/Interrupt.h>
#include <js/Object.h>
#include <js/PropertyAndElement.h>
#include <js/SourceText.h>
#include <jsapi.h>
#include <jsfriendapi.h>
#include <map>
#include <mutex>
#include <thread>

namespace platform {

using Clock = std::chrono::steady_clock;

ScriptError::ScriptError(const QString &message, int line)
    : Exception(QStringLiteral("Notice type: Error\nMessage: %1\nLine: %2").arg(message).arg(line)), m_message(message), m_line(line)
{
}
ScriptError::~ScriptError() = default;

// Shared by the copies of a ScriptObject: a member added to one copy is there in the others, also
// in those that scripts hold.
class ScriptObject::Private
{
public:
    // A method has only `call`. A property has `get`, and an empty `set` if it can only be read.
    struct Member
    {
        std::function<QVariant()> get;
        std::function<void(const QVariant &)> set;
        ScriptFunction call;
    };
    // Entries are only appended, because the functions made for scripts remember their index.
    QList<Member> members;
    QHash<QString, int> names; // in lower case
};

ScriptObject::ScriptObject() : d(std::make_shared<Private>()) {}
ScriptObject::~ScriptObject() = default;
ScriptObject::ScriptObject(const ScriptObject &) = default;
ScriptObject &ScriptObject::operator=(const ScriptObject &) = default;

ScriptObject &ScriptObject::property(const QString &name, std::function<QVariant()> get, std::function<void(const QVariant &)> set)
{
    // The size before the append is the new member's index. A name given again, in whatever case,
    // leads to the new member, while functions that a script already holds keep the old one.
    d->names[name.toLower()] = int(d->members.size());
    d->members.append({std::move(get), std::move(set), {}});
    return *this;
}

ScriptObject &ScriptObject::method(const QString &name, ScriptFunction function)
{
    d->names[name.toLower()] = int(d->members.size());
    d->members.append({{}, {}, std::move(function)});
    return *this;
}

namespace {

// The engine's context of a thread; it goes when the thread ends.
struct Context
{
    Context();
    ~Context();
    Context(const Context &) = delete;

    JSContext *cx;
    // The maximum means no limit. Only the context's own thread reads and writes it, so it needs
    // no lock.
    Clock::time_point end = Clock::time_point::max(); // of the running call
    // Null while no Script runs on this thread.
    const std::atomic<bool> *stopped = nullptr;       // by its engine's stop()
    // What a function of ours threw last, and the Error that scripts got for it.
    std::exception_ptr thrown;
    // A root, so that the error isn't collected and can be compared with a later one. Behind a
    // pointer, because it has to go before the context does.
    std::unique_ptr<JS::PersistentRootedValue> thrownAs;
};

std::atomic<int> contexts = 0;

// The library wants to be shut down after its last context. With one left, of a thread that hasn't ended, its own end would
// crash, so the process ends before that.
void startLibrary()
{
    static const bool started = [] {
        // on_exit() hands over the status, which _Exit() needs. By then the context of the thread
        // that called exit() is destroyed, so those still counted belong to other threads.
        on_exit(+[](int status, void *) {
            if (!contexts) {
                JS_ShutDown();
                return;
            }
            // _Exit() doesn't write out the buffers of stdio.
            fflush(nullptr);
            _Exit(status);
        }, nullptr);
        JS::SetProcessBuildIdOp([](JS::BuildIdCharVector *id) { return id->append('1'); }); // what is compiled stays in this process
        return JS_Init();
    }();
    // The outcome is kept, so after a failed start each later context throws here too.
    if (!started)
        throw Exception(tr("The script engine doesn't start"));
}

// Some of the library is written in JavaScript. To compile that takes longer than most of our scripts, so only the first context does it.
bool compileLibrary(JSContext *cx)
{
    static auto &compiled = *new std::vector<uint8_t>; // in use until the library is shut down
    static std::mutex mutex;
    std::unique_lock lock(mutex);
    // Filled once under the lock and not changed afterwards, so it can be read without it and
    // threads needn't wait for each other.
    if (!compiled.empty()) {
        lock.unlock();
        return JS::InitSelfHostedCode(cx, compiled);
    }
    // Most scripts end before machine code pays, so it is made only of what has run this often.
    JS_SetGlobalJitCompilerOption(cx, JSJITCOMPILER_BASELINE_INTERPRETER_WARMUP_TRIGGER, 1000);
    // The lock is held until this is done: a second thread waits and then takes the compiled code.
    return JS::InitSelfHostedCode(cx, nullptr, [](JSContext *, JS::SelfHostedCache code) {
        compiled.assign(code.begin(), code.end());
        return true;
    });
}

Context::Context()
{
    startLibrary();
    cx = JS_NewContext(JS::DefaultHeapMaxBytes);
    if (!cx || !compileLibrary(cx))
        throw Exception(tr("The script engine doesn't start"));
    ++contexts;
    JS_SetContextPrivate(cx, this);
    // Runs on the context's own thread when somebody has requested an interrupt. False ends the
    // script without a pending error, by which throwError() knows that the time was over.
    JS_AddInterruptCallback(cx, [](JSContext *cx) {
        const auto &own = *static_cast<Context *>(JS_GetContextPrivate(cx));
        return Clock::now() < own.end && !(own.stopped && *own.stopped);
    });
    thrownAs = std::make_unique<JS::PersistentRootedValue>(cx);
}

Context::~Context()
{
    // A root must be gone before its context is destroyed.
    thrownAs.reset();
    JS_DestroyContext(cx);
    --contexts;
}

Context &context()
{
    // Made at the first call in each thread. If the constructor throws, the next call tries again.
    thread_local Context context;
    return context;
}

// Points into the text, so it is valid only while that lives unchanged.
const char16_t *characters(const QString &text)
{
    return reinterpret_cast<const char16_t *>(text.utf16());
}

// Takes the null that a failed JS::ToString() gives as an empty text; the error stays pending for
// the caller.
QString toText(JSContext *cx, JSString *string)
{
    if (!string)
        return {};
    QString text(qsizetype(JS_GetStringLength(string)), Qt::Uninitialized);
    JS_CopyStringChars(cx, mozilla::Range<char16_t>(reinterpret_cast<char16_t *>(text.data()), text.size()), string);
    return text;
}

} // namespace

// Declared ahead, as the class below needs them, while they need that class through ours().
static void finalizeObject(JS::GCContext *, JSObject *object);
static bool resolveMember(JSContext *cx, JS::HandleObject object, JS::HandleId id, bool *resolved);

namespace {

// The engine calls `resolve` when a wrapper doesn't have a property yet, and `finalize` when it
// collects the wrapper.
const JSClassOps objectOperations{.addProperty = nullptr, .delProperty = nullptr, .enumerate = nullptr, .newEnumerate = nullptr,
    .resolve = resolveMember, .mayResolve = nullptr, .finalize = finalizeObject, .call = nullptr, .construct = nullptr, .trace = nullptr};
// Slot 0 holds a ScriptObject on the heap. Finalized in the foreground, that is on the context's
// thread, since what the functions of the object hold is destroyed with it.
const JSClass objectClass{"Object", JSCLASS_HAS_RESERVED_SLOTS(1) | JSCLASS_FOREGROUND_FINALIZE, &objectOperations,
    nullptr, nullptr, nullptr};

// The address of the class tells our wrappers from other objects, for which this gives null, as it
// does for a wrapper whose slot is still empty.
ScriptObject *ours(JSObject *object)
{
    return JS::GetClass(object) == &objectClass ? JS::GetMaybePtrFromReservedSlot<ScriptObject>(object, 0) : nullptr;
}

// The wrapper owns a copy of the object, which finalizeObject() deletes. Each call makes a new
// wrapper, so an object passed twice isn't "===" to itself in a script.
JSObject *wrap(JSContext *cx, const ScriptObject &object)
{
    JSObject *wrapper = JS_NewObject(cx, &objectClass);
    if (wrapper)
        JS::SetReservedSlot(wrapper, 0, JS::PrivateValue(new ScriptObject(object)));
    return wrapper;
}

bool toScript(JSContext *cx, const QVariant &value, JS::MutableHandleValue out);

bool textToScript(JSContext *cx, const QString &text, JS::MutableHandleValue out)
{
    JSString *string = JS_NewUCStringCopyN(cx, characters(text), text.size());
    if (string)
        out.setString(string);
    return string;
}

bool listToScript(JSContext *cx, const QVariantList &list, JS::MutableHandleValue out)
{
    JS::RootedObject array(cx, JS::NewArrayObject(cx, list.size()));
    JS::RootedValue item(cx);
    // Without an array the loop is skipped and the function returns false, with the engine's error
    // pending.
    for (qsizetype i = 0; array && i < list.size(); ++i) {
        if (!toScript(cx, list[i], &item) || !JS_SetElement(cx, array, uint32_t(i), item))
            return false;
    }
    out.setObjectOrNull(array);
    return array;
}

bool mapToScript(JSContext *cx, const QVariantMap &map, JS::MutableHandleValue out)
{
    JS::RootedObject object(cx, JS_NewPlainObject(cx));
    JS::RootedValue item(cx);
    for (auto it = map.begin(); object && it != map.end(); ++it) {
        // Defined and not set, so that a key such as "__proto__" becomes a plain property.
        if (!toScript(cx, it.value(), &item)
            || !JS_DefineUCProperty(cx, object, characters(it.key()), it.key().size(), item, JSPROP_ENUMERATE))
            return false;
    }
    out.setObjectOrNull(object);
    return object;
}

// False means that an error is pending in the engine. An invalid variant becomes undefined, a null
// pointer null; fromScript() turns both back.
bool toScript(JSContext *cx, const QVariant &value, JS::MutableHandleValue out)
{
    switch (value.typeId()) {
    case QMetaType::UnknownType:
        out.setUndefined();
        return true;
    case QMetaType::Nullptr:
        out.setNull();
        return true;
    case QMetaType::Bool:
        out.setBoolean(value.toBool());
        return true;
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Long:
    case QMetaType::ULong:
    case QMetaType::LongLong:
    case QMetaType::ULongLong:
    case QMetaType::Float:
    case QMetaType::Double:
        // Scripts have only doubles here: 9007199254740993 arrives as 9007199254740992. A whole
        // number that fits into 32 bits comes back from fromScript() as an int, even if it was a
        // double.
        out.setNumber(value.toDouble());
        return true;
    case QMetaType::QDate:
    case QMetaType::QDateTime:
        out.setObjectOrNull(JS::NewDateObject(cx, JS::TimeClip(double(value.toDateTime().toMSecsSinceEpoch()))));
        return out.isObject();
    case QMetaType::QVariantList:
    case QMetaType::QStringList:
        return listToScript(cx, value.toList(), out);
    case QMetaType::QVariantMap:
    case QMetaType::QVariantHash:
        return mapToScript(cx, value.toMap(), out);
    // Types without a case pass as the text that QVariant makes of them, which is empty if it
    // knows none.
    default:
        if (value.metaType() != QMetaType::fromType<ScriptObject>())
            return textToScript(cx, value.toString(), out);
        out.setObjectOrNull(wrap(cx, value.value<ScriptObject>()));
        return out.isObject();
    }
}

// An empty variant and a pending error when it can't be done.
QVariant fromScript(JSContext *cx, JS::HandleValue value, int depth = 0);

QVariant objectFromScript(JSContext *cx, JS::HandleObject object, int depth)
{
    // A wrapper of ours comes back as the ScriptObject that went in, with the same shared members.
    if (const ScriptObject *mine = ours(object))
        return QVariant::fromValue(*mine);
    bool is = false;
    // A list that holds itself would go on without end. Depths 0 to 100 are converted; anything
    // nested deeper is refused too, even without a circle.
    if (depth > 100) {
        JS_ReportErrorUTF8(cx, "The value contains itself");
        return {};
    }
    JS::RootedValue item(cx);
    if (JS::ObjectIsDate(cx, object, &is) && is) {
        const JS::RootedValue date(cx, JS::ObjectValue(*object));
        double milliseconds = 0;
        // An invalid date of the script becomes an invalid QDateTime.
        if (!JS::ToNumber(cx, date, &milliseconds) || std::isnan(milliseconds))
            return QDateTime();
        return QDateTime::fromMSecsSinceEpoch(qint64(milliseconds));
    }
    if (JS::IsArrayObject(cx, object, &is) && is) {
        uint32_t length = 0;
        JS::GetArrayLength(cx, object, &length);
        QVariantList list;
        for (uint32_t i = 0; i < length; ++i) {
            // May run a getter of the script, so it can fail. A gap gives undefined: [1,,3]
            // becomes three items with an empty one in the middle.
            if (!JS_GetElement(cx, object, i, &item))
                return {};
            list.append(fromScript(cx, item, depth + 1));
            // An empty variant may also stand for undefined, so only the pending error tells a
            // failure.
            if (JS_IsExceptionPending(cx))
                return {};
        }
        return list;
    }
    JS::Rooted<JS::IdVector> ids(cx, JS::IdVector(cx));
    // Gives the object's own enumerable names, without symbols. A function gets here too and
    // usually becomes an empty map.
    if (!JS_Enumerate(cx, object, &ids))
        return {};
    QVariantMap map;
    JS::RootedId id(cx);
    for (size_t i = 0; i < ids.length(); ++i) {
        id = ids[i];
        JS::RootedValue name(cx);
        if (!JS_IdToValue(cx, id, &name) || !JS_GetPropertyById(cx, object, id, &item))
            return {};
        // The map sorts by name, so the script's order is lost.
        map[toText(cx, JS::ToString(cx, name))] = fromScript(cx, item, depth + 1);
        if (JS_IsExceptionPending(cx))
            return {};
    }
    return map;
}

QVariant fromScript(JSContext *cx, JS::HandleValue value, int depth)
{
    if (value.isNull())
        return QVariant::fromValue(nullptr);
    if (value.isBoolean())
        return value.toBoolean();
    if (value.isInt32())
        return value.toInt32();
    if (value.isDouble())
        return value.toDouble();
    if (value.isString())
        return toText(cx, value.toString());
    // Undefined, symbols and BigInts become an empty variant, without an error.
    if (!value.isObject())
        return {};
    const JS::RootedObject object(cx, &value.toObject());
    return objectFromScript(cx, object, depth);
}

// Runs code of ours for a script: no exception may pass through the engine.
template<class Action>
bool guarded(JSContext *cx, const Action &action)
{
    try {
        return action();
    } catch (...) {
        // Keeps the exception together with the Error made from it. If the script lets that Error
        // through, throwError() finds the same object and throws the original with its type; if
        // the script catches it and throws another, that one counts.
        Context &own = context();
        own.thrown = std::current_exception();
        // The text goes through "%s", as it may contain percent signs itself.
        JS_ReportErrorUTF8(cx, "%s", currentExceptionText().toUtf8().constData());
        JS::RootedValue error(cx);
        // Only reads the error, which stays pending for the script.
        JS_GetPendingException(cx, &error);
        own.thrownAs->set(error);
        return false;
    }
}

} // namespace

// A getter, setter or method as the engine sees it: a function with the wrapper in its first slot, the member in its second.
class ScriptMember
{
public:
    // Names are compared in lower case, so "Name" and "name" both become properties that lead to
    // the same member. For an unknown name `resolved` stays false and the engine looks on in the
    // prototype, where it finds toString() for instance.
    static bool resolve(JSContext *cx, JS::HandleObject wrapper, JS::HandleId id, bool *resolved)
    {
        const auto &object = *ours(wrapper)->d;
        const auto number = id.isString() ? object.names.find(toText(cx, id.toString()).toLower()) : object.names.end();
        *resolved = number != object.names.end();
        if (!*resolved)
            return true;
        const auto function = [&](JSNative native) {
            JSFunction *made = js::NewFunctionWithReserved(cx, native, 0, 0, "native");
            if (!made)
                return static_cast<JSObject *>(nullptr);
            // Keeps the wrapper alive, and with it the member, as long as a script holds just the
            // function.
            js::SetFunctionNativeReserved(JS_GetFunctionObject(made), 0, JS::ObjectValue(*wrapper));
            js::SetFunctionNativeReserved(JS_GetFunctionObject(made), 1, JS::Int32Value(*number));
            return JS_GetFunctionObject(made);
        };
        if (object.members[*number].call) {
            const JS::RootedObject method(cx, function(call));
            return method && JS_DefinePropertyById(cx, wrapper, id, method, JSPROP_ENUMERATE);
        }
        // The getter is rooted before the setter is made, which may collect garbage. A property
        // that can only be read has a setter too, so that an assignment is an error and isn't
        // silently ignored.
        const JS::RootedObject getter(cx, function(get)), setter(cx, function(set));
        return getter && setter && JS_DefinePropertyById(cx, wrapper, id, getter, setter, JSPROP_ENUMERATE);
    }

private:
    static bool get(JSContext *cx, unsigned count, JS::Value *values)
    {
        const JS::CallArgs arguments = JS::CallArgsFromVp(count, values);
        return guarded(cx, [&] { return toScript(cx, member(arguments).get(), arguments.rval()); });
    }
    static bool set(JSContext *cx, unsigned count, JS::Value *values)
    {
        const JS::CallArgs arguments = JS::CallArgsFromVp(count, values);
        return guarded(cx, [&] {
            // The reference keeps the whole temporary copy of the member alive until the end of
            // the function.
            const auto &set = member(arguments).set;
            if (!set)
                throw Exception(tr("This property can only be read"));
            // A value that can't be converted leaves its error pending, and the setter isn't
            // called.
            const QVariant value = fromScript(cx, arguments.get(0));
            if (JS_IsExceptionPending(cx))
                return false;
            set(value);
            arguments.rval().setUndefined();
            return true;
        });
    }
    static bool call(JSContext *cx, unsigned count, JS::Value *values)
    {
        const JS::CallArgs arguments = JS::CallArgsFromVp(count, values);
        return guarded(cx, [&] {
            QVariantList list;
            for (unsigned i = 0; i < count; ++i)
                list.append(fromScript(cx, arguments[i]));
            return !JS_IsExceptionPending(cx) && toScript(cx, member(arguments).call(list), arguments.rval());
        });
    }
    // A copy: the object may be removed while it is called.
    static ScriptObject::Private::Member member(const JS::CallArgs &arguments)
    {
        // The wrapper comes from the function's slot and not from "this", so a method still works
        // when a script has put it into a variable.
        const ScriptObject &object = *ours(&js::GetFunctionNativeReserved(&arguments.callee(), 0).toObject());
        return object.d->members[js::GetFunctionNativeReserved(&arguments.callee(), 1).toInt32()];
    }
};

static void finalizeObject(JS::GCContext *, JSObject *object)
{
    // Null for a wrapper that never got its object, which delete accepts.
    delete ours(object);
}

static bool resolveMember(JSContext *cx, JS::HandleObject object, JS::HandleId id, bool *resolved)
{
    return ScriptMember::resolve(cx, object, id, resolved);
}

namespace {

// Interrupts contexts when their time is over.
class Watch
{
public:
    ~Watch()
    {
        set(nullptr, Clock::time_point::min());
        // The null context entered above ends run(). set() has also started the thread if there
        // was none, so there is one to join.
        m_thread.join();
    }
    void set(JSContext *cx, Clock::time_point end)
    {
        const std::lock_guard lock(m_mutex);
        // No limit means no entry: once its outermost run is over, a context isn't touched from
        // here any more and can be destroyed.
        if (end == Clock::time_point::max())
            m_ends.erase(cx);
        else
            m_ends[cx] = end;
        // The new thread can't read the map before this lock is released.
        if (!m_thread.joinable())
            m_thread = std::thread([this] { run(); });
        if (end < m_next) // a later one is found when the thread wakes up for the earlier
            m_changed.notify_one();
    }

private:
    void run()
    {
        std::unique_lock lock(m_mutex);
        while (!m_ends.contains(nullptr)) {
            // Found anew in each round, so it doesn't matter if the thread wakes up without a
            // reason.
            m_next = Clock::time_point::max();
            for (auto &[cx, end] : m_ends) {
                // Requests one interrupt and then puts the entry out of reach, or the loop would
                // repeat it without a pause. The engine keeps the request until the script's code
                // goes on, for instance after a C++ function.
                if (end <= Clock::now()) {
                    JS_RequestInterruptCallback(cx);
                    end = Clock::time_point::max();
                }
                m_next = std::min(m_next, end);
            }
            // Releases the lock while it waits, so that set() can change the map.
            m_changed.wait_until(lock, m_next);
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::map<JSContext *, Clock::time_point> m_ends;
    // The minimum until the first round, as a thread that isn't waiting yet needs no notice.
    Clock::time_point m_next = Clock::time_point::min();
    std::thread m_thread;
};

} // namespace

class Script::Private
{
public:
    // Makes the thread's context if this is its first Script. `cx` has to be declared before
    // `global`, which is built with it.
    Private() : cx(context().cx), global(cx)
    {
        static const JSClass globalClass{"global", JSCLASS_GLOBAL_FLAGS, &JS::DefaultGlobalClassOps, nullptr, nullptr, nullptr};
        global = JS_NewGlobalObject(cx, &globalClass, nullptr, JS::FireOnNewGlobalHook, JS::RealmOptions());
        if (!global)
            throw Exception(tr("The script engine doesn't start"));
    }

    // Runs `action` within the time limit; throws what went wrong.
    template<class Action>
    void run(std::chrono::milliseconds limit, const Action &action)
    {
        const JSAutoRealm realm(cx, global);
        // Runs can be nested, when a C++ function called by one script uses another Script. The
        // outer flag is therefore put back afterwards.
        const std::atomic<bool> *outer = std::exchange(context().stopped, &stopped);
        // Once stopped, a Script starts nothing more: this and each later run ends with Abort. A
        // limit of 0 means none.
        const bool inTime = !stopped && (limit.count() ? runLimited(limit, action) : action());
        context().stopped = outer;
        if (!inTime)
            throwError();
    }

    bool evaluate(const QString &code, JS::MutableHandleValue result)
    {
        JS::CompileOptions options(cx);
        options.setFileAndLine("script", 1);
        JS::SourceText<char16_t> source;
        // Borrowed: the engine reads the characters where they are, so `code` must outlive the
        // evaluation.
        return source.init(cx, characters(code), code.size(), JS::SourceOwnership::Borrowed)
            && JS::Evaluate(cx, options, source, result);
    }

    JSContext *const cx;
    JS::PersistentRootedObject global;
    // Atomic, since stop() may set it from another thread while the script runs.
    std::atomic<bool> stopped = false;

private:
    template<class Action>
    bool runLimited(std::chrono::milliseconds limit, const Action &action)
    {
        // One for all threads, made with the first limited run.
        static Watch watch;
        Clock::time_point &end = context().end;
        const Clock::time_point outer = end;
        // An inner run can shorten the time but not extend it: with 3 seconds left outside, a
        // limit of 10 gives 3.
        end = std::min(outer, Clock::now() + limit);
        watch.set(cx, end);
        const bool done = action();
        // Put back first, so that an interrupt requested just before finds the outer end and
        // doesn't break off the outer script.
        end = outer;
        watch.set(cx, outer);
        return done;
    }

    [[noreturn]] void throwError()
    {
        JS::RootedValue error(cx);
        // Asked first, since a stopped script also ends without a pending error, which would look
        // like the time limit.
        if (stopped)
            throw Abort();
        if (!JS_GetPendingException(cx, &error))
            throw ScriptError(tr("The script takes too long"), 0);
        // Cleared before the error is turned into text, as that may run the script's own
        // toString().
        JS_ClearPendingException(cx);
        Context &own = context();
        // The very Error that guarded() made, so the C++ exception behind it goes on with its
        // type. Both are emptied, so that it isn't thrown twice.
        if (error.isObject() && own.thrown && error == own.thrownAs->get()) {
            own.thrownAs->setUndefined();
            std::rethrow_exception(std::exchange(own.thrown, nullptr));
        }
        const JS::RootedObject object(cx, error.isObject() ? &error.toObject() : nullptr);
        // Only Error objects have a report; after "throw 'text'" the line is 0.
        const JSErrorReport *report = object ? JS_ErrorFromException(cx, object) : nullptr;
        const QString text = toText(cx, JS::ToString(cx, error));
        // The conversion may itself have failed, which would leave an error for the next run.
        JS_ClearPendingException(cx);
        throw ScriptError(text, report ? int(report->lineno) : 0);
    }
};

Script::Script() : d(std::make_unique<Private>()) {}

Script::~Script()
{
    // Kept aside, as `d` is gone when it is needed. The context belongs to the thread and stays;
    // without the root in `d` the global object can be collected.
    JSContext *cx = d->cx;
    d.reset();
    JS_GC(cx); // what the functions hold goes now, not some day
}

QVariant Script::evaluate(const QString &code)
{
    QVariant result;
    d->run(timeLimit, [&] {
        JS::RootedValue value(d->cx);
        if (!d->evaluate(code, &value))
            return false;
        // Converted within the run, since getters of the result may execute script code, which
        // also has to keep to the limit.
        result = fromScript(d->cx, value);
        return !JS_IsExceptionPending(d->cx);
    });
    return result;
}

// Converts as JavaScript does, unlike evaluate(): 1.50 gives "1.5" and undefined gives
// "undefined".
QString Script::text(const QString &code)
{
    QString result;
    d->run(timeLimit, [&] {
        JS::RootedValue value(d->cx);
        JSString *string = d->evaluate(code, &value) ? JS::ToString(d->cx, value) : nullptr;
        result = toText(d->cx, string);
        return string != nullptr;
    });
    return result;
}

QVariant Script::call(const QString &function, const QVariantList &arguments)
{
    QVariant result;
    d->run(timeLimit, [&] {
        // Rooted as a whole, because converting the next argument may collect garbage.
        JS::RootedVector<JS::Value> values(d->cx);
        JS::RootedValue value(d->cx), callee(d->cx);
        for (const QVariant &argument : arguments) {
            if (!toScript(d->cx, argument, &value) || !values.append(value))
                return false;
        }
        // Takes the name of a global function or an expression such as "(a, b) => a + b". What
        // isn't found as an object in the global one is evaluated, and so functions declared with
        // const or let are found too, which are no properties of it.
        const bool isName = JS_GetUCProperty(d->cx, d->global, characters(function), function.size(), &callee) && callee.isObject();
        if ((!isName && !d->evaluate(function, &callee)) || !JS_CallFunctionValue(d->cx, d->global, callee, values, &value))
            return false;
        result = fromScript(d->cx, value);
        return !JS_IsExceptionPending(d->cx);
    });
    return result;
}

void Script::set(const QString &name, const QVariant &value)
{
    // No limit is passed, here and in the functions below: they are meant for short work.
    d->run({}, [&] {
        JS::RootedValue converted(d->cx);
        return toScript(d->cx, value, &converted)
            && JS_SetUCProperty(d->cx, d->global, characters(name), name.size(), converted); // a script may have declared it
    });
}

void Script::set(const QString &name, const ScriptObject &object)
{
    set(name, QVariant::fromValue(object));
}

void Script::setFunction(const QString &name, ScriptFunction function)
{
    d->run({}, [&] {
        // A holder with this single method, made only to get a function from it. To read the
        // property calls ScriptMember::resolve(), and the function then keeps the holder alive.
        const JS::RootedObject holder(d->cx, wrap(d->cx, ScriptObject().method(name, std::move(function))));
        JS::RootedValue method(d->cx);
        return holder && JS_GetUCProperty(d->cx, holder, characters(name), name.size(), &method)
            && JS_DefineUCProperty(d->cx, d->global, characters(name), name.size(), method, JSPROP_ENUMERATE);
    });
}

void Script::remove(const QString &name)
{
    d->run({}, [&] {
        JS::ObjectOpResult result;
        // A name that doesn't exist is no error. Whether a property was really deleted is told in
        // `result` and not by an exception.
        return JS_DeleteUCProperty(d->cx, d->global, characters(name), name.size(), result);
    });
}

bool Script::has(const QString &name) const
{
    bool found = false;
    // Looks in the prototypes too, so "toString" is found; what a script declares with const or
    // let is not.
    d->run({}, [&] { return JS_HasUCProperty(d->cx, d->global, characters(name), name.size(), &found); });
    return found;
}

void Script::stop()
{
    // Set before the request, as the interrupt callback reads it. Both steps may come from another
    // thread.
    d->stopped = true;
    JS_RequestInterruptCallback(d->cx);
}

void Script::collectGarbage()
{
    // Collects for the whole context, that is for the other Scripts of this thread as well.
    JS_GC(d->cx);
}

} // namespace platform
