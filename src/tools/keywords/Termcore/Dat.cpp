/*
 * Holds a project's baskets, keywords, suggestions and their stored values over a database, with
 * the shown rows and the values already read kept in memory. Writing goes through change(), which
 * runs the work on a Change inside one transaction and afterwards brings cached values and ticks
 * up to date; enter() builds on it to make another basket the current one. Reading goes through a
 * second connection, value by value at first and then a whole name at once, possibly on another
 * thread. OpenProject() has to come before the methods that work on the current project or basket,
 * since it sets both and empties the caches. Ids above 0 are keywords of a basket, ids below 0 are
 * suggestions, and both own rows of KW_ANALYZE.
 */
#include "Termcore/Dat.h"
#include "Termcore/Lists.h"
#include "platform/objects/Text.h"
#include "zqUtils/CommaText.h"
#include "zqwtool/Uwordtool.h"

using platform::Query;
using platform::Transaction;

namespace Termcore {
namespace {

// A text of 255 characters still goes into PVALUE, one of 256 into PLONGVALUE. Trends are cut at
// their limit instead.
constexpr int longestShortValue = 255, longestTrend = 256;
// A screenful is read value by value. Whoever asks for more is sorting or reporting, and one reading of them all is faster.
constexpr int mostSingleReads = 300;
// First line of CHECKEDSE when the recent inputs follow it. Text that doesn't start with this is
// read as having no recent inputs.
const QString inputsMark = QStringLiteral("#10.0");

// The text is translated, so the name written for a new basket depends on the language at that
// time. Baskets with a null DESCRIPTION get it at each reading.
QString generalBasket()
{
    return tr("General basket");
}

// A project and a keyword may have the same number; the names tell their values apart.
const QString isOfProject = QStringLiteral("(PPARAM NOT LIKE '%:%' OR PPARAM LIKE '%:chk' OR PPARAM LIKE '%:jxse')");

TSearchInputs readInputs(const Query &row, int first) // of LAST_KEYWORD_SEARCH, LAST_KEYWORD_SUGGEST, CHECKEDSE
{
    const QString recent = row.text(first + 2);
    const QStringList lines = recent.startsWith(inputsMark) ? recent.split("\r\n") : QStringList();
    return {row.text(first), row.text(first + 1), zqUtils::SplitCommaText(lines.value(1)), zqUtils::SplitCommaText(lines.value(2))};
}

// The searches that a project still offers.
QSet<int> searchKeysOfAll(Transaction &transaction)
{
    // DeleteProject() removes the suggestions whose key is not in this set, so each kind of search
    // whose results should survive must add its keys here.
    QSet<int> keys;
    for (Query row(transaction, "SELECT SITE_ID, LAST_KEYWORD_SEARCH, LAST_KEYWORD_SUGGEST, CHECKEDSE FROM KW_SETTINGS"); row.next();) {
        const TSearchInputs inputs = readInputs(row, 1);
        // These two views are keyed by the project, without a text. The other two are keyed by the
        // text with 0 for the project, so projects with the same input share one set of
        // suggestions.
        for (const TView view : {vwPomvia, vwAnalytics})
            keys += SearchKey(view, {}, row.integer(0));
        for (const QString &text : QStringList{inputs.LastKeywords} + inputs.RecentKeywords)
            keys += SearchKey(vwSuggestions, text, 0);
        for (const QString &text : QStringList{inputs.LastDomains} + inputs.RecentDomains)
            keys += SearchKey(vwSpy, text, 0);
    }
    return keys;
}

// The ending must stay one of those in isOfProject, or the ticks would be taken for a value of the
// keyword that has the project's number.
QString checkName(TView view)
{
    return ViewName(view) + ":chk";
}

// Null means that the figure is unknown, which sorting and filling in treat differently from a
// known 0.
std::optional<qint64> figureOf(const Query &row, int column)
{
    return row.isNull(column) ? std::nullopt : std::optional(row.large(column));
}

QVariant orNull(std::optional<qint64> figure)
{
    return figure ? QVariant(*figure) : QVariant();
}

// Queries that use this must select PVALUE and PLONGVALUE as their first two columns.
// Change::store() fills just one of them, so a PLONGVALUE that isn't null is the whole text.
QString valueOf(const Query &row) // of PVALUE, PLONGVALUE
{
    return row.text(row.isNull(1) ? 0 : 1);
}

QList<TKeyword> readKeywords(Transaction &transaction, int basket)
{
    QList<TKeyword> keywords;
    for (Query rows(transaction, "SELECT ID, PHRASE, COUNTER, COMPETITOR, NOM FROM KW_BASKET_LIST WHERE GROUPID = :BASKET", basket); rows.next();)
        keywords.append({rows.integer(0), rows.text(1), figureOf(rows, 2), figureOf(rows, 3), rows.integer(4)});
    // The swapped sides put high figures first, while equal ones go by rising Id. An empty
    // optional is less than any number, so unknown figures come last: 500 (Id 9), 500 (Id 4) and
    // unknown (Id 2) become 4, 9, 2.
    std::ranges::sort(keywords, [](const TKeyword &a, const TKeyword &b) { return std::tie(b.Searches, a.Id) < std::tie(a.Searches, b.Id); });
    return keywords;
}

// The Ids are negated here, so that one int tells a suggestion from a keyword in Find(), fillIn()
// and the owner column of KW_ANALYZE. Row 12 of KW_TICKER becomes Id -12.
QList<TKeyword> readSuggestions(Transaction &transaction, int key)
{
    QList<TKeyword> keywords;
    for (Query rows(transaction, "SELECT ID, PHRASE, COUNTER, COMPETITOR, NOM, EXACT, TREND, MAXMONTH FROM KW_TICKER WHERE HASH = :HASH",
                    key); rows.next();)
        keywords.append({-rows.integer(0), rows.text(1), figureOf(rows, 2), figureOf(rows, 3), rows.integer(4), rows.boolean(5), rows.text(6), rows.integer(7)});
    // Negating the Id again gives the row's number, so equal places are ordered by rising row
    // number.
    std::ranges::sort(keywords, {}, [](const TKeyword &keyword) { return std::pair(keyword.Nom, -keyword.Id); });
    return keywords;
}

// The condition is pasted into the SQL as it is: it must be fixed text that begins with " AND" and
// may refer to the table as G.
QList<TBasket> readBaskets(Transaction &transaction, int project, const QString &condition = {})
{
    QList<TBasket> baskets;
    for (Query rows(transaction, "SELECT ID, DESCRIPTION FROM KW_BASKET_GROUP G WHERE PROJECTID = :SITE" + condition, project); rows.next();)
        baskets.append({rows.integer(0), rows.isNull(1) ? generalBasket() : rows.text(1)});
    std::ranges::sort(baskets, [](const TBasket &a, const TBasket &b) { return a.Name.toCaseFolded().localeAwareCompare(b.Name.toCaseFolded()) < 0; });
    return baskets;
}

// The keys are case-folded, so a lookup must fold its phrase, too. Of phrases that differ only in
// case the last one wins, and value() gives 0 for a phrase that isn't there.
QHash<QString, int> idsByPhrase(const QList<TKeyword> &keywords)
{
    QHash<QString, int> ids;
    for (const TKeyword &keyword : keywords)
        ids[keyword.Phrase.toCaseFolded()] = keyword.Id;
    return ids;
}

// Expects a phrase that went through NormalizeSpaces(); otherwise surplus blanks would count
// towards the length.
bool fits(const QString &phrase)
{
    return !phrase.isEmpty() && phrase.size() <= LongestKeyword;
}

// Gives the name as it is to be stored. Called within change(), its exception ends the work before
// the statement that would use the name.
QString basketName(const QString &typed)
{
    const QString name = typed.trimmed();
    if (name.isEmpty() || name.size() > LongestBasketName)
        throw Exception(tr("The name of a basket has 1 to %1 characters.").arg(LongestBasketName));
    return name;
}

} // namespace

QString NormalizeSpaces(const QString &text)
{
    QString normal;
    for (const QChar c : text.normalized(QString::NormalizationForm_C).trimmed()) { // simplified() would take the wide blank of Japanese, too
        if (c > u' ' && c != QChar::Nbsp) // which web pages and letters have between words
            normal += c == u'İ' ? u'i' : c; // whose lower case in Turkish is a plain "i", and to Qt one with two dots
        else if (!normal.isEmpty() && normal.back() != u' ')
            normal += u' ';
    }
    // A control character at the end isn't trimmed at the start, but leaves a blank in the loop,
    // which goes here.
    return normal.trimmed();
}

// The writing within one transaction. It notes the values, so that memory can follow after the commit.
class TDat::Change
{
public:
    Change(Transaction &transaction, int project) : transaction(transaction), m_project(project) {}

