#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include <QDir>
#include <QFile>
#include <QStandardPaths>
#include <memory>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <unistd.h>

namespace platform {

namespace {

constexpr int KeySize = 32, NonceSize = 12, TagSize = 16;
constexpr char Format = 1; // first byte of what is stored

QByteArray randomBytes(int size)
{
    QByteArray bytes(size, Qt::Uninitialized);
    if (RAND_bytes(reinterpret_cast<unsigned char *>(bytes.data()), size) != 1)
        throw Exception(tr("The system gives no random numbers"));
    return bytes;
}

QByteArray readKey(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const QByteArray key = file.readAll();
    if (key.size() != KeySize)
        throw Exception(tr("The key file %1 is damaged").arg(path));
    return key;
}

// The key lies apart from the program folder, which users copy, back up and send to support. Of two processes that make it at
// once the first one wins, and nobody sees half a key.
QByteArray userKey()
{
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + QStringLiteral("/sorvane");
    const QString path = folder + QStringLiteral("/key");
    if (const QByteArray key = readKey(path); !key.isEmpty())
        return key;
    QDir().mkpath(folder);
    const QString own = path + QString::number(getpid());
    QFile file(own);
    if (!file.open(QIODevice::WriteOnly | QIODevice::Truncate, QFile::ReadOwner | QFile::WriteOwner)
        || file.write(randomBytes(KeySize)) != KeySize || !file.flush())
        throw Exception(tr("Cannot write %1: %2").arg(own, file.errorString()));
    [[maybe_unused]] const int made = link(QFile::encodeName(own).constData(), QFile::encodeName(path).constData());
    file.remove();
    return readKey(path);
}

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

const unsigned char *raw(const QByteArray &bytes)
{
    return reinterpret_cast<const unsigned char *>(bytes.constData());
}

} // namespace

QByteArray protect(const QByteArray &secret)
{
    const QByteArray key = userKey(), nonce = randomBytes(NonceSize);
    QByteArray text(secret.size(), Qt::Uninitialized), tag(TagSize, Qt::Uninitialized);
    auto *out = reinterpret_cast<unsigned char *>(text.data());
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int length = 0;
    if (EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, raw(key), raw(nonce)) != 1
        || EVP_EncryptUpdate(cipher.get(), out, &length, raw(secret), int(secret.size())) != 1
        || EVP_EncryptFinal_ex(cipher.get(), out + length, &length) != 1
        || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, TagSize, tag.data()) != 1)
        throw Exception(tr("Cannot encrypt"));
    return Format + nonce + tag + text;
}

std::optional<QByteArray> unprotect(const QByteArray &stored)
{
    if (stored.size() < 1 + NonceSize + TagSize || stored[0] != Format)
        return {};
    const QByteArray key = userKey(), nonce = stored.mid(1, NonceSize), text = stored.mid(1 + NonceSize + TagSize);
    QByteArray tag = stored.mid(1 + NonceSize, TagSize), secret(text.size(), Qt::Uninitialized);
    auto *out = reinterpret_cast<unsigned char *>(secret.data());
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int length = 0;
    if (EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, raw(key), raw(nonce)) != 1
        || EVP_DecryptUpdate(cipher.get(), out, &length, raw(text), int(text.size())) != 1
        || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, TagSize, tag.data()) != 1
        || EVP_DecryptFinal_ex(cipher.get(), out + length, &length) != 1)
        return {};
    return secret;
}

} // namespace platform
