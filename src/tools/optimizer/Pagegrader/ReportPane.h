#pragma once
// Shows a report, or a page that tells why there is none, and remembers the way back.
#include <QWidget>
#include <vector>

class QToolButton;

namespace Pagegrader {

class ReportPane : public QWidget
{
    Q_OBJECT

public:
    explicit ReportPane(QWidget *caption); // stands before the buttons

    void showReport(const QString &file); // one that is gone shows the default page
    void showHint(const QString &page);   // of Templates/Analyzer; there is no way back from it
    void clearHistory();
    QString report() const { return m_visits.empty() ? QString() : m_visits[m_current].file; } // empty: a hint

    // For links of the form "method://FwbExport".
    Q_INVOKABLE void FwbExport() { Q_EMIT OnExport(); }
    Q_INVOKABLE void FwbEmail() { Q_EMIT OnEMail(); }

Q_SIGNALS:
    void OnDocComplete();
    void OnExport();
    void OnEMail();

private:
    class View;
    struct Visit
    {
        QString file;
        int top = 0;
    };
    void follow(const QString &link);
    void visit(const QString &file, int leftAt);
    void travel(int steps);
    void load();
    void updateButtons();
    QToolButton *travelButton(const char *name, const QString &picture, const QString &hint, int direction);

    View *m_view;
    QToolButton *m_back, *m_forward, *m_refresh;
    std::vector<Visit> m_visits;
    size_t m_current = 0;
};

} // namespace Pagegrader
