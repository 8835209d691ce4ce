#include "zqRobots/RobotsDialogs.h"
#include "platform/Files.h"
#include "platform/Text.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"
#include <QFileDialog>

using namespace zqStSkinCtrls;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace zqRobots {

namespace {

class TfrmRobotsImportLog : public zqdlgs::TdlgSimple2
{
public:
    explicit TfrmRobotsImportLog(const QString &log)
        : TdlgSimple2(tr("\"Robots.txt\" import log"), tr("The following erroneous fields were not imported"))
    {
        auto memo = named("memLog", new QPlainTextEdit(log));
        memo->setReadOnly(true);
        memo->setLineWrapMode(QPlainTextEdit::NoWrap);
        auto save = named("btnSave", zqStSkinCtrls::button(tr("Save"), [this, log] {
            const QString file = QFileDialog::getSaveFileName(this, {}, QStringLiteral("Import.log"));
            if (!file.isEmpty())
                platform::writeFile(file, log.toUtf8());
        }));
        save->setAutoDefault(false);
        setContent(column({grow(memo)}), {save});
        button(QDialogButtonBox::Cancel)->setText(tr("Close"));
        resize(560, 400);
    }
};

class TfrmRobotsSelectSpiders : public zqdlgs::TdlgSimple3
{
public:
    TfrmRobotsSelectSpiders(const TRoboDat &data, const QList<int> &selected)
        : TdlgSimple3(tr("Select search engines' spiders"), tr("Set up list of spiders you are going to make rules for"), 2001),
          m_tree(named("SpidersTree", new TTree))
    {
        setWindowTitle(tr("Spider List"));
        m_tree->setColumns({{.caption = tr("Spider"), .width = 180, .stretch = true}, {.caption = tr("User Agent"), .width = 180},
                            {.caption = tr("Country"), .width = 120}, {.caption = tr("Language"), .width = 110}});
        m_tree->setChecks(true);
        m_tree->setIndentation(0);
        for (const Spider &spider : data.Spiders()) {
            if (spider.id > 0)
                m_tree->add({zqStSkinTree::TCell{.text = spider.name, .toolTip = spider.url}, spider.agent, spider.country, spider.language},
                            spider.id)->setCheck(selected.contains(spider.id) ? Qt::Checked : Qt::Unchecked);
        }
        auto checkedOnly = named("cbShowSelectedOnly", new QCheckBox(tr("Show checked only")));
        connect(checkedOnly, &QCheckBox::toggled, this, [this](bool only) {
            if (only)
                m_tree->Items().setFilter([](const TNode &row) { return row.check() == Qt::Checked; });
            else
                m_tree->Items().setFilter({});
        });
        setContent(column({grow(m_tree)}), {checkedOnly});
        button(QDialogButtonBox::Ok)->setEnabled(false);
        connect(m_tree, &TTree::OnNodeCheck, this, [this] { button(QDialogButtonBox::Ok)->setEnabled(true); });
        resize(720, 560);
    }
    QList<int> selected() const
    {
        QList<int> ids;
        for (const TNode *row : m_tree->Root()->children()) {
            if (row->check() == Qt::Checked)
                ids << int(row->data);
        }
        return ids;
    }

private:
    TTree *m_tree;
};

class TAddSitemapLocation : public zqdlgs::TdlgSimple3
{
public:
    explicit TAddSitemapLocation(const SiteParams &params)
        : TdlgSimple3(tr("Add sitemap location to your robots.txt"), {}), include(params.includeSitemaps),
          sitemaps(params.sitemaps.split(u'\n', Qt::SkipEmptyParts))
    {
        setWindowTitle(tr("Add sitemap location"));
        auto box = named("cbIncludeSM", editor(include, tr("Include Sitemap location")));
        auto memo = named("memSM", editor(sitemaps));
        memo->setLineWrapMode(QPlainTextEdit::NoWrap);
        auto explanation = text(tr("Enter your sitemap location in the field below. If your sitemap is split into multiple files, just add a "
                                   "sitemap index file. If you want to add several sitemap files, e.g. each sitemap stands for a different "
                                   "file format, please enter one URL per line:"));
        enables(box, {memo, explanation});
        setContent(column({box, explanation, grow(memo)}, 12));
        const auto changed = [this] { button(QDialogButtonBox::Ok)->setEnabled(true); };
        connect(box, &QCheckBox::toggled, this, changed);
        connect(memo, &QPlainTextEdit::textChanged, this, changed);
        button(QDialogButtonBox::Ok)->setEnabled(false);
        resize(560, 400);
    }

    bool include;
    QStringList sitemaps;
};

} // namespace

void ShowImportLog(const QString &log)
{
    TfrmRobotsImportLog(log).exec();
}

bool SelectSpiders(const TRoboDat &data, QList<int> &selected)
{
    TfrmRobotsSelectSpiders dialog(data, selected);
    if (!dialog.exec())
        return false;
    selected = dialog.selected();
    return true;
}

bool EditSitemaps(SiteParams &params)
{
    TAddSitemapLocation dialog(params);
    if (!dialog.exec())
        return false;
    params.includeSitemaps = dialog.include;
    params.sitemaps = QStringLiteral("") + dialog.sitemaps.join(u'\n');
    return true;
}

} // namespace zqRobots
