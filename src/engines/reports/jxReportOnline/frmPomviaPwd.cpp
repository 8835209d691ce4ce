/*
 * Asks the user for one of a site's passwords in a modal dialog. AskPassword() picks the texts for
 * the kind, runs the dialog and returns its entered member, or nothing when the user cancels. The
 * editors are given the fields of that member, so nothing is copied back after the dialog closes.
 */
#include "jxReportOnline/Statistics.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqdlgs/Dialogs.h"

using namespace zqStSkinCtrls;

namespace jxReportOnline {
namespace {

struct KindTexts
{
    const char *info, *label;
};
// Entry 0 is for a kind that isn't in PasswordKinds; the others must keep the order of that list.
constexpr KindTexts kindTexts[] = {
    {"Enter the password", "&Password:"},
    {"Enter Master password", "Master &password:"},
    {"Enter Guest password", "Guest &password:"},
    {"Enter eCommerce password", "eCommerce &password:"},
};

class TfrmGetPassword : public zqdlgs::TdlgSimple3
{
public:
    // Remember isn't named in the initializer, so it keeps its default and the box starts ticked.
    TfrmGetPassword(const core::ISiteGeneric &project, const KindTexts &texts, const QString &refused)
        : TdlgSimple3(tr("Pomvia authentication required"), tr(texts.info), 20112), entered{refused}
    {
        auto *site = named("SitePasswordLabel", text(plain(QString("%1 (%2)").arg(platform::readableUrl(project.GetUrl()), project.GetDescription())), "bold"));
        auto *password = named("PasswordEdit", editor(entered.Password));
        password->setEchoMode(QLineEdit::Password);
        auto *view = named("ViewPassTBXCheckedButton", toolButton("main/view-password", tr("Show/Hide password")));
        view->setText(tr("View Password"));
        view->setCheckable(true);
        connect(view, &QToolButton::toggled, this, [password](bool on) { password->setEchoMode(on ? QLineEdit::Normal : QLineEdit::Password); });
        QList<LayoutItem> lines{site, tr("The traffic data for this site is password-protected."), form({{tr(texts.label), row({grow(password), view})}}),
                                named("SavePasswordTBXCheckBox", editor(entered.Remember, tr("&Remember password")))};
        // Put before the site's name, so the warning is the first thing in the dialog.
        if (!refused.isEmpty())
            lines.prepend(named("lblRefused", notice(Notice::Warning, tr("You have entered a wrong password. Please try again."))));
        setContent(column(lines));
        setMinimumWidth(440);

        const auto enableOk = [this](const QString &typed) { button(QDialogButtonBox::Ok)->setEnabled(!typed.isEmpty()); };
        connect(password, &QLineEdit::textChanged, this, enableOk);
        // textChanged comes only with a change, so the first state is set by hand: OK starts
        // disabled unless there is a refused password to mend.
        enableOk(refused);
        password->setFocus();
        // With the old password selected, typing replaces it at once.
        password->selectAll();
        ignoreTyping(this);
    }

    TEnteredPassword entered;
};

} // namespace

std::optional<TEnteredPassword> AskPassword(const core::ISiteGeneric &project, const QString &kind, const QString &refused)
{
    // indexOf() gives -1 for an unknown kind, and so entry 0; "Guest" becomes "guest", index 1,
    // entry 2.
    TfrmGetPassword dialog(project, kindTexts[PasswordKinds.indexOf(kind.toLower()) + 1], refused);
    return dialog.exec() == QDialog::Accepted ? std::optional(dialog.entered) : std::nullopt;
}

} // namespace jxReportOnline
