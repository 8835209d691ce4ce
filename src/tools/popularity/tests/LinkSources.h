// Providers of back-links, for as long as this lives. Change its fields only between scans.
#pragma once
#include "zqScanUtils/PageLinks.h"

// Puts its own providers in the places of the index and the webmaster tools. A test sets what they
// should answer, and finds in the maps what a settings page has saved through them.
struct LinkSources
{
    QMap<QString, QList<zqScanUtils::TPageLink>> links; // the index's, by target; the historic one counts each twice
    QStringList pages;                                  // the webmaster tools'
    QList<int> results;                                 // of the next questions; then they succeed
    QMap<int, QString> logins, secrets;                 // as they are saved, by provider

    LinkSources()
    {
        // Providers are made by the registered function and hold just a reference to this object,
        // so whatever has to last from one question to the next is kept here.
        for (const int number : {zqScanUtils::upIndex, zqScanUtils::upWebmasterTools})
            zqScanUtils::UrlApiMgr()->SetProvider(number, [this, number] { return std::make_shared<Provider>(*this, number); });
    }
    ~LinkSources()
    {
        // The registered functions point to this object, so they have to be gone before it is.
        for (const int number : {zqScanUtils::upIndex, zqScanUtils::upWebmasterTools})
            zqScanUtils::UrlApiMgr()->SetProvider(number, {});
    }

private:
    struct Provider : Object<zqScanUtils::IUrlApi>
    {
        Provider(LinkSources &sources, int number) : sources(sources), number(number) {}
        void Cancel() override {}
        Ref<zqDataStore::IIdStore> Settings() const override { return zqDataStore::IdStore_Create(); }
        // Writes its answer into the request itself. Questions about settings or the logo use up
        // none of the waiting results.
        bool Execute(const Ref<zqDataStore::IIdStore> &request) override
        {
            using namespace zqScanUtils;
            const int command = request->GetValue(ukCommand).toInt();
            int result = urDone;
            if (command == ucLoadSettings) {
                request->SetValue(ukLogin, sources.logins.value(number));
                request->SetValue(ukSecret, sources.secrets.value(number));
            } else if (command == ucSaveSettings) {
                sources.logins[number] = request->GetValue(ukLogin).toString();
                sources.secrets[number] = request->GetValue(ukSecret).toString();
            } else if (command != ucLogo) {
                result = sources.results.isEmpty() ? urDone : sources.results.takeFirst();
                // The links are filled in even if the result taken before is a failure.
                answer(*request, command);
            }
            request->SetValue(ukResult, result);
            // Set on success too, so its presence says nothing about a failure; the sign of the
            // result does.
            request->SetValue(ukError, QString("Not today"));
            return result >= 0;
        }
        void answer(zqDataStore::IIdStore &request, int command) const
        {
            using namespace zqScanUtils;
            // Runs for the webmaster tools alone, whose own pages are listed under their position.
            for (int i = 0; number == upWebmasterTools && i < sources.pages.size(); ++i)
                request.GetChild(ukUrls)->SetValue(i, sources.pages[i]);
            for (const auto &[target, slot] : request.GetChild(ukWork)->slots()) {
                // A target without links gives an empty list, and so no items at all.
                const QList<TPageLink> found = sources.links.value(slot.value.toString());
                // For mere counts one item is enough, as it carries the total; otherwise -1 takes
                // them all.
                for (const TPageLink &link : found.mid(0, command == ucCounts ? 1 : -1)) {
                    const auto item = request.GetChild(ukItems)->AddChild(), page = request.GetChild(ukUrls)->AddChild();
                    page->SetValue(ukUrl, link.Url);
                    request.GetChild(ukTexts)->SetValue(page->GetId(), link.Text);
                    item->SetValue(ukTargets, target);
                    item->SetValue(ukUrls, page->GetId());
                    item->SetValue(ukTexts, page->GetId());
                    item->SetValue(ukLinkKind, int(link.Kind));
                    // The total is repeated in each item and multiplied by the chosen index, which
                    // is 1 if none is given: three links make 3, or 6 with index 2.
                    item->SetValue(ukCount, found.size() * request.GetValue(ukIndex, 1).toInt());
                }
            }
        }

        LinkSources &sources;
        const int number;
    };
};
