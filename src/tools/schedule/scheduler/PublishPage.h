#pragma once
// The task dialog's page "Publishing". It changes the definition at once.
#include "scheduler/Common.h"
#include <QWidget>

class QCheckBox;
class QLabel;

namespace scheduler {

class PublishPage : public QWidget
{
public:
    PublishPage(const Definition &definition, std::function<void()> changed);

    void fillPublish(); // anew, after a change of the task's settings or of the clients
    QString clientsText() const;

private:
    const Definition m_definition;
    const std::function<void()> m_changed;
    QCheckBox *m_publish;
    bool m_isWithheld = false;
    QLabel *m_clients;
    QWidget *m_hint;
};

} // namespace scheduler
