#include "zqdlgs/LoginDialog.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqdlgs/Dialogs.h"

using namespace zqStSkinCtrls;

namespace zqdlgs {
namespace {

class TLoginDialog : public TdlgSimple3
{
public:
    TLoginDialog(platform::SavedLogin &login, bool &save)
        : TdlgSimple3(tr("Enter Network Password"), tr("Please type your user name and password."))
    {
        // What a server says of itself: neither markup, nor wider than the window.
        const auto quoted = [](QString words) {
            words = words.left(200);
            for (qsizetype i = 40; i < words.size(); i += 41)
                words.insert(i, QChar(0x200B)); // a line may end there
            QLabel *label = text({});
            label->setTextFormat(Qt::PlainText);
            label->setText(words);
            return label;
        };
        auto *user = named("edUser", editor(login.user)), *password = named("edPassword", editor(login.password));
        password->setEchoMode(QLineEdit::Password);
        QList<FormLine> lines{{login.proxy ? tr("Firewall:") : tr("Site:"), quoted(login.server)}};
        if (!login.realm.isEmpty())
            lines.append({tr("Realm:"), quoted(login.realm)});
        if (!login.refusal.isEmpty()) // many mail services want an "app password" here, and say so
            lines.append({tr("Answer:"), quoted(login.refusal)});
        lines.append({{tr("&User Name:"), user}, {tr("&Password:"), password}});
        if (login.realm.isEmpty()) // servers with domains tell no realm
            lines.append({tr("&Domain:"), editor(login.domain)});
        setContent(column({form(lines), named("cbSave", editor(save, tr("&Save this password in your password list")))}));
        (login.user.isEmpty() ? user : password)->setFocus();
        ignoreTyping(this);
    }
};

} // namespace
} // namespace zqdlgs

bool AskLogin(platform::SavedLogin &login, bool &save)
{
    return zqdlgs::TLoginDialog(login, save).exec() == QDialog::Accepted;
}
