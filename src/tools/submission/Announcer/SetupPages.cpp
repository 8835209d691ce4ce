#include "Announcer/SetupPages.h"
#include "framework/contracts/Host.h"
#include "zqUTF/EncodingUtils.h"
#include "zqdlgs/Dialogs.h"
#include <QKeyEvent>

using namespace zqStSkinCtrls;

namespace Announcer {

TSetupPage::TSetupPage(TSession &session, int helpContext, int follows)
    : TSessionPage(session, helpContext, follows), m_save(mainButton(tr("&Save"), [this] { (void)Save(); })),
      m_note(text({}, "hint_text"))
{
    m_note->setWordWrap(false);
    SetDirty(false);
}

bool TSetupPage::IsDirty() const
{
    return m_save->isEnabledTo(m_save->parentWidget());
}

void TSetupPage::SetDirty(bool dirty)
{
    m_save->setEnabled(dirty);
}

void TSetupPage::MarkRequired()
{
    const QStringList required = Required();
    bool any = false;
    for (QLabel *label : findChildren<QLabel *>()) {
        if (!label->buddy())
            continue;
        const bool is = required.contains(label->buddy()->objectName().mid(2), Qt::CaseInsensitive);
        label->setText(label->text().remove(" *") + (is ? " *" : ""));
        any |= is;
    }
    m_note->setText("<b>" + tr("Note:") + "</b> " + (any ? tr("Fields marked by asterisk (*) are mandatory") : tr("None of these fields is mandatory")));
}

bool TSetupPage::Accepts(const TFindings &findings)
{
    QString reasons;
    for (const TFinding &finding : findings)
        reasons += "\r\n" + finding.Line;
    const QString question = tr("Registration of this page(s) may fail for the following reasons:\r\n%1\r\n\r\nDo you want to accept page details anyway?");
    if (findings.isEmpty() || core::Host()->sessionEnds() || Confirm(this, question.arg(reasons)))
        return true;
    for (QWidget *field : findChildren<QWidget *>()) {
        if (!field->objectName().compare("ed" + findings.first().Field, Qt::CaseInsensitive))
            field->setFocus();
    }
    return false;
}

bool TSetupPage::eventFilter(QObject *, QEvent *event)
{
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event)->key() : 0;
    return (key == Qt::Key_Return || key == Qt::Key_Enter) && (focusNextChild(), true);
}

QWidget *NewPagesMemo(const QList<TPage> &pages)
{
    QStringList lines;
    for (const TPage &page : pages)
        lines += zqUTF::ReadableUrl(page.Path.Url);
    auto memo = new QPlainTextEdit(lines.join(u'\n'));
    memo->setReadOnly(true);
    memo->setTabChangesFocus(true);
    return memo;
}

namespace {

class TfrmMissingDataAutoSubmission : public zqdlgs::TdlgSimple1
{
public:
    explicit TfrmMissingDataAutoSubmission(const TMissingData &missing)
        : TdlgSimple1(tr("The submission process cannot be started"), tr("You haven’t entered all data necessary for automatic submission."), 6003,
                      QDialogButtonBox::Close)
    {
        setWindowTitle(tr("Submission"));
        QList<LayoutItem> items;
        if (missing.General)
            items += text(tr("Please open the “Setup” tab and fill in all mandatory fields on the “General information” tab."));
        if (!missing.Pages.isEmpty())
            items += {text(tr("Make sure that the “Page details” tab has all mandatory fields filled in for the pages listed below:")), NewPagesMemo(missing.Pages)};
        else if (missing.Details)
            items += text(tr("Make sure that the \"Page details\" tab has all mandatory fields filled in for your home page."));
        setContent(column(items));
    }
};

} // namespace

void ShowMissingData(QWidget *window, const TMissingData &missing)
{
    TfrmMissingDataAutoSubmission dialog(missing);
    dialog.setParent(window, dialog.windowFlags());
    dialog.exec();
}

} // namespace Announcer

#include "moc_SetupPages.cpp"
