/*
 * Gives report and template scripts their objects and functions, and runs the scripts. The
 * ReportScript constructor registers them from a ScriptSurroundings; those that need a report's
 * options or tables are left out for a template. Many of the objects work in two steps: a script
 * writes fields such as cArg1 or Name and then reads a property, whose getter computes the result
 * from them at that moment. The getters share their state through a shared pointer they capture.
 * Run() turns code into text and reuses compiled functions for code that differs only in its
 * quoted texts.
 */
#include "jxReport/ScriptObjects.h"
#include "core/Coreinst.h"
#include "jxFactory/Archive.h"
#include "jxRenderer/Routines.h"
#include "jxReport/Format.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqUtils/ValueFormat.h"
#include <QMessageBox>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <cmath>

using platform::Script;
using platform::ScriptObject;

namespace jxReport {
namespace {

// The time is left out at the start of the day: 14 May at midnight gives "2024-05-14", at half
// past eight "2024-05-14 08:30:00" with a space between. It compares with startOfDay() because a
// day on which the clocks change may not begin at 00:00.
QString dateText(const QDateTime &moment, const QString &between)
{
    const QString date = moment.toString(QStringLiteral("yyyy-MM-dd"));
    return moment.time() == moment.date().startOfDay().time() ? date : date + between + moment.toString(QStringLiteral("HH:mm:ss"));
}

int rounded(double value)
{
    // In the default rounding mode 2.5 gives 2 and 3.5 gives 4.
    return int(std::nearbyint(value)); // halves to the even neighbour
}

// Removes one slash of either kind at most: "a//" becomes "a/".
QString withoutSlash(QString text, bool leading)
{
    if (leading ? text.startsWith(u'/') || text.startsWith(u'\\') : text.endsWith(u'/') || text.endsWith(u'\\'))
        text.remove(leading ? 0 : text.size() - 1, 1);
    return text;
}

// Empty text stays empty, so that no path turns into the root. The comparison finds out whether a
// slash of either kind is there already: "a\" is kept, "a" becomes "a/".
QString withSlash(const QString &text, bool leading)
{
    if (text.isEmpty() || withoutSlash(text, leading) != text)
        return text;
    return leading ? u'/' + text : text + u'/';
}

QString formatted(QString code, const QString &value, const ScriptSurroundings &around)
{
    const TformatRec format = ParseFormatSpec(code, around.ratio);
    return ApplyFormat(value, format, around.locale);
}

// Scripts put arguments into its fields and read the result from a property.
class TadapterUtils : public std::enable_shared_from_this<TadapterUtils>
{
public:
    TadapterUtils(Script &script, const ScriptSurroundings &around) : m_script(script), m_around(around) {}

