#pragma once
#include "platform/objects/Interface.h"
#include "zqSitemaps/uSitemapsDatamodule.h"

namespace jxFactory {
class IjxData;
}

namespace zqSitemaps {

// A project's sitemap pages, as the page-list manager and other tools take them: data_type "projecturls", srcprojectid, and the
// table "data" with value and checked. None when there are no pages.
Ref<jxFactory::IjxData> GetExportData(int project);
QList<TPageItem> ReadPageList(const Ref<jxFactory::IjxData> &data);

} // namespace zqSitemaps
