#pragma once
// Settings structs tell their values once, and any store comes through there:
//
//     struct CrawlSettings
//     {
//         int depth = 3;
//         void fields(auto &&field) { field("Depth", depth); }
//     };
//     core::loadSettings(settings, "Radovoz\\Crawl"); …; core::saveSettings(settings, "Radovoz\\Crawl");
//
// Passwords don't belong there: see platform::protect().
#include <QDataStream>
#include <QIODevice>
#include <QVariantMap>
#include <type_traits>

namespace core {

template<class Settings>
QVariantMap readFields(const Settings &settings)
{
    QVariantMap values;
    const_cast<Settings &>(settings).fields([&](const char *name, const auto &value) {
        if constexpr (std::is_enum_v<std::decay_t<decltype(value)>>)
            values.insert(QString::fromLatin1(name), int(value));
        else
            values.insert(QString::fromLatin1(name), QVariant::fromValue(value));
    });
    return values;
}

// Unknown names are skipped; absent ones, and those that don't fit, keep their value.
template<class Settings>
void writeFields(Settings &settings, const QVariantMap &values)
{
    settings.fields([&](const char *name, auto &field) {
        using Value = std::decay_t<decltype(field)>;
        using Stored = std::conditional_t<std::is_enum_v<Value>, int, Value>;
        QVariant value = values.value(QString::fromLatin1(name));
        if (value.isValid() && value.convert(QMetaType::fromType<Stored>()))
            field = Value(value.value<Stored>());
    });
}

template<class Settings>
QByteArray toBytes(const Settings &settings)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setVersion(QDataStream::Qt_6_0);
    stream << readFields(settings);
    return bytes;
}

template<class Settings>
void fromBytes(Settings &settings, const QByteArray &bytes)
{
    QDataStream stream(bytes);
    stream.setVersion(QDataStream::Qt_6_0);
    QVariantMap values;
    stream >> values;
    if (stream.status() == QDataStream::Ok)
        writeFields(settings, values);
}

// The registry keeps each field as a value of a key that lies below the product's root. That it can't be written is only logged.
QVariantMap readValues(const QString &key);
void writeValues(const QString &key, const QVariantMap &values); // all or none; others of the key stay

template<class Settings>
void loadSettings(Settings &settings, const QString &key)
{
    writeFields(settings, readValues(key));
}

template<class Settings>
void saveSettings(const Settings &settings, const QString &key)
{
    writeValues(key, readFields(settings));
}

} // namespace core
