/*
 * Fetches online reports, from the storage or from the service, and runs such fetches in the
 * background for a window. FetchReport() finds the report's definition, hashes the question, tries
 * the cache and only then sends a package through Exchange(). A Sender gives each request a Run
 * with its own thread, which calls FetchReport() and posts its end to a relay object, so that the
 * window hears of it on its own thread. The request object carries both the options in and the
 * results out.
 */
#include "Sessionxml/Requests.h"
#include "Sessionxml/xmlPackages.h"
#include "core/Coreinst.h"
#include "core/NamedParams.h"
#include "framework/contracts/XmlStorage.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include "zqUtils/CommaText.h"
#include "zqxml/XmlUtils.h"
#include <thread>

namespace Sessionxml {

using zqxml::TXmlDocument, zqxml::TXmlNode;

namespace {

// A "value" attribute wins even when it is empty; the request is asked only where the attribute is
// absent. Both package() and RequestHash() go through here, so the hash describes what is sent.
QString valueOf(TXmlNode param, const core::INamedParams &request)
{
    return param.AttributeExists("value") ? param.GetAttrValue("value") : request.GetValue(param.GetAttrValue("name")).toString();
}

TXmlDocument package(TXmlNode definition, const core::INamedParams &request)
{
    const TXmlNode wanted = definition.FirstElement("request");
    const TXmlDocument made = NewRequest(wanted.GetAttrValue("command"));
    for (const TXmlNode &param : wanted.Elements("param")) {
        TXmlNode sent = PackageCommand(made).AppendElement("param");
        sent.SetAttrValue("name", param.GetAttrValue("name"));
        sent.SetAttrValue("value", valueOf(param, request));
    }
    return made;
}

// Only the first '=' of a field divides it: "a=1,b=x=y" becomes "&a=1&b=x=y". A field without one
// is sent with an empty value.
QString commandLine(const core::INamedParams &request)
{
    TParams fields;
    for (const QString &field : zqUtils::SplitCommaText(request.GetValue("sessionxml://command_line").toString()))
        fields.Add(field.section(u'=', 0, 0), field.section(u'=', 1));
    return fields;
}

// Whole answers, under a key of their own: others keep what they have made of one under the bare hash.
class Cache
{
public:
    // With no_cache the storage stays null, and that alone makes load() find nothing and store()
    // do nothing.
    Cache(const core::INamedParams &request, const QString &hash)
        : m_storage(request.GetValue("sessionxml://no_cache").toBool() ? nullptr : core::manager<xmlStorage::IXmlStorage>("xmlStorage")),
          m_key{{"project::localid", request.GetValue("project::localid")}, {"report::plugin", request.GetValue("report::plugin")}, {"answer", hash}}
    {
    }
    TXmlDocument load()
    {
        try {
            const auto stored = m_storage ? m_storage->Load(m_key) : std::nullopt;
            m_created = stored ? stored->Created : QDateTime();
            return stored ? TXmlDocument::CreateFromDoc(stored->Data) : TXmlDocument();
        } catch (const Exception &) {
            return {}; // the service has it
        }
    }
    QDateTime created() const { return m_created; } // what was loaded
    void store(const TXmlDocument &answer) const
    {
        // An answer that reports a fault isn't kept, so the same question goes to the service
        // again next time.
        if (m_storage && answer && !PackageFault(answer))
            platform::attempt([&] { m_storage->Store(m_key, answer.SaveToDoc()); }); // the answer is here all the same
    }

private:
    const Ref<xmlStorage::IXmlStorage> m_storage;
    const QVariantMap m_key;
    QDateTime m_created;
};

// Everything but Abort() belongs to the window's thread, so m_runs needs no lock. A worker touches
// its own Run and the relay's handle, not the Sender, which may be gone before the worker ends.
class Sender : public Object<IXmlRequestManager, IXmlRequestStatus, IXmlRequestAbort>
{
public:
    explicit Sender(platform::Handle window) : m_window(window)
    {
        // The message's number is the notice's state and wParam the address of the Run. That
        // address holds because m_runs keeps the Run until its Finished message is handled.
        platform::handleMessages(&m_relay, [this](const platform::Message &message) {
            tell(reinterpret_cast<Run *>(message.wParam), TRequestNotice::State(message.id));
            return 0;
        });
    }
    ~Sender() override
    {
        // All are told to stop before the first wait, so they wind down side by side. Each wait
        // lasts two seconds at most.
        for (const auto &run : std::as_const(m_runs))
            run->stop.request_stop();
        for (const auto &run : std::as_const(m_runs)) {
            // One that waits for the user to log on can't end while we stand above that dialog. It needs nothing of ours.
            platform::waitFor(run->ended, std::chrono::seconds(2), platform::Serve::Calls) ? run->thread.join() : run->thread.detach();
            // No Finished notice will come to set this event, so whoever waits for it is released
            // here.
            run->done->set();
        }
    }

