/*
 * Builds the menus that switch, fill and empty baskets, and asks the questions that come before a
 * change. Commands that alter the data go through `change`, which runs them, tells a failure,
 * calls OnChanged and then reports keywords that were too long. Entries that depend on the data
 * are made when a menu is about to open, so they match the basket of that moment. The handlers
 * must be set before a command runs, and this object must outlive its menus, whose actions point
 * back to it.
 */
#include "Termhunter/BasketMenus.h"
#include "Termcore/Lists.h"
#include "Termhunter/Dialogs.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "zqBase/OnlineService.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QClipboard>
#include <QFileDialog>
#include <QInputDialog>
#include <QMenu>

namespace Termhunter {

using namespace Termcore;
using zqDialogUtils::Splash;
using zqStSkinCtrls::named;
using zqStSkins::icon;

QString MenuText(QString text)
{
    // Qt takes a single "&" in a menu text as the mark of a shortcut letter; doubled, it is shown:
    // "R&D" becomes "R&&D".
    return text.replace(u'&', "&&");
}

std::function<void()> TBasketMenus::change(std::function<void()> command)
{
    // RunOrTell catches Abort and Exception, so OnChanged is called after a failed or cancelled
    // command too, and whatever was changed before the failure still reaches the window.
    return [this, command = std::move(command)] {
        RunOrTell(&m_window, command);
        OnChanged();
        TellTooLong(&m_window, m_dat);
    };
}

void TBasketMenus::addBaskets(QMenu &menu, const QList<TBasket> &baskets, std::function<void(int)> choose)
{
    menu.clear();
    for (const TBasket &basket : baskets) {
        // The current basket is no target for its own phrases. Each action keeps a copy of
        // `choose` and of the Id, because the list may be gone by the time of the click.
        if (basket.Id != m_dat.Basket().Id)
            menu.addAction(MenuText(basket.Name), change([choose, id = basket.Id] { choose(id); }));
    }
}

// Gives a trimmed name that isn't taken, or none when the dialog is cancelled or the question
// about a taken name is answered with No.
std::optional<QString> TBasketMenus::askName(const QString &title, bool renames)
{
    QInputDialog dialog(&m_window);
    dialog.setWindowTitle(title);
    dialog.setLabelText(tr("Basket name: "));
    dialog.setTextValue(renames ? m_dat.Basket().Name : QString());
    // setTextValue has switched the dialog to text input, so its line edit exists by now.
    dialog.findChild<QLineEdit *>()->setMaxLength(LongestBasketName);
    dialog.resize(360, dialog.height());
    while (dialog.exec()) {
        const QString name = dialog.textValue().trimmed();
        // A name of nothing but spaces opens the dialog again without a message.
        if (name.isEmpty())
            continue;
        if (!m_dat.IsNameTaken(name, renames ? m_dat.Basket().Id : 0))
            return name;
        if (!ShowMessage(&m_window, QMessageBox::Question, tr("Basket \"%1\" already exists!\nDo you want to enter another name?").arg(name)))
            break;
    }
    return {};
}

QMenu *TBasketMenus::NewProfileMenu()
{
    // Made without a parent, so whoever receives the menu has to take it over.
    const auto menu = named("ProfileMenu", new QMenu);
    QObject::connect(menu, &QMenu::aboutToShow, menu, [this, menu] {
        // Removes the entries of the last showing; without this the baskets would pile up.
        menu->clear();
        const QList<TBasket> baskets = m_dat.Baskets();
        for (const TBasket &basket : baskets) {
            QAction *entry = menu->addAction(MenuText(basket.Name), change([this, id = basket.Id] { m_dat.SwitchBasket(id); }));
            entry->setCheckable(true);
            entry->setChecked(basket.Id == m_dat.Basket().Id);
        }
        menu->addSeparator();
        // When askName gives none, nothing is created, yet `change` still calls OnChanged.
        named("acNewProfile", menu->addAction(icon("main/add"), tr("New basket"), change([this] {
            if (const auto name = askName(tr("Create new basket"), false))
                m_dat.CreateBasket(*name, false);
        })));
        named("acRenameProfile", menu->addAction(icon("main/rename"), tr("Rename basket"), change([this] {
            if (const auto name = askName(tr("Rename basket to ..."), true))
                m_dat.RenameBasket(*name);
        })));
        named("acSaveProfileAs", menu->addAction(icon("main/edit/save"), tr("Save basket as ..."), change([this] {
            if (const auto name = askName(tr("Save as..."), false)) {
                const Splash splash(tr("Copying phrases. Please wait ..... "), &m_window);
                m_dat.CreateBasket(*name, true);
            }
        })))->setEnabled(!m_dat.Keywords().isEmpty());
        // Needs at least two baskets, so the last one can't be deleted here.
        named("acDeleteProfile", menu->addAction(icon("main/edit/delete"), tr("Delete basket"), change([this] {
            const QString question = tr("Do you want to delete this Basket \"%1\"?").arg(m_dat.Basket().Name);
            if (zqdlgs::MayLose(&m_window, m_window.windowTitle(), question))
                m_dat.DeleteBasket();
        })))->setEnabled(baskets.size() > 1);
    });
    return menu;
}

// Called inside `change`, so an exception from AddPhrases ends up as a message there.
void TBasketMenus::addParsed(const QStringList &phrases, const QString &source)
{
    if (phrases.isEmpty())
        ShowMessage(&m_window, QMessageBox::Warning, tr("No keywords / key phrases found in the %1!").arg(source));
    else
        m_dat.AddPhrases(phrases);
}

void TBasketMenus::AddManually()
{
    TTypedKeywords typed;
    std::optional<int> added; // none: a full disk, say, and what was typed is shown again
    // An exception in AddPhrases leaves `added` empty, and the dialog opens again. A count ends
    // the loop, even 0, and so does cancelling. With 3 added and Refresh ticked, OnRefreshWanted
    // follows; with 0 added it doesn't.
    while (!added && AskKeywords(&m_window, typed, zqBase::HasOnlineService()))
        change([&] { added = m_dat.AddPhrases(typed.Lines); })();
    if (added.value_or(0) && typed.Refresh)
        OnRefreshWanted();
}

QMenu *TBasketMenus::NewImportFromMenu()
{
    const auto menu = named("ImportFromMenu", new QMenu);
    // The handler is looked up at the click, so it may be set after the menu is made.
    named("acAddMetaKeywords", menu->addAction(icon("main/mimetypes/site"), tr("Get META keywords from site"), [this] { OnOwnKeywordsWanted(); }));
    named("acAddKeywordsFromFile", menu->addAction(icon("main/import_from_file"), tr("Load from file"), change([this] {
        const QString file = QFileDialog::getOpenFileName(&m_window, tr("Load from file"), platform::dialogStart(), tr("Text files (*.txt *.csv);;All files (*)"));
        if (!file.isEmpty())
            addParsed(ReadKeywordFile(file), tr("specified file"));
    })));
    named("acAddKeywordsFromClipboard", menu->addAction(icon("main/import_from_clipboard"), tr("Paste from clipboard"),
        change([this] { addParsed(ParseKeywordText(QApplication::clipboard()->text()), tr("clipboard")); })));
    // AddManually goes through `change` itself; wrapped here as well, OnChanged would run once
    // more.
    named("acAddKeywordsManually", menu->addAction(icon("main/edit/edit"), tr("Add keywords manually"), [this] { AddManually(); }));
    QMenu *others = named("ImportFromCurrentMenu", menu->addMenu(tr("Import from another basket")));
    named("acImportFromOtherTools", menu->addAction(icon("main/import"), tr("Import from other tools..."), change([this] { ImportFromOtherTools(m_dat); })));
    // Filled when the parent menu opens, not the submenu: a disabled entry can't be opened, so its
    // state has to be right beforehand.
    QObject::connect(menu, &QMenu::aboutToShow, others, [this, others] {
        addBaskets(*others, m_dat.FilledBaskets(m_dat.ProjectId()), [this](int basket) { ImportFromBasket(m_dat, basket); });
        others->setEnabled(!others->isEmpty());
    });
    return menu;
}

QMenu *TBasketMenus::NewTransferMenu(bool move, TView view, std::function<QList<int>()> selected)
{
    const auto menu = named(move ? "MoveToMenu" : "CopyToMenu", new QMenu(move ? tr("Move to ...") : tr("Copy to ..."), &m_window));
    QObject::connect(menu, &QMenu::aboutToShow, menu, [=, this] {
        // Copies `move`, `view` and `selected`, since the call that they were passed to has long
        // returned when a basket is clicked.
        addBaskets(*menu, m_dat.Baskets(), [=, this](int basket) {
            const Splash splash(move ? tr("Moving phrases. Please wait ..... ") : tr("Copying phrases. Please wait ..... "), &m_window);
            move ? m_dat.Move(selected(), basket) : CopyToBasket(m_dat, TViewData(m_dat, view), selected(), basket);
        });
    });
    return menu;
}

void TBasketMenus::Delete(const QList<int> &keywords)
{
    const QString question = keywords.size() == 1 ? tr("Do you want to delete the selected keyword from Basket?")
                                                  : tr("Do you want to delete the selected keywords from Basket?");
    const QSet<int> chosen(keywords.begin(), keywords.end());
    QStringList phrases;
    // Going through the basket, not through `keywords`, lists the phrases in the basket's order;
    // an Id that it doesn't hold adds none.
    for (const TKeyword &keyword : m_dat.Keywords()) {
        if (chosen.contains(keyword.Id))
            phrases += keyword.Phrase;
    }
    // An empty selection ends here without a question.
    if (keywords.isEmpty() || !zqdlgs::MayLose(&m_window, m_window.windowTitle(), question, phrases))
        return;
    // `change` only makes a function; the trailing call runs it at once, while the captured
    // references still hold.
    change([&] {
        const Splash splash(tr("Deleting phrases. Please wait ..... "), &m_window);
        m_dat.Delete(keywords);
    })();
}

} // namespace Termhunter
