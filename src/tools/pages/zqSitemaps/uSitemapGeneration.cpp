/*
 * Builds XML, text, ROR and HTML sitemaps from a project's pages and writes them to the folder in
 * its settings. GenerateSitemaps passes each page to a builder for each chosen type, and the
 * finished files gather in memory, so that nothing on disc changes until clashes with other files
 * are ruled out. Parts splits XML and text lists that outgrow the limits. The database keeps a
 * copy of each file before compression; comparing it with the disc tells whether a file is still
 * the one written last, and thus whether it may be replaced or removed without asking.
 */
#include "zqSitemaps/uSitemapGeneration.h"
#include "platform/network/Escapes.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqScanUtils/UrlParse.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUtils/CRC32.h"
#include <QDir>
#include <QLocale>
#include <QtEndian>

namespace zqSitemaps {

namespace {

// What search engines take in one file.
constexpr int MostPages = 50000, MostBytes = 10485760;
// Both tables are indexed by a page's frequency, so they must keep the same order and length, and
// the index must lie between 0 and 6.
constexpr const char *Frequencies[] = {"always", "hourly", "daily", "weekly", "monthly", "yearly", "never"};
constexpr const char *RorPeriods[] = {"always", "hour", "day", "week", "month", "year", "never"};

constexpr char XmlHead[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<urlset
      xmlns="http://www.sitemaps.org/schemas/sitemap/0.9"
      xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"
      xsi:schemaLocation="
            http://www.sitemaps.org/schemas/sitemap/0.9
            http://www.sitemaps.org/schemas/sitemap/0.9/sitemap.xsd">
)";
constexpr char IndexHead[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<sitemapindex xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"
         xsi:schemaLocation="http://www.sitemaps.org/schemas/sitemap/0.9
         http://www.sitemaps.org/schemas/sitemap/0.9/siteindex.xsd"
         xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">
)";
constexpr char RorHead[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<rss version="2.0" xmlns:ror="http://rorweb.com/0.1/" >
<channel>
)";

// Expects bare line feeds: a "\r\n" already in the text would become "\r\r\n".
QByteArray crLf(QByteArray lines)
{
    return lines.replace('\n', "\r\n");
}

// Titles hold whatever a page does, also characters that no XML may hold.
QByteArray escaped(QString text)
{
    text.removeIf([](QChar c) { return (c < u' ' && !QStringView(u"\t\n\r").contains(c)) || c >= QChar(0xFFFE); });
    // Apostrophes come after toHtmlEscaped, or the "&" of "&apos;" would itself be escaped.
    return text.toHtmlEscaped().replace(u'\'', QStringLiteral("&apos;")).toUtf8();
}

QByteArray element(const char *indent, const char *name, const QByteArray &content)
{
    return QByteArray(indent) + '<' + name + '>' + content + "</" + name + ">\r\n";
}

// The result depends on the content alone, with no time of writing in it. IsAsGenerated needs
// that, as it compresses the kept copy again and compares the bytes.
QByteArray gzipped(const QByteArray &content)
{
    quint32 sum = ~0u;
    zqUtils::CalcCRC32(content, sum);
    // The gzip format wants the checksum and the uncompressed size at the end, both little-endian
    // on whatever machine this runs.
    const quint32 end[] = {qToLittleEndian(~sum), qToLittleEndian(quint32(content.size()))};
    // The same stream between another head and end: Qt puts the size (4 bytes) and zlib's head (2) before it, a checksum (4) after it.
    return QByteArray("\x1F\x8B\x08\0\0\0\0\0\0\x03", 10) + qCompress(content).sliced(6).chopped(4)
        + QByteArray(reinterpret_cast<const char *>(end), sizeof end);
}

QByteArray fileBytes(const QString &fileName, const QByteArray &content)
{
    return fileName.endsWith(u".gz") ? gzipped(content) : content;
}

struct File
{
    TSitemap sitemap;
    QByteArray content;
};
using Files = std::vector<File>;

// One list of pages in as many files as it needs.
class Parts
{
public:
    Parts(Files &files, TMapType type, const QString &name, const QByteArray &head = {}, const QByteArray &foot = {})
        : m_files(files), m_type(type), m_name(name), m_head(head), m_foot(foot)
    {
    }

