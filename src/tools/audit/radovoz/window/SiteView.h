#pragma once
// The results of a scan: a list of pages at the left, and the details of the chosen one at the right. Whoever owns it disables it
// while the site's pages change, and calls ShowList() afterwards.
#include "radovoz/window/uTrees.h"

class QAbstractButton;
class QGroupBox;
class QSplitter;
class QStackedWidget;

namespace zqStSkinCtrls {
class NoticeBar;
class ViewSwitch;
}

namespace radovoz {

class TPreviewPane;

class TSiteView : public QWidget
{
    Q_OBJECT

public:
    enum List { Warnings, Pages, URLs, Slow, Active };
    enum Pane { Properties, Children, Parents, Preview };

    explicit TSiteView(TSite &site);
    ~TSiteView() override;

    void ShowList(List list, Pane pane); // anew, from the store
    void Repaint();                      // marks and addresses

Q_SIGNALS:
    void MarksChanged();
    void FormsChanged();
    void ScanMarkedWanted();
    void StatusText(const QString &text);
    void PreviewProgress(int percent);

protected:
    void hideEvent(QHideEvent *event) override;

private:
    TResultTree *makeTree(const char *name);
    QWidget *makeLists();
    QWidget *makeProperties();
    QWidget *makeLinks();
    void fillList();
    void fillPane();
    void giveRoom(bool toPreview);
    void showProperties(const TPage &page);
    void showProblems(int page);
    void showLinks(int page);
    void goTo(int page);

    TSite &m_site;
    QSplitter *m_splitter;
    QList<int> m_widths; // beside the other panes, while the preview is shown
    zqStSkinCtrls::NoticeBar *m_notice;
    zqStSkinCtrls::ViewSwitch *m_lists, *m_panes;
    QStackedWidget *m_details;
    TResultTree *m_pages, *m_problems, *m_links;
    zqStSkinTree::TTree *m_properties;
    QGroupBox *m_linksSheet;
    QList<QAbstractButton *> m_filters;
    TPreviewPane *m_preview;
};

} // namespace radovoz
