#pragma once
// The lines of an FTP server's listing: EPLF, Unix, DOS and VMS.
#include <QByteArray>
#include <QDateTime>
#include <optional>

namespace platform {

struct TFtpParse
{
    QByteArray Name{}, Link{};            // as the server spells them
    QByteArray Mode{};                    // "rw-r--r--"; Unix only
    bool TryCwd = false, TryRetr = false; // it may be a folder, a file; a link may be both
    qint64 Size = 0;                      // -1: not a number
    QDateTime MTime{};
    QByteArray Id{};                      // EPLF only
};

// None: the line names no entry. A date without a year is the last such day up to today.
std::optional<TFtpParse> FtpParse(const QByteArray &line, int padding = 1, QDate today = QDate::currentDate());
// How many blanks the server writes before each name of a Unix listing: those beyond belong to the name.
int FtpPadding(const QByteArray &listing);

} // namespace platform
