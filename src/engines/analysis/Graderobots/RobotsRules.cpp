/*
 * Sorts a robots.txt into groups of rules once, in the constructor, and then tells for single
 * addresses whether a robot may fetch them. Rules and addresses go through the same spelling, so
 * matching is a plain comparison of bytes. A robot's name leads to the numbers of its groups, and
 * their rules are weighed together.
 */
#include "Graderobots/RobotsRules.h"
#include "platform/network/Escapes.h"
#include "platform/network/Urls.h"
#include <algorithm>

namespace Graderobots {

namespace {

// One spelling for rules and addresses. `literal` are signs that would otherwise mean something in a pattern.
QByteArray spelled(const QByteArray &path, QByteArrayView literal)
{
    QByteArray encoded;
    for (const char c : path) {
        if (uchar(c) <= ' ' || uchar(c) > '~' || literal.contains(c))
            encoded += '%' + QByteArray(1, c).toHex();
        else
            encoded += c;
    }
    return platform::withPlainEscapes(QString::fromLatin1(encoded)).toLatin1();
}

QByteArray patternOf(const QByteArray &value)
{
    // Only a "$" at the end is an anchor and stays outside the escaping. In "/a$b$" the first one
    // is an ordinary sign.
    return value.endsWith('$') ? spelled(value.chopped(1), "$") + '$' : spelled(value, "$");
}

QByteArray pathOf(QStringView url)
{
    // Text that is neither a path nor an address is taken as a path. The fragment is cut off, and
    // an address without a path gets "/".
    const bool isPath = url.startsWith(u'/');
    const auto parts = isPath ? std::nullopt : platform::splitUrl(url);
    const QByteArray path = (parts ? parts->path.toUtf8() + parts->extra.toUtf8() : url.toUtf8()).split('#').first();
    return spelled(path.startsWith('/') ? path : '/' + path, "*$");
}

// Each piece between stars is taken where it first stands, so no pattern makes this slow.
bool matches(QByteArrayView pattern, QByteArrayView path)
{
    const bool toEnd = pattern.endsWith('$');
    pattern.chop(toEnd);
    for (bool first = true;; first = false) {
        const qsizetype star = pattern.indexOf('*');
        const QByteArrayView piece = star < 0 ? pattern : pattern.first(star);
        // The last piece has to stand at the end of what is left, so pieces can't overlap:
        // "/ab*b$" doesn't fit "/ab".
        if (star < 0 && toEnd)
            return first ? path == piece : path.endsWith(piece);
        // The first piece must begin the path, later ones may stand anywhere in the rest. Without
        // "$" the remainder doesn't matter, so "/fish" also fits "/fishing".
        const qsizetype at = piece.isEmpty() ? 0 : !first ? path.indexOf(piece) : path.startsWith(piece) ? 0 : -1;
        if (at < 0 || star < 0)
            return at >= 0;
        path = path.sliced(at + piece.size());
        pattern = pattern.sliced(star + 1);
    }
}

// "Examplebot/2.1 (+http://…)" is Examplebot.
QString robotName(QStringView text)
{
    const auto end = std::find_if(text.begin(), text.end(), [](QChar c) { return !c.isLetterOrNumber() && c != u'-' && c != u'_'; });
    // A star with other signs right after it is no name and gives an empty one.
    const bool isAny = text.startsWith(u'*') && (text.size() == 1 || text[1].isSpace());
    return text.first(isAny ? 1 : end - text.begin()).toString();
}

} // namespace

TRobotsRules::TRobotsRules(QByteArrayView robotsTxt)
{
    static const QByteArrayList disallow = QByteArray(DisallowNames).split('|');
    // A "\r\n" becomes two line ends; the empty line between them has no known key and changes
    // nothing.
    QByteArray text = robotsTxt.sliced(robotsTxt.startsWith("\xEF\xBB\xBF") ? 3 : 0).toByteArray();
    bool takesRobots = false;
    for (const QByteArray &whole : text.replace('\r', '\n').split('\n')) {
        QByteArray line = whole.split('#').first().trimmed();
        // Search engines also take "User agent", "Useragent" and a line without its colon.
        if (qstrnicmp(line.constData(), "user agent", 10) == 0)
            line[4] = '-';
        const qsizetype end = std::find_if(line.begin(), line.end(), [](char c) { return c == ':' || c == ' ' || c == '\t'; }) - line.begin();
        const QByteArray key = line.first(end).toLower(), rest = line.sliced(end).trimmed();
        const QByteArray value = rest.sliced(rest.startsWith(':')).trimmed();
        if (key == "user-agent" || key == "useragent") {
            // User-agent lines that follow each other share a group, and the first one after a
            // rule opens the next. This comes before the name is looked at, so rules below an
            // unreadable name don't fall to the group before.
            if (!std::exchange(takesRobots, true))
                m_groups.emplaceBack();
            if (const QString name = robotName(QString::fromUtf8(value)); !name.isEmpty()) {
                Robot &robot = m_robots[name.toLower()];
                robot.name = name;
                // A robot named in several groups collects them all, but one named twice in the
                // same group gets it once.
                if (!robot.groups.endsWith(m_groups.size() - 1))
                    robot.groups += m_groups.size() - 1;
            }
        } else if ((key == "allow" || disallow.contains(key)) && !m_groups.isEmpty()) {
            // Also an empty "Disallow:" ends the run of names, though it adds no rule.
            takesRobots = false;
            if (!value.isEmpty())
                m_groups.last() += Rule{patternOf(value), key == "allow"};
        }
    }
}

bool TRobotsRules::Allows(QStringView url, QStringView robot) const
{
    const QByteArray path = pathOf(url);
    if (path == "/robots.txt")
        return true;
    std::pair<qsizetype, bool> best{0, true}; // the longest rule decides; of two, the one that allows
    // A robot with groups of its own doesn't get those of "*" as well. With neither there are no
    // rules, and everything is allowed.
    for (const qsizetype group : m_robots.value(robotName(robot).toLower(), m_robots.value(QStringLiteral("*"))).groups) {
        for (const Rule &rule : m_groups[group]) {
            // Pairs compare by length first, then true above false. With "/shop" forbidden and
            // "/shop/tea" allowed, 9 beats 5 and "/shop/tea/green" is allowed.
            if (matches(rule.pattern, path))
                best = std::max(best, {rule.pattern.size(), rule.allows});
        }
    }
    return best.second;
}

} // namespace Graderobots
