/*
 * Builds small controls for report pages and history dialogs: a row of counters, a combo box for
 * long addresses, a link label and an error notice. The counter row is driven by two tables whose
 * order fixes the index of its labels: the constructor adds one list entry per table row, and
 * Show() walks the same indexes to fill in the numbers. Table rows without a label get a null
 * entry, so that the indexes stay aligned. The error notice stays hidden until it is told which of
 * its two forms to show.
 */
#include "JXSEBaseDlg/SummaryInfo.h"
#include "JXSECmn/Pictures.h"
#include "platform/objects/Text.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include <QAbstractItemView>
#include <QEvent>
#include <QStyleOptionComboBox>
#include <QUrl>

using namespace zqStSkinCtrls;

namespace JXSEBaseDlg {
namespace {

// The lines of its text side by side, or only the first where there is no room for all.
class TShortenedLabel : public QLabel
{
public:
    // simplified() turns line breaks into spaces, while trimmed() drops the "\r" that splitting at
    // "\n" leaves behind. "Errors during scanning.\r\nRescan will be attempted." thus gives one
    // long line, and "Errors during scanning." as the short one.
    TShortenedLabel(const QString &lines, std::function<void()> press)
        : QLabel(lines.simplified()), m_first(lines.section(u'\n', 0, 0).trimmed()), m_press(std::move(press))
    {
        // The tool tip also stores the full text: sizeHint() and resizeEvent() read it back from
        // there, as text() may hold the short form.
        setToolTip(text());
        setCursor(Qt::PointingHandCursor);
    }
    // Measured on the full text, not on the shown one. Otherwise a shortened label would ask for
    // little room and not return to its full text.
    QSize sizeHint() const override { return {fontMetrics().horizontalAdvance(toolTip()) + 8, QLabel::sizeHint().height()}; }

private:
    void resizeEvent(QResizeEvent *) override { setText(width() < sizeHint().width() ? m_first : toolTip()); }
    void mouseReleaseEvent(QMouseEvent *) override { m_press(); }

