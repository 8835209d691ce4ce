/*
 * Remembers which locations an engine didn't use and tells the user about them. A scan or a
 * TCheckSeLocation brings the state of a result page to MexLocationSetMode, which shows a notice
 * for a refusal, then records the state in the shared store and saves it. The notice's link
 * carries the whole notice as hex text; a click on it reaches openNotice through the store's
 * subscription and goes on to Posiprofile. The store is made by the first call of
 * SeLocationInfo(), and clicks are heard only from then on.
 */
#include "Posicore/scan/uZaraziCheckLocation.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/Engines.h"
#include "Posicore/Profile.h"
#include "Posiprofile/Posiprofile.h"
#include "core/Events.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqDataStore/uIdStoreTools.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QCoreApplication>
#include <QDir>
#include <mutex>

using namespace Qt::StringLiterals;
using namespace JXSEJobCmn;
using zqDataStore::IIdStore;

namespace Posicore {
namespace {

const QString linkScheme = u"ids://"_s;
// The two values of nfState. showNotice takes whatever isn't notOffered for a location that was
// not accepted.
const QString notOffered = u"dont_offered"_s, notAccepted = u"chng_failed"_s;

// Any number other than the two refusals, such as an odd one read from the file, counts as
// applied.
TSELocationState knownState(int state)
{
    return state == lsNotOffered || state == lsNotAccepted ? TSELocationState(state) : lsApplied;
}

void tellUser(const core::LogText &text, core::LogKind kind, const QString &data = {})
{
    zqVaxoUtils::MessageToMeX(u"Zarazi"_s, -1, text, kind | core::GoesWhenClicked, data);
}

// The channel carries other links too: one without the prefix, or with a rest that can't be read
// as a store, is passed over in silence.
void openNotice(const QString &link)
{
    const auto notice = zqDataStore::IdStore_Create();
    if (link.startsWith(linkScheme) && zqDataStore::IdStore_FromHex(notice, QStringView(link).sliced(linkScheme.size())))
        platform::exported<decltype(Posiprofile::SeLocationShow)>(u"Posiprofile"_s, "SeLocationShow")(notice);
}

// The tree goes from the engine's id to numbered entries, each with a text, a state and a day.
// Only refusals are kept, so a missing entry means lsApplied.
class TSeLocationInfo : public Object<ISeLocationInfo>
{
public:
    TSeLocationInfo() { Load(); }

    // Starts afresh from the file and so drops changes that weren't saved. If the file can't be
    // read, Clear() removes what may have come in, and the store starts empty.
    void Load() override
    {
        const std::lock_guard guard(m_lock);
        m_engines = zqDataStore::IdStore_Create();
        m_changed = false;
        if (!zqDataStore::IdStore_LoadFromFile(m_engines, fileName()))
            m_engines->Clear();
        const int today = JXSECmn::DayNumber(QDate::currentDate());
        for (const int engine : m_engines->GetIds()) {
            const auto entries = m_engines->GetChild(engine);
            for (const int id : entries->GetIds()) {
                // An entry of 10 days ago stays and one of 11 goes, as does one dated 11 days
                // ahead. This doesn't set m_changed, so the file keeps old entries until another
                // change is saved.
                if (std::abs(today - entries->GetChild(id)->GetValue(Day).toInt()) > keptDays) // ahead: the clock was wrong
                    entries->Delete(id);
            }
        }
    }

    void Save() override
    {
        const std::lock_guard guard(m_lock);
        if (!m_changed)
            return;
        QDir().mkpath(QFileInfo(fileName()).path());
        zqDataStore::IdStore_SaveToFile(m_engines, fileName(), {.tag = 6, .flags = 5});
        m_changed = false;
    }

    TSELocationState getState(int engine, const QString &location) const override
    {
        const std::lock_guard guard(m_lock);
        const auto entry = find(engine, location);
        return entry ? knownState(entry->GetValue(State).toInt()) : lsApplied;
    }

    void setState(int engine, const QString &location, int state) override
    {
        // lsApplied removes the entry. The same refusal in the same spelling changes nothing, not
        // even the day, so its age runs from when it was entered. Another state or letter case
        // rewrites the entry with today's day.
        const std::lock_guard guard(m_lock);
        auto entry = find(engine, location);
        if (knownState(state) == lsApplied) {
            if (!entry)
                return;
            entry->Detach();
        } else {
            if (entry && entry->GetValue(Text) == location && entry->GetValue(State) == state)
                return;
            if (!entry)
                entry = m_engines->GetChild(engine)->AddChild();
            entry->SetValue(Text, location);
            entry->SetValue(State, state);
            entry->SetValue(Day, JXSECmn::DayNumber(QDate::currentDate()));
        }
        m_changed = true;
    }

private:
    enum Field { Text = 1, State = 2, Day = 4 };
    static constexpr int keptDays = 10;

    static QString fileName() { return platform::programFile(u"CACHE/selocation.qds"_s); }
    // The caller must hold m_lock. Locking it here again would hang, as a std::mutex can't be
    // taken twice by one thread.
    Ref<IIdStore> find(int engine, const QString &location) const
    {
        for (const auto &[id, slot] : m_engines->GetChild(engine)->slots()) {
            if (slot.child && !slot.child->GetValue(Text).toString().compare(location, Qt::CaseInsensitive))
                return slot.child;
        }
        return {};
    }

