/*
 * Runs SQL statements through the Firebird client interface and converts values between Qt's types
 * and the engine's row layout. Preparing replaces named parameters by positions and describes two
 * Messages: one for the parameters, null until bound, and one for the row that comes back. Binding
 * writes into the first and closes a running cursor; execute() and next() run the statement or
 * fetch a row into the second, from which the getters read. Blobs wait as bytes until the
 * statement runs, since their ids belong to a transaction. Each run prepares the statement again
 * if the connection has been renewed.
 */
#include "platform/database/Engine.h"
#include "platform/database/RowChange.h"
#include "platform/database/Sql.h"
#include "platform/objects/Text.h"
#include <QLocale>
#include <cstring>
#include <map>
#include <optional>

namespace platform {

namespace {

constexpr unsigned Utf8 = 4, Octets = 1; // the engine's numbers of character sets

// prepare() leaves the type here, and prepareRowChange() reads it straight after, before another
// query of this thread can replace it.
thread_local unsigned lastPreparedType = 0; // the engine's, of this thread's newest query

// Where a value lies in Message's buffer: its bytes at offset, and at nullOffset a short that is
// not 0 for null. Both can shift when another field is retyped, so take them from the fields anew
// after that.
struct Field
{
    unsigned type, length, charset, offset, nullOffset;
    // The scale is a power of ten: a stored 12345 with scale -2 is 123.45.
    int subType, scale;
};

// One row of values, in or out, as the engine lays it out in memory.
class Message
{
public:
    // This object holds one reference to metadata. It must not be copied, or both copies would
    // release it.
    ~Message()
    {
        if (metadata)
            metadata->release();
    }

    void describe(Status &status, fb::IMessageMetadata *described) // takes it
    {
        if (metadata)
            metadata->release();
        metadata = described;
        fields.resize(metadata->getCount(&status));
        for (unsigned i = 0; i < fields.size(); ++i)
            fields[i] = {metadata->getType(&status, i),       metadata->getLength(&status, i),
                         metadata->getCharSet(&status, i) & 0xFF, metadata->getOffset(&status, i),
                         metadata->getNullOffset(&status, i), metadata->getSubType(&status, i), metadata->getScale(&status, i)};
        // Zeroed null flags mean that values are present, so prepare() calls setAllNull()
        // afterwards.
        buffer.assign(metadata->getMessageLength(&status), 0);
    }

    // Another type for one field: the engine converts it from there.
    void retype(Status &status, unsigned index, unsigned type, unsigned length, unsigned charset = 0)
    {
        // describe() replaces the fields and empties the buffer, and a new type moves the values
        // behind it. So both are copied first, and each value is carried from its old offset to
        // its new one.
        const auto oldFields = fields;
        const auto oldBuffer = buffer;
        fb::IMetadataBuilder *builder = metadata->getBuilder(&status);
        const auto release = qScopeGuard([&] { builder->release(); });
        builder->setType(&status, index, type);
        builder->setSubType(&status, index, 0);
        builder->setLength(&status, index, length);
        builder->setScale(&status, index, 0);
        builder->setCharSet(&status, index, charset);
        describe(status, builder->getMetadata(&status));
        for (unsigned i = 0; i < fields.size(); ++i) {
            // The retyped field keeps its null flag but not its value, whose bytes mean nothing in
            // the new type. The caller writes it afterwards or, as in varyTexts(), has none yet.
            std::memcpy(&buffer[fields[i].nullOffset], &oldBuffer[oldFields[i].nullOffset], sizeof(short));
            // A varying text has its length in two bytes before it: one of length 20 takes 22.
            const unsigned size = fields[i].length + (fields[i].type == SQL_VARYING ? sizeof(short) : 0);
            if (i != index)
                std::memcpy(&buffer[fields[i].offset], &oldBuffer[oldFields[i].offset], size);
        }
    }

    // Fixed-length texts come padded with spaces to more than their length in UTF-8; varying ones don't.
    void varyTexts(Status &status)
    {
        // retype() replaces the fields during this loop, which therefore goes by index.
        for (unsigned i = 0; i < fields.size(); ++i)
            if (fields[i].type == SQL_TEXT)
                retype(status, i, SQL_VARYING, fields[i].length, fields[i].charset);
    }

