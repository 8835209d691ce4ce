/*
 * Finds the density settings that apply to a project and engine, and lets the user edit them in a
 * dialog. Stored settings come first, and the engine's own serve where none are stored. The dialog
 * works on a copy, and only accepting it writes to the database.
 */
#include "Pagegrader/DensitySettDlg.h"
#include "Gradecore/Density.h"
#include "Pagegrader/CheckBoxes.h"
#include "zqdlgs/Dialogs.h"

namespace Pagegrader {

using namespace Gradecore;
using namespace zqStSkinCtrls;

static TDensityAreas defaultsOf(const TSearchEngine &engine)
{
    return {engine.DensityAreas, engine.MinDensity};
}

namespace {

class TDensDlg : public zqdlgs::TdlgSimple3
{
public:
    TDensDlg(const TSearchEngine &engine, const TDensityAreas &stored);
    // The bit numbered DensityAreaCount is set in the result whichever boxes are checked.
    TDensityAreas chosen() const { return {m_areas.mask() | 1 << DensityAreaCount, m_least->value()}; }

private:
    void show(const TDensityAreas &areas);

    MaskBoxes m_areas;
    QDoubleSpinBox *m_least = named("MinDensSpin", new QDoubleSpinBox);
};

TDensDlg::TDensDlg(const TSearchEngine &engine, const TDensityAreas &stored)
    : TdlgSimple3(tr("Configure density analysis settings"), tr("Choose parameters for density analysis report"), 3002)
{
    setWindowTitle(tr("Density analysis settings - %1").arg(engine.Name));
    // Each box is entered in m_areas under the number of its area, which is also its bit in the
    // mask.
    const auto box = [this](int area, const char *name, const QString &text, int help) { return helped(help, m_areas.add(area, name, text)); };
    m_least->setRange(0, 100);
    m_least->setSingleStep(0.1);
    m_least->setSuffix(" %");
    m_least->setAccessibleName(tr("Set the minimal density value"));
    setContent(column({
        group(tr("Choose page areas to be analyzed"), column({
            text(tr("Select the page areas to be analyzed for the keyword density.")),
            row({grow(column({box(daTitle, "TitleCB_0", tr("Title"), 3102), box(daMetaKeywords, "MetaKwrdsCB_1", tr("META Keywords"), 3103),
                              box(daMetaDescription, "MetaDescriptionCB_2", tr("META Description"), 3104),
                              box(daHeadings, "HeadingsCB_3", tr("Headings"), 3105), stretch})),
                 grow(column({box(daBody, "BodyCB_4", tr("Body"), 3106), box(daLinks, "LinksCB_5", tr("Links"), 3107),
                              box(daImgAlts, "IMGAltsCB_7", tr("IMG Alts"), 3108), stretch}))})})),
        group(tr("Set the minimal density value"), column({
            text(tr("Do not analyze phrases containing more than one word, with the density lower than:")), row({m_least, stretch})}))}),
        {named("BtnSetDef", zqStSkinCtrls::button(tr("Reset to default"), [this, engine] { show(defaultsOf(engine)); }))});
    // Only now, as setMask counts just the boxes that have been added already.
    show(stored);
}

// Serves both the stored values and the reset button. A reset changes only the controls, so
// cancelling afterwards still leaves the stored settings as they were.
void TDensDlg::show(const TDensityAreas &areas)
{
    // If the mask has none of the boxes' bits, the first box is checked, so at least one area is
    // chosen.
    m_areas.setMask(areas.Areas);
    m_least->setValue(areas.MinDensity);
}

} // namespace

TDensityAreas DensityAreasOf(TANDB &data, int engineIndex, const TSearchEngine &engine)
{
    return data.densityAreas(engineIndex).value_or(defaultsOf(engine));
}

void EditDensityAreas(TANDB &data, int engineIndex, const TSearchEngine &engine)
{
    TDensDlg dialog(engine, DensityAreasOf(data, engineIndex, engine));
    // Settings equal to the engine's are stored as none. The project then goes on using the
    // engine's values through DensityAreasOf, even if those change later.
    if (dialog.exec() == QDialog::Accepted)
        data.setDensityAreas(engineIndex, dialog.chosen() == defaultsOf(engine) ? std::nullopt : std::optional(dialog.chosen()));
}

} // namespace Pagegrader
