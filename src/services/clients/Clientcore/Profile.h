#pragma once
// Branding profiles: how a client's Docviewer and its reports look. Plain values; editors change a copy.
#include "platform/objects/Interface.h"
#include <QMap>

namespace jxFactory {
class IzqArchive;
}

namespace Clientcore {

constexpr int DefaultProfileId = 0, NewProfileId = -1;
inline const QString DefaultLanguage = "def";

struct TPicture
{
    QString fileName{};
    QByteArray data{}; // the file's bytes; empty: there is no picture
    bool operator==(const TPicture &) const = default;
};

// Header or footer of reports.
struct TProfileText
{
    QString text{};                       // HTML
    int mode = 0;                         // 0: typed; else read from the file `path`
    QString path{};                       // on the computer where that was done
    QMap<QString, QByteArray> pictures{}; // of a file's text, by their `src`: see PicturesOf()
    bool operator==(const TProfileText &) const = default;
};

struct TProfile
{
    // What the database knows.
    int id = NewProfileId;  // the service's
    QString innerName{};    // for the user
    QString outerName{};    // for the service, and of the archive's file
    QString stamp{};
    bool notValid = false;  // it couldn't be fetched: there are no contents
    TProfileText header{}, footer{}; // mode and path

    // The rest, after LoadContents().
    QString company{}, email{}, about{};
    QString reportStyle = "default", language = DefaultLanguage;
    QMap<QString, QString> serviceNames{}; // of the Docviewer's sections: "pomvia", "monitoring", "offline", "common"
    TPicture splash{}, windowLogo{}, reportLogo{};

    bool operator==(const TProfile &) const = default;
};

TProfile NewProfile(const QString &name);
TProfile CopyOfProfile(const TProfile &loaded, const QString &name);
TProfile LoadContents(TProfile row); // throws when its file is missing or damaged
QMap<QString, QString> DefaultServiceNames();
QString ProfileCaption(const TProfile &profile); // its name, or "Docviewer default profile"

// The local pictures that the text of that file shows. Other files that it names stay out, since these go to the service.
QMap<QString, QByteArray> PicturesOf(const QString &html, const QString &fileName);

// What the service stores and the Docviewer reads. For a preview: OpenProfileArchive(WriteProfileArchive(loaded)).
QByteArray WriteProfileArchive(const TProfile &loaded);
Ref<jxFactory::IzqArchive> OpenProfileArchive(const QByteArray &bytes);
void ReadProfileArchive(TProfile &profile, const QByteArray &bytes); // all but id, outer name and stamp; throws when it is damaged

// Where the archive is kept. Empty for a name that isn't a plain file name, and for the default profile's.
QString ProfileFile(const QString &outerName);

} // namespace Clientcore
