#pragma once
// The base of all renderers: finds the format's definition in the report's transformation and has what they share.
//
//     class TrendererExcel : public TrendererToFile<IreportRendererExcel, IreportRendererFileExt>
//     {
//     public:
//         explicit TrendererExcel(const Ref<IreportDataProcessor> &processor) : TrendererToFile("excel", processor) {}
//         QString GetExtension() const override { return ".xls"; }
//
//     private:
//         Ref<IrenderedReport> DoRender(TXmlNode definition) override // <excel> below <render>
//         {
//             if (const auto tree = QueryTree(definition)) …          // render:from="links"
//             CheckCancelled();                                       // in each row
//             auto files = std::make_shared<TjxRenderedFiles>();
//             files->AddFile(GetFileName());
//             return files;
//         }
//     };
#include "jxFactory/Archive.h"
#include "jxReport/Processor.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include <optional>

namespace jxRenderer {

using namespace jxReport;

class ENoRenderInfo : public Exception
{
public:
    using Exception::Exception;
    ~ENoRenderInfo() override;
};

class TjxCustomRenderer : public Object<IreportRenderer>
{
public:
    TjxCustomRenderer(const QString &kind, const Ref<IreportDataProcessor> &processor);
    Ref<IrenderedReport> Render(const QString &renderId = {}) override;
    bool CanRender(const QString &renderId = {}) override;

protected:
    virtual Ref<IrenderedReport> DoRender(zqxml::TXmlNode definition) = 0;

    const Ref<IreportDataProcessor> &processor() const { return m_processor; }
    QVariant Option(const QString &name) const { return m_processor->GetOptions()->GetValue(name); }
    void CheckCancelled() const; // throws Abort
    IreportTree::Check CancelCheck() const { return [this] { CheckCancelled(); }; }

    // Whether the report's user hasn't hidden that part: "tree_keywords::hidden". Without a name the renderer's kind counts.
    bool IsVisible(const QString &refId, const QString &name = {}) const;
    QString EvaluateText(const QString &text) const; // ":…" is a script
    QString GetAttr(zqxml::TXmlNode node, QAnyStringView name, bool evaluate = false) const;
    // What its attributes if and from (a table that has to exist) say about a part of the definition.
    bool IsWanted(zqxml::TXmlNode part) const;
    Ref<IreportTree> QueryTree(zqxml::TXmlNode node) const; // the table that render:from and render:depth name, or none
    QString Translate(const QString &text) const { return m_processor->Translate(text); }

    Ref<jxFactory::IzqArchive> OpenArchive(const QString &name); // "branding", "report_images" or a file's; none when missing
    // An object of an archive, or a file of the program folder (%viewer% and %corepath% are known); nothing when there is no such
    // archive or file.
    std::optional<QByteArray> LoadStream(const QString &source, const QString &archive);
    QByteArray FindReportImage(const QString &name) const; // a picture in the report's data; empty when there is none
    // The one in the report's data, else drawn as the transformation says. Empty when the user has hidden that chart.
    QByteArray ChartPicture(const QString &renderId) const;

private:
    const QString m_kind;
    const Ref<IreportDataProcessor> m_processor;
    const Ref<IjxReport> m_report; // which the processor doesn't keep
    QMap<QString, Ref<jxFactory::IzqArchive>> m_archives;
};

template<class... Is>
class TrendererToFile : public Extend<TjxCustomRenderer, IreportRendererFile, Is...>
{
public:
    using Extend<TjxCustomRenderer, IreportRendererFile, Is...>::Extend;
    QString GetFileName() const override { return m_fileName; }
    void SetFileName(const QString &fileName) override { m_fileName = fileName; }

private:
    QString m_fileName;
};

class TjxRenderedFiles : public Object<IrenderedReport, IrenderedReportFiles>
{
public:
    ~TjxRenderedFiles() override;
    void AddFile(const QString &fileName); // the main one first
    QStringList GetFiles() const override { return m_files; }
    bool GetTemporary() const override { return m_temporary; }
    void SetTemporary(bool temporary) override { m_temporary = temporary; }

private:
    QStringList m_files;
    bool m_temporary = false;
};

class TjxRenderedData : public Object<IrenderedReport, IrenderedReportData>
{
public:
    void AddData(const QString &name, const QByteArray &data); // in place of what has that name
    QStringList GetNames() const override { return m_names; }
    QByteArray GetData(const QString &name) const override { return m_data.value(name); }

private:
    QStringList m_names;
    QMap<QString, QByteArray> m_data;
};

} // namespace jxRenderer
