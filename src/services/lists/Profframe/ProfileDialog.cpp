/*
 * Shows a profile's picture and lets the user edit its name and picture. The picture lives in the
 * profile's data under "image", either as a number that selects an icon from one of two numbered
 * sets or as a string that goes to the icon lookup as it is; -1 stands for none. The dialog works
 * on its own copies, and EditProfileDialog writes both back only after it was accepted, so
 * cancelling leaves the profile untouched.
 */
#include "Profframe/ProfileDialog.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/Dialogs.h"

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;

namespace Profframe {

namespace {

// Numbers of the first picture of each set, in which there are 16.
constexpr int colors = 65537, pictures = colors + 65536;

// The number is turned into a set and a two-digit position: 65540 gives keyword-color/03, 131075
// gives keyword-user-image/02. Whatever lies below the first set gives an empty icon, which covers
// -1 and the 0 that a missing value reads as.
QIcon picture(const QVariant &image)
{
    if (image.typeId() == QMetaType::QString)
        return zqStSkins::icon(image.toString());
    const int number = image.toInt();
    if (number < colors)
        return {};
    const auto &[set, first] = number < pictures ? std::pair(u"keyword-color"_s, colors) : std::pair(u"keyword-user-image"_s, pictures);
    return zqStSkins::icon(u"main/profiles/%1/%2"_s.arg(set).arg(number - first, 2, 10, QChar(u'0')));
}

class TfmProfile : public zqdlgs::TdlgSimple3
{
public:
    // Members are initialised in the order of their declaration: m_edit needs m_name, and m_mark
    // needs m_edit.
    TfmProfile(const IProfileItem &profile, const TProfileDialogData &data)
        : TdlgSimple3(data.header, data.info, data.helpContext), m_data(data), m_name(profile.Name),
          m_edit(named("edName", editor(m_name))), m_mark(m_edit->addAction(QIcon(), QLineEdit::LeadingPosition))
    {
        setWindowTitle(data.caption);
        m_edit->setMaxLength(data.longestName);
        QList<LayoutItem> items{field(tr("Name:"), m_edit)};
        if (data.images) {
            auto clear = named("btnClearImage", toolButton(u"main/edit/delete"_s, tr("Clear image"), [this] { setImage(-1); }));
            items += field(tr("Pick color to mark items:"), column({
                row({marks(u"btnColor"_s, colors), stretch}),
                row({marks(u"btnUserImage"_s, pictures), clear, stretch}),
            }, 2));
        }
        setContent(column(items, 12));
        // Done even when images cannot be chosen, because EditProfileDialog writes image() back in
        // either case.
        setImage(profile.Data.value(u"image"_s, -1));
        m_edit->selectAll();
        m_edit->setFocus();
    }

    QString name() const { return m_name.trimmed(); }
    QVariant image() const { return m_image; }

    // The name is judged trimmed, just as it will be stored. As long as whyNot gives a reason, the
    // base accept is not reached and the dialog stays open.
    void accept() override
    {
        if (const QString why = m_data.whyNot(name()); !why.isEmpty())
            return tellWrong(m_edit, why);
        TdlgSimple3::accept();
    }

private:
    QLayout *marks(const QString &name, int first)
    {
        QList<LayoutItem> buttons;
        for (int i = 0; i < 16; ++i) {
            auto button = new QToolButton;
            button->setObjectName(u"%1%2"_s.arg(name).arg(i, 2, 10, QChar(u'0')));
            button->setIcon(picture(first + i));
            button->setAutoRaise(true);
            // The number is captured by value, since i is gone by the time of the click.
            connect(button, &QToolButton::clicked, this, [this, image = first + i] { setImage(image); });
            buttons << button;
        }
        auto line = row(buttons);
        line->setSpacing(1);
        return line;
    }
    void setImage(const QVariant &image)
    {
        m_image = image;
        m_mark->setIcon(picture(image));
        m_mark->setVisible(!m_mark->icon().isNull());
        m_edit->update(); // the mark moves the text, which Qt forgets
    }

    const TProfileDialogData m_data;
    QString m_name;
    QVariant m_image;
    QLineEdit *m_edit;
    QAction *m_mark;
};

} // namespace

QIcon ProfileImage(const IProfileItem &profile)
{
    return picture(profile.Data.value(u"image"_s));
}

bool HasImage(const IProfileItem &profile)
{
    const QVariant image = profile.Data.value(u"image"_s, -1);
    return image.typeId() == QMetaType::QString ? !image.toString().isEmpty() : image.toInt() != -1;
}

bool EditProfileDialog(IProfileItem &profile, const TProfileDialogData &data)
{
    TfmProfile dialog(profile, data);
    if (!dialog.exec())
        return false;
    profile.Name = dialog.name();
    profile.Data[u"image"_s] = dialog.image();
    return true;
}

} // namespace Profframe
