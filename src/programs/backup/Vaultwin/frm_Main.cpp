#include "Vaultwin/Vaultwin.h"
#include "Vaultwin/Windows.h"
#include "platform/system/Application.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqdlgs/Dialogs.h"
#include <QApplication>
#include <QKeyEvent>
#include <QPushButton>
#include <QUrl>

using namespace Vaultcommon;
using namespace zqStSkinCtrls;

namespace Vaultwin {
namespace {

// The title and the text beside a button act like it.
class Clicks : public QObject
{
public:
    explicit Clicks(QPushButton *button) : QObject(button), m_button(button) {}
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() != QEvent::MouseButtonPress || static_cast<QMouseEvent *>(event)->button() != Qt::LeftButton)
            return false;
        m_button->click();
        return true;
    }

private:
    QPushButton *m_button;
};

class TfrmMain : public zqdlgs::TdlgSimple1
{
public:
    explicit TfrmMain(const Config &config)
        : TdlgSimple1(Title(), tr("Optimize, backup or restore your data files"), MainHelp, QDialogButtonBox::Close)
    {
        setObjectName("frmMain");
        const auto check = [config] {
            const QString question = tr("Sorvane now will check and optimize your current data files.\r\n"
                                        "This process may take a few minutes. Do you want to continue?    ");
            if (Ask(QMessageBox::Question, tr("Confirmation"), question, QMessageBox::Yes | QMessageBox::No) == QMessageBox::Yes)
                RunOperation(Optimize | Update, config);
        };
        const auto backup = [config] {
            if (ShowMakeBackupDialog(config))
                RunOperation(Backup | Optimize, config);
        };
        setContent(column({
            offer(tr("Check and optimize Sorvane data files"), "Check", check,
                tr("Make all your Sorvane data more efficient, fast-working and optimized.\r\nChecking and optimization of data files is "
                   "essential just to make sure all information you keep is absolutely all right and is free from problems and errors.")),
            offer(tr("Create a backup of Sorvane data files"), "Backup", backup,
                tr("Create a file containing backup of all your personal Sorvane data, including all projects, profile settings, reports "
                   "and other vital information.\r\nMaking backup is essential if you work with many sites, and/or you have a lot of "
                   "important data to keep, or you are re-installing the program.\r\nWe suggest that you regularly backup your data, "
                   "either manually or by configuring Sorvane to do it for you.")),
            offer(tr("Restore Sorvane data files from backup"), "Restore", [config] { ShowRestoreWindow(config); },
                tr("Restore your personal data files from a backup file you have previously created with Sorvane Vaultry.\r\nYou may "
                   "need to store all your data in a backup file if you are re-installing Sorvane for some reason, or installing it on "
                   "another computer to continue your work there seamlessly.")),
        }, 12));
        setMinimumWidth(800);
        resize(800, heightForWidth(800));
        findChild<QPushButton *>("btnCheck")->setFocus();
        qApp->installEventFilter(this);
    }

    // F1 and the Help buttons of all windows that open from here.
    bool eventFilter(QObject *object, QEvent *event) override
    {
        if (event->type() != QEvent::KeyPress || !object->isWidgetType() || !static_cast<QKeyEvent *>(event)->matches(QKeySequence::HelpContents))
            return TdlgSimple1::eventFilter(object, event);
        const int context = static_cast<QWidget *>(object)->window()->property("helpContext").toInt();
        QUrl topic = QUrl::fromLocalFile(platform::programFile("Help/Vaultry.chm/windows.htm"));
        topic.setFragment(QString::number(context ? context : int(MainHelp)));
        zqFileUtils::OpenAssocBrowserNewWindow(topic.toString(QUrl::FullyEncoded));
        return true;
    }

private:
    static QGroupBox *offer(const QString &title, const QString &name, zqStSkinCtrls::Action action, const QString &description)
    {
        const auto start = zqStSkinCtrls::button({}, std::move(action), "vaultry/" + name.toLower());
        start->setObjectName("btn" + name);
        start->setAccessibleName(title);
        start->setToolTip(title);
        start->setIconSize({48, 48});
        start->setFixedSize(85, 85);
        const auto label = text(QString(description).remove(u'\r'));
        label->setObjectName("lbl" + name);
        const auto line = row({column({start, stretch}, 0), grow(label)});
        line->setSpacing(16);
        const auto whole = group(title, line);
        whole->setCursor(Qt::PointingHandCursor);
        label->setTextInteractionFlags(Qt::NoTextInteraction);
        whole->installEventFilter(new Clicks(start));
        return whole;
    }
};

} // namespace

void ShowMainWindow(const Config &config)
{
    LastExitCode = Cancelled; // who only looks is reminded again at the next start
    TfrmMain(config).exec();
}

} // namespace Vaultwin
