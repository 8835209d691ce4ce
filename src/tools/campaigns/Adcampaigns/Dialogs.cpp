/*
 * Shows three dialogs behind plain functions, so callers see neither the classes nor their fields.
 * EditAccountData hands the entered data to the caller's store function, ShowEngineChoice returns
 * the ticked engines, and both block until the dialog closes. ShowScriptErrorPrompt returns at
 * once and leaves its dialog open; the choice made there is kept in the registry and read before
 * the next prompt.
 */
#include "Adcampaigns/Dialogs.h"
#include "Pickframe/Pickframe.h"
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqdlgs/Dialogs.h"
#include <QRegularExpression>

using namespace zqStSkinCtrls;
using platform::Registry;

namespace Adcampaigns {

namespace {

// Adds an account, or edits one if existing is given. The data leaves through m_store alone, which
// may refuse it by throwing.
class TfmAddAccount : public zqdlgs::TdlgSimple3
{
public:
    TfmAddAccount(const TSearchEngine &engine, const TAccountData *existing, const std::function<void(const TAccountData &)> &store)
        : TdlgSimple3(existing ? tr("Edit account dataset") : tr("Add account dataset"),
                      existing ? tr("Edit the dataset for the existing PPC account") : tr("Add an account dataset for the existing PPC account"), 13001),
          m_store(store)
    {
        setWindowTitle(engine.Name);
        m_name->setMaxLength(150);
        m_login->setMaxLength(100);
        m_password->setMaxLength(256);
        m_password->setEchoMode(QLineEdit::Password);
        if (existing) {
            m_name->setText(existing->Description);
            m_login->setText(existing->Login);
            // A password that can't be decoded leaves the field empty, and OK stays disabled until
            // one is typed.
            m_password->setText(DecodePassword(existing->PasswordData).value_or(QString()));
        }
        QToolButton *show = named("btnShowPassword", toolButton("main/view-password", tr("Show/Hide password")));
        show->setCheckable(true);
        connect(show, &QToolButton::toggled, this, [this](bool on) { m_password->setEchoMode(on ? QLineEdit::Normal : QLineEdit::Password); });
        QList<LayoutItem> lines{form({{tr("Account &Name:"), m_name}, {tr("&Login:"), m_login}, {tr("&Password:"), row({grow(m_password), show})}})};
        if (!existing) {
            lines += named("HtmlNote", text(tr("<b>Note:</b> You can add a dataset for your PPC account to the PPC Campaigns Manager <b>AFTER</b> you register an "
                                               "account with the PPC provider (inside or outside Sorvane) and receive account details from them.")));
        }
        setContent(column(lines << stretch, 12));

        const QList<QLineEdit *> fields{m_name, m_login, m_password};
        const auto isEmpty = [](const QLineEdit *field) { return field->text().trimmed().isEmpty(); };
        // OK needs all three fields, and blanks alone count as empty. It is called once by hand
        // below, since textChanged tells only of later changes.
        const auto enable = [=, this] { button(QDialogButtonBox::Ok)->setEnabled(std::ranges::none_of(fields, isEmpty)); };
        for (QLineEdit *each : fields)
            connect(each, &QLineEdit::textChanged, this, enable);
        enable();
        m_name->setFocus();
    }

    void accept() override
    {
        try {
            // Storing comes before closing: if it throws, the dialog stays open with the message
            // at the name, and the user can try again. The password is not trimmed, as blanks may
            // belong to it.
            m_store({m_name->text().trimmed(), m_login->text().trimmed(), EncodePassword(m_password->text())});
            TdlgSimple3::accept();
        } catch (const Exception &error) {
            tellWrong(m_name, error.text());
        }
    }

private:
    const std::function<void(const TAccountData &)> m_store;
    QLineEdit *const m_name = named("edAccountName", new QLineEdit), *const m_login = named("edLogin", new QLineEdit),
              *const m_password = named("edPassword", new QLineEdit);
};

// Lists the engines in two groups with the chosen ones ticked. It keeps pointers to the engines,
// so the list has to outlive the dialog.
class TfmSEManager : public zqdlgs::TdlgSimple3
{
public:
    explicit TfmSEManager(const std::list<TSearchEngine> &engines)
        : TdlgSimple3(tr("Select PPC search engines you will work with"), tr("Select PPC search engines you will work with in the PPC Campaigns Manager"), 13000)
    {
        using Pickframe::IFrameItem;
        setWindowTitle(tr("SE List Manager"));
        const QString major = tr("Major Players");
        QHash<QString, const TSearchEngine *> byId;
        QList<QIcon> pictures;
        QStringList chosen;
        for (const TSearchEngine &engine : engines) {
            IFrameItem *item = Frame->NewItem();
            item->Id = QString::number(engine.Id);
            item->Caption = engine.Name;
            // The picture's number is the size of the list before the picture is added, so the
            // first engine gets 0. Ids from -100 to 100 go into the major group, 101 into the
            // other.
            item->Values = {{"image", QString::number(pictures.size())}, {"column1_data", QString::number(engine.Accounts.size())},
                            {"column2_data", engine.Country}, {"column3_data", engine.Language},
                            {"group", std::abs(engine.Id) <= 100 ? major : tr("Minor PPC Providers")}};
            pictures += engine.Picture;
            byId[item->Id] = &engine;
            if (engine.IsChosen)
                chosen += item->Id;
        }
        Frame->SetValue("option://select.mode", 2);
        Frame->SetValue("option://column.names", tr("\"Search Engine\",Accounts,Country,Language"));
        Frame->SetValue("option://columns.width", ",90,130,100");
        Frame->SetValue("option://groups.expanded", true);
        Frame->SetValue("option://init.sort", 1);
        Frame->SetValue("option://imagelist", QVariant::fromValue(pictures));
        // Only the name column is compared here; for the others result is left as it came.
        Frame->SetMethod("events://item_compare", [byId](const IFrameItem &a, const IFrameItem &b, int column, int, int &result) {
            if (!column)
                result = CompareEngines(*byId[a.Id], *byId[b.Id]);
        });
        // There are just two groups, so looking at one is enough. With sort type 1 the major group
        // gives -1 and the other 1; with another type the signs are swapped.
        Frame->SetMethod("events://group_compare", [major](const QString &a, const QString &, int, int sortType, int &result) {
            result = (a == major) == (sortType == 1) ? -1 : 1;
        });
        setContent(column({Frame}));
        Frame->Initialize();
        Frame->SetChecked(chosen);
        resize(660, 500);
    }

