#include "zqVaxoKrnl/window/AboutBox.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uCompileTime.h"
#include "zqVaxoKrnl/updates/Revisions.h"
#include <QCoreApplication>
#include <QFileInfo>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPainter>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>

namespace zqVaxoKrnl {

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
    const QDateTime built = QFileInfo(QCoreApplication::applicationFilePath()).lastModified();
    number->setToolTip(tr("Built %1").arg(built.toString("yyyy/MM/dd, hh:mm:ss")));
    auto *product = new QGroupBox(tr("Product Information"));
    auto *productRows = new QFormLayout(product);
    productRows->addRow(tr("Version:"), number);
    if (const QString revision = ReadRevisions().name; !revision.isEmpty())
        productRows->addRow(tr("Revision:"), new QLabel(revision));

    auto *contact = new QGroupBox(tr("Contact Information"));
    auto *contactRows = new QFormLayout(contact);
    if (const QString address = zqBase::ServiceAddress(); !address.isEmpty())
        contactRows->addRow(tr("Web:"), link(address));
    if (const QString address = zqBase::SupportAddress(); !address.isEmpty())
        contactRows->addRow(tr("Support:"), link(address));

    auto *licences = new QGroupBox(tr("Libraries, Icons and Fonts"));
    auto *names = new QPlainTextEdit(QString::fromUtf8(platform::readFile(platform::programFile("BIN/licences.txt"))).trimmed());
    names->setReadOnly(true);
    names->setAccessibleName(licences->title());
    (new QVBoxLayout(licences))->addWidget(names);

    auto *ok = new QPushButton(tr("&OK"));
    ok->setDefault(true);
    connect(ok, &QPushButton::clicked, this, &QDialog::accept);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(16, 120, 16, 16); // below the name in the picture
    column->setSpacing(12);
    column->addWidget(product);
    if (contactRows->rowCount())
        column->addWidget(contact);
    else
        delete contact;
    column->addWidget(licences, 1);
    column->addWidget(ok, 0, Qt::AlignRight);
    ok->setFocus();
}

void TAboutBox::paintEvent(QPaintEvent *event)
{
    QPainter painter(this);
    zqStSkins::icon("main/large/bkg about").paint(&painter, rect());
    painter.end();
    TBorderless::paintEvent(event);
}

} // namespace zqVaxoKrnl
