/*
 * Shows modal dialogs that list the parts of a job, each with a button that opens that part's
 * errors. The three forms only gather labels and callbacks; ShowErrorsForm() builds and runs the
 * dialog. A part's callback has three states: no value means no line, an empty function a disabled
 * button, and a real one an active button.
 */
#include "Allycore/ErrorsForm.h"
#include "platform/objects/Text.h"
#include "zqdlgs/Dialogs.h"
#include <QApplication>
#include <QMessageBox>

using namespace zqStSkinCtrls;

namespace Allycore {
namespace {

class TErrorsForm : public zqdlgs::TdlgSimple1
{
public:
    TErrorsForm(const QString &header, const QString &info, const QList<TErrorLine> &lines)
        : TdlgSimple1(header, info, 0, QDialogButtonBox::Close | QDialogButtonBox::Help)
    {
        QList<LayoutItem> rows;
        for (const TErrorLine &line : lines) {
            const auto details = zqStSkinCtrls::button(tr("See error details"), line.Show);
            // The size is taken before the row is added, so the names count from btnDetails1.
            details->setObjectName(QStringLiteral("btnDetails%1").arg(rows.size() + 1));
            // All these buttons bear the same text; the label tells them apart for a screen
            // reader.
            details->setAccessibleDescription(line.Label);
            details->setEnabled(bool(line.Show));
            rows += row({line.Label, stretch, details});
        }
        setContent(column(rows));
        // Drops what the button box has connected to the button, so that a click opens the help on
        // error codes and nothing else.
        button(QDialogButtonBox::Help)->disconnect();
        connect(button(QDialogButtonBox::Help), &QPushButton::clicked, ZQEMailFindC::ShowErrorCodesHelp);
    }
};

void showScanErrors(const QString &caption, const QList<std::pair<QString, std::optional<TShowErrors>>> &parts)
{
    QList<TErrorLine> lines;
    for (const auto &[label, show] : parts) {
        // Tests whether there is a value, not whether the function is callable: an empty function
        // still gets its line.
        if (show)
            lines += TErrorLine{label, *show};
    }
    ShowErrorsForm(caption, tr("Errors occurred during scanning"), tr("Press the buttons below to see error details"), lines);
}

} // namespace

void ShowErrorsForm(const QString &caption, const QString &header, const QString &info, const QList<TErrorLine> &lines)
{
    TErrorsForm dialog(header, info, lines);
    dialog.setWindowTitle(caption);
    // Returns only when the dialog is closed. Callers rely on that, as their callbacks refer to
    // local variables and members.
    dialog.exec();
}

void TPartnerErrorScanForm::ShowModal() const
{
    const QString caption = tr("Errors during scanning site info");
    const TShowErrors showMeta = [&] {
        // By the time this runs, the list of errors is the active modal window, so the box opens
        // on top of it.
        QMessageBox box(QMessageBox::NoIcon, caption, MetaError, QMessageBox::Ok, QApplication::activeModalWidget());
        box.exec();
    };
    // The meta line is there in any case, since it is given a function, if an empty one; the other
    // four appear only when they have a value.
    showScanErrors(caption, {{tr("Errors during site meta info scanning:"), MetaError.isEmpty() ? TShowErrors() : showMeta},
                             {tr("Errors during site rank scanning:"), Rank},
                             {tr("Errors during site backlinks scanning:"), Backlinks},
                             {tr("Errors during indexed pages check:"), Indexed},
                             {tr("Errors during directory info scanning:"), DirInfo}});
}

void TPartnerErrorCheckAgreementsForm::ShowModal() const
{
    showScanErrors(tr("Errors while checking agreements"), {{tr("Errors during page rank scanning"), Rank},
                                                          {tr("Errors during page scanning"), Pages},
                                                          {tr("Errors during link scanning"), Links},
                                                          {tr("Errors during indexed page scanning"), Indexed}});
}

void TPartnerShowMailErrorForm::ShowModal() const
{
    const QString plugin = QStringLiteral("Partner");
    const TShowErrors showFind = [&] { ZQEMailFindC::ShowFindEmailErrorsDetail(Find, plugin); };
    const TShowErrors showSend = [&] { ShowSendEmailErrorsDetail(Send, plugin); };
    // Both lines are always shown here; an empty list of errors just disables its button.
    ShowErrorsForm(tr("Errors occurred during Automatic corresponding cycle"), tr("Error occurred during mail sending"),
                   tr("Press the buttons below to see error details"),
                   {{tr("Errors while searching for e-mail addresses:"), Find.isEmpty() ? TShowErrors() : showFind},
                    {tr("Errors while sending letters:"), Send.isEmpty() ? TShowErrors() : showSend}});
}

void ShowSendEmailErrorsDetail(const QList<ZQEMailFindC::TSiteError> &errors, const QString &pluginName)
{
    ZQEMailFindC::ShowErrors(tr("E-mail sending errors"), tr("Errors that occurred while sending letters"), errors, pluginName);
}

} // namespace Allycore
