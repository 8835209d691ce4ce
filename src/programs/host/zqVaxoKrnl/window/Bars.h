#pragma once
#include <QToolBar>

namespace zqVaxoKrnl {

// A bar at the top. It shows pictures only while the user wants it so, or while its texts don't fit into the window.
class TBar : public QToolBar
{
public:
    enum Display { ImageOnly = 100, ImageAndText = 103 }; // as stored
    explicit TBar(const QString &title, Display display = ImageAndText);

    Display GetDisplay() const { return m_display; }
    void SetDisplay(Display display);
    void Fit(int width); // what it may use
    int WidthWithTexts();

protected:
    void actionEvent(QActionEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    Display m_display;
    int m_available = QWIDGETSIZE_MAX;
    int m_textWidth = 0; // 0: to be measured
};

} // namespace zqVaxoKrnl
