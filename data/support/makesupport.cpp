// makesupport DATABASE PAGE…: fills the empty database with the questions.
#include "platform/database/Database.h"
#include "platform/system/Files.h"
#include "zqxml/Xml.h"
#include <QDir>
#include <cstdio>

using platform::Query;

// One page to be stored. Subject and topic count from 1 in the order in which they first turn up
// among the arguments, while question comes from idOf.
struct Page
{
    QFileInfo file;
    int subject, topic, question;
};

// From the name, so that the user's place is still there when questions have been added.
static int idOf(const QString &name)
{
    const QByteArray bytes = name.toUtf8();
    // The shift binds tighter than ^, so the first 16-bit checksum moves up by 14 and the second
    // is laid over the low bits. They overlap in bits 14 and 15, and the result has at most 30
    // bits, so it is never negative. Another formula gives every question a new ID.
    return qChecksum(bytes) << 14 ^ qChecksum(bytes, Qt::ChecksumItuV41);
}

static void addAnswer(platform::Transaction &transaction, const Page &page, const QMap<QString, Page> &all)
{
    const QByteArray html = platform::readFile(page.file.filePath());
    const auto document = zqxml::THtmlDocument::CreateFromMemory(html, "utf-8");
    const QString question = document.GetRootNode().EvalSingleNode("//h1").GetContent().simplified();
    // The heading is the question's text. simplified() trims it, so one made only of white space
    // counts as empty too.
    if (question.isEmpty())
        throw Exception(page.file.filePath() + " has no question");
    Query(transaction, "INSERT INTO QUESTIONS VALUES (?, ?, ?)").bind(0, page.question).bind(1, page.topic).bind(2, question).execute();
    // :ID stands for two columns but is bound once: an article carries the ID of its question.
    Query(transaction, "INSERT INTO ARTICLES VALUES (:ID, :ID, :HTML, :NAME)").bind("ID", page.question).bind("HTML", html).bind("NAME", page.file.fileName()).execute();

    // An href with a colon, such as http: or mailto:, leads out of the database and is left alone.
    const auto references = document.GetRootNode().EvalExpression("//a[@href and not(contains(@href, ':'))] | //img");
    for (const zqxml::TXmlNode element : references.GetAsNodeSet()) {
        if (const QString picture = element.GetAttrValue("src"); !picture.isEmpty()) {
            // The picture is read relative to the page's own folder, but stored under the name
            // that its src gives.
            Query(transaction, "INSERT INTO FILES (ARTICLE_ID, NAME, DATA) VALUES (?, ?, ?)")
                .bind(0, page.question).bind(1, picture).bind(2, platform::readFile(page.file.dir().filePath(picture))).execute();
        } else if (const auto target = all.find(element.GetAttrValue("href")); target != all.end()) {
            // The lookup takes the whole href as a bare file name: b.html is found, while
            // ../x/b.html or b.html#part ends in the exception below.
            Query(transaction, "INSERT INTO LINKS (ARTICLE_ID, HREF, LINK_THEME_ID, LINK_SUBTHEME_ID, LINK_QUESTION_ID) VALUES (?, ?, ?, ?, ?)")
                .bind(0, page.question).bind(1, target.key()).bind(2, target->subject).bind(3, target->topic).bind(4, target->question).execute();
        } else {
            throw Exception(page.file.filePath() + " has a dead link to " + element.GetAttrValue("href"));
        }
    }
}

int main(int count, char **argv)
{
    try {
        platform::prepareDatabaseEngine();
        platform::Database database(QFile::decodeName(argv[1]));
        platform::Transaction transaction(database);
        QMap<QString, Page> pages;
        QStringList subjects, topics;
        for (int i = 2; i < count; ++i) {
            const QFileInfo file(QFile::decodeName(argv[i]));
            // For help/Reports/Export/a.html the subject is Reports and the topic
            // help/Reports/Export. The topic is kept as a whole path, so that folders of the same
            // name under two subjects stay apart.
            const QString subject = file.filePath().section(u'/', -3, -3), topic = file.path();
            if (!subjects.contains(subject)) {
                subjects += subject;
                Query(transaction, "INSERT INTO THEMES VALUES (?, ?)").bind(0, subjects.size()).bind(1, subject).execute();
            }
            const int subjectId = int(subjects.indexOf(subject)) + 1;
            if (!topics.contains(topic)) {
                topics += topic;
                Query(transaction, "INSERT INTO SUBTHEMES VALUES (?, ?, ?)").bind(0, topics.size()).bind(1, subjectId).bind(2, file.dir().dirName()).execute();
            }
            // Links name only the file, so a name must be unique over all folders.
            if (pages.contains(file.fileName()))
                throw Exception(file.fileName() + " stands twice");
            pages.insert(file.fileName(), {file, subjectId, int(topics.indexOf(topic)) + 1, idOf(file.fileName())});
        }
        // A second pass, since a page may link to one that comes later in the arguments and needs
        // its IDs.
        for (const Page &page : std::as_const(pages))
            addAnswer(transaction, page, pages);
        transaction.commit();
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        // The transaction and the database were destroyed on leaving the try block, before their
        // file is removed.
        QFile::remove(QFile::decodeName(argv[1]));
        return 1;
    }
}
