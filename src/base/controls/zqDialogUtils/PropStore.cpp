#include "zqDialogUtils/PropStore.h"
#include <QHash>
#include <QVariant>

namespace zqDialogUtils {
namespace {

struct Property
{
    Property(const QObject &form, const QString &path)
        : owner(form.findChild<QObject *>(path.section('.', 0, 0))), name(path.section('.', 1).toLatin1()) {}
    bool exists() const { return owner && owner->property(name.constData()).isValid(); }

    QObject *owner;
    QByteArray name;
};

} // namespace

QString TPropertiesStorage::GetPropertiesStr() const
{
    QString text;
    const auto save = [&](const QString &name, QString value) {
        if (!OnSaveProp || OnSaveProp(name, value)) // a value of several lines stays one
            text += name + '=' + value.replace('\r', "%0D").replace('\n', "%0A") + PropertiesDelimiter;
    };
    for (const QString &path : StoredProps) {
        if (const Property property(m_form, path); property.exists())
            save(path, property.owner->property(property.name.constData()).toString());
    }
    for (const auto &[name, value] : StoredValues.asKeyValueRange())
        save(name, value);
    return text;
}

void TPropertiesStorage::SetProperties(const QString &text)
{
    QHash<QString, QString> values;
    for (const QString &line : text.split("\r\n", Qt::SkipEmptyParts)) {
        if (const QString name = line.section('=', 0, 0); !values.contains(name))
            values.insert(name, line.section('=', 1).replace("%0D", "\r").replace("%0A", "\n"));
    }
    const auto restored = [&](const QString &name) {
        QString &value = values[name];
        if (OnRestoreProp)
            OnRestoreProp(name, value);
        return value;
    };
    for (const QString &path : std::as_const(StoredProps)) {
        if (const Property property(m_form, path); values.contains(path) && property.exists())
            property.owner->setProperty(property.name.constData(), restored(path));
    }
    for (auto value = StoredValues.begin(); value != StoredValues.end(); ++value) {
        if (values.contains(value.key()))
            *value = restored(value.key());
    }
}

} // namespace zqDialogUtils
