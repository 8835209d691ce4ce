#pragma once
// What the controls of a form hold as one text, "edHost.text=example.org", and back.
//
//     TPropertiesStorage store(*this);
//     store.StoredProps = {"edHost.text", "cbSecure.checked"};
//     const QString kept = store.GetPropertiesStr();
#include <QMap>
#include <QStringList>
#include <functional>

namespace zqDialogUtils {

class TPropertiesStorage
{
public:
    explicit TPropertiesStorage(QObject &form) : m_form(form) {}

    QStringList StoredProps;             // of the form's children, by their names; those that don't exist are left out
    QMap<QString, QString> StoredValues; // others, under names of their own
    QString PropertiesDelimiter = "\r\n"; // after each; only texts with this one can be restored
    std::function<bool(const QString &name, QString &value)> OnSaveProp; // may change it; false leaves it out
    std::function<void(const QString &name, QString &value)> OnRestoreProp;

    QString GetPropertiesStr() const;
    void SetProperties(const QString &text); // what it doesn't name stays as it is

private:
    QObject &m_form;
};

} // namespace zqDialogUtils
