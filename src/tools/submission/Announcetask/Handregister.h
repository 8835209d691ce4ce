#pragma once
// Runs an engine's script: makes its requests from templates and a page's values, and judges the answer.
#include "Announcetask/Answers.h"
#include "Announcetask/Engines.h"
#include "platform/network/Http.h"
#include <stop_token>

namespace Announcetask {

class TValues
{
public:
    void Set(const QString &name, const QString &value) { m_values[name.toLower()] = value; }
    std::optional<QString> Find(const QString &name) const; // in any letter case

private:
    QHash<QString, QString> m_values;
};

// Puts the encoded values in place of their quoted names: "Title"[60], "KeyWords"{2}, "Url"$\ . Throws when the form page has
// not given one of "#1", "#2" ….
QString InsertKeyWords(const QString &text, const TValues &values);

QString FailureOf(const platform::HttpAnswer &answer); // in words; empty for a whole answer with a status of success

struct TOutcome
{
    bool Success = false;
    int Status = 0; // of the answer to the submission itself; 0: none has come
    TAnswer Answer{};
};

// For one submission, whose requests share their cookies. After the stop it throws an Abort.
class THandRegister
{
public:
    THandRegister(const platform::Connection &connection, bool allowAuthenticationUI, std::stop_token stop);

    bool VisitHomePage = false;
    TOutcome Start(const TSubData &engine, TValues values);

private:
    platform::HttpAnswer load(const QString &url, const QString &referrer, std::optional<QByteArray> body = {});
    void readFormPage(const TSubData &engine, const QString &address, TValues &values);

    platform::HttpRequest m_request;
};

} // namespace Announcetask
