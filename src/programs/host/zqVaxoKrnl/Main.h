#pragma once
// The main window. Whatever it can do is a command, a QAction with its designed name:
//
//     HostForm()->AddCommand("acSiteAdd", {.text = tr("New site"), .picture = "main/site-new", .shortcut = QKeySequence("Ctrl+N")},
//                            [](const QString &) { addSite(); });
//
// Menus.cpp says by these names what stands in which menu and bar; what nobody has added is left out there. Links and other
// parts run a command by its name, with a text: RunCommand("acZaraziStart", "7").
#include "core/Coreinst.h"
#include <QGuiApplication>
#include <QMainWindow>
#include <functional>

class QMdiArea;

namespace zqVaxoKrnl {

class TBar;
class TTaskBar;
class TToolWindows;

struct TCommand
{
    QString text{}, hint{};
    QString picture{}; // of the skin: "main/site-new"
    QKeySequence shortcut{};
    std::function<bool()> enabled{}; // asked when a menu opens, another tool comes forward, and by UpdateCommands()
};
using CommandHandler = std::function<void(const QString &parameter)>;

class THostForm : public QMainWindow
{
    Q_OBJECT
public:
    THostForm();
    ~THostForm() override;

    QAction *AddCommand(const QString &name, const TCommand &command, CommandHandler handler);
    QAction *Command(const QString &name) const; // none when nobody has added it
    void RunCommand(const QString &name, const QString &parameter = {}); // unless it is disabled
    void UpdateCommands();

    QMdiArea *WindowArea() const { return m_area; }

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void buildBars();
    void fitBars();

    struct Entry
    {
        std::function<bool()> enabled;
        CommandHandler handler;
    };
    QHash<const QAction *, Entry> m_commands;
    QMdiArea *m_area;
    TTaskBar *m_taskBar;
    TToolWindows *m_tools;
    TBar *m_wizards, *m_help, *m_features;
};

class BusyCursor
{
public:
    BusyCursor() { QGuiApplication::setOverrideCursor(Qt::BusyCursor); }
    ~BusyCursor() { QGuiApplication::restoreOverrideCursor(); }
    BusyCursor(const BusyCursor &) = delete;
    BusyCursor &operator=(const BusyCursor &) = delete;
};

THostForm *HostForm(); // none before it is made and after its end

} // namespace zqVaxoKrnl