    void add(const QByteArray &entry)
    {
        // Sizes are taken before compression and include head and foot. The check for m_pages
        // keeps an entry that is too large by itself from closing an empty part; it gets a file of
        // its own.
        if (m_pages && m_head.size() + m_entries.size() + entry.size() + m_foot.size() > MostBytes)
            close();
        m_entries += entry;
        if (++m_pages == MostPages)
            close();
    }
    QStringList finish() // the names of the parts; none for a single file
    {
        // A list that never reached a limit gets the plain name, "sitemap.xml". Otherwise the rest
        // becomes the last part: 120,000 short entries give sitemap1.xml and sitemap2.xml with
        // 50,000 each and sitemap3.xml with 20,000. A list without pages yields no file.
        if (m_pages && m_names.isEmpty())
            write(m_name.arg(QString()));
        else if (m_pages)
            close();
        return m_names;
    }

private:
    void close()
    {
        m_names += m_name.arg(m_names.size() + 1);
        write(m_names.last());
    }
    void write(const QString &name)
    {
        // The exchanges empty the count and the entries as they are used, which makes the next
        // part start from nothing.
        m_files.push_back({{.type = m_type, .fileName = name, .counter = std::exchange(m_pages, 0)},
                           m_head + std::exchange(m_entries, {}) + m_foot});
    }

    Files &m_files;
    const TMapType m_type;
    const QString m_name;
    const QByteArray m_head, m_foot;
    QByteArray m_entries;
    int m_pages = 0;
    QStringList m_names;
};

// The address must come in escaped already. A mode not above Left leaves its tag out, and so does
// an invalid date.
QByteArray xmlEntry(const TPage &page, const QByteArray &address)
{
    QByteArray entry = "<url>\r\n" + element("  ", "loc", address);
    if (page.modifiedMode > Left && page.modified.isValid())
        entry += element("  ", "lastmod", Time_ISO_8601(page.modified));
    if (page.frequencyMode > Left)
        entry += element("  ", "changefreq", Frequencies[page.frequency]);
    // Priorities are stored as 0 to 9 for 0.1 to 1.0: 4 gives "0.5", and 9 needs its own case
    // because it would give "0.10".
    if (page.priorityMode > Left)
        entry += element("  ", "priority", page.priority == 9 ? QByteArray("1.0") : "0." + QByteArray::number(page.priority + 1));
    return entry + "</url>\r\n";
}

File indexOf(const QString &siteUrl, const QStringList &parts, const QString &suffix)
{
    QByteArray index = crLf(IndexHead);
    // The index needs full addresses, so each part's name is resolved against the site's.
    for (const QString &name : parts)
        index += "   <sitemap>\r\n" + element("      ", "loc", escaped(platform::resolveUrl(siteUrl, name).value_or(siteUrl + name)))
            + element("      ", "lastmod", Time_ISO_8601(QDateTime::currentDateTime())) + "   </sitemap>\r\n";
    return {{.type = mtXML, .fileName = "sitemap_index.xml" + suffix, .counter = int(parts.size())}, index + "</sitemapindex>"};
}

class RorSitemap
{
public:
    explicit RorSitemap(const QString &siteUrl) : m_siteUrl(siteUrl) {}

    void add(const TPage &page, const QByteArray &address)
    {
        const QByteArray description = escaped(page.description);
        // The channel's description is the home page's, which may turn up at any point. Hence the
        // items are collected apart and text() puts the head before them. Without a page of
        // exactly this address it stays empty.
        if (page.url == m_siteUrl)
            m_description = description;
        m_items += "<item>\r\n" + element("  ", "link", address) + element("  ", "title", escaped(page.title))
            + element("  ", "description", description);
        if (page.frequencyMode > Left)
            m_items += element("  ", "ror:updatePeriod", RorPeriods[page.frequency]);
        m_items += element("  ", "ror:sortOrder", "0") + element("  ", "ror:resourceOf", "sitemap") + "</item>\r\n";
    }
    QByteArray text() const
    {
        const QByteArray site = escaped(m_siteUrl);
        return crLf(RorHead) + element("  ", "title", "ROR Sitemap for " + site) + element("  ", "link", site)
            + element("  ", "description", m_description) + m_items + "</channel>\r\n</rss>";
    }

private:
    const QString m_siteUrl;
    QByteArray m_description, m_items;
};

// The page for visitors, by a template with a block for each of its parts.
class HtmlSitemap
{
public:
    // Line ends are first brought to "\n", because crLf would double the "\r" of a template that
    // has "\r\n".
    explicit HtmlSitemap(const QString &siteUrl)
        : m_siteUrl(platform::withPlainEscapes(siteUrl)), m_template(crLf(platform::readFile(platform::programFile("Templates/Sitemaps/sorvane-sitemap.html")).replace("\r\n", "\n")))
    {
        m_text = filled(block("head"), {{"$site_home_page$", escaped(platform::readableUrl(siteUrl))},
                                        {"$Date$", QLocale().toString(QDate::currentDate(), QLocale::ShortFormat).toUtf8()}});
    }

