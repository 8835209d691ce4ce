#pragma once
// Which parts of a piece of work had errors, each with a button that shows them. Main thread.
#include "ZQEMailFindC/ZQEMailFindErrorDlg.h"

namespace Allycore {

using TShowErrors = std::function<void()>; // none: that part had no errors

struct TErrorLine
{
    QString Label;
    TShowErrors Show;
};
void ShowErrorsForm(const QString &caption, const QString &header, const QString &info, const QList<TErrorLine> &lines);

// A part without a value is one that no service is asked for, and has no line.
struct TPartnerErrorScanForm
{
    QString MetaError{};
    std::optional<TShowErrors> Rank{}, Backlinks{}, Indexed{}, DirInfo{};
    void ShowModal() const;
};

struct TPartnerErrorCheckAgreementsForm
{
    std::optional<TShowErrors> Rank{}, Pages{}, Links{}, Indexed{};
    void ShowModal() const;
};

struct TPartnerShowMailErrorForm
{
    QList<ZQEMailFindC::TSiteError> Find{}, Send{};
    void ShowModal() const;
};

void ShowSendEmailErrorsDetail(const QList<ZQEMailFindC::TSiteError> &errors, const QString &pluginName);

} // namespace Allycore
