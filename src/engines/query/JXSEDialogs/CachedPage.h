#pragma once
#include <QDate>
#include <QString>

namespace JXSEDialogs {

struct TSECacheInputRec
{
    QString Caption{}, Info{};
    int SeId = 0;
    QString Location{}, Phrase{};
    int Page = 1;
    QDate Date{};
};

// The engine's result page as it came on that day.
void ShowSECacheResForm(const TSECacheInputRec &wanted);

} // namespace JXSEDialogs
