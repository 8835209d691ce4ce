/*
 * Keeps the settings for highlighting KEI values, finds the range that a value falls in, and
 * builds the settings pages that edit them. Load reads the stored settings into m_edited and binds
 * the editors to its fields; Save writes m_edited back, so Load has to come first or the defaults
 * are written. The three ranges run from the highest to the lowest, and RangeOf and rangesBox both
 * rely on that order. While the user edits, lowChanged moves neighbouring limits out of the way.
 */
#include "Termhunter/KeywordsConfig.h"
#include "core/Coreinst.h"
#include "core/StoredSettings.h"
#include "platform/objects/Text.h"
#include "zqVaxoNav/SettingsPages.h"
#include <QColorDialog>
#include <QMenu>
#include <QPainter>

namespace Termhunter {

using namespace zqStSkinCtrls;

static const QString Group = QStringLiteral("keywords.config");

// Anything in the top byte marks a colour that isn't one, which covers both DefaultColor and
// WindowColor. Otherwise the lowest byte is red: 0xFFDB9F gives red 0x9F, green 0xDB and blue
// 0xFF.
QColor StoredColor(int color)
{
    return color >> 24 ? QColor() : QColor(color & 0xFF, color >> 8 & 0xFF, color >> 16);
}

std::optional<size_t> THighlight::RangeOf(double kei, bool isSuggestion) const
{
    if (Enabled && (isSuggestion ? Suggestions : Basket)) {
        // The search ends at the first range that is off, so those below it don't count even if
        // they are on. By default only the first is on, and 0.05 gets no range; with the second on
        // too, it misses 0.1, reaches 0.01 and gives 1.
        for (size_t range = 0; range < Ranges.size() && Ranges[range].On; ++range) {
            if (kei >= Ranges[range].Low)
                return range;
        }
    }
    return {};
}

THighlight THighlight::Read()
{
    THighlight settings;
    core::loadSettings(settings, 0, Group);
    return settings;
}

void THighlight::Write() const
{
    core::saveSettings(*this, 0, Group);
    // Posted after saving, so that a listener that reads the settings again finds the new ones.
    core::EventManager()->Channel(ConfigChannel)->Post({}, 0, 1);
}

namespace {

// The least value is also the smallest step, as the editors show three decimals.
constexpr double LeastKei = 0.001, MostKei = 1000;

// The steps grow with the value; from 0.1 the next one down is 0.09.
double stepBelow(double value)
{
    // The limits lie half a thousandth above 1, 0.1 and 0.01, so rounding errors in a double don't
    // change the step. Down from 1 the step is 0.1, down from 0.01 it is 0.001.
    return value > 1.0005 ? 1 : value > 0.1005 ? 0.1 : value > 0.0105 ? 0.01 : LeastKei;
}

class TKeiEdit : public QDoubleSpinBox
{
    void stepBy(int steps) override
    {
        // Goes one step at a time, as the size may change on the way. Going up, the step is taken
        // for a value slightly higher: 0.09 asks for 0.091 and rises by 0.01 to 0.1, while 0.1
        // asks for 0.101 and rises by 0.1 to 0.2.
        for (int left = qAbs(steps); left > 0; --left)
            setValue(steps < 0 ? value() - stepBelow(value()) : value() + stepBelow(value() + LeastKei));
    }
};

// The button keeps a reference to `color` and writes to it on each choice, so the variable must
// outlive the button. `usual` is what the default entry brings back.
QPushButton *colorButton(const QString &caption, int &color, int usual)
{
    const auto menu = new QMenu;
    QPushButton *made = menuButton(caption, menu);
    const auto set = [made, &color](int chosen) {
        color = chosen;
        QPixmap swatch(16, 16);
        swatch.fill(StoredColor(color).isValid() ? StoredColor(color) : Qt::transparent);
        // The frame keeps the swatch visible when the colour is the cell's own and the filling is
        // transparent.
        QPainter(&swatch).drawRect(0, 0, 15, 15);
        made->setIcon(swatch);
    };
    menu->addAction(tr("Default colors"), made, [=] { set(usual); });
    menu->addAction(tr("More colors"), made, [=, &color] {
        // A cancelled dialog gives an invalid colour, and the stored one stays.
        if (const QColor chosen = QColorDialog::getColor(StoredColor(color), made); chosen.isValid())
            set(chosen.red() | chosen.green() << 8 | chosen.blue() << 16);
    });
    set(color);
    return made;
}

class TfrmKeywordsConfig : public zqVaxoNav::TSettingsPages
{
public:
    explicit TfrmKeywordsConfig(QWidget *parent) : TSettingsPages(parent) { setProperty("helpContext", 1008); }
    void Load();
    void Save() const { m_edited.Write(); }

private:
    QWidget *rangesBox();
    void lowChanged(size_t range, double value);

