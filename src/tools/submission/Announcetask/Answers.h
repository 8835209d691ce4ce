#pragma once
// What an engine said to the last submission of a page.
#include <QString>
#include <optional>

namespace Announcetask {

struct TAnswer
{
    QString Summary{}; // the status line, or why it failed
    QString Address{}; // that its links are relative to
    QString Html{};
};

QString AnswerFolder(int project);
void SaveAnswer(int project, const QString &engine, const QString &pageUrl, const TAnswer &answer);
std::optional<TAnswer> LoadAnswer(int project, const QString &engine, const QString &pageUrl);
void RemoveAnswer(int project, const QString &engine, const QString &pageUrl);

} // namespace Announcetask
