#pragma once
// The keywords, pages or competitors of a project while a profile is edited.
#include <QStringList>

namespace JXSEPhrases {

constexpr int NoMark = -1, FirstPictureMark = 256, MarksOfAKind = 16; // colours begin at 0

struct TPhrase
{
    QString Text{}, Description{};
    int Mark = NoMark;
    bool Checked = true;
    bool Subdomains = true; // these two for sites
    QStringList Mirrors{};

    int Id = 0; // the tool's, of one that is stored
    enum TState { Stored, Added, Changed, Deleted, Dropped } State = Stored; // dropped: deleted before it was ever stored

    bool IsActive() const { return State < Deleted; }
    bool operator==(const TPhrase &) const = default;
};
using TPhrases = QList<TPhrase>;

// What all spellings of a phrase share. Addresses differ by the capitals of their path, and don't by percent escapes and "www.".
QString KeyOf(const QString &phrase, bool isAddress);

// Takes in new phrases; those that are there already are checked and keep what the new ones lack, and
// deleted ones come back with their history. None ever leaves its place in the list. False: the limit kept some unchecked.
bool MergePhrases(TPhrases &phrases, const TPhrases &incoming, int mostChecked = INT_MAX, bool areAddresses = false);

int CheckedCount(const TPhrases &phrases);
int ComparePhrases(const TPhrase &a, const TPhrase &b); // pictures first, then colours, then the rest; each by text

} // namespace JXSEPhrases
