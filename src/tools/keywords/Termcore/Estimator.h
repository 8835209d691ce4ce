#pragma once
// The dialogue in which the online service estimates a market's traffic. The service leads it: on the way it may have a page loaded
// or a CAPTCHA solved.
#include "Termcore/ViewData.h"
#include <stop_token>

namespace platform {
class CookieJar;
}

namespace Termcore {

struct TEstimatorQuestion
{
    QStringList Phrases;
    TMarket Market;
    std::shared_ptr<platform::CookieJar> Cookies;
    std::function<QString(const QByteArray &picture)> SolveCaptcha;
};

// The figures that the service has told, by case-folded phrase. Waits; after a stop or a failure, which throws, there is what had come.
using TEstimates = QHash<QString, QHash<TMeasure, QString>>;
void RunTrafficEstimator(const TEstimatorQuestion &question, TEstimates &estimates, std::stop_token stop);

} // namespace Termcore
