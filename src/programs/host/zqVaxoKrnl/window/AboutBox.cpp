/*
 * Shows the program's version, revision, contact addresses and licences in a frameless window
 * painted over a picture. The constructor gathers the rows first and then stacks the groups,
 * leaving out what has no content.
 */
#include "zqVaxoKrnl/window/AboutBox.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uCompileTime.h"
#include "zqVaxoKrnl/updates/Revisions.h"
#include <QCoreApplication>
#include <QFileInfo>
#include <QPainter>

using namespace zqStSkinCtrls;

namespace zqVaxoKrnl {

// An address with an @ becomes a mail link, any other is used as it is. The visible text is the
// bare address in both cases.
static QLabel *link(const QString &address)
{
    auto *made = new QLabel(QStringLiteral("<a href=\"%1%2\">%2</a>").arg(address.contains(u'@') ? "mailto:" : "", address));
    made->setOpenExternalLinks(true);
    return made;
}

TAboutBox::TAboutBox(QWidget *parent) : TBorderless(parent)
{
    setWindowTitle(tr("About Sorvane"));
    setFixedSize(441, 525);

    const QStringList version = zqUtils::FileVersionString().split(u'.');
    auto *number = new QLabel(
        QStringLiteral("%1.%2 (Build %3.%4)").arg(version.value(0), version.value(1), version.value(2), version.value(3)));
    // This is the time at which the program's file was last modified.
    const QDateTime built = QFileInfo(QCoreApplication::applicationFilePath()).lastModified();
    number->setToolTip(tr("Built %1").arg(built.toString("yyyy/MM/dd, hh:mm:ss")));
    QList<FormLine> product{{tr("Version:"), number}}, contact;
    if (const QString revision = ReadRevisions().name; !revision.isEmpty())
        product += {tr("Revision:"), new QLabel(revision)};
    if (const QString address = zqBase::ServiceAddress(); !address.isEmpty())
        contact += {tr("Web:"), link(address)};
    if (const QString address = zqBase::SupportAddress(); !address.isEmpty())
        contact += {tr("Support:"), link(address)};
    auto *names = new QPlainTextEdit(QString::fromUtf8(platform::readFile(platform::programFile("BIN/licences.txt"))).trimmed());
    names->setReadOnly(true);
    auto *licences = group(tr("Libraries, Icons and Fonts"), names);
    // The text field has no label of its own, so a screen reader gets the group's title.
    names->setAccessibleName(licences->title());
    auto *ok = button(tr("&OK"), [this] { accept(); });

    QList<LayoutItem> sheets{group(tr("Product Information"), form(product))};
    if (!contact.isEmpty())
        sheets += group(tr("Contact Information"), form(contact));
    // The licences alone grow, so they take the height that the other groups leave in the fixed
    // window.
    auto *all = column(sheets << grow(licences) << row({stretch, ok}), 12);
    all->setContentsMargins(16, 120, 16, 16); // below the name in the picture
    setLayout(all);
    ok->setDefault(true);
    ok->setFocus();
}

void TAboutBox::paintEvent(QPaintEvent *event)
{
    QPainter painter(this);
    zqStSkins::icon("main/large/bkg about").paint(&painter, rect());
    // Ended before the base class paints, as a widget takes only one active painter at a time. The
    // picture goes first and so lies beneath.
    painter.end();
    TBorderless::paintEvent(event);
}

} // namespace zqVaxoKrnl
