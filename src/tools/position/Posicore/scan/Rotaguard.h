#pragma once
// The service that asks engines from changing addresses, a unit a query: its balance, its dialogs and its button.
#include "Posicore/Selection.h"
#include <QPushButton>

namespace Posicore {

struct TScanWeight
{
    int Keywords = 0, Engines = 0, Depth = 0;
    qint64 Units() const { return qint64(Keywords) * Engines * Depth; }
};

bool IsRotaguardOn(int hostProject);
void RotaguardOrder(); // opens the page where units are bought
// The units that are left. The service is asked unless it has told them within so many seconds; none: it hasn't.
std::optional<qint64> GetProxyBalance(int maxAge);

// OK stores the project's switch, and gives true. Without a balance it is unknown.
bool ShowIPSecuritySettings(int hostProject, const TScanWeight &scan, std::optional<qint64> balance);
[[nodiscard]] bool ScanDespiteLowBalance(); // asks the user
void ShowIPSecurityDoNotRequire();

// Shows a page's state of the service and opens its settings. While it is hidden it asks nobody and holds up no scan.
class TRotaguardButton : public QPushButton
{
public:
    TRotaguardButton();
    std::function<bool()> IsScanning;

    void SetScan(int hostProject, const TSelection &selection); // what Start would run
    [[nodiscard]] bool MayScan();                               // asks the user when the balance is short

private:
    bool refresh(); // true: it is short
    void edit();

    int m_project = 0;
    std::optional<TScanWeight> m_scan; // none: the report has no use for the service
};

} // namespace Posicore
