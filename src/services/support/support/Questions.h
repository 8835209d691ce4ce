#pragma once
// The questions and their answers, all read at once: there are some dozens.
#include <QMap>
#include <QStringList>

namespace support {

struct TQuestion
{
    int Subject, Topic, Id;
    QString Text, Answer;              // plain; HTML
    QMap<QString, QByteArray> Files{}; // by their names in lower case
    QMap<QString, int> Links{};        // to other questions, by their addresses
};

struct TSearch
{
    QString Text;
    bool InQuestions = true, InAnswers = false, CaseSensitive = false, ExactPhrase = false;

    void fields(auto &&field)
    {
        field("InQuestions", InQuestions);
        field("InAnswers", InAnswers);
        field("CaseSensitive", CaseSensitive);
        field("ExactPhrase", ExactPhrase);
    }
};

class TSupportDM
{
public:
    void Load(); // throws

    QMap<int, QString> Subjects, Topics;
    QList<TQuestion> Questions; // by subject, topic and text

    const TQuestion *Find(int id) const;
    QList<int> Search(const TSearch &search) const; // those found by their own text first
};

} // namespace support
