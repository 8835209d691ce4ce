/*
 * Completes certificate chains in which a server has left out the issuers in between. verify()
 * adds the issuers known so far to what the server sent before OpenSSL checks it, and where one is
 * still lacking it notes the address that the certificate gives for it. loadIssuer() fetches that
 * one into the table that verify() reads, so that the next check can find it. The connections
 * share this table; s_guard is held to read or change it, but not during a download.
 */
#include "platform/network/Issuers.h"
#include "platform/network/Http.h"
#include "platform/objects/Exception.h"
#include <QHash>
#include <memory>
#include <mutex>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

namespace platform {

constexpr int MostIssuers = 3; // that a server may leave out; some would name one after the other without end

static std::mutex s_guard;
static QHash<QByteArray, X509 *> s_issuers; // by where they lie, until the program ends

static QByteArray issuerAddress(X509 *certificate)
{
    const std::unique_ptr<AUTHORITY_INFO_ACCESS, decltype(&AUTHORITY_INFO_ACCESS_free)> places(
        static_cast<AUTHORITY_INFO_ACCESS *>(X509_get_ext_d2i(certificate, NID_info_access, nullptr, nullptr)), AUTHORITY_INFO_ACCESS_free);
    for (int i = 0; places && i < sk_ACCESS_DESCRIPTION_num(places.get()); ++i) {
        const ACCESS_DESCRIPTION *place = sk_ACCESS_DESCRIPTION_value(places.get(), i);
        if (OBJ_obj2nid(place->method) != NID_ad_ca_issuers || place->location->type != GEN_URI)
            continue;
        const ASN1_IA5STRING *address = place->location->d.uniformResourceIdentifier;
        return {reinterpret_cast<const char *>(ASN1_STRING_get0_data(address)), ASN1_STRING_length(address)};
    }
    return {};
}

static int verify(X509_STORE_CTX *chain, void *missing)
{
    STACK_OF(X509) *const sent = X509_STORE_CTX_get0_untrusted(chain);
    // A copy of the stack with a reference to each certificate, so that adding issuers doesn't
    // change the connection's own.
    const std::unique_ptr<STACK_OF(X509), void (*)(STACK_OF(X509) *)> all(X509_chain_up_ref(sent), [](STACK_OF(X509) *stack) { sk_X509_pop_free(stack, X509_free); });
    {
        // Only from where each one names it: a stranger's server may name another of the authority's name.
        const std::lock_guard lock(s_guard);
        // The stack grows while it is walked: an issuer just added is looked at in turn, and so
        // leads to the next one above it.
        for (int i = 0, found = 0; i < sk_X509_num(all.get()) && found < MostIssuers; ++i) {
            X509 *const issuer = s_issuers.value(issuerAddress(sk_X509_value(all.get(), i)));
            if (issuer && X509_up_ref(issuer))
                found += sk_X509_push(all.get(), issuer) > 0;
        }
    }
    X509_STORE_CTX_set0_untrusted(chain, all.get());
    const int isSound = X509_verify_cert(chain);
    // The context doesn't own what set0 gives it, and `all` is freed on return: without this it
    // would keep a dangling pointer.
    X509_STORE_CTX_set0_untrusted(chain, sent);
    // Other failures, such as an expired certificate, leave `missing` as it was, since a further
    // issuer wouldn't cure them.
    if (isSound <= 0 && X509_STORE_CTX_get_error(chain) == X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY)
        *static_cast<QByteArray *>(missing) = issuerAddress(X509_STORE_CTX_get_current_cert(chain));
    return isSound;
}

void completeChains(ssl_ctx_st *context, QByteArray &missing)
{
    SSL_CTX_set_cert_verify_callback(context, verify, &missing);
}

static bool addIssuer(const QByteArray &address, const QByteArray &certificate)
{
    const auto *bytes = reinterpret_cast<const unsigned char *>(certificate.constData());
    X509 *const issuer = d2i_X509(nullptr, &bytes, certificate.size());
    if (!issuer)
        return false;
    const std::lock_guard lock(s_guard);
    // A check under way in another thread holds its own reference, so the replaced certificate can
    // be released here. For a new address it is null, which X509_free() accepts.
    X509_free(std::exchange(s_issuers[address], issuer));
    return true;
}

bool loadIssuer(const QByteArray &address, QByteArrayList &asked, const Connection &connection, const QString &sentBy, const std::function<bool()> &stopped)
try {
    if (qstrnicmp(address.constData(), "http://", 7) != 0 || asked.contains(address) || asked.size() == MostIssuers) // by "https://" it would need one itself
        return false;
    // Noted before the download, so that an address that fails isn't asked again and counts among
    // the three.
    asked += address;
    return addIssuer(address, fetch({.url = QString::fromLatin1(address), .connection = connection, .total = std::chrono::seconds(10), .maxBody = 8 << 10,
                                     .askLogin = false, .findsIssuer = false, .sentBy = sentBy, .stopped = stopped}).body);
} catch (const Exception &) { // no web address
    return false;
}

} // namespace platform
