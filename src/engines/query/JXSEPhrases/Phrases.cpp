/*
 * Joins new phrases to a list without doubling them, counts the checked ones and ranks two for
 * sorting. MergePhrases finds equals by their KeyOf, lets complete() carry over marks,
 * descriptions and mirrors, and checks phrases up to the limit. Entries are appended or
 * overwritten in place, so an index into the list stays valid.
 */
#include "JXSEPhrases/Phrases.h"
#include "zqScanUtils/UrlParse.h"
#include "zqTreeTable/uTreeDraws.h"
#include <QHash>

namespace JXSEPhrases {

static void complete(TPhrase &phrase, const TPhrase &incoming)
{
    const TPhrase before = phrase;
    if (phrase.Mark == NoMark)
        phrase.Mark = incoming.Mark;
    if (!incoming.Description.isEmpty())
        phrase.Description = incoming.Description;
    // The two go together, and only when one differs from its default, so a bare incoming phrase
    // can't wipe out stored mirrors.
    if (!incoming.Mirrors.isEmpty() || !incoming.Subdomains) {
        phrase.Mirrors = incoming.Mirrors;
        phrase.Subdomains = incoming.Subdomains;
    }
    if (phrase.State == TPhrase::Stored && phrase != before)
        phrase.State = TPhrase::Changed;
}

QString KeyOf(const QString &phrase, bool isAddress)
{
    using namespace zqScanUtils;
    // İ is replaced first because case folding would make it an i with a combining dot, which
    // doesn't equal a plain i.
    return isAddress ? UrlNormW(phrase, uoAddress | uoDropWww, upPage | upPort | upNoLastSlash)
                     : phrase.normalized(QString::NormalizationForm_C).replace(u'İ', u'i').toCaseFolded();
}

bool MergePhrases(TPhrases &phrases, const TPhrases &incoming, int mostChecked, bool areAddresses)
{
    QHash<QString, qsizetype> places;
    for (qsizetype i = 0; i < phrases.size(); ++i) {
        const QString key = KeyOf(phrases[i].Text, areAddresses);
        // An active entry wins the key over a deleted one, whichever comes first; dropped ones are
        // never found.
        if (phrases[i].IsActive() || (phrases[i].State == TPhrase::Deleted && !places.contains(key)))
            places[key] = i;
    }
    int checked = CheckedCount(phrases);
    bool withinLimit = true;
    for (const TPhrase &each : incoming) {
        const QString key = KeyOf(each.Text, areAddresses);
        if (!places.contains(key)) {
            places[key] = phrases.size();
            phrases += {.Text = each.Text, .Checked = false, .State = TPhrase::Added};
        }
        TPhrase &phrase = phrases[places[key]];
        // Only the Id survives, which ties the phrase to its history; the old mark and description
        // don't return.
        if (phrase.State == TPhrase::Deleted)
            phrase = {.Text = each.Text, .Checked = false, .Id = phrase.Id, .State = TPhrase::Changed};
        complete(phrase, each);
        if (each.Checked && !phrase.Checked) {
            // With a limit of 2 and one checked, the first newcomer is checked (1 < 2), the second
            // isn't (2 < 2), and the result is false.
            phrase.Checked = withinLimit = checked < mostChecked;
            checked += phrase.Checked;
        }
    }
    return withinLimit;
}

int CheckedCount(const TPhrases &phrases)
{
    return int(std::ranges::count_if(phrases, [](const TPhrase &phrase) { return phrase.IsActive() && phrase.Checked; }));
}

int ComparePhrases(const TPhrase &a, const TPhrase &b)
{
    // Picture 257 ranks 1, colour 3 ranks 259, and no mark ranks 512.
    const auto rank = [](int mark) { return mark < 0 ? 2 * FirstPictureMark : mark < FirstPictureMark ? mark + FirstPictureMark : mark - FirstPictureMark; };
    return a.Mark != b.Mark ? rank(a.Mark) - rank(b.Mark) : zqTreeTable::CompareText(a.Text, b.Text);
}

} // namespace JXSEPhrases
