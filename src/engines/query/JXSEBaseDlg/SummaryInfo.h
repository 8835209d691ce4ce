#pragma once
// Small controls of report pages and history dialogs.
#include "JXSEIntf/Interfaces.h"
#include <QComboBox>
#include <QLabel>
#include <array>
#include <span>

class QPushButton;

namespace JXSEBaseDlg {

using JXSEIntf::TChangeSummary;
using TKindCounts = std::array<int, 12>; // results by JXSEJobCmn::kindNumber(); natural ones aren't shown

struct TChangeKind
{
    int TChangeSummary::*count;
    const char *name, *label, *picture; // the name is yet to be translated; "Not Found" has neither label nor picture
};
std::span<const TChangeKind> ChangeKinds(); // in the order in which they are shown

// "Changes summary: ✓ 28 ▲ 12 ▼ 5": what is 0 is left out, and all of it when all are.
class TChangeSummaryFrame : public QWidget
{
public:
    explicit TChangeSummaryFrame(const QString &caption = {});

    void SetCaption(const QString &caption) { m_caption->setText(caption); }
    QString Caption() const { return m_caption->text(); }
    void Show(const TChangeSummary &summary, const TKindCounts &kinds = {});
    void Clear() { Show({}); }
    bool IsEmpty() const { return m_caption->isHidden(); }

private:
    QLabel *m_caption;
    QList<QLabel *> m_changes, m_kinds; // none where nothing is shown
};

// A choice among addresses, which may be longer than the control: its list shows them whole, and so does the tool tip of a cut one.
class THintComboBox : public QComboBox
{
public:
    THintComboBox() { setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon); }
    void showPopup() override;

private:
    bool event(QEvent *event) override;
};

// Opens a web page, and nothing else.
class TUrlLabel : public QLabel
{
public:
    TUrlLabel();
    void SetUrl(const QString &url, const QString &caption = {});
};

bool IsWebAddress(const QString &url); // http or https

// Hidden until there were errors.
class TErrorScanFrame : public QWidget
{
public:
    explicit TErrorScanFrame(std::function<void()> showDetails);
    void ShowInfo() { tell(false); } // a rescan will follow
    void ShowButton() { tell(true); }

private:
    void tell(bool button);

    QLabel *m_label;
    QPushButton *m_button;
};

} // namespace JXSEBaseDlg
