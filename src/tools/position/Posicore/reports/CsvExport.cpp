/*
 * Flattens the stored rankings of a report into records, shows them in a dialog as a filtered,
 * sortable table, and writes the shown rows to a CSV file. LoadExportData turns each day's query
 * results into records that refer to texts and addresses by id. The dialog's rows hold indexes
 * into these records, and the same indexes, in the table's order, go to SaveCSV. Screen and file
 * both use fieldsOf, valueOf and captionOf, so their columns agree. The CSV options live in the
 * registry and are read anew for every export.
 */
#include "Posicore/reports/CsvExport.h"
#include "JXSEBaseDlg/ReportView.h"
#include "JXSECmn/Comparison.h"
#include "core/Fields.h"
#include "platform/objects/Digits.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/threads/Worker.h"
#include "zqBase/uKernelConsts.h"
#include "zqDialogUtils/Waiting.h"
#include "zqExport/SaveDlgEx.h"
#include "zqScanUtils/UrlDecode.h"
#include "zqTreeTable/uTreeDraws.h"
#include "zqUtils/Csv.h"
#include "zqdlgs/Dialogs.h"
#include <QGuiApplication>
#include <QKeyEvent>
#include <QMessageBox>
#include <QScreen>
#include <QStringEncoder>
#include <QTimer>

using namespace JXSECmn;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;
using zqTreeTable::CompareText;

