#pragma once
// The sheet "Find & Replace": a text is replaced in all chosen pages, at once or after a look at each match.
#include "Headedit/Replace.h"
#include "core/Jobs.h"
#include <QWidget>

class QCheckBox;
class QGroupBox;
class QLabel;
class QPlainTextEdit;
class QPushButton;

namespace zqStSkinTree {
class TTree;
}

namespace Headedit {

struct ReplacePages
{
    QStringList files;
    QString root; // what the report leaves out of their names
    int project = 0;
    KeepsLocked keepsLocked{};
};

class TFindReplacePanel : public QWidget
{
    Q_OBJECT

public:
    // `pages` gives the chosen ones; call updateButtons() when there are some after there were none, or the other way round.
    TFindReplacePanel(core::JobGroup group, std::function<ReplacePages()> pages);
    ~TFindReplacePanel() override; // the page that is being written is finished all the same

    bool running() const { return m_run != nullptr; }
    bool replacesAll() const { return m_run && !m_asks; } // and ends without an answer
    void updateButtons();
    void clearReport();

Q_SIGNALS:
    void started();
    void finished(const QStringList &changed);

private:
    struct Run; // shared with the job
    QWidget *makeSteps();
    void start(bool stepwise);
    void showStep(const ReplaceStep &step);
    void answer(ReplaceAnswer answer);
    void report();
    QString nameOf(const QString &fileName) const; // for the user
    void end();

    const core::JobGroup m_group;
    const std::function<ReplacePages()> m_pages;
    QPlainTextEdit *m_find, *m_with, *m_before, *m_after;
    QCheckBox *m_exact, *m_case;
    QPushButton *m_stepwise, *m_all;
    QList<QPushButton *> m_answers;
    QGroupBox *m_steps;
    QWidget *m_views;
    QLabel *m_progress;
    zqStSkinTree::TTree *m_report;
    std::shared_ptr<Run> m_run;
    std::optional<ReplaceStep> m_step; // it waits for an answer
    bool m_asks = false;               // before each replacement
    QString m_root;
    int m_done = 0, m_count = 0;
    QStringList m_changed;
    bool m_withIsOwn = false; // typed by the user, no longer a copy of what is looked for
};

} // namespace Headedit
