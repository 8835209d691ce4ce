#include "zqStSkinCtrls/PavSplitter.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/uSkinManager.h"
#include <QAbstractButton>
#include <QBoxLayout>
#include <QLocale>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QToolTip>

namespace zqStSkinCtrls {

namespace {

int along(const QSplitter &splitter, QPoint point)
{
    return splitter.orientation() == Qt::Horizontal ? point.x() : point.y();
}

// What the pane loses or gains is its neighbour's.
void resizePane(QSplitter &splitter, int pane, int size)
{
    QList<int> sizes = splitter.sizes();
    int &neighbour = sizes[pane ? pane - 1 : 1];
    neighbour = std::max(1, neighbour + sizes[pane] - size);
    sizes[pane] = size;
    splitter.setSizes(sizes);
}

class SnapButton : public QAbstractButton
{
public:
    SnapButton(QSplitter &splitter, int pane) : m_splitter(splitter), m_pane(pane)
    {
        setObjectName("SnapButton");
        setAttribute(Qt::WA_Hover);
        setCursor(Qt::ArrowCursor);
        setFocusPolicy(Qt::TabFocus);
        const QSize upright(splitter.handleWidth(), 40);
        setFixedSize(splitter.orientation() == Qt::Horizontal ? upright : upright.transposed());
        connect(this, &QAbstractButton::clicked, this, &SnapButton::snap);
    }

private:
    int paneSize() const { return m_splitter.sizes()[m_pane]; }
    void snap()
    {
        const int size = paneSize();
        const QSize usual = m_splitter.widget(m_pane)->sizeHint();
        resizePane(m_splitter, m_pane, size ? 0 : m_size ? m_size : std::max(100, along(m_splitter, {usual.width(), usual.height()})));
        m_size = size;
        update();
    }
    void paintEvent(QPaintEvent *) override
    {
        const auto color = [](const char *name) { return zqStSkins::SkinManager().getColor(name); };
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(color(hasFocus() ? "accent" : isDown() ? "tool-press" : underMouse() ? "tool-hover" : "hair"));
        painter.drawRoundedRect(rect(), 3, 3);
        // The arrow points where the handle will go.
        const bool back = (m_pane == 0) == (paneSize() > 0);
        painter.translate(QRectF(rect()).center());
        painter.rotate((back ? 180 : 0) + (m_splitter.orientation() == Qt::Horizontal ? 0 : 90));
        painter.setBrush(color(hasFocus() ? "paper" : "ink2"));
        painter.drawPolygon(QPolygonF{{-2, -4}, {2, 0}, {-2, 4}});
    }

    QSplitter &m_splitter;
    const int m_pane;
    int m_size = 0; // before it was put away
};

class Continuation : public QObject
{
public:
    Continuation(QSplitter *first, QSplitter *second) : QObject(first), m_second(second)
    {
        first->handle(1)->installEventFilter(this);
        connect(first, &QSplitter::splitterMoved, this, [this, first] {
            if (m_second)
                resizePane(*m_second, 0, std::max(0, first->sizes()[0] + m_ahead));
        });
    }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::MouseButtonPress && m_second)
            m_ahead = m_second->sizes()[0] - static_cast<QSplitter *>(parent())->sizes()[0];
        return false;
    }

    QPointer<QSplitter> m_second;
    int m_ahead = 0;
};

} // namespace

void addSnapButton(QSplitter *splitter, int pane, const QString &hint)
{
    splitter->setCollapsible(pane, true);
    auto *button = new SnapButton(*splitter, pane);
    button->setToolTip(hint);
    button->setAccessibleName(hint);
    auto *middle = fill(new QHBoxLayout(splitter->handle(std::max(pane, 1))));
    middle->addWidget(button, 0, Qt::AlignCenter);
}

void continueSplitter(QSplitter *first, QSplitter *second)
{
    new Continuation(first, second);
}

void showPercent(QSplitter *splitter)
{
    QObject::connect(splitter, &QSplitter::splitterMoved, splitter, [splitter](int place) {
        const double share = 100.0 * place / along(*splitter, {splitter->width(), splitter->height()});
        QToolTip::showText(QCursor::pos(), QLocale().toString(share, 'f', 1), splitter, {}, 1000);
    });
}

} // namespace zqStSkinCtrls