namespace Posicore {
namespace {

const QString ParamKey = QStringLiteral("Core\\CsvExport");
// An encoding is stored as the name at its TCsvEncoding number, so these names must keep the order
// of that enum.
const QStringList EncodingNames{"ansi", "utf8", "wide", "big"}, DateOrders{"dmy", "dym", "mdy", "myd", "ydm", "ymd"};

// A field's offset from fDate is its index in captionOf, valueOf and placesOfTexts: fKeyword is
// 102 and so the third entry. A new field needs its place in each of them. The number also becomes
// the id of the table's column.
enum TField { fDate = 100, fEngine, fKeyword, fCompetition, fPage, fOrganic, fPaid, fIsPaid, fSubdomain, fUrl };

QList<TField> fieldsOf(const TExportData &data)
{
    // The address leads when it names a competitor. For the own site it goes to index 7, between
    // the paid flag and the competition.
    QList fields{fEngine, fKeyword, fDate, fPage, fOrganic, fPaid, fIsPaid, fCompetition, fSubdomain};
    fields.insert(data.OfCompetitors ? 0 : 7, fUrl);
    return fields;
}

QString captionOf(TField field)
{
    return QStringList{tr("Scan date"), tr("Search engine"), tr("Keyword"), tr("Competition"), tr("Result page"), tr("Position in organic results"),
        tr("Position in paid results"), tr("Paid or organic"), tr("In subdomain"), tr("URL")}[field - fDate];
}

qint64 valueOf(const TExportRecord &r, TField field)
{
    return std::array<qint64, 10>{r.Day, r.Engine, r.Keyword, r.Competition, r.Page, r.Organic, r.Paid, r.IsPaid, r.InSubdomain, r.Url}[field - fDate];
}

bool isText(TField field)
{
    return field == fEngine || field == fKeyword || field == fUrl;
}

bool isFlag(TField field)
{
    return field == fIsPaid || field == fSubdomain;
}

QString textOf(const TExportData &data, TField field, int id)
{
    return field == fEngine ? data.Engines.value(id) : field == fKeyword ? data.Keywords.value(id) : data.Urls.getWideById(id);
}

// The place of each text among those of its field, by field and id, for sorting.
std::array<QHash<int, int>, 10> placesOfTexts(const TExportData &data)
{
    // Address ids run from 1 to the count, which leaves 0 for records without an address.
    QList<int> urls(data.Urls.getCount());
    std::iota(urls.begin(), urls.end(), 1);
    // Places begin at 1, so a missing id, which looks up as 0, sorts before all texts. Comparing
    // the texts once here spares the table a text comparison for each pair of rows.
    std::array<QHash<int, int>, 10> places;
    for (auto [field, ids] : {std::pair(fEngine, data.Engines.keys()), {fKeyword, data.Keywords.keys()}, {fUrl, urls}}) {
        std::ranges::sort(ids, [&, field = field](int a, int b) { return CompareText(textOf(data, field, a), textOf(data, field, b)) < 0; });
        for (int place = 0; const int id : std::as_const(ids))
            places[field - fDate].insert(id, ++place);
    }
    return places;
}

QString dateText(QDate day, const TCsvParam &param)
{
    if (param.DateOrder.isEmpty())
        return platform::latinDigits(FormatDateShort(day)).remove(QChar(0x200F)); // an Arabic one as spreadsheets take it for a date
    // Numbers aren't padded: 5 March 2024 with "ymd" and "-" becomes 2024-3-5.
    QStringList parts;
    for (const QChar part : param.DateOrder)
        parts += QString::number(part == u'd' ? day.day() : part == u'm' ? day.month() : day.year());
    return parts.join(param.DateDelimiter);
}

QString fieldText(const TExportData &data, TField field, qint64 value, const TCsvParam &param)
{
    if (field == fDate)
        return dateText(DateOfDay(int(value)), param);
    // A zero position, page or competition means "none" and stays empty, but the flags write their
    // 0.
    if (!isText(field))
        return value > 0 || isFlag(field) ? QString::number(value) : QString();
    // Only texts get this far, so the apostrophe is never put before a number. A keyword "+shoes"
    // is written as '+shoes, which a spreadsheet shows as text instead of calculating it.
    QString text = field == fUrl && value && param.Encoding == csvAnsi ? data.Urls.getAnsiById(int(value)) : textOf(data, field, int(value));
    if (!text.isEmpty() && QStringView(u"=+-@\t\r").contains(text[0]))
        text.prepend(u'\'');
    return text;
}

// Without a qualifier, a text that holds the delimiter is quoted all the same: else it would shift the columns.
QString csvRow(QStringList fields, const TCsvParam &param)
{
    for (QString &text : fields) {
        // Quotes inside a text are doubled: with the qualifier " the text a"b becomes "a""b". With
        // no qualifier and a comma as the delimiter, a,b becomes "a,b" while ab stays bare.
        const QString quote = param.Qualifier.isEmpty() && !param.Delimiter.isEmpty() && text.contains(param.Delimiter) ? "\"" : param.Qualifier;
        if (!quote.isEmpty())
            text = quote + text.replace(quote, quote + quote) + quote;
    }
    return fields.join(param.Delimiter) + "\r\n";
}

// The controls edit m_param directly. Nothing is stored before accept, so closing the dialog in
// another way leaves the old options.
class TScvOptDlg : public zqdlgs::TdlgSimple3
{
public:
    TScvOptDlg() : TdlgSimple3(tr("Configure settings for the exported file"), {})
    {
        setWindowTitle(tr("Export options"));
        // A delimiter that has no radio button of its own moves to Other. The empty Delimiter left
        // behind is the value of the "Other" button, which is thereby the selected one.
        if (m_param.Delimiter.isEmpty() || !QString("\t;, ").contains(m_param.Delimiter))
            m_param.Other = std::exchange(m_param.Delimiter, {});
        const auto delimiters = radios(m_param.Delimiter, {{tr("Tab"), "\t"}, {tr("Semicolon"), ";"}, {tr("Comma"), ","}, {tr("Space"), " "}, {tr("Other"), ""}});
        QLineEdit *other = named("ed5", character(m_param.Other));
        Choices<QString> orders{{tr("{system}"), ""}};
        for (const QString &order : DateOrders)
            orders.append({order.toUpper(), order});
        setContent(row({
            group(tr("Select delimiters"), column({delimiters.first(4), row({enables(delimiters.last(), {other}), other, stretch})})),
            grow(form({
                {tr("&Encoding:"), named("cb1", choice(m_param.Encoding, {{tr("ANSI"), csvAnsi}, {tr("Unicode"), csvWide}, {tr("Unicode (UTF-8)"), csvUtf8},
                                       {tr("Unicode (Big-Endian)"), csvBig}}))},
                {tr("Text &qualifier:"), named("cb2", choice(m_param.Qualifier, {{"\"", "\""}, {"'", "'"}, {tr("{none}"), ""}}))},
                {tr("Date &order:"), named("cb3", choice(m_param.DateOrder, orders))},
                {tr("&Date delimiter:"), named("ed4", character(m_param.DateDelimiter))}}))}));
    }

