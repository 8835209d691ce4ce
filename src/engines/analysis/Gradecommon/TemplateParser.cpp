/*
 * Turns a template into a report in two passes: parse cuts the text at the marker word into a tree
 * of text and blocks, then fill walks the tree and appends to one string, replacing variables on
 * the way. fill and fillBloc call each other, with scopes as the stack of variables of the blocks
 * entered so far. ParsTemplate drives it all from reading to writing and calls the two handlers in
 * between. A stop is looked for between parts and repetitions, and one seen before OnReportMade
 * leaves the output unwritten.
 */
#include "Gradecommon/TemplateParser.h"
#include "core/Fields.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"

using namespace Qt::StringLiterals;

namespace Gradecommon {

// The pointer is const or not as the container is. Of entries with the same name the first is
// found.
static auto named(auto &items, QStringView name)
{
    const auto found = std::find_if(items.begin(), items.end(),
                                    [&](const auto &item) { return name.compare(item.Name, Qt::CaseInsensitive) == 0; });
    return found == items.end() ? nullptr : &*found;
}

int TBloc::GetIterCount() const
{
    // A count that was set wins. Without local variables the negative count is returned, which
    // also keeps the division below from dividing by zero. Two variables and seven values make
    // three repetitions, and the last value stays unused.
    if (IterCount >= 0 || LocalVariables.isEmpty())
        return IterCount;
    return int(CycleVarValues.size() / LocalVariables.size());
}

void TAlterList::AddBloc(const QString &bloc)
{
    if (!AlterListText.contains(bloc))
        AlterListText += bloc;
}

TBloc &TBlocs::Add(const QString &name, TBlocType type)
{
    TBloc &bloc = emplace_back();
    bloc.Name = name;
    bloc.BlType = type;
    return bloc;
}

TBloc *TBlocs::FindBloc(QStringView name)
{
    return named(*this, name);
}

TAlterList &TAlterLists::Add(const QString &name, const QStringList &blocs)
{
    // value(0) gives an empty name for an empty list, so then no block is selected.
    return emplace_back(TAlterList{name, blocs, blocs.value(0)});
}

TAlterList *TAlterLists::FindAlterList(QStringView name)
{
    return named(*this, name);
}

bool TWideTemplateParser::LoadFromFile(const QString &document)
{
    Root.clear();
    RepStream = u"Parser"_s;
    return LoadFromDocFile(document);
}

QStringList *TWideTemplateParser::GetBlocLocVarList(const QString &bloc)
{
    TBloc *found = Blocs.FindBloc(bloc);
    return found ? &found->LocalVariables : nullptr;
}

QStringList *TWideTemplateParser::GetBlocCyVarList(const QString &bloc)
{
    TBloc *found = Blocs.FindBloc(bloc);
    return found ? &found->CycleVarValues : nullptr;
}

bool TWideTemplateParser::SetSelected(const QString &alterList, const QString &bloc)
{
    TAlterList *list = AlterLists.FindAlterList(alterList);
    const TBloc *found = Blocs.FindBloc(bloc);
    if (!list || !found)
        return false;
    if (list->AlterListText.contains(found->Name))
        list->SelectedBloc = found->Name;
    else
        list->AlterListText.prepend(found->Name);
    return true;
}

void SetVariables(QString &text, const QStringList &variables)
{
    // The first "=" divides, so "A=b=c" puts "b=c" for A; a line without a name before it is
    // skipped. The order matters, as later variables also work on the values put in earlier: "A=B"
    // and then "B=C" turn A into C.
    for (const QString &line : variables) {
        const auto equals = line.indexOf(u'=');
        if (equals > 0)
            text.replace(line.first(equals), line.sliced(equals + 1));
    }
}

// The block whose name and ">" begin the text; null when there is none.
QString TWideTemplateParser::blocAt(QStringView text) const
{
    // Without a ">" the end is -1, which becomes an empty name and so no block.
    const auto end = text.indexOf(u'>');
    const QStringView name = text.first(std::max<qsizetype>(end, 0));
    if (name.isEmpty())
        return {};
    // The stored spelling is returned, not the template's: fill compares with VarBlocName exactly.
    // Being asked first, this name also hides a block of the same name in Blocs.
    if (name.compare(VarBlocName, Qt::CaseInsensitive) == 0)
        return VarBlocName;
    const TBloc *bloc = named(Blocs, name);
    return bloc ? bloc->Name : QString();
}

int TWideTemplateParser::parse(QStringView text, std::vector<Part> &top) const
{
    // The stack of open blocks, as pointers into the tree. They hold because only the innermost
    // list grows: a list whose last part is still open gets no new parts, so that part isn't
    // moved.
    std::vector<std::vector<Part> *> levels{&top};
    const auto addText = [&](QStringView piece) {
        if (!piece.isEmpty())
            levels.back()->push_back({piece.toString()});
    };
    int blocs = 0;
    qsizetype from = 0;
    // Every find of the marker word is tested, but only "<" or "</" before it and a known name
    // with ">" after it make a marker. An empty marker word skips the loop and leaves the whole
    // template as one piece of text.
    for (qsizetype at = 0; !BlocDic.isEmpty() && (at = text.indexOf(BlocDic, at)) >= 0;) {
        const QStringView before = text.sliced(from, at - from);
        const bool begins = before.endsWith(u'<'), ends = before.endsWith(u"</");
        at += BlocDic.size();
        const QString name = begins || ends ? blocAt(text.sliced(at)) : QString();
        if (name.isEmpty())
            continue; // stays as text
        addText(before.chopped(begins ? 1 : 2));
        at += name.size() + 1;
        if (begins) {
            // White space after an opening marker is dropped; after a closing one it is kept.
            while (at < text.size() && text[at].isSpace())
                at++;
            levels.back()->push_back({name, true});
            levels.push_back(&levels.back()->back().content);
            // Counts opening markers, so nested blocks, hidden ones and those that define
            // variables are included, and repetitions are not.
            blocs++;
        } else if (levels.size() == 1) {
            return -1;
        } else {
            // Only the depth counts here: a closing marker ends the innermost open block,
            // whichever known name it bears.
            levels.pop_back();
        }
        from = at;
    }
    addText(text.sliced(from));
    // More than one level left means that a block was never closed.
    return levels.size() == 1 ? blocs : -1;
}

bool TWideTemplateParser::isHidden(const TBloc &bloc) const
{
    // The first list that names the block decides. A block that is in no list is shown.
    for (const TAlterList &list : AlterLists)
        if (list.AlterListText.contains(bloc.Name, Qt::CaseInsensitive))
            return bloc.Name.compare(list.SelectedBloc, Qt::CaseInsensitive) != 0;
    return false;
}

void TWideTemplateParser::defineVariables(const std::vector<Part> &parts)
{
    for (const Part &part : parts) {
        if (part.isBloc)
            continue;
        // Takes "  NAME some value" as "NAME=some value": the first space after the name becomes
        // the "=". Lines without a space, or with nothing after it, define nothing.
        for (const QString &line : part.text.split(u'\n')) {
            QString definition = line.endsWith(u'\r') ? line.chopped(1) : line;
            while (definition.startsWith(u' ') || definition.startsWith(u'\t'))
                definition.remove(0, 1);
            const auto space = definition.indexOf(u' ');
            if (space < 0 || space + 1 == definition.size())
                continue;
            definition[space] = u'=';
            // The name is compared together with its "=", so that NAME doesn't find NAMES.
            const QString name = definition.first(space + 1);
            const auto old = std::find_if(VariableList.begin(), VariableList.end(), [&](const QString &variable) {
                return variable.startsWith(name, Qt::CaseInsensitive) && variable.size() > name.size();
            });
            // Only an entry that has a value is overwritten. Otherwise the new definition goes to
            // the front, where SetVariables applies it before an empty one of the same name.
            if (old == VariableList.end())
                VariableList.prepend(definition);
            else
                *old = definition;
        }
    }
}

void TWideTemplateParser::fillBloc(const Part &part, QList<QStringList> &scopes, QString &report)
{
    // Never null here, as parse makes such parts only of names found in Blocs, and fill keeps
    // those of VarBlocName away. The reference is used through all repetitions, so a handler must
    // not remove blocks.
    TBloc &bloc = *Blocs.FindBloc(part.text);
    int repetition = 0, count = 0;
    // The body runs at least once. For a block that is no cycle count stays 0, which ends the loop
    // after that one pass.
    do {
        // May change the values, and with them the number of repetitions.
        if (OnNeedData)
            OnNeedData(*this, bloc);
        // Asked after the handler, so that it can still change the selection or stop the run. A
        // block hidden in the midst of its repetitions ends there.
        if (m_stopped || isHidden(bloc))
            return;
        QStringList variables;
        if (bloc.BlType != btCycle) {
            variables = bloc.LocalVariables;
        } else {
            count = bloc.GetIterCount();
            // Moves on before the content is filled. With three repetitions the handler sees 0, 1
            // and 2, and then the number is back at 0 for the next time an outer cycle comes by.
            bloc.IterNum = bloc.IterNum + 1 == count ? 0 : bloc.IterNum + 1;
            // With two variables, repetition 1 begins at value 2, so of a, b, c, d it takes c and
            // d. Values missing at the end are read as empty.
            qsizetype value = repetition * bloc.LocalVariables.size();
            if (count > 0)
                for (const QString &name : bloc.LocalVariables)
                    variables += name + u'=' + bloc.CycleVarValues.value(value++);
        }
        // Every append has its removeLast, so the blocks that follow don't see these variables.
        scopes.append(variables);
        fill(part.content, scopes, report);
        scopes.removeLast();
    } while (++repetition < count && !m_stopped);
}

void TWideTemplateParser::fill(const std::vector<Part> &parts, QList<QStringList> &scopes, QString &report)
{
    for (const Part &part : parts) {
        if (m_stopped)
            return;
        if (part.isBloc && part.text == VarBlocName) {
            defineVariables(part.content);
        } else if (part.isBloc) {
            fillBloc(part, scopes, report);
        } else {
            // The enclosing block's variables come before the block's own: a value of theirs may hold names of these.
            QString text = part.text;
            // With the report's variables at 0, an outer block at 1 and this one at 2, the order
            // is 1, 2, 0.
            const auto own = scopes.size() - 1;
            if (own > 0)
                SetVariables(text, scopes[own - 1]);
            SetVariables(text, scopes[own]);
            for (auto outer = own - 2; outer >= 0; outer--)
                SetVariables(text, scopes[outer]);
            report += text;
        }
    }
}

void TWideTemplateParser::fail(Failure failure) const
{
    if (failure == Unreadable)
        throw Exception(tr("Can't load the Template file '%s'!").replace(u"%s"_s, TemplFileName));
    throw Exception(failure == NoTemplateName ? tr("Template file name not specified!") : tr("Report output file name not specified!"));
}

void TTemplateParser::fail(Failure failure) const
{
    // The message is HTML, so the file name has to be escaped, or a "&" or "<" in it would be read
    // as markup. The type of its own lets callers tell this failure from others.
    if (failure == Unreadable)
        throw ELoadTemplateException(tr("Unable to load the template file \"%1\"! To inform Sorvane about the problem, please "
                                        "<a href=\"sendmgr://SupportRequest\">contact Sorvane Support Team</a>.")
                                         .arg(TemplFileName.toHtmlEscaped()));
    throw Exception(failure == NoTemplateName ? tr("Template file name not specified!") : tr("Report output file name not specified!"));
}

int TWideTemplateParser::ParsTemplate()
{
    // Nothing here takes the stop back; SetStopped(false) has to come before another run.
    if (m_stopped)
        return -1;
    // Definitions loaded without this name leave it empty.
    if (VarBlocName.isEmpty())
        VarBlocName = u"VARBLOC"_s;
    if (TemplFileName.isEmpty())
        fail(NoTemplateName);
    if (OutFileName.isEmpty())
        fail(NoOutputName);
    QString text;
    try {
        text = QString::fromUtf8(platform::readFile(TemplFileName));
    } catch (const Exception &) {
        fail(Unreadable);
    }
    // Resets the cycles on every way out, also when a handler or the writing throws. A count that
    // was set thus holds for one run, while the values stay.
    struct CycleReset
    {
        TBlocs &blocs;
        ~CycleReset()
        {
            for (TBloc &bloc : blocs)
                if (bloc.BlType == btCycle)
                    bloc.IterCount = -1, bloc.IterNum = 0;
        }
    } reset{Blocs};

    std::vector<Part> parts;
    const int blocs = parse(text, parts);
    if (blocs >= 0) {
        QString report;
        // A copy of the list as it is now: what is defined during the filling doesn't reach the
        // scopes.
        QList<QStringList> scopes{VariableList};
        fill(parts, scopes, report);
        SetVariables(report, VariableList); // also those that blocks have defined meanwhile
        text = report;
    }
    // A stop during the filling still returns the number of blocks, but the unfinished report goes
    // neither to the handler nor to the file.
    if (m_stopped)
        return blocs;
    bool save = true;
    if (OnReportMade)
        OnReportMade(text, save);
    if (save)
        platform::writeFile(OutFileName, text.toUtf8());
    return blocs;
}

// Takes what fields() names, so a block's IterCount and IterNum are not kept.
static QVariantList toList(const auto &items)
{
    QVariantList list;
    for (const auto &item : items)
        list.append(core::readFields(item));
    return list;
}

static void fromList(auto &items, const QVariant &list)
{
    // The old entries are destroyed, so pointers to blocks or alternatives end with a load or an
    // Assign to this parser.
    items.clear();
    for (const QVariant &values : list.toList())
        core::writeFields(items.emplace_back(), values.toMap());
}

QVariantMap TWideTemplateParser::published() const
{
    return {{u"TemplFileName"_s, TemplFileName}, {u"OutFileName"_s, OutFileName},   {u"BlocDic"_s, BlocDic},
            {u"VarBlocName"_s, VarBlocName},     {u"VariableList"_s, VariableList}, {u"Blocs"_s, toList(Blocs)},
            {u"AlterLists"_s, toList(AlterLists)}};
}

void TWideTemplateParser::publish(const QVariantMap &values)
{
    TemplFileName = values.value(u"TemplFileName"_s).toString();
    OutFileName = values.value(u"OutFileName"_s).toString();
    BlocDic = values.value(u"BlocDic"_s).toString();
    VarBlocName = values.value(u"VarBlocName"_s).toString();
    VariableList = values.value(u"VariableList"_s).toStringList();
    fromList(Blocs, values.value(u"Blocs"_s));
    fromList(AlterLists, values.value(u"AlterLists"_s));
}

} // namespace Gradecommon
