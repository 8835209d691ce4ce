#include "Crawldbstore/LinkPacks.h"
#include "platform/objects/Text.h"
#include <QDataStream>

namespace Crawldbstore {

using Crawlstore::TAbstractPageStorage;
using platform::Query;

namespace {

constexpr qsizetype packSize = 500;
constexpr auto format = QDataStream::Qt_6_0;

template<class... Values>
QByteArray packed(const Values &...values)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setVersion(format);
    (stream << ... << values);
    return bytes;
}

template<class... Values>
void unpack(const QByteArray &bytes, Values &...values)
{
    QDataStream stream(bytes);
    stream.setVersion(format);
    if ((stream >> ... >> values).status() != QDataStream::Ok)
        throw Exception(tr("The stored links are damaged."));
}

// The texts of one link, each ended by a byte that UTF-8 doesn't have; a body may hold any, and comes last.
constexpr char textEnd = '\xFF';

void setTexts(TLink &link, QByteArray texts)
{
    for (QString *text : {&link.URL, &link.OrgURL, &link.HtmlAttr, &link.CustomAttr}) {
        const qsizetype end = texts.indexOf(textEnd);
        *text = QString::fromUtf8(texts.left(end));
        texts.remove(0, end + 1);
    }
    link.Body = texts.isEmpty() ? QByteArray() : texts;
}

// A pack's heads are columns of numbers.
struct Columns
{
    QList<int> ids, parents, targets, sources; // source -1: deleted
    QList<quint64> flags;
    QList<QByteArray> sourceNames;
};

} // namespace

QByteArray LinkPacks::textsOfLink(const TLink &link, bool withAddress)
{
    const QString url = withAddress ? link.URL : QString();
    QByteArray texts;
    texts.reserve(url.size() + link.OrgURL.size() + link.HtmlAttr.size() + link.CustomAttr.size() + 4);
    for (const QString *text : {&url, &link.OrgURL, &link.HtmlAttr, &link.CustomAttr})
        texts.append(text->toUtf8()).append(textEnd);
    return withAddress ? texts.append(link.Body) : texts;
}

void LinkPacks::forget()
{
    m_heads = {};
    m_ends = {};
    m_packs.clear();
    m_changedPacks.clear();
    m_full.clear();
    m_newTexts.clear();
}

void LinkPacks::load()
{
    forget();
    for (Query rows(m_transaction, "SELECT FIRSTID, HEADS FROM LINKPACKS WHERE SITE_ID = ? ORDER BY FIRSTID", m_site); rows.next();) {
        Columns c;
        unpack(rows.bytes(1), c.ids, c.parents, c.targets, c.sources, c.flags, c.sourceNames);
        m_packs.push_back({rows.integer(0), int(m_heads.size()), int(c.ids.size())});
        for (qsizetype i = 0; i < c.ids.size(); ++i) {
            addHead({.ID = c.ids[i], .Parent = c.parents.value(i), .Target = c.targets.value(i), .Source = c.sourceNames.value(c.sources.value(i)),
                     .QP = c.flags.value(i)}, c.sources.value(i) < 0);
        }
    }
}

void LinkPacks::clear()
{
    forget();
    m_transaction.execute("DELETE FROM LINKPACKS WHERE SITE_ID = ?", m_site);
}

QByteArray LinkPacks::headsOf(const Pack &pack) const
{
    Columns c;
    for (int place = pack.first; place < pack.first + pack.count; ++place) {
        const Head &head = m_heads[size_t(place)];
        c.ids += head.id;
        c.parents += m_ends.page(TAbstractPageStorage::Parent, place);
        c.targets += m_ends.page(TAbstractPageStorage::Target, place);
        c.sources += head.deleted ? -1 : head.source;
        c.flags += head.flags;
    }
    return packed(c.ids, c.parents, c.targets, c.sources, c.flags, m_sources);
}

QList<QByteArray> LinkPacks::textsOf(const Pack &pack) const
{
    Query row(m_transaction, "SELECT TEXTS FROM LINKPACKS WHERE FIRSTID = ?");
    QList<QByteArray> texts;
    unpack(row.bind(0, pack.number).next() ? row.bytes(0) : QByteArray(), texts);
    texts.resize(pack.count);
    return texts;
}

