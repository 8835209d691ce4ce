#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "jxImport/Exchange.h"
#include "framework/contracts/Import.h"
#include "jxFactory/Data.h"
#include "platform/database/Database.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/threads/Sync.h"
#include "plugin.h"
#include "print.h"
#include "zqListMgr/ListMgr.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QApplication>
#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gmock/gmock.h>

using namespace jxImport;
using namespace Qt::StringLiterals;
using testing::ElementsAre;
using zqStSkinTree::TTree;

namespace {

Ref<jxFactory::IjxDataFactory> factory()
{
    return core::manager<jxFactory::IjxDataFactory>(u"jxFactory"_s);
}

Ref<core::InamedValues> bag(const QVariantMap &values)
{
    const auto bag = factory()->NewNamedValues();
    for (auto value = values.begin(); value != values.end(); ++value)
        bag->SetValue(value.key(), value.value());
    return bag;
}

Ref<IjxData> list(const QString &type, const QStringList &values, const QVariantMap &params = {})
{
    const auto data = factory()->NewData();
    data->Params()->CopyFrom(bag(params));
    data->Params()->SetValue(u"data_type"_s, type);
    for (const QString &value : values)
        data->Table(u"data"_s)->AddRow()->SetValue(u"value"_s, value);
    return data;
}

QStringList values(const Ref<IjxData> &data, const QString &table = u"data"_s)
{
    QStringList values;
    const auto rows = data ? data->FindTable(table) : nullptr;
    for (auto row = rows ? rows->FirstRow() : nullptr; row; row = row->NextRow())
        values << row->GetValue(u"value"_s).toString();
    return values;
}

struct Offer
{
    QString name;
    std::function<Ref<IjxData>()> data{}; // none: a group
    QList<Offer> children{};
};

class Exporter : public Object<core::IExporter>
{
public:
    Exporter(const QList<Offer> &offers, int index) : m_offers(offers), m_index(index) {}
    QString GetName() const override { return offer().name; }
    QString GetCaption() const override { return offer().name.toUpper(); }
    int GetImageIndex() const override { return -1; }
    QIcon GetPicture() const override { return {}; }
    bool HasData() override { return bool(offer().data); }
    Ref<IInterface> GetData() override { return offer().data(); }
    void Cancel() override {}
    Ref<core::IExporter> GetFirstChild() override { return first(offer().children); }
    Ref<core::IExporter> GetNext() override { return first(m_offers, m_index + 1); }
    static Ref<core::IExporter> first(const QList<Offer> &offers, int index = 0)
    {
        return index < offers.size() ? std::make_shared<Exporter>(offers, index) : nullptr;
    }

private:
    const Offer &offer() const { return m_offers[m_index]; }
    const QList<Offer> m_offers;
    const int m_index;
};

class Tool : public TestPlugin
{
public:
    Tool(const QString &name, const QString &types, const QList<Offer> &offers) : TestPlugin(name), m_offers(offers)
    {
        m_attributes[u"DataTypes"_s] = types;
        m_attributes[u"SingleExporter"_s] = offers.size() == 1 ? u"True"_s : u"False"_s;
    }
    Ref<core::IPluginExtension> CreateExtension(const Guid &, const Ref<IInterface> &) override
    {
        return std::make_shared<Exports>(*this);
    }
    core::ExtensionAttributes Extension(const Guid &) const override { return core::ExtensionAttributes(&m_attributes); }
    QString asked;

private:
    class Exports : public core::TPluginExtension<core::IExportExtension>
    {
    public:
        explicit Exports(Tool &tool) : TPluginExtension({}), m_tool(tool) {}
        Ref<core::IExporter> CreateExporter(const Ref<core::InamedValues> &request) override
        {
            m_tool.asked = (request->GetValue(u"data_type"_s).toString() + u' ' + request->GetValue(u"rootdir"_s).toString()).trimmed();
            return Exporter::first(m_tool.m_offers);
        }

    private:
        Tool &m_tool;
    };

