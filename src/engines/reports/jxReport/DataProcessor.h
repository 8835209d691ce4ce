#pragma once
// The tables of a report: those of its data, and those that its transformation makes of them when they are first asked for.
//
// <report>
//     <transform>
//         <script rref="common.js"><!-- var x = 1; --></script>
//         <rows ref_id="links" transform:IF=":option('links')">
//             <row transform:FROM="pages" transform:WHERE="status='404'" transform:OBJECTS="url;title">
//                 <object ref_id="seen" transform:value="%d date"/>
//             </row>
//         </rows>
//         <rows ref_id="sites">
//             <row transform:FROM="pages" transform:GROUPBY="site">
//                 <object ref_id="Page" level="1" transform:value="site">
//                     <rows><row transform:FROM="pages" transform:WHERE="site=site">
//                         <object ref_id="Page" level="2" transform:value="url"/>
//                     </row></rows>
//                 </object>
//             </row>
//         </rows>
//     </transform>
//     <render><html template="links.htm">…</html><csv render:from="links"/></render>
// </report>
//
// The second table has groups: rows below a cell. A form shows them with render:depth="2", indented by their levels.
#include "jxFactory/Archive.h"
#include "jxRenderer/Tree.h"
#include "jxReport/Processor.h"
#include "jxReport/ScriptObjects.h"
#include <QSet>
#include <atomic>
#include <mutex>

namespace jxReport {

class EBadRefID : public Exception
{
public:
    using Exception::Exception;
    ~EBadRefID() override;
};

class TreportDataProcessor : public Object<IreportDataProcessor>
{
public:
    // The transform id is a document's name, perhaps with variables for its scripts: "links?title=Links".
    TreportDataProcessor(const Ref<IjxReport> &report, const Ref<IreportTransformStorage> &storage, const QString &transformId,
                         const Ref<IreportTranslation> &translation);

    QString GetRepID() override { return m_name; }
    Ref<IreportTree> GetTable(const QString &refId) override;
    bool TableExists(const QString &refId) override;
    Ref<IreportTransformStorage> GetStorage() override { return m_storage; }
    Ref<IInterface> GetObject(const QString &name) override;
    void Cancel() override;
    bool Cancelled() override { return m_cancelled; }
    QString Evaluate(const QString &text, bool raw) override;
    Ref<core::InamedValues> GetOptions() override { return m_options; }
    bool CheckRender(const QString &kind, const QString &refId) override;
    Ref<IjxReport> GetReport() override { return m_report.lock(); }
    QString Translate(const QString &text) override { return m_translation ? m_translation->GetText(text) : text; }
    QLocale GetLocale() override { return m_locale; }

    std::shared_ptr<jxRenderer::TreportTree> Tree(const QString &refId); // also for the transformations
    bool IsRatio() const { return m_isRatio; }
    void Forget() { m_index.clear(); } // before the data's document goes, for renderers that someone still holds

private:
    struct Entry
    {
        std::shared_ptr<jxRenderer::TreportTree> tree;
        zqxml::TXmlNode transformation; // as long as there is no tree
    };
    void indexData();
    void indexTransformation(zqxml::TXmlNode transform);
    std::shared_ptr<jxRenderer::TreportTree> convert(zqxml::TXmlNode table);
    void runScripts(zqxml::TXmlNode element);
    void useBranding(const Ref<jxFactory::IzqArchive> &branding);
    ReportScript &engine();

    const std::weak_ptr<IjxReport> m_report; // which holds this object
    const Ref<IreportTransformStorage> m_storage;
    const Ref<IreportTranslation> m_translation;
    QString m_name, m_variables;
    QLocale m_locale;
    Ref<core::InamedValues> m_options;
    bool m_isRatio = false;
    Ref<IreportTransformDocument> m_document;
    QHash<QString, Entry> m_index; // by ref_id in lower case
    QSet<QString> m_building;
    Ref<jxFactory::IzqArchive> m_branding, m_images;
    std::atomic<bool> m_cancelled = false;
    std::mutex m_scriptMutex; // for Cancel()
    std::unique_ptr<ReportScript> m_script;
};

} // namespace jxReport