    // Copied as bytes, since a value in the raw buffer need not be aligned for its type. T must
    // match the field's type.
    template<class T>
    T get(unsigned offset) const
    {
        T value;
        std::memcpy(&value, buffer.data() + offset, sizeof value);
        return value;
    }
    template<class T>
    void set(const Field &field, T value)
    {
        std::memcpy(buffer.data() + field.offset, &value, sizeof value);
        setNull(field, false);
    }
    bool isNull(const Field &field) const { return get<short>(field.nullOffset) != 0; }
    void setNull(const Field &field, bool null)
    {
        const short value = null ? -1 : 0;
        std::memcpy(buffer.data() + field.nullOffset, &value, sizeof value);
    }
    void setAllNull()
    {
        for (const Field &field : fields)
            setNull(field, true);
    }

    fb::IMessageMetadata *metadata = nullptr;
    std::vector<Field> fields;
    std::vector<uchar> buffer;
};

// Indexed with the negated scale: -2 gives 100. It ends at 18, the most digits of a 64-bit
// NUMERIC.
constexpr double powersOfTen[] = {1,   1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8, 1e9,
                                  1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18};

// The engine counts days from 1858-11-17 and ten-thousandths of a second.
constexpr qint64 FirstDay = 2400001;

// 51544 gives the Julian day 2451545, which is 2000-01-01. Days before the first are negative.
QDate dateOf(ISC_DATE days)
{
    return QDate::fromJulianDay(days + FirstDay);
}

// Noon is 432000000, thus 43200000 ms. Tenths of a millisecond are cut off.
QTime timeOf(ISC_TIME fractions)
{
    return QTime::fromMSecsSinceStartOfDay(int(fractions / 10));
}

// It holds the years 1 to 9999. Servers write "never" as the last moment of these, and "unknown" as the first, which lie beyond in
// some time zones.
ISC_DATE daysOf(QDate date)
{
    return ISC_DATE(std::clamp(date, QDate(1, 1, 1), QDate(9999, 12, 31)).toJulianDay() - FirstDay);
}

ISC_TIME fractionsOf(QTime time)
{
    return ISC_TIME(time.msecsSinceStartOfDay()) * 10;
}

} // namespace

class Query::Private
{
public:
    // status is built from the member, since the parameter has been moved from. So transaction
    // must be declared before status.
    explicit Private(std::shared_ptr<Transaction::Private> inside)
        : transaction(std::move(inside)), status(transaction->connection->file, &transaction->connection->diskFailed)
    {
    }
    ~Private();
    void prepare(const QString &sql);
    void prepareStatement(); // also for a new connection
    void run();
    void openCursor();
    void closeCursor();
    void makeBlobs();
    ISC_QUAD newBlob(const QByteArray &bytes);
    QByteArray blob(const Field &field) const;
    const Field &field(int column) const { return out.fields.at(size_t(column)); }
    std::optional<qint64> integer(const Field &field) const;
    // A view into the row's buffer, good only until the next row is fetched. The length stands in
    // the first two bytes.
    QByteArrayView varying(const Field &field) const
    {
        return {reinterpret_cast<const char *>(out.buffer.data()) + field.offset + sizeof(short), out.get<ushort>(field.offset)};
    }

    template<class Set>
    void bind(int parameter, Set set); // for each place where its name stands
    void store(unsigned place, qint64 value);
    void store(unsigned place, double value);
    void store(unsigned place, QByteArrayView value, unsigned charset);
    template<class T>
    void store(unsigned place, unsigned type, T value);

