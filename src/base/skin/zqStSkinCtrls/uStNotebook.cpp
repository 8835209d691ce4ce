#include "zqStSkinCtrls/uStNotebook.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/uSkinManager.h"
#include <QDialog>

namespace zqStSkinCtrls {

namespace {

// A stroke for each page, those done in the accent.
class Steps : public QWidget
{
public:
    explicit Steps(const QStackedWidget &pages) : m_pages(pages) { setFixedSize(28 * pages.count() - 4, 4); }

private:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        for (int i = 0; i < m_pages.count(); ++i) {
            painter.setBrush(zqStSkins::SkinManager().getColor(i <= m_pages.currentIndex() ? "accent" : "edge"));
            painter.drawRoundedRect(28 * i, 0, 24, 4, 2, 2);
        }
    }

    const QStackedWidget &m_pages;
};

} // namespace

TstWizardNotebook::TstWizardNotebook(QDialog *dialog, const QList<Page> &pages, const QString &finish)
    : m_dialog(dialog), m_finish(finish.isEmpty() ? tr("&Finish") : finish)
{
    for (const Page &page : pages) {
        if (page.content.layout())
            page.content.layout()->setContentsMargins(16, 16, 16, 16);
        addWidget(page.content.widget() ? page.content.widget() : panel(page.content.layout()));
        m_captions += {page.header, page.info};
    }
    m_steps = new Steps(*this);
    m_banner = banner({}, {}, m_steps);
    m_back = named("btnBack", button(tr("&Previous"), [this] { back(); }));
    m_next = named("btnNext", button({}, [this] { next(); }));
    connect(this, &QStackedWidget::currentChanged, this, &TstWizardNotebook::showPage);
    showPage();
}

QVBoxLayout *TstWizardNotebook::dialogLayout(const QList<LayoutItem> &buttons)
{
    const QList<LayoutItem> own{stretch, m_back, m_next, named("btnCancel", button(tr("Cancel"), [this] { m_dialog->reject(); }))};
    QVBoxLayout *layout = zqStSkinCtrls::dialogLayout(m_banner, this, own + buttons);
    m_dialog->setLayout(layout); // a button can only be the default one of its dialog
    m_next->setDefault(true);
    return layout;
}

void TstWizardNotebook::next()
{
    if (isLastPage())
        m_dialog->accept();
    else
        go(currentIndex() + 1);
}

void TstWizardNotebook::back()
{
    if (currentIndex() > 0)
        go(currentIndex() - 1);
}

void TstWizardNotebook::go(int page)
{
    if (!mayChange || mayChange(page))
        setCurrentIndex(page);
}

void TstWizardNotebook::showPage()
{
    const auto [header, info] = m_captions.value(currentIndex());
    m_banner->findChild<QLabel *>("lblHeader")->setText(header);
    m_banner->findChild<QLabel *>("lblInfo")->setText(info);
    if (currentIndex() == 0 && m_back->hasFocus()) { // while "Next" is off, "Cancel" would get it, and Enter would give up
        m_next->setEnabled(true);
        m_next->setFocus();
    }
    m_back->setVisible(currentIndex() > 0);
    m_next->setText(isLastPage() ? m_finish : tr("&Next"));
    m_steps->update();
}

} // namespace zqStSkinCtrls
