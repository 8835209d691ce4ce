/*
 * Turns a project's stored pages into the table that the page-list dialog works on, and such a
 * table back into page items.
 */
#include "zqSitemaps/mapExportUnit.h"
#include "core/Coreinst.h"
#include "jxFactory/Data.h"

namespace zqSitemaps {

Ref<jxFactory::IjxData> GetExportData(int project)
{
    const QList<TPageItem> items = TSitemapDat().PageItems(project);
    if (items.isEmpty())
        return {};
    const auto data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
    data->Params()->SetValue("data_type", "projecturls");
    data->Params()->SetValue("srcprojectid", project);
    const auto table = data->Table("data");
    for (const TPageItem &item : items) {
        const auto row = table->AddRow();
        row->SetValue("value", item.url.contains(QStringLiteral("://")) ? item.url : "http://" + item.url.trimmed());
        row->SetValue("checked", item.checked);
    }
    return data;
}

QList<TPageItem> ReadPageList(const Ref<jxFactory::IjxData> &data)
{
    QList<TPageItem> items;
    const auto table = data ? data->FindTable("data") : nullptr;
    // Without data, or without its table, the loop doesn't start and the result is an empty list.
    for (auto row = table ? table->FirstRow() : nullptr; row; row = row->NextRow()) {
        // A row that doesn't say whether it is checked counts as checked; one without an address
        // is dropped.
        const QVariant checked = row->GetValue("checked");
        if (const QString url = row->GetValue("value").toString(); !url.isEmpty())
            items.append({url, checked.isNull() || checked.toBool()});
    }
    return items;
}

} // namespace zqSitemaps