    const QList<Offer> m_offers;
    QMap<QString, QString> m_attributes;
};

// Stands for all tools that are installed.
class Tools : public Object<core::IPluginManager>
{
public:
    int Count() const override { return int(m_tools.size()); }
    Ref<core::IPluginHelper> ByIndex(int index) const override { return m_tools.value(index); }
    Ref<core::IPluginHelper> ByName(const QString &) const override { return {}; }
    QList<Ref<core::IPluginHelper>> Extensions(const Guid &, const core::PluginOrder &) const override { return m_tools; }
    QList<Ref<core::IPluginHelper>> m_tools;
};

class Imports : public testing::Test
{
protected:
    Imports() { core::Core()->Register(u"plugmgr"_s, tools); }
    ~Imports() override { core::Core()->Register(u"plugmgr"_s, before); }
    Ref<Tool> add(const QString &name, const QString &types, const QList<Offer> &offers)
    {
        const auto tool = std::make_shared<Tool>(name, types, offers);
        tools->m_tools << tool;
        return tool;
    }
    static Ref<IjxData> import(const QString &type, const QVariantMap &params)
    {
        return core::manager<IImportManager>(u"jxImport"_s)->Import(type, bag(params));
    }
    static QString error(const QString &type, const QVariantMap &params)
    {
        try {
            import(type, params);
        } catch (const Exception &error) {
            return error.text();
        }
        return {};
    }