    // The adapter must already be owned by a shared pointer, as shared_from_this() throws
    // otherwise. Each getter keeps a reference to it, which is why the constructor of ReportScript
    // can let go of its own at once.
    ScriptObject object()
    {
        ScriptObject object;
        // Makes a read-only property that is computed anew at each read from what the fields hold
        // then. Reading does not clear the fields, so arguments of an earlier call stay until they
        // are overwritten.
        const auto property = [&](const char *name, auto read) {
            object.property(name, [self = shared_from_this(), read] { return QVariant(read(*self)); });
        };
        using Self = TadapterUtils;
        object.field("cArg1", cArg1).field("cArg2", cArg2).field("cArg3", cArg3).field("nArg1", nArg1).field("nArg2", nArg2).field("dArg1", dArg1);
        // Writing and reading differ on purpose: a script writes a day such as "3" and reads back
        // the full date made by date().
        object.property("Date", [self = shared_from_this()] { return self->date(); },
                        [self = shared_from_this()](const QVariant &text) { self->m_date = text.toString(); });
        property("Now", [](Self &) { return dateText(QDateTime::currentDateTime(), " "); });
        property("TokenCount", [](Self &s) { return int(s.tokens(s.cArg2).size()); });
        // Tokens count from 1: of "a,b,c" split at "," number 2 is "b". A number out of range
        // gives empty text.
        property("Token", [](Self &s) { return s.tokens(s.cArg2).value(s.nArg1 - 1); });
        // Here cArg2 is the token looked for and cArg3 the separator, unlike in the two above. The
        // result counts from 1, and 0 means not found, from the -1 of indexOf().
        property("TokenIndex", [](Self &s) { return int(s.tokens(s.cArg3).indexOf(s.cArg2)) + 1; });
        property("Round", [](Self &s) { return rounded(s.dArg1); });
        // Despite its name this changes the script: it defines the variable cArg1 with the value
        // cArg2 if there is none yet.
        property("CheckParam", [](Self &s) { return s.defineParam(); });
        property("Format", [](Self &s) { return formatted(s.cArg1, s.cArg2, s.m_around); });
        property("AsFloat", [](Self &s) { return s.number(); });
        property("AsInt", [](Self &s) { return rounded(s.number()); });
        // Cuts towards zero where AsInt rounds: -2.7 gives -2 here and -3 there.
        property("AsIntTrunc", [](Self &s) { return int(s.number()); });
        // nArg1 is a start counted from 1 and nArg2 a length: "report" with 2 and 3 gives "epo". A
        // start below 1 counts as 1, and a negative length as 0, since mid() would take it for the
        // whole rest.
        property("StrCopy", [](Self &s) { return s.cArg1.mid(qMax(1, s.nArg1) - 1, qMax(0, s.nArg2)); });
        property("MessageBox", [](Self &s) { return s.showMessage(); });
        property("GetText", [](Self &s) { return s.m_around.translation ? s.m_around.translation->GetText(s.cArg1) : s.cArg1; });
        property("DGetText", [](Self &s) {
            return s.m_around.translation ? s.m_around.translation->GetText(s.cArg1, s.nArg1) : s.cArg1;
        });
        property("RemTrailingSlash", [](Self &s) { return withoutSlash(s.cArg1, false); });
        property("AddTrailingSlash", [](Self &s) { return withSlash(s.cArg1, false); });
        property("RemLeadingSlash", [](Self &s) { return withoutSlash(s.cArg1, true); });
        property("AddLeadingSlash", [](Self &s) { return withSlash(s.cArg1, true); });
        return object;
    }

private:
    // An empty separator leaves the text as a single token, where split() would cut it into
    // characters.
    QStringList tokens(const QString &separator) const { return separator.isEmpty() ? QStringList(cArg1) : cArg1.split(separator); }
    double number() const { return ToNumber(cArg1, m_around.locale); }
    // True if the variable was created now. One that exists keeps its value.
    bool defineParam()
    {
        if (m_script.has(cArg1))
            return false;
        m_script.set(cArg1, cArg2);
        return true;
    }
    int showMessage()
    {
        // Widgets may be used on the main thread only, and a script may run on another.
        platform::callMain([this] { QMessageBox::information(nullptr, {}, cArg1); });
        return 1;
    }

    // A day of the report's period: the third of a week that begins on the 14th is the 16th.
    QString date() const
    {
        const auto option = [&](const char *name) { return m_around.options ? m_around.options->GetValue(name) : QVariant(); };
        const QString period = option("period").toString().toUpper();
        const QVariant from = option("date");
        // The option holds either a date with time or a number of days, written as text in the
        // report's locale.
        const QDate base = from.typeId() == QMetaType::QDateTime ? from.toDate()
                                                                 : zqUtils::FromDays(ToNumber(from.toString(), m_around.locale)).date();
        bool isNumber = false;
        // Text that is not a whole number counts as 1, the first day or month of the period.
        const int given = m_date.trimmed().toInt(&isNumber), number = isNumber ? given : 1;
        const QString iso = QStringLiteral("yyyy-MM-dd");
        // Text with a hyphen passes for a complete date and is returned as it is. Without a "date"
        // option there is nothing to count from, so the text is returned too.
        if (m_date.contains(u'-') || from.toString().isEmpty())
            return m_date;
        // In a daily report the text is a time: "08:00" gives "2024-05-14 08:00".
        if (period == QLatin1StringView("DAY"))
            return base.toString(iso) + u' ' + m_date;
        // The number is not checked against the length of the period: in a month that begins on 1
        // May, 32 gives 1 June.
        if (period == QLatin1StringView("WEEK") || period == QLatin1StringView("MONTH"))
            return base.addDays(number - 1).toString(iso);
        // In a yearly report the number is a month: 3 gives the first of March of the base year.
        // It is checked because QDate would be invalid and its text empty.
        if (period == QLatin1StringView("YEAR")) {
            if (number < 1 || number > 12)
                throw Exception(tr("There is no month %1").arg(number));
            return QDate(base.year(), number, 1).toString(iso);
        }
        return m_date;
    }

