#pragma once
// The sums of large files: by OpenSSL, which is several times as fast as QCryptographicHash.
#include <QByteArray>
#include <memory>

struct evp_md_ctx_st;
struct evp_md_st;

namespace platform {

class Sha256
{
public:
    Sha256();
    void add(QByteArrayView bytes);
    QByteArray result() const; // 32 bytes, of all that was added so far

    static QByteArray ofFile(const QString &fileName); // throws with the file's name and the system's reason
    static QByteArray sha1OfFile(const QString &fileName); // the older sum, for lists as sha1sum writes them

private:
    explicit Sha256(const evp_md_st *kind);
    static QByteArray ofFile(const QString &fileName, Sha256 hash);

    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st *)> m_context;
};

} // namespace platform