    std::shared_ptr<Transaction::Private> transaction;
    // Mutable, because the const getters ask the engine too, for blobs and column names.
    mutable Status status;
    QByteArray text; // as the engine takes it
    fb::IStatement *statement = nullptr;
    int renewals = 0; // of the connection that it was prepared for
    fb::IResultSet *cursor = nullptr;
    // A statement without a cursor may still return one row, as an INSERT with RETURNING does.
    // ranOnce makes next() stop after it.
    bool hasCursor = false, ranOnce = false;
    QStringList names;                         // of the parameters, each once
    std::vector<std::vector<unsigned>> places; // where each of them stands
    // Keyed by place. The bytes stay after a run, so that a further run can make new blobs from
    // them.
    std::map<unsigned, QByteArray> blobs;      // made in the transaction that runs the statement
    Message in, out;
};

Query::Private::~Private()
{
    closeCursor();
    if (!statement)
        return;
    // free() gives up the object when it succeeds, so release() is for failure only. The error
    // must not leave a destructor.
    try {
        statement->free(&status);
    } catch (const DatabaseError &) {
        statement->release(); // the connection went first
    }
}

void Query::Private::prepare(const QString &sql)
{
    // For "a = :x or b = :x or c = :y", all is X, X, Y; names becomes X, Y and places {0, 1}, {2}.
    // A plain ? has an empty name and becomes a parameter of its own.
    QStringList all;
    text = positionalSql(sql, all).toUtf8();
    for (unsigned i = 0; i < unsigned(all.size()); ++i) {
        qsizetype known = all[i].isEmpty() ? -1 : names.indexOf(all[i]);
        if (known < 0) {
            known = names.size();
            names.append(all[i]);
            places.emplace_back();
        }
        places[size_t(known)].push_back(i);
    }
    prepareStatement();
    lastPreparedType = statement->getType(&status);
    hasCursor = statement->getFlags(&status) & fb::IStatement::FLAG_HAS_CURSOR;
    in.describe(status, statement->getInputMetadata(&status));
    in.varyTexts(status);
    // A parameter that is not bound goes to the engine as null.
    in.setAllNull();
    out.describe(status, statement->getOutputMetadata(&status));
    out.varyTexts(status);
    out.setAllNull();
}

void Query::Private::prepareStatement()
{
    // This comes before the comparison: should the call renew the connection, the new count is
    // seen below.
    fb::ITransaction *const running = transaction->running();
    if (statement && renewals == transaction->connection->renewals)
        return;
    // The pointer is emptied before preparing anew, so if that throws, the destructor finds no
    // statement to free.
    if (statement)
        std::exchange(statement, nullptr)->release();
    // Only the statement is new; in and out keep their layout, and the bound values stay.
    statement = transaction->connection->attachment->prepare(&status, running, unsigned(text.size()), text.constData(), 3,
                                                            fb::IStatement::PREPARE_PREFETCH_METADATA);
    renewals = transaction->connection->renewals;
}

void Query::Private::makeBlobs()
{
    for (const auto &[place, bytes] : blobs)
        in.set(in.fields[place], newBlob(bytes));
}

// A segment's length has 16 bits, so 100000 bytes go as 65535 and 34465. No bytes make an empty
// blob, which is not null.
ISC_QUAD Query::Private::newBlob(const QByteArray &bytes)
{
    ISC_QUAD id{};
    fb::IBlob *blob = transaction->connection->attachment->createBlob(&status, transaction->running(), &id, 0, nullptr);
    constexpr qsizetype segment = 65535;
    for (qsizetype at = 0; at < bytes.size(); at += segment) {
        blob->putSegment(&status, unsigned(std::min(segment, bytes.size() - at)), bytes.constData() + at);
        transaction->noteRoom();
        transaction->requireRoom();
    }
    blob->close(&status);
    return id;
}

// For statements without a cursor. The order counts: beginToWrite() comes before the first blob is
// made, and the blobs' ids must stand in the buffer when the statement executes. A returned row
// lands in out.
void Query::Private::run()
{
    closeCursor();
    prepareStatement();
    transaction->beginToWrite();
    // Also runs when a blob or the statement fails, as room may have been taken by then.
    const auto note = qScopeGuard([this] { transaction->noteRoom(); });
    makeBlobs();
    statement->execute(&status, transaction->running(), in.metadata, in.buffer.data(),
                       out.fields.empty() ? nullptr : out.metadata, out.buffer.data());
}

// The parameters are handed over here, once. Values bound later need a new cursor, which is why
// bind() closes this one.
void Query::Private::openCursor()
{
    prepareStatement();
    makeBlobs();
    cursor = statement->openCursor(&status, transaction->running(), in.metadata, in.buffer.data(), out.metadata, 0);
}

// Also clears ranOnce, so that next() runs a statement without a cursor again. No DatabaseError
// gets out, as the destructor needs.
void Query::Private::closeCursor()
{
    ranOnce = false;
    if (!cursor)
        return;
    fb::IResultSet *const closing = std::exchange(cursor, nullptr);
    try {
        // close() gives up the object when it succeeds. If it fails, or the transaction or
        // connection has ended, release() below does so.
        if (transaction->handle && renewals == transaction->connection->renewals) // or its connection may be gone
            return closing->close(&status);
    } catch (const DatabaseError &) {
    }
    closing->release(); // it ended with its transaction
}

// The row holds only the blob's id; its bytes are fetched at each call. A segment longer than the
// buffer comes in several pieces, which are appended in turn.
QByteArray Query::Private::blob(const Field &field) const
{
    ISC_QUAD id = out.get<ISC_QUAD>(field.offset);
    fb::IBlob *blob = transaction->connection->attachment->openBlob(&status, transaction->running(), &id, 0, nullptr);
    QByteArray bytes;
    char segment[32768];
    unsigned length = 0;
    while (blob->getSegment(&status, sizeof segment, segment, &length) != fb::IStatus::RESULT_NO_DATA)
        bytes.append(segment, length);
    blob->close(&status);
    return bytes;
}

// The stored number without its scale, which the callers must heed; none for other types.
std::optional<qint64> Query::Private::integer(const Field &field) const
{
    switch (field.type) {
    case SQL_SHORT:
        return out.get<short>(field.offset);
    case SQL_LONG:
        return out.get<int>(field.offset);
    case SQL_INT64:
        return out.get<qint64>(field.offset);
    case SQL_BOOLEAN:
        return out.get<uchar>(field.offset);
    default:
        return {};
    }
}

// The cursor is closed before values change, so next() starts over with the new ones. A name that
// stands twice is written at both places. at() throws for an index out of range.
template<class Set>
void Query::Private::bind(int parameter, Set set)
{
    closeCursor();
    for (const unsigned place : places.at(size_t(parameter)))
        set(place);
}

// Gives the place the value's own type, if it has another, and leaves the conversion to the
// engine. The field is looked up again after retype(), which may have moved it.
template<class T>
void Query::Private::store(unsigned place, unsigned type, T value)
{
    if (in.fields[place].type != type || in.fields[place].scale)
        in.retype(status, place, type, sizeof value);
    in.set(in.fields[place], value);
}

// Keeps the column's type where the number fits. 70000 for a SMALLINT doesn't, so it goes as a
// 64-bit integer and the engine judges it. A scaled column goes that way too: in a NUMERIC(9,2) a
// raw 5 would mean 0.05.
void Query::Private::store(unsigned place, qint64 value)
{
    const Field &field = in.fields[place];
    if (field.type == SQL_LONG && !field.scale && value == int(value))
        in.set(field, int(value));
    else if (field.type == SQL_SHORT && !field.scale && value == short(value))
        in.set(field, short(value));
    else if (field.type == SQL_BOOLEAN)
        in.set(field, uchar(value != 0));
    else if (field.type == SQL_BLOB)
        store(place, QByteArray::number(value), Utf8);
    else
        store(place, SQL_INT64, value);
}

// A blob gets the number as text, with the fewest digits that read back as the same double.
void Query::Private::store(unsigned place, double value)
{
    if (in.fields[place].type == SQL_BLOB)
        store(place, QByteArray::number(value, 'g', QLocale::FloatingPointShortest), Utf8);
    else
        store(place, SQL_DOUBLE, value);
}

// For a blob the bytes are only kept and the place marked as not null; makeBlobs() fills in the
// id. A place of another type, such as a date, becomes a varying text of at most 255 bytes, which
// the engine converts.
void Query::Private::store(unsigned place, QByteArrayView value, unsigned charset)
{
    if (in.fields[place].type == SQL_BLOB) {
        blobs[place] = value.toByteArray();
        in.setNull(in.fields[place], false);
        return;
    }
    if (in.fields[place].type != SQL_VARYING)
        in.retype(status, place, SQL_VARYING, 255, charset);
    const Field &field = in.fields[place];
    // Both sizes are in bytes, so "für" counts as 4. Without this check the copy below could run
    // over the next field.
    if (value.size() > qsizetype(field.length))
        throw DatabaseError(tr("Database %1: a text of %2 bytes is too long; its column takes %3.")
                                .arg(status.file()).arg(value.size()).arg(field.length), isc_string_truncation, -802);
    in.set(field, ushort(value.size()));
    std::memcpy(in.buffer.data() + field.offset + sizeof(short), value.data(), size_t(value.size()));
}

Query::Query(Transaction &transaction, const QString &sql) : d(std::make_unique<Private>(transaction.d))
{
    d->prepare(sql);
}

std::optional<Query> prepareRowChange(Transaction &transaction, const QString &sql)
{
    Query query(transaction, sql);
    const unsigned type = lastPreparedType;
    if (type != isc_info_sql_stmt_insert && type != isc_info_sql_stmt_update && type != isc_info_sql_stmt_delete)
        return {};
    return query;
}

Query::~Query() = default;
Query::Query(Query &&) noexcept = default;
Query &Query::operator=(Query &&) noexcept = default;

// The names are kept in upper case, so the caller's case doesn't matter. The index counts each
// name once.
int Query::parameter(const QString &name) const
{
    const qsizetype found = d->names.indexOf(name.toUpper());
    if (found < 0)
        throw Exception(tr("Database %1: the query has no parameter %2.").arg(d->status.file(), name));
    return int(found);
}

void Query::bindVariant(int parameter, const QVariant &value)
{
    if (value.isNull()) {
        bindNull(parameter);
        return;
    }
    switch (value.typeId()) {
    case QMetaType::Bool:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
        return bindInteger(parameter, value.toLongLong());
    case QMetaType::Double:
    case QMetaType::Float:
        return bindReal(parameter, value.toDouble());
    case QMetaType::QByteArray:
        return bindBytes(parameter, value.toByteArray());
    case QMetaType::QDate:
        return d->bind(parameter, [&](unsigned place) { d->store(place, SQL_TYPE_DATE, daysOf(value.toDate())); });
    case QMetaType::QTime:
        return d->bind(parameter, [&](unsigned place) { d->store(place, SQL_TYPE_TIME, fractionsOf(value.toTime())); });
    case QMetaType::QDateTime: {
        const QDateTime moment = value.toDateTime();
        if (!moment.date().isValid()) {
            bindNull(parameter);
            return;
        }
        // Date and time are taken as they read in the moment's own time zone, without conversion.
        const ISC_TIMESTAMP stamp{daysOf(moment.date()), fractionsOf(moment.time())};
        return d->bind(parameter, [&](unsigned place) { d->store(place, SQL_TIMESTAMP, stamp); });
    }
    // Other types, such as unsigned 64-bit integers, go as text and are converted by the engine.
    default:
        return bindText(parameter, value.toString());
    }
}

void Query::bindInteger(int parameter, qint64 value)
{
    d->bind(parameter, [&](unsigned place) { d->store(place, value); });
}

void Query::bindReal(int parameter, double value)
{
    d->bind(parameter, [&](unsigned place) { d->store(place, value); });
}

void Query::bindText(int parameter, QStringView value)
{
    if (!value.isEmpty() && value.back().isHighSurrogate()) // half of a sign, where a text was cut for its column
        value.chop(1);
    const QByteArray utf8 = value.toUtf8();
    d->bind(parameter, [&](unsigned place) { d->store(place, utf8, Utf8); });
}

// The bytes are copied before this returns, so the view may be short-lived.
void Query::bindBytes(int parameter, QByteArrayView value)
{
    d->bind(parameter, [&](unsigned place) { d->store(place, value, Octets); });
}

Query &Query::bindAll(const QVariantMap &values)
{
    for (const auto &[name, value] : values.asKeyValueRange())
        bind(name, value);
    return *this;
}

// The values go by first appearance of the names: "b = :b or a = :a or c = :b" takes two, first
// b's and then a's.
Query &Query::bindAll(const QVariantList &values)
{
    for (int parameter = 0; const QVariant &value : values)
        bind(parameter++, value);
    return *this;
}

Query &Query::bindNull(int parameter)
{
    d->bind(parameter, [&](unsigned place) {
        // Otherwise makeBlobs() would put the earlier bytes back and clear the null.
        d->blobs.erase(place);
        d->in.setNull(d->in.fields[place], true);
    });
    return *this;
}

// With a cursor, this starts over and fetches the first row, so the getters work at once; a next()
// after it gives the second.
void Query::execute()
{
    if (d->hasCursor) {
        close();
        next();
    } else {
        d->run();
    }
}

bool Query::next()
{
    if (!d->hasCursor) {
        // The first call runs the statement and is true if it returns columns. The second is false
        // and resets ranOnce, so a third would run it again. ranOnce is set after run(), which
        // clears it through closeCursor().
        const bool first = !d->ranOnce;
        if (first)
            d->run();
        d->ranOnce = first;
        return first && !d->out.fields.empty();
    }
    if (!d->cursor)
        d->openCursor();
    if (d->cursor->fetchNext(&d->status, d->out.buffer.data()) == fb::IStatus::RESULT_OK)
        return true;
    // The row is emptied at the end, so the getters don't show the last one again. A further
    // next() opens the cursor anew.
    close();
    d->out.setAllNull();
    return false;
}

void Query::close()
{
    d->closeCursor();
}

qint64 Query::affected() const
{
    return qint64(d->statement->getAffectedRecords(&d->status));
}

// Runs this statement with the other query's current row in place of its own bound parameters. The
// row's columns must match the parameters in number and order.
void Query::insertRowOf(Query &other)
{
    Message &row = other.d->out;
    d->transaction->beginToWrite();
    const auto note = qScopeGuard([this] { d->transaction->noteRoom(); });
    // A blob's id holds only in its own database, so the blob is copied and the id in the row
    // replaced. Read the other query's blobs before this, not after.
    for (const Field &field : row.fields)
        if (field.type == SQL_BLOB && !row.isNull(field))
            row.set(field, d->newBlob(other.d->blob(field)));
    d->prepareStatement();
    d->statement->execute(&d->status, d->transaction->running(), row.metadata, row.buffer.data(), nullptr, nullptr);
}

int Query::columnCount() const
{
    return int(d->out.fields.size());
}

QString Query::columnName(int column) const
{
    return QString::fromUtf8(d->out.metadata->getAlias(&d->status, unsigned(column)));
}

// Searches at each call, so look an index up once before a long loop. Of two columns with the same
// name, the first is found.
int Query::column(const QString &name) const
{
    for (int i = 0; i < columnCount(); ++i)
        if (columnName(i).compare(name, Qt::CaseInsensitive) == 0)
            return i;
    throw Exception(tr("Database %1: the query has no column %2.").arg(d->status.file(), name));
}

bool Query::isNull(int column) const
{
    return d->out.isNull(d->field(column));
}

qint64 Query::large(int column) const
{
    const Field &field = d->field(column);
    if (d->out.isNull(field))
        return 0;
    // Returned without passing through a double, which would lose digits of large 64-bit numbers.
    if (!field.scale)
        if (const auto value = d->integer(field))
            return *value;
    return value(column).toLongLong();
}

double Query::real(int column) const
{
    const Field &field = d->field(column);
    if (d->out.isNull(field))
        return 0;
    if (field.type == SQL_DOUBLE)
        return d->out.get<double>(field.offset);
    // 12345 with scale -2 is divided by 100 and gives 123.45.
    if (const auto value = d->integer(field))
        return double(*value) / powersOfTen[-field.scale];
    return value(column).toDouble();
}

QString Query::text(int column) const
{
    const Field &field = d->field(column);
    if (d->out.isNull(field))
        return {};
    if (field.type == SQL_VARYING)
        return QString::fromUtf8(d->varying(field));
    if (field.type == SQL_BLOB)
        return QString::fromUtf8(d->blob(field));
    return value(column).toString();
}

QByteArray Query::bytes(int column) const
{
    const Field &field = d->field(column);
    if (d->out.isNull(field))
        return {};
    if (field.type == SQL_VARYING)
        return d->varying(field).toByteArray();
    if (field.type == SQL_BLOB)
        return d->blob(field);
    return value(column).toByteArray();
}

QDateTime Query::dateTime(int column) const
{
    return value(column).toDateTime();
}

QVariant Query::value(int column) const
{
    const Field &field = d->field(column);
    // This makes QVariant::isNull() true, so bindVariant() turns it into null again.
    if (d->out.isNull(field))
        return QVariant::fromValue(nullptr);
    if (field.scale)
        return real(column);
    switch (field.type) {
    case SQL_SHORT:
    case SQL_LONG:
        return int(*d->integer(field));
    case SQL_INT64:
        return *d->integer(field);
    case SQL_BOOLEAN:
        return *d->integer(field) != 0;
    case SQL_FLOAT:
        return double(d->out.get<float>(field.offset));
    case SQL_DOUBLE:
        return d->out.get<double>(field.offset);
    case SQL_TYPE_DATE:
        return dateOf(d->out.get<ISC_DATE>(field.offset));
    case SQL_TYPE_TIME:
        return timeOf(d->out.get<ISC_TIME>(field.offset));
    case SQL_TIMESTAMP: {
        const auto stamp = d->out.get<ISC_TIMESTAMP>(field.offset);
        return QDateTime(dateOf(stamp.timestamp_date), timeOf(stamp.timestamp_time));
    }
    // Fixed-length texts come here too, since prepare() has made them varying.
    case SQL_VARYING:
        return field.charset == Octets ? QVariant(bytes(column)) : QVariant(text(column));
    case SQL_BLOB:
        // Subtype 1 is text; other blobs are given as bytes.
        return field.subType == 1 ? QVariant(text(column)) : QVariant(bytes(column));
    default:
        throw Exception(tr("Database %1: the column %2 has an unknown type.").arg(d->status.file(), columnName(column)));
    }
}

} // namespace platform