    // A value without Text deletes the row, whereas an empty text is stored. An existing row of
    // the same name and owner is overwritten.
    void store(const TValue &value)
    {
        if (value.Text) {
            // Both columns are written each time, one of them as null. Without that, a short text
            // replacing a long one would leave the old PLONGVALUE, which valueOf() prefers.
            const bool isShort = value.Text->size() <= longestShortValue;
            const auto textIf = [&](bool wanted) { return wanted ? QVariant(*value.Text) : QVariant(); };
            // COALESCE takes the current time when the value brings no date of its own.
            transaction.execute("UPDATE OR INSERT INTO KW_ANALYZE (PPARAM, BASKET_ID, PTIMESTAMP, PVALUE, PLONGVALUE) "
                                "VALUES (:NAME, :OWNER, COALESCE(:FOUND, CURRENT_TIMESTAMP), :SHORT_TEXT, :LONG_TEXT) MATCHING (PPARAM, BASKET_ID)",
                                value.Name, value.Owner, value.Found.isValid() ? QVariant(value.Found) : QVariant(), textIf(isShort), textIf(!isShort));
        } else {
            transaction.execute("DELETE FROM KW_ANALYZE WHERE PPARAM = :NAME AND BASKET_ID = :OWNER", value.Name, value.Owner);
        }
        // Deletions are noted as well; change() then remembers that there is no value, and Value()
        // needn't ask the database.
        stored += value;
    }

    // The owner is passed separately because the row's id may have been generated only just now;
    // the Id within the keyword isn't used.
    void store(int owner, const TNewKeyword &keyword)
    {
        for (const auto &[name, text] : keyword.Values.asKeyValueRange())
            store({owner, name, text, keyword.Found});
    }

    // A row for each tick would make "Check All" as slow as an import.
    void storeChecked(TView view, const QSet<int> &ids)
    {
        QStringList numbers;
        for (const int id : ids)
            numbers += QString::number(id);
        // With no ticks left this stores an empty text and doesn't delete the row. The ids 4 and 9
        // become "4,9" or "9,4", as a set has no order.
        store({m_project, checkName(view), numbers.join(u',')});
        checked[view] = ids;
    }

