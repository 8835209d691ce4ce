/*
 * Registers two key codes for each command and builds the page that edits them. A code is one
 * number with the key in its low byte and the modifiers in bits above it. Selecting a command
 * passes references to its two codes to the two editors, which write each change straight back.
 * KeysOf turns a stored code into a Qt key sequence by the same key table.
 */
#include "zqStUploadCfg/Pages.h"
#include <QListWidget>

using namespace zqStSkinCtrls;

namespace zqStUploadCfg {
namespace {

// The modifiers lie above the key's byte, so adding and or-ing give the same: Ctrl + 'R' is 0x4000
// + 0x52 = 0x4052.
constexpr int Shift = 0x2000, Ctrl = 0x4000, Alt = 0x8000, KeyMask = 0xFF;
enum { vkBack = 0x08, vkPageUp = 0x21, vkPageDown, vkDelete = 0x2E, vkNum5 = 0x65, vkAdd = 0x6B };
// F1 is 0x70 and F12 is 0x7B.
constexpr int vkF(int number) { return 0x6F + number; }

struct TKey
{
    int Code;
    // May carry the keypad modifier, which tells the pad's 5 from the digit 5, as both have the
    // same Qt key.
    QKeyCombination Key;
};

const QList<TKey> &keys()
{
    // Built at the first call and shared from then on. Its order is the order in the editors' key
    // box.
    static const QList<TKey> all = [] {
        QList<TKey> made;
        for (int i = 1; i <= 12; ++i)
            made += {vkF(i), Qt::Key(Qt::Key_F1 + i - 1)};
        // Capital letters and digits have the same number as code and as Qt key.
        for (const char c : std::string_view("ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789"))
            made += {c, Qt::Key(c)};
        const auto pad = [](Qt::Key key) { return QKeyCombination(Qt::KeypadModifier, key); };
        return made + QList<TKey>{
            {0x2D, Qt::Key_Insert}, {vkDelete, Qt::Key_Delete}, {0x24, Qt::Key_Home}, {0x23, Qt::Key_End}, {vkPageUp, Qt::Key_PageUp},
            {vkPageDown, Qt::Key_PageDown}, {0x20, Qt::Key_Space}, {vkBack, Qt::Key_Backspace}, {0x09, Qt::Key_Tab}, {vkNum5, pad(Qt::Key_5)},
            {0x6A, pad(Qt::Key_Asterisk)}, {vkAdd, pad(Qt::Key_Plus)}, {0x6D, pad(Qt::Key_Minus)}, {0x6F, pad(Qt::Key_Slash)},
            {0x90, Qt::Key_NumLock}, {0x91, Qt::Key_ScrollLock}, {0x0D, Qt::Key_Return}, {0x1B, Qt::Key_Escape}, {0x25, Qt::Key_Left},
            {0x27, Qt::Key_Right}, {0x26, Qt::Key_Up}, {0x28, Qt::Key_Down}};
    }();
    return all;
}

// The commands in the order of the page, which doesn't list the last one.
const std::pair<const char *, std::array<int, 2>> Commands[] = {
    {"Up folder", {vkBack, Ctrl + vkPageUp}},
    {"Refresh", {Ctrl + 'R'}},
    {"New folder", {vkF(7)}},
    {"View file", {vkF(3), vkNum5}},
    {"Edit file", {vkF(4)}},
    {"Delete file(s)", {vkF(8), vkDelete}},
    {"Settings", {}},
    {"Copy file(s)", {vkF(5)}},
    {"Select file(s)", {vkAdd}},
    {"Filter", {}},
    {"Select all files", {Ctrl + 'A'}},
    {"Advanced file selection", {Alt + vkF(7)}},
    {"Filter on/off", {}},
    {"File attributes", {}},
    {"Show tree", {Ctrl + 'T'}},
    {"Swap panels", {Ctrl + 'U'}},
    {"Show hidden files", {Ctrl + 'H'}},
    {"Rename file", {Shift + vkF(6)}},
    {"Enter folder", {0, Ctrl + vkPageDown}},
};

// The controls of one shortcut.
class TShortcutEdit : public QWidget
{
public:
    explicit TShortcutEdit(const QString &caption)
    {
        m_key->setAccessibleName(caption);
        // The code 0 stands for no shortcut; it is also what a command gets where the table gives
        // fewer than two codes.
        m_key->addItem(tr("(None)"), 0);
        for (const TKey &key : keys()) {
            // The name is made without the modifier, so keypad keys get "Num " in front to differ
            // from the others.
            const QString name = QKeySequence(key.Key.key()).toString(QKeySequence::NativeText);
            m_key->addItem(key.Key.keyboardModifiers() ? QString("Num " + name) : name, key.Code);
        }
        setLayout(fill(column({group(caption, column({m_boxes[Ctrl], m_boxes[Alt], m_boxes[Shift], m_key}))})));
        for (const QCheckBox *box : std::as_const(m_boxes))
            connect(box, &QCheckBox::toggled, this, [this] { formToShortCut(); });
        connect(m_key, &QComboBox::currentIndexChanged, this, [this] { formToShortCut(); });
    }

