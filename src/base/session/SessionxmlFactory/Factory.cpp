/*
 * Offers the exchange with the service as objects behind interfaces, for callers that get the
 * manager by name. A request holds its command, parameters and blocks; Perform() sends the blocks
 * and writes the answer back into that same request.
 */
#include "SessionxmlFactory/Factory.h"
#include "core/Corebase.h"
#include "core/NamedParams.h"

namespace Sessionxml {
namespace {

class Request : public Object<IXmlRequest>
{
public:
    Request(const QString &command, const TRequestParams &params) : m_command(command), m_params(params) {}
    QString Command() const override { return m_command; }
    TRequestParams Params() const override { return m_params; }
    TXmlBlocks &RequestBlocks() override { return m_request; }
    TXmlBlocks &AnswerBlocks() override { return m_answer; }

private:
    const QString m_command;
    const TRequestParams m_params;
    TXmlBlocks m_request, m_answer;
};

class Factory : public core::TBaseManager<ISessionxmlFactory, INamedParamsFactory, IXmlSessionport>
{
public:
    Ref<core::INamedParams> CreateParams() override { return core::NewNamedParams(); }
    Ref<IXmlRequest> CreateRequest(const QString &command, const TRequestParams &params) override
    {
        // A request made without parameters gets an empty set, because Perform() stores the
        // answer's lines there without a check.
        return std::make_shared<Request>(command, params ? params : CreateParams());
    }
    Ref<IXmlRequestManager> CreateSender(platform::Handle window) override { return NewRequestSender(window); }
    Ref<IXmlSessionport> Sessionport() override { return self<IXmlSessionport>(); }

    void Perform(const Ref<IXmlRequest> &request, const TCall &call) override
    {
        const TXmlAnswer answer = Exchange(request->Command(), request->RequestBlocks(), {}, call);
        // Replaces the blocks of an earlier call. When Exchange() throws, both blocks and lines
        // stay as they were.
        request->AnswerBlocks() = answer.blocks;
        request->Params()->SetValue("sessionxml://server.answer", answer.lines.Lines());
    }
};

} // namespace
} // namespace Sessionxml

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Sessionxml::Factory>();
}
