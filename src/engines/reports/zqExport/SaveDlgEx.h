#pragma once
// Asks where a report is to be saved, and whether it is opened then.
//
//     TSaveDialogEx dialog(tr("Save Report"), project);
//     dialog.setNameFilters({…});
//     dialog.selectFile(dialog.directory().filePath(name));
//     if (dialog.exec()) …          // remembers the folder
#include <QFileDialog>

class QCheckBox;

namespace zqExport {

class TSaveDialogEx : public QFileDialog
{
public:
    // Opens in the folder that the project used last, else any. `opens`: the report is viewed unless the user has chosen otherwise.
    TSaveDialogEx(const QString &title, int project, QWidget *parent = nullptr, bool opens = false);
    QCheckBox &CheckBox() { return *m_open; } // "View the report after being exported": as last time, or as the settings say
    int FilterIndex() const; // of the chosen one
    QString FileName() const { return selectedFiles().value(0); } // once accepted with an extension of that filter

protected:
    void accept() override;

private:
    bool fits(const QString &filter) const; // the name, by its extension
    void completeName();

    int m_project;
    const bool m_opens;
    QCheckBox *m_open;
};

} // namespace zqExport
