/*
 * Builds and runs three modal dialogs: one shows what an import rejected, one lets the user tick
 * spiders, one edits the sitemap lines. The two editing dialogs fill themselves from a SiteParams
 * and keep the user's changes to themselves; the functions at the end write them back after exec()
 * returns. These functions change the caller's SiteParams in memory only, so storing it is left to
 * the caller.
 */
#include "zqRobots/RobotsDialogs.h"
#include "Pickframe/Pickframe.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqdlgs/Dialogs.h"
#include <QFileDialog>

using namespace zqStSkinCtrls;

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
        // Saves the log it was given instead of the memo's text, since QPlainTextEdit hands its
        // lines back with a bare "\n" and the log's own "\r\n" would be lost. An empty file name
        // means that the file dialog was cancelled.
        auto save = named("btnSave", zqStSkinCtrls::button(tr("Save"), [this, log] {
            const QString file = QFileDialog::getSaveFileName(this, {}, QDir(platform::dialogStart()).filePath(QStringLiteral("Import.log")));
            if (!file.isEmpty())
                platform::writeFile(file, log.toUtf8());
        }));
        // Push buttons in a QDialog are auto-default, so without this Enter could open the file
        // dialog.
        save->setAutoDefault(false);
        setContent(column({grow(memo)}), {save});
        button(QDialogButtonBox::Cancel)->setText(tr("Close"));
        resize(560, 400);
    }
};

// Lines "name=1,5,12"; an older form has them all in one line.
QStringList favorites(const QString &stored)
{
    const QStringList lines = stored.split(u'\n', Qt::SkipEmptyParts);
    for (const QString &line : lines) {
        // The count of "=" tells the older form from a group that is itself named "Favorites".
        // "Favorites=Mine=1,5;Other=12" has three and yields "Mine=1,5" and "Other=12";
        // "Favorites=1,5" has one and stays an ordinary line.
        if (line.startsWith("Favorites=") && line.count(u'=') > 1)
            return line.section(u'=', 1).split(u';', Qt::SkipEmptyParts);
    }
    return lines;
}

// Wraps a pick frame whose items carry the spider ids as strings. The constructor passes options,
// items and favourites before Initialize() and the ticks after it; keep to that order when adding
// more.
class TfrmRobotsSelectSpiders : public zqdlgs::TdlgSimple3
{
public:
    TfrmRobotsSelectSpiders(const TRoboDat &data, const SiteParams &params)
        : TdlgSimple3(tr("Select search engines' spiders"), tr("Set up list of spiders you are going to make rules for"), 2001),
          m_frame(core::manager<Pickframe::IPickframeFactory>("Pickframe")->CreateFrame()),
          m_checkedOnly(named("cbShowSelectedOnly", new QCheckBox(tr("Show checked only"))))
    {
        setWindowTitle(tr("Spider List"));
        // The names, the widths and the columnN_data values set in addSpiders() describe the same
        // four columns, so a new column has to be added in all three places.
        const std::pair<const char *, QVariant> options[] = {
            {"show.favorites", true}, {"init.sort", 2}, {"column.names", "Spider,\"User Agent\",Country,Language"},
            {"columns.width", "180,170,110,100"}, {"favorite.columns", "Country,Language"},
            {"favorite.Country", "International,USA,Germany"}, {"favorite.Language", "English,German"},
            {"fav.other_name.Country", tr("Other countries")}, {"fav.other_name.Language", tr("Other languages")},
        };
        for (const auto &[name, value] : options)
            m_frame->SetValue(QString("option://") + name, value);
        addSpiders(data);
        m_frame->SetFavorites(favorites(params.selParam));
        m_frame->Initialize();
        QStringList ids;
        for (const int id : params.selected)
            ids << QString::number(id);
        m_frame->SetChecked(ids);

        connect(m_checkedOnly, &QCheckBox::toggled, this, [this](bool only) { m_frame->SetShowOnlyChecked(only); });
        setContent(column({grow(m_frame)}), {m_checkedOnly});
        // OK stays disabled until the frame reports a change. The handler is installed after
        // SetChecked() so that the initial ticks don't count as one.
        button(QDialogButtonBox::Ok)->setEnabled(false);
        m_frame->SetMethod("events://onchange", [this] {
            button(QDialogButtonBox::Ok)->setEnabled(true);
            m_checkedOnly->setEnabled(m_frame->GetValue("property://checked.count").toInt());
            // The frame can leave its "checked only" view by itself, so the box follows it. This
            // doesn't loop with the toggled connection above, because setChecked() emits toggled
            // only when the state really changes.
            m_checkedOnly->setChecked(m_frame->GetShowOnlyChecked());
        });
        resize(860, 560);
    }
    QList<int> selected() const
    {
        QList<int> ids;
        for (const QString &id : m_frame->GetChecked())
            ids << id.toInt();
        return ids;
    }
    // Writes one group per line, so favourites read in the older form are stored in the newer one.
    QString selParam() const { return m_frame->GetFavorites().join(u'\n'); }

private:
    void addSpiders(const TRoboDat &data)
    {
        QList<QIcon> icons;
        for (const Spider &spider : data.Spiders()) {
            // Ids below 1 can't be ticked here. Importer::addAgent() keeps them out of
            // params.selected too, so both ways of selecting agree.
            if (spider.id < 1)
                continue;
            Pickframe::IFrameItem *const item = m_frame->NewItem();
            item->Id = QString::number(spider.id);
            item->Caption = spider.name;
            item->Values = {{"hint", spider.url}, {"column1_data", spider.agent}, {"column2_data", spider.country},
                            {"column3_data", spider.language}};
            // Missing or unreadable image data leaves the item without an "image" value. The index
            // counts loaded icons, not spiders: if the first spider has none and the second has
            // one, the second gets "0".
            if (QPixmap icon; icon.loadFromData(spider.icon)) {
                item->Values["image"] = QString::number(icons.size());
                icons << icon;
            }
        }
        m_frame->SetValue("option://imagelist", QVariant::fromValue(icons));
    }

    Pickframe::IPickframe *m_frame;
    QCheckBox *m_checkedOnly;
};

// The editors are given the members include and sitemaps, and EditSitemaps() reads the result from
// these, not from the widgets. They must therefore be initialised before the constructor's body
// creates the editors.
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
        // Ties the memo and its explanation to the check box, as the addresses matter only while
        // sitemaps are included.
        enables(box, {memo, explanation});
        setContent(column({box, explanation, grow(memo)}, 12));
        const auto changed = [this] { button(QDialogButtonBox::Ok)->setEnabled(true); };
        connect(box, &QCheckBox::toggled, this, changed);
        connect(memo, &QPlainTextEdit::textChanged, this, changed);
        // Any edit enables OK for good; typing something and deleting it again doesn't disable it.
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

bool SelectSpiders(const TRoboDat &data, SiteParams &params)
{
    TfrmRobotsSelectSpiders dialog(data, params);
    const bool accepted = dialog.exec();
    // Taken before the result is looked at, so a caller that stores params only when this returns
    // true would lose changed favourites.
    params.selParam = dialog.selParam();
    if (accepted)
        params.selected = dialog.selected();
    return accepted;
}

bool EditSitemaps(SiteParams &params)
{
    // The dialog works on copies, so returning early on cancel leaves params as it was.
    TAddSitemapLocation dialog(params);
    if (!dialog.exec())
        return false;
    params.includeSitemaps = dialog.include;
    params.sitemaps = QStringLiteral("") + dialog.sitemaps.join(u'\n');
    return true;
}

} // namespace zqRobots
