#pragma once
// Wildcard masks over addresses and file names: "*" any run of characters, "?" one byte of their UTF-8 form, "[a-f_]" one out
// of a set, "[!a]" one that isn't. A mask matches the whole text.
#include <QByteArray>
#include <QStringList>
#include <bitset>
#include <vector>

namespace Crawlcommon {

class TMaskAdv
{
public:
    // Throws for an invalid mask. Without case sensitivity A to Z are like a to z.
    explicit TMaskAdv(QStringView mask, bool caseSensitive = true);
    bool Matches(QByteArrayView utf8) const;
    bool Matches(QStringView text) const { return Matches(QByteArrayView(text.toUtf8())); }

private:
    struct State
    {
        bool afterStar;
        std::bitset<256> bytes;
    };
    std::vector<State> m_states;
    bool m_openEnd = false; // ends in a star
};

bool MatchesMaskAdvanced(QStringView text, QStringView mask, bool caseSensitive);
bool MatchesMaskList(QStringView text, const QStringList &masks, bool caseSensitive);

// For many texts: masks that are read once. One of a site's page or folder, "http://a.test/forum/*", also holds when the site has moved to
// https, or to its name with or without "www.".
std::vector<TMaskAdv> ReadMasks(const QStringList &masks, bool caseSensitive);
// Masks of addresses, whole or as they are shown within their site: "www.a.test/forum/*", "/forum/*".
std::vector<TMaskAdv> ReadUrlMasks(const QStringList &masks, bool caseSensitive);
// Masks of sites, whose names are kept in lower case and without "www.": "www.example.com" and "*.example.com" fit example.com too.
std::vector<TMaskAdv> ReadSiteMasks(const QStringList &masks);
bool MatchesAny(QStringView text, const std::vector<TMaskAdv> &masks);

} // namespace Crawlcommon
