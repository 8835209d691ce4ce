// The database wrapper beside the bare client API: the same rows written and read, every value copied out, in turn.
#include "platform/database/Database.h"
#include <QElapsedTimer>
#include <QFile>
#include <QTemporaryDir>
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <firebird/Interface.h>

using namespace platform;

namespace {

constexpr int Rows = 20'000, Rounds = 20;
const char insertSql[] = "INSERT INTO PAGES (ID, SITE, SIZE, URL, TITLE) VALUES (?, ?, ?, ?, ?)";
const char selectSql[] = "SELECT ID, SITE, SIZE, URL, TITLE FROM PAGES";

// One row of PAGES, with the members in the column order of both statements. The defaulted
// comparison lets main() check everything that was read at once.
struct Page
{
    int id, site;
    qint64 size;
    QString url, title;
    bool operator==(const Page &) const = default;
};

// `work` has to handle exactly Rows rows, since that number is taken for granted here. The timer
// counts nanoseconds: 20,000 rows in 0.1 s give 200,000 rows/s.
double rowsPerSecond(const std::function<void()> &work)
{
    QElapsedTimer timer;
    timer.start();
    work();
    return Rows * 1e9 / double(timer.nsecsElapsed());
}

// The client API without the wrapper. ThrowStatusWrapper turns errors into exceptions, so the
// calls need no checks of their own. Connecting happens in the constructor and stays outside the
// measured time.
class Bare
{
public:
    explicit Bare(const QString &file) : status(Firebird::fb_get_master_interface()->getStatus())
    {
        auto *master = Firebird::fb_get_master_interface();
        auto *block = master->getUtilInterface()->getXpbBuilder(&status, Firebird::IXpbBuilder::DPB, nullptr, 0);
        block->insertString(&status, isc_dpb_user_name, "SYSDBA");
        // Text crosses the connection as UTF-8, which putText and read() count on.
        block->insertString(&status, isc_dpb_lc_ctype, "UTF8");
        attachment = master->getDispatcher()->attachDatabase(&status, QFile::encodeName(file).constData(),
                                                             block->getBufferLength(&status), block->getBuffer(&status));
        block->dispose();
    }
    ~Bare() { attachment->detach(&status); }

    void write(const std::vector<Page> &pages)
    {
        auto *transaction = attachment->startTransaction(&status, 0, nullptr);
        auto *statement = attachment->prepare(&status, transaction, 0, insertSql, 3, 0);
        // The message has the layout that the engine derives from the columns: INT takes 4 bytes
        // and BIGINT 8, which the copies below rely on.
        auto *layout = statement->getInputMetadata(&status);
        unsigned at[5];
        // The buffer starts with zeros, so the null indicators, which nobody sets, say "not null"
        // for all five values.
        std::vector<char> message(layout->getMessageLength(&status));
        for (unsigned i = 0; i < 5; ++i)
            at[i] = layout->getOffset(&status, i);
        // A VARCHAR lies in the message as a two-byte length and then its bytes, without a
        // terminator. What a longer text left behind it does no harm.
        const auto putText = [&](unsigned offset, const QString &text) {
            const QByteArray utf8 = text.toUtf8();
            const ushort length = ushort(utf8.size());
            std::memcpy(&message[offset], &length, 2);
            std::memcpy(&message[offset + 2], utf8.constData(), length);
        };
        for (const Page &page : pages) {
            std::memcpy(&message[at[0]], &page.id, 4);
            std::memcpy(&message[at[1]], &page.site, 4);
            std::memcpy(&message[at[2]], &page.size, 8);
            putText(at[3], page.url);
            putText(at[4], page.title);
            // One prepared statement and one message serve all rows, in a single transaction, just
            // as in Wrapped::write().
            statement->execute(&status, transaction, layout, message.data(), nullptr, nullptr);
        }
        layout->release();
        statement->free(&status);
        transaction->commit(&status);
    }

