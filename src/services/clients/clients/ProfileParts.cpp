/*
 * Reads pictures and HTML texts for a profile from disk, refuses what breaks a limit, and offers
 * the widgets in which the user picks them. Both loaders read through readAtMost() and report a
 * refusal as an Exception, which the widgets catch and show. TPictureField writes straight into
 * the caller's TPicture, which has to outlive it. TTextField keeps its own state, to be fetched
 * with Value() once Problem() is empty.
 */
#include "clients/ProfileParts.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqUTF/EncodingHTML.h"
#include "zqdlgs/TypedText.h"
#include <QFileDialog>
#include <QMessageBox>
#include <QPainter>

namespace clients {

using namespace Clientcore;
using namespace zqStSkinCtrls;

// Looks at the size first, so a huge file is never read. The limit itself still passes: with 25
// kilobytes, 25600 bytes are read and 25601 are refused.
static QByteArray readAtMost(const QString &fileName, int kilobytes, const QString &purpose)
{
    const QFileInfo file(fileName);
    if (!file.isFile())
        throw Exception(tr("File %1 does not exist.\r\nCheck if the path is correct.").arg(fileName));
    if (file.size() > kilobytes * 1024) {
        throw Exception(tr("The file size you selected is %1 KB which is too large.\r\nMaximum allowed file size for %2 is %3 KB.")
                            .arg(double(file.size()) / 1024, 0, 'f', 1).arg(purpose).arg(kilobytes));
    }
    return platform::readFile(fileName);
}

TPicture LoadPicture(const QString &fileName, const TPictureLimits &limits)
{
    const TPicture picture{fileName, readAtMost(fileName, limits.kilobytes, limits.purpose)};
    // Bytes that Qt can't decode give a null image of size 0 * 0, which isEmpty() catches.
    const QSize size = QImage::fromData(picture.data).size();
    if (size.isEmpty())
        throw Exception(tr("The file %1 is no picture that can be shown.").arg(fileName));
    // Clamping leaves a size alone only when it lies within both limits. With least 100 * 50 and
    // most 400 * 300, a picture of 500 * 200 becomes 400 * 200, differs, and is refused. A default
    // QSize is invalid, so without `most` neither limit is checked.
    if (limits.most.isValid() && size.expandedTo(limits.least).boundedTo(limits.most) != size) {
        throw Exception(tr("Picture you selected has dimensions %1 * %2 pixels which is beyond the allowed limits. \r\nAllowed picture dimensions are minimum "
                           "%3 * %4 pixels, maximum %5 * %6 pixels.\r\nPlease select a picture that fits into these.").arg(size.width()).arg(size.height())
                            .arg(limits.least.width()).arg(limits.least.height()).arg(limits.most.width()).arg(limits.most.height()));
    }
    return picture;
}

TProfileText LoadProfileText(const QString &fileName, const QString &section)
{
    constexpr int kilobytes = 25;
    const QByteArray bytes = readAtMost(fileName, kilobytes, tr("the %1").arg(section));
    TProfileText loaded{zqUTF::PageToUnicode(bytes), 1, fileName};
    loaded.pictures = PicturesOf(loaded.text, fileName);
    // The pictures share the file's allowance: 20 KB of HTML with two pictures of 3 KB makes 26 KB
    // and is refused, though the file alone has passed.
    qsizetype size = bytes.size();
    for (const QByteArray &picture : std::as_const(loaded.pictures))
        size += picture.size();
    if (size > kilobytes * 1024) {
        throw Exception(tr("The file you selected contains references to images that are together too large in size.\r\nMaximum total allowed file size for "
                           "the %1 (including pictures) is %2 KB.").arg(section).arg(kilobytes));
    }
    return loaded;
}

// Shows a picture in its middle, made smaller where it has to be.
class TPictureField::TPreview : public QWidget
{
public:
    TPreview() { setMinimumSize(200, 140); }
    void FitPicture(const QByteArray &bytes)
    {
        m_picture = QImage::fromData(bytes);
        update();
    }

private:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        if (m_picture.isNull())
            return painter.drawText(rect(), Qt::AlignCenter, tr("No picture has been set."));
        // Bounding by the picture's own size keeps small ones from growing. A widget of 216 * 156
        // has room for 200 * 140: a picture of 400 * 200 shrinks to 200 * 100, one of 50 * 40
        // stays as it is.
        QRect place({}, m_picture.size().scaled(m_picture.size().boundedTo(size() - QSize(16, 16)), Qt::KeepAspectRatio));
        place.moveCenter(rect().center());
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawImage(place, m_picture);
    }

    QImage m_picture;
};

