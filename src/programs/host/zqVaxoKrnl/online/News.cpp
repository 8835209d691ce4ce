/*
 * Takes messages of the online service into the NEWS table and keeps a blinking task bar item
 * while one of them is unread. A notice with ids leads to a request for those messages; the answer
 * goes through storeNews into the database, then the reminder is refreshed, and only then is the
 * answer confirmed. The table is the shared state: the reminder queries it after each answer and
 * again when the news window closes.
 */
#include "zqVaxoKrnl/online/News.h"
#include "platform/objects/Text.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/NewsFlash.h"
#include "zqVaxoKrnl/online/OnlineSession.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QPainter>
#include <QScopedValueRollback>

namespace zqVaxoKrnl {

using platform::Query, platform::Transaction;

namespace {

// "2026.12.24.18.30.0", in UTC. Now, when it is no date.
QDateTime postDate(const QString &dotted)
{
    // A missing or unreadable field counts as 0: "2026.12.24" is midnight of that day, while a
    // text without numbers makes an invalid date and so becomes now.
    const auto number = [&](int index) { return dotted.section(u'.', index, index).toInt(); };
    const QDate date(number(0), number(1), number(2));
    const QTime time(number(3), number(4), number(5));
    return date.isValid() && date.year() > 0 && date.year() <= 9999 && time.isValid() ? QDateTime(date, time, Qt::UTC) : QDateTime::currentDateTimeUtc();
}

void storeNews(const TAnswer &answer)
{
    constexpr int longestSubject = 1000;
    int stored = 0;
    bool damaged = false;
    Transaction transaction(ProjectsDatabase());
    Query add(transaction, "INSERT INTO NEWS (POST_DATE, SUBJECT, BODY) VALUES (:POST_DATE, :SUBJECT, :BODY)");
    for (int record = 1; record <= answer.RecordCount(); ++record) {
        const QString crc = answer.Value("data_crc", record), subject = answer.Value("description", record);
        // A record without data_crc is passed over silently; one whose block cannot be read sets
        // the flag, and the others are still stored.
        if (crc.isEmpty())
            continue;
        const auto body = answer.Block(answer.Value("message", record), crc, answer.Value("data_encoding", record));
        if (!body) {
            damaged = true;
            continue;
        }
        add.bind("POST_DATE", postDate(answer.Value("post_date", record))).bind("BODY", *body)
            .bind("SUBJECT", subject.isEmpty() ? tr("<without subject>") : subject.left(longestSubject)).execute();
        ++stored;
    }
    // One commit covers the whole answer. The announcements follow it, so the number told is that
    // of rows already in the table.
    transaction.commit();
    if (damaged) {
        zqVaxoUtils::MessageToMeX("Main", -1, core::withLinks(tr("Unable to retrieve news messages from the Datacenter. To inform Sorvane "
            "about the problem, please <a href=\"sendmgr://SupportRequest\">contact Sorvane Support&nbsp;Team</a>.")), core::LogError);
    }
    if (stored) {
        zqVaxoUtils::MessageToMeX("News Flash", -1,
            core::withLinks(tr("You've got %1 new message(s)<br><br><a href=\"action://HostForm.acShowNews\">Details...</a>"), QString::number(stored)),
            core::LogInformation | core::HidesByItself | core::GoesWhenClicked);
    }
}

// The colours carry no alpha byte; QColor ignores it when made from a QRgb, so the lamp is opaque.
QIcon lamp(QRgb color)
{
    QPixmap picture(64, 64);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(QColor(color).darker(140), 4));
    painter.setBrush(QColor(color));
    painter.drawEllipse(12, 12, 40, 40);
    painter.end();
    return picture;
}

// Flashes in the task bar while a message is unread.
class TNewsReminder : public QTimer
{
public:
    TNewsReminder(QObject *parent, QToolButton *item) : QTimer(parent), m_item(item)
    {
        setInterval(500);
        // m_phase alternates between 1 and 0, so the first tick shows the second lamp. The lambda
        // keeps both icons, which are drawn just once.
        callOnTimeout([this, lamps = std::array{lamp(0x15EA9F), lamp(0xFFFF00)}] { m_item->setIcon(lamps[m_phase ^= 1]); });
        m_item->setIcon(lamp(0x15EA9F));
    }
    void Update()
    {
        Transaction transaction(ProjectsDatabase(), Transaction::Read);
        const bool unread = Query(transaction, "SELECT FIRST 1 1 FROM NEWS WHERE WASREAD = 0").next();
        m_item->setVisible(unread);
        unread ? start() : stop();
    }

private:
    QToolButton *m_item;
    int m_phase = 0;
};

} // namespace

void AddNews(THostForm &form, TOnlineSession &session, TTaskBar &taskBar)
{
    const QString hint = tr("Breaking news from the World of Sorvane");
    QToolButton *item = taskBar.AddStatus({}, tr("News"), nullptr, nullptr);
    item->setObjectName("miNewsReminder");
    item->setToolTip(hint);
    auto *reminder = new TNewsReminder(&session, item);
    reminder->Update();
    const QAction *show = form.AddCommand("acShowNews", {.text = tr("News Flash"), .hint = hint, .picture = "main/news"}, [reminder](const QString &) {
        // The news window runs an event loop of its own, in which this command can be triggered
        // again. The flag stops a second window, and the rollback clears it even after an
        // exception.
        static bool open = false;
        if (open)
            return;
        const QScopedValueRollback once(open, true);
        ShowNewsFlash();
        reminder->Update();
    });
    QObject::connect(item, &QToolButton::clicked, show, &QAction::trigger);

    session.OnNotice("news", [&session](const QString &ids) {
        if (ids.isEmpty())
            return;
        // Comes before Send, so that it cannot touch the request made here.
        session.RemovePending("news");
        session.Send("news", TParams().Add("ids", ids));
    });
    session.OnAnswer("news", [&session, reminder](const TAnswer &answer) {
        storeNews(answer); // first: what is confirmed never comes again
        reminder->Update();
        session.Confirm("news", answer);
    });
    session.OnAnswer("alert", [&session](const TAnswer &answer) { session.Confirm("alert", answer); });
}

} // namespace zqVaxoKrnl