    bool IsBusy() const override { return !m_done->isSet(); }
    std::shared_ptr<platform::Event> GetDoneEvent() const override { return m_done; }

    void Send(const TRequestParams &request) override
    {
        const auto run = std::make_shared<Run>();
        run->request = request;
        m_done = run->done;
        m_runs.append(run);
        {
            const std::lock_guard lock(m_mutex);
            // The former run is stopped and its source replaced in one step, so Abort() on another
            // thread meets either the old run or the new one. The first time, the source replaced
            // belongs to no run.
            std::exchange(m_stop, run->stop).request_stop();
        }
        const platform::Handle relay = platform::handleOf(&m_relay);
        platform::postMessage(relay, TRequestNotice::Started, qintptr(run.get()));
        // The copy of the shared pointer keeps the Run alive even after the thread is detached.
        // Finished is posted rather than sent, so tell() can't join before this assignment is
        // done.
        run->thread = std::thread([run, relay] {
            run->fetch();
            platform::postMessage(relay, TRequestNotice::Finished, qintptr(run.get()));
            run->ended.set();
        });
    }

    void Abort() override
    {
        const std::lock_guard lock(m_mutex);
        m_stop.request_stop();
    }

private:
    // The worker fills in blocks, error and errorType; the window's thread reads them only after
    // join(), so they have no lock. The thread must be joined or detached before the last
    // reference goes, or std::thread ends the program.
    struct Run
    {
        TRequestParams request;
        TXmlBlocks blocks;
        std::optional<ESessionError> error;
        RequestErrorType errorType = SessionFailed;
        std::stop_source stop;
        std::thread thread;
        platform::Event ended{platform::Event::Manual};
        const std::shared_ptr<platform::Event> done = std::make_shared<platform::Event>(platform::Event::Manual);

        void fetch()
        {
            // An exception that left the thread function would end the program, so the last
            // handler takes whatever remains. The refusal is caught first because it derives from
            // ESessionError; only its number and text are kept, not its answer.
            try {
                blocks = FetchReport(request, stop.get_token());
            } catch (const ESessionportCommandAbort &refused) {
                error = refused;
                errorType = CommandRefused;
            } catch (const ESessionError &failed) {
                error = failed;
            } catch (...) {
                error = ESessionError(zqVaxoCtrls::ssClientError, platform::currentExceptionText());
            }
        }
    };

    void tell(const Run *which, TRequestNotice::State state)
    {
        const auto send = [window = m_window](const TRequestNotice &notice) {
            platform::sendMessage(window, WM_REQUESTNOTICE, RequestNoticeTag, qintptr(&notice));
        };
        if (state == TRequestNotice::Started)
            return send({state, which->request});
        // Taken out of the list, the Run lives on in this local pointer, even if a handler below
        // lets go of the Sender.
        const auto run = m_runs.takeAt(std::find_if(m_runs.begin(), m_runs.end(), [&](const auto &r) { return r.get() == which; }) - m_runs.begin());
        run->thread.join();
        // A stop counts even when it comes after the answer: the run is then reported as
        // cancelled, its blocks are withheld and its error isn't told.
        const bool canceled = run->stop.stop_requested(), failed = !canceled && run->error;
        run->request->SetValue("sessionxml://request_canceled", canceled);
        run->request->SetValue("sessionxml://transport_error", failed);
        // Empty values wipe what an earlier run may have left in the same request.
        run->request->SetValue("sessionxml://error_type", failed ? QVariant(int(run->errorType)) : QVariant());
        run->request->SetValue("sessionxml://error_code", failed ? run->error->number() : QVariant());
        run->request->SetValue("sessionxml://error_message", failed ? run->error->text() : QVariant());
        run->done->set(); // first, for a handler that waits for it; others wake when the handlers have returned
        // The handler of Data may release the Sender, and then Finished must not follow. The
        // lambda has its own copy of the window's handle, so it reads no member.
        const auto alive = weak_from_this();
        if (!canceled && !run->blocks.All().isEmpty())
            send({TRequestNotice::Data, run->request, &run->blocks});
        if (!alive.expired())
            send({TRequestNotice::Finished, run->request});
    }