    void add(const TPage &page, const QByteArray &address)
    {
        const QString folder = folderOf(page.url);
        // Only the folder of the page before is compared, so a section lasts as long as
        // neighbouring pages share a folder. A folder that comes up again later, as on another
        // level, gets another section.
        if (folder != m_folder) {
            if (!m_folder.isNull())
                m_text += m_sectionEnd;
            m_text += filled(m_section, {{"$Level$", QByteArray::number(page.level)}, {"$Folder$", escaped(zqUTF::ReadableUrl(folder))}});
            m_folder = folder;
        }
        m_text += filled(m_body, {{"$URL$", address}, {"$Title$", escaped(page.title.isEmpty() ? zqUTF::ReadableUrl(page.url) : page.title)}});
    }
    QByteArray text() const { return m_text + m_sectionEnd + block("foot"); }

private:
    using Values = std::initializer_list<std::pair<QByteArrayView, QByteArray>>;

    QByteArray block(const QByteArray &name) const
    {
        const QByteArray begin = "<html_sitemap_" + name + '>';
        // If either tag is missing, the block is empty and its part of the page is left out.
        const qsizetype from = m_template.indexOf(begin), to = m_template.indexOf("</html_sitemap_" + name + '>', from);
        return from < 0 || to < 0 ? QByteArray() : m_template.sliced(from + begin.size(), to - from - begin.size());
    }
    // Fills it in one go: a title may look like a placeholder.
    static QByteArray filled(const QByteArray &block, Values values)
    {
        QByteArray text;
        qsizetype copied = 0;
        // Search and copying both run over the block, never over the inserted values. In
        // "<a>$URL$</a>" the mark is at 3 and the name has 5 characters, so the search goes on at
        // 8. A "$" that starts no known name stays as text. Case is ignored.
        for (qsizetype mark = block.indexOf('$'); mark >= 0; mark = block.indexOf('$', std::max(mark + 1, copied))) {
            for (const auto &[name, value] : values) {
                if (qstrnicmp(block.constData() + mark, name.data(), size_t(name.size())) != 0)
                    continue;
                text += block.sliced(copied, mark - copied) + value;
                copied = mark + name.size();
            }
        }
        return text + block.sliced(copied);
    }
    QString folderOf(const QString &url) const
    {
        QString folder = platform::withPlainEscapes(url);
        if (folder.startsWith(m_siteUrl))
            folder.remove(0, m_siteUrl.size() - m_siteUrl.endsWith(u'/'));
        return folder.first(folder.lastIndexOf(u'/') + 1);
    }

