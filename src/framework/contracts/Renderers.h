#pragma once
// The formats of a report, what rendering gives, and where a report's data comes from. IjxReport::Renderer<I>() and
// IreportManager::DataSource<I>() make them by interface.
//
// A library offers one by an export, which the engine's tables name:
//
//     extern "C" Ref<IInterface> GetRendererExcel(const Ref<jxReport::IreportDataProcessor> &processor);
//     extern "C" Ref<IInterface> GetDataSourceTree();
#include "platform/objects/Interface.h"
#include <QStringList>

namespace jxFactory {
class IjxData; // jxFactory/Data.h
}
namespace zqxml {
class TXmlNode;
}

namespace jxReport {

class IreportDataProcessor;

class IrenderedReport : public virtual IInterface
{
public:
    static constexpr Iid<IrenderedReport> iid{"{24707D04-CB3E-4FA6-812F-3FD0B8E5B748}"};
};

class IrenderedReportFiles : public virtual IrenderedReport
{
public:
    static constexpr Iid<IrenderedReportFiles> iid{"{24707D05-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual QStringList GetFiles() const = 0; // the main one first
    virtual bool GetTemporary() const = 0;
    virtual void SetTemporary(bool temporary) = 0; // the files go with this object
};

class IrenderedReportData : public virtual IrenderedReport
{
public:
    static constexpr Iid<IrenderedReportData> iid{"{24707D06-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual QStringList GetNames() const = 0; // "index.htm" and what the page refers to
    virtual QByteArray GetData(const QString &name) const = 0;
};

class IreportRenderer : public virtual IInterface
{
public:
    static constexpr Iid<IreportRenderer> iid{"{24707D10-CB3E-4FA6-812F-3FD0B8E5B748}"};
    // The id chooses one of several definitions of the format in the report's transformation. Throws when there is none.
    virtual Ref<IrenderedReport> Render(const QString &renderId = {}) = 0;
    virtual bool CanRender(const QString &renderId = {}) = 0;
};

class IreportRendererFile : public virtual IreportRenderer
{
public:
    static constexpr Iid<IreportRendererFile> iid{"{24707D11-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual QString GetFileName() const = 0;
    virtual void SetFileName(const QString &fileName) = 0;
};

class IreportRendererFileExt : public virtual IInterface
{
public:
    static constexpr Iid<IreportRendererFileExt> iid{"{386A37DC-E57E-4018-A330-7794F54C0D03}"};
    virtual QString GetExtension() const = 0; // with its dot
};

class IreportRendererHTML : public virtual IreportRendererFile
{
public:
    static constexpr Iid<IreportRendererHTML> iid{"{24707D12-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual bool GetInMemory() const = 0;
    virtual void SetInMemory(bool inMemory) = 0; // then Render() gives IrenderedReportData
};

class IreportRendererMHT : public virtual IreportRendererFile
{
public:
    static constexpr Iid<IreportRendererMHT> iid{"{24707D13-CB3E-4FA6-812F-3FD0B8E5B748}"};
};

class IreportRendererMSG : public virtual IreportRendererFile // the body of a mail
{
public:
    static constexpr Iid<IreportRendererMSG> iid{"{F3A26CFB-23D8-49D7-B3CA-B69E25451216}"};
};

class IreportRendererXML : public virtual IreportRendererFile
{
public:
    static constexpr Iid<IreportRendererXML> iid{"{24707D16-CB3E-4FA6-812F-3FD0B8E5B748}"};
};

class IreportRendererCSV : public virtual IreportRendererFile
{
public:
    static constexpr Iid<IreportRendererCSV> iid{"{24707D15-CB3E-4FA6-812F-3FD0B8E5B748}"};
};

class IreportRendererExcel : public virtual IreportRendererFile
{
public:
    static constexpr Iid<IreportRendererExcel> iid{"{24707D14-CB3E-4FA6-812F-3FD0B8E5B748}"};
};

class IreportRendererChartImage : public virtual IreportRendererFile
{
public:
    static constexpr Iid<IreportRendererChartImage> iid{"{B73DEBFC-274B-4C6A-ACFF-0EF128E7673B}"};
    // Whatever SetFileName() says, the picture is a temporary file, named by the result and gone with it.
    virtual void SetImageSize(int width, int height) = 0; // 600 by 300 until set
};

class IreportRendererTree : public virtual IreportRenderer
{
public:
    static constexpr Iid<IreportRendererTree> iid{"{EDE187FF-1D07-41BF-8C28-677174C2F7D9}"};
};

class IreportDataSource : public virtual IInterface
{
public:
    static constexpr Iid<IreportDataSource> iid{"{89AEAA94-7D69-4008-96A8-39EE4A874230}"};
    virtual void Fill(const Ref<jxFactory::IjxData> &data) = 0;
};

// Takes an element's tables; its attributes and params become the report's parameters.
class IreportDataSourceXML : public virtual IreportDataSource
{
public:
    static constexpr Iid<IreportDataSourceXML> iid{"{2EB84FB5-37FD-448D-B574-8B198DB158C0}"};
    virtual void SetXmlNode(zqxml::TXmlNode node) = 0; // before Fill(); its document has to live until then
};

} // namespace jxReport
