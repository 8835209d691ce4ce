/*
 * Gives the rest of the program one manager that makes archives, data tables, named values and
 * pop-up texts. CreateManager() returns it as a plain interface, from which callers query the
 * factory that they want. The manager keeps nothing of what it makes: the lifetime of each product
 * is up to its references.
 */
#include "core/Corebase.h"
#include "jxFactory/Archive.h"
#include "jxFactory/jxData.h"
#include "jxFactory/jxNamedValues.h"
#include "platform/system/Application.h"

namespace jxFactory {
namespace {

// The pop-ups are of a deliverable further up.
class TjxSplash : public Object<IjxSplash>
{
public:
    // The functions are looked up by name, so the signatures written here must agree with the
    // exported ones; the compiler can't compare them. The number returned names this pop-up in the
    // later calls.
    explicit TjxSplash(const QString &text) : m_id(platform::exported<quint32(const QString &)>("zqDialogUtils", "ShowSplashText")(text)) {}
    // Ties the pop-up to the lifetime: dropping the last reference hides it.
    ~TjxSplash() override { platform::exported<void(quint32)>("zqDialogUtils", "HideSplashText")(m_id); }
    void SetText(const QString &text) override { platform::exported<void(quint32, const QString &)>("zqDialogUtils", "SetSplashText")(m_id, text); }

private:
    const quint32 m_id;
};

class TjxFactory : public core::TBaseManager<IjxSplashFactory, IzqArchiveFactory, IjxDataFactory>
{
public:
    Ref<IjxSplash> NewSplash(const QString &text) override { return std::make_shared<TjxSplash>(text); }
    Ref<IzqArchive> OpenArchive(const QString &fileName, ArchiveMode mode) override { return NewArchive(fileName, mode); }
    Ref<IzqArchive> OpenArchiveStream(QIODevice *stream, ArchiveMode mode, bool ownsStream) override
    {
        return NewArchiveFromStream(stream, mode, ownsStream);
    }
    Ref<IjxData> NewData(zqxml::TXmlNode element) override { return CreateData(element); }
    Ref<InamedValues> NewNamedValues(zqxml::TXmlNode element, const Ref<IInterface> &owner) override
    {
        // The owner has to keep the element's document alive; without an element the object makes
        // its own document.
        return std::make_shared<TnamedValues>(element, owner);
    }
};

} // namespace
} // namespace jxFactory

// Exported with C linkage, so that it can be found by its plain name.
extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<jxFactory::TjxFactory>());
}
