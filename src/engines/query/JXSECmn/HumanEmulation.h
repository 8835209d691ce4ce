#pragma once
// How much a submission behaves like a person at a browser.

namespace JXSECmn {

struct THumanEmulation
{
    enum Kind { Off, Recommended, Custom };
    int Type = Recommended;
    bool VisitSEHomePagesBeforeSubmission = false, RandomPausesBetweenSubmission = false;
    int RandomPausesBetweenSubmissionMin = 1, RandomPausesBetweenSubmissionMax = 3; // seconds

    static THumanEmulation Read(); // as the user has set it
    void Write() const;
    THumanEmulation InEffect() const; // with the values that its type stands for
};

} // namespace JXSECmn