    // Fills `pages` by index, so it must already have as many elements as the table has rows.
    void read(std::vector<Page> &pages)
    {
        size_t row = 0;
        auto *transaction = attachment->startTransaction(&status, 0, nullptr);
        auto *statement = attachment->prepare(&status, transaction, 0, selectSql, 3, 0);
        auto *layout = statement->getOutputMetadata(&status);
        auto *cursor = statement->openCursor(&status, transaction, nullptr, nullptr, layout, 0);
        unsigned at[5];
        std::vector<char> message(layout->getMessageLength(&status));
        for (unsigned i = 0; i < 5; ++i)
            at[i] = layout->getOffset(&status, i);
        // The second argument only gives the type to read; its value is overwritten.
        const auto number = [&]<class T>(unsigned offset, T value) {
            std::memcpy(&value, &message[offset], sizeof value);
            return value;
        };
        const auto text = [&](unsigned offset) { return QString::fromUtf8(&message[offset + 2], number(offset, ushort())); };
        while (cursor->fetchNext(&status, message.data()) == Firebird::IStatus::RESULT_OK)
            pages[row++] = {number(at[0], int()), number(at[1], int()), number(at[2], qint64()), text(at[3]), text(at[4])};
        cursor->close(&status);
        layout->release();
        statement->free(&status);
        transaction->commit(&status);
    }

private:
    Firebird::ThrowStatusWrapper status;
    Firebird::IAttachment *attachment;
};

// The same work through the wrapper, with one transaction for each pass too, so that the two can
// be compared.
class Wrapped
{
public:
    explicit Wrapped(const QString &file) : database(file) {}

    void write(const std::vector<Page> &pages)
    {
        Transaction transaction(database);
        Query insert(transaction, insertSql);
        // Parameters count from 0, in the order of the question marks in insertSql.
        for (const Page &page : pages)
            insert.bind(0, page.id).bind(1, page.site).bind(2, page.size).bind(3, page.url).bind(4, page.title).execute();
        transaction.commit();
    }

    void read(std::vector<Page> &pages)
    {
        size_t row = 0;
        Transaction transaction(database);
        Query query(transaction, selectSql);
        // As in Bare::read(), `pages` must be large enough beforehand. The transaction is not
        // committed but ends with its destructor, which rolls it back.
        while (query.next())
            pages[row++] = {query.integer(0), query.integer(1), query.large(2), query.text(3), query.text(4)};
    }

private:
    Database database;
};

// The best round of each counts: what else the machine does only takes away.
void report(const char *what, const std::vector<double> &wrapper, const std::vector<double> &bare)
{
    const double ours = *std::max_element(wrapper.begin(), wrapper.end()), theirs = *std::max_element(bare.begin(), bare.end());
    std::printf("%-8s %7.0f rows/s   bare API %7.0f rows/s   %3.0f %%\n", what, ours, theirs, 100 * ours / theirs);
}

} // namespace

int main()
{
    // This sets the environment of the engine, so it comes before anything that touches a
    // database.
    prepareDatabaseEngine();
    QTemporaryDir folder;
    const QString empty = folder.filePath("empty.qdb"), file = folder.filePath("pages.qdb");
    // The table is made once, and each round works on a fresh copy, so no round finds rows or page
    // growth of an earlier one.
    Database::create(empty);
    Database(empty).executeScript("CREATE TABLE PAGES (ID INT, SITE INT, SIZE BIGINT, URL VARCHAR(200), TITLE VARCHAR(200))");

    std::vector<Page> pages;
    // The cast comes before the shift because the sizes outgrow 32 bits: the last one is 19,999 <<
    // 20, about 21 billion. The title's umlaut takes two bytes in UTF-8, so the conversion isn't
    // plain ASCII.
    for (int i = 0; i < Rows; ++i)
        pages.push_back({i, i % 7, qint64(i) << 20, QString("http://www.example.com/folder/page%1.html").arg(i),
                         QString("Überschrift der Seite %1").arg(i)});

    std::vector<double> wrote, read, bareWrote, bareRead;
    const auto measure = [&](auto &&client, std::vector<double> &writing, std::vector<double> &reading) {
        // Made at full size before the clock starts, as read() assigns by index; the comparison is
        // outside the measured time too.
        std::vector<Page> found(Rows);
        writing.push_back(rowsPerSecond([&] { client.write(pages); }));
        reading.push_back(rowsPerSecond([&] { client.read(found); }));
        if (found != pages)
            std::puts("What was read is not what was written");
    };
    // Two passes make a round, one for each client. The client is a temporary that lives until
    // measure() returns, so its connection is closed before the next pass removes the file.
    for (int i = 0; i < 2 * Rounds; ++i) {
        // QFile::copy() doesn't overwrite, so the old file has to go first.
        QFile::remove(file);
        QFile::copy(empty, file);
        // For i = 0 to 3 this gives 0, 1, 1, 0: bare, wrapped, wrapped, bare, and then again from
        // the start. Neither client always profits from what the other has warmed up.
        if ((i / 2 + i) % 2) // who is first takes turns
            measure(Wrapped(file), wrote, read);
        else
            measure(Bare(file), bareWrote, bareRead);
    }
    report("writing", wrote, bareWrote);
    report("reading", read, bareRead);
}
