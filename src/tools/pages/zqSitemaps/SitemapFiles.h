#pragma once
// The tab "View sitemaps": the files of the last generation.
#include "zqSitemaps/uSitemapsDatamodule.h"
#include "zqSitemaps/uSitemapsFrame.h"
#include <functional>

class QGroupBox;
class QLabel;
class QPlainTextEdit;
class QStackedWidget;

namespace zqStSkinTree {
class TNode;
class TTree;
}
namespace zqStSkinCtrls {
class NoticeBar;
}

namespace zqSitemaps {

class TSitemapFiles : public QWidget
{
public:
    TSitemapFiles(TSitemapDat &data, Coreforms::TPluginForm *window);

    void Load(const TProject &project);
    bool HasFiles() const { return !m_files.empty(); }
    void TellSplit(); // what the last generation had to split; once

    std::function<void()> OnEmpty; // the last file was deleted

private:
    void hideEvent(QHideEvent *event) override;
    void reload(int chosen = 0);
    void display();
    const TSitemap *focused() const; // none: a type or nothing
    QString pathOf(const TSitemap &file) const;
    bool restore(const TSitemap &file); // when its copy is gone and the user wants it; false: there is none
    bool isOthers(const TSitemap &file) const; // the file of that name in the folder
    void upload();
    void open();
    void remove();
    void find();

    TSitemapDat &m_data;
    Coreforms::TPluginForm *const m_window;
    TProject m_project;
    QString m_folder;
    std::vector<TSitemap> m_files;
    zqStSkinTree::TTree *m_tree;
    zqStSkinCtrls::NoticeBar *m_notice;
    QPlainTextEdit *m_memo;
    QLabel *m_hint, *m_place;
    QStackedWidget *m_content;
    QGroupBox *m_sheet;
};

} // namespace zqSitemaps
