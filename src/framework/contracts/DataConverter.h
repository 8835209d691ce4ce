#pragma once
// Which types of a tool's data can stand for others (Import.h), and the way from one to the other. Any thread.
//
//     const auto converter = core::manager<IImportConverterFactory>("jxImport")->CreateConverter();
#include "core/NamedValues.h"

namespace jxFactory {
class IjxData;
}

namespace jxImport {

class IjxDataConverter : public virtual IInterface
{
public:
    virtual QStringList GetTargets(const QString &source) const = 0;
    virtual QStringList GetSources(const QString &target) const = 0;
    // Converts from the type that its parameter "data_type" names. None: there is no way. "projecturls" needs the parameter "projecturl".
    virtual Ref<jxFactory::IjxData> Convert(const Ref<jxFactory::IjxData> &data, const QString &target) const = 0;
};

class IImportConverterFactory : public virtual IInterface
{
public:
    static constexpr Iid<IImportConverterFactory> iid{"{773E60F8-260D-4A6B-A71C-6CD3E44B6FCA}"};
    virtual Ref<IjxDataConverter> CreateConverter() = 0;
};

} // namespace jxImport
