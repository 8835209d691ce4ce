/*
 * Stands for one page or link by its id and passes the access to its properties on to the store.
 * No copy is kept between calls, so two reads may see different states; values that must fit
 * together belong in one GetMultiProps call.
 */
#pragma once
#include "Crawlstore/uAbstractPageStorage.h"

namespace Crawlstore {

// One record by the names of its properties; it reads and writes the store each time.
template<class Record, class... Interfaces>
class TAbstractLink : public Object<Interfaces...>
{
public:
    // The id is not checked here; for an unknown page the properties read as empty.
    TAbstractLink(const Ref<TAbstractPageStorage> &store, int id) : m_store(store), m_id(id) {}

    int ID() const override { return m_id; }
    QVariant GetProp(const QString &name) const override;
    void SetProp(const QString &name, const QVariant &value) override;
    QVariantList GetMultiProps(const QStringList &names) const override;
    void SetMultiProps(const QStringList &names, const QVariantList &values) override;
    // Null once the scanner is gone, as the store holds it only weakly.
    Ref<IScanner> GetScanner() const override { return m_store->GetScanner(); }
    QStringList GetCustomAttr() const override;
    void SetCustomAttr(const QStringList &lines) override;
    QString URLPresentation(bool fullUrl) const override;

protected:
    std::optional<Record> record() const;
    bool change(const std::function<void(Record &)> &change);

    // A shared reference: the store lives at least as long as its contexts.
    const Ref<TAbstractPageStorage> m_store;
    const int m_id;
};

class TLinkContext : public TAbstractLink<TLink, ILinkContext>
{
public:
    using TAbstractLink::TAbstractLink;
};

class TRecordContext : public TAbstractLink<TPage, IRecordContext, ILinkContext>
{
public:
    using TAbstractLink::TAbstractLink;

    void AddWaitedAnchor(int page) override;
    void DeleteChildLinks() override;
    QList<int> GetParentPageIDs() const override;
    QList<int> GetChildPageIDs() const override;
    QList<int> GetOutLinkIDs() const override;
    QList<int> GetInLinkIDs() const override;
    qint64 RecountDownloadSize() override;
};

} // namespace Crawlstore
