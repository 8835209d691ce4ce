#pragma once
// Services and contacts as the online service writes them: XML elements, of which we know only some attributes. All go back to it.
#include "zqxml/Xml.h"

namespace Watchmgr {

// An element of its own. Copies share nothing, so an editor can keep one while the project is reloaded.
class TmonObject
{
public:
    explicit TmonObject(zqxml::TXmlNode element) { m_document.SetRootNode(element.Clone()); }
    TmonObject(const TmonObject &other) : TmonObject(other.GetNode()) {}
    TmonObject &operator=(const TmonObject &other)
    {
        m_document.SetRootNode(other.GetNode().Clone());
        return *this;
    }

    zqxml::TXmlNode GetNode() const { return m_document.GetRootNode(); }
    QString GetValue(QAnyStringView name) const { return GetNode().GetAttrValue(name); }
    void SetValue(QAnyStringView name, QAnyStringView value) { GetNode().SetAttrValue(name, value); }
    bool IsOn(QAnyStringView name) const { return GetValue(name) == u"1"; }

private:
    zqxml::TXmlDocument m_document = zqxml::TXmlDocument::Create();
};

// <item sv_id="15" active="1" id_cntService="7" cs_port="8080" cs_param="" cs_flag="0" cs_TimeStart="2026-03-01 10:00:00"/>
// One that the online service hasn't heard of has no id_cntService.
using TClientServices = QList<TmonObject>;

// <label id_cntLabel="3" cl_Label="Hosting" cl_Name="…" cl_Email="…" cl_EmailReplay="…" [master_label="1"] [modified="1"] [deleted="1"]>
//     <service cl_Failure="1" cl_Repeat="1" cl_Recovery="1" cl_Simulate="1" cl_WeekReport="1" cl_noSorvane="0"/>
//     <cntTemplate id_cntTemplate="" ct_id="0" ct_Subject="…" ct_Text="Base64"/>…
using TClientLabels = QList<TmonObject>;

// The first child with that value; false when there is none.
inline zqxml::TXmlNode FindChild(zqxml::TXmlNode parent, const char *name, const char *attribute, const QString &value)
{
    for (const zqxml::TXmlNode child : parent.Elements(name)) {
        if (child.GetAttrValue(attribute) == value)
            return child;
    }
    return zqxml::TXmlNode();
}

} // namespace Watchmgr
