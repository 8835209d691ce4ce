#pragma once
#include "zqFileCtrls/ShellTree.h"
#include <QDialog>

class QLineEdit;

namespace zqSelector {

struct SelectorTexts
{
    QString caption, description;
};

class TfrmSelector : public QDialog
{
public:
    // Without marks the start folder becomes the first one.
    TfrmSelector(const SelectorTexts &texts, const zqFileCtrls::FolderMarks &marks, const QString &startFolder,
                 const QString &masks);

    void showFiles(bool files, bool filter); // filter: with the field for the masks
    const zqFileCtrls::FolderMarks &marks() const { return m_tree->Marks(); }
    QString masks() const;

private:
    zqFileCtrls::TShellTree *m_tree;
    QLineEdit *m_masks;
    QWidget *m_filter;
};

} // namespace zqSelector
