#include "Announcer/Places.h"
#include "Announcer/SetupPages.h"
#include "core/Coreinst.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "zqdlgs/Dialogs.h"

using namespace zqStSkinCtrls;

namespace Announcer {
namespace {

using TInfo = QHash<QString, QString>;

class TfrmImportGeneralInfo : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmImportGeneralInfo(int ownProject)
        : TdlgSimple3(tr("Import info from another project"), tr("Choose the project to import the information from"), 6003)
    {
        setWindowTitle(tr("Import of submission information"));
        m_tree->setColumns({{.stretch = true}});
        m_tree->setHeaderHidden(true);
        m_tree->setEmptyText(tr("There are no Sorvane projects with Site General Info"));
        QMap<QString, TNode *> folders;
        const QHash<int, QString> captions = zqVaxoCtrls::ProjectCaptions();
        for (const auto &project : core::SiteManager()->Projects()) {
            if (project->GetId() == ownProject || !m_infos.contains(project->GetId()))
                continue;
            const QString name = query<core::ISiteFolderInfo>(project)->GetFolderDescription().trimmed();
            TNode *&folder = folders[name];
            if (!folder)
                folder = m_tree->add({TCell{.text = name, .pictures = {zqStSkins::icon("main/folders/folder-opened")}}});
            folder->add({TCell{.text = captions[project->GetId()], .pictures = {zqStSkins::icon("main/mimetypes/site")}}}, project->GetId());
        }
        m_tree->expandAll();
        setContent(column({text(tr("Please choose a website with the general information already present in the Submission tool:")), grow(m_tree)}));
        QPushButton *ok = button(QDialogButtonBox::Ok);
        ok->setEnabled(false);
        connect(m_tree, &TTree::OnNodeFocus, ok, [ok](TNode *node) { ok->setEnabled(node && node->data); });
        connect(m_tree, &TTree::OnNodeDblClick, ok, &QPushButton::click);
    }

    TInfo Chosen() const { return m_infos[int(m_tree->GetNodeFocused()->data)]; }

private:
    const QHash<int, TInfo> m_infos = ReadGeneralInfos();
    TTree *const m_tree = named("ImportProjectsTree", new TTree);
};

class TSiteInfoPage : public TSetupPage
{
public:
    explicit TSiteInfoPage(TSession &session);
    bool Save() override;

private:
    void Rebuild(int changes) override;
    void loadGeneralInfo(const TInfo &info);
    QLineEdit *edit(const QString &name);
    QComboBox *list(const QString &name, const QStringList &items);
    TInfo entered() const;
    void importInfo();

