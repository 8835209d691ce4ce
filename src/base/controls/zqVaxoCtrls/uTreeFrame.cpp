#include "zqVaxoCtrls/uTreeFrame.h"
#include "platform/threads/Messages.h"
#include "zqBase/uHandlesList.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/HostMessages.h"
#include <QActionGroup>
#include <QLineEdit>
#include <QTimer>
#include <QTreeView>

namespace zqVaxoCtrls {

using namespace zqStSkinCtrls;

TTreeFrame::TTreeFrame(const Ref<core::IPluginHelper> &plugin, bool offerThoseInUse)
    : m_search(named("edFilter", new QLineEdit)), m_tree(named("Tree", new QTreeView)),
      m_hideUnactive(named("cbHideUnactive", new QCheckBox(tr("Hide projects without active services")))), m_timer(new QTimer(this))
{
    if (plugin && plugin->Info().site)
        m_projects.filter.serviceActive = plugin->Info().site->filter;
    if (!offerThoseInUse)
        m_projects.filter.notHeldBy = plugin;
    m_search->setPlaceholderText(tr("Search"));
    m_search->setAccessibleName(tr("Search"));
    m_search->setClearButtonEnabled(true);
    m_search->addAction(zqStSkins::icon("main/edit/find1"), QLineEdit::LeadingPosition);
    m_tree->setModel(&m_projects);
    m_tree->setAccessibleName(tr("Projects"));
    m_tree->setHeaderHidden(true);
    m_tree->setUniformRowHeights(true);
    m_nothing = emptyText(m_tree, {});
    if (m_projects.filter.serviceActive.isEmpty())
        m_hideUnactive->hide();
    setLayout(column({
        m_search,
        grow(m_tree),
        row({named("btNewSite", button(tr("Add Site"), [] { core::Host()->addProject(); }, "main/site-new")),
             stretch}),
        m_hideUnactive,
    }));
    setFocusProxy(m_tree);

    auto *captions = new QActionGroup(this);
    const auto addCaption = [&](const QString &text) {
        QAction *action = captions->addAction(text);
        action->setCheckable(true);
        m_tree->addAction(action);
        return action;
    };
    m_descriptionOnly = addCaption(tr("Description only"));
    m_descriptionAndUrl = addCaption(tr("Description and URL"));
    if (!m_projects.filter.serviceActive.isEmpty()) {
        QAction *hide = m_tree->addAction(m_hideUnactive->text(), m_hideUnactive, &QCheckBox::click);
        hide->setCheckable(true);
        connect(m_hideUnactive, &QCheckBox::toggled, hide, &QAction::setChecked);
    }
    m_tree->setContextMenuPolicy(Qt::ActionsContextMenu);

    m_timer->setSingleShot(true);
    m_timer->setInterval(500);
    connect(m_timer, &QTimer::timeout, this, &TTreeFrame::reload);
    connect(m_search, &QLineEdit::textChanged, m_timer, qOverload<>(&QTimer::start));
    connect(m_search, &QLineEdit::returnPressed, this, [this] {
        reload();
        const QModelIndex folder = m_projects.index(0, 0);
        if (m_projects.rowCount() != 1 || m_projects.rowCount(folder) != 1)
            return;
        m_tree->setCurrentIndex(m_projects.index(0, 0, folder));
        Q_EMIT Accepted(Project());
    });
    connect(captions, &QActionGroup::triggered, this, &TTreeFrame::storeOptions);
    connect(m_hideUnactive, &QCheckBox::clicked, this, &TTreeFrame::storeOptions);
    connect(m_tree->selectionModel(), &QItemSelectionModel::currentChanged, this, &TTreeFrame::Changed);
    const auto tell = [this](void (TTreeFrame::*signal)(int)) {
        return [this, signal] {
            if (Project())
                Q_EMIT (this->*signal)(Project());
        };
    };
    connect(m_tree, &QTreeView::clicked, this, tell(&TTreeFrame::Chosen));
    connect(m_tree, &QTreeView::activated, this, tell(&TTreeFrame::Accepted));

    zqBase::ProjectsHandlesList().AddHandle(platform::handleOf(this));
    platform::handleMessages(this, [this](const platform::Message &message) -> std::optional<qintptr> {
        if (message.id == zqVaxoKrnl::WM_PROJECTSCHANGED)
            reload();
        else if (message.id == zqVaxoKrnl::WM_PRJBOXOPTIONSCHANGED)
            applyOptions();
        else
            return {};
        return 0;
    });
    applyOptions();
}

TTreeFrame::~TTreeFrame()
{
    zqBase::ProjectsHandlesList().DeleteHandle(platform::handleOf(this));
}

int TTreeFrame::Project() const
{
    return TProjectTree::ProjectOf(m_tree->currentIndex());
}

void TTreeFrame::SetProject(int project)
{
    m_tree->setCurrentIndex(m_projects.IndexOf(project));
}

void TTreeFrame::Search(const QString &typed)
{
    m_search->setFocus();
    m_search->insert(typed);
}

void TTreeFrame::showEvent(QShowEvent *event)
{
    QWidget::showEvent(event);
    m_tree->scrollTo(m_tree->currentIndex());
}

void TTreeFrame::reload()
{
    m_timer->stop();
    const int project = Project();
    m_projects.filter.search = m_search->text();
    m_nothing->setText(m_search->text().isEmpty() ? QString() : plain(tr("Nothing matches \"%1\".").arg(m_search->text())));
    m_projects.Reload();
    m_tree->expandAll();
    SetProject(project);
    Q_EMIT Changed();
}

void TTreeFrame::applyOptions()
{
    const TProjectBoxOptions options = ReadProjectBoxOptions();
    (options.showUrl ? m_descriptionAndUrl : m_descriptionOnly)->setChecked(true);
    m_hideUnactive->setChecked(options.hideUnactive);
    m_projects.filter.showUrl = options.showUrl;
    m_projects.filter.hideUnactive = options.hideUnactive;
    reload();
}

void TTreeFrame::storeOptions()
{
    TProjectBoxOptions options = ReadProjectBoxOptions();
    options.showUrl = m_descriptionAndUrl->isChecked();
    options.hideUnactive = m_hideUnactive->isChecked();
    WriteProjectBoxOptions(options, this);
    applyOptions();
}

} // namespace zqVaxoCtrls

#include "moc_uTreeFrame.cpp"
