// The Support Center. There is never more than one.
#include "Coreforms/Plugformbase.h"
#include "core/Coreinst.h"
#include "core/Fields.h"
#include "framework/contracts/SendManager.h"
#include "platform/system/Files.h"
#include "support/Questions.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include <QMenu>
#include <QMessageBox>
#include <QScopedValueRollback>
#include <QTemporaryDir>

namespace support {

using namespace zqStSkinCtrls;
using zqStSkinTree::TNode, zqStSkinTree::TTree;
using zqVaxoCtrls::ReportAction;

namespace {

const QString SettingsKey = QStringLiteral("Support\\UI");

// Edits the caller's TSearch in place while the user types, so a cancelled dialog has changed it
// too. The caller therefore hands in a copy.
class TfmSearch : public zqdlgs::TdlgSimple3
{
public:
    explicit TfmSearch(TSearch &search) : TdlgSimple3(tr("Search Support Center"), tr("Any of the words will do; put a phrase in quotes."))
    {
        setWindowTitle(tr("Search Support Center"));
        // With neither place ticked, as settings may have it, the dialog could look nowhere;
        // questions are ticked then.
        search.InQuestions |= !search.InAnswers;
        QLineEdit *const text = named("edText", editor(search.Text));
        QCheckBox *const questions = named("cbQuestions", editor(search.InQuestions, tr("Support Center &Questions")));
        QCheckBox *const answers = named("cbAnswers", editor(search.InAnswers, tr("Support Center &Answers")));
        setContent(form({{tr("&Look for:"), text},
                         {tr("Look in:"), questions},
                         {{}, answers},
                         {tr("Options:"), editor(search.CaseSensitive, tr("&Case sensitive"))},
                         {{}, editor(search.ExactPhrase, tr("Search &exact phrase"))}}));
        // Reads the TSearch and not the widgets, so it counts on the editors having stored a new
        // value before this slot runs. They were connected first, when they were made.
        const auto enable = [this, &search] { button(QDialogButtonBox::Ok)->setEnabled(!search.Text.trimmed().isEmpty() && (search.InQuestions || search.InAnswers)); };
        connect(text, &QLineEdit::textChanged, this, enable);
        for (const QCheckBox *place : {questions, answers})
            connect(place, &QCheckBox::toggled, this, enable);
        // The signals come only with a change, so the state at the start has to be set by hand.
        enable();
        text->selectAll();
        text->setFocus();
    }
};

// A tree used as a flat list of one column. Its header is hidden, so the name is also given as the
// accessible one, without which a screen reader would have nothing to call it.
TTree *questionList(const QString &name)
{
    const auto list = new TTree;
    list->setColumns({{.caption = name, .stretch = true, .sortable = false}});
    list->setHeaderHidden(true);
    list->setIndentation(0);
    list->setAccessibleName(name);
    return list;
}

// Each way to a question ends in show. A choice in a box or list and a link between articles go
// through open, which writes the history; the navigation buttons and the history menu call goTo,
// which only moves within it.
class TfmSupport : public Coreforms::TPluginForm
{
public:
    TfmSupport(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &);
    QSize sizeHint() const override { return {1000, 600}; }
    QSize minimumSizeHint() const override { return {740, 500}; }
    void StartUp() override;
    void DeStartUp() override;

private:
    QLayout *toolBar();
    QLayout *requestButtons();
    void showFirst(const std::function<bool(const TQuestion &)> &which);
    void open(int question); // as the last one of the history
    void goTo(qsizetype place);
    void show(const TQuestion &question);
    QString pageOf(const TQuestion &question) const;
    void follow(const QString &link);
    void search();
    void toPaper(void (*window)(const QString &fileName));

    TSupportDM m_data;
    // Points into m_data.Questions, so that list must stay as it is once a question is shown. Null
    // until then, and for good after a failed load.
    const TQuestion *m_shown = nullptr;
    // Question ids, the oldest first, each at most once and no more than 15 in all.
    QList<int> m_history;
    // The index in m_history of the question on show, or -1 before the first one.
    qsizetype m_place = -1;
    TSearch m_search{.InAnswers = true}; // few questions hold the word that a user thinks of
    // True while show fills and focuses the lists itself, so that the rows focused on the way are
    // not taken for a choice of the user.
    bool m_isMoving = false;

