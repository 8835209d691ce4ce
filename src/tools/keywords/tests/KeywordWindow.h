// The keyword tool's window in a window area of its own, used as a person does.
#pragma once
#include "QueryToolWindow.h"
#include "platform/system/Application.h"
#include "zqHtmlPreview/HtmlView.h"
#include <QStackedWidget>
#include <QTabWidget>

// Looks controls up by their object names at each call, so no pointer to one is kept. The calls
// dereference the window and need it open.
class KeywordWindow
{
public:
    using Tree = zqStSkinTree::TTree;

    // The area has to be set before the form is created, because the form is then looked for among
    // the area's children.
    KeywordWindow(int project, const QString &url)
    {
        m_area.resize(1280, 720);
        m_area.show();
        m_area.activateWindow();
        Coreforms::SetWindowArea(&m_area);
        using Create = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
        // The function is found by its name at run time, so Create must be kept in step with the
        // exported function by hand.
        m_form = platform::exported<Create>("Termhunter", "CreatePluginForm")(std::make_shared<TestPlugin>("Keywords"),
                                                                              std::make_shared<QueryToolWindow::Site>(project, url));
        window = m_area.findChild<Coreforms::TPluginForm *>();
    }
    // Closes the surrounding subwindow and waits until the form is really deleted, which may take
    // turns of the event loop. Only then is the area withdrawn; as a member it outlives this body.
    // A form that is already gone is skipped.
    ~KeywordWindow()
    {
        if (window)
            window->parentWidget()->close();
        QueryToolWindow::waitFor([this] { return !window; });
        Coreforms::SetWindowArea(nullptr);
    }

    // A control of another class than asked for throws std::bad_cast, as the cast is to a
    // reference.
    template<class Control = QWidget>
    Control &control(const char *name) const { return dynamic_cast<Control &>(::control<QObject>(*window, name)); }
    // Qt ignores a click on a disabled button, so a caller that depends on the effect has to check
    // for it.
    void click(const char *button) const { control<QAbstractButton>(button).click(); }
    void open(const char *page) const
    {
        // Goes up from the page to the window and turns each tab widget on the way, so a page
        // within nested tabs shows too. A tab page lies in the stack inside its QTabWidget, hence
        // the grandparent.
        for (QWidget *inner = &control(page); inner != window; inner = inner->parentWidget()) {
            if (const auto tabs = qobject_cast<QTabWidget *>(inner->parentWidget()->parentWidget()))
                tabs->setCurrentWidget(inner);
        }
    }
    // An entry of a button's or a list's menu, or of one below it.
    void choose(const char *owner, const QStringList &path) const
    {
        const auto button = qobject_cast<QPushButton *>(&control(owner));
        QMenu *menu = button ? button->menu() : control(owner).parentWidget()->findChild<QMenu *>();
        for (const QString &text : path) {
            QAction *entry = QueryToolWindow::entry(menu, text);
            if (!entry->isEnabled())
                throw Exception(text + " is disabled");
            // An entry with a menu leads one level down; one without is triggered and leaves menu
            // null, so it must be the last of the path.
            if (!(menu = entry->menu()))
                entry->trigger();
        }
    }
    bool waitUntilIdle() const
    {
        // isHidden tells whether the button itself was hidden. isVisible would also be false while
        // its page isn't shown.
        return QueryToolWindow::waitFor([this] { return control("btnStop").isHidden(); });
    }
    bool waitForDays(const QString &text) const
    {
        return QueryToolWindow::waitFor([&] { return control<QLabel>("lbDays").text() == text; });
    }

    QStringList rows(const char *tree) const { return QueryToolWindow::rows(control<Tree>(tree)); }
    QString captions(const char *tree) const
    {
        QStringList texts;
        for (const auto &column : control<Tree>(tree).Items().columns())
            texts += column.caption;
        return texts.join(u'|');
    }
    zqStSkinTree::TCell cell(const char *tree, int row, int column) const
    {
        // Rows count the shown nodes directly below the root, from 0; the row must exist.
        return control<Tree>(tree).Items().cell(*control<Tree>(tree).Root()->shown()[size_t(row)], column);
    }
    void select(const char *tree, int row) const { control<Tree>(tree).SetNodeFocused(control<Tree>(tree).Root()->shown()[size_t(row)]); }
    QString hint(const char *tree) const // the page in its place
    {
        // The tree shares a stacked widget with the page. While anything but an HtmlView is in
        // front, the text is empty.
        const auto page = dynamic_cast<zqHtmlPreview::HtmlView *>(qobject_cast<QStackedWidget *>(control(tree).parentWidget())->currentWidget());
        return page ? page->html() : QString();
    }

    // Becomes null when the form is deleted, which the destructor waits for.
    QPointer<Coreforms::TPluginForm> window;

private:
    QMdiArea m_area;
    Ref<core::IPluginExtension> m_form;
};
