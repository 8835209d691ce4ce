#pragma once
// The task dialog's page "Emailing".
#include "Timetabstub/SchedulerDb.h"
#include "core/Events.h"
#include "scheduler/Common.h"
#include <QWidget>

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QPlainTextEdit;

namespace scheduler {

class MailPage : public QWidget
{
public:
    MailPage(const Definition &definition, std::function<void()> changed);

    QWidget *toolPanel() const { return m_toolPanel; } // for the tool's own page about its mail
    void followTask(); // its settings decide whether it has a report, and in which forms

    const Timetabstub::JobMail &mail() const { return m_mail; }
    QString accountText() const;
    QStringList problems() const; // why this mail can't be sent
    void save(); // after the definition

private:
    QLayout *fields();
    QComboBox *recentBox(const char *name, const char *list, QString &value);
    void fillMailAccounts();
    void offerForms(const QString &reportId);
    void editCopies();
    void update();

    QString remembered(const char *name) const;
    void remember(const char *list, const char *last, const QString &value);
    void saveRemembered();

    const Definition m_definition;
    const std::function<void()> m_changed;
    Timetabstub::JobMail m_mail;
    const Ref<core::InamedValues> m_remembered; // what the user entered before, for this tool and project
    QString m_reportId;                         // whose forms are offered
    int m_reportCount = 1;
    QCheckBox *m_enable;
    bool m_isWithheld = false;
    QWidget *m_fields, *m_toolPanel;
    QComboBox *m_forms = nullptr, *m_accounts = nullptr;
    QLineEdit *m_copies = nullptr;
    QPlainTextEdit *m_body = nullptr;
    QLabel *m_noReport, *m_mailCount = nullptr;
    core::Subscription m_accountChanges;
};

} // namespace scheduler
