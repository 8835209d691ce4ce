/*
 * Lets the user publish a task's reports to the clients permitted to see them, and writes the
 * choice into the definition as soon as the box is toggled. fillPublish() works out the clients
 * and which widgets show. The constructor doesn't call it, so the owner must, once the page is
 * made. Both a toggle and a refill end in the owner's callback.
 */
#include "scheduler/PublishPage.h"
#include "Timetabstub/TaskReports.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "zqStSkinCtrls/Blocks.h"

namespace scheduler {

using namespace zqStSkinCtrls;

PublishPage::PublishPage(const Definition &definition, std::function<void()> changed)
    : m_definition(definition), m_changed(std::move(changed)),
      m_publish(named("cbPublish", new QCheckBox(tr("Publish reports for the following clients:")))),
      m_clients(named("lbPublish", text({}, "bold")))
{
    m_clients->setTextFormat(Qt::PlainText);
    auto *hint = notice(Notice::Information, tr("No client may see these reports yet. In the Client manager, add this project to a "
                                                "client's sites and allow the reports of this tool."));
    if (const auto manager = core::PluginManager()->ByName("clients"); manager && manager->HasExtension(core::IForm::iid)) {
        hint->offer(tr("Go to Client manager"), [this, manager] {
            core::create<core::IForm>(manager)->ShowModal();
            // Permissions may have changed while the form was open, so the list is worked out
            // anew.
            fillPublish();
        });
    }
    m_hint = named("stpPublishingHint", hint);
    setLayout(column({m_publish, m_clients, m_hint, stretch}));
    // Set before the signal is connected, so showing the stored state neither writes to the
    // definition nor calls m_changed.
    m_publish->setChecked(definition->Publishing());
    connect(m_publish, &QCheckBox::toggled, this, [this](bool on) {
        m_definition->SetPublishing(on);
        m_changed();
    });
}

void PublishPage::fillPublish()
{
    const bool reports = Timetabstub::hasReports(m_definition->Task());
    const QString names = reports ? Timetabstub::namesOf(permittedClients(*m_definition)) : QString();
    allow(*m_publish, reports, m_isWithheld);
    m_publish->setEnabled(!names.isEmpty() || m_publish->isChecked()); // what is on can be switched off
    m_clients->setText(names.isEmpty() && reports ? tr("(no clients are permitted to receive the reports for this site/service)") : names);
    // With reports but no permitted client the label is hidden yet keeps its text, which
    // clientsText() still hands out.
    m_clients->setVisible(!names.isEmpty());
    m_hint->setVisible(reports && names.isEmpty());
    m_changed();
}

QString PublishPage::clientsText() const
{
    return m_clients->text();
}

} // namespace scheduler
