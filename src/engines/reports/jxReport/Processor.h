#pragma once
// What a renderer asks for while it works; most of it comes easier through TjxCustomRenderer (jxRenderer/jxRenderer.h).
//
//     const Ref<IreportTree> tree = processor->GetTable("links"); // as the report's transformation made it
//     const QString title = processor->Evaluate(":_('Links')", true);
#include "jxReport/Model.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include <QLocale>

namespace jxReport {

// The definitions in jxReport.dat.
class IreportTransformDocument : public virtual IInterface
{
public:
    static constexpr Iid<IreportTransformDocument> iid{"{3A5BC305-56CC-452E-BA81-38DE9986FE33}"};
    virtual zqxml::TXmlNode FindNode(const QString &path, const QString &refId = {}) = 0; // lives as long as this object
    virtual zqxml::TXmlNodeSet Select(const QString &path, const QString &refId = {}) = 0;
    virtual QByteArray GetText() = 0; // unparsed: a template, a style sheet, a script
};

class IreportTransformStorage : public virtual IInterface
{
public:
    static constexpr Iid<IreportTransformStorage> iid{"{3A5BC306-56CC-452E-BA81-38DE9986FE33}"};
    virtual Ref<IreportTransformDocument> GetDocument(const QString &name) = 0; // read, or found missing, at its first use
};

class IreportDataProcessor : public virtual IInterface
{
public:
    static constexpr Iid<IreportDataProcessor> iid{"{3A5BC304-56CC-452E-BA81-38DE9986FE33}"};
    virtual QString GetRepID() = 0; // the transformation's name
    virtual Ref<IreportTree> GetTable(const QString &refId) = 0; // throws EBadRefID when there is none
    virtual bool TableExists(const QString &refId) = 0;
    virtual Ref<IreportTransformStorage> GetStorage() = 0;
    virtual Ref<IInterface> GetObject(const QString &name) = 0; // "branding", "report_images"
    // May be called from any thread that was given the processor before. Renderers look at Cancelled() in each row and then throw Abort,
    // leaving no file behind; from then on this report renders nothing.
    virtual void Cancel() = 0;
    virtual bool Cancelled() = 0;
    // Text that begins with ":" is a script. Its result comes as a quoted literal unless `raw`.
    virtual QString Evaluate(const QString &text, bool raw) = 0;
    virtual Ref<core::InamedValues> GetOptions() = 0; // the report's parameters and what the engine adds
    virtual bool CheckRender(const QString &kind, const QString &refId = {}) = 0;
    virtual Ref<IjxReport> GetReport() = 0;
    virtual QString Translate(const QString &text) = 0; // into the report's language
    virtual QLocale GetLocale() = 0; // in which numbers and dates are written
};

// Every report is one.
class IreportProcessorHolder : public virtual IInterface
{
public:
    static constexpr Iid<IreportProcessorHolder> iid{"{9AA0F2A2-52B2-4AB9-9F5C-74E42CADFA15}"};
    virtual Ref<IreportDataProcessor> GetProcessor() = 0; // none when the report has no id
};

} // namespace jxReport