    const QString m_siteUrl;
    const QByteArray m_template;
    // These read m_template through block(), so they must be declared after it.
    const QByteArray m_section = block("sec_b"), m_sectionEnd = block("sec_e"), m_body = block("body");
    QByteArray m_text;
    QString m_folder;
};

} // namespace

QByteArray Time_ISO_8601(const QDateTime &time)
{
    // QTime only serves to format the offset: 120 minutes are 7200 seconds after midnight, which
    // reads "02:00" and gives "+02:00".
    const int minutes = time.offsetFromUtc() / 60;
    return (time.toString(QStringLiteral("yyyy-MM-ddTHH:mm:ss")) + (minutes > 0 ? u'+' : u'-')
            + QTime(0, 0).addSecs(std::abs(minutes) * 60).toString(QStringLiteral("HH:mm"))).toLatin1();
}

void SaveToFile(const QString &fileName, const QByteArray &content)
{
    platform::writeFile(fileName, fileBytes(fileName, content));
}

bool IsAsGenerated(const TSitemapDat &data, const TSitemap &file, const QString &folder)
{
    QFile there(QDir(folder).filePath(file.fileName));
    // A file that is missing or can't be read counts as not as generated.
    return there.open(QFile::ReadOnly) && there.readAll() == fileBytes(file.fileName, data.Content(file.id));
}

QString HomePageAmong(const std::vector<TPage> &pages, const QString &projectUrl)
{
    QStringList addresses, homes; // a home page that leads on, as to "/nl/", isn't listed: the other pages tell its server
    for (const TPage &page : pages) {
        addresses += page.url;
        homes += page.url.section(u'/', 0, 2) + u'/' + projectUrl.section(u'/', 3);
    }
    // Listed addresses go first, as they are real pages; the composed ones are only tried when
    // those give nothing. If neither helps, the project's address is returned unchanged.
    for (const QStringList &among : {addresses, homes}) {
        if (among.contains(projectUrl))
            return projectUrl;
        if (const QString moved = zqScanUtils::FindMovedPages({projectUrl}, among).value(projectUrl); !moved.isEmpty())
            return moved;
    }
    return projectUrl;
}

QStringList GenerateSitemaps(TSitemapDat &data, int site, const QString &projectUrl, bool replacesOthers)
{
    TSettings settings = data.Settings(site).value_or(TSettings());
    settings.balloonMode = 0; // what an earlier generation had to split
    const auto suffix = [&](TMapType type) { return QString(settings.compresses(type) ? ".gz" : ""); };
    std::vector<TPage> pages = data.Pages(site, settings.inROR || settings.inHTML);
    // Puts the upper levels first and, being stable, keeps the stored order within each level.
    std::ranges::stable_sort(pages, {}, &TPage::level);
    const QString siteUrl = HomePageAmong(pages, projectUrl);

    std::optional<HtmlSitemap> html;
    // Made only on demand, since its constructor reads the template from disc.
    if (settings.inHTML)
        html.emplace(siteUrl);
    RorSitemap ror(siteUrl);
    Files files;
    Parts xml(files, mtXML, "sitemap%1.xml" + suffix(mtXML), crLf(XmlHead), "</urlset>");
    Parts txt(files, mtTXT, "urllist%1.txt" + suffix(mtTXT));
    for (const TPage &page : pages) {
        const QString address = platform::canonicalUrl(page.url);
        const QByteArray escapedAddress = escaped(address);
        if (settings.inXML)
            xml.add(xmlEntry(page, escapedAddress));
        if (settings.inTXT)
            txt.add(address.toUtf8() + "\r\n");
        if (settings.inROR)
            ror.add(page, escapedAddress);
        if (settings.inHTML)
            html->add(page, escapedAddress);
    }

    if (const QStringList parts = xml.finish(); !parts.isEmpty()) {
        // The index has the type mtXML like its parts, so the clean-up below treats them alike.
        files.push_back(indexOf(siteUrl, parts, suffix(mtXML)));
        settings.balloonMode |= mtXML;
    }
    // Exactly 50,000 addresses close one numbered part, which isn't a split yet.
    if (txt.finish().size() > 1)
        settings.balloonMode |= mtTXT;
    if (settings.inROR && !pages.empty())
        files.push_back({{.type = mtROR, .fileName = "ror.xml", .counter = int(pages.size())}, ror.text()});
    if (html && !pages.empty())
        files.push_back({{.type = mtHTML, .fileName = "sitemap.html", .counter = int(pages.size())}, html->text()});

    const QDir folder(settings.folder);
    std::vector<TSitemap> ours = data.Sitemaps(site);
    // Must happen before PutSitemap, as it compares the disc with the copies of the last
    // generation. A file that the user has edited since then drops out and counts as somebody
    // else's.
    std::erase_if(ours, [&](const TSitemap &last) { return !IsAsGenerated(data, last, settings.folder); });
    QStringList others, written;
    for (const File &file : files) {
        written += file.sitemap.fileName;
        if (folder.exists(written.last()) && !std::ranges::count(ours, written.last(), &TSitemap::fileName))
            others += written.last();
    }
    // Nothing has been written up to here, so the caller can ask and call again with
    // replacesOthers. An empty result means that the files are written.
    if (!others.isEmpty() && !replacesOthers)
        return others;

    QDir().mkpath(settings.folder);
    for (const File &file : files) {
        // The file is compressed according to its name, while the database gets the plain content.
        SaveToFile(folder.filePath(file.sitemap.fileName), file.content);
        data.PutSitemap(site, file.sitemap, file.content);
    }
    // Asks for the list again, because it now holds the new files too; what this run didn't write
    // leaves the database.
    for (const TSitemap &last : data.Sitemaps(site)) {
        if (!written.contains(last.fileName))
            data.DeleteSitemap(last.id);
    }
    for (const TSitemap &last : ours) { // its other form, and the parts of a larger one, would be uploaded as well
        // Files go only if their type was written this time and they were unchanged on disc. When
        // a site shrinks to a single sitemap.xml, the former sitemap1.xml, sitemap2.xml and
        // sitemap_index.xml are removed; files of a type no longer chosen stay in the folder.
        const bool isReplaced = std::ranges::any_of(files, [&](const File &file) { return file.sitemap.type == last.type; });
        if (isReplaced && !written.contains(last.fileName))
            QFile::remove(folder.filePath(last.fileName));
    }
    // Without pages the stored settings, with their record of the last split, stay as they were.
    if (!pages.empty())
        data.SaveSettings(site, settings);
    return {};
}

} // namespace zqSitemaps