    const QString m_first;
    const std::function<void()> m_press;
};

// The position is the kind's number, the same as in TKindCounts, so the empty first entry must
// stay to keep the others in place.
constexpr struct { const char *name, *label; } resultKinds[] = {{}, {"Sponsored results", "lblAdv"}, {"Images", "lblImg"}, {"Videos", "lblVideo"},
    {"News", "lblNews"}, {"Shopping", "lblShop"}, {"Maps", "lblMap"}, {"Places", "lblPlace"}, {"Blogs", "lblBlog"}, {"Discussions", "lblDisc"},
    {"Books", "lblBook"}, {"Realtime", "lblRealtime"}};

// Returns the label of the number alone. Its parent is the panel around picture and number, which
// showCount() hides as a whole.
QLabel *addCounter(QBoxLayout &line, const char *label, const QString &hint, const QIcon &picture)
{
    auto mark = new QLabel, count = named(label, new QLabel);
    mark->setPixmap(picture.pixmap(16));
    count->setAccessibleName(hint);
    auto both = fill(row({mark, count}));
    both->setSpacing(4);
    line.addWidget(hinted(hint, panel(both)));
    return count;
}

// The result depends on the count alone, not on whether there is a label: NotFound has none, yet a
// count of 3 there keeps the caption visible.
bool showCount(QLabel *label, int count)
{
    if (label) {
        label->setNum(count);
        label->parentWidget()->setVisible(count > 0);
    }
    return count != 0;
}

} // namespace

std::span<const TChangeKind> ChangeKinds()
{
    // Static because the returned span only points to the entries, which must outlive the call.
    static constexpr TChangeKind kinds[] = {
        {&TChangeSummary::Found, "Found", "lblFound", "ranking/changes/check"},
        {&TChangeSummary::UpDown, "Up & Down", "lblUpDn", "ranking/changes/updown"},
        {&TChangeSummary::Up, "Up", "lblUp", "ranking/changes/up"},
        {&TChangeSummary::Down, "Down", "lblDn", "ranking/changes/down"},
        {&TChangeSummary::Added, "Added", "lblAdd", "ranking/changes/add"},
        {&TChangeSummary::Removed, "No longer found", "lblDrop", "ranking/changes/remove"},
        {&TChangeSummary::Changed, "Changed", "lblChange", "radovoz/categories/slow"},
        {&TChangeSummary::NotFound, "Not Found", nullptr, nullptr}};
    return kinds;
}

TChangeSummaryFrame::TChangeSummaryFrame(const QString &caption)
    : m_caption(named("lblSummary", styled("bold", new QLabel(caption.isEmpty() ? tr("Changes summary:") : caption))))
{
    auto line = fill(row({m_caption}));
    line->setSpacing(16);
    setLayout(line);
    for (const TChangeKind &kind : ChangeKinds())
        m_changes += kind.label ? addCounter(*line, kind.label, tr(kind.name), zqStSkins::icon(kind.picture)) : nullptr;
    // The size before the append is the number of the kind being added: the null entry for 0 is in
    // already, so "Sponsored results" gets picture 1.
    for (const auto &kind : resultKinds)
        m_kinds += kind.label ? addCounter(*line, kind.label, tr(kind.name), JXSECmn::KindPicture(int(m_kinds.size()))) : nullptr;
    line->addStretch(1);
    Clear();
}

// Uses |= rather than ||, which would stop calling showCount() after the first count that isn't 0
// and leave old numbers in the rest. The kinds start at 1, so natural results alone don't bring up
// the caption.
void TChangeSummaryFrame::Show(const TChangeSummary &summary, const TKindCounts &kinds)
{
    bool any = false;
    for (int i = 0; i < m_changes.size(); ++i)
        any |= showCount(m_changes[i], summary.*ChangeKinds()[i].count);
    for (int i = 1; i < m_kinds.size(); ++i)
        any |= showCount(m_kinds[i], kinds[i]);
    m_caption->setVisible(any);
}

void THintComboBox::showPopup()
{
    constexpr int WidestList = 800;
    // Worked out at each opening, as the entries may have changed. A widest entry of 600 with a
    // scroll bar of 17 gives 617; one of 1200 is held at 800.
    view()->setMinimumWidth(qMin(view()->sizeHintForColumn(0) + style()->pixelMetric(QStyle::PM_ScrollBarExtent), WidestList));
    QComboBox::showPopup();
}

bool THintComboBox::event(QEvent *event)
{
    // The tip is set just before the base class handles the same event and shows it, so it fits
    // the current text and width. An empty one shows nothing.
    if (event->type() == QEvent::ToolTip) {
        QStyleOptionComboBox option;
        initStyleOption(&option);
        const int room = style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this).width();
        setToolTip(fontMetrics().horizontalAdvance(currentText()) > room ? plain(currentText()) : QString());
    }
    return QComboBox::event(event);
}

bool IsWebAddress(const QString &url)
{
    const QUrl parsed(url);
    return (parsed.scheme() == "http" || parsed.scheme() == "https") && !parsed.host().isEmpty();
}

TUrlLabel::TUrlLabel()
{
    setTextFormat(Qt::RichText);
    setTextInteractionFlags(Qt::TextBrowserInteraction);
    connect(this, &QLabel::linkActivated, &zqHtmlPreview::OpenLink);
}

void TUrlLabel::SetUrl(const QString &url, const QString &caption)
{
    const QString shown = (caption.isEmpty() ? url : caption).toHtmlEscaped();
    // Both texts are escaped because the label shows rich text, where a quote would end the href.
    // They go into one arg() call: with two, the "%2" of a "%2F" in the address would be replaced
    // by the caption.
    setText(IsWebAddress(url) ? plainLinks(QString("<a href=\"%1\">%2</a>").arg(url.toHtmlEscaped(), shown)) : shown);
}

// The label takes a copy of the callback before the button moves it away. This relies on m_label
// being declared before m_button, as members are initialized in that order.
TErrorScanFrame::TErrorScanFrame(std::function<void()> showDetails)
    : m_label(named("ErrorsLabel", styled("red_alert", new TShortenedLabel(tr("Errors during scanning.\r\nRescan will be attempted."), showDetails)))),
      m_button(named("ScanErrorTBXButton", stopButton(tr("Errors during scanning"), std::move(showDetails), "ranking/changes/error")))
{
    m_button->setToolTip(tr("Errors during scanning.\r\nPress this button for details."));
    setLayout(fill(row({m_label, m_button})));
    hide();
}

void TErrorScanFrame::tell(bool button)
{
    m_label->setVisible(!button);
    m_button->setVisible(button);
    show();
}

} // namespace JXSEBaseDlg
