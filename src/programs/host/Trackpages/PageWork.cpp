/*
 * Rewrites page files so that they contain the tracking code or no longer do, and keeps the rows
 * of the page list in step. Inserting and repairing share putCode(), which strips the old code,
 * settles the page's id and writes the result; removing strips the code and either marks the page
 * for deletion at the service or gives its id back. Both run inside tryOn(), which turns most
 * failures into the page's status so that the next page can follow. Two free functions work
 * without this class's state: one looks for lost code, the other cleans the whole site.
 */
#include "Trackpages/PageWork.h"
#include "framework/contracts/Session.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include <QDeadlineTimer>
#include <QFileInfo>

namespace Trackpages {

TPageWork::TPageWork(TPageList &pages, TPageIDStorage &ids, const TScripts &scripts, TWorkOptions options)
    : m_site(pages.Site()), m_ids(ids), m_scripts(scripts), m_options(std::move(options))
{
    for (TPage &page : pages.rows) {
        // A replica's -7 counts as 7, so that newId() doesn't hand out an id that still stands in
        // a file.
        m_used += std::abs(page.id);
        // These pointers go into pages.rows, which mustn't be sorted or resized while this object
        // is in use. Names are cut to MaxAlias here and in putCode(), so that long ones still
        // match.
        if (page.file.isEmpty())
            m_missing.insert((page.formerFile.isEmpty() ? page.alias : page.formerFile).left(MaxAlias), &page);
    }
}

bool TPageWork::CanInsert(const TPage &page)
{
    return page.script != NotApplicable && page.script != Inserted && page.script != NoBody && page.script != FramesetInserted;
}

bool TPageWork::CanRemove(const TPage &page)
{
    return page.script != NotApplicable && page.script != NoCode && page.script != NoBody && page.script != FramesetNoCode;
}

// One that was given back may still stand in a copy of its page.
int TPageWork::newId()
{
    // Ids in use are taken from the reserve and passed over. The first time the reserve is empty,
    // more are requested; if it runs empty again within the same call, this throws instead of
    // asking forever.
    for (bool asked = false;;) {
        const auto id = m_ids.Take();
        if (id && !m_used.contains(*id))
            return *id;
        if (!id && std::exchange(asked, true))
            throw Exception(tr("Cannot set PAGE_ID"));
        if (!id)
            m_options.requestIds(15);
    }
}

void TPageWork::write(TPage &page, const QByteArray &old, const QByteArray &bytes, bool backup)
{
    const QString path = m_options.homeFolder + page.file, copy = path + ".bak";
    if (bytes != old) {
        if (backup) {
            platform::writeFile(copy, old);
            QFile::setPermissions(copy, QFile::permissions(path));
        }
        platform::changeFile(path, old, bytes);
        written += page.file;
    }
    // Taken after the change, and also when nothing had to be written: HasLostCode() compares it
    // to tell whether the file has been touched since.
    page.timeStamp = FileTimeStamp(path);
    page.status.clear();
}

void TPageWork::tryOn(TPage &page, const std::function<void()> &step)
{
    try {
        platform::requireAnswer(m_options.homeFolder);
        step();
    } catch (const Abort &) {
        // These two end the whole command, so they are caught ahead of the general handler, which
        // would turn them into a page's status.
        throw;
    } catch (const zqVaxoCtrls::ESessionError &) {
        throw;
    } catch (const Exception &error) {
        page.status = error.text();
    }
}

void TPageWork::putCode(TPage &page)
{
    const QByteArray old = platform::readFile(m_options.homeFolder + page.file), bare = WithoutTrackingCode(old);
    // Judged without the old code, since that decides which template fits.
    const bool frameset = AnalysePage(bare, m_site, m_scripts).state == FramesetNoCode;
    const TTemplate &code = frameset ? m_scripts.frameset : m_scripts.body;
    WithTrackingCode(bare, {}, frameset); // no id is spent on a page that has no place for it

    // A replica's negative id counts as none, so it gets one of its own.
    int id = std::max(page.id, 0);
    TPage *missing = nullptr;
    if (!id && !frameset) {
        // Code that has come since the scan keeps its id: a command that was cut off leaves such pages, not yet uploaded.
        if (const int carried = AnalysePage(old, m_site, m_scripts).pageId; carried && !m_used.contains(carried))
            id = carried, written += page.file;
        else if (TPage *namesake = m_missing.value(page.file.left(MaxAlias)); namesake && m_options.mayReuse(page, namesake->id))
            missing = namesake, id = namesake->id;
        else
            id = newId();
        m_used += id;
    }
    // The file is written before the row changes. If that throws, the page keeps its old state and
    // the missing page its id.
    write(page, old, WithTrackingCode(bare, BuildTrackingCode(code, m_site, id, page.file, m_options.scriptUrl), frameset), m_options.backups);
    if (missing) {
        // The page takes over the missing one's settings along with its id. The emptied row isn't
        // erased here, as that would move the rows that m_missing points to; Tidy() drops it
        // later.
        static_cast<TPageSettings &>(page) = *missing;
        m_missing.take(page.file.left(MaxAlias))->id = 0;
    }
    page.id = id;
    page.script = frameset ? FramesetInserted : Inserted;
    page.codeVersion = code.version;
}

void TPageWork::InsertPageCode(TPage &page)
{
    if (!CanInsert(page))
        return;
    tryOn(page, [&] {
        putCode(page);
        if (page.alias == page.file.left(MaxAlias))
            page.alias.clear();
        // Not reached if putCode() has thrown. A page that was to be deleted becomes an update
        // again.
        if (page.saved != NeverSent)
            page.saved = Changed;
    });
}

void TPageWork::RepairPageCode(TPage &page)
{
    if (page.script == Inserted || page.script == OldFormat || page.script == FramesetInserted)
        tryOn(page, [&] { putCode(page); });
}

void TPageWork::RemovePageCode(TPage &page)
{
    if (!CanRemove(page))
        return;
    tryOn(page, [&] {
        const QByteArray old = platform::readFile(m_options.homeFolder + page.file), bare = WithoutTrackingCode(old);
        write(page, old, bare, false);
        page.script = AnalysePage(bare, m_site, m_scripts).state;
        page.codeVersion = 0;
        // The service has to be told of a page it knows, so the id stays until MarkSent().
        // Otherwise the id returns to the reserve; Release() ignores 0 and a replica's negative
        // id.
        if (page.saved != NeverSent) {
            page.saved = ToDelete;
        } else {
            m_ids.Release(page.id);
            page.ForgetId();
        }
    });
}

bool HasLostCode(const TPageList &pages, const QString &homeFolder, const TScripts &scripts)
{
    if (!scripts.IsWhole() || !platform::responds(homeFolder))
        return false;
    const QDeadlineTimer due(300);
    for (const TPage &page : pages.rows) {
        const QString path = homeFolder + page.file;
        // The time stamp is compared first, so that only files touched since are read. After 300
        // ms the remaining pages are passed over, and false then means that nothing was found in
        // time.
        if (!page.CarriesId() || due.hasExpired() || FileTimeStamp(path) == page.timeStamp)
            continue;
        const TPage now = AnalyseFiles(homeFolder, {path}, pages.Site(), scripts).pages.front();
        if (now.script != NotApplicable && now.id != page.id)
            return true;
    }
    return false;
}

QStringList RemoveAllTrackingCode(const TPageList &pages, const QString &homeFolder)
{
    const TScripts scripts = ReadScripts();
    QStringList failures;
    for (const TPage &page : pages.rows) {
        const QString path = homeFolder + page.file;
        // Where the list tells of this site's code, the file is tried in any case, so that an
        // unreachable one is reported. Other files are checked too, but skipped silently if they
        // can't be read.
        const bool hasOwnCode = TPageWork::CanRemove(page) && page.script != OtherSite && page.script != FramesetOtherSite;
        try {
            if (page.file.isEmpty() || (!hasOwnCode && !(platform::responds(homeFolder) && QFileInfo(path).isReadable())))
                continue;
            platform::requireAnswer(homeFolder);
            const QByteArray old = platform::readFile(path), bare = WithoutOwnTrackingCode(old, pages.Site(), scripts);
            if (bare != old)
                platform::changeFile(path, old, bare);
        } catch (const Exception &error) {
            failures += error.text();
        }
    }
    if (platform::responds(homeFolder))
        QFile::remove(homeFolder + u'/' + ExternalScript);
    return failures;
}

} // namespace Trackpages
