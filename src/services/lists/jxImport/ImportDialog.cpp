/*
 * Lets the user pick rows from the data of other tools and returns them as new data. The tree on
 * the left holds the tools with their exporters and is refilled when the project or the options
 * change. Loading a row starts a job that fetches the exporter's data; its outcome is posted back
 * and either fills the checkable list on the right or puts a text in its place. m_fetch marks the
 * one fetch that counts, so late answers of earlier ones are ignored. Accepting copies the checked
 * rows out of that fetch's data.
 */
#include "jxImport/ImportDialog.h"
#include "core/Coreinst.h"
#include "jxReportOnline/Online.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqBase/BaseThread.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoCtrls/uTreeFrame.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqctrls/uSTComboEdits.h"
#include "zqdlgs/Dialogs.h"
#include <QDesktopServices>
#include <QPointer>
#include <QRegularExpression>
#include <QUrl>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using zqStSkinTree::TCell;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace jxImport {

namespace {

struct TSource // a row of the sources' tree
{
    Ref<core::IPluginHelper> tool{};
    Ref<core::IExporter> exporter{}; // a tool's own row: only when there is a single one, and it was needed
    bool isEmpty = false; // a tool without exporters
};

// Shared by the dialog and the job. The dialog fills in tool, exporter and params before the job
// starts; the job writes data, error and isFault, which the dialog reads only after the job has
// posted back.
struct TFetch
{
    Ref<core::IPluginHelper> tool;
    Ref<core::IExporter> exporter;
    Ref<core::InamedValues> params;
    Ref<IjxData> data{};
    QString error{};
    bool isFault = false; // not the service's or the user's business
    bool done = false; // for the main thread
};

QString nothing()
{
    return tr("The source you selected doesn't contain any data to import");
}

bool hasSingleExporter(const core::IPluginHelper &tool)
{
    return tool.Extension(core::IExportExtension::iid).Flag(u"SingleExporter"_s);
}

QString valueCaption(const QString &type)
{
    const QMap<QString, QString> captions{{u"keywords"_s, tr("Keyword")}, {u"competitors"_s, tr("Competitor")}, {u"filenames"_s, tr("File")}};
    return captions.value(type, tr("URL"));
}

// Sorts "page2" before "page10".
QVariant withNumbersByValue(const QVariant &value)
{
    static const QRegularExpression digits(u"[0-9]+"_s);
    if (value.typeId() != QMetaType::QString)
        return value.isNull() ? QVariant() : value; // what is missing comes last
    const QString text = value.toString();
    if (text == u"-") // no figure: below all others
        return TCell{.text = text, .value = -1};
    // The key pads each run of digits with zeros to 20 places, so the 2 of "page2" compares below
    // the 10 of "page10". Longer runs keep all their digits. The cell still shows the original
    // text.
    QString key;
    qsizetype done = 0;
    for (const QRegularExpressionMatch &number : digits.globalMatch(text)) {
        key += text.sliced(done, number.capturedStart() - done) + number.captured().rightJustified(20, u'0');
        done = number.capturedEnd();
    }
    // done is still 0 when the text has no digits, and then the value serves as its own key.
    return done ? TCell{.text = text, .value = QString(key + text.sliced(done))} : value;
}

// The first one that tells something: tools put a dash where they have no figure.
QVariant firstValue(Ref<jxFactory::IjxRow> row, const QString &name)
{
    for (; row; row = row->NextRow()) {
        if (const QVariant value = row->GetValue(name); !value.toString().isEmpty() && value != u"-"_s)
            return value;
    }
    return {};
}

// The parameters are the caller's own object: choosing a project and editing options change them
// in place, and they stay changed after a cancel.
class TfrmImportMgr : public zqdlgs::TdlgSimple3
{
public:
    TfrmImportMgr(const Tools &tools, const Ref<core::InamedValues> &params, const QStringList &types);
    // Stops a fetch that is still running. The job keeps its TFetch alive by itself, and its
    // posted call checks that the dialog still exists.
    ~TfrmImportMgr() override { cancel(); }
    const Ref<IjxData> &result() const { return m_result; }
    void accept() override;

private:
    QWidget *buildList();
    int project() const { return m_params->GetValue(u"project_id"_s).toInt(); }
    void choose(int project);

    void refillSources();
    void addTool(const Ref<core::IPluginHelper> &tool);
    void addExporters(TNode &parent, Ref<core::IExporter> exporter);
    void readExporters(TNode &row);
    TNode *findExporter(const TNode &parent, const QString &name) const;
    void editOptions(const TNode &row);
    bool hasData(const TNode &row) const;