    Script &m_script;
    const ScriptSurroundings m_around;
    QString cArg1, cArg2, cArg3, m_date;
    int nArg1 = 0, nArg2 = 0;
    double dArg1 = 0;
};

QVariant optionValue(const Ref<core::InamedValues> &options, const QString &name)
{
    const QVariant value = options->GetValue(name);
    if (value.typeId() == QMetaType::Bool)
        return value; // scripts take any text for true, even "false"
    if (value.typeId() != QMetaType::QDateTime)
        return value.toString();
    // The result has a space in either case, two before a time and one after a bare date:
    // "2024-05-14  08:30:00" or "2024-05-14 ". Code that cuts the text at the first space
    // therefore finds one.
    const QString text = dateText(value.toDateTime(), QStringLiteral("  "));
    return text.contains(u' ') ? text : text + u' ';
}

// A script sets Name and then reads the value in the form it wants. The name lives in a shared
// string because the getters are separate closures. Booleans come out as text here, unlike with
// option().
ScriptObject optionsObject(const ScriptSurroundings &around)
{
    const auto name = std::make_shared<QString>();
    const auto text = [name, options = around.options] { return optionValue(options, *name).toString(); };
    const auto number = [text, locale = around.locale] { return ToNumber(text(), locale); };
    return ScriptObject()
        .property("Name", [name] { return *name; }, [name](const QVariant &value) { *name = value.toString(); })
        .property("AsString", text)
        .property("AsInt", [number] { return rounded(number()); })
        .property("AsFloat", number);
}

// A place in a table.
ScriptObject tableObject(const Ref<IreportTree> &tree)
{
    struct State
    {
        // Null once the rows are used up, or from the start for an empty table.
        Ref<IreportRow> row;
        QString column;
        QString value() const
        {
            // Without a row or a cell the value is empty text, which the numeric properties turn
            // into 0.
            const auto cell = row ? row->ObjectByRef(column) : nullptr;
            return cell ? cell->Value() : QString();
        }
    };
    // Begins on the first row, so reading Next straight away skips it. First and Next move when
    // they are read, and like Eof they give 1 while there is a row and 0 when there is none.
    const auto state = std::make_shared<State>(State{tree->FirstRow(), {}});
    return ScriptObject()
        .property("First", [state, tree] { state->row = tree->FirstRow(); return int(bool(state->row)); })
        .property("Next", [state] { state->row = state->row ? state->row->Next() : nullptr; return int(bool(state->row)); })
        .property("Eof", [state] { return int(bool(state->row)); })
        .property("ObjName", [state] { return state->column; }, [state](const QVariant &name) { state->column = name.toString(); })
        .property("ObjValue", [state] { return state->value(); })
        .property("ObjValueAsInt", [state] { return rounded(state->value().toDouble()); })
        .property("ObjValueAsFloat", [state] { return state->value().toDouble(); });
}

ScriptObject archiveObject(Script &script, const QString &name)
{
    struct State
    {
        Ref<jxFactory::IzqArchive> archive;
        Ref<jxFactory::IzqArchiveObject> object;
        QString tag;
        // Removes its files when the state is destroyed, so paths from GetObjToFile are good only
        // while the script object lives.
        QTemporaryDir folder{QDir::tempPath() + QStringLiteral("/report-XXXXXX")}; // goes with the reader

        void checkOpen() const
        {
            if (!archive)
                throw Exception(tr("Archive is not open!"));
        }
        QString save()
        {
            // Keeps the last part of the stored name, as its folders don't exist in the temporary
            // one: "img\logo.png" is saved as "logo.png". A name ending in a slash leaves nothing
            // and becomes "data". Objects of equal names share one path.
            const QString fileName = QFileInfo(object->GetAttrValue("filename").replace(u'\\', u'/')).fileName();
            const QString path = folder.filePath(fileName.isEmpty() ? QStringLiteral("data") : fileName);
            object->SaveToFile(path);
            return path;
        }
    };
    const auto state = std::make_shared<State>();
    const auto open = [state](const QVariantList &arguments) {
        // The current object belongs to the archive about to be replaced, so it is released first.
        // If opening throws, the earlier archive stays but no object is selected.
        state->object.reset();
        state->archive = core::manager<jxFactory::IzqArchiveFactory>("jxFactory")
                             ->OpenArchive(jxRenderer::ExpandReportMacros(arguments.value(0).toString()), jxFactory::ReadOnly);
        return QVariant();
    };
    const auto close = [state](const QVariantList &) {
        state->object.reset();
        state->archive.reset();
        return QVariant();
    };
    return ScriptObject()
        .method("Open", open)
        .method("Close", close)
        .method("GetFirst", [state](const QVariantList &arguments) {
            state->checkOpen();
            state->object = state->archive->FindObject(arguments.value(0).toString());
            return bool(state->object);
        })
        .method("GetNext", [state](const QVariantList &) {
            state->checkOpen();
            if (state->object)
                state->object = state->object->Next();
            return bool(state->object);
        })
        .property("Tag", [state] { return state->tag; }, [state](const QVariant &tag) { state->tag = tag.toString(); })
        .property("TagValue", [state] { state->checkOpen(); return state->archive->GetAttrValue(state->tag); })
        .property("ObjTagValue", [state] {
            state->checkOpen();
            return state->object ? state->object->GetAttrValue(state->tag) : QString();
        })
        .method("GetObjToFile", [state](const QVariantList &) {
            state->checkOpen();
            return state->object ? state->save() : QString();
        })
        .method("Dispose", [close, &script, name](const QVariantList &arguments) {
            // The variable's own name was passed in for this: the script forgets the object, then
            // the archive is closed.
            script.remove(name);
            return close(arguments);
        });
}

ScriptObject processorObject(Script &script, const ScriptSurroundings &around)
{
    struct State
    {
        int mergeDepth = 0;
        QString variable, refId;
    };
    const auto state = std::make_shared<State>();
    // TableVar holds for one creation only, as taking it clears it. With TableVar "t",
    // CreateTable("sales") defines t; the same call again defines sales. MergeDepth, in contrast,
    // stays until it is changed.
    const auto name = [state](const QString &other) {
        const QString variable = std::exchange(state->variable, {});
        return variable.isEmpty() ? other : variable;
    };
    return ScriptObject()
        .property("TableExists", [state, around] { return int(around.tableExists(state->refId)); })
        .property("MergeDepth", [state] { return state->mergeDepth; }, [state](const QVariant &depth) { state->mergeDepth = depth.toInt(); })
        .property("TableVar", [state] { return state->variable; }, [state](const QVariant &name) { state->variable = name.toString(); })
        .property("RefID", [state] { return state->refId; }, [state](const QVariant &id) { state->refId = id.toString(); })
        .method("GetRepID", [around](const QVariantList &) { return around.transformation; })
        .method("CreateTable", [state, around, name, &script](const QVariantList &arguments) {
            const QString refId = arguments.value(0).toString();
            // Fetched before name() is called, so a table that can't be had leaves TableVar in
            // place.
            const auto tree = around.table(refId);
            script.set(name(refId), tableObject(state->mergeDepth > 0 ? tree->SubTree(state->mergeDepth) : tree));
            return QVariant();
        })
        .method("CreateArchive", [name, &script](const QVariantList &) {
            // Kept in a variable because archiveObject() needs the same name for Dispose, and a
            // second call of name() would give empty text.
            const QString variable = name({});
            script.set(variable, archiveObject(script, variable));
            return QVariant();
        });
}

} // namespace

ReportScript::ReportScript(const ScriptSurroundings &around)
{
    timeLimit = std::chrono::seconds(10);
    set("utils", std::make_shared<TadapterUtils>(*this, around)->object());
    setFunction("_", [translation = around.translation](const QVariantList &arguments) {
        const QString text = arguments.value(0).toString();
        return translation ? translation->GetText(text) : text;
    });
    // What exported tables write their values with: format('%.{#,##0}', '1234').
    setFunction("format", [around](const QVariantList &arguments) {
        return formatted(arguments.value(0).toString(), arguments.value(1).toString(), around);
    });
    setFunction("readable", [](const QVariantList &arguments) { return platform::readableUrl(arguments.value(0).toString()); });
    // A template ends here: its scripts have no options, option() or dataProcessor.
    if (!around.options)
        return;
    set("options", optionsObject(around));
    setFunction("option", [options = around.options](const QVariantList &arguments) {
        return optionValue(options, arguments.value(0).toString());
    });
    set("dataProcessor", processorObject(*this, around));
}

// The text is trimmed even when the result is false. The flag is only ever set to true, so the
// caller has to start it as false. " :@ a + b " gives "a + b" with the flag set.
bool TakeScript(QString &text, bool *raw)
{
    text = text.trimmed();
    if (!text.startsWith(u':'))
        return false;
    text = text.sliced(1).trimmed();
    if (text.startsWith(u'@')) {
        text = text.sliced(1).trimmed();
        if (raw)
            *raw = true;
    }
    return true;
}

QString ReportScript::Run(const QString &code, const QString &name)
{
    try {
        return code.isEmpty() ? QString() : runCompiled(code);
    } catch (const Abort &) {
        // Passed on as it is: wrapped like the errors below, an abort would look like a failed
        // script.
        throw;
    } catch (const Exception &error) {
        throw Exception(tr("Error occurred when executing script\r\n%1\r\n\r\nScript:\r\n%2").arg(error.text(), name.isEmpty() ? code : name));
    }
}

// The scripts of a table's cells differ in their texts: format('%.2', '12'). So what is around these is compiled once, as a
// function of them, unless a quote there might mean something else than a text.
QString ReportScript::runCompiled(const QString &code)
{
    // The texts are the parts at odd indexes. format('%.2', '12') splits into five parts and
    // yields the frame format($0, $1), the names $0,$1 and the texts %.2 and 12.
    const QStringList parts = code.split(u'\'');
    QString around, names;
    QVariantList texts;
    for (qsizetype i = 0; i < parts.size(); ++i) {
        if (i % 2) {
            const QString name = QStringLiteral("$%1").arg(texts.size());
            names += texts.isEmpty() ? name : u',' + name;
            around += name;
            texts << parts[i];
        } else {
            around += parts[i];
        }
    }
    // Looked for outside the texts only, so a semicolon within quotes does no harm. These
    // characters may open another kind of string, a comment, a regular expression or a block, or
    // separate statements, where the frame would not be one plain expression.
    static const QRegularExpression special("[\"`/{;\n]");
    // Paired quotes give an odd number of parts, so an even one means a quote is left open. A
    // backslash anywhere rules the code out, since it may escape a quote, as in 'it\'s'.
    if (parts.size() % 2 == 0 || texts.isEmpty() || code.contains(u'\\') || around.contains(special))
        return text(code);
    QString &function = m_functions[around];
    // Null means this frame is new; empty but not null means it was tried and does not compile.
    // The difference saves a second attempt.
    if (function.isNull()) {
        // The lookup above has already inserted the entry, so size() counts it: the first function
        // is $text1, the next $text2.
        function = QStringLiteral("$text%1").arg(m_functions.size());
        try {
            evaluate(QStringLiteral("function %1(%2) { return String(%3) }").arg(function, names, around));
        } catch (const platform::ScriptError &) {
            function = QStringLiteral(""); // no expression, such as "var a = 'x'"
        }
    }
    return function.isEmpty() ? text(code) : call(function, texts).toString();
}

} // namespace jxReport