    void accept() override
    {
        // The real delimiter is put into a copy. If the input is refused, m_param keeps the empty
        // Delimiter, and the "Other" button and its box still match it.
        TCsvParam chosen = m_param;
        if (chosen.Delimiter.isEmpty())
            chosen.Delimiter = chosen.Other;
        if (chosen.Delimiter.isEmpty()) // all columns would become one
            return tellWrong(findChild<QWidget *>("ed5"), tr("Please enter the delimiter."));
        SetCsvParam(chosen);
        TdlgSimple3::accept();
    }

private:
    static QLineEdit *character(QString &value)
    {
        QLineEdit *edit = editor(value);
        edit->setMaxLength(1);
        edit->setMaximumWidth(48);
        return edit;
    }

    TCsvParam m_param = GetCsvParam(); // no delimiter stands for "Other"
};

// Keeps its own copy of the data, because table rows and the saving thread refer to records by
// index. The filter is the two dates and the check box; a change ends in fillReport, which
// rebuilds the rows.
class TAdvExportForm2 : public QDialog
{
public:
    TAdvExportForm2(QWidget *owner, const TExportData &data, const QString &ui) : QDialog(owner), m_data(data), m_key(ui + "\\AdvansedExport")
    {
        setWindowTitle(tr("Comprehensive rankings report"));
        setWindowFlag(Qt::WindowMaximizeButtonHint);
        setProperty("helpContext", 4016);
        // Relies on the records being ordered by day: the first and the last give the range that
        // the date boxes allow.
        const QDate earliest = data.Records.isEmpty() ? QDate::currentDate() : DateOfDay(data.Records.first().Day);
        m_latest = data.Records.isEmpty() ? earliest : DateOfDay(data.Records.last().Day);
        const QVariantMap stored = core::readValues(m_key);
        // Stored dates are fitted to the scanned days. With scans from 1 January to 31 March, a
        // stored end of 15 May becomes 31 March, and an end before the start gives way to the
        // latest day.
        const QDate from = DateOfDay(stored["date_min"].toInt()), to = DateOfDay(stored["date_max"].toInt());
        m_from = from.isValid() ? std::clamp(from, earliest, m_latest) : earliest;
        m_to = to.isValid() && to >= m_from ? qMin(to, m_latest) : m_latest;
        m_hideEmpty = stored["hide_empty"].toBool();

        auto later = new QTimer(this);
        later->setSingleShot(true);
        later->setInterval(500); // a date may be half typed
        connect(later, &QTimer::timeout, this, &TAdvExportForm2::fillReport);
        const auto picker = [&](const char *name, QDate &day) {
            QDateEdit *box = named(name, editor(day));
            box->setDateRange(earliest, m_latest);
            // Each change starts the wait again, so a series of quick changes refills the table
            // once.
            connect(box, &QDateEdit::dateChanged, later, qOverload<>(&QTimer::start));
            return box;
        };
        QCheckBox *empty = named("chEmpty", editor(m_hideEmpty, tr("&Hide rows without data")));
        connect(empty, &QCheckBox::toggled, this, &TAdvExportForm2::fillReport);
        m_export = named("btnExport", mainButton(tr("&Export..."), [this] { save(); }, "main/export"));
        QWidget *content = panel(column({
            row({m_export, named("btnOptions", button(tr("Export &options"), [] { TScvOptDlg().exec(); })), space(12), tr("From:"), picker("boxDt1", m_from),
                tr("to:"), picker("boxDt2", m_to), stretch, empty}),
            grow(group({}, grow(m_view)))}));
        content->layout()->setContentsMargins(12, 8, 12, 8);
        setLayout(dialogLayout(nullptr, content, {grow(m_status), closeButton(this)}));
        setMinimumSize(640, 320);
        resize(QSize(1340, 620).boundedTo(screen()->availableSize() - QSize(40, 40)));
        createTable();
        fillReport();
    }

    // Accepting, rejecting and closing the window all pass through here. An end on the latest day
    // is stored as 0, so that the next opening includes scans made since; a fixed date would leave
    // them out.
    void done(int result) override
    {
        core::writeValues(m_key, {{"date_min", m_data.Records.isEmpty() ? 0 : DayNumber(m_from)}, {"date_max", m_to == m_latest ? 0 : DayNumber(m_to)},
            {"hide_empty", m_hideEmpty}});
        QDialog::done(result);
    }

private:
    void keyPressEvent(QKeyEvent *event) override
    {
        if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter) // after a date it isn't "Close"
            QDialog::keyPressEvent(event);
    }

