/*
 * Gathers the mirrors and the repeatedly checked keywords of the projects and writes them as
 * import requests in JSON. Prepare has to run first: it empties the map and fills it by project id
 * from the stored scans, and CheckProject and GetExportText then just read it. Nothing locks the
 * map, so calls mustn't overlap. Address and notes are read from the project when the text is
 * made, not in Prepare.
 */
#include "Posiexport/ProjectExport.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Posicore/ProjectStore.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include <QJsonArray>
#include <QJsonDocument>

using namespace Qt::StringLiterals;
using namespace Posicore;

namespace Posiexport {
namespace {

// The service wants the members in its own order, which QJsonObject doesn't keep.
QByteArray json(const QJsonValue &value)
{
    // The value is wrapped in an array to make a document of it, and the brackets are cut off
    // again: ["a"] becomes "a", with its quotes and escapes intact.
    return QJsonDocument(QJsonArray{value}).toJson(QJsonDocument::Compact).sliced(1).chopped(1);
}

QStringList chosenKeywords(const TProjectStore &store, const QList<TPhrase> &keywords, const TExportOptions &options, std::stop_token stop)
{
    QHash<int, int> asked;
    store.ForEachDay(repMySite, options.days ? QDate::currentDate().addDays(-*options.days) : QDate(), {}, [&](const TDayResults &day) {
        // Engines and days count alike, so a keyword asked on two engines in one day reaches a
        // repeat of 2.
        for (const TQueryResult &query : day.Queries)
            ++asked[query.Keyword];
    }, stop);
    QStringList chosen;
    for (const TPhrase &keyword : keywords) {
        // Takes keywords in document order until the limit is reached; one without queries counts
        // as 0.
        if (chosen.size() < options.keywords && keyword.Active && asked.value(keyword.Id) >= options.repeat)
            chosen += keyword.Text;
    }
    return chosen;
}

class TExportManager2 : public core::TBaseManager<IProjectExportManager>
{
public:
    void Prepare(const TExportOptions &options, std::stop_token stop) override
    {
        Clear();
        for (const auto &project : core::SiteManager()->Projects()) {
            // After a stop request the remaining projects get no store and are skipped, while
            // entries added earlier stay.
            if (const auto store = stop.stop_requested() ? std::nullopt : TProjectStore::Find(project->GetUrl()))
                add(project->GetId(), *store, options, stop);
        }
    }

    void Clear() override { m_projects.clear(); }
    bool CheckProject(const core::ISiteGeneric &project) const override { return m_projects.contains(project.GetId()); }

    QByteArray GetExportText(const QList<Ref<core::ISiteGeneric>> &projects) const override
    {
        QByteArrayList entries;
        for (const auto &project : projects) {
            const auto found = m_projects.find(project->GetId());
            if (found == m_projects.end())
                continue;
            entries += R"({"method":"import_project","data":{"domain":)" + json(project->GetUrl()) + R"(,"notes":)" + json(project->GetDescription())
                + R"(,"mirrors":)" + json(Crawlcommon::CommaText(found->mirrors)) + R"(,"keywords":)" + json(QJsonArray::fromStringList(found->keywords)) + "}}";
        }
        return '[' + entries.join(',') + ']';
    }

private:
    struct Upload
    {
        QStringList mirrors, keywords;
    };

    void add(int project, const TProjectStore &store, const TExportOptions &options, std::stop_token stop)
    {
        const TProfileDocument document = store.ProfileLoad();
        const auto profile = document.CurrentProfile(repMySite);
        const QStringList keywords = profile ? chosenKeywords(store, document.Keywords(), options, stop) : QStringList();
        // Without keywords no entry is made, so CheckProject denies the project and GetExportText
        // passes over it.
        if (!keywords.isEmpty())
            m_projects[project] = {profile->Mirrors, keywords};
    }

    QHash<int, Upload> m_projects;
};

} // namespace
} // namespace Posiexport

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Posiexport::TExportManager2>();
}