    Pickframe::IPickframe *const Frame = named("pnMain", core::manager<Pickframe::IPickframeFactory>("Pickframe")->CreateFrame());
};

QString scriptErrorKey()
{
    return zqBase::RegMainKey() + "\\Adcampaigns\\UI\\TfmScriptError";
}

class TfmScriptError : public zqdlgs::TdlgSimple1
{
public:
    TfmScriptError(const QString &caption, const QString &message, const QString &url, int line)
        : TdlgSimple1(tr("Browser Script Error"), caption, 0, QDialogButtonBox::Ok)
    {
        setWindowTitle(tr("PPC Campaigns Manager"));
        const auto value = [](const QString &shown) { // the page's own words, of any length
            auto field = new QLineEdit(shown.isEmpty() ? tr("n/a") : shown);
            field->setReadOnly(true);
            field->setCursorPosition(0);
            return field;
        };
        // Splits "Uncaught (in promise) TypeError: x is null" into the code TypeError and the
        // error "x is null". Without such a prefix the code is empty and shown as n/a. The s flag
        // lets the text run over several lines.
        static const QRegularExpression parts(R"((?s)^(?:Uncaught (?:\(in promise\) )?)?(?:(\w+): )?(.*))");
        const QRegularExpressionMatch error = parts.match(message);
        auto always = named("cbDontShow", new QCheckBox(tr("&Always display this message when a page contains errors")));
        always->setChecked(true);
        setContent(column({named("lbErrorCaption", notice(Notice::Warning, tr("Problems with this Web page might prevent it from being displayed properly or "
                                                                              "functioning properly"))),
                           form({{tr("Line:"), value(line > 0 ? QString::number(line) : QString())}, {tr("Error:"), named("edError", value(error.captured(2)))},
                                 {tr("Code:"), value(error.captured(1))}, {tr("URL:"), value(url)}}),
                           always, stretch}, 12));
        // Plain text shows any markup in the caption as it is written.
        lblInfo()->setTextFormat(Qt::PlainText);
        button(QDialogButtonBox::Ok)->setFocus();
        ignoreTyping(this);
        // The box asks the opposite of what is stored: unticked gives DontShow 1. It is stored
        // however the dialog is closed.
        connect(this, &QDialog::finished, this, [always] { platform::remember(scriptErrorKey(), "DontShow", int(!always->isChecked())); });
    }
};

} // namespace

void EditAccountData(const TSearchEngine &engine, const TAccountData *existing, const std::function<void(const TAccountData &)> &store)
{
    TfmAddAccount(engine, existing, store).exec();
}

// No value means that the dialog was cancelled; an empty list means that it was accepted with
// nothing ticked.
std::optional<QList<int>> ShowEngineChoice(const std::list<TSearchEngine> &engines)
{
    TfmSEManager dialog(engines);
    if (dialog.exec() != QDialog::Accepted)
        return {};
    QList<int> ids;
    for (const QString &id : dialog.Frame->GetChecked())
        ids += id.toInt();
    return ids;
}

// Gives null if the user has turned the message off. Otherwise the dialog deletes itself on
// closing, so the caller must not delete it or keep a plain pointer beyond that.
QDialog *ShowScriptErrorPrompt(QWidget *window, const QString &caption, const QString &message, const QString &url, int line)
{
    if (Registry::value(scriptErrorKey(), "DontShow", 0) == 1)
        return nullptr;
    auto dialog = new TfmScriptError(caption, message, url, line);
    // The flags are passed along because setParent without them would turn the dialog into a plain
    // child inside the window.
    dialog->setParent(window, dialog->windowFlags());
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->open();
    return dialog;
}

} // namespace Adcampaigns