    // Valid only after fillReport has put a record's index into the row.
    qint64 valueAt(const TNode &row, TField field) const { return valueOf(m_data.Records[row.data], field); }

    // Follows the rule of fieldText: zero is left blank except in the flag columns, where it is an
    // answer.
    void fillCell(TField field, qint64 value, TCell &cell) const
    {
        if (field == fDate)
            cell.value = DateOfDay(int(value));
        else if (isText(field))
            cell.text = textOf(m_data, field, int(value));
        else if (value || isFlag(field))
            cell.value = value;
        if (field == fUrl && value)
            cell.link = m_data.Urls.getAnsiById(int(value));
    }

    // There may be millions of rows, so they hold only the place of their record.
    void createTable()
    {
        const QList<TField> fields = fieldsOf(m_data);
        std::vector<TColumn> columns;
        for (const TField field : fields) {
            columns.push_back({.caption = captionOf(field), .width = field == fUrl ? 200 : 100,
                .align = isText(field) || field == fDate ? Qt::AlignLeft : Qt::AlignRight,
                .fill = [this, field](const TNode &row, TCell &cell) { fillCell(field, valueAt(row, field), cell); }, .id = QString::number(field)});
        }
        TTree &tree = m_view->Tree();
        // The column number is an index into `fields`, so setColumns must get the columns in that
        // order. Equal ids skip the lookup; different ones are compared by their places, not by
        // the numbers of the ids.
        tree.Items().OnNodeCompare = [this, fields, places = placesOfTexts(m_data)](const TNode &one, const TNode &other, int column) {
            const TField field = fields[column];
            qint64 a = valueAt(one, field), b = valueAt(other, field);
            if (a != b && isText(field))
                a = places[field - fDate].value(int(a)), b = places[field - fDate].value(int(b));
            return (a > b) - (a < b);
        };
        tree.setColumns(std::move(columns));
        tree.Header().setSettingsPath(zqBase::RegSorvaneRoot() + u'\\' + m_key);
    }

    void fillReport()
    {
        // Leaves the table alone when the filter is the one already shown. That makes the call
        // cheap for save and for a timer that fires after the date was set back.
        const std::tuple filter(DayNumber(m_from), DayNumber(m_to), m_hideEmpty);
        if (std::exchange(m_shown, filter) == filter)
            return;
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        const auto restore = qScopeGuard(&QGuiApplication::restoreOverrideCursor);
        const auto [from, to, hideEmpty] = filter;
        QList<int> passing;
        for (int index = 0; const TExportRecord &record : m_data.Records) {
            // A record without a page is a query that found nothing.
            if (record.Day >= from && record.Day <= to && (!hideEmpty || record.Page))
                passing += index;
            ++index;
        }
        TTree &tree = m_view->Tree();
        // The sorting is taken off before rows are added and put back at the end. The comparison
        // reads a row's data as a record index, which it isn't until the loop below has run.
        const auto sorts = tree.Items().sorts();
        tree.Clear();
        tree.Items().Sort({}); // all at once afterwards takes less memory
        tree.addRows(int(passing.size()));
        // New rows are numbered from 0, and the number is exchanged for the record's index. If
        // records 2 and 5 pass, the second row changes from 1 to 5.
        for (TNode *row : tree.Root()->children())
            row->data = passing[row->data];
        tree.Items().Sort(sorts);
        m_status->setText(tr("Row count: %L1").arg(passing.size()));
        m_export->setEnabled(!passing.isEmpty());
        passing.isEmpty() ? m_view->ShowPage("Templates/JXSENoData8.htm") : m_view->ShowReport();
    }

