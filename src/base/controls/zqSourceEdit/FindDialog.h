#pragma once
// Finds and replaces in the source view. What was looked for last is known as long as the program runs.
#include <QDialog>
#include <QTextCursor>
#include <functional>

class QComboBox;
class QFormLayout;
class QPlainTextEdit;
class QPushButton;
class QTabBar;

namespace zqSourceEdit {

class FindDialog : public QDialog
{
    Q_OBJECT

public:
    // Makes what takes a match's place. None: it can't be replaced now.
    using Fitting = std::function<std::optional<QString>(const QString &text, const QString &with, int from, int length)>;
    FindDialog(QPlainTextEdit *source, Fitting fitting);

    void find(bool canReplace = true); // the page "Replace" is hidden without it
    void replace();
    void findNext(bool backward = false); // without the dialog
    static bool hasText();                // there is something to find next
    void setNotFound(const QString &message) { m_notFound = message; } // %1: what was looked for

Q_SIGNALS:
    void found(); // the source's selection is another one
    void replacedAll(int count);

private:
    enum Mode { Find, Replace, ReplaceAll };
    struct Match
    {
        int from = -1, length = 0;
        std::optional<QString> replacement{};
    };
    void show(int page, bool canReplace);
    void showPage(int page);
    void run(Mode mode);
    std::vector<Match> matches(int from, int to, bool firstOnly) const;
    std::vector<Match> rest(int at, bool backward, bool firstOnly) const;
    Match next(int at, bool backward) const;
    bool isBehind(bool backward) const; // there are others on the cursor's other side
    int replace(std::vector<Match> all);
    int start(bool backward, bool goesOn) const;
    void takeSelection();
    void select(const Match &match);
    int confirm(const Match &match);
    void tellNothing(bool backward);

    QPlainTextEdit *m_source;
    const Fitting m_fitting;
    QString m_notFound;
    QTabBar *m_pages;
    QComboBox *m_text, *m_with;
    QFormLayout *m_texts;
    QPushButton *m_finding;
    QList<QPushButton *> m_replacing;
    QTextCursor m_range;   // the user's selection, where it looks for "Selected text only"
    QTextCursor m_chosen;  // the last selection that it knows
    QVariantList m_wanted; // in the last run, while it can go on from the cursor
};

} // namespace zqSourceEdit
