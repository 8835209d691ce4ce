#pragma once
// Shows a report, or a page that tells why there is none, and remembers the way back.
#include "Pagegrader/Archives.h"
#include <QWidget>
#include <optional>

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
    void startWith(const TReport *report);  // the same, without a way back
    void showHint(const QString &page);     // of Templates/Analyzer; there is no way back from it
    QString report() const { return m_shown ? m_shown->File : QString(); } // its file; empty: a hint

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
    void reload();

    View *m_view;
    zqVaxoNav::TBackForward *m_history;
    QToolButton *m_refresh;
    std::optional<TReport> m_shown; // a long one takes seconds to load
    QString m_whole;                // the file of the long report that the user wants to see unabridged
};

} // namespace Pagegrader