    void save()
    {
        // A date changed within the last half second may still wait for the timer. The file must
        // match the dates in the boxes.
        fillReport();
        zqExport::TSaveDialogEx dialog(tr("Export"), 0, this);
        dialog.setNameFilters({tr("Comma separated values (*.csv)")});
        dialog.CheckBox().hide();
        if (!dialog.exec())
            return;
        // Collected before the thread starts, so the worker needs only the data and this list and
        // never touches the table. The file gets the rows in the order of the tree.
        QList<int> rows;
        for (const TNode *node : m_view->Tree().Root()->shown())
            rows += int(node->data);
        try {
            // The options are read here, in the dialog's thread. The rows and m_data are only
            // referred to, and stay alive because finish waits for the worker.
            platform::Worker saving([&, fileName = dialog.FileName(), param = GetCsvParam()](platform::Worker &self) {
                SaveCSV(fileName, m_data, rows, param, self.stopToken());
            });
            const zqDialogUtils::TWaiting waiting(*this, tr("Report is being saved... Please wait."), tr("Cancel"), [&] { saving.stop(); });
            // Messages are served during the wait, so that the Cancel button works. A cancelled
            // export comes back as Abort and ends without a message; other failures are shown.
            saving.finish(platform::Serve::Messages);
        } catch (const Abort &) {
        } catch (const Exception &error) {
            QMessageBox::critical(this, tr("Error"), error.text());
        }
    }

    const TExportData m_data;
    const QString m_key;
    QDate m_latest, m_from, m_to;
    bool m_hideEmpty = false;
    // The filter of the rows now in the table: first day, last day, whether empty ones are hidden.
    std::tuple<int, int, bool> m_shown;
    JXSEBaseDlg::TReportView *m_view = new JXSEBaseDlg::TReportView("subreport");
    QLabel *m_status = named("StatusBar", styled("gray_text", new QLabel));
    QPushButton *m_export;
};

} // namespace

TCsvParam GetCsvParam()
{
    const QVariantMap stored = core::readValues(ParamKey);
    // A stored empty string counts as a choice, such as no qualifier; only a value that is absent
    // or no string gets the default. Longer strings are cut to one character.
    const auto character = [&](const char *name, const QString &missing) {
        return stored[name].typeId() == QMetaType::QString ? stored[name].toString().left(1).remove(QChar()) : missing;
    };
    const auto word = [&](const char *name) { return stored[name].toString().trimmed().toLower(); };
    // Leaves the punctuation of the system's short date. From "dd.MM.yyyy" remains "..", and with
    // the slash added the default is "."; a format without punctuation gives "/". The apostrophe
    // goes because it only quotes literal text in such formats.
    const QString separators = QLocale().dateFormat(QLocale::ShortFormat).removeIf([](QChar each) { return !each.isPunct() || each == u'\''; });
    // Unknown words do no harm: indexOf gives -1, which becomes the first encoding, and for the
    // date order an empty string, the system's own.
    return {character("delimiter", zqUtils::CsvDelimiter()), character("delimiter_ex", {}), character("qualifier", "\""), character("dt_delimiter", (separators + '/').left(1)),
        TCsvEncoding(qMax(0, EncodingNames.indexOf(word("encoding")))), DateOrders.value(DateOrders.indexOf(word("dt_order")))};
}

void SetCsvParam(const TCsvParam &param)
{
    platform::Registry::Transaction told; // else a failure is only logged
    core::writeValues(ParamKey, {{"delimiter", param.Delimiter}, {"delimiter_ex", param.Other}, {"qualifier", param.Qualifier},
        {"dt_delimiter", param.DateDelimiter}, {"encoding", EncodingNames[param.Encoding]}, {"dt_order", param.DateOrder}});
    told.commit();
}

