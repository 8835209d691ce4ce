/*
 * Checks the text format of answers, the packages and their blocks, and the fetching of reports,
 * the last both directly and through a background sender. Where a service is needed, a LoggedOn
 * object plays it: handlers set with on() answer by command, next() spoils the coming answer, and
 * requests() shows what arrived. The fixture for reports builds the parameters that tell which
 * definition to use and where the report goes.
 */
#include "Sessionxml/xmlPackages.h"
#include "SessionxmlFactory/Factory.h"
#include "core/NamedParams.h"
#include "errors.h"
#include "framework/contracts/XmlStorage.h"
#include "online/LoggedOn.h"
#include "print.h"
#include "zqUtils/Gzip.h"
#include <QCryptographicHash>
#include <gmock/gmock.h>

using namespace Sessionxml;
using namespace std::chrono_literals;
using testing::HasSubstr;
using zqxml::TXmlDocument;

namespace {

TEST(Wire, ReadsAnAnswer)
{
    // CR, LF and CR LF each end a line here, which makes six lines, the empty one included. Names
    // match in any letter case, the first of two equal names wins, and the value starts after the
    // first "=" and loses its outer spaces.
    const TAnswer answer(TAnswer::SplitLines(u"RECC=2000000000\rName_1= a=b \r\nNAME_1=second\n\n---BEGIN_x---one\ntwo---END_x---"));
    EXPECT_EQ(answer.Value("name", 1), "a=b");
    // The text claims 2000000000 records, but the count stays within the lines that are there.
    EXPECT_EQ(answer.RecordCount(), 6);
    EXPECT_FALSE(answer.Number("Name_1"));
    // The lines of a block are joined with CR LF whatever stood between them, and the checksum is
    // taken over that form. Its letter case does not matter.
    EXPECT_EQ(answer.Block("x", QString::fromLatin1(onlineCrc("one\r\ntwo").toLower()), "plain").value_or("none"), "one\r\ntwo");
    EXPECT_FALSE(answer.Block("x", "00000000", {}));
    EXPECT_FALSE(answer.Block("y", {}, {}));
}

TEST(Wire, HidesSecrets)
{
    // What ends a value depends on the form: "&" in a query, but the end of the line in an answer,
    // so "a&b" goes as a whole. A name must match fully, which spares "errCode", and the code of
    // an "error" element stays readable.
    const struct { const char *text, *expected; } cases[] = {
        {"GET /?command=open&password=1a2b&name=1 HTTP/1.1", "GET /?command=open&password=***&name=1 HTTP/1.1"},
        {"commerce_pass_2=a&b\r\nRECC=1", "commerce_pass_2=***\r\nRECC=1"},
        {"a=1&code=4/xy&errCode=5", "a=1&code=***&errCode=5"},
        {"<param name=\"refresh_token\" value=\"t\"/><error code=\"5\"/>", "<param name=\"refresh_token\" value=\"***\"/><error code=\"5\"/>"},
        {"<client pwd=\"a b\"><token><![CDATA[t]]></token></client>", "<client pwd=\"***\"><token>***</token></client>"},
        {"a_DATA=---BEGIN_a---cGFzcw==---END_a---", "a_DATA=---BEGIN_a---***---END_a---"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(WithoutSecrets(c.text), c.expected);
}

TEST(Packages, HoldBinaryObjects)
{
    EXPECT_THAT(NewSetBinaryRequest({"branding", "Blue", 3, true, QStringList("7"), QByteArray("ab")}).SaveToDoc().toStdString(),
        HasSubstr(R"(<data><header header="2"/><body><command name="setBinary"><object name="branding" profile="Blue" revalent="3" overwrite="1">)"
                  R"(<clients><client id="7"/></clients><data crc="9E83486D"><![CDATA[YWI=]]></data></object>)"));
    EXPECT_THAT(NewGetBinaryRequest("5", "queued").SaveToDoc().toStdString(),
        HasSubstr(R"(<header version="2"/><body><command name="getBinary"><objects><object name="branding" source="direct" ts="5" queryType="queued"/>)"));
}

TEST(Packages, TravelInBlocks)
{
    LoggedOn service;
    // Each block goes back under its own name, "data" with gzip added and the other as it came, so
    // one answer covers both forms.
    service.on("viewer", [](const OnlineRequest &request, OnlineReply &reply) {
        for (const QString &name : request.blocks.keys())
            reply.addXml(name, name == "data" ? gzipped(request.block(name)) : request.block(name));
    });
    const auto factory = core::manager<ISessionxmlFactory>("SessionxmlFactory");
    const auto request = factory->CreateRequest("viewer");
    request->RequestBlocks().Add("data", NewRequest("ü>>>???"));
    // "a_data" looks like the field that would carry a block "a", so it shows that names are taken
    // from the list in BLOCKS and not from the fields.
    request->RequestBlocks().Add("a_data", NewRequest("second"));
    factory->Sessionport()->Perform(request);
    EXPECT_EQ(PackageCommand(request->AnswerBlocks().Find("DATA")).GetAttrValue("name"), "ü>>>???");
    EXPECT_EQ(PackageCommand(request->AnswerBlocks().Find("a_data")).GetAttrValue("name"), "second");
    EXPECT_TRUE(request->Params()->GetValue("sessionxml://server.answer").toStringList().contains("CommandConfirm=viewer"));

    Ask("viewer /POST", EncodeDataBlock(NewPackage()));
    EXPECT_FALSE(service.requests().last().fields.contains("data_v_crc"));
    Ask("viewer /POST", "BLOCKS=dump&" + FormatDataBlock("text", "dump"));
    EXPECT_EQ(zqUtils::Gunzip(service.requests().last().block("dump"), 100), "text");

    // Spoils the checksums of the next answer only; the same request has just succeeded with good
    // ones.
    service.next("viewer", {.wrongChecksums = true});
    EXPECT_THAT(errorOf([&] { factory->Sessionport()->Perform(request); }).toStdString(), HasSubstr("missing or damaged"));
}

TEST(Packages, RefuseWhatIsNoDocument)
{
    // One byte above the limit once unpacked, yet tiny on arrival, so only a check while unpacking
    // can refuse it.
    const QByteArray bomb = zqUtils::Gzip(QByteArray(MaxAnswerSize + 1, ' '), 1);
    // In turn: an element that is never closed, too much data, and a document packed twice, of
    // which just one layer may be taken off.
    for (const QByteArray &data : {QByteArray("<data>"), bomb, zqUtils::Gzip(zqUtils::Gzip("<a/>"))}) {
        const TAnswer answer({"BLOCKS=a", QString::fromLatin1("a_DATA=---BEGIN_DATA---" + data.toBase64() + "---END_DATA---")});
        EXPECT_THROW(TXmlBlocks().Decode(answer), ESessionError);
    }
    // A block that is listed but has no data is refused as well.
    EXPECT_THROW(TXmlBlocks().Decode(QStringList("BLOCKS=a")), ESessionError);
}

struct Storage : Object<xmlStorage::IXmlStorage>
{
    // Joins the values in the order of their keys, as a QVariantMap is sorted. The names of the
    // keys do not count.
    static QString name(const QVariantMap &key) { return QVariant(key.values()).toStringList().join(' '); }
    std::optional<xmlStorage::TStoredBlock> Load(const QVariantMap &key) override
    {
        return texts.contains(name(key)) ? std::optional(xmlStorage::TStoredBlock{texts[name(key)], {}}) : std::nullopt;
    }
    void Store(const QVariantMap &key, const QByteArray &xml) override { texts[name(key)] = xml; }
    void Remove(const QVariantMap &key) override { texts.remove(name(key)); }
    QMap<QString, QByteArray> texts;
};

struct Reports : testing::Test
{
    Reports()
    {
        service.on("mntView", [](const OnlineRequest &, OnlineReply &reply) { reply.addXml("monData", "<data><body/></data>"); });
    }
    static TRequestParams request(QVariantMap values = {})
    {
        const auto definitions = TXmlDocument::CreateFromDoc(
            R"(<reports><report id="up"><request command="uptime"><param name="date"/><param name="unit" value="s"/></request></report></reports>)");
        // These values replace any of the same name that the caller passed, so a test can add
        // options but not change the basics.
        values.insert({{"report_id", "up"}, {"sessionxml://request_doc", QVariant::fromValue(definitions)}, {"date", "2026-01-02"},
                       {"sessionxml://command", "mntView"}, {"sessionxml://report_block", "monData"}});
        return core::NewNamedParams(values);
    }
    LoggedOn service;
};

TEST_F(Reports, AreAskedForByTheirDefinition)
{
    // Commas part the items, and quotes keep "&" and the space inside the first one, so "pwd"
    // arrives as "a&b c" and "rpt" as "4".
    const auto asked = request({{"sessionxml://command_line", "\"pwd=a&b c\",rpt=4"}});
    EXPECT_TRUE(FetchReport(asked).Find("monData"));
    const OnlineRequest sent = service.requests().last();
    EXPECT_THAT(sent.block("monData").toStdString(),
                HasSubstr(R"(<command name="uptime"><param name="date" value="2026-01-02"/><param name="unit" value="s"/></command>)"));
    EXPECT_EQ(sent["pwd"] + sent["rpt"], "a&b c4");
    // The hash covers one line for each parameter and one for the command's name, sorted by name
    // and each ended by CR LF. The default "s" of "unit" counts like a given value.
    EXPECT_EQ(asked->GetValue("sessionxml://request_hash").toString().toLatin1(),
              QCryptographicHash::hash("date=2026-01-02\r\nname=uptime\r\nunit=s\r\n", QCryptographicHash::Md5).toHex().toUpper());
}

TEST_F(Reports, UseTheCacheAsTheyAreTold)
{
    core::Core()->Register("xmlStorage", query<IInterface>(std::make_shared<Storage>()));
    // The steps share one storage, so their order matters. "no_cache" stores nothing, as the
    // "only_cache" after it finds nothing; "ignore_cache" sends but stores, so the next two steps
    // are served without a request. Project 2 has its own entry and must ask. The last two steps
    // send although project 1 is stored.
    const struct { const char *option; int project; bool sent, found; } steps[] = {
        {"no_cache", 1, true, true},     {"only_cache", 1, false, false}, {"ignore_cache", 1, true, true}, {"only_cache", 1, false, true},
        {"", 1, false, true},            {"", 2, true, true},             {"no_cache", 1, true, true},     {"ignore_cache", 1, true, true},
    };
    for (const auto &step : steps) {
        service.forgetRequests();
        const TXmlBlocks blocks = FetchReport(request({{QString("sessionxml://") + step.option, true}, {"project::localid", step.project}}));
        EXPECT_EQ(bool(blocks.Find("monData")), step.found) << &step - steps;
        EXPECT_EQ(!service.requests().isEmpty(), step.sent) << &step - steps;
    }
    // Takes the storage away again, since the registration would outlast this test.
    core::Core()->Register("xmlStorage", {});
}

TEST_F(Reports, ComeInTheBackground)
{
    QObject window;
    QStringList notices;
    platform::handleMessages(&window, [&](const platform::Message &message) {
        const auto &notice = *reinterpret_cast<const TRequestNotice *>(message.lParam);
        notices += QString::number(notice.state);
        // A value that is missing or 0 is left out, so a success lists states alone.
        for (const QString name : {"request_canceled", "error_type", "error_code"}) {
            if (const int value = notice.request->GetValue("sessionxml://" + name).toInt())
                notices += name + u'=' + QString::number(value);
        }
        return 0;
    });
    auto sender = NewRequestSender(platform::handleOf(&window));
    const auto run = [&](const OnlineTrouble &trouble, bool abort = false) {
        service.next("mntView", trouble);
        const auto asked = request();
        asked->SetValue("sessionxml://no_cache", true);
        sender->Send(asked);
        EXPECT_TRUE(sender->IsBusy());
        // The answer is held back for 600 s while the wait below ends after 30, so only the abort
        // can finish this run in time.
        if (abort)
            query<IXmlRequestAbort>(sender)->Abort();
        EXPECT_TRUE(platform::waitFor(*query<IXmlRequestStatus>(sender)->GetDoneEvent(), 30s));
        return std::exchange(notices, {}).join(u' ');
    };
    // State 34 comes only with success. A failure goes from 16 straight to 17 and leaves its
    // reason in the parameters.
    EXPECT_EQ(run({}), "16 34 17");
    EXPECT_EQ(run({.status = 44}), "16 17 error_type=2 error_code=44");
    EXPECT_EQ(run({.status = 5}), "16 17 error_type=3 error_code=5");
    EXPECT_EQ(run({.delay = 600s}, true), "16 17 request_canceled=1");

    // A sender destroyed while its request runs must send no further notice, not even one already
    // on its way to the window.
    sender->Send(request());
    sender.reset();
    platform::waitFor({}, 0ms);
    EXPECT_EQ(notices, QStringList());
}

} // namespace
