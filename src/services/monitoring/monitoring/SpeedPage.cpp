/*
 * Measures how fast the site downloads from this computer and, if there is a monitoring project,
 * from servers of the service, and turns the results into a report. Refresh starts a run: testHere
 * comes first if this computer is ticked, then testAtService, whose answer goes to takeAnswer.
 * m_running lasts for the whole run and is cleared by one of the latter two, after a stop as well.
 * Each place keeps its results in its record, from which redraw, GetReport and chartPicture read.
 * The local place must be the last in m_places, as several methods rely on it.
 */
#include "monitoring/SpeedPage.h"
#include "core/Coreinst.h"
#include "framework/contracts/Hubcfg.h"
#include "framework/contracts/ReportHead.h"
#include "jxFactory/Data.h"
#include "monitoring/HTTPSpeed.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QBuffer>
#include <QPainter>
#include <QPointer>

using namespace zqStSkinCtrls;
using zqxml::TXmlNode;

namespace monitoring {

// Without a project, the local place is the only one. Its empty host keeps it out of the requests
// to the service.
TSpeedPage::TSpeedPage(const Ref<core::ISiteGeneric> &site, const Ref<Watchmgr::ImonProject> &project) : m_site(site), m_project(project)
{
    setObjectName("pgSpeedTest");
    setProperty("helpContext", 9005);
    if (project) {
        addPlace("USA", "0", tr("From the USA"), tr("Test speed from server in the USA"));
        addPlace("UK", "1", tr("From the UK"), tr("Test speed from server in the UK"));
    }
    addPlace("Local", {}, tr("From this computer"), tr("Test speed from your computer"));

    auto *places = new QGridLayout;
    places->setHorizontalSpacing(24);
    places->setVerticalSpacing(4);
    places->setColumnStretch(1, 1);
    int line = 0;
    // A place takes two grid lines: the gauge above, its error below, with the box and the value
    // beside both. The minimum height reserves room for the error, so that the gauges do not jump
    // when one appears.
    for (const Place &place : std::as_const(m_places)) {
        places->addLayout(column({space(8), place.box, place.value, stretch}, 2), line, 0, 2, 1);
        places->addWidget(place.gauge, line, 1);
        places->addWidget(place.error, line + 1, 1, Qt::AlignTop);
        places->setRowMinimumHeight(line + 1, 28);
        line += 2;
    }
    places->setRowStretch(line, 1);

    m_start = named("acSpeedTest", mainButton(tr("&Refresh"), [this] { Refresh(); }, "main/reload"));
    m_cancel = named("acStopSpeedTest", stopButton(tr("&Stop"), [this] { m_stop.request_stop(); }, "main/stop3"));
    const auto mark = [](const char *style, QChar sign) { return styled(style, new QLabel(sign)); };
    setLayout(fill(column({grow(group({}, {
        text(project ? tr("This is the test of your site download speed (in bytes per second) from servers located in different parts of the world.")
                     : tr("This is the test of your site download speed (in bytes per second) from this computer."), "gray_text"),
        grow(places),
        row({mark("green_bold", u'▼'), tr("Peak value of speed"), space(12), mark("red", u'▲'), tr("Minimal value of speed"), stretch, m_start, m_cancel}),
    }))})));
    redraw();
}

// The name also forms the object names, "USA" giving "cbUSA" and "SpeedUSA". The saved state uses
// that of the box as its key, so a changed name loses the user's choice.
void TSpeedPage::addPlace(const QString &name, const QString &host, const QString &caption, const QString &hint)
{
    const Place place{name.toLower(), name, caption, host, new QCheckBox(caption), new TTwoGauge(hint), new QLabel, styled("red_alert", new QLabel)};
    place.box->setObjectName("cb" + name);
    place.gauge->setObjectName("Speed" + name);
    place.value->setObjectName("lbSpeed" + name);
    place.value->setIndent(24);
    place.error->setObjectName("lbError" + name);
    place.error->setTextFormat(Qt::PlainText);
    place.error->setWordWrap(true);
    place.error->setIndent(8);
    place.box->setChecked(true);
    place.box->setMinimumWidth(170);
    // Connected only after the box has been ticked: redraw needs the buttons, which the
    // constructor creates later.
    connect(enables(place.box, {place.gauge, place.value}), &QCheckBox::toggled, this, &TSpeedPage::redraw);
    m_places += place;
}

// A place without a saved value counts as ticked.
void TSpeedPage::LoadState(TXmlNode state)
{
    for (const Place &place : std::as_const(m_places))
        place.box->setChecked(state.GetAttrValue(place.box->objectName() + "Checked") != u"False");
}

void TSpeedPage::SaveState(TXmlNode state) const
{
    for (const Place &place : m_places)
        state.SetAttrValue(place.box->objectName() + "Checked", place.box->isChecked() ? "True" : "False");
}

// The pointers lead into m_places and hold only as long as no place is added.
QList<const TSpeedPage::Place *> TSpeedPage::checked() const
{
    QList<const Place *> found;
    for (const Place &place : m_places) {
        if (place.box->isChecked())
            found += &place;
    }
    return found;
}

QString TSpeedPage::Activity() const
{
    return m_running ? tr("Testing speed...") : QString();
}

// Starts a run unless one is going on or no place is ticked. The records of unticked places begin
// anew too, and the stop source is replaced because a used one stays stopped.
void TSpeedPage::Refresh()
{
    if (m_running || checked().isEmpty())
        return;
    for (Place &place : m_places)
        place.record.Begin();
    m_stop = {};
    m_running = true;
    m_measured = QDateTime::currentDateTime();
    redraw();
    m_places.last().box->isChecked() ? testHere() : testAtService();
}

// The others wait for it: they would share the site's line with us.
void TSpeedPage::testHere()
{
    const THTTPSpeed test{m_site->GetUrl(), Hubcfg::UserConnection()};
    // The worker gets copies of the test and the stop token, so it does not touch the page from
    // its thread.
    m_test = platform::inBackground(this, [test, stop = m_stop.get_token()](platform::Worker &) { return test.Run(stop); },
        [this](const TAnswerRec &result, const QString &) {
            TSpeedRecord &record = m_places.last().record;
            // Below 1 the conversion would give 0, which redraw shows as no speed at all: 0.4
            // becomes 1. At the other end, 3000000000 becomes 2147483647 instead of overflowing.
            if (result.Speed > 0)
                record.Add(int(std::clamp<double>(result.Speed, 1, std::numeric_limits<int>::max())), result.Error);
            if (!m_stop.stop_requested())
                record.Error = result.Error;
            // Called after a stop too, since this is where the run is then ended.
            testAtService();
        });
}

void TSpeedPage::testAtService()
{
    QStringList hosts;
    for (const Place *place : checked()) {
        if (!place->host.isEmpty())
            hosts += place->host;
    }
    // With only this computer ticked there are no hosts, and the run ends here. Hosts exist only
    // if there is a project, so `m_project` can be dereferenced below.
    m_running = !hosts.isEmpty() && !m_stop.stop_requested();
    redraw();
    if (!m_running)
        return;
    // The hosts are kept with the request, because the user may tick other boxes before the answer
    // comes.
    Manager()->SendRequest(*m_project, {.mnSpeed = hosts, .stop = m_stop.get_token(), .Done = [page = QPointer(this), hosts](const auto &answer) {
        if (page)
            page->takeAnswer(hosts, answer);
    }});
}

// Files the answer under the places that were asked. After a stop the records stay untouched, but
// the run is still ended.
void TSpeedPage::takeAnswer(const QStringList &hosts, const Watchmgr::TmonAnswer &answer)
{
    for (Place &place : m_places) {
        if (!hosts.contains(place.host) || m_stop.stop_requested())
            continue;
        const TXmlNode host = answer.mnSpeed ? Watchmgr::FindChild(answer.mnSpeed->GetNode(), "host", "id", place.host) : TXmlNode();
        // The speed comes as hex of a text, which is either a number or a minus sign with an error
        // message. "31323030" is "1200" and gets recorded; "2D6E6F" is "-no" and gives the error
        // "no". Empty, zero or other text leads to the general message.
        const QString speed = QString::fromUtf8(QByteArray::fromHex(host.GetAttrValue("speed").toLatin1()));
        if (speed.toInt() > 0)
            place.record.Add(speed.toInt());
        else
            place.record.Error = speed.startsWith(u'-') ? speed.sliced(1) : tr("The Datacenter has given no result from this place.");
    }
    m_running = false;
    redraw();
}

void TSpeedPage::redraw()
{
    // All gauges share one scale, taken from the highest peak, so that they can be compared. The
    // maximum needs at least one place, which the local one guarantees.
    const int scale = ScaleFor(std::ranges::max(m_places, {}, [](const Place &place) { return place.record.Peak; }).record.Peak);
    for (const Place &place : std::as_const(m_places)) {
        const TSpeedRecord &record = place.record;
        place.gauge->Show(record, scale);
        styled(record.Current ? "bold" : "hint_text", place.value)
            ->setText(record.Current ? tr("%1 bytes/sec").arg(locale().toString(record.Current)) : tr("No speed measured"));
        place.error->setText(record.Error);
    }
    m_start->setEnabled(!checked().isEmpty());
    ShowOneOf(m_running ? m_cancel : m_start, m_running ? m_start : m_cancel);
    OnChange();
}

// One ticked place with a measurement is enough. This also means that chartPicture has at least
// one row to draw.
bool TSpeedPage::HasReport() const
{
    return !m_running && std::ranges::any_of(checked(), [](const Place *place) { return place->record.IsMeasured(); });
}

// The "columns" table lists the ticked places, and its `from_ref_id` names the field of "main"
// that holds their values. The date is today's, while "Refreshed on:" tells when the run was
// started.
Ref<jxReport::IjxReport> TSpeedPage::GetReport()
{
    const auto report = core::manager<jxReport::IreportManager>("jxReport")->CreateReport("speedtest");
    const auto data = report->GetData();
    QVariantMap values{{"report_id", "speedtest"}, {"id_site", m_site->GetServerId()}, {"date", QDate::currentDate().toString(Qt::ISODate)},
                       {"project::localid", m_site->GetId()}, {"site::url", m_site->GetUrl()}};
    if (!m_project)
        values["report::description"] = tr("This is the test of your site download speed (in bytes per second) from this computer.");
    for (const auto &[name, value] : values.asKeyValueRange())
        data->Params()->SetValue(name, value);

    jxReport::AddFact(*data->Params(), "Refreshed on:", m_measured);

    for (const Place *place : checked()) {
        const auto row = data->Table("columns")->AddRow();
        row->SetValue("from_ref_id", place->id);
        row->SetValue("caption", place->name);
        if (!place->record.Error.isEmpty())
            jxReport::AddFact(*data->Params(), place->caption + u':', jxReport::WithoutAdvice(place->record.Error));
    }
    // Makes one row per figure, reading it through a pointer to the record's member. Unticked
    // places are filled in as well but have no column; a zero is left blank.
    for (const auto &[caption, speed] : {std::pair("Current speed, bytes/sec", &TSpeedRecord::Current), {"Min speed, bytes/sec", &TSpeedRecord::Minimum},
                                         {"Max speed, bytes/sec", &TSpeedRecord::Peak}}) {
        const auto row = data->Table("main")->AddRow();
        row->SetValue("_", caption);
        for (const Place &place : std::as_const(m_places))
            row->SetValue(place.id, place.record.*speed ? QString::number(place.record.*speed) : QString());
    }
    const auto image = data->Table("report_images")->AddRow();
    image->SetValue("name", "chart_");
    image->SetValue("image", QString::fromLatin1(chartPicture().toHex().toUpper()));
    return report;
}

QByteArray TSpeedPage::chartPicture() const
{
    constexpr int width = 600, left = 130, density = 2; // reports get printed
    const int height = m_places.last().gauge->sizeHint().height();
    // The image has twice the pixels, but the painter keeps working in logical units: two ticked
    // places give 1200 pixels across, drawn as 600, of which 130 go to the caption and 470 to the
    // gauge.
    QImage picture(QSize(width, height * int(checked().size())) * density, QImage::Format_ARGB32_Premultiplied);
    picture.setDevicePixelRatio(density);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setFont(font());
    int top = 0;
    for (const Place *place : checked()) {
        painter.drawText(QRect(0, top, left, 44), Qt::AlignVCenter, place->caption + u':');
        place->gauge->PaintTo(painter, {left, top, width - left, height});
        top += height;
    }
    // The painter has to be finished before the picture is saved.
    painter.end();
    QBuffer bytes;
    picture.save(&bytes, "PNG");
    return bytes.data();
}

} // namespace monitoring
