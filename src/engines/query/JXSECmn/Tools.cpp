/*
 * Reaches what the query tools share with the suite: registry settings below one root key,
 * settings packed into a comma text, objects of the report engine, and phrase lists from other
 * tools. Managers are looked up anew at each call, and where one is missing the caller gets null,
 * an empty list or a default instead of an error. The import functions end in importOfType(),
 * which fills a request, passes it to the import manager and copies the rows that come back.
 */
#include "JXSECmn/Tools.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Crawlcommon/ScannerConsts.h"
#include "JXSECmn/ImportValues.h"
#include "JXSECmn/Values.h"
#include "core/Coreinst.h"
#include "framework/contracts/Import.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QStringBuilder>

using platform::Registry;

namespace JXSECmn {
namespace {

QString keyOf(const QString &subkey)
{
    return zqBase::RegSorvaneRoot() % u'\\' % subkey;
}

Ref<jxReport::IreportManager> reports()
{
    return core::manager<jxReport::IreportManager>(u"jxReport"_qs);
}

// Both kinds of competitors share one list. phraseType is a plain int, so a number outside these
// four throws here, before the importer is asked.
QString dataTypeOf(int phraseType)
{
    switch (phraseType) {
    case ptKeyword: return u"keywords"_qs;
    case ptCompetitor:
    case ptLinkCompetitor: return u"competitors"_qs;
    case ptOwnPage: return u"projecturls"_qs;
    }
    throw Exception(tr("Unknown data type"));
}

} // namespace

bool reg_GetBool(const QString &subkey, const QString &name, bool missing)
{
    return Registry::value(keyOf(subkey), name, missing).toBool();
}

int reg_GetInt(const QString &subkey, const QString &name, int missing)
{
    // `missing` goes in as the default; a stored text that is no number still gives 0, because
    // toInt() does.
    return Registry::value(keyOf(subkey), name, missing).toInt();
}

QString reg_GetWide(const QString &subkey, const QString &name, const QString &missing)
{
    return Registry::value(keyOf(subkey), name, missing).toString();
}

void reg_SetBool(const QString &subkey, const QString &name, bool value)
{
    platform::remember(keyOf(subkey), name, value);
}

void reg_SetInt(const QString &subkey, const QString &name, int value)
{
    platform::remember(keyOf(subkey), name, value);
}

void reg_SetWide(const QString &subkey, const QString &name, const QString &value)
{
    platform::remember(keyOf(subkey), name, value);
}

void reg_Delete(const QString &subkey, const QString &name)
{
    if (Registry::value(keyOf(subkey), name).isValid())
        platform::remember([&] { Registry::removeValue(keyOf(subkey), name); });
}

QString getUiParam(const QString &key, int project, int profile, const QString &name)
{
    // With the key "Grids\", project 12, profile 7 and name "Main" the lines are Grids\12\7\Main
    // and Grids\12\Main. A closing backslash is dropped first, or it would be doubled.
    const QString ofProject = (key.endsWith(u'\\') ? key.chopped(1) : key) % u'\\' % QString::number(project);
    const QString last = name.isEmpty() ? QString() : QString(u'\\' % name);
    return ofProject % u'\\' % QString::number(profile) % last % u"\r\n" % ofProject % last;
}

QString ValueFromCommaText(const QString &text, const QString &name)
{
    return Crawlcommon::CommaTextValue(text, name);
}

void ValueToCommaText(QString &text, const QString &name, const QString &value)
{
    QStringList items = Crawlcommon::SplitCommaText(text);
    // The = belongs to the search, so that View doesn't match ViewMode=1. Case is ignored, but the
    // item takes the caller's spelling: setting view to 3 in View=2 leaves view=3. Without a match
    // the item goes to the end.
    const QString start = name + u'=';
    const auto found = std::ranges::find_if(items, [&](const QString &item) { return item.startsWith(start, Qt::CaseInsensitive); });
    (found == items.end() ? items.emplace_back() : *found) = start + value;
    text = Crawlcommon::CommaText(items);
}

Ref<jxReport::IjxReport> NewJXReport(const QString &reportId)
{
    return reports() ? reports()->CreateReport(reportId) : nullptr;
}

Ref<jxReport::IjxReportMessage> NewJXReportMessage()
{
    return reports() ? reports()->CreateReportMessage() : nullptr;
}

Ref<IInterface> NewJXReportDS(const Guid &source)
{
    return reports() ? reports()->CreateDataSource(source) : nullptr;
}

Ref<core::InamedValues> NewNamedValues()
{
    const auto factory = core::manager<jxFactory::IjxDataFactory>(u"jxFactory"_qs);
    return factory ? factory->NewNamedValues() : nullptr;
}

QString GetLogoFileName()
{
    const auto settings = Crawlcfg::ConfigManager();
    const QString own = settings ? settings->GetRoot()->GetValue(u"Rpt_Logo"_qs).toString() : QString();
    const bool isOn = settings && settings->GetRoot()->GetValue(u"Rpt_Logo_Enabled"_qs).toBool();
    // A logo that is switched off, or whose file has gone, gives way to the suite's.
    return isOn && QFileInfo(own).isFile() ? own : zqVaxoUtils::GetLogoFilename();
}

static QList<TImportedPhrase> importOfType(const QString &ownExporter, int projectGlobalId, const QString &type, bool ownPages)
{
    const auto importer = core::manager<jxImport::IImportManager>(u"jxImport"_qs);
    const auto request = NewNamedValues();
    if (!importer || !request)
        return {};
    request->SetValue(u"data_type"_qs, type);
    request->SetValue(u"project_id"_qs, projectGlobalId);
    request->SetValue(u"current_project"_qs, projectGlobalId);
    request->SetValue(u"exclude_exporter"_qs, ownExporter);
    // Only an import of own pages names the site; when the site isn't found, the request goes
    // without its address.
    if (const auto site = ownPages && core::SiteManager() ? core::SiteManager()->ById(projectGlobalId) : nullptr)
        request->SetValue(u"projecturl"_qs, site->GetUrl());

    QList<TImportedPhrase> phrases;
    const auto data = importer->Import(type, request);
    for (auto row = data ? data->Table(u"data"_qs)->FirstRow() : nullptr; row; row = row->NextRow()) {
        // -1 stands for a missing or unreadable count, which becomes nullopt; a real 0 stays 0
        // visits.
        const int visits = VarToInt(row->GetValue(u"visits"_qs), -1);
        // A row that doesn't say whether it is checked counts as checked, and one without an image
        // gets -1.
        phrases.append({VarToWide(row->GetValue(u"value"_qs)), VarToWide(row->GetValue(u"description"_qs)),
                        VarToInt(row->GetValue(u"image"_qs), -1), VarToBool(row->GetValue(u"checked"_qs), true),
                        visits < 0 ? std::nullopt : std::optional(visits)});
    }
    return phrases;
}

static QString exporterOf(const ReportStore &store)
{
    // For a tool Rates with profile 7 this is Rates_7, so each profile counts as an exporter of
    // its own.
    return GetPluginName(store) % u'_' % QString::number(GetProfileId(store));
}

QList<TImportedPhrase> ImportPhrases(const QString &ownExporter, int projectGlobalId, int phraseType)
{
    return importOfType(ownExporter, projectGlobalId, dataTypeOf(phraseType), phraseType == ptOwnPage);
}

QList<TImportedPhrase> ImportPhrases(const ReportStore &store, int phraseType)
{
    return ImportPhrases(exporterOf(store), GetProjectGlobalId(store), phraseType);
}

// dataType goes to the importer as it is, so it isn't limited to the names in dataTypeOf(). No
// site address is sent.
QStringList ImportValues(const ReportStore &store, const QString &dataType)
{
    QStringList values;
    for (const TImportedPhrase &phrase : importOfType(exporterOf(store), GetProjectGlobalId(store), dataType, false))
        values += phrase.Text;
    values.removeDuplicates();
    return values;
}

} // namespace JXSECmn
