#include "JXSEBaseDlg/StoredSettings.h"
#include "Crawlcommon/ScannerConsts.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/Values.h"

namespace JXSEBaseDlg {

TStoredSettings::TStoredSettings(const QString &name) : m_name(name)
{
    for (const QString &pair : Crawlcommon::SplitCommaText(JXSECmn::ReadDataStoreStr(name)))
        m_values.insert(pair.section(u'=', 0, 0), pair.section(u'=', 1));
}

void TStoredSettings::Read(const QString &name, int &value) const
{
    value = JXSECmn::VarToInt(Text(name), value);
}

void TStoredSettings::Read(const QString &name, bool &value) const
{
    value = JXSECmn::TibStrToBool(Text(name), value);
}

void TStoredSettings::Write(const QVariantMap &values)
{
    for (const auto &[name, value] : values.asKeyValueRange()) {
        if (value.isValid())
            m_values[name] = value.typeId() == QMetaType::Bool ? JXSECmn::TibBoolToStr(value.toBool()) : value.toString();
        else
            m_values.remove(name);
    }
    QStringList pairs;
    for (const auto &[name, text] : m_values.asKeyValueRange())
        pairs += name + u'=' + text;
    JXSECmn::WriteDataStoreStr(m_name, Crawlcommon::CommaText(pairs));
}

} // namespace JXSEBaseDlg
