#include "Gradecommon/InfoStorage.h"
#include "core/Fields.h"

using namespace Qt::StringLiterals;

namespace Gradecommon {

TPageItem *TInfoStorage::FindPage(const QString &url)
{
    const auto page = std::ranges::find_if(PageItems, [&](const TPageItem &item) { return !item.P_Url.compare(url, Qt::CaseInsensitive); });
    return page == PageItems.end() ? nullptr : &*page;
}

void TInfoStorage::UnmarkAllPages()
{
    for (TPageItem &page : PageItems)
        page.JustFind = false;
}

QVariantMap TInfoStorage::published() const
{
    QVariantList pages;
    for (const TPageItem &page : PageItems) {
        QVariantList finds;
        for (const TPageInfoItem &find : page.PageInfoItems)
            finds.append(core::readFields(find));
        QVariantMap values = core::readFields(page);
        values.insert(u"PageInfoItems"_s, finds);
        pages.append(values);
    }
    return {{u"PageItems"_s, pages}, {u"Version"_s, Version}, {u"CreateData"_s, CreateData}};
}

void TInfoStorage::publish(const QVariantMap &values)
{
    Version = values.value(u"Version"_s, Version).toString();
    CreateData = values.value(u"CreateData"_s, CreateData).toDateTime();
    PageItems.clear();
    for (const QVariant &entry : values.value(u"PageItems"_s).toList()) {
        TPageItem &page = PageItems.emplace_back();
        core::writeFields(page, entry.toMap());
        for (const QVariant &find : entry.toMap().value(u"PageInfoItems"_s).toList())
            core::writeFields(page.PageInfoItems.emplace_back(), find.toMap());
    }
}

} // namespace Gradecommon
