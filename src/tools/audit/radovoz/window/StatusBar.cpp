/*
 * Fills the audit window's bottom line with counters, a gauge with its caption, and a sentence
 * that takes the remaining width. Counter texts go through tell(), which hides a label whose text
 * is empty. ShowCounters() clears the counters and takes its figures from the open site, while
 * ShowProgress() writes over what stands there, so the counters have to be cleared before a scan
 * starts. The gauge and the sentence are set apart from the counters. ConnectionModeText() just
 * composes a sentence, and its caller shows it.
 */
#include "radovoz/window/StatusBar.h"
#include "platform/network/Connection.h"
#include "platform/objects/Text.h"
#include "radovoz/AuditUtils.h"
#include "zqStSkinCtrls/Blocks.h"

namespace radovoz {

using namespace zqStSkinCtrls;

static QLabel *statusLabel(const char *name)
{
    auto *label = named(name, styled("status", new QLabel));
    // Otherwise Qt could take a text with angle brackets for rich text.
    label->setTextFormat(Qt::PlainText);
    return label;
}

static QString counted(const QString &what, qsizetype count)
{
    return what + u' ' + QLocale().toString(count);
}

TAuditStatusBar::TAuditStatusBar() : m_progress(named("GaugeProgress", gauge(130))), m_gaugeText(statusLabel("lbGaugeInfo")), m_text(statusLabel("lbStatus"))
{
    setSizeGripEnabled(false);
    // In the order of enum Counter, which indexes m_counters. A new counter needs its name here at
    // the same place.
    for (size_t index = 0; const char *name : {"lbTime", "lbPages", "lbObjects", "lbChecked", "lbErrors", "lbOrphaned"})
        addWidget(m_counters[index++] = statusLabel(name));
    QHBoxLayout *busy = row({m_progress, m_gaugeText});
    busy->setContentsMargins(12, 0, 8, 0);
    addWidget(m_gauge = named("pnGauge", panel(busy)));
    // With Ignored a long sentence is cut off rather than widening the window.
    m_text->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    addWidget(m_text, 1);
    ClearCounters();
    HideGauge();
}

void TAuditStatusBar::tell(Counter counter, const QString &text)
{
    m_counters[counter]->setText(text);
    m_counters[counter]->setVisible(!text.isEmpty());
}

void TAuditStatusBar::ClearCounters()
{
    for (int counter = Time; counter <= Orphaned; ++counter)
        tell(Counter(counter), {});
}

void TAuditStatusBar::showCounts(int seconds, const TAuditCounts &counts)
{
    tell(Time, tr("time %1").arg(FormatClock(seconds)));
    tell(Pages, counted(tr("pages"), counts.pages));
    tell(Objects, counted(tr("objects"), counts.objects));
    tell(Checked, counted(tr("checked"), counts.checked));
    tell(Errors, counted(tr("errors"), counts.errors));
}

void TAuditStatusBar::ShowCounters(const TSite &site)
{
    const TAuditCounts counts = site.Counts();
    // Comes before the early returns, so a site without objects, or one that doesn't look for
    // orphans, keeps no figures from before.
    ClearCounters();
    if (!counts.objects)
        return;
    const TScanInfo scan = site.ScanInfo();
    showCounts(scan.Seconds, counts);
    // Adds the date to the text showCounts() has just set, so it has to follow that call.
    tell(Time, m_counters[Time]->text() + " (" + QLocale().toString(scan.Date.date(), QLocale::ShortFormat) + ')');
    if (site.Config().Options()->CheckOrphaned == osNone)
        return;
    const TOrphans orphans = site.Orphans();
    tell(Orphaned, orphans.State == TOrphans::Done     ? counted(tr("orphaned"), orphans.Files.size())
                   : orphans.State == TOrphans::Failed ? tr("orphaned: the search failed") : tr("orphaned: not checked"));
    // The paragraph tag makes Qt treat the tip as rich text and wrap long lines, which is why the
    // note is escaped.
    m_counters[Orphaned]->setToolTip(orphans.Note.isEmpty() ? QString() : "<p>" + orphans.Note.toHtmlEscaped());
}

void TAuditStatusBar::ShowProgress(int seconds, const TScanProgress &progress, TScanMode mode)
{
    // A scan of the errors shows what this run has checked, not the site's totals. So does another
    // scan until objects are counted.
    if (mode != TScanMode::Bad && progress.counts.objects)
        return showCounts(seconds, progress.counts);
    tell(Time, tr("time %1").arg(FormatClock(seconds)));
    tell(Checked, counted(tr("checked"), progress.checkedNow));
    if (progress.counts.objects)
        tell(Errors, counted(tr("errors"), progress.counts.errors));
}

void TAuditStatusBar::ShowGauge(const QString &text, int percent)
{
    // A negative percent gives the range 0 to 0, which Qt draws as a busy bar; 40 gives 40 of 100.
    m_progress->setRange(0, percent < 0 ? 0 : 100);
    m_progress->setValue(percent);
    m_gaugeText->setText(text);
    m_gauge->show();
}

void TAuditStatusBar::HideGauge()
{
    m_gauge->hide();
}

void TAuditStatusBar::ShowStatusText(const QString &text)
{
    m_text->setText(text);
}

QString ConnectionModeText(const TSite &site)
{
    using platform::Connection;
    if (site.Config().Options()->IsLocalScan)
        return tr("Checking local links");
    const auto value = [&](const char *name) { return site.Config().GetScanParams()->GetValue(QString::fromLatin1(name)).toString(); };
    const int mode = value("Proxy_Mode").toInt();
    if (mode == Connection::Automatic || mode == Connection::Browser) // to find out which may take long
        return tr("Checking links (automatic proxy configuration)");
    // A mode that is neither automatic nor manual counts as a direct connection.
    const QString proxy = platform::proxyFor(site.InitialURL, {.proxyMode = mode == Connection::Manual ? mode : Connection::Direct,
        .httpProxy = value("HTTP_Proxy"), .httpsProxy = value("HTTPS_Proxy"), .socksProxy = value("SOCKS_Proxy"), .bypass = value("Proxy_Exclude")});
    // Keeps what follows the last @, so a login isn't displayed: "name:word@host:8080" becomes
    // "host:8080", and "host:8080" stays as it is.
    return proxy.isEmpty() ? tr("Checking links (no proxy)") : tr("Checking links (via %1)").arg(proxy.section(u'@', -1));
}

} // namespace radovoz
