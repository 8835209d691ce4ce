/*
 * Turns letters of result kinds into their stored numbers and finds a task in the progress record
 * by binary search.
 */
#include "JXSEJobCmn/Records.h"
#include <algorithm>
#include <tuple>

namespace JXSEJobCmn {

int kindNumber(char letter)
{
    // The place in the string is the number, 'v' giving 3. Stored numbers and the bits of
    // GetResultKinds() depend on this order.
    return int(QByteArrayView("naivwsmpbdkr").indexOf(letter));
}

int QuickFindSEProgressDetail(int seId, int phraseIndex, const TSEWorkProgressRecord &progress, int locationIndex)
{
    // The fields must stand in the order by which Details is sorted, phrase first, or the binary
    // search misses tasks that are there.
    const auto key = [](const TSEWorkProgressDetailRecord &task) { return std::tuple(task.PhraseIndex, task.SeId, task.LocationIndex); };
    const auto wanted = std::tuple(phraseIndex, seId, locationIndex);
    const auto found = std::ranges::lower_bound(progress.Details, wanted, {}, key);
    return found != progress.Details.end() && key(*found) == wanted ? int(found - progress.Details.begin()) : -1;
}

} // namespace JXSEJobCmn
