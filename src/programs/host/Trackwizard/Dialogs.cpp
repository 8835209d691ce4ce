/*
 * Shows the wizard's windows: an editor for URL masks, one for the external script's folder, a
 * read-only view of a script, and the page preview. The two editors are modal, and live just as
 * long as the function that opens them, which returns the result, or nothing after a cancel. The
 * mask editor works on its own copy of the list; the grid draws from it by row number, so each
 * change of the list's length or order is followed by a refill. Nothing here is stored or sent to
 * the service.
 */
#include "Trackwizard/Dialogs.h"
#include "Trackwizard/Grid.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqUtils/uTools.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QClipboard>
#include <QFontDatabase>
#include <QMessageBox>
#include <QRegularExpression>

namespace Trackwizard {

using namespace zqStSkinCtrls;

namespace {

// The first mask is the site's own, and stays as it is.
class TfrmURLMasksEditor : public zqdlgs::TdlgSimple3
{
public:
    // The list is never empty: without stored masks it starts with the defaults, and row 0 can be
    // neither edited, moved nor deleted. addMask relies on this. The host for typed paths comes
    // from the site's address, not from the first stored mask.
    TfrmURLMasksEditor(const QList<TUrlMask> &stored, const QString &siteUrl, bool unsent)
        : TdlgSimple3(tr("URL Masks and Rules"), tr("Specify URL masks and set include / exclude rules."), 20014),
          masks(stored.isEmpty() ? DefaultMasks(siteUrl) : stored), m_host(DefaultMasks(siteUrl).first().mask.section(u'/', 0, 0))
    {
        setWindowTitle(tr("Pomvia Settings"));
        m_grid->setSelectionMode(QAbstractItemView::SingleSelection);
        m_grid->setColumns({
            {.caption = tr("URL Mask"), .stretch = true, .editable = true, .fill = [this](const TNode &row, TCell &cell) { fillMask(row.data, cell); }, .sortable = false},
            {.caption = tr("Rule"), .width = 130, .editable = true, .choices = {tr("include"), tr("exclude")},
             .fill = [this](const TNode &row, TCell &cell) { fillRule(row.data, cell); }, .sortable = false},
        });
        m_grid->mayEdit = [](int row, int) { return row > 0; };
        m_grid->prepare = [](QLineEdit &editor) { editor.setMaxLength(500); };
        connect(m_grid, &TGrid::OnNodeEdited, this, [this](const TNode *node, int column, const QVariant &value) { edited(masks[node->data], column, value.toString()); });

        QAction *add = m_grid->AddCommand("acAdd", tr("Add URL Mask"), [this] { addMask(); });
        QAction *remove = m_grid->AddCommand("acDel", tr("Delete"), [this] { removeMask(); }, [this] { return m_grid->CurrentRow() > 0; });
        // Row 1 cannot move up, since that would push the site's own mask out of first place.
        QAction *up = m_grid->AddCommand("acMoveUp", tr("Move up"), [this] { move(-1); }, [this] { return m_grid->CurrentRow() > 1; });
        QAction *down = m_grid->AddCommand("acMoveDown", tr("Move down"), [this] { move(1); },
                                           [this] { return m_grid->CurrentRow() > 0 && m_grid->CurrentRow() < masks.size() - 1; });
        // The address is captured by value, because the command runs long after the constructor's
        // argument may be gone.
        QAction *reset = m_grid->AddCommand("acDefault", tr("Set Default"), [this, siteUrl] { masks = DefaultMasks(siteUrl), changed(0); });
        remove->setShortcut(Qt::Key_Delete);
        // With this context Delete works while the grid itself has the focus; in a cell's editor
        // the key still deletes characters.
        remove->setShortcutContext(Qt::WidgetShortcut);
        m_grid->addAction(remove);
        m_grid->Refill(int(masks.size()));
        setContent(column({
            text(tr("An asterisk stands for any characters: <b>*.example.com/*</b> is every page of every subdomain.")),
            grow(group(tr("URL Rules"), {grow(m_grid), row({commandButton(add, tr("Add URL mask")), commandButton(remove), commandButton(up), commandButton(down),
                                                            stretch, commandButton(reset, tr("Reset to default"))})})),
            text(tr("<b>Include</b> makes the addresses that match count as pages of your website; <b>exclude</b> leaves them out.")),
        }));
        // Whether OK is enabled doubles as the mark for unsaved changes: edited and changed switch
        // it on, and reject reads it to decide whether to ask.
        button(QDialogButtonBox::Ok)->setEnabled(unsent);
        resize(680, 480);
    }

