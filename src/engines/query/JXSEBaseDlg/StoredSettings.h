#pragma once
// The settings of a page or dialog in SEDATA: one text "Name=Value,Name=Value" under their name.
#include <QVariantMap>

namespace JXSEBaseDlg {

class TStoredSettings
{
public:
    explicit TStoredSettings(const QString &name);

    QString Text(const QString &name) const { return m_values.value(name); }
    // What is missing or unreadable leaves the value as it is.
    void Read(const QString &name, int &value) const;
    void Read(const QString &name, bool &value) const;
    void Write(const QVariantMap &values); // the others stay; an invalid one goes

private:
    QString m_name;
    QMap<QString, QString> m_values;
};

} // namespace JXSEBaseDlg
