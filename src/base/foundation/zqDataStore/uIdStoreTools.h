#pragma once
// Comparing, merging, saving and loading of id stores.
#include "zqDataStore/uIdStore.h"

class QIODevice;

namespace zqDataStore {

bool IdStore_Same(const Ref<IIdStore> &a, const Ref<IIdStore> &b); // the same ids with equal contents
Ref<IIdStore> IdStore_Root(const Ref<IIdStore> &store);            // the topmost parent
void IdStore_Gen(const Ref<IIdStore> &store, int id);              // raises the next id to at least this one
void IdStoreMergeIgnored(const Ref<IIdStore> &target, const Ref<IIdStore> &source); // adds what the target lacks
void IdStoreMergeTrue(const Ref<IIdStore> &target, const Ref<IIdStore> &source);    // the source's values win
QStringList IdStore_ToStrList(const Ref<IIdStore> &store, int valueId); // that value of each child, without empty texts
QString IdStore_Debug(const Ref<IIdStore> &store);                      // a readable dump

struct TIdStoreInfo
{
    enum Flag { Deflate = 1, Smallest = 2, Checksum = 4 };
    int tag = 0; // the caller's number for this kind of document
    int flags = 0;
};

// What files and database blobs hold. Only numbers, truth values, texts, bytes, moments and children are saved, and a child
// without any of them is left out; a store without any gives no bytes at all.
//
// Loading replaces the store's content. It answers false when there was nothing to read or the bytes are cut or damaged; the
// store then keeps what could be read.
QByteArray IdStore_SaveToMem(const Ref<IIdStore> &store, const TIdStoreInfo &info = {});
[[nodiscard]] bool IdStore_LoadFromMem(const Ref<IIdStore> &store, QByteArrayView bytes, TIdStoreInfo *info = nullptr);
void IdStore_SaveToStream(const Ref<IIdStore> &store, QIODevice &stream, const TIdStoreInfo &info = {});
[[nodiscard]] bool IdStore_LoadFromStream(const Ref<IIdStore> &store, QIODevice &stream, TIdStoreInfo *info = nullptr);
void IdStore_SaveToFile(const Ref<IIdStore> &store, const QString &fileName, const TIdStoreInfo &info = {});
// A missing file changes nothing and answers false.
[[nodiscard]] bool IdStore_LoadFromFile(const Ref<IIdStore> &store, const QString &fileName, TIdStoreInfo *info = nullptr);

// The same without header, for settings.
QByteArray IdStore_ToStr(const Ref<IIdStore> &store);
[[nodiscard]] bool IdStore_FromStr(const Ref<IIdStore> &store, QByteArrayView bytes);
QString IdStore_ToHex(const Ref<IIdStore> &store);
[[nodiscard]] bool IdStore_FromHex(const Ref<IIdStore> &store, QStringView text); // skips what is no digit

} // namespace zqDataStore
