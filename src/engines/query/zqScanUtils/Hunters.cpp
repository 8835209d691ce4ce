/*
 * Gathers the failed pages of a run, and estimates from the average time per page how long the
 * rest will take. Failures may come from several threads, so each access to their list takes the
 * lock; the time keeping has none and needs calls from one thread at a time.
 */
#include "zqScanUtils/Hunters.h"
#include "platform/objects/Text.h"
#include "zqDataStore/uIdStore.h"
#include <QLocale>

using namespace std::chrono;

namespace zqScanUtils {

void ScanErrorHunter::Add(const TFetchedPage &page, const QString &remark)
{
    const std::lock_guard lock(m_guard);
    m_errors += {.Url = page.Url + remark, .Code = page.Code, .Error = page.Error, .Detail = page.Detail};
}

int ScanErrorHunter::Count() const
{
    const std::lock_guard lock(m_guard);
    return int(m_errors.size());
}

Ref<zqDataStore::IIdStore> ScanErrorHunter::Errors() const
{
    const std::lock_guard lock(m_guard);
    const auto store = zqDataStore::IdStore_Create();
    for (const TFetchedPage &page : m_errors) {
        const auto error = store->AddChild();
        for (int key = 0; const QVariant &value : QVariantList{page.Url, page.Code, page.Error, page.Detail})
            error->SetValue(key++, value);
    }
    return store;
}

ScanTimeHunter::ScanTimeHunter(qsizetype pages) : m_pages(pages)
{
    m_time.start();
}

void ScanTimeHunter::LeaveOut(const std::function<void()> &pause)
{
    const qint64 begin = m_time.elapsed();
    pause();
    m_paused += m_time.elapsed() - begin;
}

TTimeProgress ScanTimeHunter::PageDone()
{
    ++m_done;
    // Counting the page first keeps the divisor above 0. After 3 of 10 pages in 6.1 s, 6100 ms * 7
    // / 3 gives 14233 ms, rounded up to 15 s. Pauses are taken off, else they would count as
    // loading time.
    const seconds left = ceil<seconds>(milliseconds(m_time.elapsed() - m_paused) * (m_pages - m_done) / m_done);
    const QString time = QString::asprintf("%d:%02d:%02d", int(left / 1h), int(left % 1h / 1min), int(left % 1min / 1s));
    return {int(100 * m_done / m_pages), left,
            tr("Pages: %1 of %2, estimated time remaining: %3").arg(QLocale().toString(m_done), QLocale().toString(m_pages), time)};
}

} // namespace zqScanUtils
