/*
 * Creates renderers and data sources from an interface id. Two constant tables map each id to a
 * library and the name of a function it exports. find() looks the id up, loads the export as a
 * typed function pointer and leaves the call to NewRenderer() or NewDataSource(). The function
 * type given to find() therefore has to match the signature of the export.
 */
#include "jxReport/Registry.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"

namespace jxReport {
namespace {

struct Entry
{
    Guid iid;
    const char *library, *name;
};

// The 39 characters are the 38 of an id in braces and the closing null, so a literal of another
// length does not compile.
constexpr Guid guid(const char (&text)[39])
{
    return Guid::parse(text, 38);
}

// Those of the other libraries by their ids: their interfaces know trees and charts.
constexpr Entry Renderers[] = {
    {IreportRendererHTML::iid, "jxReport", "GetRendererHTML"},
    {IreportRendererMHT::iid, "jxReport", "GetRendererMHT"},
    {IreportRendererMSG::iid, "jxReport", "GetRendererMSG"},
    {IreportRendererXML::iid, "jxReport", "GetRendererXML"},
    {IreportRendererCSV::iid, "jxReport", "GetRendererCSV"},
    {IreportRendererTree::iid, "jxReportTree", "GetRendererTree"},
    {IreportRendererExcel::iid, "jxReportTree", "GetRendererExcel"},
    {guid("{814028A6-4397-4AAE-8492-4BCE1156C18E}"), "jxReportTree", "GetRendererChart"},
    {IreportRendererChartImage::iid, "jxReportTree", "GetRendererChartImage"},
};
constexpr Entry DataSources[] = {
    {IreportDataSourceXML::iid, "jxReport", "GetDataSourceXML"},
    {guid("{10E7130A-C137-4ACE-9824-6EFE83F2B33A}"), "jxReportTree", "GetDataSourceTree"},
    {guid("{814028A7-4397-4AAE-8492-4BCE1156C18E}"), "jxReportTree", "GetDataSourceChart"},
    {guid("{622C2FD5-B26E-4CD2-852E-24E08B8778A7}"), "jxReportOnline", "GetDataSourceOnline"},
};

template<class Function, size_t Size>
Function *find(const Entry (&entries)[Size], const Guid &iid, const QString &unknown)
{
    for (const Entry &entry : entries) {
        if (entry.iid != iid)
            continue;
        // Just the loading is wrapped in this message. The callers run the returned function
        // outside the try, so errors of its own reach them unchanged.
        try {
            return platform::exported<Function>(QString::fromLatin1(entry.library), entry.name);
        } catch (const Exception &error) {
            throw Exception(tr("Cannot load renderer dll %1\r\n%2").arg(QLatin1StringView(entry.library), error.text()));
        }
    }
    throw Exception(unknown.arg(iid.toString()));
}

} // namespace

Ref<IInterface> NewRenderer(const Guid &format, const std::function<Ref<IreportDataProcessor>()> &processor)
{
    using Function = Ref<IInterface>(const Ref<IreportDataProcessor> &);
    // The lookup comes before processor(): an unknown format or an unloadable library throws
    // before a processor is built for nothing.
    const auto make = find<Function>(Renderers, format, tr("Unknown renderer id %1"));
    return make(processor());
}

Ref<IInterface> NewDataSource(const Guid &source)
{
    return find<Ref<IInterface>()>(DataSources, source, tr("Unknown report data source id %1"))();
}

} // namespace jxReport
