#include "Allyfetch/SimplyScanner.h"
#include "JXSEDialogs/ShowErrors.h"
#include "platform/objects/Text.h"

namespace Allyfetch {

void TSimplyScanner::AddItem(int id, TPageRequest request)
{
    request.Url = request.Url.trimmed().section(u'#', 0, 0);
    if (!request.Url.section(u'?', 0, 0).contains(u"://"))
        request.Url.prepend(u"http://");
    const auto [place, isNew] = m_places.try_emplace({request.Url, request.UserAgent, request.Wanted}, m_requests.size());
    if (isNew) {
        m_requests += request;
        m_ids.emplace_back();
    }
    if (!m_ids[place->second].contains(id))
        m_ids[place->second] += id;
}

void TSimplyScanner::Execute(const std::stop_token &stop)
{
    zqScanUtils::ScanTimeHunter time(m_requests.size());
    FetchPages(m_requests, Settings, stop, [&](const TFetchedPage &page) {
        return [&, page] {
            time.LeaveOut([this] { WaitWhileSuspended(); });
            report(page);
            if (OnTimeProgress)
                OnTimeProgress(time.PageDone());
        };
    });
}

void TSimplyScanner::report(const TFetchedPage &page)
{
    const TPageRequest &request = m_requests.at(page.Index);
    const bool hasFailed = !page.Error.isEmpty();
    if (const auto &handler = hasFailed ? OnError : OnPage) {
        for (const int id : m_ids.at(page.Index))
            handler(id, page);
    }
    if (hasFailed && (!AcceptError || AcceptError(page, request)))
        m_errors.Add(page, request.UserAgent.isEmpty() ? QString() : tr(" as %1").arg(request.UserAgent));
}

void TSimplyScanner::ShowError() const
{
    if (HasErrors())
        JXSEDialogs::ShowErrorsDetail3(m_errors.Errors(), ToolName);
}

} // namespace Allyfetch
