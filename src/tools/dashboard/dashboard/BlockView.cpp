/*
 * Shows one block as a content widget above a foot with status, progress and the link to the tool.
 * The content is a chart, a page or a label, depending on the kind of content; ShowContent
 * replaces it, ShowState renews only the foot, and both end in arrange, which places everything by
 * hand. The view keeps a reference to the block and doesn't watch it, so whoever changes the block
 * has to call one of the two afterwards.
 */
#include "dashboard/BlockView.h"
#include "dashboard/Catalogue.h"
#include "platform/system/Files.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QMessageBox>
#include <QProgressBar>

namespace dashboard {

using namespace zqStSkinCtrls;
using PlotwisePack::TXVisualChart;
using zqHtmlPreview::HtmlView;

namespace {

constexpr int Margin = 12, ChartHeight = 156, LegendHeight = 24, FootHeight = 26;

// Hands the same series objects to the visible chart instead of copying their points. Legend and
// axes are assigned to the view's own chart, where ShowLegend changes them later.
QWidget *chartView(PlotwiseImpl::TXChart &made)
{
    const auto view = new TXVisualChart;
    PlotwiseImpl::TXChart &shown = view->Chart();
    shown.axes = made.axes;
    shown.legend = made.legend;
    shown.margins = {0, 4, 0, 0, 1};
    for (int i = 0; i < made.SeriesCount(); ++i)
        shown.NewSeries(made.Series(i).shared_from_this());
    return view;
}

// Pictures are served from memory. The view asks for the folder followed by "a.png", the callback
// cuts the folder off and looks up "a.png"; an unknown name gives empty data. The lambda holds its
// own copy of the pictures, so it doesn't depend on the content. No scroll bar is needed, since
// arrange asks for the full height of the page.
QWidget *pageView(const TBlockContent &content)
{
    static const QString style = QString::fromUtf8(platform::readFile(TemplateFile("layout.css"))), place = "http://block.invalid/";
    const auto view = new HtmlView;
    view->setFrameShape(QFrame::NoFrame);
    view->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view->setPage("<html><head><style>" + style + "</style></head><body class='block' style='margin: 0'>" + content.Html + "</body></html>",
                  {.folder = place, .web = [pictures = content.Pictures](const QString &address) { return pictures.value(address.mid(place.size())); }});
    return view;
}

} // namespace

TBlockView::TBlockView(const TBlockReport &block, std::function<void()> rescan)
    : m_block(block), m_rescan(std::move(rescan)), m_link(named("lblViewReport", link(tr("View report"), [this] { openInTool(); }))),
      m_status(named("lblStatus", styled("hint_text", new QLabel(this)))), m_contentHeight(ChartHeight)
{
    setObjectName("block");
    m_status->setTextFormat(Qt::PlainText);
    m_link->setParent(this);
    // Without the tool there is nothing to open, and OpenInTool() would only throw.
    m_link->setVisible(bool(ToolOf(block.Report.Place().Report.Id)));
    ShowContent();
}

QWidget *TBlockView::newContent()
{
    const TBlockContent &content = m_block.Content;
    if (content.Kind == TBlockContent::Report)
        return content.Chart ? chartView(content.Chart->Chart()) : pageView(content);
    QLabel *label = nullptr;
    if (content.Kind == TBlockContent::NoData) {
        // This label needs rich text for its link, so the message has to be escaped. The other
        // labels are plain text and show a "<" as it is.
        label = text(TextInPlaceOf(content).toHtmlEscaped() + "<br><a href='rescan'>" + BlockText("rescan") + "</a>", "gray_text", [this](const QString &) { m_rescan(); });
    } else {
        label = styled(content.Kind == TBlockContent::Error ? "red" : "gray_text", new QLabel(TextInPlaceOf(content)));
        label->setTextFormat(Qt::PlainText);
        label->setWordWrap(true);
    }
    label->setAlignment(Qt::AlignCenter);
    return label;
}

void TBlockView::ShowContent()
{
    if (m_content) {
        // The old widget lives on until its deletion is processed; without its name it can't be
        // found in place of the new one.
        m_content->setObjectName(QString());
        m_content->hide();
        m_content->deleteLater(); // its link may be at work
    }
    m_content = named("contentreport", newContent());
    m_content->setParent(this);
    m_content->setAccessibleName(m_block.Report.Title());
    // Puts the content just before the link in the tab order, behind whatever preceded the link.
    if (m_content->focusPolicy() & Qt::TabFocus) // a new widget would come last on the whole page
        setTabOrder(m_link->previousInFocusChain(), m_content);
    arrange();
    m_content->show();
    ShowState();
}

void TBlockView::ShowLegend(bool shown)
{
    if (const auto view = qobject_cast<TXVisualChart *>(m_content); view && std::as_const(*view).Chart().legend.visible != shown) {
        view->Chart().legend.visible = shown;
        arrange();
    }
}

void TBlockView::ShowState()
{
    // Indexed by the block's state, so the order has to follow that enum. The words are elements
    // of Answer.xml; the null is for Idle, which never gets there.
    static const char *const texts[] = {nullptr, "queue", "start", "busy", "cancel"};
    const bool isIdle = m_block.State == TBlockReport::Idle;
    const QString trouble = isIdle ? m_block.Trouble() : QString();
    // While something is being done only that is told. An idle block tells its trouble first, and
    // the age of its figures only when there is none.
    const QString status = !isIdle ? BlockText(texts[m_block.State]) : trouble.isEmpty() ? AgeOf(m_block.Content) : trouble;
    m_status->setProperty("style", trouble.isEmpty() ? "hint_text" : "red");
    // The full text is kept apart from the label's, which is cut to fit. After a resize arrange
    // can thus show more of it again.
    m_status->setProperty("whole", status);
    // As rich text the tip is wrapped into several lines, hence the paragraph and the escaping.
    m_status->setToolTip(isIdle && !status.isEmpty() ? "<p>" + status.toHtmlEscaped() + "</p>" : QString());
    // The bar is made when there is first some progress to show; afterwards it is only hidden and
    // shown.
    if (m_block.Progress > 0 && !m_progress) {
        m_progress = new QProgressBar(this);
        m_progress->setTextVisible(false);
    }
    if (m_progress) {
        m_progress->setValue(m_block.Progress);
        m_progress->setVisible(m_block.Progress > 0);
    }
    arrange();
}

// Arranges by hand: a page may have 150 of these, and layouts for them would take most of its time.
void TBlockView::arrange()
{
    // A chart wants 156 pixels, or 180 with its legend, a label 156, and a page what its text
    // needs at this width. sizeHint adds 26 for the foot.
    const QRect inner = rect().adjusted(Margin, 0, -Margin, 0);
    int wanted = ChartHeight;
    if (const auto page = dynamic_cast<HtmlView *>(m_content))
        wanted = page->heightForWidth(inner.width());
    else if (const auto view = qobject_cast<const TXVisualChart *>(m_content); view && view->Chart().legend.visible)
        wanted += LegendHeight;
    // Asks for a new layout only when the height has changed. That layout may resize the block and
    // so lead back here; without the check it would be asked for again each time.
    if (std::exchange(m_contentHeight, wanted) != wanted)
        updateGeometry();

    // In a block 400 wide the foot has 376. A link of 80 leaves 284 for the status, and a visible
    // progress bar reduces that to 212.
    QRect foot(inner.left(), height() - FootHeight, inner.width(), FootHeight - 2);
    m_content->setGeometry(inner.adjusted(0, 0, 0, -FootHeight));
    const int linkWidth = m_link->sizeHint().width();
    m_link->setGeometry(foot.adjusted(foot.width() - linkWidth, 0, 0, 0));
    foot.setWidth(foot.width() - linkWidth - Margin);
    if (m_progress && m_block.Progress > 0) {
        m_progress->setGeometry(foot.right() - 60, foot.center().y() - 3, 60, 8);
        foot.setWidth(foot.width() - 60 - Margin);
    }
    m_status->setGeometry(foot);
    // Line breaks become spaces first, as the foot has room for one line only.
    m_status->setText(m_status->fontMetrics().elidedText(m_status->property("whole").toString().simplified(), Qt::ElideRight, foot.width()));
}

void TBlockView::resizeEvent(QResizeEvent *)
{
    arrange();
}

QSize TBlockView::sizeHint() const
{
    // Sets no wish for the width. The same height is also the minimum, so a layout doesn't squeeze
    // the content.
    return {0, m_contentHeight + FootHeight};
}

void TBlockView::openInTool()
{
    try {
        // Uses an object of its own, so a cancel of the block's running request can't stop the
        // tool from opening.
        TDashboardBlockData(m_block.Report, m_block.Project).OpenInTool();
    } catch (const Exception &error) {
        QMessageBox::information(this, tr("Dashboard"), error.text());
    }
}

} // namespace dashboard
