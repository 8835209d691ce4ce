/*
 * Remembers which time period is chosen, either a fixed kind or one of the user's own ranges,
 * which are numbered from FirstCustom on with the latest first. The dates of a fixed kind are
 * worked out from the day passed in, so a stored kind moves along with the calendar. The menu
 * offers all of them and reports each choice through a callback.
 */
#include "scheduler/periodSelector.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Timetabstub/Scheduler.h"
#include "platform/objects/Text.h"
#include "zqSTDateFrame/uMonDate.h"
#include "zqdlgs/Dialogs.h"
#include <QMenu>

namespace scheduler {

using Crawlcommon::CommaText, Crawlcommon::CommaTextValue;
using Timetabstub::TimeStamp;

namespace {

constexpr int MostCustom = 5;

class TfrmRange : public zqdlgs::TdlgSimple3
{
public:
    TfrmRange() : TdlgSimple3(tr("Time range"), tr("Choose the time range to filter task sessions"), 11005)
    {
        m_period->EndToday();
        m_period->SetTypePeriod(zqSTDateFrame::tdWeek);
        m_period->SetSelectedWeek(QDate::currentDate());
        setContent(zqStSkinCtrls::column({m_period, zqStSkinCtrls::stretch}));
    }
    // Range.to is the last day itself, as Today shows with the same day twice, so one day is taken
    // off DateEnd.
    TPeriodSelector::Range range() const { return {m_period->DateStart(), m_period->DateEnd().addDays(-1), m_period->Text()}; }

private:
    zqSTDateFrame::Tfrm_MonDate *m_period = new zqSTDateFrame::Tfrm_MonDate;
};

} // namespace

// Anything out of range becomes Any. With two custom ranges, FirstCustom + 1 is accepted and
// FirstCustom + 2 is not, so saved ranges must be loaded before a saved kind is selected.
void TPeriodSelector::SelectPeriod(int kind)
{
    m_kind = kind >= Any && kind < FirstCustom + m_custom.size() ? kind : Any;
}

void TPeriodSelector::SelectRange(const Range &range)
{
    // A range chosen again moves to the front instead of appearing twice. Four of the others are
    // kept behind it, which makes five at most.
    m_custom.removeIf([&](const Range &other) { return other.caption == range.caption; });
    m_custom = QList{range} + m_custom.mid(0, MostCustom - 1);
    m_kind = FirstCustom;
}

auto TPeriodSelector::rangeOf(int kind, const QDate &today) const -> Range
{
    const QDate month(today.year(), today.month(), 1);
    switch (kind) {
    case Any: return {.caption = tr("Any")};
    case Today: return {today, today, tr("Today")};
    // Qt counts Monday as 1, so on a Wednesday 1 - 3 goes back two days, to Monday.
    case ThisWeek: return {today.addDays(1 - today.dayOfWeek()), today, tr("This week")};
    case ThisMonth: return {month, today, tr("This month")};
    // The current month is one of the three: on 15 May the range starts on 1 March.
    case Last3Months: return {month.addMonths(-2), today, tr("Last 3 month")};
    case Last6Months: return {month.addMonths(-5), today, tr("Last 6 month")};
    case ThisYear: return {QDate(today.year(), 1, 1), today, tr("This year")};
    // The kind must belong to an existing custom range, which SelectPeriod sees to for m_kind.
    default: return m_custom[kind - FirstCustom];
    }
}

QString TPeriodSelector::SaveCustomRanges() const
{
    const auto day = [](const QDate &date) { return QString::number(TimeStamp{date}.day()); };
    QStringList ranges;
    for (const Range &range : m_custom)
        ranges << CommaText({"from=" + day(range.from), "to=" + day(range.to), "caption=" + range.caption});
    return CommaText(ranges);
}

// Adds to the ranges already there, so it belongs before any are chosen. Entries without two valid
// dates are dropped.
void TPeriodSelector::LoadCustomRanges(const QString &saved)
{
    for (const QString &entry : Crawlcommon::SplitCommaText(saved)) {
        const auto date = [&](QStringView name) { return TimeStamp::of(CommaTextValue(entry, name).toInt(), 0).date; };
        if (const Range range{date(u"from"), date(u"to"), CommaTextValue(entry, u"caption")}; range.from.isValid() && range.to.isValid())
            m_custom << range;
    }
}

// The menu has no parent, so the caller must own it, and it must not outlive this selector, which
// its handlers use.
QMenu *TPeriodSelector::NewMenu(std::function<void()> changed)
{
    auto *menu = new QMenu;
    QObject::connect(menu, &QMenu::aboutToShow, menu, [this, menu, changed = std::move(changed)] {
        // Filled anew at each opening, since the custom ranges and the chosen kind may have
        // changed since the last one.
        menu->clear();
        for (int kind = Any; kind < FirstCustom + m_custom.size(); ++kind) {
            if (kind == Today || kind == FirstCustom)
                menu->addSeparator();
            QAction *item = menu->addAction(rangeOf(kind, QDate::currentDate()).caption, [this, kind, changed] {
                SelectPeriod(kind);
                changed();
            });
            item->setCheckable(true);
            item->setChecked(kind == m_kind);
        }
        menu->addSeparator();
        menu->addAction(tr("Custom time range..."), [this, changed] {
            if (TfrmRange dialog; dialog.exec() == QDialog::Accepted) {
                SelectRange(dialog.range());
                changed();
            }
        });
    });
    return menu;
}

} // namespace scheduler
