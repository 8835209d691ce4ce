#pragma once
// The window's second and third tab: the reports of the last scan, and those that were saved to the history.
#include "radovoz/Site.h"
#include <QTimer>
#include <QWidget>

class QGroupBox;
class QPushButton;
class QStackedWidget;
class QTemporaryDir;
class QToolButton;

namespace zqDialogUtils {
class Splash;
}
namespace zqHtmlPreview {
class HtmlView;
}
namespace zqie {
class BrowserView;
}
namespace zqStSkinTree {
class TTree;
}

namespace radovoz {

QString TemplatePage(const QString &name); // the file of one of the pages that ship

class TReportView : public QWidget
{
    Q_OBJECT

public:
    explicit TReportView(TSite &site);
    ~TReportView() override;

    void ShowReports(); // builds them unless they are those of the last scan
    void ShowHistory();
    bool HasHistory() const { return !m_history.isEmpty(); }
    const QString &ShownReport() const { return m_shown; } // the file of its data; empty: none
    bool IsShownPublishable() const;

Q_SIGNALS:
    void ShownReportChanged();
    void HistoryChanged(bool hasGrown);
    void Busy(bool isBusy); // with the chosen report

private:
    QWidget *makeReportTree();
    QWidget *makeHistoryTree();
    void setArchived(bool isArchived);
    const TReportEntry *chosenEntry() const;
    const THistoryRow *chosenArchive() const;
    bool hasReports() const; // of the last scan
    void updateReports();
    void showChosen();
    void showPage(const QString &name);
    void render();
    void showRendered(const QString &page);
    void setShown(const QString &fileName);
    void build(std::optional<TReportEntry> only);
    void saveToHistory();
    void fillHistory(const QDateTime &chosen);
    void deleteArchive();

    TSite &m_site;
    const QList<TReportEntry> m_catalogue;
    QList<THistoryRow> m_history;
    bool m_isArchived = false; // the third tab
    bool m_areCurrent = false; // the present reports are those of the last scan
    QString m_shown;
    QString m_wanted; // the file of the report that is waited for
    bool m_isRendering = false;
    QTimer m_patience; // until the report before gives way to a word
    std::shared_ptr<QTemporaryDir> m_rendered;
    std::unique_ptr<zqDialogUtils::Splash> m_splash;

    zqStSkinTree::TTree *m_reportTree, *m_historyTree;
    QGroupBox *m_reportSheet, *m_historySheet;
    QWidget *m_reportBar;
    QPushButton *m_save, *m_build, *m_delete;
    QToolButton *m_rollUp;
    QStackedWidget *m_viewers;
    zqHtmlPreview::HtmlView *m_page;
    zqie::BrowserView *m_browser = nullptr; // with the first report: it is slow to start
};

} // namespace radovoz
