#include "zqVaxoCtrls/uProjectsBox.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoCtrls/uTreeFrame.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QMessageBox>
#include <QShortcut>
#include <QStylePainter>

namespace zqVaxoCtrls {

static constexpr QKeyCombination openKeys = Qt::CTRL | Qt::Key_L;

TProjectsBox::TProjectsBox(Coreforms::TPluginForm &window) : TProjectsBox(window, new TTreeFrame(window.GetPluginHelper())) {}

TProjectsBox::TProjectsBox(Coreforms::TPluginForm &window, TTreeFrame *list)
    : TSTDropDownEdit(list, zqVaxoUtils::ProjectBoxPlacement() ? zqVaxoUtils::ProjectBoxPlacement() : &window), m_window(window), m_list(list)
{
    connect(list, &TTreeFrame::Chosen, this, &TProjectsBox::choose);
    connect(list, &TTreeFrame::Accepted, this, &TProjectsBox::choose);
    connect(list, &TTreeFrame::Changed, this, &TProjectsBox::showProject);
    connect(this, &TSTDropDownEdit::Popup, this, [this] { m_list->SetProject(m_window.GetSiteGeneric() ? m_window.GetSiteGeneric()->GetId() : 0); });
    connect(this, &TSTDropDownEdit::CloseUp, this, [this] {
        TProjectBoxOptions options = ReadProjectBoxOptions();
        if (std::exchange(options.popup, PopupSize()) != PopupSize())
            WriteProjectBoxOptions(options, m_list);
    });
    SetPopupSize(ReadProjectBoxOptions().popup);
    new QShortcut(openKeys, this, [this] { OpenPopup(); }); // Tab stays in the tool's window
    hide(); // of several tools that open in a row, only the last becomes active
    connect(&window, &Coreforms::TPluginForm::OnPluginFormActivate, this, &QWidget::show);
    connect(&window, &Coreforms::TPluginForm::OnPluginFormDeactivate, this, &QWidget::hide);
    connect(&window, &QObject::destroyed, this, [this] {
        hide(); // else it may be painted once more, and would ask the window
        m_list->disconnect(this); // as its changes would, if a dialog keeps the box for a while
        deleteLater();
    });
    showProject();
}

// True: the tool may take the project. It doesn't work on one project twice.
bool TProjectsBox::isFree(int project)
{
    const auto plugin = m_window.GetPluginHelper();
    if (!IsSiteLockedByPlugin(project, plugin))
        return true;
    const QString name = core::SiteManager()->ById(project)->GetDescription();
    if (IsSiteLockedByExtention(project, plugin, core::IPluginForm::iid)) {
        QMessageBox::information(this, tr("Warning"), tr("This task for project \"%1\" is already running by Scheduler.").arg(name));
    } else if (QMessageBox::question(this, "Sorvane", tr("This task for project \"%1\" is already running.\nDo you want to switch?").arg(name))
               == QMessageBox::Yes) {
        if (const auto other = core::PluginFormManager()->FindByProjectAndPlugin(project, plugin))
            core::PluginFormManager()->ActivateForm(other->GetForm()->GetWindow());
    }
    return false;
}

void TProjectsBox::choose(int project)
{
    ClosePopup(true);
    const auto old = m_window.GetSiteGeneric();
    if ((old && old->GetId() == project) || !isFree(project))
        return;
    bool allow = true;
    Q_EMIT OnChangingProject(project, allow);
    const auto window = core::PluginFormManager()->FindByWindow(&m_window);
    if (!allow || !window)
        return;
    const auto events = core::EventManager()->Channel(core::CHANNEL_CTX_PLUGIN_FORM_UI);
    events->Post(window, core::FormProjectChanging);
    {
        // Also when it stays where it was: who has heard that it leaves must hear that it works on.
        const auto settled = qScopeGuard([&] {
            events->Post(window, core::FormProjectChanged);
            showProject();
        });
        if (!window->OpenProject(core::SiteManager()->ById(project)))
            return;
    }
    (m_window.focusWidget() ? m_window.focusWidget() : &m_window)->setFocus(); // the tool's keys work only from inside it
    Q_EMIT OnChangeProject(project);
}

void TProjectsBox::showProject()
{
    const auto project = m_window.GetSiteGeneric();
    if (project) { // it may have got another name
        const QString part = " :: %1 :: ";
        m_window.setWindowTitle(m_window.windowTitle().replace(part.arg(currentText()), part.arg(project->GetDescription())));
    }
    SetText(project ? project->GetDescription() : tr("Choose a Site"), zqStSkins::icon(project ? "main/mimetypes/site" : "main/notify/small/icon-error"));
    const QString keys = QKeySequence(openKeys).toString(QKeySequence::NativeText);
    setToolTip(project ? QString("%1 (%2)").arg(platform::readableUrl(project->GetUrl()), keys) : keys);
    update();
}

void TProjectsBox::paintEvent(QPaintEvent *event)
{
    const auto project = m_window.GetSiteGeneric();
    if (!project)
        return TSTDropDownEdit::paintEvent(event);
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    QRect place = style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
    const QSize picture = option.iconSize;
    zqStSkins::DrawPicture(painter, QRect(place.left(), place.center().y() - picture.height() / 2, picture.width(), picture.height()),
                           option.currentIcon, zqStSkins::SkinManager().getColor("accent"));
    place.setLeft(place.left() + picture.width() + 8);
    QFont bold = font();
    bold.setWeight(QFont::DemiBold);
    const auto write = [&](const QString &text, const QFont &font, const char *color) {
        const QFontMetrics metrics(font);
        painter.setFont(font);
        painter.setPen(zqStSkins::SkinManager().getColor(color));
        const QString fitting = metrics.elidedText(text, Qt::ElideRight, place.width());
        painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter, fitting);
        place.setLeft(place.left() + metrics.horizontalAdvance(fitting) + 8);
    };
    write(project->GetDescription(), bold, "ink");
    write(ShortAddress(*project), font(), "ink2");
}

} // namespace zqVaxoCtrls

#include "moc_uProjectsBox.cpp"