    const Ref<core::IPluginManager> before = core::PluginManager();
    const Ref<Tools> tools = std::make_shared<Tools>();
};

TEST(ImportedData, BecomesTheTypeThatIsWanted)
{
    const auto converter = core::manager<IImportConverterFactory>(u"jxImport"_s)->CreateConverter();
    EXPECT_THAT(converter->GetSources(u"projecturls"_s), ElementsAre(u"urls"_s));
    const auto competitors = list(u"competitors"_s, {u"a.test"_s});
    EXPECT_EQ(ConvertData(competitors, u"urls"_s), competitors);
    EXPECT_FALSE(ConvertData(competitors, u"projecturls"_s));
    EXPECT_THROW(ConvertData(list(u"keywords"_s, {}), u"urls"_s), Exception);

    const auto urls = list(u"urls"_s, {u"http://www.a.test/1"_s, u"http://b.test/"_s, u"https://a.test/2"_s},
                           {{u"projecturl"_s, u"http://a.test"_s}});
    urls->Table(u"more"_s)->AddRow()->SetValue(u"value"_s, u"x"_s);
    const auto converted = ConvertData(urls, u"projecturls"_s);
    EXPECT_THAT(values(converted), ElementsAre(u"http://www.a.test/1"_s, u"https://a.test/2"_s));
    EXPECT_THAT(values(converted, u"more"_s), ElementsAre(u"x"_s));
    EXPECT_EQ(converted->Params()->GetValue(u"data_type"_s), u"projecturls"_s);
    EXPECT_THROW(ConvertData(list(u"urls"_s, {u"http://a.test/"_s}), u"projecturls"_s), Exception);
}

TEST_F(Imports, TakeTheNamedListWithoutAsking)
{
    const auto data = [](const QString &value) { return [value] { return list(u"urls"_s, {value}); }; };
    add(u"Words"_s, u"keywords"_s, {{u"words"_s, data(u"w"_s)}});
    const auto pages = add(u"Pages"_s, u"projecturls,URLS"_s, {
        {u"all"_s, data(u"a"_s)}, {u"more"_s, {}, {{u"inner"_s, data(u"http://a.test/i"_s)}}}});
    const QVariantMap inner{{u"direct_import"_s, true}, {u"from_exporter"_s, u"inner"_s}};
    EXPECT_THAT(values(import(u"urls"_s, inner)), ElementsAre(u"http://a.test/i"_s));
    EXPECT_EQ(pages->asked, u"urls"_s);
    EXPECT_EQ(error(u"urls"_s, {{u"direct_import"_s, true}, {u"from_exporter"_s, u"Inner"_s}}),
              u"Cannot import data:\r\nCannot link to tool\r\nNo matching IExporter found"_s);
    EXPECT_EQ(error(u"urls"_s, {{u"direct_import"_s, true}, {u"exclude_plugin"_s, u"pages"_s}}),
              u"Cannot import data:\r\nCannot find data source tool"_s);
}

TEST_F(Imports, LetTheUserChooseSourceAndRows)
{
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    const int project = core::SiteManager()->Projects().first()->GetId();
    platform::Event begun(platform::Event::Manual), go(platform::Event::Manual);
    add(u"Words"_s, u"keywords"_s, {
        {u"own"_s, [] { return list(u"keywords"_s, {u"own"_s}); }},
        {u"slow"_s, [&] {
            begun.set();
            platform::waitFor(go, {});
            return list(u"keywords"_s, {u"slow"_s});
        }},
        {u"group"_s, {}, {{u"inner"_s, [] {
            const auto data = list(u"keywords"_s, {u"b"_s, u"a10"_s, u"A9"_s});
            for (auto row = data->Table(u"data"_s)->FirstRow(); row; row = row->NextRow()) {
                row->SetValue(u"visits"_s, u"-"_s);
                row->SetValue(u"description"_s, u""_s);
            }
            return data;
        }}, {u"searched"_s, [] {
            const auto data = list(u"keywords"_s, {u"new"_s, u"rare"_s, u"common"_s});
            const auto rare = data->Table(u"data"_s)->FirstRow()->NextRow();
            rare->SetValue(u"keywordcounter"_s, 5);
            rare->NextRow()->SetValue(u"keywordcounter"_s, 1200);
            return data;
        }}}}});
    add(u"Broken"_s, u"keywords"_s, {{u"broken"_s, []() -> Ref<IjxData> { throw Exception(u"no <connection>"_s); }}});
    add(u"Empty"_s, u"keywords"_s, {});

    QTimer::singleShot(0, [&] {
        auto &dialog = *static_cast<QDialog *>(QApplication::activeModalWidget());
        const auto end = qScopeGuard([&] { // also when an expectation failed
            if (dialog.isVisible())
                dialog.reject();
        });
        auto *sources = dialog.findChild<TTree *>(u"treeLocations"_s), *rows = dialog.findChild<TTree *>(u"trView"_s);
        QPushButton *ok = dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok);
        const auto top = sources->Root()->children();
        sources->SetNodeFocused(top[1]);
        const QLabel *message = rows->findChild<QLabel *>();
        EXPECT_TRUE(QTest::qWaitFor([&] { return message->text().contains(u"no &lt;connection&gt;"_s); }));

        top[0]->setOpen(true);
        EXPECT_TRUE(QTest::qWaitFor([&] { return !top[0]->children().empty(); }));
        const auto exporters = top[0]->children();
        ASSERT_EQ(exporters.size(), 2u); // without the caller's own
        sources->SetNodeFocused(exporters[0]);
        EXPECT_TRUE(QTest::qWaitFor([&] { return begun.isSet(); }));
        EXPECT_FALSE(ok->isEnabled());
        sources->SetNodeFocused(exporters[1]->children()[0]);
        EXPECT_TRUE(QTest::qWaitFor([&] { return ok->isEnabled(); }));
        go.set();
        QTest::qWait(50);
        ASSERT_EQ(rows->Root()->children().size(), 3u);
        EXPECT_EQ(rows->model()->columnCount(), 1);
        rows->Sort(0);
        EXPECT_EQ(rows->model()->index(0, 0).data(), u"A9"_s);
        sources->SetNodeFocused(exporters[1]->children()[1]);
        EXPECT_TRUE(QTest::qWaitFor([&] { return ok->isEnabled() && rows->model()->columnCount() == 2; }));
        EXPECT_EQ(rows->model()->index(0, 0).data(), u"common"_s);
        EXPECT_EQ(rows->model()->index(2, 0).data(), u"new"_s) << "its searches aren't known";
        top[2]->setOpen(true);
        EXPECT_TRUE(ok->isEnabled()) << "the chosen source still has its data";
        sources->SetNodeFocused(top[2]);
        EXPECT_TRUE(message->text().contains(u"doesn't contain any data"_s));
        sources->SetNodeFocused(exporters[1]->children()[0]);
        EXPECT_TRUE(QTest::qWaitFor([&] { return ok->isEnabled(); }));

        // The source stays with another project.
        platform::Database projects(core::Storage()->File());
        platform::execute(projects, u"INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION, URL) "
                                    "SELECT 901, MIN(ID_FOLDER), 'Shop', 'shop.test' FROM FOLDERS"_s);
        core::EventManager()->Channel(u"projects::changed"_s)->Post({}, 0);
        auto *search = dialog.findChild<QLineEdit *>(u"edFilter"_s);
        search->setText(u"shop.test"_s);
        Q_EMIT search->returnPressed();
        EXPECT_FALSE(ok->isEnabled());
        EXPECT_EQ(sources->GetNodeFocused()->value(0), u"INNER"_s);
        EXPECT_EQ(sources->Root()->children()[0]->children().size(), 3u);
        EXPECT_TRUE(QTest::qWaitFor([&] { return ok->isEnabled(); }));

        QPushButton *none = dialog.findChild<QPushButton *>(u"btUnckeckAll"_s);
        none->click();
        EXPECT_FALSE(ok->isEnabled());
        rows->Root()->children()[0]->setCheck(Qt::Checked);
        rows->Root()->children()[1]->setCheck(Qt::Checked);
        dialog.findChild<QCheckBox *>(u"cbShowChecked"_s)->click();
        EXPECT_EQ(rows->Root()->shown().size(), 2u);
        ok->click();
    });
    const auto data = import(u"keywords"_s, {{u"current_project"_s, project}, {u"exclude_exporter"_s, u"OWN"_s}});
    EXPECT_EQ(values(data).size(), 2);
}

