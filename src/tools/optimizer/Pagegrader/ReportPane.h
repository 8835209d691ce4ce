#pragma once
// Shows a report, or a page that tells why there is none, and remembers the way back.
#include "Pagegrader/Archives.h"
#include <QWidget>

class QToolButton;
namespace zqVaxoNav {
class TBackForward;
}

namespace Pagegrader {

class ReportPane : public QWidget
{
    Q_OBJECT

public:
    explicit ReportPane(QWidget *caption); // stands before the buttons

    void showReport(const TReport *report); // none, or one that is gone, shows the default page
    void showHint(const QString &page);     // of Templates/Analyzer; there is no way back from it
    void clearHistory();
    QString report() const { return m_shown; } // its file; empty: a hint

    // For links of the form "method://FwbExport".
    Q_INVOKABLE void FwbExport() { Q_EMIT OnExport(); }
    Q_INVOKABLE void FwbEmail() { Q_EMIT OnEMail(); }

Q_SIGNALS:
    void OnDocComplete();
    void OnExport();
    void OnEMail();

private:
    class View;
    struct Visit;
    Visit *current() const;
    void follow(const QString &link);
    void visit(const TReport &report, int leftAt);
    void load();

    View *m_view;
    zqVaxoNav::TBackForward *m_history;
    QToolButton *m_refresh;
    QString m_shown;
};

} // namespace Pagegrader
