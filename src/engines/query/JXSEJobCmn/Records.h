#pragma once
// What tools and the query engine say to each other: the question, its progress, and the result pages.
#include <QDateTime>
#include <QList>
#include <QMap>
#include <QStringList>
#include <chrono>

namespace JXSEJobCmn {

// Kinds of results: natural, advertisement, image, video, news (w), shopping, map, place, blog, discussion, book (k), realtime.
int kindNumber(char letter); // 0 to 11 in that order, as it is stored; -1: no such kind

struct TSEResult
{
    QString Url{}, Title{}, Text{}; // no address: the engine hides it; the result has its place all the same
    char Kind = 'n';
    bool SiteOnly = false; // the engine tells the site, "https://www.example.com", and hides which of its pages it is
};

enum TSELocationState { lsApplied = 0, lsNotOffered = 2, lsNotAccepted = 4 }; // not applied: results of the default place

struct TSEDataRecord // a result page
{
    int SeId = 0, PhraseIndex = 0, LocationIndex = -1;
    TSELocationState LocationState = lsApplied;
    int Page = 1;
    qint64 Total = 0;
    QList<TSEResult> Results{}; // in page order
    QMap<QString, QString> Values{};
};

enum TSETaskState { tsWaiting, tsScanning, tsPaused, tsDone, tsFailed };

struct TSEWorkProgressDetailRecord // a task: one phrase with one engine and one location
{
    int SeId = 0, SeIndex = 0, PhraseIndex = 0, LocationIndex = -1; // SeIndex: in SeNames; -1: no location
    int Steps = 0;                                                  // pages that have arrived
    QDateTime FinishTime{};
    TSETaskState State = tsWaiting;
    int ErrorCode = 0; // the HTTP status; from 1000 up a connection failure
    QString ErrorMessage{}, ErrorDetail{};
};

struct TSEWorkProgressRecord
{
    int Tasks = 0, TasksDone = 0;
    int Steps = 0, StepsDone = 0; // pages
    double Percent = 0;           // of the tasks
    qint64 BytesCache = 0, BytesInternet = 0;
    QDateTime StartTime{};
    std::chrono::seconds TimeLeft{}; // 0 while it can't be told
    QString StatusText{};
    QStringList Phrases{}, SeNames{};
    QList<TSEWorkProgressDetailRecord> Details{}; // ordered by phrase, engine id, location
};

// Passed on by the scan connector; a tool may derive its own.
struct TJXSEJobCmpProgressEventData
{
    virtual ~TJXSEJobCmpProgressEventData() = default;
    qintptr Tag = 0;
    int Task = 0;
    TSEWorkProgressRecord Progress;
};

// The index of that task, or -1.
int QuickFindSEProgressDetail(int seId, int phraseIndex, const TSEWorkProgressRecord &progress, int locationIndex = -1);

} // namespace JXSEJobCmn
