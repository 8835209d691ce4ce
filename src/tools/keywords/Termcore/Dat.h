#pragma once
// What the keyword tool keeps: a project's baskets, the suggestions of earlier searches, and named values of both kinds of
// keywords. One thread. Each change is one transaction: when it throws, file and memory are as they were.
#include "Termcore/Markets.h"
#include "platform/database/Database.h"
#include <QHash>
#include <QSet>
#include <future>
#include <optional>
#include <stop_token>

namespace Termcore {

constexpr int LongestKeyword = 80, LongestBasketName = 40;
QString NormalizeSpaces(const QString &text); // trimmed, with one blank where there are several, tabs or line breaks

struct TKeyword
{
    int Id = 0; // above 0 in a basket, below 0 in a list of suggestions
    QString Phrase{};
    std::optional<qint64> Searches{}, Competition{}; // a month; pages
    int Nom = 0; // its place in the list that suggested it
    // Suggestions only.
    bool Exact = false; // one of those that were typed
    QString Trend{};
    int MaxMonth = 0;
};

struct TNewKeyword
{
    TKeyword Keyword{}; // its id doesn't count
    QHash<QString, QString> Values{}; // by name
    QDateTime Found{}; // their day, as in TValue
};

struct TBasket
{
    int Id = 0;
    QString Name;
};

struct TSearchInputs // of Get Suggestions and of Spy on competitors
{
    QString LastKeywords, LastDomains;
    QStringList RecentKeywords, RecentDomains;
};

struct TValue
{
    int Owner = 0; // a keyword's id; for a few names the project's
    QString Name;
    std::optional<QString> Text; // none removes it
    QDateTime Found{}; // a copy keeps its day; none: now
};

class TDat
{
public:
    TDat(); // throws when the database can't be opened
    ~TDat();

    // Gives a new project its "General basket", and goes to the basket that was open last.
    void OpenProject(int id, const QString &url);
    int ProjectId() const { return m_project; }
    const QString &ProjectUrl() const { return m_url; }
    void SetProjectUrl(const QString &url) { m_url = url; } // its site has moved
    const TOptions &Options() const { return m_options; }
    void SetOptions(const TOptions &options);
    const TSearchInputs &Inputs() const { return m_inputs; }
    void SetInputs(const TSearchInputs &inputs);

    void DeleteProject(int id); // all that is kept for it; not the open one

    QList<TBasket> Baskets() const; // by name
    QList<TBasket> FilledBaskets(int project) const; // these two need no open project
    QList<TKeyword> KeywordsOf(int basket) const;
    const TBasket &Basket() const { return m_basket; }
    bool IsNameTaken(const QString &name, int exceptBasket = 0) const; // in any letter case
    void SwitchBasket(int id); // remembered at once; throws "basket not found"
    void CreateBasket(const QString &name, bool copyKeywords); // and goes there
    void RenameBasket(const QString &name);
    void DeleteBasket(); // goes to the first that is left

    const QList<TKeyword> &Keywords() const { return m_keywords.rows; } // of the current basket, the most searched first
    const TKeyword *Find(int id) const; // in the current basket or the shown suggestions; good until the next change

    // The one way into a basket (0: the current one). Phrases are trimmed; empty and too long ones are left out. One that is there
    // in any letter case keeps its row and gets what is known. The number of different phrases that were taken.
    int Add(const QList<TNewKeyword> &keywords, int basket = 0);
    int AddPhrases(const QStringList &phrases); // in lower case
    int TakeTooLong() { return std::exchange(m_tooLong, 0); } // how many have been left out for that since the last call
    void Move(const QList<int> &ids, int basket); // with all their values; for copying see CopyToBasket()
    void Delete(const QList<int> &ids);

    // The list of a search, see SearchKey().
    void ShowSuggestions(int key);
    int SuggestionsKey() const { return m_key; }
    const QList<TKeyword> &Suggestions() const { return m_suggestions.rows; }
    void ReplaceSuggestions(int key, const QList<TNewKeyword> &keywords);
    void StoreFigures(const QList<TKeyword> &known); // by phrase, in the current basket and the shown suggestions

    // Read when first asked for, so it doesn't matter how many there are. TViewData knows their names.
    std::optional<QString> Value(int owner, const QString &name) const;
    TValue DatedValue(int owner, const QString &name) const; // to be copied
    void ReadAhead(QStringList names) const; // in the background, so that sorting a long list by them needn't wait
    // The oldest and the newest day on which the current basket's keywords got values of these names; none without any.
    // Of those that this view has checked, if it is given. With many keywords that takes a while, so any thread may ask the reader.
    using TDaysReader = std::function<std::pair<QDate, QDate>(const std::stop_token &)>;
    TDaysReader DaysOf(const QStringList &names, std::optional<TView> checkedBy = {}) const;
    // Before that, the values whose names begin like those of `dropped` go from their owners.
    void Store(const QList<TValue> &values, const QList<TValue> &dropped = {});

    // Which keywords a view analyses.
    bool IsChecked(TView view, int id) const { return checked(view).contains(id); }
    void SetChecked(TView view, const QList<int> &ids, bool isChecked);
    void SetAllChecked(TView view, bool isChecked);
    QList<TKeyword> CheckedKeywords(TView view) const; // of the current basket

    QList<TEstimatorEntry> SelectedEstimatorEntries(TEstimatorGroup group) const; // those of all projects

private:
    struct Rows
    {
        QList<TKeyword> rows;
        QHash<int, qsizetype> places;
        Rows(QList<TKeyword> keywords = {});
    };
    using Values = QHash<int, std::optional<QString>>; // by owner
    using ValuesByName = QHash<QString, Values>;
    struct Column // the values of one name
    {
        Values values;
        std::shared_future<ValuesByName> ahead; // what has been stored since it began is in `values`
        int singleReads = 0;
        bool isWhole = false;
    };
    class Change;

    ValuesByName readWhole(const QStringList &names) const; // any thread
    const QSet<int> &checked(TView view) const;
    QList<int> estimatorChoice() const;
    void seedEstimatorChoice();
    void change(const std::function<void(Change &)> &work);
    void enter(const std::function<TBasket(Change &)> &basket);

    mutable platform::Database m_database;
    platform::Database m_readDatabase; // after a failed write all wait for a connection's last transaction
    mutable platform::Transaction m_reading;
    mutable platform::Query m_readValue;
    int m_project = -1, m_key = 0, m_tooLong = 0;
    QString m_url;
    TOptions m_options;
    TSearchInputs m_inputs;
    TBasket m_basket;
    Rows m_keywords, m_suggestions;
    std::stop_source m_closing;
    mutable QHash<QString, Column> m_columns;
    mutable QHash<TView, QSet<int>> m_checked;
};

} // namespace Termcore
