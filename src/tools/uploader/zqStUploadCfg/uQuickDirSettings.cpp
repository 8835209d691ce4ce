/*
 * Registers the remembered folders of both sides and builds the page with a list for each. A list
 * is stored as one string with a folder to a line. The buttons split that string, change the
 * result and hand it to set, which writes it back and shows it again. The list widget is thus a
 * view, and the string is what counts.
 */
#include "zqStUploadCfg/Pages.h"
#include <QListWidget>

using namespace zqStSkinCtrls;

namespace zqStUploadCfg {
namespace {

class TUplQuickDirCfg : public TzqBaseConfig
{
public:
    explicit TUplQuickDirCfg(TMainUploaderCfg &config) : TzqBaseConfig(config, tr("Directory hotlist"), config.LayoutPage.get()), m_values(config.Values)
    {
        config.AddVars("Hist_QuickDirLocal", m_values.Local.QuickDirs);
        config.AddVars("Hist_QuickDirFTP", m_values.Remote.QuickDirs);
        config.AddVars("Hist_QuickDirLimit", m_values.Hist_QuickDirLimit);
        config.AddVars("Hist_NewFolder", m_values.Hist_NewFolder);
    }

    QLayout *CreateFrame() override
    {
        return column({
            grow(named("grpLocalDirs", hotlist(tr("Local directory:"), m_values.Local.QuickDirs))),
            grow(hotlist(tr("FTP directory:"), m_values.Remote.QuickDirs)),
            form({{tr("Maximum number:"), row({editor(m_values.Hist_QuickDirLimit, 1, 50), stretch})}}),
        });
    }

private:
    // The string is captured by reference in the handlers, so it must outlive the widget; both
    // callers pass a member of m_values.
    QWidget *hotlist(const QString &caption, QString &lines) const
    {
        const auto box = new QLineEdit;
        box->setAccessibleName(caption);
        const auto list = new QListWidget;
        list->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
        const auto add = named("btnAddDir", button(tr("Add"))), remove = named("btnDeleteDir", button(tr("Delete"))), clear = button(tr("Clear"));
        const auto folders = [&lines] { return lines.split(u'\n', Qt::SkipEmptyParts); };
        // Works on its own copy, which it sorts so that the index of the chosen folder fits the
        // rows shown. A folder that isn't found selects the first row.
        const auto show = [=](QStringList all, const QString &chosen) {
            all.sort();
            list->clear();
            list->addItems(all);
            list->setCurrentRow(qMax(0, int(all.indexOf(chosen))));
            // Delete reads the current item without a test, so it must be disabled while the list
            // is empty.
            remove->setEnabled(!all.isEmpty());
            clear->setEnabled(!all.isEmpty());
        };
        const auto set = [=, &lines](const QStringList &all, const QString &chosen = {}) {
            lines = all.join(u'\n');
            show(all, chosen);
        };
        QObject::connect(add, &QPushButton::clicked, [=, this] {
            const QString folder = box->text().trimmed();
            QStringList all = folders();
            // Nothing is stored for an empty or known folder; a known one is selected in the list.
            if (folder.isEmpty() || all.contains(folder))
                return show(all, folder);
            // The limit is read at the click, so a change on this page counts at once. It stops
            // adding but doesn't shorten a list that is already longer.
            if (all.size() >= m_values.Hist_QuickDirLimit)
                return tellWrong(box, tr("The list is full. Delete a folder, or raise the maximum number."));
            all += folder;
            // show sorts just its copy, so this is what puts the stored string in order.
            all.sort();
            set(all, folder);
        });
        QObject::connect(box, &QLineEdit::returnPressed, add, &QPushButton::click); // before it presses the dialog's OK
        QObject::connect(remove, &QPushButton::clicked, [=] {
            // Read before set rebuilds the list and selects row 0. With row 2 of three deleted,
            // min(2, 1) selects row 1; with none left the row is -1.
            const int row = list->currentRow();
            QStringList all = folders();
            all.removeAll(list->currentItem()->text());
            set(all);
            list->setCurrentRow(qMin(row, list->count() - 1)); // a further Delete must not meet the list's first
        });
        QObject::connect(clear, &QPushButton::clicked, [=] { set({}); });
        QObject::connect(list, &QListWidget::itemDoubleClicked, [box](const QListWidgetItem *item) { box->setText(item->text()); });
        show(folders(), {});
        return group(caption, {row({grow(box), add, remove, clear}), grow(list)});
    }

    TUploaderSettings &m_values;
};

} // namespace

TPage QuickDirSettingsPage(TMainUploaderCfg &config)
{
    return std::make_unique<TUplQuickDirCfg>(config);
}

} // namespace zqStUploadCfg
