/*
 * Turns one shown report into a web page, a CSV file or a workbook. The page and the workbook
 * share the title, period and summary made here, and leave out the tables when the view has them
 * switched off. The page comes from a template whose variables are replaced by name, so report
 * text has to go through escaped, and finished HTML through withoutVariables, before the parser
 * sees it. WritePage writes into the folder that the constructor made; the other two write to the
 * file the caller names.
 */
#include "Pomvia/ReportOutput.h"
#include "Gradecommon/TemplateParser.h"
#include "platform/network/Urls.h"
#include "Pomvia/ReportTree.h"
#include "XLSWritePackage/Workbook.h"
#include "core/Coreinst.h"
#include "framework/contracts/Hubcfg.h"
#include "jxReportTree/CssStyles.h"
#include "platform/network/SafeAddress.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqExport/Branding.h"
#include "zqExport/Logo.h"
#include "zqStTreeExports/TreeExports.h"
#include "zqUTF/EncodingHTML.h"
#include "zqUtils/Csv.h"
#include "zqVaxoUtils/ReportStyles.h"
#include "zqVaxoUtils/uzqTools.h"

using namespace Statcore;

namespace Pomvia {
namespace {

Hubcfg::TReportsConfiguration branding()
{
    const auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
    // Without a provider, a default configuration takes the place of the stored profile.
    return settings ? settings->ReadReportsProfile("default") : Hubcfg::TReportsConfiguration();
}

QString textIn(const QString &fileName) // empty when it is missing
{
    return QFileInfo(fileName).isFile() ? zqUTF::PageToUnicode(platform::readFile(fileName)) : QString();
}

// The parser would take a visitor's search for "var_smr" as one of its variables.
QString withoutVariables(QString html)
{
    // A browser shows the references as the characters they stand for, but "var&#95;smr" no longer
    // matches a variable. Neither replacement contains the character that the other looks for.
    return html.replace(u'_', "&#95;").replace(u'%', "&#37;");
}

QString escaped(const QString &text)
{
    // Escaping comes first; afterwards it would turn "&#95;" into "&amp;#95;", and the reader
    // would see the code.
    return withoutVariables(text.toHtmlEscaped());
}

} // namespace

QString TemplateFile(const QString &name)
{
    return platform::programFile("Templates/Pomvia/" + name);
}

// Empty if the logo is switched off. Whether the file exists isn't looked up here; WriteWorkbook
// does that itself.
QString LogoFile()
{
    const auto profile = branding();
    return profile.Rpt_Logo_Enabled ? profile.Rpt_Logo : QString();
}

TReportFiles::TReportFiles(const TReportContent &content) : m_content(content), m_folder(zqVaxoUtils::ReportCache("Pomvia") + "/report")
{
    // Stops here, as WritePage would have nowhere to put the page and its chart.
    if (!m_folder.isValid())
        throw Exception(tr("Cannot create a folder for the report: %1").arg(m_folder.errorString()));
}

// The separator is the caller's, since the name of a worksheet can't contain the slash used on the
// page.
QString TReportFiles::title(const char *separator) const
{
    const TStatView &view = m_content.View;
    return view.Catalogue.CategoryName(view.Report()) + separator + view.Report().Name;
}

// A period that still lasted has figures only up to that time, however late the report is printed.
QString TReportFiles::period() const
{
    const QString text = m_content.View.PeriodText();
    // An empty period stays empty, by which the callers know to leave out its line.
    return text.isEmpty() || m_content.Shown.IsFullData ? text : tr("%1 (as of %2)").arg(text, CellText(m_content.Shown.Requested));
}

// On the screen, the controls above the report tell that it is one batch of many, or counts one transaction alone.
QString TReportFiles::summary() const
{
    const auto &[view, shown, trees, chart] = m_content;
    QString text = shown.BatchCount() > 1 ? shown.LinesText(view.Config.Batch) + ". " : QString();
    for (const TStatTran &choice : view.TransactionChoices()) {
        if (choice.Id == view.Config.Transaction)
            text += tr("For: %1").arg(choice.Name) + ". ";
    }
    return (text + shown.Summary).trimmed();
}

QString TReportFiles::WritePage() const
{
    const auto &[view, shown, trees, chart] = m_content;
    QStringList tables;
    for (TReportTree *tree : view.Config.TableOn ? trees : QList<TReportTree *>())
        tables += withoutVariables(zqStTreeExports::ustTreeExportHTM::ContentToHTML(*tree));
    if (!chart.isEmpty())
        platform::writeFile(m_folder.filePath("chart.png"), chart);

    Gradecommon::TTemplateParser parser;
    parser.BlocDic = "PVT_";
    parser.TemplFileName = TemplateFile("template.htm");
    parser.OutFileName = m_folder.filePath("Pomvia_report.htm");
    // Takes the place of any optional block that isn't shown.
    parser.Blocs.Add("EMPTY");
    const auto addBlock = [&](const char *name, const QStringList &variables, const QStringList &values) -> Gradecommon::TBloc & {
        Gradecommon::TBloc &block = parser.Blocs.Add(name, Gradecommon::btCycle);
        block.LocalVariables = variables;
        block.CycleVarValues = values;
        return block;
    };
    // Registers a block that appears once or not at all: the alternative list picks either the
    // block or EMPTY, so the template needs no conditions of its own.
    const auto addOptional = [&](const char *name, const char *list, bool isShown, const QStringList &variables, const QStringList &values) {
        addBlock(name, variables, values).IterCount = 1;
        parser.AlterLists.Add(list, {name, "EMPTY"}).SelectedBloc = isShown ? name : "EMPTY";
    };
    const QString logo = LogoFile(), dates = period();
    // An encoded path has percent signs, as "my%20logo.png", which the parser could take for a
    // variable's. escaped makes them "&#37;", and the browser reads "%20" again.
    addOptional("LOGO_PRESENT", "EmptyLOGO", !logo.isEmpty(), {"%LogoFile%"}, {escaped(QUrl::fromLocalFile(logo).toString(QUrl::FullyEncoded))});
    addOptional("PERIOD_PRESENT", "PeriodPresent", !dates.isEmpty(), {"VAR_ReportDate"}, {escaped(dates)});
    addOptional("SELECTOR", "EmptySELECTOR", !(shown.SelectorName + shown.Selector).isEmpty(), {"var_SelectorName", "var_Selector"},
                {escaped(shown.SelectorName), escaped(shown.Selector)});
    addOptional("TBLDATA", "EmptyTBLDATA", !tables.isEmpty(), {}, {});
    addBlock("BL_STAT", {"var_tabledata"}, tables);
    addOptional("Grph", "EmptyGrph", !chart.isEmpty(), {"var_gradd", "var_chrt"}, {"", "chart.png"});
    addOptional("Summary", "EmptySummary", !summary().isEmpty(), {"var_smr"}, {escaped(summary())});

    // Read once for both values below, so that a page written at midnight can't pair the old date
    // with the new time.
    const QDateTime now = QDateTime::currentDateTime();
    parser.VariableList = {"var_ACP=65001", "VAR_ReportName=" + escaped(title(" / ")),
        "%ZUZ_CSS_STYLE_FILE%=" + zqVaxoUtils::GetCSSFilename(true), "VAR_ReportSiteName=" + escaped(view.Site().Description),
        "VAR_ReportSiteLink=" + escaped(platform::readableUrl(view.Site().Url)), "VAR_ReportCreationDate=" + escaped(CellText(now.date())),
        "VAR_ReportCreationTime=" + escaped(QLocale().toString(now.time(), QLocale::ShortFormat)), "Var_ReportDescription=" + escaped(view.Report().Hint),
        "%ReportTopTitle%=" + zqExport::BrandingText("Header"),
        "%ReportBottomTitle%=" + zqExport::BrandingText("Footer")};
    // Everything above must be set by now, as this call fills the template; a negative result
    // means that it failed.
    if (parser.ParsTemplate() < 0)
        throw Exception(tr("The template %1 is damaged.").arg(parser.TemplFileName));
    return parser.OutFileName;
}

void TReportFiles::WriteCsv(const QString &fileName) const
{
    // Exports the first table alone, whatever the view shows, so there must be at least one.
    zqUtils::WriteCsv(fileName, m_content.Tables.first()->AsCsv());
}

void TReportFiles::WriteWorkbook(const QString &fileName) const
{
    const auto &[view, shown, trees, chart] = m_content;
    XLSWritePackage::TWorkbook book;
    XLSWritePackage::TWorksheet &sheet = book.addSheet(title(" - "));
    // Cells are given by column and then row, both from 0. The heading's lines have fixed rows, so
    // one left out, such as the period, leaves a gap and moves nothing.
    const auto write = [&](int row, const QString &text) { return sheet.cell(0, row).setValue(text); };

    // An empty name is no file either, so the second branch tells a missing file from a logo that
    // isn't wanted. The missing one is logged and the export goes on.
    if (const QString logo = LogoFile(); QFileInfo(logo).isFile()) {
        // The row grows to the picture's height, or the logo would cover the title below it.
        sheet.setRowHeight(0, sheet.addPicture(0, 0, zqExport::LogoOf(platform::readFile(logo)).Picture).height());
    } else if (!logo.isEmpty()) {
        PostToLog(tr("The file %1 that stands for your Logo is not found! Please check the file availability on the specified path or modify "
                     "the path in your Sorvane settings (Maintenance > Settings > General > Reports > Logo).").arg(logo), core::LogError);
    }
    const auto heading = jxReportTree::TcellStyles(textIn(zqVaxoUtils::GetCSSFilename())).style({.classes = "headertitle"});
    write(1, title(" - ")).restyle([&](XLSWritePackage::TCellStyle &style) {
        style.bold = true;
        style.color = heading.color, style.background = heading.background;
    });
    // Line breaks in the hint become single spaces, which keeps the description on one line.
    write(2, tr("Description: %1").arg(view.Report().Hint.simplified()));
    write(4, tr("For: %1").arg(view.Site().Description));
    // The address is written as text in either case; the check decides only whether it becomes a
    // link.
    if (auto address = write(5, platform::readableUrl(view.Site().Url)); platform::IsSafeAddress(view.Site().Url))
        address.setLink(view.Site().Url);
    if (const QString dates = period(); !dates.isEmpty())
        write(7, tr("Period: %1").arg(dates));
    write(8, tr("Created on: %1 %2").arg(QLocale().toString(QDate::currentDate()), QLocale().toString(QTime::currentTime(), QLocale::ShortFormat)));
    write(9, shown.SelectorName + u' ' + shown.Selector);

    int next = 12;
    for (TReportTree *tree : view.Config.TableOn ? trees : QList<TReportTree *>())
        next = zqStTreeExports::ustTreeExportXLS::xlsExport(sheet, next, 0, *tree);
    next += view.Config.TableOn ? 1 : 2;
    if (!chart.isEmpty())
        next += sheet.addPicture(0, next, chart).height() / sheet.rowHeight(next) + 2;
    write(next, summary());
    book.save(fileName);
}

} // namespace Pomvia