    const platform::Handle m_window;
    QObject m_relay;
    QList<std::shared_ptr<Run>> m_runs; // whose end the window hasn't heard of
    // Set from the start, so that a Sender that has sent nothing isn't busy.
    std::shared_ptr<platform::Event> m_done = std::make_shared<platform::Event>(platform::Event::Manual, true);
    std::mutex m_mutex; // of m_stop
    std::stop_source m_stop;
};

} // namespace

QString RequestHash(TXmlNode definition, const core::INamedParams &request)
{
    const TXmlNode wanted = definition.FirstElement("request");
    // A later `param` of the same name replaces the earlier one, and one called "name" replaces
    // the command.
    QHash<QString, QString> values{{"name", wanted.GetAttrValue("command")}};
    for (const TXmlNode &param : wanted.Elements("param"))
        values[param.GetAttrValue("name")] = valueOf(param, request);
    QStringList lines;
    // Empty values are left out, so an empty `param` hashes like an absent one. The command "stat"
    // with b=2 and an empty a gives "b=2\r\nname=stat\r\n". The sort is needed because a QHash has
    // no fixed order.
    for (const auto &[name, value] : values.asKeyValueRange()) {
        if (!value.isEmpty())
            lines += name + u'=' + value + "\r\n";
    }
    lines.sort(Qt::CaseInsensitive);
    return lines.isEmpty() ? QString() : platform::md5Text(lines.join(u"").toUtf8());
}

TXmlBlocks FetchReport(const TRequestParams &request, std::stop_token stop)
{
    const auto option = [&](const char *name) { return request->GetValue(QLatin1String("sessionxml://") + QLatin1String(name)); };
    const QString id = request->GetValue("report_id").toString(), block = option("report_block").toString();
    const auto definitions = option("request_doc").value<TXmlDocument>();
    const TXmlNode definition = definitions.GetRootNode().EvalSingleNode(zqxml::xmlfmt(u"//*[@id=\"%s\"][request]", {id}));
    if (!definition)
        throw Exception(tr("The online report %1 is not defined.").arg(id));
    const QString hash = RequestHash(definition, *request);
    request->SetValue("sessionxml://request_hash", hash);
    // Cleared before the cache is tried, so that a hit or a failure doesn't show the lines of an
    // earlier answer.
    request->SetValue("sessionxml://server.answer", QStringList());

    Cache cache(*request, hash);
    TXmlBlocks blocks;
    // With ignore_cache and only_cache together, neither the storage nor the service is asked, and
    // the result is empty.
    if (const TXmlDocument kept = option("ignore_cache").toBool() ? TXmlDocument() : cache.load()) {
        request->SetValue("report::created_date", cache.created());
        blocks.Add(block, kept);
        return blocks;
    }
    if (option("only_cache").toBool())
        return {};
    blocks.Add(block, package(definition, *request));
    const TXmlAnswer answer = Exchange(option("command").toString(), blocks, commandLine(*request), {stop, option("unattended").toBool()});
    request->SetValue("sessionxml://server.answer", answer.lines.Lines());
    if (!answer.blocks.Find(block))
        throw ESessionError(zqVaxoCtrls::ssNetworkError, tr("The Datacenter's answer holds no report."));
    request->SetValue("report::created_date", QDateTime::currentDateTime());
    // Only the named block is stored, so a later hit returns that one alone, while a fresh answer
    // returns all its blocks.
    cache.store(answer.blocks.Find(block));
    return answer.blocks;
}

Ref<IXmlRequestManager> NewRequestSender(platform::Handle window)
{
    return std::make_shared<Sender>(window);
}

} // namespace Sessionxml
