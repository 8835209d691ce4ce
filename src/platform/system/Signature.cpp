/*
 * Signs messages and checks signatures with Ed25519, with keys and signatures as raw bytes. A bad
 * private key throws, while a bad public key only makes the check fail.
 */
#include "platform/system/Signature.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <memory>
#include <openssl/evp.h>

namespace platform {
namespace {

using Key = std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY *)>;
using Context = std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX *)>;

const uchar *bytesOf(QByteArrayView bytes)
{
    return reinterpret_cast<const uchar *>(bytes.data());
}

Key privateKeyFrom(QByteArrayView bytes)
{
    // OpenSSL gives null unless there are exactly 32 bytes.
    Key key(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, bytesOf(bytes), size_t(bytes.size())), EVP_PKEY_free);
    if (!key)
        throw Exception(tr("This is no private key."));
    return key;
}

} // namespace

bool isSignedBy(QByteArrayView message, QByteArrayView signature, QByteArrayView publicKey)
{
    const Key key(EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, bytesOf(publicKey), size_t(publicKey.size())), EVP_PKEY_free);
    const Context context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // A null key ends the chain before it is used. Only 1 means success: OpenSSL also reports
    // errors as negative numbers, which would pass for true. No digest is named, as Ed25519 has
    // its own and takes the message in one call.
    return key && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1
        && EVP_DigestVerify(context.get(), bytesOf(signature), size_t(signature.size()), bytesOf(message), size_t(message.size())) == 1;
}

QByteArray sign(QByteArrayView message, QByteArrayView privateKey)
{
    const Key key = privateKeyFrom(privateKey);
    const Context context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // Going in, this tells OpenSSL how much room there is; an Ed25519 signature has 64 bytes.
    size_t size = 64;
    QByteArray signature(qsizetype(size), 0);
    if (EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) != 1
        || EVP_DigestSign(context.get(), reinterpret_cast<uchar *>(signature.data()), &size, bytesOf(message), size_t(message.size())) != 1)
        throw Exception(tr("The message could not be signed."));
    return signature;
}

QByteArray publicKeyOf(QByteArrayView privateKey)
{
    size_t size = 32;
    QByteArray key(qsizetype(size), 0);
    // The temporary key lives until the end of this statement, so its bare pointer holds during
    // the call.
    EVP_PKEY_get_raw_public_key(privateKeyFrom(privateKey).get(), reinterpret_cast<uchar *>(key.data()), &size);
    return key;
}

} // namespace platform
