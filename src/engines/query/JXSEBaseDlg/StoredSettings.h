#pragma once
// The settings of a page or dialog in SEDATA: one text "Name=Value,Name=Value" under their name.
#include <QVariantMap>

namespace JXSEBaseDlg {

class TStoredSettings
{
public:
    explicit TStoredSettings(const QString &name);

    QString Text(const QString &name) const;
    // What is missing or unreadable leaves the value as it is.
    void Read(const QString &name, int &value) const;
    void Read(const QString &name, bool &value) const;
    void Write(const QVariantMap &values); // the others stay

private:
    QString m_name, m_text;
};

} // namespace JXSEBaseDlg
