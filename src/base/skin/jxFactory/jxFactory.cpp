#include "core/Corebase.h"
#include "jxFactory/Archive.h"
#include "jxFactory/jxData.h"
#include "jxFactory/jxNamedValues.h"

namespace jxFactory {
namespace {

class TjxFactory : public core::TBaseManager<IzqArchiveFactory, IjxDataFactory>
{
public:
    Ref<IzqArchive> OpenArchive(const QString &fileName, ArchiveMode mode) override { return NewArchive(fileName, mode); }
    Ref<IzqArchive> OpenArchiveStream(QIODevice *stream, ArchiveMode mode, bool ownsStream) override
    {
        return NewArchiveFromStream(stream, mode, ownsStream);
    }
    Ref<IjxData> NewData(zqxml::TXmlNode element) override { return CreateData(element); }
    Ref<InamedValues> NewNamedValues(zqxml::TXmlNode element, const Ref<IInterface> &owner) override
    {
        return std::make_shared<TnamedValues>(element, owner);
    }
};

} // namespace
} // namespace jxFactory

extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<jxFactory::TjxFactory>());
}