    void fillIn(int id, const TKeyword &known)
    {
        // This tests whether the figures are there, not whether they are 0: a known 0 is written
        // and replaces an older number.
        if (!known.Searches && !known.Competition)
            return;
        // The sign chooses the table, and abs() below turns a suggestion's Id back into its row
        // number. COALESCE keeps the stored figure where the new one is unknown.
        const QString table = id > 0 ? "KW_BASKET_LIST" : "KW_TICKER";
        transaction.execute("UPDATE " + table + " SET COUNTER = COALESCE(:SEARCHES, COUNTER), COMPETITOR = COALESCE(:PAGES, COMPETITOR) WHERE ID = :ID",
                            orNull(known.Searches), orNull(known.Competition), std::abs(id));
    }

    // Adds or completes keywords and returns how many different rows they ended in. With "Red
    // shoes" in the basket, adding "red shoes", "hat" and "Hat" fills in the first, inserts the
    // second, fills that in for the third and returns 2.
    int add(const QList<TNewKeyword> &keywords, int basket)
    {
        QHash<QString, int> present = idsByPhrase(readKeywords(transaction, basket));
        QSet<int> taken;
        for (const TNewKeyword &added : keywords) {
            const TKeyword &keyword = added.Keyword;
            const QString phrase = NormalizeSpaces(keyword.Phrase);
            if (!fits(phrase))
                continue;
            // A phrase not yet there gets the entry 0, and the reference then receives the
            // generated id. So a repetition later in the list finds the new row and doesn't insert
            // a second one.
            int &id = present[phrase.toCaseFolded()];
            if (id) {
                fillIn(id, keyword);
            } else {
                id = transaction.execute("INSERT INTO KW_BASKET_LIST (ID, PROJECTID, GROUPID, PHRASE, COUNTER, COMPETITOR, NOM) "
                                         "VALUES (GEN_ID(GEN_KW_BASKET_LIST_ID, 1), :SITE, :BASKET, :PHRASE, :SEARCHES, :PAGES, :NOM) RETURNING ID",
                                         m_project, basket, phrase, orNull(keyword.Searches), orNull(keyword.Competition), keyword.Nom).integer(0);
            }
            store(id, added);
            taken += id;
        }
        return int(taken.size());
    }

    // The results of a view belong together: of each, the heir gets those of the later day.
    void bequeath(int from, int heir)
    {
        // A value's view is its name up to the first colon.
        const auto viewOf = [](const TValue &value) { return value.Name.section(u':', 0, 0); };
        const auto daysOf = [&](const QList<TValue> &values) {
            QHash<QString, QDate> days;
            // A missing day is an invalid QDate, which is less than any valid one. So a view that
            // the heir lacks is inherited whenever the other has a dated value.
            for (const TValue &value : values)
                days[viewOf(value)] = std::max(days.value(viewOf(value)), value.Found.date());
            return days;
        };
        // Both lists are read before anything is written, so the comparison of days doesn't shift
        // while values are replaced.
        const QList<TValue> present = valuesOf(heir), inherited = valuesOf(from);
        const QHash<QString, QDate> before = daysOf(present), found = daysOf(inherited);
        const auto isLater = [&](const TValue &value) { return found.value(viewOf(value)) > before.value(viewOf(value)); };
        // The heir's older values of the view go first, even those the other keyword doesn't have,
        // lest two readings mix. If `from` has "x:a" of day 5 and the heir "x:b" of day 3, only
        // "x:a" remains; on equal days the heir keeps its own.
        for (const TValue &value : present) {
            if (isLater(value))
                store({heir, value.Name, {}});
        }
        for (const TValue &value : inherited) {
            // The date goes along, or the inherited result would seem to be found today.
            if (isLater(value))
                store({heir, value.Name, value.Text, value.Found});
        }
    }

    // The keyword's values needn't be deleted here: DeleteProject() clears the values whose
    // keyword is gone.
    void removeKeyword(int id) { transaction.execute("DELETE FROM KW_BASKET_LIST WHERE ID = :ID", id); }

    // The values go first, because their owners are known only from the rows of KW_TICKER. The
    // negated Ids that readSuggestions() gives are just those owners.
    void removeSuggestions(int key)
    {
        for (const TKeyword &keyword : readSuggestions(transaction, key))
            transaction.execute("DELETE FROM KW_ANALYZE WHERE BASKET_ID = :OWNER", keyword.Id);
        transaction.execute("DELETE FROM KW_TICKER WHERE HASH = :HASH", key);
    }

    // Stores the name as given; checking its length and whether it is taken is up to the caller.
    TBasket addBasket(const QString &name)
    {
        const int id = transaction.execute("INSERT INTO KW_BASKET_GROUP (ID, PROJECTID, DESCRIPTION, NOTES) "
                                           "VALUES (GEN_ID(GEN_KW_BASKET_GROUP_ID, 1), :SITE, :NAME, :NOTES) RETURNING ID",
                                           m_project, name, tr("type your notes on the basket here")).integer(0);
        // The id exists only after the insertion, hence the second statement. FilledBaskets()
        // finds the keywords of a basket through this GROUPID.
        transaction.execute("UPDATE KW_BASKET_GROUP SET GROUPID = ID WHERE ID = :ID", id);
        return {id, name};
    }

    void removeBasket(int id)
    {
        transaction.execute("DELETE FROM KW_BASKET_LIST WHERE GROUPID = :BASKET", id);
        transaction.execute("DELETE FROM KW_BASKET_GROUP WHERE ID = :BASKET", id);
    }

