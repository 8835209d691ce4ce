/*
 * Gives history dialogs a common cycle of filling, sorting and showing a table. A derived class
 * supplies fill() and may replace sort(); its controls connect to reload(), which calls both. The
 * first filling waits for Run(), because the pure virtual fill() can't be reached from this
 * class's constructor.
 */
#pragma once
// A history dialog whose tree table is made anew whenever one of its controls changes.
#include "JXSEBaseDlg/HistoryBaseForm.h"
#include "JXSEBaseDlg/Tables.h"
#include "zqStSkinCtrls/Layouts.h"

namespace JXSEBaseDlg {

class TTableHistory : public THistoryBaseForm
{
public:
    void Run();

protected:
    TTableHistory(JXSEIntf::IJXSEReportDataAction &window, const THistorySetup &setup, const QString &layoutKey);

    struct TFilled
    {
        QString status;
        TChangeSummary summary{};
        QString description{};
    };
    // Gets a new, empty table each time. An Exception thrown here is caught by reload(), which
    // empties the tree and shows the error.
    virtual TFilled fill(zqTreeTable::ITreeTable &table) = 0;
    virtual void sort(zqTreeTable::ITreeTable &table) const { table.SortSaved(); }
    void reload();

    // The entries have an Id, which is the box's data.
    template<class Entry, class Caption>
    QComboBox *chooser(const char *name, QList<Entry> entries, Caption caption, int chosen)
    {
        std::ranges::sort(entries, [&](const Entry &a, const Entry &b) { return zqTreeTable::CompareText(std::invoke(caption, a), std::invoke(caption, b)) < 0; });
        const auto box = zqStSkinCtrls::named(name, new THintComboBox);
        for (const Entry &entry : std::as_const(entries))
            box->addItem(std::invoke(caption, entry), entry.Id);
        // findData() gives -1 for an Id that is gone, which becomes 0: the first entry in sorted
        // order is chosen then.
        box->setCurrentIndex(std::max(0, box->findData(chosen)));
        // Connected only after the choice is set, so that building the box doesn't start a reload
        // before the dialog is ready.
        connect(box, &QComboBox::currentIndexChanged, this, &TTableHistory::reload);
        return box;
    }
    static QLabel *captionOf(QWidget *control, const QString &text);

    bool stored(const QString &name) const;
    void store(const QVariantMap &values); // and reloads

    static void addDay(zqTreeTable::ITreeTable &table, QDate day);
    static TFilled historyFor(const QString &url, const TChangeSummary &summary, bool changesOnly = false);

private:
    const QString m_layout, m_settings;
    // Null until the first reload, then holds the table that the tree is bound to.
    Ref<zqTreeTable::ITreeTable> m_table;
};

} // namespace JXSEBaseDlg
