#pragma once
// Fills an HTML template with named blocks that are shown, chosen among alternatives or repeated:
//
//     <RUD_ROW><tr><td>NAME</td></tr></RUD_ROW>       with the marker word RUD_ and the block ROW
//
//     TWideTemplateParser parser;
//     parser.LoadFromFile(definitions);                // marker word, blocks and alternatives
//     *parser.GetBlocCyVarList("ROW") = names;         // one value for each local variable and repetition
//     parser.SetSelected("AL_DATA", "ROW");
//     parser.ParsTemplate();
//
// A block named like VarBlocName defines variables for the whole report, "NAME value" on each line.
#include "Gradecommon/Documents.h"
#include "platform/objects/Exception.h"
#include <QStringList>
#include <atomic>
#include <deque>
#include <functional>

namespace Gradecommon {

enum TBlocType { btUnknown, btHelpText, btCycle };

struct TBloc
{
    TBlocType BlType = btUnknown;
    QString Name;
    QStringList LocalVariables; // NAME=value; of a cycle the names alone
    QStringList CycleVarValues; // the first repetition's values, then the second's, …
    int IterCount = -1;         // repetitions; below 0: as many as there are values
    int IterNum = 0;            // the repetition that comes next, from 0

    int GetIterCount() const;
    void fields(auto &&field)
    {
        field("BlType", BlType);
        field("Name", Name);
        field("LocalVariables", LocalVariables);
        field("CycleVarValues", CycleVarValues);
    }
};

struct TAlterList
{
    QString Name;
    QStringList AlterListText; // names of blocks, of which one is shown
    QString SelectedBloc;

    void AddBloc(const QString &bloc); // unless it is there
    void fields(auto &&field)
    {
        field("Name", Name);
        field("AlterListText", AlterListText);
        field("SelectedBloc", SelectedBloc);
    }
};

// Names are looked up without regard to case; pointers hold as long as the parser.
struct TBlocs : std::deque<TBloc>
{
    TBloc &Add(const QString &name, TBlocType type = btUnknown);
    TBloc *FindBloc(QStringView name);
};
struct TAlterLists : std::deque<TAlterList>
{
    TAlterList &Add(const QString &name, const QStringList &blocs); // the first one is selected
    TAlterList *FindAlterList(QStringView name);
};

class TWideTemplateParser : public TWideDocStre
{
public:
    QString TemplFileName, OutFileName;
    QString BlocDic; // the marker word
    QString VarBlocName = QStringLiteral("VARBLOC");
    QStringList VariableList; // NAME=value, replaced in the whole report
    TBlocs Blocs;
    TAlterLists AlterLists;
    std::function<void(TWideTemplateParser &, TBloc &)> OnNeedData; // before a block and each repetition of it
    std::function<void(const QString &report, bool &save)> OnReportMade;

    void Assign(const TWideTemplateParser &other) { publish(other.published()); }
    [[nodiscard]] bool LoadFromFile(const QString &document);
    QStringList *GetBlocLocVarList(const QString &bloc); // null: no such block
    QStringList *GetBlocCyVarList(const QString &bloc);
    bool SetSelected(const QString &alterList, const QString &bloc); // false: one of them doesn't exist

    // The number of blocks in the template; -1: stopped before, or its markers don't balance (then it is written as it stands).
    int ParsTemplate();
    void SetStopped(bool stopped) { m_stopped = stopped; } // any thread
    bool GetStopped() const { return m_stopped; }

protected:
    enum Failure { NoTemplateName, NoOutputName, Unreadable };
    [[noreturn]] virtual void fail(Failure failure) const;
    QVariantMap published() const override;
    void publish(const QVariantMap &values) override;

private:
    struct Part
    {
        QString text; // or the block's name
        bool isBloc = false;
        std::vector<Part> content{};
    };
    int parse(QStringView text, std::vector<Part> &top) const;
    QString blocAt(QStringView text) const;
    void fill(const std::vector<Part> &parts, QList<QStringList> &scopes, QString &report);
    void fillBloc(const Part &part, QList<QStringList> &scopes, QString &report);
    void defineVariables(const std::vector<Part> &parts);
    bool isHidden(const TBloc &bloc) const;

    std::atomic<bool> m_stopped = false;
};

class ELoadTemplateException : public Exception
{
public:
    using Exception::Exception;
};

// The one of the report windows, whose log shows its failures as HTML.
class TTemplateParser : public TWideTemplateParser
{
protected:
    [[noreturn]] void fail(Failure failure) const override;
};

void SetVariables(QString &text, const QStringList &variables); // NAME=value

} // namespace Gradecommon
