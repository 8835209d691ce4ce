// A query tool's window in a window area of its own, used as a person does.
//
//     tool.click("StartStopTBXButton");
//     tool.waitUntilIdle();
//     EXPECT_EQ(tool.rows(), QStringList({"Alpha", " green tea|3", …}));
#pragma once
#include "Coreforms/Plugformbase.h"
#include "JXSEBaseDlg/BaseDocframe.h"
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSEBaseDlg/ReportManager.h"
#include "jxaddctl/JXHtmlViewUnit.h"
#include "modal.h"
#include "plugin.h"
#include "print.h"
#include <QAbstractButton>
#include <QApplication>
#include <QLineEdit>
#include <QMdiArea>
#include <QMenu>
#include <QTest>
#include <gmock/gmock.h>

// Opens a tool's form in an MDI area, drives it by its named buttons and menus, and reads the
// result back as plain text. The form's work goes on in the event loop, so after a click a test
// waits for calm before it reads rows(), message() or status(); choose() waits by itself. The
// object's end closes the form and waits until it is gone.
class QueryToolWindow
{
public:
    enum Ready { WhenIdle, AtOnce };

    class Site : public Object<core::ISiteGeneric>
    {
    public:
        Site(int id, const QString &url) : m_id(id), m_url(url) {}
        int GetId() const override { return m_id; }
        int GetServerId() const override { return 0; }
        QString GetUrl() const override { return m_url; }
        QString GetDescription() const override { return "Teas <&> more"; }
        QVariant Value(const QString &) const override { return {}; }

    private:
        const int m_id;
        const QString m_url;
    };

    // Settings are kept by project: without an id it is a new one.
    QueryToolWindow(const std::function<JXSEBaseDlg::TBaseForm *(const Ref<IInterface> &site)> &make, const QString &siteUrl, int projectId, Ready ready)
        : project(projectId ? projectId : ++s_projects)
    {
        m_area.resize(1280, 720);
        m_area.show();
        m_area.activateWindow();
        // The area has to be known before the form opens. The callback below sets window, which
        // waitUntilIdle() needs.
        Coreforms::SetWindowArea(&m_area);
        m_form = Coreforms::openPluginForm([&] { return window = make(std::make_shared<Site>(project, siteUrl)); });
        if (ready == WhenIdle)
            waitUntilIdle();
    }
    ~QueryToolWindow()
    {
        if (window)
            window->parentWidget()->close();
        // window becomes null when the form is deleted, which may come only with later events. The
        // area stays set until then.
        EXPECT_TRUE(waitFor([this] { return !window; }));
        Coreforms::SetWindowArea(nullptr);
    }

    static bool waitFor(const std::function<bool()> &condition) { return QTest::qWaitFor(condition, 60'000); }
    void waitUntilIdle() const
    {
        // Three idle looks in a row are needed, and a busy one starts the count again: idle, busy,
        // idle, idle, idle counts 1, 0, 1, 2, 3.
        int calm = 0; // one step posts the next
        EXPECT_TRUE(waitFor([&] { return (calm = window->IsBusy() || page().IsBuilding() ? 0 : calm + 1) > 2; }));
    }

    JXSEBaseDlg::TBaseDocframe &page() const { return *window->ReportManager().CurrentFrame(); }
    // Throws std::bad_cast when the control is of another class. The leading :: is needed because
    // this member hides the global function.
    template<class Control = QWidget>
    Control &control(const char *name) const { return dynamic_cast<Control &>(::control<QObject>(*window, name)); }
    void click(const char *button) const { control<QAbstractButton>(button).click(); }
    static QAction *entry(QMenu *menu, const QString &beginning)
    {
        // A menu that is filled as it opens gets its entries here, before the search.
        Q_EMIT menu->aboutToShow();
        for (QAction *action : menu->actions()) {
            if (action->text().startsWith(beginning))
                return action;
        }
        throw Exception("The menu has no " + beginning);
    }
    // An entry of the menu of profiles or filters; `name` answers its question.
    void choose(const char *button, const QString &beginning, const QString &name = {}) const
    {
        // The answer is prepared before trigger(), because the question comes up while the action
        // runs.
        if (!name.isEmpty()) {
            inDialog({}, [name](QDialog &dialog) {
                dialog.findChild<QLineEdit *>()->setText(name);
                dialog.accept();
            });
        }
        entry(control(button).findChild<QMenu *>(), beginning)->trigger();
        waitUntilIdle();
    }

    // The texts of its cells between bars, a blank before for each level.
    static QStringList rows(zqStSkinTree::TTree &tree, const zqStSkinTree::TNode *parent = nullptr)
    {
        // Goes depth first, each row followed by those below it. The root itself gives no line.
        QStringList lines;
        for (const zqStSkinTree::TNode *row : (parent ? parent : tree.Root())->shown()) {
            QStringList cells;
            for (int column = 0; column < tree.Header().count(); ++column)
                cells += tree.Items().cell(*row, column).text;
            // Empty cells are dropped at the end but not between others, and the first one stays:
            // "tea", "", "3", "" gives "tea||3".
            while (cells.size() > 1 && cells.last().isEmpty())
                cells.removeLast();
            lines << QString(row->level(), u' ') + cells.join(u'|') << rows(tree, row);
        }
        return lines;
    }
    QStringList rows() const { return rows(page().View().Tree()); }
    QString message() const // the page in place of the report
    {
        return page().View().ShowsReport() ? QString() : control<jxaddctl::TJXHTMLViewer>("NoDataHTMLViewer").html();
    }
    QString status() const
    {
        // Takes the last label in each panel, so each must have one. The bar is there even if both
        // texts are empty.
        return control("pnStatus").findChildren<QLabel *>().last()->text() + u'|' + control("pnCompareStatus").findChildren<QLabel *>().last()->text();
    }

    const int project;
    QPointer<JXSEBaseDlg::TBaseForm> window;

private:
    // Shared by all windows of the process: those without an id get 7001, 7002 and so on, and
    // don't find settings that another has saved. A test that wants them back passes the earlier
    // window's project.
    static inline int s_projects = 7000;
    QMdiArea m_area;
    Ref<core::IPluginExtension> m_form;
};
