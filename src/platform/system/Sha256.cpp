/*
 * Computes SHA-256 and SHA-1 sums, with an OpenSSL context for each object. Bytes are added piece
 * by piece, and files go the same way in blocks of 256 KiB.
 */
#include "platform/system/Sha256.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QFile>
#include <openssl/evp.h>

namespace platform {

Sha256::Sha256() : Sha256(EVP_sha256()) {}

Sha256::Sha256(const EVP_MD *kind) : m_context(EVP_MD_CTX_new(), EVP_MD_CTX_free)
{
    if (!m_context || !EVP_DigestInit_ex(m_context.get(), kind, nullptr))
        throw Exception(tr("%1 is not available.").arg(QString::fromLatin1(EVP_MD_get0_name(kind))));
}

void Sha256::add(QByteArrayView bytes)
{
    EVP_DigestUpdate(m_context.get(), bytes.data(), size_t(bytes.size()));
}

QByteArray Sha256::result() const
{
    // Finishing a context ends it, so a copy is finished and more can be added to this one. The
    // copy takes over the kind of sum as well: a SHA-1 object gives 20 bytes, though `ended` began
    // as SHA-256.
    const Sha256 ended;
    QByteArray digest(EVP_MD_CTX_get_size(m_context.get()), 0);
    EVP_MD_CTX_copy_ex(ended.m_context.get(), m_context.get());
    EVP_DigestFinal_ex(ended.m_context.get(), reinterpret_cast<uchar *>(digest.data()), nullptr);
    return digest;
}

QByteArray Sha256::ofFile(const QString &fileName)
{
    return ofFile(fileName, Sha256());
}

QByteArray Sha256::sha1OfFile(const QString &fileName)
{
    return ofFile(fileName, Sha256(EVP_sha1()));
}

QByteArray Sha256::ofFile(const QString &fileName, Sha256 hash)
{
    QFile file(fileName);
    QByteArray block(1 << 18, Qt::Uninitialized);
    qint64 length = file.open(QIODevice::ReadOnly | QIODevice::Unbuffered) ? 0 : -1;
    // 0 is the end of the file, -1 a failed open or read.
    while (length >= 0 && (length = file.read(block.data(), block.size())) > 0)
        hash.add(QByteArrayView(block).first(length));
    if (length < 0)
        throw Exception(tr("Cannot read %1: %2").arg(fileName, file.errorString()));
    return hash.result();
}

} // namespace platform
