#pragma once
// How the user has left each report of a project: one document for a project and a group of frames.
#include "zqxml/Xml.h"

namespace Docframe {

class TFrameAppearance
{
public:
    explicit TFrameAppearance(const QString &group) : m_group(group) { load(); }
    ~TFrameAppearance() { store(); }

    int GetProjectId() const { return m_project; }
    void SetProjectId(int project); // stores the former one's; its elements are gone then
    zqxml::TXmlNode Root() const { return m_document.GetRootNode(); }
    zqxml::TXmlNode Report(const QString &id); // made when missing

private:
    void load();
    void store() const;

    const QString m_group;
    int m_project = -1;
    zqxml::TXmlDocument m_document;
};

zqxml::TXmlNode Child(zqxml::TXmlNode parent, const char *name); // made when missing
bool ReadFlag(zqxml::TXmlNode element, const char *name, bool missing);
void WriteFlag(zqxml::TXmlNode element, const char *name, bool on);

} // namespace Docframe
