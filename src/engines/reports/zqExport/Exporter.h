#pragma once
// Makes a page that a tool shows ready to leave this machine.
//
//     TExportPage page(TExportPage::Archive, "/home/me/Links.mht");
//     const QStringList missing = PackReport({.FileName = shown, .Name = title}, page);
//     page.Save();
//
// Marks in the page, which go on the way:
//   sorvaneid="True"           this link is the report's: its file comes along, a link to another page is switched off
//   sorvanehide="onclick,id"   attributes that only serve on the screen
//   sorvanedel="true"          an element that does; what it holds stays
//
// Pictures and style sheets in the page's own folder come along without a mark. Beside them only the suite's own and the user's
// logo do, whatever else the page names.
#include "zqExport/ExportPage.h"

namespace zqExport {

struct TReportPage
{
    QString FileName = {}; // its links begin there
    QString Name = {};     // the report's
    int Project = 0; // none
    QByteArray Html = {}; // none: what the file holds
};

QStringList PackReport(const TReportPage &report, TExportPage &page); // gives the files that can't be read

} // namespace zqExport
