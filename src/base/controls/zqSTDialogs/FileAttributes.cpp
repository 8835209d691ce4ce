/*
 * Asks for the attributes of files on a server or on the local disk, and translates the local ones
 * between bits and letters. Both entry functions make the boxes and hand them to one shared
 * dialog, which shows a FileAttributes and on OK writes the answer into the same struct. Box i
 * stands for character i of the attribute string, so the boxes have to be made in the order of the
 * letters.
 */
#include "platform/objects/Text.h"
#include "zqSTDialogs/FileDialogs.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqdlgs/Dialogs.h"
#include <QLocale>

using namespace zqStSkinCtrls;

namespace zqSTDialogs {

namespace {

// Off, on, undecided: Qt's own would put the third between the two.
class AttributeBox : public QCheckBox
{
public:
    using QCheckBox::QCheckBox;

    bool chosen = false; // by the user

private:
    // Runs on a click, not when display() sets a state, so only clicks mark a box as chosen. A
    // click that leads back to undecided takes the mark away, and display() may set the box again.
    void nextCheckState() override
    {
        const Qt::CheckState now = checkState();
        setCheckState(now == Qt::Unchecked ? Qt::Checked : now == Qt::Checked && isTristate() ? Qt::PartiallyChecked : Qt::Unchecked);
        chosen = checkState() != Qt::PartiallyChecked;
    }
};

struct Box
{
    AttributeBox *box;
    QChar letter;
};

// Several files start with every box undecided: what isn't touched stays as it is in each of them.
class AttributesDialog : public QDialog
{
public:
    AttributesDialog(QWidget *parent, FileAttributes &file, const QList<Box> &boxes, const QList<LayoutItem> &content, const QString &subfolders)
        : QDialog(parent), m_file(file), m_boxes(boxes), m_subfolders(new QCheckBox(subfolders))
    {
        setWindowTitle(tr("Change attributes"));
        m_subfolders->setEnabled(file.folder);
        connect(m_subfolders, &QCheckBox::toggled, this, [this] { display(); });
        auto head = row({column({m_icon}), grow(column({m_name, m_details}, 0))});
        setLayout(dialogLayout(nullptr, column(QList<LayoutItem>{head} + content + QList<LayoutItem>{m_subfolders}),
            {stretch, zqdlgs::dialogButtons(this, QDialogButtonBox::Ok | QDialogButtonBox::Cancel, 8000)}));
        setMinimumWidth(416);
        display();
    }
    void accept() override
    {
        // display() reads the old string up to now, so it is given up only when the dialog ends.
        // Read and write on with execute undecided become "rw?".
        m_file.attributes.clear();
        for (const Box &each : m_boxes)
            m_file.attributes += each.box->checkState() == Qt::PartiallyChecked ? QChar('?') : each.box->isChecked() ? each.letter : QChar('-');
        m_file.subfolders = m_subfolders->isChecked() && m_subfolders->isEnabled();
        QDialog::accept();
    }

private:
    // Runs at the start and whenever the subfolder box is toggled. A folder with its subfolders is
    // a group, so untouched boxes turn undecided; without the tick their old states come back from
    // m_file.
    void display()
    {
        const bool group = m_file.several || m_subfolders->isChecked();
        m_icon->setPixmap(group ? QPixmap() : m_file.icon.pixmap(QSize(32, 32), devicePixelRatio()));
        m_icon->setVisible(!group && !m_file.icon.isNull());
        m_name->setText(group ? tr("Group of files") : plain(m_file.name));
        const QString date = QLocale().toString(m_file.date, QLocale::ShortFormat);
        m_details->setText(group ? QString() : m_file.folder ? date : QString("%1, %2").arg(tr("%1 bytes").arg(QLocale().toString(m_file.size)), date));
        for (int i = 0; i < m_boxes.size(); ++i) {
            m_boxes[i].box->setTristate(group);
            if (m_boxes[i].box->chosen)
                continue;
            // A string shorter than the boxes counts as off. For execute only small letters count:
            // 's' ticks the box, 'S' doesn't.
            const QChar now = m_file.attributes.size() > i ? m_file.attributes[i] : QChar('-');
            const bool on = m_boxes[i].letter == 'x' ? QStringLiteral("xst").contains(now) : now != '-'; // s, t: executable as well
            m_boxes[i].box->setCheckState(group ? Qt::PartiallyChecked : on ? Qt::Checked : Qt::Unchecked);
        }
    }

    FileAttributes &m_file;
    QList<Box> m_boxes;
    QCheckBox *m_subfolders;
    QLabel *m_icon = new QLabel, *m_name = text({}, "bold"), *m_details = text({}, "smalltext");
};

} // namespace

bool TFrm_FTPAttr(QWidget *parent, FileAttributes &file)
{
    QList<Box> boxes;
    QList<LayoutItem> groups;
    // Nine boxes in the order of "rwxr-x---": index 5 is the group's execute.
    for (const QString &who : {tr("Owner"), tr("Group"), tr("Everyone")}) {
        const QList<Box> three{{new AttributeBox(tr("Read")), 'r'}, {new AttributeBox(tr("Write")), 'w'}, {new AttributeBox(tr("Execute")), 'x'}};
        groups += grow(group(who, column({three[0].box, three[1].box, three[2].box})));
        boxes += three;
    }
    return AttributesDialog(parent, file, boxes, {row(groups)}, tr("Process subfolder(s)")).exec() == QDialog::Accepted;
}

bool TFrm_LocalAttr(QWidget *parent, FileAttributes &file)
{
    const QList<Box> boxes{{new AttributeBox(tr("Read only")), 'R'}}; // files have no others here
    QDateTime date = file.date;
    auto edit = named("edDate", editor(date));
    auto now = button(tr("Use current"), [edit] { edit->setDateTime(QDateTime::currentDateTime()); });
    auto attributes = group(tr("Attributes"), row({boxes[0].box, stretch}));
    AttributesDialog dialog(parent, file, boxes, {attributes, group(tr("Modified"), row({grow(edit), now}))}, tr("Apply to subfolder(s)"));
    bool changed = false;
    // Connected after the edit got its first value, which therefore doesn't count as a change.
    QObject::connect(edit, &QDateTimeEdit::dateTimeChanged, &dialog, [&] { changed = true; });
    if (dialog.exec() != QDialog::Accepted)
        return false;
    file.newDate = changed ? std::optional(date) : std::nullopt;
    return true;
}

// In the order of the letters "RAHS", not of the bits' size; both functions below index it by the
// letter's place.
static const quint32 attributeBits[] = {0x1, 0x20, 0x2, 0x4};

// 0x21 gives "RA--"; bits outside the table are dropped.
QString FileAttrToStr(quint32 attributes)
{
    QString text = "RAHS";
    for (int i = 0; i < 4; ++i) {
        if (!(attributes & attributeBits[i]))
            text[i] = '-';
    }
    return text;
}

// Goes by place as well as by letter: "RA--" gives 0x21, but "A" alone gives 0, because the first
// place is R's.
quint32 StrToFileAttr(QStringView text)
{
    quint32 attributes = 0;
    for (int i = 0; i < std::min<int>(4, int(text.size())); ++i) {
        if (text[i] == QStringLiteral("RAHS")[i])
            attributes |= attributeBits[i];
    }
    return attributes;
}

} // namespace zqSTDialogs
