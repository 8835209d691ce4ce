/*
 * Keeps a named group of settings as one comma text. The constructor loads it, the readers look in
 * this copy, and Write() changes the given names in it and stores the whole text again, leaving
 * other names in place.
 */
#include "JXSEBaseDlg/StoredSettings.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/Tools.h"
#include "JXSECmn/Values.h"

using namespace JXSECmn;

namespace JXSEBaseDlg {

TStoredSettings::TStoredSettings(const QString &name) : m_name(name), m_text(ReadDataStoreStr(name)) {}

QString TStoredSettings::Text(const QString &name) const
{
    return ValueFromCommaText(m_text, name);
}

void TStoredSettings::Read(const QString &name, int &value) const
{
    value = VarToInt(Text(name), value);
}

void TStoredSettings::Read(const QString &name, bool &value) const
{
    value = TibStrToBool(Text(name), value);
}

void TStoredSettings::Write(const QVariantMap &values)
{
    // Booleans need their own form, which the reader for bool expects; toString() would write
    // "true" or "false".
    for (const auto &[name, value] : values.asKeyValueRange())
        ValueToCommaText(m_text, name, value.typeId() == QMetaType::Bool ? TibBoolToStr(value.toBool()) : value.toString());
    WriteDataStoreStr(m_name, m_text);
}

} // namespace JXSEBaseDlg
