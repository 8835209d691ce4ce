/*
 * Keeps the service's tracking scripts and search patterns on this computer: the scripts as
 * program files, their checksums and the scrambled patterns in the registry. StoreScripts() takes
 * them from an answer of the service, ReadScripts() turns them into the templates and expressions
 * that the page code works with, and CopyExternalScript() puts the external script into the site's
 * folder. A script file counts only while its checksum matches the stored one; otherwise it is
 * treated as absent.
 */
#include "Trackpages/Scripts.h"
#include "Trackpages/TrackingCode.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/OnlineService.h"
#include "zqUtils/uTools.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QFileInfo>

namespace Trackpages {

using platform::Registry, Sessionxml::CrcText, Sessionxml::TAnswer;

namespace {

struct Script
{
    const char *file, *checksum;   // here
    const char *block, *announced; // in the answer
};
constexpr Script embedded{"BIN/embedded.js", "JS_CRC32", "script", "Data_Crc"};
constexpr Script frameset{"BIN/frameset.js", "JS_CRC32_FRAME", "frameset", "frameset_crc"};
constexpr Script external{"BIN/external.js", "JS_EXT_CRC32", "script", "Data_Crc"};

QString stored(const char *name)
{
    return Registry::value(zqBase::RegUserKey(), name).toString();
}

QString unscrambled(const char *name)
{
    // The reverse of storePatterns(): same key, and Latin-1 so that each character is one byte
    // again.
    return QString::fromUtf8(zqUtils::XorDecode(zqBase::ServiceKey(zqBase::PasswordKey), stored(name).toLatin1()));
}

QRegularExpression pattern(const char *name)
{
    static const QRegularExpression modifiers(R"(^\(\?([imsx]*)(g?)([imsx]*)(?:-([imsxg]*))?\))");
    QString text = unscrambled(name);
    auto options = QRegularExpression::PatternOptions(QRegularExpression::DotMatchesEverythingOption);
    // The service's patterns may begin with "(?img)". PCRE lacks the g, for greedy.
    if (const auto found = modifiers.match(text); found.hasMatch()) {
        QString off = found.captured(4);
        // Must precede the next statement, which removes the g from `off`. "(?img)" becomes
        // "(?im-)" and stays greedy; "(?s-g)" becomes "(?s-)" with greediness inverted.
        options.setFlag(QRegularExpression::InvertedGreedinessOption, off.contains(u'g'));
        text = "(?" + found.captured(1) + found.captured(3) + u'-' + off.remove(u'g') + u')' + text.mid(found.capturedEnd());
    }
    return QRegularExpression(text, options);
}

QByteArray checkedBytes(const Script &script)
{
    const QString file = platform::programFile(script.file);
    const QByteArray bytes = QFileInfo(file).isFile() ? platform::readFile(file) : QByteArray();
    // Empty for a missing file as well as for one that doesn't match, so callers have a single
    // case to test.
    return CrcText(bytes).compare(stored(script.checksum), Qt::CaseInsensitive) == 0 ? bytes : QByteArray();
}

// Code without its markers could never be taken out of a page again.
TTemplate readTemplate(const Script &script, const TScripts &scripts)
{
    const QString text = QString::fromLatin1(checkedBytes(script).trimmed());
    // Without a match for the version, the empty capture gives 0.
    return HasTrackingBlock(text) ? TTemplate{text, scripts.version.match(text).captured(2).trimmed().toInt()} : TTemplate();
}

enum Stored { Nothing, Same, Replaced };

// Nothing means that the answer announced no such script or that its block couldn't be had; the
// files and the registry then stay as they were.
Stored store(const Script &script, const TAnswer &answer)
{
    if (answer.Value(script.announced).isEmpty())
        return Nothing;
    const auto bytes = answer.Block(answer.Value(script.block), answer.Value(script.announced), answer.Value("data_encoding"));
    if (!bytes)
        return LogMissingScripts(), Nothing;
    const QString old = stored(script.checksum), checksum = CrcText(*bytes);
    // The file comes before its checksum. If the work ends between the two, they don't match, and
    // checkedBytes() rejects the new file until it is fetched again.
    platform::writeFile(platform::programFile(script.file), *bytes);
    Registry::setValue(zqBase::RegUserKey(), script.checksum, checksum);
    // A first download replaces nothing, so it counts as Same.
    return old.isEmpty() || old.compare(checksum, Qt::CaseInsensitive) == 0 ? Same : Replaced;
}

void storePatterns(const TAnswer &answer)
{
    const std::pair<const char *, const char *> names[] = {
        {"JS_Name", "script_name_mask"}, {"JS_SiteID", "script_siteid_mask"}, {"JS_Version", "script_version_mask"},
        {"JS_PageID", "script_pageid_mask"}, {"JS_DN_ftp", "download_ftp"}, {"JS_DN_https", "download_https"}, {"JS_DN_http", "download_http"}};
    Registry::Transaction all;
    for (const auto &[here, there] : names) {
        const QByteArray text = zqUtils::XorEncode(zqBase::ServiceKey(zqBase::PasswordKey), answer.Value(there).toUtf8());
        Registry::setValue(zqBase::RegUserKey(), here, QString::fromLatin1(text));
    }
    all.commit();
}

} // namespace

TScripts ReadScripts()
{
    TScripts scripts;
    scripts.pageId = pattern("JS_PageID");
    scripts.siteId = pattern("JS_SiteID");
    scripts.version = pattern("JS_Version");
    scripts.minVersion = stored("JS_Min_Version").toInt();
    scripts.downloadHttp = unscrambled("JS_DN_http");
    scripts.downloadFtp = unscrambled("JS_DN_ftp");
    scripts.downloadHttps = unscrambled("JS_DN_https");
    // readTemplate() uses scripts.version, so the patterns have to be read before both templates.
    scripts.body = readTemplate(embedded, scripts);
    scripts.frameset = readTemplate(frameset, scripts);
    return scripts;
}

bool CopyExternalScript(const QString &homeFolder)
{
    const QByteArray bytes = checkedBytes(external);
    const QString target = homeFolder + u'/' + ExternalScript;
    // An identical copy isn't written again. The result tells whether there is a valid script, not
    // whether it was copied.
    if (!bytes.isEmpty() && (!QFileInfo::exists(target) || platform::readFile(target) != bytes))
        platform::writeFile(target, bytes);
    return !bytes.isEmpty();
}

bool StoreScripts(const TAnswer &answer, bool isExternal)
{
    // Read before it is overwritten below, as the last line compares the two.
    const int before = stored("JS_Min_Version").toInt(), minimum = answer.Number("min_script_ver").value_or(0);
    const Stored result = store(isExternal ? external : embedded, answer);
    if (result != Nothing)
        Registry::setValue(zqBase::RegUserKey(), "JS_Min_Version", minimum);
    if (isExternal)
        return result == Replaced;
    if (result != Nothing)
        storePatterns(answer);
    // The frameset's script is stored first, so that the || can't skip it. A replaced embedded
    // script counts only if the minimum version has risen: from 5 to 6 gives true, an unchanged 5
    // doesn't.
    return store(frameset, answer) == Replaced || (result == Replaced && minimum > before);
}

void LogMissingScripts()
{
    zqVaxoUtils::MessageToMeX("Main", -1,
        core::withLinks(tr("Sorvane cannot get your Pomvia tracking code from the Datacenter.<br/>To inform Sorvane about the problem, please "
           "<a href=\"sendmgr://SupportRequest\">contact Sorvane Support&nbsp;Team</a>.")), core::LogError);
}

} // namespace Trackpages
