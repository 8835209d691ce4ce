#pragma once
#include "monitoring/Page.h"
#include "monitoring/TwoGauge.h"
#include "platform/threads/Worker.h"

class QCheckBox;
class QLabel;
class QPushButton;

namespace monitoring {

class TSpeedPage : public TmonPage
{
public:
    // Without a monitored project there is only the test from this computer.
    TSpeedPage(const Ref<core::ISiteGeneric> &site, const Ref<Watchmgr::ImonProject> &project);
    ~TSpeedPage() override { m_stop.request_stop(); }

    void Refresh() override;
    QString Activity() const override;
    bool HasReport() const override;
    Ref<jxReport::IjxReport> GetReport() override;

    void LoadState(zqxml::TXmlNode state);
    void SaveState(zqxml::TXmlNode state) const;

private:
    struct Place
    {
        QString id, name, caption; // "usa", "USA", "From the USA"
        QString host;              // the online service's; none for this computer
        QCheckBox *box;
        TTwoGauge *gauge;
        QLabel *value, *error;
        TSpeedRecord record{};
    };
    void addPlace(const QString &name, const QString &host, const QString &caption, const QString &hint);
    QList<const Place *> checked() const;
    void testHere();
    void testAtService();
    void takeAnswer(const QStringList &hosts, const Watchmgr::TmonAnswer &answer);
    void redraw();
    QByteArray chartPicture() const;

    const Ref<core::ISiteGeneric> m_site;
    const Ref<Watchmgr::ImonProject> m_project;
    QList<Place> m_places; // this computer last
    QPushButton *m_start, *m_cancel;
    bool m_running = false;
    QDateTime m_measured;
    std::stop_source m_stop;
    std::unique_ptr<platform::Worker> m_test; // from this computer
};

} // namespace monitoring
