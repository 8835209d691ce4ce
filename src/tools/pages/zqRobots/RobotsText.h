#pragma once
// A project's rules as the text of its robots.txt, and back.
#include "zqRobots/uRobotsDatamodule.h"

namespace zqBase {
class TBaseThread;
}

namespace zqRobots {

struct RobotsTxt
{
    struct Record
    {
        int spider, start, length; // its place in the text
    };
    QString text{}; // every line ends with "\n"
    QList<Record> records{};
};

RobotsTxt BuildRobotsTxt(const TRoboDat &data, const QList<int> &spiders); // in this order; empty without a root

// Replaces the project's rules, and its chosen spiders by those that the text names. Returns the log of what was not imported. A text
// without any directive changes nothing.
[[nodiscard]] QString ImportRobotsTxt(TRoboDat &data, const QString &text);

// The root's robots.txt.
bool IsUnseen(const TRoboDat &data); // not the one that was last seen or saved
// Whether to import that one; from then on it is seen. Else empty.
[[nodiscard]] QString ChangedOutside(TRoboDat &data);
QString LoadRobotsTxt(const TRoboDat &data);
bool IsSaved(const TRoboDat &data, const QString &text); // the file says the same
void SaveRobotsTxt(TRoboDat &data, const QString &text);

QString WebAddress(const QString &typed); // of the robots.txt that the user means

// Null when there is none; throws when that remains unknown. In a worker; when that is stopped, so is this.
QString DownloadFromUrl(const QString &address, zqBase::TBaseThread *thread);

// Where a rule's file or folder lies, and the path of a rule for one; empty when it isn't in the root.
QString FileOfRule(const QString &root, const QString &path);
QString RuleOfFile(const QString &root, const QString &fileName, bool folder);

} // namespace zqRobots
