#pragma once
// Objects that cross the border of a library are interfaces, asked for by their GUID. The asking is virtual: an object may
// answer with another one, or refuse.
//
//     class IPage : public virtual IInterface
//     {
//     public:
//         static constexpr Iid<IPage> iid{"{31A11616-0FC2-447F-88ED-FF407A3B15C1}"};
//         virtual QString title() const = 0;
//     };
//     class Page : public Object<IPage> { … };          // made with std::make_shared
//     class BigPage : public Extend<Page, IPrintable> { … };
//
//     if (auto printable = query<IPrintable>(page)) …
#include <QHashFunctions>
#include <QMetaType>
#include <QString>
#include <QVariant>
#include <compare>
#include <memory>

namespace platform {

struct Guid
{
    quint64 high = 0, low = 0;

    constexpr Guid() = default;
    // "{31A11616-0FC2-447F-88ED-FF407A3B15C1}"; the braces may be missing. Anything else is the null GUID.
    static constexpr Guid parse(const char *text, qsizetype length);
    static Guid parse(QStringView text);
    static Guid create();
    QString toString() const; // upper case, in braces
    constexpr bool isNull() const { return !high && !low; }
    constexpr auto operator<=>(const Guid &) const = default;
};
inline size_t qHash(const Guid &guid, size_t seed = 0) { return ::qHash(guid.high ^ guid.low * 31, seed); }

constexpr Guid Guid::parse(const char *text, qsizetype length)
{
    if (length == 38 && text[0] == '{' && text[37] == '}') {
        ++text;
        length = 36;
    }
    Guid guid;
    if (length != 36)
        return guid;
    for (int i = 0, digits = 0; i < 36; ++i) {
        const char c = text[i];
        const bool dash = i == 8 || i == 13 || i == 18 || i == 23;
        const int digit = c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
        if (dash != (c == '-') || (!dash && digit < 0))
            return {};
        if (!dash) {
            quint64 &half = digits++ < 16 ? guid.high : guid.low;
            half = half << 4 | quint64(digit);
        }
    }
    return guid;
}

template<class I>
struct Iid : Guid
{
    consteval Iid(const char (&text)[39]) : Guid(parse(text, 38))
    {
        if (isNull())
            throw "not a GUID";
    }
};

template<class I>
using Ref = std::shared_ptr<I>;

// What an object gives when it is asked for an interface.
class Answer
{
public:
    Answer() = default;
    template<class I>
    Answer(const Ref<I> &object) : m_iid(I::iid), m_object(object) {}
    explicit operator bool() const { return bool(m_object); }

private:
    template<class I, class T>
    friend Ref<I> query(const T &);
    Guid m_iid;
    std::shared_ptr<void> m_object;
};

class IInterface : public std::enable_shared_from_this<IInterface>
{
public:
    static constexpr Iid<IInterface> iid{"{00000000-0000-0000-C000-000000000046}"};
    IInterface() = default;
    IInterface(const IInterface &) = delete;
    IInterface &operator=(const IInterface &) = delete;
    virtual ~IInterface() = default;
    virtual Answer ask(const Guid &wanted) = 0;
};

template<class I, class T>
Ref<I> query(const T &object)
{
    if (!object)
        return {};
    Answer answer = object->ask(I::iid);
    if (!answer)
        return {};
    Q_ASSERT_X(answer.m_iid == I::iid, "query", "the object answered with another interface than it was asked for");
    return std::static_pointer_cast<I>(std::move(answer.m_object));
}

// One object behind two references?
template<class A, class B>
bool sameObject(const A &a, const B &b)
{
    return query<IInterface>(a) == query<IInterface>(b);
}

// Answers for the interfaces that it lists.
template<class... Is>
class Object : public virtual Is...
{
public:
    Answer ask(const Guid &wanted) override
    {
        Answer answer;
        const bool listed = ((wanted == Is::iid && (answer = self<Is>(), true)) || ...);
        if (!listed && wanted == IInterface::iid)
            answer = this->shared_from_this();
        return answer;
    }

protected:
    template<class I = IInterface>
    Ref<I> self()
    {
        return Ref<I>(this->shared_from_this(), static_cast<I *>(this));
    }
};

// A class with more interfaces than its base.
template<class Base, class... Is>
class Extend : public Base, public virtual Is...
{
public:
    using Base::Base;
    Answer ask(const Guid &wanted) override
    {
        Answer answer;
        const bool listed =
            ((wanted == Is::iid && (answer = Ref<Is>(this->shared_from_this(), static_cast<Is *>(this)), true)) || ...);
        return listed ? answer : Base::ask(wanted);
    }
};

// A variant carries an interface as its base only.
template<class T>
QVariant toVariant(const Ref<T> &object)
{
    return QVariant::fromValue(query<IInterface>(object));
}
template<class I>
Ref<I> fromVariant(const QVariant &value)
{
    return query<I>(value.value<Ref<IInterface>>());
}

} // namespace platform

Q_DECLARE_METATYPE(platform::Ref<platform::IInterface>)

using platform::Answer;
using platform::Extend;
using platform::fromVariant;
using platform::Guid;
using platform::IInterface;
using platform::Iid;
using platform::Object;
using platform::query;
using platform::Ref;
using platform::sameObject;
using platform::toVariant;