TPictureField::TPictureField(TPicture &picture, const QString &caption, const TPictureLimits &limits)
    : m_picture(picture), m_limits(limits), m_preview(new TPreview)
{
    QPushButton *choose = button(caption, [this] {
        const QString fileName = QFileDialog::getOpenFileName(this, {}, platform::dialogStart(), tr("Image files (*.png *.jpg *.jpeg *.gif *.bmp);;All files (*)"));
        if (!fileName.isEmpty())
            Load(fileName);
    }, "main/folders/browse");
    choose->setAutoDefault(false);
    m_preview->FitPicture(picture.data);
    setLayout(fill(column({row({choose, stretch}), grow(group(tr("Preview"), grow(m_preview)))})));
}

void TPictureField::Load(const QString &fileName)
{
    try {
        // LoadPicture() throws before the assignment, so after a refusal the former picture and
        // its preview stay.
        m_picture = LoadPicture(fileName, m_limits);
        m_preview->FitPicture(m_picture.data);
    } catch (const Exception &error) {
        QMessageBox::critical(this, tr("Error"), error.text());
    }
}

// m_fileName and m_content are made from m_file, so it has to be initialised before them. A typed
// text goes to m_typed and leaves m_file empty in mode 1; a text from a file is shown as stored,
// without reading its path again.
TTextField::TTextField(const TProfileText &stored, const QString &section)
    : m_section(section), m_file(stored.mode ? stored : TProfileText{.mode = 1}), m_fileName(m_file.path),
      m_used(named("chkUse", new QCheckBox(tr("&Use %1").arg(section)))), m_fromFile(named("rbFile", new QRadioButton(tr("From &file")))),
      m_typed(named("edText", new QPlainTextEdit(stored.mode ? QString() : stored.text))), m_content(named("meContent", new QPlainTextEdit(m_file.text))),
      m_problem(named("lbProblem", text({}, "red_alert")))
{
    QLineEdit *file = named("stFilename", zqDialogUtils::dialogEdit(m_fileName, tr("Choose a file"), [this](const QString &now) {
        // Choosing the same file again leaves the edit's text unchanged, so textChanged stays
        // silent and load() has to be called directly.
        const QString chosen = QFileDialog::getOpenFileName(this, {}, now, tr("TXT files (*.html *.htm *.txt *.mht);;All files (*)"));
        if (chosen == now && !now.isEmpty())
            load(now); // it may have changed
        return chosen;
    }));
    file->setAccessibleName(tr("File"));
    connect(file, &QLineEdit::textChanged, this, &TTextField::load);
    zqdlgs::LimitLength(m_typed, 25000);
    m_typed->setTabChangesFocus(true);
    m_typed->setAccessibleName(tr("Text"));
    m_content->setReadOnly(true);
    // The message quotes the file name, which could otherwise be taken for markup.
    m_problem->setTextFormat(Qt::PlainText);
    m_problem->hide();

    auto *kinds = new QStackedWidget;
    kinds->addWidget(m_typed);
    kinds->addWidget(panel(fill(column({file, m_problem, grow(m_content)}))));
    auto *typed = named("rbText", new QRadioButton(tr("&Text (HTML tags are allowed)")));
    // The flag serves as page index: 0 is the typed text, 1 the file. Connected before a button is
    // checked below, so that a stored file text opens on its page.
    connect(m_fromFile, &QRadioButton::toggled, kinds, &QStackedWidget::setCurrentIndex);
    QWidget *all = panel(column({row({typed, space(12), m_fromFile, stretch}), grow(kinds)}));
    all->layout()->setContentsMargins(24, 0, 0, 0);
    (stored.mode ? m_fromFile : typed)->setChecked(true);
    m_used->setChecked(!stored.text.isEmpty());
    setLayout(fill(column({enables(m_used, {all}), grow(all)})));
}

void TTextField::load(const QString &fileName)
{
    // Starts from empty, so a file that fails never leaves the former one's text behind. A blank
    // name is no problem, just no text.
    m_file = {.mode = 1};
    m_problem->clear();
    try {
        if (!fileName.trimmed().isEmpty())
            m_file = LoadProfileText(fileName.trimmed(), m_section);
    } catch (const Exception &error) {
        m_problem->setText(error.text());
    }
    m_problem->setHidden(m_problem->text().isEmpty());
    m_content->setPlainText(m_file.text);
}

// An unticked box gives an empty text whatever the fields hold. So does the file branch after a
// failed load, and only Problem() tells the two apart.
TProfileText TTextField::Value() const
{
    return !m_used->isChecked() ? TProfileText() : m_fromFile->isChecked() ? m_file : TProfileText{m_typed->toPlainText()};
}

QString TTextField::Problem() const
{
    return m_used->isChecked() && m_fromFile->isChecked() ? m_problem->text() : QString();
}

} // namespace clients
