#pragma once
// The sites for which no address was found, or to which no letter went. Main thread.
#include "ZQEMailFindC/ZQEMailFindCmp.h"

namespace ZQEMailFindC {

struct TSiteError
{
    QString Site;
    TZQEMailFindErrorRecord Error;
};
QList<TSiteError> FailedSites(const TZQEMailFindProgressRecord &progress);

// True: closed with OK.
bool ShowErrors(const QString &caption, const QString &header, const QList<TSiteError> &errors, const QString &pluginName);
bool ShowFindEmailErrorsDetail(const QList<TSiteError> &errors, const QString &pluginName);
inline bool ShowFindEmailErrorsDetail(const TZQEMailFindCmp &finder, const QString &pluginName)
{
    return ShowFindEmailErrorsDetail(FailedSites(finder.ReadProgressData()), pluginName);
}

void ShowErrorCodesHelp();

} // namespace ZQEMailFindC
