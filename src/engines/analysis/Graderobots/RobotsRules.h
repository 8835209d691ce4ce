#pragma once
// What a site's robots.txt allows, after RFC 9309. Any text is read: what is no rule is passed over.
#include <QMap>
#include <QStringList>

namespace Graderobots {

// "disallow" in lower case, and the slips that Google takes for it.
inline constexpr char DisallowNames[] = "disallow|dissallow|dissalow|disalow|diasllow|disallaw";

class TRobotsRules
{
public:
    explicit TRobotsRules(QByteArrayView robotsTxt = {});

    // Takes an address or its path. A robot without a group of its own follows that of "*".
    bool Allows(QStringView url, QStringView robot = u"*") const;

private:
    struct Rule
    {
        QByteArray pattern;
        bool allows;
    };
    struct Robot
    {
        QString name;
        QList<qsizetype> groups;
    };
    QList<QList<Rule>> m_groups;
    QMap<QString, Robot> m_robots; // by their names in lower case
};

} // namespace Graderobots
