#pragma once
// Everything slow that the keyword tool does, one thing at a time: a search, a refresh, an analysis. A run is a row of phases; a
// phase starts its jobs and ends when they have. Jobs load on other threads; their results are stored, and all handlers called, on
// the main thread, never before the starting call has returned. Project and basket must stay as they are meanwhile.
#include "Termcore/ViewData.h"
#include <functional>

namespace JXSEJobCmn {
class IJXSEJob;
}

namespace Termcore {

enum TRunKind { rkNone, rkSearch, rkRefresh, rkOwnKeywords, rkAnalysis };
enum TCellState { csSettled, csWaiting, csScanning }; // the last two: the run is going to replace the figure

struct TRunOutcome
{
    TRunKind Kind = rkNone;
    bool Stopped = false;
    // What became of META keywords, the competitors' or the own: -1 no page could be read, 0 they have none, else how many were taken.
    int Found = 1;
};

class TRun
{
public:
    explicit TRun(TDat &dat);
    ~TRun(); // breaks off all, waits for it, and calls no handler

    // Each throws what the user is to be told (nothing typed, nothing ticked) before anything has begun.
    // Remembers the text among the recent inputs and shows its kept suggestions, until the answer replaces them.
    void Search(TView view, const QString &text);
    void RefreshBasket(TView view);
    void ImportOwnKeywords(); // "Get META keywords from site"
    void Analyze(TView view);

    TRunKind Kind() const; // none when it is idle, also in OnFinish
    bool IsRunning() const { return Kind() != rkNone; }
    void Stop();   // the competitors that have come still get their figures; a second Stop ends that too
    void Cancel(); // all phases; OnFinish follows

    TCellState State(TMeasure measure, int keyword, int position = 0) const;
    bool HasNewList() const;                             // the suggestions of this or the last search have come; their figures may not
    bool HasErrors() const;                              // a query of this or the last run has failed
    QList<Ref<JXSEJobCmn::IJXSEJob>> QueryJobs() const; // for SEShowErrorsDetail()

    std::function<void()> OnRowsChanged;  // suggestions, basket or competitors: pointers and rows are stale
    std::function<void()> OnCellsChanged; // figures, states or HasErrors(); may come often
    std::function<void(const QString &address)> OnProgress; // the page that is being read; plain text
    std::function<void(const QString &text)> OnFailure;     // for a message box; all else goes to the message log
    // Call `answer` once, at any time; empty: cancelled. Close the dialog in OnFinish if it is still open.
    std::function<void(const QByteArray &picture, std::function<void(const QString &)> answer)> OnCaptcha;
    std::function<void(const TRunOutcome &)> OnFinish; // once for each run

private:
    class Private;
    const std::unique_ptr<Private> d;
};

} // namespace Termcore
