#pragma once
// Reports that are made from Templates/JXSETemplate.htm: those of history dialogs, and of pages that have none in the report engine.
#include "JXSECmn/Localize.h"
#include "JXSEIntf/ReportData.h"
#include <QTemporaryDir>

namespace zqVaxoCtrls {
enum class ReportAction;
}
namespace zqStTreeExports {
struct TExportOptions;
}

namespace JXSEBaseDlg {

class TBaseForm;

// A report's files, which go with it. Main thread.
class TReportFiles
{
public:
    TReportFiles(JXSEIntf::IJXSEPlugin &plugin, const JXSEIntf::TMainReportData &data);
    virtual ~TReportFiles() = default;

    using TProgress = std::function<void(bool &cancel, int total, int done)>;
    virtual QString WritePage(const TProgress &progress = {}); // its name; empty when cancelled
    virtual void WriteCsv(const QString &fileName) const;
    virtual void WriteWorkbook(const QString &fileName) const;
    QString Title() const { return localize(m_data.Title); }
    virtual QString Name() const { return Title(); } // proposed for its file

    bool ForPaper = false; // the page is printed

protected:
    QString localize(const QString &text) const { return JXSECmn::LocalizeW(m_language, text); }
    // The user's own logo; empty without.
    static QString logoFile();
    static QString logoImage(); // for a page; exporting brings the file along
    void tellMissingBranding() const;

    JXSEIntf::IJXSEPlugin &m_plugin;
    const JXSEIntf::TMainReportData m_data;
    const JXSECmn::TLocalize m_language;
    QTemporaryDir m_folder;

private:
    QString description() const; // as HTML
    QString summary(bool asHtml) const;
    bool hasTree() const;
    QByteArray chartPicture() const;
    zqStTreeExports::TExportOptions treeOptions() const;
};

// The window's present report, which is locked meanwhile. Saving goes on after this has returned.
void GenerateReport(TBaseForm &window, zqVaxoCtrls::ReportAction action, std::shared_ptr<TReportFiles> files = {});

} // namespace JXSEBaseDlg
