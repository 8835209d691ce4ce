// A site of a project of its own, driven as the window and the task drive it; each call waits for its end.
#pragma once
#include "print.h"
#include "radovoz/Site.h"
#include <QTest>
#include <gmock/gmock.h>

class Audit : public radovoz::TSiteBehavior
{
public:
    static int newProject()
    {
        static int last = 100;
        return ++last;
    }

    // A new project has all checks on, and tries each address once.
    explicit Audit(const QString &url, int project = 0) : m_project{project ? project : newProject(), url}
    {
        open();
        if (!project) {
            change([](radovoz::TAuditOptions &options) {
                options.ScanCheckAlt = options.ScanCheckKW = true;
                options.RetriesCount = 1;
            });
        }
    }
    ~Audit() override
    {
        m_site.reset();
        if (m_changedSettings)
            Inspectcfg::Record2Registry({});
    }
    radovoz::TSite *operator->() const { return m_site.get(); }
    radovoz::TSite &operator*() const { return *m_site; }

    void open() // anew, without saving
    {
        m_site.reset();
        m_site = std::make_unique<radovoz::TSite>(*this, m_project);
        m_site->Open();
        wait();
        EXPECT_TRUE(m_site->IsOpen());
    }
    void reopen(bool save)
    {
        std::optional<bool> saved;
        m_site->Close(save, [&](bool succeeded) { saved = succeeded; });
        EXPECT_TRUE(QTest::qWaitFor([&] { return saved.has_value(); }, 60'000));
        EXPECT_EQ(saved, true);
        open();
    }
    void wait() const { EXPECT_TRUE(QTest::qWaitFor([&] { return m_site->Activity() == radovoz::TActivity::Idle; }, 60'000)); }

    radovoz::TScanOutcome scan(radovoz::TScanMode mode = radovoz::TScanMode::New)
    {
        EXPECT_TRUE(m_site->StartScan(mode));
        wait();
        return outcome;
    }

    // Changes the options as the options dialog and the settings page do.
    void change(const std::function<void(radovoz::TAuditOptions &)> &edit)
    {
        radovoz::TAuditOptions options = *m_site->Config().Options();
        edit(options);
        m_site->Config().SaveSiteAndFtpOptions(options, options);
        if (Inspectcfg::Registry2Record() != static_cast<radovoz::TRadovozPluginOptions &>(options)) {
            Inspectcfg::Record2Registry(options);
            m_changedSettings = true;
        }
        core::EventManager()->Channel(Inspectcfg::SettingsChannel)->Post({}, 0);
        if (m_site->Activity() != radovoz::TActivity::Scanning)
            wait();
    }

    radovoz::TPage page(const QString &path) const // the ID is -1 when there is none
    {
        const QString url = m_site->InitialURL.first(m_site->InitialURL.indexOf(u'/', 8)) + path;
        const QList<int> ids = m_site->Storage().Select({.condition = [&](const radovoz::TPage &page) { return page.URL == url; }});
        return m_site->Storage().Page(ids.value(0, -1)).value_or(radovoz::TPage());
    }
    QStringList messages() const
    {
        const std::lock_guard lock(m_guard);
        return m_messages;
    }

    radovoz::TScanOutcome outcome;
    int recounts = 0, postponed = 0;

private:
    void ShowMessage(const core::LogText &text, int) override
    {
        const std::lock_guard lock(m_guard);
        m_messages += text.html;
    }
    void ScanEnded(const radovoz::TScanOutcome &ended) override { outcome = ended; }
    void Recounted() override { ++recounts; }
    void OptionsPostponed() override { ++postponed; }

    const radovoz::TPropertyContainer m_project;
    bool m_changedSettings = false;
    mutable std::mutex m_guard;
    QStringList m_messages;
    std::unique_ptr<radovoz::TSite> m_site;
};