TEST_F(Imports, FillPageLists)
{
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    const QTemporaryDir site;
    const QString first = site.filePath(u"a.html"_s), second = site.filePath(u"b.html"_s);
    for (const QString &file : {first, second})
        platform::writeFile(file, "x");
    add(u"Pages"_s, u"competitors"_s, {{u"all"_s, [] { return list(u"competitors"_s, {u"http://a.test/"_s}); }}});
    add(u"Moved"_s, u"projecturls"_s, {{u"all"_s, [] { return list(u"projecturls"_s, {u"https://www.a.test/1"_s}); }}});
    const auto files = add(u"Files"_s, u"filenames"_s, {{u"all"_s, [&] { return list(u"filenames"_s, {second}); }}});
    const auto filled = [](const QString &type, const Ref<IjxData> &data) {
        QWidget window;
        const auto pages = core::manager<zqListMgr::IListMgrFactory>(u"zqListMgr"_s)->NewListFrame();
        pages->GetListParams()->SetValue(u"data_type"_s, type);
        pages->GetListParams()->SetValue(u"c_attr_resourceurl"_s, u"http://a.test"_s);
        pages->GetListParams()->SetValue(u"project_id"_s, core::SiteManager()->Projects().first()->GetId());
        pages->SetListData(data);
        pages->CreateListFrame(&window);
        QTimer::singleShot(0, [] {
            auto &dialog = *static_cast<QDialog *>(QApplication::activeModalWidget());
            auto *sources = dialog.findChild<TTree *>(u"treeLocations"_s);
            sources->SetNodeFocused(sources->Root()->children()[0]);
            QPushButton *ok = dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok);
            if (QTest::qWaitFor([&] { return ok->isEnabled(); }))
                ok->click();
            else
                dialog.reject();
        });
        window.findChild<QPushButton *>(u"ImportBtn"_s)->menu()->actions().constLast()->trigger();
        return values(pages->GetListResult());
    };
    EXPECT_THAT(filled(u"urls"_s, nullptr), ElementsAre(u"http://a.test/"_s));
    EXPECT_THAT(filled(u"projecturls"_s, list(u"projecturls"_s, {u"http://a.test/1"_s})), ElementsAre(u"https://www.a.test/1"_s)) << "the same page";
    EXPECT_THAT(filled(u"filenames"_s, list(u"filenames"_s, {first}, {{u"rootdir"_s, site.path()}})), ElementsAre(first, second));
    EXPECT_EQ(files->asked, u"filenames "_s + site.path()) << "as tools keep their folders";
}

} // namespace