    QMap<QString, QLineEdit *> m_edits;
    QMap<QString, QComboBox *> m_lists; // a category comes before its subcategory
    QLabel *const m_tips = text({});
};

TSiteInfoPage::TSiteInfoPage(TSession &session) : TSetupPage(session, 6004, EnginesChanged)
{
    QGroupBox *owner = named("grOwnerDetails", group(tr("Enter webmaster or owner's details"), form({
        {tr("E-mai&l:"), edit("Email")},
        {"", styled("hint_text", new QLabel(tr("Enter a secondary email to avoid spam")))},
        {tr("First and Last &Name:"), edit("Contact")},
        {tr("&Phone:"), edit("Phone")},
        {tr("C&ompany:"), edit("Organization")},
        {tr("Co&untry:"), list("Country", QString(Countries).split(u';'))},
        {tr("&City:"), edit("City")},
        {tr("S&tate:"), list("State", (u';' + QString(States)).split(u';'))},
        {tr("&ZIP code:"), edit("ZIP")},
    })));
    QGroupBox *category = named("grCategory", group(tr("Choose the thematic category and subcategory for your website"), form({
        {tr("Cate&gory:"), list("Category", session.Knowledge.Categories())},
        {tr("Su&bcategory:"), list("Subcategory", {})},
    })));
    QGroupBox *tips = group(tr("Owner’s Details Tips"), column({m_tips, stretch}));
    QScrollArea *fields = scrolling(column({row({grow(owner), grow(category)}), grow(tips)}), {});
    category->layout()->setAlignment(Qt::AlignTop);
    QPushButton *import = named("acImportInfo", button(tr("&Import info from another project"), [this] { importInfo(); }, "main/import"));
    setLayout(column({grow(fields), row({m_note, stretch, import, named("acAcceptProperties", m_save)})}));

    QComboBox *subcategory = m_lists["Subcategory"];
    subcategory->setEnabled(false);
    connect(m_lists["Category"], &QComboBox::currentTextChanged, this, [=, this](const QString &name) {
        subcategory->clear();
        subcategory->addItems(m_session.Knowledge.SubCategories(name));
        subcategory->setCurrentIndex(-1);
        subcategory->setEnabled(!name.isEmpty());
    });
}

void TSiteInfoPage::Rebuild(int)
{
    loadGeneralInfo(Data().Settings().Info);
    MarkRequired();
    m_tips->setText(Required().isEmpty()
        ? tr("Automatic submission needs none of this information. It is inserted into the forms of directories that you open on the tab “Manual "
             "submission”.")
        : tr("Owner’s Details are personal webmaster’s or site owner’s information. This information will be automatically inserted into the appropriate "
             "fields in the registration forms of the engines you will submit to (both in Automatic and Manual submission modes). Please note that this "
             "information is required by most of the engines. Fill the fields above carefully as they may affect submission results. \r\nAlso we recommend "
             "that you enter valid information, because sometimes the editorial staff may want to contact you directly to specify some details."));
}

QLineEdit *TSiteInfoPage::edit(const QString &name)
{
    QLineEdit *made = m_edits[name] = new QLineEdit;
    made->setObjectName("ed" + name);
    made->setMaxLength(255);
    made->installEventFilter(this);
    connect(made, &QLineEdit::textChanged, this, [this] { SetDirty(true); });
    return made;
}

QComboBox *TSiteInfoPage::list(const QString &name, const QStringList &items)
{
    QComboBox *made = m_lists[name] = new QComboBox;
    made->setObjectName("ed" + name);
    made->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    made->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    made->addItems(items);
    made->setCurrentIndex(-1);
    made->installEventFilter(this);
    connect(made, &QComboBox::currentIndexChanged, this, [this] { SetDirty(true); });
    return made;
}

void TSiteInfoPage::loadGeneralInfo(const TInfo &info)
{
    for (const auto &[name, edit] : m_edits.asKeyValueRange())
        edit->setText(info[name]);
    for (const auto &[name, list] : m_lists.asKeyValueRange()) {
        if (const QString value = info[name]; !value.isEmpty() && list->findText(value) < 0)
            list->addItem(value); // the knowledge base no longer offers it
        list->setCurrentIndex(list->findText(info[name]));
    }
    if (m_lists["Country"]->currentIndex() < 0)
        m_lists["Country"]->setCurrentText("United States of America");
    SetDirty(false);
}

TInfo TSiteInfoPage::entered() const
{
    TInfo info;
    for (const auto &[name, edit] : m_edits.asKeyValueRange())
        info[name] = edit->text().trimmed();
    for (const auto &[name, list] : m_lists.asKeyValueRange())
        info[name] = list->currentText();
    return info;
}

bool TSiteInfoPage::Save()
{
    if (!IsDirty())
        return true;
    if (!Accepts(ValidateGeneralInfo(entered(), Required())))
        return false;
    Data().WriteSiteSetting([this](TSiteSettings &settings) { settings.Info = entered(); });
    SetDirty(false);
    m_session.Tell(DetailsChanged);
    return true;
}

void TSiteInfoPage::importInfo()
{
    TfrmImportGeneralInfo dialog(Data().Site.Id);
    if (!dialog.exec())
        return;
    const TPageDetails &home = Data().Settings().Home;
    const bool HasGeneralInfo = !std::ranges::all_of(m_edits, &QString::isEmpty, &QLineEdit::text) || home.AutoPopulate
        || !(home.Title + home.Description + home.KeyWords).isEmpty();
    if (HasGeneralInfo && !Confirm(this, tr("The previously entered data will be replaced with the data you've chosen to import from the selected "
                                            "project.\r\nDo you want to proceed?"), true))
        return;
    Data().WriteSiteSetting([&](TSiteSettings &settings) { settings.Info = dialog.Chosen(); });
    loadGeneralInfo(dialog.Chosen());
    m_session.Tell(DetailsChanged);
}

} // namespace

TSetupPage *NewSiteInfoPage(TSession &session)
{
    return new TSiteInfoPage(session);
}

} // namespace Announcer