    // The grid posts first, as its edits reach the list through OnNodeEdited and the check has to
    // see them. Incomplete masks stay in the returned list even after the user agrees; it is
    // MaskParams that leaves them out.
    void accept() override
    {
        m_grid->Post();
        if (std::ranges::all_of(masks, &TUrlMask::IsComplete)
            || QMessageBox::warning(this, tr("Warning"), tr("You left blank some of the necessary fields. URL Rules which contain empty fields will be "
                                                            "deleted.\r\nDo you want to proceed?"), QMessageBox::Ok | QMessageBox::Cancel) == QMessageBox::Ok)
            QDialog::accept();
    }

    void reject() override
    {
        // Posting comes before the look at the button, because an edit that is still open may
        // enable it.
        m_grid->Post();
        if (!button(QDialogButtonBox::Ok)->isEnabled()
            || zqdlgs::MayLose(this, tr("Confirmation"), tr("Do you want to cancel %1?").arg(tr("your changes"))))
            QDialog::reject();
    }

    QList<TUrlMask> masks;

private:
    void fillMask(qintptr row, TCell &cell) const
    {
        // A row without an entry gives an empty mask here instead of failing.
        const TUrlMask each = masks.value(row);
        // A mask is asked for in red once the row has a rule. A row just added has neither, and
        // stays blank.
        const bool lacking = each.mask.isEmpty() && each.rule != TUrlMask::None;
        cell = {.text = lacking ? tr("Enter a URL Mask") : each.mask, .value = each.mask, .style = lacking ? "red" : row ? "" : "gray_text"};
    }

    void fillRule(qintptr row, TCell &cell) const
    {
        const TUrlMask each = masks.value(row);
        cell.text = each.rule == TUrlMask::Include ? tr("include") : each.rule == TUrlMask::Exclude ? tr("exclude") : each.mask.isEmpty() ? QString() : tr("Select a rule");
        cell.style = !row ? "gray_text" : each.rule == TUrlMask::Include ? "sorvane_blue" : "red";
    }

    // Masks have no scheme and begin with a host; "https://example.com/shop/*" and "/shop/*" are what people copy and type.
    QString fromSite(const QString &typed) const
    {
        static const QRegularExpression hostAlone("^([^/*]+)/?$"); // stands for all its pages
        return QString(typed.startsWith(u'/') ? m_host + typed : zqUtils::StripScheme(typed)).replace(hostAlone, "\\1/*");
    }

    void edited(TUrlMask &each, int column, const QString &text)
    {
        // The choice arrives as translated text, so it has to be compared with the same
        // translation that the column offers.
        const auto rule = text == tr("exclude") ? TUrlMask::Exclude : TUrlMask::Include;
        // Leaving a cell without a real change must not enable OK. A difference in case alone is
        // no change either, as MaskParams sends masks in lower case.
        if (column ? rule == each.rule : text.trimmed().compare(each.mask, Qt::CaseInsensitive) == 0)
            return;
        each = column ? TUrlMask{each.mask, rule} : TUrlMask{fromSite(text.trimmed()), each.rule};
        button(QDialogButtonBox::Ok)->setEnabled(true);
    }

    void changed(int current)
    {
        m_grid->Refill(int(masks.size()), current);
        button(QDialogButtonBox::Ok)->setEnabled(true);
    }

    void addMask()
    {
        // An empty row left at the end is used again, so repeated clicks do not pile up blank
        // rows. OK is not enabled here: a blank row is no change until something is entered.
        if (!masks.last().mask.isEmpty() || masks.last().rule != TUrlMask::None)
            masks += TUrlMask();
        m_grid->Refill(int(masks.size()), int(masks.size()));
        m_grid->EditCurrent(0);
    }

    void removeMask()
    {
        if (QMessageBox::question(this, tr("Confirmation"), tr("Do you really want to delete this URL mask(s)?"), QMessageBox::Ok | QMessageBox::Cancel,
                                  QMessageBox::Cancel) != QMessageBox::Ok)
            return;
        const int row = m_grid->CurrentRow();
        masks.removeAt(row);
        // The same row number now belongs to the mask that followed the deleted one.
        changed(row);
    }

    // Checks no bounds itself, but relies on the conditions of the two commands. With three masks,
    // moving row 1 down swaps rows 1 and 2, and the selection follows the mask to row 2.
    void move(int by)
    {
        const int row = m_grid->CurrentRow();
        masks.swapItemsAt(row, row + by);
        changed(row + by);
    }

