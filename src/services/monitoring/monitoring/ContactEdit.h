/*
 * A dialog that edits one contact and its messages. The caller gives the contact to the
 * constructor and, once the dialog is accepted, reads the edited one and two further wishes
 * through the getters; carrying out those wishes is left to the caller.
 */
#pragma once
#include "monitoring/Contacts.h"
#include "zqdlgs/Dialogs.h"

namespace zqStSkinTree {
class TTree;
}

namespace monitoring {

class TfmContactEdit : public zqdlgs::TdlgSimple3
{
public:
    TfmContactEdit(const TmonObject &contact, bool hasBasicServices);
    void accept() override;
    void reject() override;

    // Valid once it is accepted.
    const TmonObject &Contact() const { return m_contact; }
    bool AppliesToAll() const { return m_applyAll->isChecked(); } // the templates
    bool SwitchesServicesOn() const { return m_servicesOn; }       // the basic ones, for the weekly report

private:
    struct Message
    {
        QCheckBox *wanted;
        QPlainTextEdit *subject, *body;
    };
    QLineEdit *addField(const char *name, const char *attribute);
    QLayout *addMessage(int kind);
    void showTemplate(int kind, const TMessageTemplate &message);
    void showTags(int kind);
    QString bodyOf(int kind) const;
    bool checkFields();
    bool checkWeekReport();
    void writeContact();

    // Keeps the state from before the edit until accept() has passed its checks.
    TmonObject m_contact;
    const bool m_hasBasicServices;
    const TDefaultTemplates m_defaults;
    QMap<QString, QLineEdit *> m_fields; // by their attributes
    // Indexed by kind, like MessageKinds and the tab pages.
    QList<Message> m_messages;
    QTabWidget *m_templates;
    zqStSkinTree::TTree *m_tags;
    QCheckBox *m_noSigns;
    QPushButton *m_applyAll;
    // Set only by the answer in checkWeekReport().
    bool m_servicesOn = false;
};

} // namespace monitoring
