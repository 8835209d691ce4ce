// Qt isn't built with the thread sanitizer, which therefore misses what it hands from thread to thread. Test programs tell it here. What
// is left to be ignored are reports in which Qt itself touches the memory on one side.
#if __has_feature(thread_sanitizer)
#include <QCoreApplication>
#include <cstdarg>
#include <dlfcn.h>

extern "C" void __tsan_acquire(void *);
extern "C" void __tsan_release(void *);

extern "C" const char *__tsan_default_suppressions()
{
    return "called_from_lib:libEngine12.so\ncalled_from_lib:libfbclient.so\n"; // the database engine has more locks than it can count
}

namespace {

template<class Function>
Function original(Function, const char *name)
{
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

// A posted call sees all that was done before it was posted. Who posted it may be the last to let go of it.
struct Posted : QtPrivate::QSlotObjectBase
{
    explicit Posted(QSlotObjectBase *call) : QSlotObjectBase(&run), call(call) {}
    static void run(int what, QSlotObjectBase *self, QObject *receiver, void **arguments, bool *)
    {
        __tsan_acquire(self);
        const auto posted = static_cast<Posted *>(self);
        if (what == Call) {
            const auto done = qScopeGuard([self] { __tsan_release(self); }); // also when it throws
            posted->call->call(receiver, arguments);
        }
        if (what == Destroy) {
            posted->call->destroyIfLastRef();
            delete posted;
        }
    }
    QSlotObjectBase *const call;
};

} // namespace

bool QMetaObject::invokeMethodImpl(QObject *object, QtPrivate::QSlotObjectBase *call, Qt::ConnectionType type, void *result)
{
    static const auto post = original(&QMetaObject::invokeMethodImpl, "_ZN11QMetaObject16invokeMethodImplEP7QObjectPN9QtPrivate15QSlotObjectBaseEN2Qt14ConnectionTypeEPv");
    const auto posted = new Posted(call);
    __tsan_release(posted);
    return post(object, posted, type, result);
}

// The sanitizer's own takes the child, which lives in our memory until it becomes another program, for this process.
extern "C" int clone(int (*work)(void *), void *stack, int flags, void *argument, ...)
{
    static const auto start = original(&clone, "clone");
    va_list more;
    va_start(more, argument);
    void *const parent = va_arg(more, void *), *const storage = va_arg(more, void *), *const child = va_arg(more, void *);
    va_end(more);
    return start(work, stack, flags, argument, parent, storage, child);
}
#endif
