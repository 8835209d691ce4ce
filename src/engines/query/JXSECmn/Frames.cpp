/*
 * Small parts that the tools' windows share. A TJXSEFrame holds on to its database between
 * StartUp() and DeStartUp(), a status bar is built from panels with a picture, a text and perhaps
 * a control, and a chart's switches are kept in the settings under the chart's name.
 */
#include "JXSECmn/Frames.h"
#include "framework/contracts/Profframe.h"
#include "core/Coreinst.h"
#include "core/Fields.h"
#include <QBoxLayout>

using XSvxPack::IXSvxChart;

namespace JXSECmn {

// Saving and loading both go through this list. The endings are part of the stored names, so
// changing one loses what users have set.
constexpr std::array<std::pair<IXSvxChart::Switch, const char *>, 3> keptSwitches{
    {{IXSvxChart::B3D, ".chart.3d"}, {IXSvxChart::BGrids, ".chart.grids"}, {IXSvxChart::BLabels, ".chart.labels"}}};

Ref<Profframe::IProfframe> NewProfframe()
{
    const auto factory = core::manager<Profframe::IProfframeFactory>(u"Profframe"_qs);
    return factory ? factory->CreateFrame() : nullptr;
}

void TJXSEFrame::StartUp(const std::shared_ptr<TFib> &database)
{
    m_database = database;
}

void TJXSEFrame::DeStartUp()
{
    // Gives up the frame's share; the cursor lives on while others hold it.
    m_database.reset();
}

TStatusPanel::TStatusPanel(QWidget *control) : m_picture(new QLabel), m_text(new QLabel)
{
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(4, 0, 4, 0);
    row->addWidget(m_picture);
    row->addWidget(m_text, 1);
    if (control)
        row->addWidget(control, 1);
    m_picture->hide();
    // Beside a control the text stays hidden until SetText() gets one that isn't empty.
    m_text->setVisible(!control);
}

void TStatusPanel::SetText(const QString &text)
{
    m_text->setText(text);
    if (!text.isEmpty())
        m_text->show();
}

void TStatusPanel::SetPicture(const QIcon &picture)
{
    m_picture->setPixmap(picture.pixmap(16));
    m_picture->setVisible(!picture.isNull());
}

TTBXStatusBar::TTBXStatusBar(QWidget *parent) : QStatusBar(parent)
{
    setSizeGripEnabled(false);
}

TStatusPanel *TTBXStatusBar::AddPanel(int stretch, QWidget *control)
{
    m_panels += new TStatusPanel(control);
    addWidget(m_panels.last(), stretch);
    return m_panels.last();
}

void ChartSaveCfg(const IXSvxChart &chart, const QString &name, int clicked)
{
    for (const auto &[which, key] : keptSwitches)
        if (which == clicked)
            core::writeValues(u"Core\\UI"_qs, {{name + QLatin1String(key), chart.GetSwitch(which)}});
}

void ChartLoadCfg(IXSvxChart &chart, const QString &name)
{
    const QVariantMap values = core::readValues(u"Core\\UI"_qs);
    // A switch that was never saved keeps its present state.
    for (const auto &[which, key] : keptSwitches)
        chart.SetSwitch(which, values.value(name + QLatin1String(key), chart.GetSwitch(which)).toBool());
}

} // namespace JXSECmn
