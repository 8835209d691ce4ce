#pragma once
// Whether a word's other forms ("shoe", "shoes") count as the word, and in which languages. Any thread.
#include <QStringList>
#include <vector>

namespace zqwtool {

void SetUseMorphoGlobal(bool on);
bool gUseMorpho();
void SetDictionariesGlobal(const QStringList &languages); // "English", "French", "Spanish", "Russian"

// A word to look for, in lower case like those it is compared with; a view into its text.
class WordForms
{
public:
    explicit WordForms(QStringView word);
    bool operator==(QStringView other) const;

private:
    struct Stem
    {
        int language;
        QString text;
    };
    QStringView m_word;
    std::vector<Stem> m_stems;
};

} // namespace zqwtool