void LinkPacks::closePack()
{
    if (m_newTexts.isEmpty())
        return;
    const Pack pack{m_newNumber(), closed(), int(m_newTexts.size())};
    m_full.push_back({pack.number, headsOf(pack), std::exchange(m_newTexts, {})});
    m_packs.push_back(pack);
}

std::vector<LinkPacks::Full> LinkPacks::takePacks(bool all)
{
    if (all)
        closePack();
    return std::exchange(m_full, {});
}

void LinkPacks::write(const Full &pack) const
{
    m_transaction.execute("INSERT INTO LINKPACKS (FIRSTID, SITE_ID, HEADS, TEXTS) VALUES (?, ?, ?, ?)",
                          pack.number, m_site, pack.heads, packed(pack.texts));
}

void LinkPacks::writeChanges()
{
    for (const size_t number : m_changedPacks) {
        const Pack &pack = m_packs[number];
        const auto first = m_heads.begin() + pack.first;
        if (std::all_of(first, first + pack.count, [](const Head &head) { return head.deleted; }))
            m_transaction.execute("DELETE FROM LINKPACKS WHERE FIRSTID = ?", pack.number);
        else
            m_transaction.execute("UPDATE LINKPACKS SET HEADS = ? WHERE FIRSTID = ?", headsOf(pack), pack.number);
    }
    m_changedPacks.clear();
}

quint16 LinkPacks::sourceNumber(const QByteArray &source)
{
    if (!m_sources.contains(source))
        m_sources += source;
    return quint16(m_sources.indexOf(source));
}

void LinkPacks::addHead(const TLink &link, bool deleted)
{
    m_heads.push_back({link.ID, sourceNumber(link.Source), deleted, link.QP});
    m_ends.add(link.Parent, link.Target);
}

void LinkPacks::add(const TLink &link, QByteArray texts)
{
    addHead(link, false);
    m_newTexts += std::move(texts);
    if (m_newTexts.size() >= packSize)
        closePack();
}

void LinkPacks::change(const TLink &link)
{
    const int place = find(link.ID);
    if (place < 0)
        return;
    const Pack &pack = m_packs[packOf(place)];
    QList<QByteArray> texts = textsOf(pack);
    texts[place - pack.first] = textsOfLink(link);
    m_transaction.execute("UPDATE LINKPACKS SET TEXTS = ? WHERE FIRSTID = ?", packed(texts), pack.number);
    m_heads[size_t(place)] = {link.ID, sourceNumber(link.Source), false, link.QP};
    m_changedPacks.insert(packOf(place));
}

void LinkPacks::remove(int id)
{
    const int place = find(id);
    if (place < 0)
        return;
    m_heads[size_t(place)].deleted = true;
    if (place < closed())
        m_changedPacks.insert(packOf(place));
}

int LinkPacks::find(int id) const
{
    const auto head = std::ranges::lower_bound(m_heads, id, {}, &Head::id);
    return head != m_heads.end() && head->id == id && !head->deleted ? int(head - m_heads.begin()) : -1;
}

size_t LinkPacks::packOf(int place) const
{
    return size_t(std::ranges::upper_bound(m_packs, place, {}, &Pack::first) - m_packs.begin() - 1);
}

TLink LinkPacks::head(int place) const
{
    const Head &head = m_heads[size_t(place)];
    return {.ID = head.id, .Parent = m_ends.page(TAbstractPageStorage::Parent, place), .Target = m_ends.page(TAbstractPageStorage::Target, place),
            .Source = m_sources[head.source], .QP = head.flags};
}

std::optional<TLink> LinkPacks::link(int id) const
{
    const int place = find(id);
    if (place < 0)
        return {};
    TLink link = head(place);
    if (place >= closed()) {
        setTexts(link, m_newTexts[place - closed()]);
    } else {
        const Pack &pack = m_packs[packOf(place)];
        setTexts(link, textsOf(pack).at(place - pack.first));
    }
    return link;
}

void LinkPacks::forEach(const Visit &visit) const
{
    for (size_t place = 0; place < m_heads.size(); ++place) {
        if (!m_heads[place].deleted)
            visit(head(int(place)));
    }
}

void LinkPacks::forEach(TEnd end, int page, const Visit &visit) const
{
    for (const int place : m_ends.places(end, page)) {
        if (!m_heads[size_t(place)].deleted)
            visit(head(place));
    }
}

} // namespace Crawldbstore
