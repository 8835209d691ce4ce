#pragma once
// The manager "SessionxmlFactory". Whoever links Sessionxml calls Exchange() and NewRequestSender() without it.
#include "Sessionxml/Requests.h"

namespace Sessionxml {

class INamedParamsFactory : public virtual IInterface
{
public:
    static constexpr Iid<INamedParamsFactory> iid{"{BAFEF24B-575B-4A9B-A8E9-84D7918A4684}"};
    virtual Ref<core::INamedParams> CreateParams() = 0;
};

class IXmlRequest : public virtual IInterface
{
public:
    static constexpr Iid<IXmlRequest> iid{"{924C8F73-208F-496B-907F-5C2D7AC1C94D}"};
    virtual QString Command() const = 0;
    virtual TRequestParams Params() const = 0;
    virtual TXmlBlocks &RequestBlocks() = 0;
    virtual TXmlBlocks &AnswerBlocks() = 0;
};

class IXmlSessionport : public virtual IInterface
{
public:
    static constexpr Iid<IXmlSessionport> iid{"{60960D5A-C214-4AC6-B0FC-5E336BC42652}"};
    // Fills its answer blocks, and its parameter "sessionxml://server.answer" with the lines. Throws as Exchange() does.
    virtual void Perform(const Ref<IXmlRequest> &request, const TCall &call = {}) = 0;
};

class ISessionxmlFactory : public virtual IInterface
{
public:
    static constexpr Iid<ISessionxmlFactory> iid{"{ACE7725F-6730-46FC-ADA9-52A886E53959}"};
    virtual Ref<IXmlRequest> CreateRequest(const QString &command, const TRequestParams &params = {}) = 0;
    virtual Ref<IXmlRequestManager> CreateSender(platform::Handle window) = 0;
    virtual Ref<IXmlSessionport> Sessionport() = 0;
};

} // namespace Sessionxml