    void cancel();
    void focus(TNode *row);
    void load(TNode *row);
    void loaded();
    void fillList(const Ref<jxFactory::IjxRow> &first);
    void tell(const QString &text, const QString &error = {});
    void tellUnlinked(const core::IPluginHelper &tool);
    void log(const QString &text) const;
    void openLink(const QString &link);

    void checkAll(Qt::CheckState state);
    void checked();

    const Tools m_tools;
    const Ref<core::InamedValues> m_params;
    const QStringList m_types;
    zqctrls::TSTDropDownEdit *m_projects;
    TTree *m_tree, *m_list;
    QPushButton *m_checkAll, *m_uncheckAll;
    QCheckBox *m_showChecked;
    QLabel *m_count;

    // A row's data is its index in here, so the tree and the vector must be cleared and filled
    // together. An index stays valid when the vector grows, a reference to an element does not.
    std::vector<TSource> m_sources; // by the data of their rows
    std::shared_ptr<TFetch> m_fetch; // whose data is shown or awaited
    Ref<IjxData> m_result;
    core::Subscription m_services;
};

TfrmImportMgr::TfrmImportMgr(const Tools &tools, const Ref<core::InamedValues> &params, const QStringList &types)
    : TdlgSimple3(tr("Import data"), tr("Get the data from any project, profile or basket"), 25200),
      m_tools(tools), m_params(params), m_types(types), m_tree(named("treeLocations", new TTree)), m_list(named("trView", new TTree)),
      m_count(named("lbItemsSelectedCount", styled("hint_text", new QLabel)))
{
    setWindowTitle(tr("Import data from other Sorvane tools"));
    const auto projects = new zqVaxoCtrls::TTreeFrame;
    m_projects = named("cbProjects", new zqctrls::TSTDropDownEdit(projects));
    for (const auto chosen : {&zqVaxoCtrls::TTreeFrame::Chosen, &zqVaxoCtrls::TTreeFrame::Accepted})
        connect(projects, chosen, this, &TfrmImportMgr::choose);
    connect(m_projects, &zqctrls::TSTDropDownEdit::Popup, this, [this, projects] { projects->SetProject(project()); });

    m_tree->setColumns({{.caption = tr("Location to import from"), .stretch = true}, {.width = 70}});
    m_tree->setHeaderHidden(true);
    m_tree->setEmptyText(tr("No tool has such data."));
    m_tree->Items().OnNodeRead = [this](TNode &row) { readExporters(row); };
    // Focusing drops the previous fetch and changes the text; the fetch itself starts only with
    // the timed signal below.
    connect(m_tree, &TTree::OnNodeFocus, this, &TfrmImportMgr::focus);
    connect(m_tree, &TTree::OnNodeTimedFocus, this, &TfrmImportMgr::load);
    connect(m_tree, &TTree::OnNodeActiveExecute, this, [this](TNode *row) { editOptions(*row); });

    auto sides = named("splitter", split(Qt::Horizontal, {grow(group({}, grow(m_tree)), 2), grow(buildList(), 3)}));
    setContent(column({field(tr("Select location to import from:"), m_projects), grow(sides)}, 12), {m_count});
    setWindowFlag(Qt::WindowMinMaxButtonsHint);
    resize(760, 560);
    // Tries again only while the list is empty, so that a notification cannot throw away rows that
    // the user has already checked.
    m_services = core::Subscription(u"notify.services"_s, [this](const auto &, int code, const QVariant &) {
        if (code >= 1 && code <= 3 && m_list->Root()->children().empty())
            load(m_tree->GetNodeFocused());
    });

    const int current = m_params->GetValue(u"current_project"_s).toInt();
    // choose() returns early when the project is unchanged. With -1 here, even the fallback 0
    // counts as a change, and the tree gets its first filling.
    m_params->SetValue(u"project_id"_s, -1);
    choose(current > 0 && core::SiteManager()->ById(current) ? current : 0);
    m_projects->setFocus();
    zqUtils::storePlacement(this, u"Core\\UI\\UIS"_s, {u"splitter"_s});
}

QWidget *TfrmImportMgr::buildList()
{
    m_list->setChecks(true);
    m_list->setIndentation(0);
    connect(m_list, &TTree::OnNodeCheck, this, &TfrmImportMgr::checked);
    connect(m_list, &TTree::OnEmptyLink, this, &TfrmImportMgr::openLink);
    m_checkAll = named("btCheckAll", zqStSkinCtrls::button(tr("Check all"), [this] { checkAll(Qt::Checked); }));
    m_uncheckAll = named("btUnckeckAll", zqStSkinCtrls::button(tr("Uncheck all"), [this] { checkAll(Qt::Unchecked); }));
    m_showChecked = named("cbShowChecked", new QCheckBox(tr("Show checked only")));
    // checked() reads the box itself and sets the filter, so toggling needs no handler of its own.
    connect(m_showChecked, &QCheckBox::toggled, this, &TfrmImportMgr::checked);
    return group({}, {grow(m_list), row({m_checkAll, m_uncheckAll, stretch, m_showChecked})});
}

// Choosing the same project again only closes the popup and keeps the loaded rows with their check
// marks. Another project needs new sources, because exporters are made from the parameters.
void TfrmImportMgr::choose(int project)
{
    m_projects->ClosePopup(true);
    if (project == this->project())
        return;
    m_params->SetValue(u"project_id"_s, project);
    const auto site = core::SiteManager()->ById(project);
    m_projects->SetText(site ? site->GetDescription() : tr("Choose the project..."),
                        zqStSkins::icon(site ? u"main/mimetypes/site"_s : u"main/warnings"_s));
    m_tree->setEnabled(bool(site));
    refillSources();
}

// ---- sources

void TfrmImportMgr::addTool(const Ref<core::IPluginHelper> &tool)
{
    QString options;
    try {
        // A tool whose extension has no options leaves the caption empty, and so its second cell
        // has neither text nor link.
        if (const auto extension = query<core::IExportExtensionOptions>(tool->CreateExtension(core::IExportExtension::iid)))
            options = extension->GetLinkCaption();
    } catch (const Exception &) {
        // The failure is told when the tool is chosen.
    }
    const core::IPluginInfo &info = tool->Info();
    // The current size is the index that the push_back below will give to this row's source, so
    // nothing may be added to m_sources in between.
    TNode *row = m_tree->add({TCell{.text = info.longCaption, .pictures = {info.Image(u"default"_s)}, .style = u"bold"_s},
                              TCell{.text = options, .link = options}}, qintptr(m_sources.size()));
    m_sources.push_back({tool});
    // A tool with a single exporter has no rows below it; load() makes its exporter when it is
    // needed. The others get their rows through readExporters().
    if (!hasSingleExporter(*tool))
        row->setUnread();
}

void TfrmImportMgr::readExporters(TNode &row)
{
    // A copy of the reference to the tool, not a reference into m_sources: addExporters() makes
    // the vector grow, which may move its elements, and the tool is still needed if that throws.
    const auto tool = m_sources[row.data].tool;
    try {
        addExporters(row, CreateExporter(tool, m_params, m_types));
    } catch (const Exception &) {
        return tellUnlinked(*tool);
    }
    // With this set, focus() can say that there is nothing to import instead of asking for a
    // source.
    m_sources[row.data].isEmpty = row.children().empty();
    // Else another source's data is shown, with the user's check marks.
    if (const TNode *focused = m_tree->GetNodeFocused(); !focused || focused == &row)
        focus(&row);
}

// Adds the exporter, its siblings and all that is below them. An excluded exporter is left out
// together with its children, but only while the chosen project is the current one; for another
// project "exclude_exporter" has no effect.
void TfrmImportMgr::addExporters(TNode &parent, Ref<core::IExporter> exporter)
{
    const bool isOwn = project() == m_params->GetValue(u"current_project"_s).toInt();
    const QString hidden = isOwn ? m_params->GetValue(u"exclude_exporter"_s).toString() : QString();
    for (; exporter; exporter = exporter->GetNext()) {
        if (!hidden.isEmpty() && !exporter->GetName().compare(hidden, Qt::CaseInsensitive))
            continue;
        TNode *row = parent.add({exporter->GetCaption()}, qintptr(m_sources.size()));
        // The new source takes its own hold on the parent's tool before push_back can move the
        // elements.
        m_sources.push_back({m_sources[parent.data].tool, exporter});
        addExporters(*row, exporter->GetFirstChild());
    }
}

// The focus returns to the exporter of the same name, else to the nearest one above it.
void TfrmImportMgr::refillSources()
{
    Ref<core::IPluginHelper> tool;
    QStringList names;
    // The names are gathered from the focused row upwards, so the deepest comes first. This must
    // happen before the rows and their sources are cleared.
    for (const TNode *row = m_tree->GetNodeFocused(); row; row = row->parent()) {
        tool = m_sources[row->data].tool;
        if (const auto &exporter = m_sources[row->data].exporter)
            names << exporter->GetName();
    }
    m_tree->Clear();
    m_sources.clear();
    for (const auto &each : m_tools)
        addTool(each);
    // Drops the fetch of an old exporter and empties the list, since neither belongs to the new
    // rows.
    focus(nullptr);

    const auto rows = m_tree->Root()->children();
    // If no row had the focus, tool is null and matches no row, so the focus is not set.
    const auto again = std::ranges::find_if(rows, [&](const TNode *row) { return m_sources[row->data].tool == tool; });
    if (again == rows.end())
        return;
    TNode *focused = *again;
    // The exporters' rows do not exist yet. Fetching them now runs readExporters(), which gives
    // findExporter() something to search.
    if (!names.isEmpty() && !hasSingleExporter(*tool))
        m_tree->Items().fetchMore(m_tree->Items().index(focused));
    // For a focus on C below B below A the names are C, B, A: if C is gone, B gets the focus, then
    // A, and at last the tool's own row.
    for (const QString &name : names) {
        if (TNode *row = findExporter(**again, name)) {
            focused = row;
            break;
        }
    }
    m_tree->SetNodeFocused(focused);
}

// Goes down into each row before its next sibling. Call it with a tool's row or one below it: the
// children there always have an exporter, which is used without a check.
TNode *TfrmImportMgr::findExporter(const TNode &parent, const QString &name) const
{
    for (TNode *row : parent.children()) {
        if (m_sources[row->data].exporter->GetName() == name)
            return row;
        if (TNode *found = findExporter(*row, name))
            return found;
    }
    return nullptr;
}

// The row of a tool with a single exporter counts as having data before that exporter is made;
// load() asks the exporter itself. The row of a tool with several exporters has no data of its
// own.
bool TfrmImportMgr::hasData(const TNode &row) const
{
    const TSource &source = m_sources[row.data];
    return source.exporter ? source.exporter->HasData() : hasSingleExporter(*source.tool);
}

void TfrmImportMgr::editOptions(const TNode &row)
{
    const auto extension = m_sources[row.data].tool->CreateExtension(core::IExportExtension::iid);
    if (query<core::IExportExtensionOptions>(extension)->EditOptions(m_params, true))
        refillSources(); // exporters keep the options that they were made with
}

// ---- data

void TfrmImportMgr::cancel()
{
    // m_fetch is emptied first, so an answer that still arrives no longer matches it. An exporter
    // that has already delivered is not cancelled.
    if (const auto fetch = std::exchange(m_fetch, nullptr); fetch && !fetch->done)
        fetch->exporter->Cancel();
}

// The order of the cases matters: without a project nothing else counts, and a tool found to be
// empty is told as such before its data is asked for. tell() also cancels the running fetch and
// clears the list.
void TfrmImportMgr::focus(TNode *row)
{
    tell(project() <= 0 ? tr("Choose the project...")
         : row && m_sources[row->data].isEmpty ? nothing()
         : row && hasData(*row) ? tr("Loading data...")
                                : tr("Choose the source to import from..."));
}

void TfrmImportMgr::load(TNode *row)
{
    focus(row);
    if (!row || !hasData(*row))
        return;
    TSource &source = m_sources[row->data];
    try {
        // A single exporter is made on first use and kept until the sources are refilled, so a
        // refresh uses the same one.
        if (!source.exporter)
            source.exporter = CreateExporter(source.tool, m_params, m_types);
    } catch (const Exception &) {
        return tellUnlinked(*source.tool);
    }
    // Asked again because hasData() let a tool's own row pass on its flag alone, and the tool may
    // have returned no exporter.
    if (!source.exporter || !source.exporter->HasData())
        return tell(nothing());

    // The job gets its own copy of the parameters, since the dialog can change m_params while the
    // job is running.
    m_fetch = std::make_shared<TFetch>(TFetch{source.tool, source.exporter, CopyOf(m_params)});
    // The job shares ownership of the fetch and so may outlast the dialog. It uses the dialog only
    // in the posted call. The first type is the wanted one, so m_types must not be empty.
    const auto work = [fetch = m_fetch, type = m_types.first(), window = QPointer(this)](zqBase::TBaseThread &thread) {
        try {
            fetch->data = GetData(*fetch->exporter, *fetch->params, type);
        } catch (const core::ENoData &nothing) {
            // This exception and the next two carry a text meant for the user and are shown
            // without being logged.
            fetch->error = nothing.text();
        } catch (const core::ENotConfigured &missing) {
            fetch->error = missing.text();
        } catch (const jxReportOnline::EXmlReportException &refusal) {
            fetch->error = refusal.Details.isEmpty() ? refusal.text() : refusal.Details;
        } catch (...) {
            // Anything else counts as a fault, which loaded() writes to the log besides showing
            // it.
            fetch->error = platform::currentExceptionText();
            fetch->isFault = true;
        }
        thread.AsyncPost([fetch, window] {
            // The dialog may have closed in the meantime, or another row may have been loaded; in
            // both cases the answer is dropped.
            if (window && window->m_fetch == fetch)
                window->loaded();
        });
    };
    core::runJob(platform::handleOf(this), work);
}

void TfrmImportMgr::loaded()
{
    // Holds the fetch while this method runs: tell() empties m_fetch, but the error passed to it
    // by reference belongs to the fetch.
    const auto fetch = m_fetch;
    // Set before any tell(), which would otherwise cancel an exporter that has already finished.
    fetch->done = true;
    if (!fetch->error.isEmpty()) {
        if (fetch->isFault)
            log(tr("UIS: Cannot retrieve data from %1.\r\nRequested data: %2\r\nError message: %3")
                    .arg(fetch->tool->Info().name, m_types.join(u','), fetch->error));
        return tell(tr("Cannot retrieve data"), fetch->error);
    }
    const auto table = fetch->data ? fetch->data->FindTable(u"data"_s) : nullptr;
    const auto first = table ? table->FirstRow() : nullptr;
    if (first)
        return fillList(first);
    // Tells an empty result caused by filters from a source that has nothing at all.
    const bool filtered = fetch->data && fetch->data->Params()->GetValue(u"rows_limited"_s).toBool();
    tell(filtered ? tr("No data to display due to the applied filters.") : nothing());
}

// The value is always column 0. The other known columns appear only if at least one row has
// something to show in them, and the first such value decides the alignment.
void TfrmImportMgr::fillList(const Ref<jxFactory::IjxRow> &first)
{
    const std::pair<QString, QString> known[] = {{u"description"_s, tr("Description")}, {u"visits"_s, tr("Visits")},
        {u"keywordcounter"_s, tr("Searches")}, {u"keywordcompetitors"_s, tr("Competition")}};
    QStringList names{u"value"_s};
    std::vector<zqStSkinTree::TColumn> columns{{.caption = valueCaption(m_types.first()), .stretch = true}};
    for (const auto &[name, caption] : known) {
        if (const QVariant value = firstValue(first, name); !value.isNull()) {
            names << name;
            const bool number = zqStSkinTree::TBaseVirtualTree::isNumber(value);
            columns.push_back({.caption = caption, .width = 100, .align = number ? Qt::AlignRight : Qt::AlignLeft});
        }
    }
    m_list->setColumns(columns);
    {
        const TTree::TUpdate update(*m_list);
        // Counts the data rows in their original order. accept() finds a row's mark by this
        // number, however the list is sorted or filtered later.
        int index = 0;
        for (auto row = first; row; row = row->NextRow()) {
            QVariantList values;
            for (const QString &name : names)
                values << withNumbersByValue(row->GetValue(name));
            const QVariant checked = row->GetValue(u"checked"_s);
            // A row without a "checked" value starts out checked.
            m_list->add(values, index++)->setCheck(checked.isNull() || checked.toBool() ? Qt::Checked : Qt::Unchecked);
        }
    }
    // Sorts by the first extra column, highest first, and equal ones by value. With the value
    // column alone no sorting is asked for.
    if (names.size() > 1)
        m_list->Items().Sort({{1, zqStSkinTree::stDesc}, {0, zqStSkinTree::stASC}});
    checked();
}

// Shows the text in place of the list.
void TfrmImportMgr::tell(const QString &text, const QString &error)
{
    // Whenever a text is shown there is no current fetch and no row, and checked() below therefore
    // disables OK.
    cancel();
    m_list->Clear();
    m_showChecked->setChecked(false);
    QString html = text;
    if (!error.isEmpty()) {
        // Rich text is kept, so that its links can reach openLink(). Plain text is escaped, or a
        // "<" in it could be taken for a tag.
        const QString reason = Qt::mightBeRichText(error) ? error : error.toHtmlEscaped();
        html = u"<b>%1</b><br><br>%2<br><br><a href='#refresh'>%3</a>"_s.arg(text, reason, tr("Refresh"));
    }
    m_list->setEmptyText(html);
    checked();
}

// Call it only from within a catch block, because the text is taken from the exception being
// handled.
void TfrmImportMgr::tellUnlinked(const core::IPluginHelper &tool)
{
    const QString error = platform::currentExceptionText();
    log(tr("UIS: Cannot link to %1.\r\nError message: %2").arg(tool.Info().name, error));
    tell(tr("Cannot retrieve data"), error);
}

void TfrmImportMgr::log(const QString &text) const
{
    zqVaxoUtils::MessageToMeX(u"jxImport"_s, project(), text, core::MessageWindow);
}

// Handles the refresh link that tell() adds, as well as links inside an error's own text. Web
// addresses open in the browser, and the rest is posted to the channel for forms.
void TfrmImportMgr::openLink(const QString &link)
{
    if (link == u"#refresh")
        return load(m_tree->GetNodeFocused());
    if (platform::isWebUrl(link)) {
        QDesktopServices::openUrl(QUrl(link));
        return;
    }
    // This one link needs to know the project: for project 7, "?site_id=7&cmd=1003" is appended.
    // Others are passed on unchanged.
    const QString site = link == u"action://HostForm/acGAnalytics" ? u"?site_id=%1&cmd=1003"_s.arg(project()) : QString();
    core::EventManager()->Channel(u"ui.notify.forms"_s)->Post(std::make_shared<Object<core::IHostLinkWindow>>(), 10, link + site);
}

// ---- check marks

void TfrmImportMgr::checkAll(Qt::CheckState state)
{
    {
        const TTree::TUpdate update(*m_list);
        for (TNode *row : m_list->Root()->children())
            row->setCheck(state);
    }
    // With nothing checked, showing only checked rows would leave the list blank.
    if (state == Qt::Unchecked)
        m_showChecked->setChecked(false);
    checked();
}

// Works out the filter, the count and the state of the buttons from the rows themselves, so it has
// to run after every change to the rows or their marks.
void TfrmImportMgr::checked()
{
    const auto rows = m_list->Root()->children();
    const auto isChecked = [](const TNode &row) { return row.check() == Qt::Checked; };
    const auto all = std::ssize(rows), count = std::ranges::count_if(rows, [&](const TNode *row) { return isChecked(*row); });
    if (m_showChecked->isChecked())
        m_list->Items().setFilter(isChecked);
    else
        m_list->Items().setFilter({});
    m_count->setText(all ? tr("Items selected: %1 of %2").arg(count).arg(all) : QString());
    // With 3 of 10 checked both buttons are enabled, with 10 of 10 only "Uncheck all". An empty
    // list disables both, since 0 is not less than 0.
    m_checkAll->setEnabled(count < all);
    m_uncheckAll->setEnabled(count > 0);
    m_showChecked->setEnabled(all > 0);
    // accept() relies on this: a checked row exists only while m_fetch holds the data that filled
    // the list.
    button(QDialogButtonBox::Ok)->setEnabled(count > 0);
}

void TfrmImportMgr::accept()
{
    // Indexed by the number that fillList() gave each row, not by its place in the list: data row
    // 4 sets chosen[4] even if sorting has put it on top.
    std::vector<bool> chosen(m_list->Root()->children().size());
    for (const TNode *row : m_list->Root()->children())
        chosen[size_t(row->data)] = row->check() == Qt::Checked;
    // The counter moves on with each call, and FilteredData calls only for rows of "data", in
    // their order. Marks of true, false, true therefore keep rows 0 and 2.
    m_result = FilteredData(*m_fetch->data, [&, i = size_t(0)](core::InamedValues &) mutable { return chosen[i++]; });
    // The user has checked what the other tool may have had unchecked.
    for (auto row = m_result->Table(u"data"_s)->FirstRow(); row; row = row->NextRow()) {
        // Only a mark that is already there is changed; rows without one stay without.
        if (!row->GetValue(u"checked"_s).isNull())
            row->SetValue(u"checked"_s, true);
    }
    TdlgSimple3::accept();
}

} // namespace

// Gives null when cancelled. The result is new data that does not depend on the dialog, so it can
// outlive it. params must not be null, and the first of types is the one to convert to.
Ref<IjxData> ExecuteImportDialog(const Tools &tools, const Ref<core::InamedValues> &params, const QStringList &types)
{
    TfrmImportMgr dialog(tools, params, types);
    return dialog.exec() ? dialog.result() : nullptr;
}

} // namespace jxImport
