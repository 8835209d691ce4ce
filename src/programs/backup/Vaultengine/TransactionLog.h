#pragma once
// What must be done to complete a run, and what to undo it. It is saved before each change, so a later program can end what a killed
// one began. Every action must bear being done twice, and being done although its change was never made.
#include "zqxml/Xml.h"

namespace Vaultengine {

using Attributes = QMap<QString, QString>;

class TdbmTransactionLog
{
public:
    enum List { Rollback, Commit };
    explicit TdbmTransactionLog(const QString &fileName); // with what the file holds, if there is one

    zqxml::TXmlNode BeginStep(int actions, const QString &objectId);
    void AddAction(List list, const QString &name, const Attributes &attributes);     // to the step that was begun last
    void RemoveActions(List list, const QString &name, const Attributes &attributes); // likewise
    bool HasAction(List list, const QString &name, const Attributes &attributes) const; // in any step
    void Save(); // without steps there is no file

    // A commit deletes what a rollback would need: once it has begun, it is the only way.
    bool IsCommitting() const;

    // A commit goes from the first action to the last, a rollback the other way. What has been passed leaves the file.
    int Start(List list); // the number of actions
    zqxml::TXmlNode NextStep();
    zqxml::TXmlNode NextAction();

private:
    void write();
    zqxml::TXmlNode advance(zqxml::TXmlNode current, zqxml::TXmlNode parent);

    QString m_fileName;
    zqxml::TXmlDocument m_document;
    zqxml::TXmlNode m_root, m_step, m_action;
    List m_direction = Rollback;
    int m_steps = 0, m_actions = 0;
};

} // namespace Vaultengine
