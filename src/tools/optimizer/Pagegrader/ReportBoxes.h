#pragma once
// The reports of one page and kind, and those of the whole project.
#include "Pagegrader/Archives.h"
#include "Pagegrader/ReportPane.h"

class QListWidget;
class QPushButton;
namespace zqctrls {
class TSTDropDownEdit;
}
namespace zqStSkinTree {
class TTree;
}

namespace Pagegrader {

class TReportsView : public QWidget
{
    Q_OBJECT

public:
    ReportPane &pane() const { return *m_pane; }

Q_SIGNALS:
    void OnAfterDelete();

protected:
    explicit TReportsView(TArchives &archives) : m_archives(archives) {}
    void remove(const QStringList &files, const QString &next = {}); // asks first; then shows that one, or the newest
    virtual void ShowNewest() = 0;

    TArchives &m_archives;
    ReportPane *m_pane = nullptr;
};

class TReportBox : public TReportsView
{
public:
    TReportBox(TArchives &archives, TReportType type);

    void SetPageFilter(const QString &page); // and shows its newest report; empty: the project has no pages
    void ShowSplash(const QString &page);    // until the next filter

private:
    void ShowNewest() override;
    void markShown();
    QStringList checkedFiles() const;

    const TReportType m_type;
    QString m_page;
    QListWidget *m_list;
    QPushButton *m_delete;
    zqctrls::TSTDropDownEdit *m_combo;
};

class TArchiveBox : public TReportsView
{
public:
    explicit TArchiveBox(TArchives &archives);
    void ShowNewest() override;

private:
    QStringList selectedFiles() const;
    QString nextFile() const;
    void markShown();

    zqStSkinTree::TTree *m_tree;
    std::vector<TReport> m_reports; // that the rows' data are places in
};

} // namespace Pagegrader