    QComboBox *m_subjects = named("cbThemes", new QComboBox), *m_topics = named("cbSubThemes", new QComboBox);
    TTree *m_questions = named("dbgQuestion", questionList(tr("Questions"))), *m_hits = named("lvSearchResult", questionList(tr("Search results")));
    QGroupBox *m_results = named("gbResults", group(tr("Search results"), m_hits));
    QWidget *m_left;
    zqHtmlPreview::HtmlView *m_answer = named("HTMLViewer", new zqHtmlPreview::HtmlView([this](const QString &link) { follow(link); }));
    QList<QWidget *> m_back, m_forward;
    QPushButton *m_historyList;
};

TfmSupport::TfmSupport(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &) : TPluginForm(helper, {})
{
    setProperty("helpContext", 29000);
    QPushButton *const find = named("btnSearch", button(tr("Search"), [this] { search(); }, "main/colored-buttons/search"));
    // The Find key works only while the focus is in this window or one of its children, so it does
    // not reach over to other windows.
    addAction({}, QKeySequence::Find, find, &QPushButton::click)->setShortcutContext(Qt::WidgetWithChildrenShortcut);
    for (QComboBox *list : {m_subjects, m_topics})
        list->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_left = panel(fill(column({grow(group(tr("Questions"), {form({{tr("&Subject:"), m_subjects}, {tr("&Topics:"), m_topics}}), grow(m_questions)}), 2),
                                grow(m_results), row({find, stretch})})));
    m_results->hide();
    QVBoxLayout *const answers = column({grow(group(tr("Answers"), {toolBar(), grow(m_answer)})), requestButtons()});
    QSplitter *const halves = split(Qt::Horizontal, {m_left, grow(answers)});
    halves->setSizes({380, 620});
    setLayout(column({halves}));
    layout()->setContentsMargins(8, 8, 8, 8);

    // The activated signal comes only from the user, not from setCurrentIndex, so show can set
    // both boxes without leading back here. A chosen subject opens its first question, and show
    // then fills the topics to match.
    connect(m_subjects, &QComboBox::activated, this, [this] { showFirst([this](const TQuestion &one) { return one.Subject == m_subjects->currentData(); }); });
    connect(m_topics, &QComboBox::activated, this, [this] { showFirst([this](const TQuestion &one) { return one.Topic == m_topics->currentData(); }); });
    for (const TTree *list : {m_questions, m_hits}) {
        // One click can bring both signals; after the first the row is the one shown, so the
        // second does nothing. The click is needed as well, because a row that has the focus
        // already sends no focus signal when it is chosen again.
        const auto chosen = [this](const TNode *row) {
            if (row && !m_isMoving && m_shown && row->data != m_shown->Id)
                open(int(row->data));
        };
        connect(list, &TTree::OnNodeFocus, this, chosen);
        connect(list, &TTree::OnNodeClick, this, chosen);
    }
    // TSearch does not list Text among its fields, so the ticks outlast the window but the words
    // do not.
    core::loadSettings(m_search, SettingsKey);
}

// Sets m_back, m_forward and m_historyList, which goTo uses without a test, so it must run before
// the first question is opened.
QLayout *TfmSupport::toolBar()
{
    m_back = {named("btnFirst", toolButton("main/navigate/first", tr("First article"), [this] { goTo(0); })),
              named("btnPrevious", toolButton("main/navigate/previos", tr("Previous article"), [this] { goTo(m_place - 1); }))};
    m_forward = {named("btnNext", toolButton("main/navigate/next", tr("Next article"), [this] { goTo(m_place + 1); })),
                 named("btnLast", toolButton("main/navigate/last", tr("Last article"), [this] { goTo(m_history.size() - 1); }))};
    const auto menu = new QMenu;
    // Built anew each time it opens: every entry holds a place in the history, and open may since
    // have shifted or cut those places.
    connect(menu, &QMenu::aboutToShow, this, [this, menu] {
        menu->clear();
        for (qsizetype place = 0; place < m_history.size(); ++place) {
            // A single ampersand would vanish and underline the next letter as a shortcut, so it
            // is doubled.
            QAction *const entry = menu->addAction(QString(m_data.Find(m_history[place])->Text).replace(u'&', "&&"), this, [this, place] { goTo(place); });
            entry->setCheckable(true);
            entry->setChecked(place == m_place);
        }
    });
    m_historyList = named("btnHistory", menuButton(tr("History list"), menu));
    QPushButton *const maximize = named("btnMaximize", button(tr("Ma&ximize")));
    connect(maximize, &QPushButton::clicked, this, [this, maximize] {
        // isHidden tells whether the panel itself was hidden, even if the window around it is not
        // on screen. So the first test switches the panel over, and the second picks the caption
        // for its new state.
        m_left->setVisible(m_left->isHidden());
        maximize->setText(m_left->isHidden() ? tr("Rest&ore") : tr("Ma&ximize"));
    });

    const auto reports = new zqVaxoCtrls::TReportMgr(this);
    // It captures nothing, which lets it turn into the plain function pointer that toPaper takes.
    const auto headed = [](const QString &file) { zqHtmlPreview::HtmlPreviewHeaded(file, tr("Sorvane Support Center")); };
    const Action preview = [=, this] { toPaper(headed); }, print = [this] { toPaper(zqHtmlPreview::HtmlPrint); };
    for (const auto &[which, action] : {std::pair{ReportAction::Preview, preview}, {ReportAction::Print, print}}) {
        reports->On(which, action);
        reports->SetEnabled(which, true);
    }
    return row({m_back[0], m_back[1], m_forward[0], m_forward[1], m_historyList, stretch,
                named("btnPreview", toolButton("main/edit/preview", tr("Print preview"), preview)), toolButton("main/edit/print", tr("Print"), print), maximize});
}

// Whether a request can be sent is asked once, while the window is built. If not, the row stays
// empty and the window serves for reading only.
QLayout *TfmSupport::requestButtons()
{
    const auto sender = core::manager<sendmgr::ISendManager>("sendmgr");
    if (!sender || !sender->CanSend())
        return row({});
    // Each button holds its own reference to the manager, which therefore lives at least as long
    // as the buttons do.
    const auto asks = [sender](sendmgr::RequestKind kind) { return [=] { sender->SendRequest({kind, sendmgr::AllLogs}); }; };
    return row({stretch, named("btnQuestion", button(tr("Ask a &Question"), asks(sendmgr::SupportRequest))),
                named("btnFeature", button(tr("Suggest a &New Feature"), asks(sendmgr::FeatureRequest))),
                named("btnBug", button(tr("Report a &Bug"), asks(sendmgr::ProblemsReport)))});
}

void TfmSupport::StartUp()
{
    try {
        m_data.Load();
    } catch (const Exception &error) {
        const QString text = tr("Error reading from the database. Try to close the Support Center and then open it again. If the error "
                                "persists, try to restore your data files from backup using the Vaultry utility.");
        zqVaxoUtils::MessageToMeX("Support", -1, text + u'\n' + error.text(), core::LogError);
        m_answer->setHtml("<p>" + text + "</p>");
        m_left->setEnabled(false);
        // Load may have failed halfway. Dropping what it had read lets the steps below run on
        // empty lists: nothing is opened, and the message stays in the answer pane.
        m_data = {};
    }
    for (const TQuestion &question : std::as_const(m_data.Questions)) {
        // Many questions share a subject; findData is negative only for the first of them. The box
        // thus keeps the order of the questions.
        if (m_subjects->findData(question.Subject) < 0)
            m_subjects->addItem(m_data.Subjects[question.Subject], question.Subject);
    }
    // The value is subject, topic and question as DeStartUp writes them: 3;7;42 gives 42. A
    // missing value gives 0. If no question has the id, the test below accepts the first one there
    // is.
    const int last = zqVaxoUtils::TZQStorage().ReadVariant("Support", "LastNavigating").toString().section(u';', 2, 2).toInt();
    showFirst([&](const TQuestion &one) { return one.Id == last || !m_data.Find(last); });
    // This matters when nothing was opened: with the place at -1 and an empty history it turns the
    // navigation buttons off.
    goTo(m_place);
    m_questions->setFocus();
}

void TfmSupport::DeStartUp()
{
    // After a failed load nothing is shown, and the place remembered from an earlier session stays
    // untouched.
    if (m_shown)
        zqVaxoUtils::TZQStorage().WriteVariant("Support", "LastNavigating", QString("%1;%2;%3").arg(m_shown->Subject).arg(m_shown->Topic).arg(m_shown->Id));
}

void TfmSupport::showFirst(const std::function<bool(const TQuestion &)> &which)
{
    if (const auto found = std::ranges::find_if(std::as_const(m_data.Questions), which); found != m_data.Questions.cend())
        open(found->Id);
}

void TfmSupport::open(int question)
{
    constexpr int mostPlaces = 15;
    // What lay ahead of the present place is dropped, and a question met before moves to the end.
    // With 5, 8, 3 and the place on 8, opening 9 leaves 5, 8, 9, while opening 5 leaves 8, 5.
    m_history.resize(m_place + 1);
    m_history.removeOne(question);
    m_history += question;
    if (m_history.size() > mostPlaces)
        m_history.removeFirst();
    goTo(m_history.size() - 1);
}

void TfmSupport::goTo(qsizetype place)
{
    m_place = place;
    for (QWidget *button : std::as_const(m_back))
        button->setEnabled(place > 0);
    for (QWidget *button : std::as_const(m_forward))
        button->setEnabled(place + 1 < m_history.size());
    m_historyList->setEnabled(m_history.size() > 1);
    // For the place -1 value() gives 0 instead of failing, and without a question of that id
    // nothing is shown.
    if (const TQuestion *question = m_data.Find(m_history.value(place)))
        show(*question);
}

// The question must be an element of m_data.Questions, not a copy: its address is kept in m_shown,
// and the page fetches its pictures through a reference to it.
void TfmSupport::show(const TQuestion &question)
{
    const QScopedValueRollback moving(m_isMoving, true);
    // A topic belongs to one subject, so comparing topics is enough. Within the same topic the
    // lists stay as they are and only the focus moves.
    if (!m_shown || m_shown->Topic != question.Topic) {
        m_topics->clear();
        m_questions->Clear();
        for (const TQuestion &one : std::as_const(m_data.Questions)) {
            if (one.Subject == question.Subject && m_topics->findData(one.Topic) < 0)
                m_topics->addItem(m_data.Topics[one.Topic], one.Topic);
            if (one.Topic == question.Topic)
                m_questions->add({one.Text}, one.Id);
        }
        m_subjects->setCurrentIndex(m_subjects->findData(question.Subject));
        m_topics->setCurrentIndex(m_topics->findData(question.Topic));
    }
    m_shown = &question;
    // The row has to be there, for nothing tests the result. It is, because the list holds all
    // questions of the topic on show, filled just now or by an earlier call.
    m_questions->SetNodeFocused(*std::ranges::find(m_questions->Root()->children(), question.Id, &TNode::data));
    // A base address for the relative names in an answer. The callback cuts it off and looks up
    // the rest in lower case, as Load stored it, so Img/A.PNG finds img/a.png; an unknown name
    // gives no bytes.
    static const QString place = "http://support.invalid/";
    m_answer->setPage(pageOf(question), {.folder = place, .web = [&question](const QString &address) { return question.Files.value(address.mid(place.size()).toLower()); }});
}

QString TfmSupport::pageOf(const TQuestion &question) const
{
    const QString style = QString::fromUtf8(platform::readFile(zqVaxoUtils::GetUICSSFilename()));
    return "<html><head><meta charset='utf-8'><title>" + tr("Sorvane Support Center") + "</title><style>" + style + "</style></head><body>" + question.Answer + "</body></html>";
}

void TfmSupport::follow(const QString &link)
{
    // A link that the article does not list gives 0, which stands for none and leaves the link to
    // the branches below.
    if (const int question = m_shown ? m_shown->Links.value(link) : 0)
        open(question);
    else if (link.startsWith(u"settings://"))
        core::EventManager()->Channel("ui.notify.forms")->Post(std::make_shared<Object<core::IHostLinkWindow>>(), 10, link);
    else
        zqHtmlPreview::OpenLink(link);
}

void TfmSupport::search()
{
    // The dialog writes into this copy, so Cancel leaves the former search as it was.
    TSearch wanted = m_search;
    TfmSearch dialog(wanted);
    // The results stand in the left panel. Clicking the button instead of just showing the panel
    // keeps its caption in step.
    if (m_left->isHidden())
        findChild<QPushButton *>("btnMaximize")->click();
    if (ShowModalOnlyForm(&dialog) != QDialog::Accepted)
        return;
    m_search = wanted;
    core::saveSettings(m_search, SettingsKey);
    const QList<int> hits = m_data.Search(m_search);
    m_hits->Clear();
    for (const int id : hits)
        m_hits->add({m_data.Find(id)->Text}, id);
    m_results->setTitle(tr("Last searched text: '%1'").arg(m_search.Text.trimmed().replace(u'&', "&&")));
    m_results->setVisible(!hits.isEmpty());
    if (hits.isEmpty()) {
        QMessageBox::information(this, tr("Information"), tr("No entries found!"));
        return;
    }
    // With m_isMoving unset, focusing the first hit counts as a choice and opens it, unless it is
    // the question already on show.
    m_hits->SetNodeFocused(m_hits->Root()->children().front());
    m_hits->setFocus();
}

void TfmSupport::toPaper(void (*window)(const QString &fileName))
{
    if (!m_shown)
        return;
    // The folder is deleted with its files when this method returns, so the function passed in has
    // to be done with them by then.
    const QTemporaryDir folder;
    for (const auto &[name, data] : m_shown->Files.asKeyValueRange()) // a stranger's backup may name one "../../home/ann/.profile"
        platform::writeFile(folder.filePath(QFileInfo(name).fileName()), data);
    // Written after the attached files, so the page wins if one of them has the same name.
    platform::writeFile(folder.filePath("answer.htm"), pageOf(*m_shown).toUtf8());
    window(folder.filePath("answer.htm"));
}

} // namespace
} // namespace support

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreateOnlyPluginForm<support::TfmSupport>(helper, context);
}
