/*
 * Fills a pick list with search engines and up to two link services, and moves its checks between
 * the list and a profile. The constructor builds the rows and reads the services' settings through
 * their providers; Load() then sets the checks, and Save() stores settings, favorites and profile
 * parameters before it tries the accounts. A service's settings live in one store that loading,
 * the Configure dialog, the error marks and saving share, so what the dialog changes reaches the
 * provider only in Save(). Changes end in changed(), which renews the marks and tells the owner.
 */
#include "Refprofile/uSEFrame.h"
#include "Pickframe/Pickframe.h"
#include "platform/network/Urls.h"
#include "platform/threads/Worker.h"
#include "Refcore/DezariScanTypesUnit.h"
#include "core/Coreinst.h"
#include "core/Log.h"
#include "zqDialogUtils/Waiting.h"
#include "zqVaxoUtils/uzqTools.h"

using namespace Qt::StringLiterals;
using namespace Refcore;
using namespace zqScanUtils;
using Pickframe::IFrameItem;

namespace Refprofile {
namespace {

const QString favoritesName = QStringLiteral("SEFavorites");

// Rows are ordered by it first: the three main engines, however they are asked, then the others, then the services.
QString tagOf(int engine)
{
    // The tags are compared as text, which single digits keep in order: -1604 and -11107 both get
    // "0", an engine that isn't in this table "8", a service "9".
    static const QHash<int, int> leading{{-1604, 0}, {-11107, 0}, {-1415, 1}, {-11108, 1}, {-1381, 2}, {-11109, 2}};
    return QString::number(leading.value(engine, IsUrlApi(engine) ? 9 : 8));
}

void logFailure(const zqDataStore::IIdStore &answer)
{
    // Cancelling is the user's choice, not an error worth a log entry.
    if (answer.GetValue(ukResult).toInt() != urCancelled)
        zqVaxoUtils::MessageToMeX("Dezari", -1, answer.GetValue(ukError).toString(), core::LogError);
}

} // namespace

bool TSEFrame::Service::isChecked() const
{
    // Without rows this is false, so a service that wasn't added never counts as checked.
    return std::ranges::any_of(rows, &IFrameItem::Checked);
}

TSEFrame::TSEFrame(const TSEFrameOptions &options)
    : m_options(options), m_list(core::manager<Pickframe::IPickframeFactory>(u"Pickframe"_s)->CreateFrame())
{
    setLayout(zqStSkinCtrls::fill(zqStSkinCtrls::column({m_list})));
    setOptions();
    addEngines();
    // A service that isn't added keeps a null provider, null settings and no rows. Load(), Save()
    // and isUnconfigured() rely on that to pass over it.
    if (!options.Majestic.isEmpty())
        addService(m_index, upIndex, {seIndexHistoric, seIndexFresh});
    if (options.Gwt)
        addService(m_webmaster, upWebmasterTools, {seWebmasterTools});
    JXSECmn::TFib fib(u"SEDATA"_s);
    // The list as read is kept, so that Save() can tell whether the user has changed it.
    m_list->SetFavorites(m_favorites = db_GetVarList(fib, favoritesName));
    m_list->SetMethod(u"events://onchange"_s, std::function([this] { changed(); }));
    // With equal tags the result is left as it came. "0" against "8" gives a negative order, which
    // type 2 turns positive.
    m_list->SetMethod(u"events://item_compare"_s, std::function([](const IFrameItem &a, const IFrameItem &b, int, int type, int &result) {
        if (const int order = a.Values[u"tag"_s].compare(b.Values[u"tag"_s]))
            result = type == 2 ? -order : order;
    }));
    m_list->SetMethod(u"events://action_click"_s, std::function([this](IFrameItem &item) { Configure(item.Id.toInt()); }));
    m_list->Initialize();
    setFocusProxy(findChild<QWidget *>("SelectTree"));
}

void TSEFrame::setOptions()
{
    const QVariantMap options{{"show.favorites", false}, {"select.mode", 2}, {"imagelist", QVariant::fromValue(JXSECmn::getSesImages())},
        {"column.names", tr(R"("Search engine","Country","Language")")}, {"columns.width", "250,120,120"}, {"init.sort", 1},
        {"groups.expanded", true}, {"favorite.columns", tr("Country,Language")},
        {"favorite.Language", "English,-,Dutch,French,German,Italian,Spanish,Russian"},
        {"favorite.Country", "USA,-,Australia,Canada,Germany,Netherlands,Spain,UK,Russia"},
        {"fav.other_name.Language", tr("Other languages")}, {"fav.other_name.Country", tr("Other countries")}};
    for (const auto &[name, value] : options.asKeyValueRange())
        m_list->SetValue(u"option://"_s.append(name), value);
}

void TSEFrame::addEngines()
{
    const auto engines = JXSECmn::getSesInfo();
    const auto info = [&](int engine, int field) { return engines->GetChild(engine)->GetValue(field).toString(); };
    const QList<int> ids = LinkEngineIds();
    for (const int id : ids) {
        // The count includes the engine itself, so 1 means that no other offered engine has the
        // same field 6.
        const bool isAlone = std::ranges::count(ids, info(id, 6), [&](int other) { return info(other, 6); }) == 1; // needs no group
        IFrameItem &row = *m_list->NewItem();
        row.Id = QString::number(id);
        row.Caption = info(id, 0);
        // Field 5 belongs under "Country" and field 4 under "Language", as setOptions() orders the
        // columns.
        row.Values = {{"hint", info(id, 1)}, {"image", info(id, 2)}, {"column1_data", info(id, 5)}, {"column2_data", info(id, 4)},
            {"group", isAlone ? QString() : info(id, 6)}, {"tag", tagOf(id)}};
    }
}

void TSEFrame::addService(Service &service, int provider, const QList<int> &sources)
{
    service = {UrlApiMgr()->Provider(provider), zqDataStore::IdStore_Create()};
    // No rows then, but the null provider stays visible to Load(), which puts the service's
    // checked ids aside instead of losing them.
    if (!service.provider)
        return;
    service.settings->SetValue(ukCommand, int(ucLoadSettings));
    if (provider == upWebmasterTools)
        service.settings->SetValue(ukId, m_options.ProjectGlobalId);
    // A failed load is logged and the rows are offered all the same; an account that is missing is
    // marked once a row is checked, and can be entered by Configure().
    if (!service.provider->Execute(service.settings))
        logFailure(*service.settings);
    for (const int source : sources) {
        IFrameItem &row = *service.rows.emplace_back(m_list->NewItem());
        row.Id = QString::number(source);
        row.Caption = SourceName(source);
        row.Values = {{"image", "-1"}, {"column1_data", tr("International")}, {"column2_data", tr("English")}, {"tag", tagOf(source)},
            {"c_action_link", tr("Configure")}};
    }
}

void TSEFrame::Load(const QStringList &profile)
{
    QStringList checked;
    // Load() may be called again, and ids of an earlier profile must not get into this one.
    m_unlisted.clear();
    const QList<int> offered = LinkEngineIds();
    for (const int id : JXSECmn::StringToIdsArray(GetProfileParam(profile, "SEsChecked"))) {
        // A service is left out if it can be asked but has no provider here, an engine if it is
        // neither offered nor a rank. With an empty Majestic option, for instance, a checked
        // seIndexFresh that can be asked goes to m_unlisted, and Save() writes it back.
        const bool isLeftOut = IsUrlApi(id) ? CanAskSource(id) && !(id == seWebmasterTools ? m_webmaster : m_index).provider
                                            : !offered.contains(id) && !SeIsRank(id);
        (isLeftOut ? m_unlisted : checked) += QString::number(id);
    }
    m_list->SetChecked(checked);
    m_list->SetShowOnlyChecked(GetProfileParam(profile, "SECheckedStatus") == u"1");
    changed();
}

int TSEFrame::CheckedCount() const
{
    return m_list->GetValue(u"property://checked.count"_s).toInt();
}

int TSEFrame::UnconfiguredCount() const
{
    // Adds two bools, so it counts services and not rows: with both rows of the index checked and
    // no secret it gives 1.
    return isUnconfigured(m_index) + isUnconfigured(m_webmaster);
}

bool TSEFrame::CheckedOnly() const
{
    return m_list->GetShowOnlyChecked();
}

void TSEFrame::SetCheckedOnly(bool only)
{
    m_list->SetShowOnlyChecked(only);
}

bool TSEFrame::isUnconfigured(const Service &service) const
{
    const auto lacks = [&](TUrlKey key) { return service.settings->GetValue(key).toString().isEmpty(); };
    // The check for rows comes first, as a service that wasn't added has no settings to look into.
    // The index needs a secret only, the webmaster tools a login too.
    return service.isChecked() && (lacks(ukSecret) || (&service == &m_webmaster && lacks(ukLogin)));
}

void TSEFrame::changed()
{
    for (const Service *service : {&m_index, &m_webmaster}) {
        // Rows of a service share one account, so both rows of the index are marked even if only
        // one of them is checked.
        for (IFrameItem *row : service->rows)
            row->Values[u"c_action_link_err"_s] = isUnconfigured(*service) ? u"err"_s : QString();
    }
    m_list->Refresh();
    if (OnChange)
        OnChange();
}

// Any source but seWebmasterTools is taken for the index. The service must have a provider, which
// the dialogs get by reference; rows exist only for services that have one.
void TSEFrame::Configure(int source)
{
    const bool isIndex = source != seWebmasterTools;
    const Service &service = isIndex ? m_index : m_webmaster;
    zqDataStore::IIdStore &settings = *service.settings;
    // `usual` supplies the limit and the days to keep where the settings have none, so it must be
    // declared before `before`.
    const TSourceSettings usual, before{settings.GetValue(ukLogin).toString(), settings.GetValue(ukSecret).toString(),
        settings.GetValue(ukCount, usual.Limit).toInt(), settings.GetValue(ukKeepDays, usual.KeepDays).toInt()};
    std::unique_ptr<TSourceCfg> dialog;
    if (isIndex)
        dialog.reset(new TMajesticCfg(SourceName(source), before, *service.provider, !m_options.Majestic.compare(u"count", Qt::CaseInsensitive)));
    else
        dialog.reset(new TGwtCfg(SourceName(source), before, *service.provider));
    if (dialog->exec() != QDialog::Accepted)
        return;
    // Changes the store in memory only; Save() hands it to the provider.
    settings.SetValue(ukSecret, dialog->Settings.Secret);
    settings.SetValue(ukKeepDays, dialog->Settings.KeepDays);
    if (isIndex)
        settings.SetValue(ukCount, dialog->Settings.Limit);
    else
        settings.SetValue(ukLogin, dialog->Settings.Login);
    changed();
}

// Settings, favorites and the profile's parameters are written before the accounts are tried, so
// `profile` is filled in and the settings are stored even when the result is Failed or
// VerificationCancelled.
TSEFrame::TSaved TSEFrame::Save(QStringList &profile)
{
    bool isKept = true;
    for (const Service *service : {&m_index, &m_webmaster}) {
        if (!service->provider)
            continue;
        service->settings->SetValue(ukCommand, int(ucSaveSettings));
        // One service that can't be stored doesn't keep the other from being stored; the failure
        // is remembered for the result.
        if (!service->provider->Execute(service->settings)) {
            logFailure(*service->settings);
            isKept = false;
        }
    }
    if (const QStringList favorites = m_list->GetFavorites(); favorites != m_favorites) {
        JXSECmn::TFib fib(u"SEDATA"_s);
        db_SetVarList(fib, favoritesName, m_favorites = favorites);
    }
    // Ids put aside by Load() are appended, so that editing a profile doesn't drop them: 3 and 5
    // checked with 8 put aside give "3,5,8".
    SetProfileParam(profile, "SEsChecked", (m_list->GetChecked() + m_unlisted).join(u','));
    SetProfileParam(profile, "SECheckedStatus", CheckedOnly() ? "1" : "0");

    // Both accounts are tried, whatever the first gives. Failed outranks VerificationCancelled: a
    // cancelled verification with a failed index gives Failed.
    const TSaved webmaster = checkWebmasterTools(), index = checkIndex();
    return !isKept || webmaster == Failed || index == Failed ? Failed : webmaster;
}

// Runs the request on a worker while this thread goes on serving messages, which lets the user
// press Cancel. The outcome is left in `request` for the caller. The worker uses locals by
// reference, so the wait must end before they go.
bool TSEFrame::validate(int number, const Store &request)
{
    const Ref<IUrlApi> provider = UrlApiMgr()->Provider(number); // one that was cancelled stays so
    bool isValid = false;
    const zqDialogUtils::TWaiting waiting(*this, tr("Validating your credentials... Please wait."), tr("Cancel"), [&] { provider->Cancel(); });
    platform::Worker asking([&](platform::Worker &) { isValid = provider->Execute(request); });
    asking.wait({}, platform::Serve::Messages);
    // An exception leaves isValid false but may leave an older ukResult in the request. Without
    // urFailed here, a urVerifyAccount of the previous round could send checkWebmasterTools()
    // round again.
    if (!asking.error().isEmpty()) {
        request->SetValue(ukResult, int(urFailed));
        request->SetValue(ukError, asking.error());
    }
    if (!isValid)
        logFailure(*request);
    return isValid;
}

TSEFrame::TSaved TSEFrame::checkWebmasterTools()
{
    // Nothing to try: a missing account is reported by UnconfiguredCount() and doesn't make saving
    // fail.
    if (!m_webmaster.isChecked() || isUnconfigured(m_webmaster))
        return Saved;
    const Store request = zqDataStore::IdStore_Create();
    request->SetValue(ukCommand, int(ucCheckAccount));
    request->SetValue(ukSite, m_options.ProjectUrl);
    for (const TUrlKey key : {ukLogin, ukSecret})
        request->SetValue(key, m_webmaster.settings->GetValue(key));
    for (const int key : {69, 70}) // the provider's own switches of this check
        request->SetValue(key, 1);
    // Tries again after each accepted verification dialog, with the same request, until the
    // account passes, fails for another reason or the user cancels.
    while (!validate(upWebmasterTools, request)) {
        if (request->GetValue(ukResult).toInt() != urVerifyAccount)
            return Failed;
        const auto text = [&](TUrlKey key) { return request->GetValue(key).toString(); };
        if (TfrmVerifyAccount(text(ukServiceName), platform::readableUrl(text(ukSite)), text(ukVerifyHint)).exec() != QDialog::Accepted)
            return VerificationCancelled;
    }
    return Saved;
}

TSEFrame::TSaved TSEFrame::checkIndex()
{
    if (!m_index.isChecked())
        return Saved;
    // Works on a clone, so that the command, the 0 days and the site don't get into the settings
    // that Configure() shows and Save() stores.
    const Store request = m_index.settings->Clone();
    request->SetValue(ukCommand, int(ucCounts));
    request->SetValue(ukKeepDays, 0);
    request->SetValue(ukIndex, 1);
    request->SetValue(ukSite, m_options.ProjectUrl);
    request->GetChild(ukWork)->SetValue(0, m_options.ProjectUrl);
    return validate(upIndex, request) ? Saved : Failed;
}

} // namespace Refprofile