    void ShortCutToForm(int &code)
    {
        // Setting the boxes fires formToShortCut. Without a target it writes nothing; otherwise
        // the half-filled form would go into the command shown before.
        m_code = nullptr;
        for (const auto &[bit, box] : m_boxes.asKeyValueRange())
            box->setChecked(code & bit);
        // A key that isn't in the table shows as "(None)", but the stored code stays until the
        // user changes a control.
        m_key->setCurrentIndex(qMax(0, m_key->findData(code & KeyMask)));
        m_code = &code;
    }

private:
    void formToShortCut()
    {
        int code = m_key->currentData().toInt();
        // Modifiers count with a key alone. F7 with Alt gives 0x76 | 0x8000 = 0x8076, while
        // "(None)" stays 0 whatever is ticked.
        for (const auto &[bit, box] : m_boxes.asKeyValueRange())
            code |= code && box->isChecked() ? bit : 0;
        if (m_code)
            *m_code = code;
    }

    QMap<int, QCheckBox *> m_boxes{{Ctrl, new QCheckBox(tr("Ctrl"))}, {Alt, new QCheckBox(tr("Alt"))}, {Shift, new QCheckBox(tr("Shift"))}};
    QComboBox *const m_key = new QComboBox;
    // Points into the configuration's shortcuts, at the code being edited; null before the first
    // command is shown and while the controls are being set.
    int *m_code = nullptr;
};

class TUplShortcutCfg : public TzqBaseConfig
{
public:
    explicit TUplShortcutCfg(TMainUploaderCfg &config) : TzqBaseConfig(config, tr("Hot keys"), config.LayoutPage.get()), m_values(config.Values)
    {
        for (const auto &[command, defaults] : Commands) {
            auto &codes = m_values.Shortcuts[command] = defaults;
            // The spelling of these prefixes is part of the stored names; with another one, saved
            // shortcuts would not be found.
            config.AddVars(QString("Shorcut_") + command, codes[0]);
            config.AddVars(QString("Shorcut_Alt_") + command, codes[1]);
        }
    }

    QLayout *CreateFrame() override
    {
        const auto list = named("lstCommands", new QListWidget);
        list->setAccessibleName(Caption);
        // Stops one short of the end: the last command is registered but not offered.
        for (size_t i = 0; i + 1 < std::size(Commands); ++i)
            list->addItem(tr(Commands[i].first));
        const auto primary = named("edPrimary", new TShortcutEdit(tr("Primary"))), alternative = new TShortcutEdit(tr("Alternative"));
        // Clearing the selection would give row -1, which is treated as the first command.
        QObject::connect(list, &QListWidget::currentRowChanged, primary, [=, this](int row) {
            auto &codes = m_values.Shortcuts[Commands[qMax(0, row)].first];
            primary->ShortCutToForm(codes[0]);
            alternative->ShortCutToForm(codes[1]);
        });
        // Comes after the connection, so that the first command's codes are loaded into the
        // editors.
        list->setCurrentRow(0);
        return row({grow(list), grow(column({primary, alternative, stretch}))});
    }

private:
    TUploaderSettings &m_values;
};

} // namespace

QKeySequence KeysOf(int stored)
{
    // No table entry has the code 0, so an unset shortcut gives an empty sequence, as an unknown
    // key does. 0x4052 finds 'R' by its low byte 0x52 and becomes Ctrl+R.
    const auto key = std::ranges::find(keys(), stored & KeyMask, &TKey::Code);
    if (key == keys().end())
        return {};
    // Starts from the key's own modifiers, or a keypad key would lose its keypad mark.
    Qt::KeyboardModifiers modifiers = key->Key.keyboardModifiers();
    modifiers.setFlag(Qt::ShiftModifier, stored & Shift).setFlag(Qt::ControlModifier, stored & Ctrl).setFlag(Qt::AltModifier, stored & Alt);
    return QKeyCombination(modifiers, key->Key.key());
}

TPage ShortcutSettingsPage(TMainUploaderCfg &config)
{
    return std::make_unique<TUplShortcutCfg>(config);
}

} // namespace zqStUploadCfg