    mutable std::mutex m_lock;
    Ref<IIdStore> m_engines;
    bool m_changed = false;
    // The handler uses no member of this object. Code 10 is the one that uVisitorAct.cpp calls
    // FollowLink on the same channel.
    const core::Subscription m_clicks{u"ui.notify.forms"_s, [](const auto &, int code, const QVariant &link) {
        if (code == 10)
            openNotice(link.toString());
    }};
};

void showNotice(const Ref<IIdStore> &notice)
{
    // Names, hint and location are put into HTML, so they are escaped first; a location with an
    // ampersand or an angle bracket would otherwise break the markup.
    const auto info = JXSECmn::getSesInfo()->GetChild(notice->GetValue(nfEngine).toInt());
    const QString engine = info->GetValue(0).toString().toHtmlEscaped(), hint = info->GetValue(1).toString().toHtmlEscaped();
    const QString location = notice->GetValue(nfLocation).toString().toHtmlEscaped();
    QString html = notice->GetValue(nfState) == notOffered
        ? tr("<p>Search results will be requested for the default location because the specified location cannot be set.</p>")
            + u"<p>%1: <b>%2</b></p>"_s.arg(engine, location)
        : tr("<p>Search results will be requested for the default location because %1 shows no results for <b>%2.</b></p><p>Please correct "
             "the spelling or use an alternative name for the location.</p><p>%1: %3</p>").arg(engine, location, hint);
    // The link holds the complete notice, so a click needs no lookup of what was shown: openNotice
    // rebuilds it from the text.
    if (notice->GetValue(nfProject).toInt())
        html += u"<p><a href=\"%1\">%2</a></p>"_s.arg(linkScheme + zqDataStore::IdStore_ToHex(notice), tr("Change the location"));
    tellUser(core::withLinks(html), core::LogWarning);
}

} // namespace

Ref<ISeLocationInfo> SeLocationInfo()
{
    // The first call reads the file and subscribes to clicks. C++ initialises a local static once,
    // even when several threads arrive together.
    static const Ref<ISeLocationInfo> info = std::make_shared<TSeLocationInfo>();
    return info;
}

void MexLocationSetMode(const TLocationOwner &owner, int engine, int state, const QString &location)
{
    // An applied location gives no notice but still goes to setState below, which clears an
    // earlier refusal. Calling Save() each time costs little, since it returns at once if nothing
    // has changed.
    if (knownState(state) != lsApplied) {
        const auto notice = zqDataStore::IdStore_Create();
        notice->SetValue(nfState, state == lsNotOffered ? notOffered : notAccepted);
        notice->SetValue(nfProject, owner.project);
        notice->SetValue(nfReport, owner.report);
        notice->SetValue(nfProfile, owner.profile);
        notice->SetValue(nfEngine, engine);
        notice->SetValue(nfLocation, location);
        showNotice(notice);
    }
    SeLocationInfo()->setState(engine, location, state);
    SeLocationInfo()->Save();
}

void MexLocationContinue(const Ref<IIdStore> &notice)
{
    showNotice(notice);
}

void TCheckSeLocation::Start(const TLocationOwner &owner, const QList<TSELocation> &locations)
{
    // A probe with one phrase and one result: only the page's LocationState matters, not what was
    // found.
    TSEWorkStartData start;
    start.ToolId = toolRankings;
    start.Locations = locations;
    start.Phrases = {u"money"_s};
    start.ByPages = false;
    start.Results = 1;
    start.MainThreadEvents = true;
    // owner and locations are copied into the handler, because pages arrive after Start() has
    // returned. The first page settles the matter, hence stop. A location index out of range gives
    // an empty text, not a crash.
    m_job.OnReceivePage = [owner, locations](qintptr, int, const auto &, const TSEDataRecord &page, bool &stop) {
        stop = true;
        MexLocationSetMode(owner, page.SeId, page.LocationState, locations.value(page.LocationIndex).Text);
    };
    // A failed task with code 0 or 503 is told to the user, one with 204 isn't.
    m_job.OnProgress = [](qintptr, int task, const TSEWorkProgressRecord &progress) {
        // A page that was answered but not understood is no trouble of the connection.
        if (const auto &detail = progress.Details[task]; detail.State == tsFailed && (detail.ErrorCode < 200 || detail.ErrorCode >= 300))
            tellUser(detail.ErrorMessage, core::LogError, u"connection.test"_s);
    };
    m_job.OnShowMsg = [](qintptr, const QString &text) { tellUser(text, core::LogError); };
    // OnFinish is looked up when the job ends, so it may also be set after Start().
    m_job.OnFinish = [this](qintptr) {
        if (OnFinish)
            OnFinish();
    };
    m_job.Start(start);
}

void TCheckSeLocation::Run(const TLocationOwner &owner, const QList<TSELocation> &locations)
{
    // The object owns itself until the check ends or the program quits. It uses deleteLater()
    // because OnFinish is called from within m_job, which a plain delete would destroy while its
    // handler is still running. QObject is a base for that and for the connection.
    struct Running : QObject, TCheckSeLocation
    {
    };
    const auto check = new Running;
    check->OnFinish = [check] { check->deleteLater(); };
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, check, &QObject::deleteLater);
    check->Start(owner, locations);
}

} // namespace Posicore