    Transaction &transaction;
    // In the order of writing, so that of two values with the same name and owner the later one
    // ends up in the cache.
    QList<TValue> stored;
    QHash<TView, QSet<int>> checked;

private:
    // PVALUE and PLONGVALUE come first for valueOf(). The brackets in isOfProject make the NOT
    // apply to the whole condition.
    QList<TValue> valuesOf(int keyword)
    {
        QList<TValue> values;
        for (Query rows(transaction, "SELECT PVALUE, PLONGVALUE, PPARAM, PTIMESTAMP FROM KW_ANALYZE WHERE BASKET_ID = :OWNER AND NOT " + isOfProject,
                        keyword); rows.next();)
            values.append({keyword, rows.text(2), valueOf(rows), rows.dateTime(3)});
        return values;
    }

    const int m_project;
};

// `places` maps an Id to its index in `rows`, so the two must change together. The methods here
// replace the whole object for that reason.
TDat::Rows::Rows(QList<TKeyword> keywords) : rows(std::move(keywords))
{
    places.reserve(rows.size());
    for (qsizetype place = 0; place < rows.size(); ++place)
        places[rows.at(place).Id] = place;
}

// m_database serves the writing and the reading of whole columns, m_readDatabase the short
// readings of the window. m_readValue is prepared within m_reading, which therefore has to be
// initialised before it. The reloads after change() count on m_reading seeing what was just
// committed.
TDat::TDat()
    : m_database(platform::openDatabase("Termhunter.dll")), m_readDatabase(platform::openDatabase("Termhunter.dll")),
      m_reading(m_readDatabase, Transaction::Read),
      m_readValue(m_reading, "SELECT PVALUE, PLONGVALUE, PTIMESTAMP FROM KW_ANALYZE WHERE PPARAM = :NAME AND BASKET_ID = :OWNER")
{
    seedEstimatorChoice();
}

TDat::~TDat()
{
    // A reading started by ReadAhead() uses this object, and letting go of its last future waits
    // for its end. The request makes readWhole() stop at the next row, so that closing doesn't
    // wait for the full table.
    m_closing.request_stop();
}

// The notes are copied out because the Change lives only within the transaction. If an exception
// leaves run(), the lines after it aren't reached and memory stays as it was.
void TDat::change(const std::function<void(Change &)> &work)
{
    QList<TValue> stored;
    QHash<TView, QSet<int>> checked;
    Transaction transaction(m_database);
    transaction.run([&] {
        Change change(transaction, m_project);
        work(change);
        stored = change.stored;
        checked = change.checked;
    });
    // Only names that already have a column are updated; the others are read when they are first
    // asked for. Entries made while a column is read ahead win over that reading in Value().
    for (const TValue &value : std::as_const(stored)) {
        if (const auto column = m_columns.find(value.Name); column != m_columns.end())
            column->values[value.Owner] = value.Text;
    }
    m_checked.insert(checked);
}

// `basket` finds or creates the basket within the transaction. The members change only after
// change() has returned, so a failure leaves the former basket and its keywords in place.
void TDat::enter(const std::function<TBasket(Change &)> &basket)
{
    TBasket entered;
    Rows keywords;
    change([&](Change &change) {
        entered = basket(change);
        // IS DISTINCT FROM spares the writing when the basket is already noted, and unlike <> it
        // also holds when the column is null.
        change.transaction.execute("UPDATE KW_SETTINGS SET LAST_BASKET_OPENED_ID = :BASKET WHERE SITE_ID = :SITE"
                                   " AND LAST_BASKET_OPENED_ID IS DISTINCT FROM :BASKET",
                                   entered.Id, m_project);
        // Read within the writing transaction, so that keywords just added to the basket are
        // included.
        keywords = readKeywords(change.transaction, entered.Id);
    });
    m_basket = entered;
    m_keywords = keywords;
}

void TDat::OpenProject(int id, const QString &url)
{
    TOptions options;
    TSearchInputs inputs;
    // The new number has to be set before enter(), because change() hands m_project to the Change,
    // which creates baskets under it. If something throws, the guard puts the former number back.
    const int before = std::exchange(m_project, id);
    auto goBack = qScopeGuard([&] { m_project = before; });
    enter([&](Change &change) {
        int last = 0;
        if (Query row(change.transaction, "SELECT LAST_BASKET_OPENED_ID, ANALYZE_PARAMS, LAST_KEYWORD_SEARCH, LAST_KEYWORD_SUGGEST, CHECKEDSE "
                                          "FROM KW_SETTINGS WHERE SITE_ID = :SITE",
                      id); row.next()) {
            last = row.integer(0);
            options = TOptions::FromText(row.text(1));
            inputs = readInputs(row, 2);
        } else {
            // A project opened for the first time gets its settings row here; SetOptions() and
            // SetInputs() only update and rely on it.
            change.transaction.execute("INSERT INTO KW_SETTINGS (ID, SITE_ID, LAST_KEYWORD_SEARCH, LAST_KEYWORD_SUGGEST, SELPARAM, CHECKEDSE, ANALYZE_PARAMS) "
                                       "VALUES (GEN_ID(GEN_KW_SETTINGS, 1), :SITE, '', '', '', :MARK, :OPTIONS)",
                                       id, inputsMark, options.ToText());
        }
        const QList<TBasket> baskets = readBaskets(change.transaction, id);
        if (baskets.isEmpty())
            return change.addBasket(generalBasket());
        // false is less than true, so the basket opened last wins, and failing that the one with
        // the general name. If neither exists, max() returns the first of equals, which is the
        // first by name.
        return std::ranges::max(baskets, {}, [&](const TBasket &basket) {
            return std::pair(basket.Id == last, basket.Name.compare(generalBasket(), Qt::CaseInsensitive) == 0);
        });
    });
    goBack.dismiss();
    m_url = url;
    m_options = options;
    m_inputs = inputs;
    // m_checked is keyed by the view alone, so the former project's ticks would show in the new
    // one. Clearing a column whose reading is still under way waits for that reading.
    m_columns.clear();
    m_checked.clear();
    m_key = 0;
    m_suggestions = {};
}

// Equal options cause no writing, and m_options changes only once the database has taken the new
// ones.
void TDat::SetOptions(const TOptions &options)
{
    if (options != m_options)
        change([&](Change &change) { change.transaction.execute("UPDATE KW_SETTINGS SET ANALYZE_PARAMS = :OPTIONS WHERE SITE_ID = :SITE",
                                                                options.ToText(), m_project); });
    m_options = options;
}

void TDat::SetInputs(const TSearchInputs &inputs)
{
    // Must keep the layout that readInputs() takes apart: the mark, then the keywords, then the
    // domains, one line each.
    const QString recent = QStringList{inputsMark, zqUtils::CommaText(inputs.RecentKeywords), zqUtils::CommaText(inputs.RecentDomains)}.join("\r\n");
    change([&](Change &change) {
        change.transaction.execute("UPDATE KW_SETTINGS SET LAST_KEYWORD_SEARCH = :KEYWORDS, LAST_KEYWORD_SUGGEST = :DOMAINS, CHECKEDSE = :RECENT"
                                   " WHERE SITE_ID = :SITE",
                                   inputs.LastKeywords, inputs.LastDomains, recent, m_project);
    });
    m_inputs = inputs;
}

// The order matters: the baskets go before the values, which are recognised by their missing
// keywords, and the settings before the search keys are gathered.
void TDat::DeleteProject(int id)
{
    change([&](Change &change) {
        for (const TBasket &basket : readBaskets(change.transaction, id))
            change.removeBasket(basket.Id);
        // This deletes also the rows of baskets that were deleted or merged before.
        change.transaction.execute("DELETE FROM KW_ANALYZE V WHERE BASKET_ID > 0 AND NOT " + isOfProject
                                   + " AND NOT EXISTS (SELECT 1 FROM KW_BASKET_LIST K WHERE K.ID = V.BASKET_ID)");
        // Without isOfProject this would also delete the values of a keyword that happens to have
        // the project's number.
        change.transaction.execute("DELETE FROM KW_ANALYZE WHERE BASKET_ID = :OWNER AND " + isOfProject, id);
        change.transaction.execute("DELETE FROM KW_SETTINGS WHERE SITE_ID = :SITE", id);
        // The project's settings are gone by now, so its searches count only if another project
        // offers them, too.
        const QSet<int> wanted = searchKeysOfAll(change.transaction);
        // The keys are gathered first, so that no query is open on KW_TICKER while its rows are
        // deleted.
        QList<int> found;
        for (Query keys(change.transaction, "SELECT DISTINCT HASH FROM KW_TICKER"); keys.next();)
            found += keys.integer(0);
        for (const int key : std::as_const(found)) {
            if (!wanted.contains(key))
                change.removeSuggestions(key);
        }
    });
}

QList<TBasket> TDat::Baskets() const
{
    return readBaskets(m_reading, m_project);
}

// The condition compares with G.GROUPID, which addBasket() sets to the basket's own ID.
QList<TBasket> TDat::FilledBaskets(int project) const
{
    return readBaskets(m_reading, project, " AND EXISTS (SELECT 1 FROM KW_BASKET_LIST L WHERE L.GROUPID = G.GROUPID)");
}

QList<TKeyword> TDat::KeywordsOf(int basket) const
{
    return readKeywords(m_reading, basket);
}

// Ignores case and outer blanks, as basketName() trims, too. `exceptBasket` lets a basket be
// renamed to its own name in other capitals.
bool TDat::IsNameTaken(const QString &name, int exceptBasket) const
{
    return std::ranges::any_of(Baskets(), [&](const TBasket &basket) {
        return basket.Id != exceptBasket && basket.Name.compare(name.trimmed(), Qt::CaseInsensitive) == 0;
    });
}

// Callers pass the current project's baskets, so an id of another project's basket ends in the
// exception before anything is written to it.
static TBasket basketOf(const QList<TBasket> &baskets, int id)
{
    const auto found = std::ranges::find(baskets, id, &TBasket::Id);
    if (found == baskets.end())
        throw Exception(tr("basket not found"));
    return *found;
}

void TDat::SwitchBasket(int id)
{
    enter([&](Change &) { return basketOf(Baskets(), id); });
}

void TDat::CreateBasket(const QString &name, bool copyKeywords)
{
    if (IsNameTaken(name))
        throw Exception(tr("Basket \"%1\" already exists!").arg(name));
    // Gathered before enter() replaces m_keywords. The copies bring phrase and figures but no
    // Values, and add() gives them ids of their own.
    QList<TNewKeyword> copies;
    for (const TKeyword &keyword : copyKeywords ? Keywords() : QList<TKeyword>())
        copies.append({keyword});
    enter([&](Change &change) {
        const TBasket basket = change.addBasket(basketName(name));
        change.add(copies, basket.Id);
        return basket;
    });
}

void TDat::RenameBasket(const QString &name)
{
    if (IsNameTaken(name, m_basket.Id))
        throw Exception(tr("Basket \"%1\" already exists!").arg(name));
    change([&](Change &change) { change.transaction.execute("UPDATE KW_BASKET_GROUP SET DESCRIPTION = :NAME WHERE ID = :ID",
                                                            basketName(name), m_basket.Id); });
    // Reached only after the commit, so a name that basketName() refuses leaves the old one in
    // memory.
    m_basket.Name = basketName(name);
}

void TDat::DeleteBasket()
{
    enter([&](Change &change) {
        change.removeBasket(m_basket.Id);
        // A project is never left without a basket: in the same transaction either the first
        // remaining one by name is chosen or a new general one created.
        const QList<TBasket> left = readBaskets(change.transaction, m_project);
        return left.isEmpty() ? change.addBasket(generalBasket()) : left.first();
    });
}

// Looks only in the current basket and the suggestions shown, and gives nullptr for anything else.
// The pointer is into the list and ends with its next reload.
const TKeyword *TDat::Find(int id) const
{
    const Rows &list = id > 0 ? m_keywords : m_suggestions;
    const auto place = list.places.constFind(id);
    return place == list.places.cend() ? nullptr : &list.rows[*place];
}

int TDat::Add(const QList<TNewKeyword> &keywords, int basket)
{
    // 0 stands for the current basket. basketOf() throws if the basket has been deleted in the
    // meantime.
    const int target = basketOf(Baskets(), basket ? basket : m_basket.Id).Id;
    int taken = 0;
    change([&](Change &change) { taken = change.add(keywords, target); });
    // Adds to the count of earlier calls, and only once the adding has succeeded. Empty phrases
    // are skipped by add() as well, but not counted here.
    m_tooLong += int(std::ranges::count_if(keywords, [](const TNewKeyword &added) { return NormalizeSpaces(added.Keyword.Phrase).size() > LongestKeyword; }));
    if (target == m_basket.Id)
        m_keywords = KeywordsOf(target);
    return taken;
}

int TDat::AddPhrases(const QStringList &phrases)
{
    QList<TNewKeyword> keywords;
    for (const QString &phrase : phrases)
        keywords.append({{.Phrase = zqwtool::LowerCase(NormalizeSpaces(phrase))}});
    return Add(keywords);
}

void TDat::Move(const QList<int> &ids, int basket)
{
    // Without this return each keyword would find itself as its twin in the target basket and be
    // deleted.
    if (basketOf(Baskets(), basket).Id == m_basket.Id)
        return;
    change([&](Change &change) {
        const QHash<QString, int> present = idsByPhrase(readKeywords(change.transaction, basket));
        QHash<int, int> twins;
        for (const int id : ids) {
            // Find() limits this to keywords of the current basket; suggestions and ids that are
            // no longer there are passed over.
            const TKeyword *keyword = id > 0 ? Find(id) : nullptr;
            if (!keyword)
                continue;
            // The target already has the phrase, so the two are merged: the twin takes the known
            // figures and the later results, and only then does the moved row go.
            if (const int twin = present.value(keyword->Phrase.toCaseFolded())) {
                change.fillIn(twin, *keyword);
                change.bequeath(id, twin);
                change.removeKeyword(id);
                twins[id] = twin;
            } else {
                // The row keeps its id, so its values and ticks stay with it without further
                // writing.
                change.transaction.execute("UPDATE KW_BASKET_LIST SET GROUPID = :BASKET WHERE ID = :ID", basket, id);
            }
        }
        // A merged keyword's tick passes to its twin: with 7 merged into 3, the ticks 7 and 8
        // become 3 and 8. A twin that was ticked already stays ticked, and a view without a change
        // isn't written.
        for (const TView view : {vwSummary, vwDetails, vwPpc}) {
            QSet<int> ticks = checked(view);
            for (const auto &[id, twin] : twins.asKeyValueRange()) {
                if (ticks.remove(id))
                    ticks += twin;
            }
            if (ticks != checked(view))
                change.storeChecked(view, ticks);
        }
    });
    m_keywords = KeywordsOf(m_basket.Id);
}

void TDat::Delete(const QList<int> &ids)
{
    change([&](Change &change) {
        for (const int id : ids) {
            // Ids of suggestions and of keywords outside the current basket are ignored.
            if (id > 0 && Find(id))
                change.removeKeyword(id);
        }
    });
    m_keywords = KeywordsOf(m_basket.Id);
}

void TDat::ShowSuggestions(int key)
{
    m_suggestions = readSuggestions(m_reading, key);
    // ReplaceSuggestions() and StoreFigures() use this key to know which list to load again.
    m_key = key;
}

void TDat::ReplaceSuggestions(int key, const QList<TNewKeyword> &keywords)
{
    change([&](Change &change) {
        QHash<QString, TKeyword> old; // what comes again keeps its figures until there are new ones: they may be refused
        for (const TKeyword &keyword : readSuggestions(change.transaction, key))
            old[NormalizeSpaces(keyword.Phrase).toCaseFolded()] = keyword;
        // The rows go, but what comes again is inserted under its old ID. Its values in
        // KW_ANALYZE, owned by the negated ID, thus still belong to it.
        change.transaction.execute("DELETE FROM KW_TICKER WHERE HASH = :HASH", key);
        QSet<QString> present;
        for (const TNewKeyword &added : keywords) {
            const TKeyword &keyword = added.Keyword;
            const QString phrase = NormalizeSpaces(keyword.Phrase);
            // Of repeated phrases the first one counts, whatever the capitals.
            if (!fits(phrase) || present.contains(phrase.toCaseFolded()))
                continue;
            // Added before the insertion, because the size of the set is also the NOM: 1, 2, 3 and
            // so on, without gaps for skipped phrases.
            present += phrase.toCaseFolded();
            const QString trend = keyword.Trend.left(longestTrend);
            // take() also removes the entry, so that `old` ends with just the phrases that didn't
            // come again. For a new phrase the Id is 0, which NULLIF turns to null and the
            // generator replaces; an Id of -12 gives the row ID 12 again.
            const TKeyword before = old.take(phrase.toCaseFolded());
            const int id = change.transaction.execute(
                "INSERT INTO KW_TICKER (ID, HASH, NOM, PHRASE, COUNTER, COMPETITOR, EXACT, TREND, MAXMONTH) "
                "VALUES (COALESCE(NULLIF(CAST(:BEFORE AS INT), 0), GEN_ID(GEN_KW_TICKER_ID, 1)), :HASH, :NOM, :PHRASE, :SEARCHES, :PAGES, "
                ":EXACT, :TREND, :BEST) RETURNING ID",
                -before.Id, key, present.size(), phrase, orNull(keyword.Searches ? keyword.Searches : before.Searches),
                orNull(keyword.Competition ? keyword.Competition : before.Competition), keyword.Exact,
                trend.isEmpty() ? QVariant() : trend, std::clamp(keyword.MaxMonth, 0, 12)).integer(0);
            change.store(-id, added);
        }
        // Their rows are gone and their IDs not used again above, so the values they own go as
        // well.
        for (const TKeyword &gone : std::as_const(old))
            change.transaction.execute("DELETE FROM KW_ANALYZE WHERE BASKET_ID = :OWNER", gone.Id);
    });
    if (key == m_key)
        ShowSuggestions(key);
}

// Completes phrases that are already in the current basket or the suggestions shown, and adds
// none. Apart from the case, a phrase must be spelled as it is stored, since blanks aren't
// normalised here.
void TDat::StoreFigures(const QList<TKeyword> &known)
{
    change([&](Change &change) {
        for (const QHash<QString, int> &ids : {idsByPhrase(Keywords()), idsByPhrase(Suggestions())}) {
            for (const TKeyword &keyword : known) {
                if (const int id = ids.value(keyword.Phrase.toCaseFolded()))
                    change.fillIn(id, keyword);
            }
        }
    });
    m_keywords = KeywordsOf(m_basket.Id);
    ShowSuggestions(m_key);
}

// Returns nothing if there is no such row. Every answer is kept in the column of its name,
// including that there is none.
std::optional<QString> TDat::Value(int owner, const QString &name) const
{
    Column &column = m_columns[name];
    if (const auto known = column.values.constFind(owner); known != column.values.cend())
        return *known;
    // All rows of this name have been read, so an owner that isn't among them has no value.
    if (column.isWhole)
        return {};
    // Counted for each name. The first 300 owners not yet known are read singly; the 301st leads
    // to the reading of the whole column.
    if (++column.singleReads <= mostSingleReads) {
        const auto close = qScopeGuard([this] { m_readValue.close(); });
        return column.values[owner] = m_readValue.bind(0, name).bind(1, owner).next() ? std::optional(valueOf(m_readValue)) : std::nullopt;
    }
    // Takes the result of ReadAhead() if there is one, waiting for its end if need be; otherwise
    // the column is read here and now.
    Values whole = column.ahead.valid() ? std::exchange(column.ahead, {}).get().value(name) : readWhole({name}).value(name);
    // insert() overwrites equal owners, so what the column already knew wins. It may have been
    // stored after the whole reading began.
    whole.insert(column.values);
    column.values = whole;
    column.isWhole = true;
    return whole.value(owner);
}

// Goes to the database each time, as the columns in memory have no dates. Without a row, the
// result has neither Text nor a valid Found.
TValue TDat::DatedValue(int owner, const QString &name) const
{
    const auto close = qScopeGuard([this] { m_readValue.close(); });
    if (m_readValue.bind(0, name).bind(1, owner).next())
        return {owner, name, valueOf(m_readValue), m_readValue.dateTime(2)};
    return {owner, name, {}};
}

// Gives ":NAME0,:NAME1" for two names. The list must not be empty, since "IN ()" is not valid SQL.
static QString placesOf(const QStringList &names)
{
    QStringList parameters;
    for (qsizetype place = 0; place < names.size(); ++place)
        parameters += QString(":NAME%1").arg(place);
    return parameters.join(u',');
}

// A keyword's values lie together in the file, so several names cost little more than one.
TDat::ValuesByName TDat::readWhole(const QStringList &names) const
{
    // May run on another thread, so it has a transaction of its own and leaves m_columns alone;
    // its result is taken over in Value().
    Transaction transaction(m_database, Transaction::Read);
    Query rows(transaction, "SELECT PVALUE, PLONGVALUE, BASKET_ID, PPARAM FROM KW_ANALYZE WHERE PPARAM IN (" + placesOf(names) + u')');
    for (int place = 0; place < names.size(); ++place)
        rows.bind(place, names[place]);
    ValuesByName values;
    // When the object is closing, the result is cut short.
    while (!m_closing.stop_requested() && rows.next())
        values[rows.text(3)].insert(rows.integer(2), valueOf(rows));
    return values;
}

void TDat::ReadAhead(QStringList names) const
{
    // Looking a name up creates its column, so from here on change() notes what is stored under it
    // while the reading runs. Names already whole or being read are left out.
    names.removeIf([this](const QString &name) { return name.isEmpty() || m_columns[name].isWhole || m_columns[name].ahead.valid(); });
    // With at most 300 keywords the single readings in Value() can serve them all.
    if (names.isEmpty() || Keywords().size() <= mostSingleReads)
        return;
    // One reading serves all the names. Each column holds a copy of the future and takes only its
    // own name's values from it.
    const std::shared_future<ValuesByName> ahead = std::async(std::launch::async, &TDat::readWhole, this, names);
    for (const QString &name : std::as_const(names))
        m_columns[name].ahead = ahead;
}

TDat::TDaysReader TDat::DaysOf(const QStringList &names, std::optional<TView> checkedBy) const
{
    // The returned function has copies of all it needs and doesn't refer to this object, so it can
    // run on another thread while basket and ticks change.
    return [names, basket = m_basket.Id, ticks = checkedBy ? std::optional(checked(*checkedBy)) : std::nullopt](const std::stop_token &stop) {
        std::pair<QDate, QDate> found;
        if (names.isEmpty())
            return found;
        platform::Database database = platform::openDatabase("Termhunter.dll"); // the window's own reading needn't queue behind it
        Transaction transaction(database, Transaction::Read);
        Query days(transaction, "SELECT A.PTIMESTAMP, K.ID FROM KW_BASKET_LIST K JOIN KW_ANALYZE A ON A.BASKET_ID = K.ID "
                                "WHERE K.GROUPID = :BASKET AND A.PPARAM IN (" + placesOf(names) + u')');
        days.bind(0, basket);
        for (int place = 0; place < names.size(); ++place)
            days.bind(place + 1, names[place]);
        while (!stop.stop_requested() && days.next()) {
            // Without `checkedBy` there are no ticks to go by, and every keyword of the basket
            // counts.
            if (ticks && !ticks->contains(days.integer(1)))
                continue;
            const QDate day = days.dateTime(0).date();
            // An invalid QDate is less than any valid one: max() gets over it, but min() would
            // keep it for good, hence the test. Days 5, 3 and 8 end as 3 and 8.
            found = {found.first.isValid() ? std::min(found.first, day) : day, std::max(found.second, day)};
        }
        return found;
    };
}

// The Name of a dropped value is a beginning: "x:" deletes both "x:a" and "x:b" of that owner. The
// new values come afterwards, so they survive even if their names begin like that.
void TDat::Store(const QList<TValue> &values, const QList<TValue> &dropped)
{
    change([&](Change &change) {
        Query names(change.transaction, "SELECT PPARAM FROM KW_ANALYZE WHERE BASKET_ID = :OWNER");
        for (const TValue &beginning : dropped) {
            for (names.bind(0, beginning.Owner); names.next();) {
                // Each name is deleted through store(), so that the cached columns learn of it,
                // too.
                if (names.text(0).startsWith(beginning.Name))
                    change.store({beginning.Owner, names.text(0), {}});
            }
            names.close();
        }
        for (const TValue &value : values)
            change.store(value);
    });
}

// Parsed from the stored list on first use and then kept. The reference is into m_checked, so
// whoever changes ticks works on a copy and lets change() put the new set in place.
const QSet<int> &TDat::checked(TView view) const
{
    if (const auto known = m_checked.constFind(view); known != m_checked.cend())
        return *known;
    QSet<int> ids;
    const QString text = Value(m_project, checkName(view)).value_or(QString());
    for (const QStringView id : QStringView(text).split(u',', Qt::SkipEmptyParts))
        ids += id.toInt();
    return m_checked[view] = ids;
}

void TDat::SetChecked(TView view, const QList<int> &ids, bool isChecked)
{
    QSet<int> ticks = checked(view);
    // insert() and remove() return different types; the casts to void let both stand in one
    // conditional expression.
    for (const int id : ids)
        isChecked ? void(ticks.insert(id)) : void(ticks.remove(id));
    change([&](Change &change) { change.storeChecked(view, ticks); });
}

void TDat::SetAllChecked(TView view, bool isChecked)
{
    // Only the current basket's keywords are ticked or unticked; ticks in the project's other
    // baskets stay.
    SetChecked(view, m_keywords.places.keys(), isChecked);
}

QList<TKeyword> TDat::CheckedKeywords(TView view) const
{
    QList<TKeyword> keywords = Keywords();
    keywords.removeIf([&](const TKeyword &keyword) { return !IsChecked(view, keyword.Id); });
    return keywords;
}

// One table holds the chosen bid sources, languages and countries together, for all projects.
QList<int> TDat::estimatorChoice() const
{
    QList<int> ids;
    for (Query rows(m_reading, "SELECT SE_ID FROM KW_BID_SE ORDER BY ID"); rows.next();)
        ids += rows.integer(0);
    return ids;
}

QList<TEstimatorEntry> TDat::SelectedEstimatorEntries(TEstimatorGroup group) const
{
    QList<TEstimatorEntry> entries;
    for (const int id : estimatorChoice()) {
        // The choice mixes the groups, so an id counts only if the entry found in this group
        // really has it.
        if (const TEstimatorEntry entry = TEstimatorLists::Get().Entry(group, id); entry.Id == id)
            entries += entry;
    }
    return entries;
}

// Fills in a first choice for each group that has none, and leaves the others alone.
void TDat::seedEstimatorChoice()
{
    const TEstimatorLists &lists = TEstimatorLists::Get();
    QList<int> missing;
    if (std::ranges::none_of(estimatorChoice(), [&](int id) { return lists.BidSources.contains(id); }))
        missing += lists.BidSources.mid(0, 1);
    for (const TEstimatorGroup group : {egLanguages, egCountries}) {
        if (!SelectedEstimatorEntries(group).isEmpty())
            continue;
        for (const TEstimatorEntry &entry : lists.Entries(group)) {
            // The group's number less one is the index, so the order of TEstimatorGroup and that
            // of FirstChoice must agree.
            if (lists.FirstChoice[group - 1].contains(entry.Param))
                missing += entry.Id;
        }
    }
    if (missing.isEmpty())
        return;
    change([&](Change &change) {
        for (const int id : std::as_const(missing))
            change.transaction.execute("INSERT INTO KW_BID_SE (ID, SE_ID) VALUES (GEN_ID(GEN_KW_BID_SE_ID, 1), :ENTRY)", id);
    });
}

} // namespace Termcore
