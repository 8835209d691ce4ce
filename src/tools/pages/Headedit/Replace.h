#pragma once
// Finding and replacing in the files of pages. Any thread.
#include "Headedit/PageDocument.h"
#include <QRegularExpression>
#include <QStringList>

namespace Headedit {

enum FindOption { ExactMatch = 1, MatchCase = 2 };
// An exact match has whole words, and any white space or none between them; else the text is a regular expression. Throws when it
// isn't a valid one.
QRegularExpression FindPattern(const QString &text, int options);

// By its signs, as "<table", "color:red" or "old-shop.com", or since it is the number of a telephone or a counter ("UA-12345-1", "GTM-ABCDEF").
// Else it is meant for people.
bool IsCode(const QString &text);
// `with`, as it can take a match's place there. What is no code is meant for people: "table" leaves <table>, its class and its style alone, and
// "2026" the addresses of pictures. None: that, or it would break the page, as a link would in a title.
// Who sees the place may change words in code, too, but doesn't see that a quote ends a string.
std::optional<QString> Fitting(const QString &page, QString with, qsizetype from, qsizetype to, bool isSeen = false);

struct ReplaceTask
{
    QRegularExpression find;
    QString with;
    KeepsLocked keepsLocked{}; // none: no
    int project = 0;           // for the log
};

// One match in the whole line or lines around it, before and after.
struct ReplaceStep
{
    QString fileName, before, after; // the last may be edited
    int place, length, newLength;
};
enum class ReplaceAnswer { Replace, Ignore, ReplaceAll, Cancel };
using ReplaceQuestion = std::function<ReplaceAnswer(ReplaceStep &step)>;

struct ReplaceResult
{
    QString fileName{};
    int found = 0, replaced = 0;
};
// Without a question it replaces all. Its answer ReplaceAll empties it. False: cancelled, what was replaced before is saved.
bool ReplaceInPage(const QString &fileName, const ReplaceTask &task, ReplaceQuestion &question, ReplaceResult &result);

// `done` is called after each page, one at a time, and says whether to go on. What fails is logged.
void ReplaceInPages(const QStringList &fileNames, const ReplaceTask &task, ReplaceQuestion question,
    const std::function<bool(const ReplaceResult &result)> &done);

} // namespace Headedit
