/*
 * Fills a report's data from an XML element: tables are copied below the data's root, and
 * attributes and default parameters go into its parameters. SetXmlNode() has to come before
 * Fill(), which reads the node kept there.
 */
#include "core/Coreinst.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"

using zqxml::TXmlAttribute;
using zqxml::TXmlNode;

namespace jxReport {
namespace {

class TreportDataSourceXML : public Object<IreportDataSource, IreportDataSourceXML>
{
public:
    void SetXmlNode(TXmlNode node) override { m_node = node; }
    void Fill(const Ref<jxFactory::IjxData> &data) override
    {
        const auto params = data->Params(); // makes the document when there is none
        TXmlNode target = query<jxFactory::IXmlObject>(data)->GetNode();
        for (const char *name : {"table", "rows"})
            for (const TXmlNode table : m_node.Elements(name))
                target.AppendChild(table.Clone());
        // An attribute id="links" becomes the parameter report::id with the value links, and
        // replaces one that was there.
        for (TXmlAttribute attribute = m_node.GetAttributes(); attribute; attribute = attribute.GetNext())
            params->SetValue(QStringLiteral("report::") + attribute.GetName(), attribute.GetValue());
        const TXmlNode given = m_node.FirstElement("params");
        if (!given)
            return;
        const auto defaults = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues(given);
        // Unlike the attributes above, these are only defaults: a parameter that already has a
        // value keeps it.
        for (int i = 0; i < defaults->GetCount(); ++i)
            if (const QString name = defaults->GetName(i); params->GetValue(name).isNull())
                params->SetValue(name, defaults->GetItem(i));
    }

private:
    TXmlNode m_node;
};

} // namespace
} // namespace jxReport

extern "C" Ref<IInterface> GetDataSourceXML()
{
    return query<IInterface>(std::make_shared<jxReport::TreportDataSourceXML>());
}