    // The editors refer to its fields, so it is overwritten in place and only after clear has
    // removed the old pages.
    THighlight m_edited;
    std::array<TKeiEdit *, 3> m_lows{};
    std::array<QLabel *, 3> m_highs{};
};

void TfrmKeywordsConfig::Load()
{
    clear();
    m_edited = THighlight::Read();
    QTreeWidgetItem *all = add(tr("Keywords settings"), column({
        text(tr("Keyword Research Tool Settings"), "dialog_header_text"),
        text(tr("These settings allow you to adjust the behavior of the Keyword Suggestion tool for more comfortable use.")),
        text(tr("KEI highlighting"), "bold"),
        text(tr("KEI highlighting is a feature that lets you quickly identify keywords with the highest potential in the list of "
                "suggestions. You can enable and configure KEI highlighting in this section.")),
        stretch}));

    QCheckBox *enabled = named("cbEnableHighlighting", editor(m_edited.Enabled, tr("Enable KEI highlighting in the Keyword Suggestion tool")));
    QWidget *details = named("gbPlanner", panel(column({
        named("cbEnableHighlightingLeft", editor(m_edited.Suggestions, tr("Highlight KEI in the left pane of the “Get Suggestions” tab"))),
        named("cbEnableHighlightingRight", editor(m_edited.Basket, tr("Highlight KEI in the basket")))})));
    QWidget *ranges = rangesBox();
    details->layout()->setContentsMargins(24, 0, 0, 0);
    add(tr("KEI highlighting"),
        column({group(tr("Configure highlighting of Keyword Effectiveness Index in reports"), column({enabled, details})), ranges, stretch}), all);
    for (QWidget *part : {details, ranges}) {
        // Set by hand once, because toggled comes only with a change.
        part->setVisible(m_edited.Enabled);
        connect(enabled, &QCheckBox::toggled, part, &QWidget::setVisible);
    }
}

// Each range holds those below it, so that these go off with it.
QWidget *TfrmKeywordsConfig::rangesBox()
{
    QWidget *lower = nullptr;
    // Starts with the lowest range, so that each panel is there to be put into the one above it.
    for (size_t index = m_lows.size(); index-- > 0;) {
        const auto numbered = [index](const char *name, auto *widget) {
            widget->setObjectName(name + QString::number(index));
            return widget;
        };
        THighlight::TRange &range = m_edited.Ranges[index];
        TKeiEdit *low = m_lows[index] = numbered("edHighlightLow", new TKeiEdit);
        low->setDecimals(3);
        // The ends are staggered to leave room for the neighbours: 0.003 to 1000 for the first
        // range, 0.002 to 999 for the second, 0.001 to 998 for the third.
        low->setRange(LeastKei * double(m_lows.size() - index), MostKei - double(index));
        // Without this, half-typed numbers would already push the neighbours about.
        low->setKeyboardTracking(false);
        low->setValue(range.Low);
        // Connected after the value is set: lowChanged reaches for the range above, whose editor
        // doesn't exist yet.
        connect(low, &QDoubleSpinBox::valueChanged, this, [=, this](double value) { lowChanged(index, value); });
        QWidget *colors = panel(row({
            numbered("clBackground", colorButton(tr("Background Color"), range.Background, THighlight().Ranges[index].Background)),
            numbered("clForeground", colorButton(tr("Font Color"), range.Foreground, DefaultColor)), stretch}));
        colors->layout()->setContentsMargins(24, 0, 0, 4);

        QList<LayoutItem> lines;
        // The highest range has no box to turn it off and no upper limit, so its m_highs entry
        // stays null.
        if (index == 0) {
            lines = {row({tr("Highlight keywords with KEI equal or higher than"), low, stretch}), colors};
        } else {
            m_highs[index] = numbered("lbHighlightHigh", new QLabel);
            QCheckBox *on = numbered("cbHighlightRange", editor(range.On, tr("Highlight keywords with KEI from")));
            enables(on, {low, m_highs[index], colors});
            if (lower)
                enables(on, {lower});
            lines = {row({on, low, m_highs[index], stretch}), colors};
        }
        if (lower)
            lines << lower;
        lower = panel(fill(column(lines)));
    }
    // Called once all three editors exist, to write the upper limits for the first time.
    lowChanged(0, m_lows[0]->value());
    return group(tr("Choose what values to highlight and set up highlighting options"), column({lower}));
}

// The ranges never overlap: the neighbours give way.
void TfrmKeywordsConfig::lowChanged(size_t range, double value)
{
    m_edited.Ranges[range].Low = value;
    // setValue on a neighbour signals its change, which comes back here for that range and so can
    // travel on to the next. If the second limit is raised to 0.2 while the first is 0.1, the
    // first becomes 0.3.
    if (range + 1 < m_lows.size() && m_lows[range + 1]->value() >= value)
        m_lows[range + 1]->setValue(value - stepBelow(value));
    if (range > 0 && m_lows[range - 1]->value() <= value)
        m_lows[range - 1]->setValue(value + stepBelow(value + LeastKei));
    for (size_t below = 1; below < m_lows.size(); ++below)
        m_highs[below]->setText(tr("to %L1").arg(m_lows[below - 1]->value() - LeastKei));
}

using TKeywordsConfig = core::PageConfigurator<TfrmKeywordsConfig>;

} // namespace
} // namespace Termhunter

extern "C" Ref<core::IPluginExtension> CreatePluginConfigurator(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Termhunter::TKeywordsConfig>(helper);
}
