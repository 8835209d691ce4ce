/*
 * Checks how robots.txt rules decide about addresses. Each case parses a file into TRobotsRules
 * and asks Allows for a list of paths that must be open to the named robot and a list that must be
 * closed to it.
 */
#include "Graderobots/RobotsRules.h"
#include "print.h"
#include <gtest/gtest.h>

using Graderobots::TRobotsRules;

TEST(RobotsRules, JudgeAsTheStandardSays)
{
    // Paths are separated by spaces. The longest matching rule wins: with /a closed, /a/b open and
    // /a/b/c closed, /a/bc is allowed, because /a/b is longer than /a and /a/b/c doesn't match. If
    // lengths are equal, Allow wins. A robot with a group of its own ignores the group for "*",
    // and several groups for the same robot are joined.
    const struct { const char *what, *file, *robot, *allowed, *forbidden; } cases[] = {
        {"another robot's rules", "User-agent: GPTBot\nDisallow: /blog/\n\nUser-agent: *\nDisallow: /x", "*", "/blog/a", "/x /xy"},
        {"its own group alone", "User-agent: *\nDisallow: /x\nUser-agent: GPTBot\nDisallow: /blog/", "gptbot", "/x", "/blog/a"},
        {"no group of its own", "User-agent: *\nDisallow: /x", "Otherbot", "/y /X", "/x"},
        {"everything", "User-agent: *\nDisallow: /", "*", "", "/ /a /?b"},
        {"an empty rule ends the names", "User-agent: a\nDisallow:\nUser-agent: *\nDisallow: /", "a", "/ /a", ""},
        {"several names, several groups", "User-agent: a\n\nUser-agent: b\nDisallow: /1\nUser-agent: a\nDisallow: /2", "a", "/3", "/1 /2"},
        {"the longest rule", "User-agent: *\nDisallow: /a\nAllow: /a/b\nDisallow: /a/b/c", "*", "/a/b /a/bc", "/a /a/b/c"},
        {"a tie", "User-agent: *\nDisallow: /a\nAllow: /a", "*", "/a", ""},
        {"stars and ends", "User-agent: *\nDisallow: /*.pdf$\nDisallow: /*?s=*&t\nDisallow: /e$", "*", "/a.pdfx /a?s=1 /ef", "/a.pdf /a.pdf.pdf /a?s=1&t=2 /e"},
        {"spellings", "User-agent: *\nDisallow: /café\nDisallow: /%7ea\nDisallow: /b%2fc", "*", "/b/c", "/caf%c3%a9 /café /~a /b%2Fc"},
        {"comments, case, line ends", "# a\r\nUSER-AGENT : * # b\rdisallow:/a # c\r\nSitemap: /s\nDisallow: /b", "*", "/s", "/a /b"},
        {"names spelled otherwise", "User-agent: *\nDisallow: /a\nDissalow: /c\nUser agent: x\nDisallow: /\nUseragent y\nDisallow: /", "*", "/b", "/a /c"},
        {"rules for nobody", "Disallow: /a\nUser-agent: *\nDisallow: /b", "*", "/a", "/b"},
    };
    for (const auto &c : cases) {
        const TRobotsRules rules(c.file);
        for (const bool allowed : {true, false}) {
            // Empty parts are skipped, so an empty list checks nothing instead of asking about the
            // bare host.
            for (const QString &path : QString(allowed ? c.allowed : c.forbidden).split(u' ', Qt::SkipEmptyParts))
                EXPECT_EQ(rules.Allows(QString("http://a.test" + path), QString(c.robot)), allowed) << c.what << ": " << qPrintable(path);
        }
    }
}