// Takes the engines from the selection but the active keywords and competitors from the profile
// document. Results of other engines and keywords are skipped, even if they are stored.
TExportData LoadExportData(const TProjectStore &store, const TSelection &selection, std::stop_token stop)
{
    constexpr TKindMask NaturalAndPaid = 0b11;
    TExportData data;
    data.OfCompetitors = selection.Report != repMySite;
    const TProfileDocument document = store.ProfileLoad();
    for (const TEngine &engine : selection.Engines)
        data.Engines.insert(engine.Id, engine.Name);
    for (const TPhrase &keyword : document.Keywords()) {
        if (keyword.Active)
            data.Keywords.insert(keyword.Id, keyword.Text);
    }
    QHash<int, TPhrase> sites;
    // The own site enters as one phrase that carries just the profile's subdomain setting, so that
    // the loop over the hits can look up its site in both kinds of report.
    for (const TPhrase &site : data.OfCompetitors ? document.Competitors() : QList{TPhrase{.Subdomains = selection.Profile.Subdomains}}) {
        if (site.Active)
            sites.insert(site.Id, site);
    }
    QHash<QString, int> pages; // making a whole address takes time
    const auto urlOf = [&](const THit &hit) {
        if (data.OfCompetitors)
            return data.Urls.Add(sites[hit.Site].Text);
        // Zero marks an address not met before, which works because real ids begin at 1. Only an
        // entry that names a page is completed with the site's address; another is kept as it is.
        int &id = pages[hit.Url];
        return id ? id : id = data.Urls.Add(NamesPage(hit.Url) ? zqScanUtils::WRestoreUrlA(store.SiteUrl(), hit.Url) : hit.Url);
    };
    store.ForEachDay(selection.Report, {}, {}, [&](const TDayResults &day) {
        // Only the records of this day are sorted below. That keeps the days in order, and the
        // stable sort keeps the hits of one query in theirs.
        const qsizetype earlier = data.Records.size();
        for (const TQueryResult &result : day.Queries) {
            if (!data.Engines.contains(result.Engine) || !data.Keywords.contains(result.Keyword))
                continue;
            const qsizetype before = data.Records.size();
            const int number = DayNumber(day.Day);
            int competitor = 0; // that has its row
            for (const THit &hit : result.Hits) {
                // The mask is shifted by the kind. If the profile shows 0b111, the mask leaves
                // 0b11: kinds 0 and 1 pass, kind 2 gives 0 and is skipped.
                if (data.OfCompetitors && (hit.Site == competitor || !((selection.Profile.SpecShow() & NaturalAndPaid) >> hit.Kind & 1)))
                    continue;
                competitor = hit.Site;
                const auto site = sites.constFind(hit.Site);
                // A site that isn't active, or a position of 0, gives no record.
                if (const int paid = site == sites.cend() ? 0 : hit.Position(NaturalAndPaid, site->Subdomains)) {
                    data.Records.append({result.Total, number, result.Engine, result.Keyword, urlOf(hit), hit.Page, hit.Kind ? 0 : hit.Counts[0], paid,
                        hit.Kind != 0, hit.OnSubdomain});
                }
            }
            // Competitors that were looked for in vain have no row.
            const bool isCovered = data.OfCompetitors && std::ranges::any_of(result.Sites, [&](int site) { return sites.contains(site); });
            // The query still gets a record with its competition but no page, so that it shows up
            // as searched. "Hide rows without data" removes these.
            if (data.Records.size() == before && !isCovered)
                data.Records.append({result.Total, number, result.Engine, result.Keyword});
        }
        // They are stored as the engines answered.
        std::ranges::stable_sort(data.Records.begin() + earlier, data.Records.end(), {}, [](const TExportRecord &r) { return std::pair(r.Engine, r.Keyword); });
    }, stop);
    return data;
}

void SaveCSV(const QString &fileName, const TExportData &data, const QList<int> &rows, const TCsvParam &param, std::stop_token stop)
{
    // The encoder remembers that it has written the mark, so one encoder must serve the whole
    // file; a new one for each row would repeat the mark.
    QStringEncoder encode(param.Encoding == csvWide ? QStringEncoder::Utf16LE : param.Encoding == csvBig ? QStringEncoder::Utf16BE : QStringEncoder::Utf8,
        QStringEncoder::Flag::WriteBom); // or spreadsheets garble the umlauts
    const QList<TField> fields = fieldsOf(data);
    QStringList texts;
    for (const TField field : fields)
        texts += field == fUrl && data.OfCompetitors ? tr("Competitors") : captionOf(field);
    QByteArray table = encode(csvRow(texts, param));
    for (const int row : rows) {
        // The table is built in memory and written in one go at the end. A stop therefore throws
        // before the file is touched.
        if (stop.stop_requested())
            throw Abort();
        for (int place = 0; place < fields.size(); ++place)
            texts[place] = fieldText(data, fields[place], valueOf(data.Records[row], fields[place]), param);
        table += encode(csvRow(texts, param));
    }
    platform::writeFile(fileName, table);
}

void ShowAdvCsvExport(QWidget *owner, const TExportData &data, const QString &ui)
{
    TAdvExportForm2(owner, data, ui).exec();
}

} // namespace Posicore
