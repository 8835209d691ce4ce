#pragma once
// The profile editor's list of search engines, followed by the services that list back-links, as far as they have a provider.
#include "Refprofile/SourceDialogs.h"

namespace Pickframe {
class IPickframe;
struct IFrameItem;
}

namespace Refprofile {

struct TSEFrameOptions
{
    int ProjectGlobalId = 0; // the host's
    QString ProjectUrl{};
    QString Majestic{}; // what the index is asked for: "count" or "links"; empty: it isn't offered
    bool Gwt = false;
};

class TSEFrame : public QWidget
{
public:
    explicit TSEFrame(const TSEFrameOptions &options);

    void Load(const QStringList &profile);
    // Save() stores the services' settings as well, and tries the accounts of those that are checked.
    enum TSaved { Failed, Saved, VerificationCancelled };
    [[nodiscard]] TSaved Save(QStringList &profile);

    int CheckedCount() const;
    int UnconfiguredCount() const; // checked services without an account
    bool CheckedOnly() const;
    void SetCheckedOnly(bool only);
    void Configure(int source);
    std::function<void()> OnChange;

private:
    using Store = Ref<zqDataStore::IIdStore>;
    struct Service
    {
        Ref<zqScanUtils::IUrlApi> provider{};
        Store settings{};
        QList<Pickframe::IFrameItem *> rows{};
        bool isChecked() const;
    };
    void setOptions();
    void addEngines();
    void addService(Service &service, int provider, const QList<int> &sources);
    bool isUnconfigured(const Service &service) const;
    void changed();
    bool validate(int provider, const Store &request);
    TSaved checkWebmasterTools();
    TSaved checkIndex();

    const TSEFrameOptions m_options;
    Pickframe::IPickframe *const m_list;
    QStringList m_favorites;
    QStringList m_unlisted; // what the profile asks and this editor doesn't offer, or the knowledge base just now
    Service m_index, m_webmaster;
};

} // namespace Refprofile
