#pragma once
// A legend whose entries are buttons. It stands at any side of the QMainWindow that has the chart in its middle, or floats.
#include <QToolBar>
#include <functional>

namespace XSvxPack {

class TChartLegend : public QToolBar
{
public:
    explicit TChartLegend(const QString &title);

    struct Choice
    {
        QString caption;
        bool chosen = false;
        std::function<void()> choose;
    };
    struct Entry
    {
        QString caption, hint{};
        QColor color{}; // without it there is no picture
        bool checked = true;
        std::function<void()> clicked{};
        QList<Choice> choices{}; // in a menu beside it; in place of a click when it has none
    };
    QAction *AddEntry(const Entry &entry);
    void Clear(); // also from an entry's own handler

    // "top", "bottom", "left", "right", or where it floats: "120,80"
    QString Dock() const;
    void SetDock(const QString &place);
    void setVisible(bool visible) override; // a floating one together with its chart

protected:
    bool event(QEvent *event) override;
    bool eventFilter(QObject *chart, QEvent *event) override;

private:
    bool m_wanted = true;
};

} // namespace XSvxPack
