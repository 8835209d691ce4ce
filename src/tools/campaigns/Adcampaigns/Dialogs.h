#pragma once
#include "Adcampaigns/ppcData.h"

class QDialog;

namespace Adcampaigns {

// Asks for a new account of the engine, or for the changes of one. `store` gets them when the user accepts; when it throws, the
// dialog tells why and stays.
void EditAccountData(const TSearchEngine &engine, const TAccountData *existing, const std::function<void(const TAccountData &)> &store);

std::optional<QList<int>> ShowEngineChoice(const std::list<TSearchEngine> &engines); // none: cancelled

// Doesn't wait for the answer. None when the user wants no more of them.
QDialog *ShowScriptErrorPrompt(QWidget *window, const QString &caption, const QString &message, const QString &url, int line);

} // namespace Adcampaigns