    const QString m_host; // of the site
    TGrid *m_grid = named("GridMasks", new TGrid);
};

class TfrmJSLoc : public zqdlgs::TdlgSimple3
{
public:
    TfrmJSLoc(const QString &location, const QString &siteUrl)
        : TdlgSimple3(tr("Path to sorvane.js"), tr("Tell where your website keeps the external script sorvane.js."), 20014), m_siteUrl(siteUrl)
    {
        setWindowTitle(tr("Pomvia Settings"));
        QLabel *address = named("lbURL", text({}, "bold"));
        // The address repeats what the user types, and must not be read as rich text.
        address->setTextFormat(Qt::PlainText);
        address->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // what is pasted by mistake would make the window wider than the screen
        // Connected before the text is set, so that the location passed in shows its address at
        // once.
        connect(m_location, &QLineEdit::textChanged, this, [this, address] { address->setText(GetLocation().url); });
        m_location->setText(location);
        QPushButton *reset = hinted(tr("The default path is /sorvane.js"), zqStSkinCtrls::button(tr("Reset to Default Path"), [this] { m_location->setText("/"); }));
        // Push buttons in a dialog are auto-default unless told otherwise, and this one could then
        // answer the Enter key in place of OK.
        reset->setAutoDefault(false);
        setContent(column({
            text(tr("Enter the folder that holds the script, or the full Web address of that folder.")),
            field(tr("Path to sorvane.js"), row({grow(m_location), reset})),
            row({tr("URL:"), grow(address)}),
            notice(Notice::Warning, tr("After changing the path, repair the tracking code in all tracked pages.")),
            stretch}, 12));
        // Wrapped texts need more height in a narrow window, so the height is worked out for the
        // very width that is set.
        resize(540, layout()->totalHeightForWidth(540));
    }

    // People may enter the script itself instead of its folder: "/js/Sorvane.js" is cut to "/js/",
    // and "sorvane.js" alone to nothing, which ResolveScriptLocation turns into "/".
    TScriptLocation GetLocation() const
    {
        QString location = m_location->text().trimmed();
        if (location.endsWith(ExternalScript, Qt::CaseInsensitive))
            location.chop(ExternalScript.size());
        return ResolveScriptLocation(m_siteUrl, location);
    }

private:
    const QString m_siteUrl;
    QLineEdit *m_location = named("edLocation", new QLineEdit);
};

} // namespace

std::optional<QList<TUrlMask>> EditURLMasks(const QList<TUrlMask> &masks, const QString &siteUrl, bool unsent)
{
    TfrmURLMasksEditor editor(masks, siteUrl, unsent);
    return editor.exec() ? std::optional(editor.masks) : std::nullopt;
}

std::optional<QString> EditScriptLocation(const QString &location, const QString &siteUrl)
{
    TfrmJSLoc dialog(location, siteUrl);
    // The folder is returned rather than the url: a path for a location on the site, a full
    // address if one was typed.
    return dialog.exec() ? std::optional(dialog.GetLocation().folder) : std::nullopt;
}

void ShowScript(const QString &caption, const QString &text, const QString &remark)
{
    // The active modal window becomes the parent, so that the view opens above the dialog it was
    // called from.
    QDialog dialog(QApplication::activeModalWidget());
    dialog.setWindowTitle(caption);
    auto *view = named("Memo", new QPlainTextEdit(text));
    view->setReadOnly(true);
    // This has to follow setReadOnly, which sets the interaction flags itself; selecting with the
    // keyboard would be lost in the other order.
    view->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    view->setLineWrapMode(QPlainTextEdit::NoWrap);
    view->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    // Without a selection the whole text is copied, from the string and not from the view, so its
    // line ends stay as they were passed in.
    const auto copy = [view, text] { view->textCursor().hasSelection() ? view->copy() : QApplication::clipboard()->setText(text); };
    QList<LayoutItem> items{grow(view)};
    if (!remark.isEmpty())
        items.prepend(notice(Notice::Information, remark));
    dialog.setLayout(dialogLayout(nullptr, column(items), {button(tr("Copy to Clipboard"), copy), stretch, zqdlgs::dialogButtons(&dialog, QDialogButtonBox::Cancel, 20008)}));
    dialog.resize(760, 440);
    zqUtils::storePlacement(&dialog, "Core\\UI\\TfrmScriptView");
    dialog.exec();
}

void PreviewPage(const QString &path)
{
    platform::exported<void(const QString &, const QString &, const QString &)>("zqie", "ShowBrowserDialog")(
        tr("Browser Preview"), plain(path), QUrl::fromLocalFile(path).toString(QUrl::FullyEncoded));
}

} // namespace Trackwizard
