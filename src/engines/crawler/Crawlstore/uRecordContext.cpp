/*
 * Makes the properties of pages and links readable and writable by name. PageFields and LinkFields
 * tie names to getters, setters and columns; propertyOf and setProperty look names up there and
 * treat the flags in QP apart. For reading, the methods of TAbstractLink fetch a fresh copy of the
 * record; for writing, they hand the store a callback that changes it. An unknown name throws, but
 * only if there is a record to apply it to.
 */
#include "Crawlstore/uRecordContext.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QStringBuilder>

namespace Crawlstore {

using namespace Crawlcommon;

namespace {

// Declared but not defined: it serves only inside decltype, to get a member's type from a pointer
// to it.
template<class Class, class Value>
Value valueOf(Value Class::*);

template<auto Member>
using MemberType = decltype(valueOf(Member));

// Member is a template argument, so the lambdas capture nothing and can become the plain function
// pointers that TField holds. Setting an empty variant gives the type's default, such as 0 for a
// number.
template<class Record, auto Member>
constexpr TField<Record> field(const char *name, int length = 0)
{
    using Value = MemberType<Member>;
    return {name,
            [](const Record &record) {
                // A null date or byte array goes out as an empty variant; other types go out as
                // they are, so the number 0 stays 0.
                if constexpr (std::is_same_v<Value, QDateTime> || std::is_same_v<Value, QByteArray>)
                    return (record.*Member).isNull() ? QVariant() : QVariant(record.*Member);
                else
                    return QVariant::fromValue(record.*Member);
            },
            [](Record &record, const QVariant &value) { record.*Member = value.value<Value>(); }, length};
}

QVariant orNull(QStringView text)
{
    return text.isEmpty() ? QVariant() : QVariant(text.toString());
}

// Empty both for an address that cannot be split and for a part that is missing. orNull copies the
// text, as the part is only a view.
template<QStringView platform::UrlParts::*Part>
QVariant urlPart(const TPage &page)
{
    const auto parts = platform::splitUrl(page.URL);
    return parts ? orNull((*parts).*Part) : QVariant();
}

// The case rule is fixed by the template argument, so both digests can be had whichever rule the
// store follows at the moment.
template<Qt::CaseSensitivity Case>
QVariant digest(const TPage &page)
{
    return platform::md5Text(KeyText(page.URL, page.Body, Case));
}

// The lists are static, so the pointer stays valid; it is null if no name fits.
template<class Record>
const TField<Record> *findField(const std::vector<TField<Record>> &fields, const QString &name)
{
    for (const auto &one : fields) {
        if (name.compare(QLatin1String(one.name), Qt::CaseInsensitive) == 0)
            return &one;
    }
    return nullptr;
}

const std::vector<TField<TPage>> &fieldsOf(const TPage &)
{
    return PageFields();
}
const std::vector<TField<TLink>> &fieldsOf(const TLink &)
{
    return LinkFields();
}

bool isFlag(const QString &name)
{
    return name.startsWith(u"pp_qp_", Qt::CaseInsensitive);
}

// Being noreturn, it lets propertyOf end with this call instead of a return.
[[noreturn]] void throwNoField(const QString &name)
{
    throw Exception(tr("Field \"%1\" is not found. The database version does not match the program version. Try to restore your data files "
                       "from backup.").arg(name));
}

template<class Record>
QVariant propertyOf(const Record &record, const QString &name)
{
    // A flag that is not set reads as an empty variant, not as 0; setProperty clears a flag by the
    // same empty variant.
    if (isFlag(name))
        return record.QP & qpshl(ppqpToN(name)) ? QVariant(1) : QVariant();
    // The list has this member as MEMBERID. ID is a second name for reading only; setProperty does
    // not know it.
    if (name.compare(u"ID", Qt::CaseInsensitive) == 0)
        return record.ID;
    if (const auto *field = findField(fieldsOf(record), name))
        return field->get(record);
    // These two are taken out of the Meta text and have no entry in the list, so they cannot be
    // set by name.
    if constexpr (std::is_same_v<Record, TPage>) {
        if (name.compare(u"Description", Qt::CaseInsensitive) == 0 || name.compare(u"Keywords", Qt::CaseInsensitive) == 0)
            return CommaTextValue(record.Meta, name);
    }
    throwNoField(name);
}

template<class Record>
void setProperty(Record &record, const QString &name, const QVariant &value)
{
    if (isFlag(name)) {
        const quint64 mask = qpshl(ppqpToN(name));
        // Only null clears the flag: QVariant(0) and QVariant(false) set it.
        record.QP = value.isNull() ? record.QP & ~mask : record.QP | mask;
        return;
    }
    const auto *field = findField(fieldsOf(record), name);
    // A property that follows from others has no setter and is refused like an unknown one.
    if (!field || !field->set)
        throwNoField(name);
    field->set(record, value);
}

} // namespace

// Built at the first call and constant from then on. The entries without a setter are worked out
// from the address, the digests also from the body; of these only the two digests and PNSCHEME are
// marked as stored.
const std::vector<TField<TPage>> &PageFields()
{
    using platform::UrlParts;
    static const std::vector<TField<TPage>> fields{
        field<TPage, &TPage::ID>("MEMBERID"),
        {"HASHEURL_CS", digest<Qt::CaseSensitive>, nullptr, 0, true},
        {"HASHEURL_CI", digest<Qt::CaseInsensitive>, nullptr, 0, true},
        field<TPage, &TPage::URL>("URL"),
        field<TPage, &TPage::Body>("BODY"),
        field<TPage, &TPage::CheckState>("CHECKSTATE"),
        field<TPage, &TPage::RespCode>("RESPCODE"),
        field<TPage, &TPage::Title>("TITLE"),
        field<TPage, &TPage::SizeS>("SIZES", 12),
        field<TPage, &TPage::SizeN>("SIZEN"),
        {"SCHEME", [](const TPage &page) { return QVariant(GetScheme(page.URL)); }},
        field<TPage, &TPage::Deep>("DEEP"),
        field<TPage, &TPage::ContentTypeS>("CONTENTTYPES", 255),
        field<TPage, &TPage::ContMimeType>("CONTMIMETYPE"),
        field<TPage, &TPage::ContSubType>("CONTSUBTYPE"),
        field<TPage, &TPage::CondPhrase>("CONDPHRASE", 1024),
        field<TPage, &TPage::LastModified>("LASTMODIFIED"),
        field<TPage, &TPage::ETag>("ETAG", 1024),
        field<TPage, &TPage::ModDate>("MODDATE"),
        field<TPage, &TPage::Expires>("EXPIRES"),
        field<TPage, &TPage::Meta>("META"),
        field<TPage, &TPage::Anchors>("ANCHORS"),
        field<TPage, &TPage::WaitedAnchors>("WAITEDANCHORS"),
        {"PSCHEME", urlPart<&UrlParts::scheme>},
        {"PNSCHEME", [](const TPage &page) { return QVariant(GetScheme(page.URL)); }, nullptr, 0, true},
        {"PHOST", urlPart<&UrlParts::host>},
        {"PPORT", [](const TPage &page) { return QVariant(platform::splitUrl(page.URL).value_or(UrlParts()).port); }},
        {"PUSER", urlPart<&UrlParts::user>},
        {"PPWD", urlPart<&UrlParts::password>},
        {"PPATH", urlPart<&UrlParts::path>},
        {"PEXTRA", urlPart<&UrlParts::extra>},
        {"PFULLPATH", [](const TPage &page) {
             const auto parts = platform::splitUrl(page.URL);
             return parts ? orNull(QString(parts->path % parts->extra)) : QVariant();
         }},
        field<TPage, &TPage::DownLoadSize>("DOWNLOADSIZE"),
        field<TPage, &TPage::CodePage>("CODEPAGE"),
        field<TPage, &TPage::CustomAttr>("CUSTOMATTR"),
        field<TPage, &TPage::ErrorSource>("ERRORSOURCE"),
        field<TPage, &TPage::QP>("QP"),
    };
    return fields;
}

// Each entry is a plain member with a setter, so all of them can be set by name and count as
// stored.
const std::vector<TField<TLink>> &LinkFields()
{
    static const std::vector<TField<TLink>> fields{
        field<TLink, &TLink::ID>("MEMBERID"),
        field<TLink, &TLink::URL>("URL"),
        field<TLink, &TLink::Body>("BODY"),
        field<TLink, &TLink::OrgURL>("ORGURL"),
        field<TLink, &TLink::Source>("SOURCE", 30),
        field<TLink, &TLink::CustomAttr>("CUSTOMATTR"),
        field<TLink, &TLink::HtmlAttr>("HTMLATTR"),
        field<TLink, &TLink::Parent>("PARENT"),
        field<TLink, &TLink::Target>("TARGET"),
        field<TLink, &TLink::QP>("QP"),
    };
    return fields;
}

// The result is a copy, so it can be read without the lock; for an unknown page it is empty. The
// branch for the other record type is dropped at compile time, as its result would not fit.
template<class Record, class... Interfaces>
std::optional<Record> TAbstractLink<Record, Interfaces...>::record() const
{
    if constexpr (std::is_same_v<Record, TPage>)
        return m_store->Page(m_id);
    else
        return m_store->Link(m_id);
}

// For a page the callback runs under the store's lock; if the id is unknown it does not run, and
// the result is false.
template<class Record, class... Interfaces>
bool TAbstractLink<Record, Interfaces...>::change(const std::function<void(Record &)> &change)
{
    if constexpr (std::is_same_v<Record, TPage>)
        return m_store->ChangePage(m_id, change);
    else
        return m_store->ChangeLink(m_id, change);
}

template<class Record, class... Interfaces>
QVariant TAbstractLink<Record, Interfaces...>::GetProp(const QString &name) const
{
    return GetMultiProps({name}).value(0);
}

template<class Record, class... Interfaces>
void TAbstractLink<Record, Interfaces...>::SetProp(const QString &name, const QVariant &value)
{
    SetMultiProps({name}, {value});
}

// All values come from one copy, so they belong together even while other threads write. Without a
// record there is one empty value for each name, and the names are not checked.
template<class Record, class... Interfaces>
QVariantList TAbstractLink<Record, Interfaces...>::GetMultiProps(const QStringList &names) const
{
    const auto found = record();
    QVariantList values;
    for (const QString &name : names)
        values += found ? propertyOf(*found, name) : QVariant();
    return values;
}

// The names are set in their order within one change. A missing value counts as empty: TITLE and
// SIZEN with the single value "A" give the title "A" and the size 0. If a page's CONTENTTYPES
// changes to text/css, ChangePage afterwards sets CONTMIMETYPE to 1 and CONTSUBTYPE to 5, whatever
// the same call gave for them.
template<class Record, class... Interfaces>
void TAbstractLink<Record, Interfaces...>::SetMultiProps(const QStringList &names, const QVariantList &values)
{
    change([&](Record &record) {
        for (qsizetype i = 0; i < names.size(); ++i)
            setProperty(record, names[i], values.value(i));
    });
}

template<class Record, class... Interfaces>
QStringList TAbstractLink<Record, Interfaces...>::GetCustomAttr() const
{
    const auto found = record();
    return found ? SplitCommaText(found->CustomAttr) : QStringList();
}

// Replaces the whole list; nothing of the old one is kept.
template<class Record, class... Interfaces>
void TAbstractLink<Record, Interfaces...>::SetCustomAttr(const QStringList &lines)
{
    change([&](Record &record) { record.CustomAttr = CommaText(lines); });
}

// Pages below the crawl's start are shown by their path alone.
template<class Record, class... Interfaces>
QString TAbstractLink<Record, Interfaces...>::URLPresentation(bool fullUrl) const
{
    const auto found = record();
    const QString url = found ? found->URL : QString();
    const auto scanner = GetScanner();
    // The short form needs the option to be on; with it off the whole address is returned, as it
    // is without a scanner.
    if (fullUrl || !scanner || !scanner->GetOptions()->GetValue(QStringLiteral("Show Full Path")).toBool())
        return url;
    const auto parts = platform::splitUrl(url);
    const TScheme scheme = GetScheme(url);
    const QString start = scanner->GetSitePath();
    // Other schemes, other hosts and paths outside the start stay whole. The host is compared
    // without regard to case, the path with it.
    if (!parts || (scheme != scHttp && scheme != scHttps) || parts->host.compare(scanner->GetSiteHost(), Qt::CaseInsensitive) != 0
        || !parts->path.startsWith(start))
        return url;
    const QString path = parts->path % parts->extra;
    // The last character of the start is kept, so that the slash remains: with the start /docs/ of
    // 6 characters, /docs/a.html is cut at 5 and gives /a.html. For an empty start the max turns
    // -1 into 0.
    return path.isEmpty() ? QStringLiteral("/") : path.sliced(std::max<qsizetype>(0, start.size() - 1));
}

// The methods are defined in this source file, so they must be instantiated here for the types
// that others use; a further record type needs its own line.
template class TAbstractLink<TLink, ILinkContext>;
template class TAbstractLink<TPage, IRecordContext, ILinkContext>;

void TRecordContext::AddWaitedAnchor(int page)
{
    change([&](TPage &record) {
        const QString id = QString::number(page);
        // The commas around both texts make whole numbers match: 1 is not found in ",12,". Test
        // and addition run in one change, so no other thread can add the same number in between.
        if (!QString(u',' % record.WaitedAnchors % u',').contains(QString(u',' % id % u',')))
            AddToCommaText(record.WaitedAnchors, id);
    });
}

// DeleteLinks expects its caller to hold the lock.
void TRecordContext::DeleteChildLinks()
{
    const auto lock = m_store->Lock();
    m_store->DeleteLinks(m_id);
}

// This page is the target of the links asked for, so the pages at their other ends are its
// parents. Each is given once, however many links it has.
QList<int> TRecordContext::GetParentPageIDs() const
{
    const auto lock = m_store->Lock();
    return m_store->LinkedPages(TAbstractPageStorage::Target, m_id);
}

QList<int> TRecordContext::GetChildPageIDs() const
{
    const auto lock = m_store->Lock();
    return m_store->LinkedPages(TAbstractPageStorage::Parent, m_id);
}

// Gives an ID for each link, so two links to the same page count twice here but once in
// GetChildPageIDs.
QList<int> TRecordContext::GetOutLinkIDs() const
{
    const auto lock = m_store->Lock();
    return m_store->LinkIDs(TAbstractPageStorage::Parent, m_id);
}

QList<int> TRecordContext::GetInLinkIDs() const
{
    const auto lock = m_store->Lock();
    return m_store->LinkIDs(TAbstractPageStorage::Target, m_id);
}

// DownloadSize needs the lock; `change` takes it a second time, which the recursive mutex allows.
// If the page is gone the callback does not run, and the result is 0.
qint64 TRecordContext::RecountDownloadSize()
{
    const auto lock = m_store->Lock();
    qint64 size = 0;
    change([&](TPage &page) { page.DownLoadSize = size = m_store->DownloadSize(page); });
    return size;
}

} // namespace Crawlstore
