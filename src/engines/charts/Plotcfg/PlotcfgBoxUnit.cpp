/*
 * Builds the settings page for charts: a tree of pages beside the chosen page and a sample chart.
 * The helpers that make boxes tie them by reference to a field of m_settings or of the sample
 * chart: a change by hand writes the field and calls refresh, and a function added to m_shown puts
 * the field into the box. load copies settings in, applyTheme and applyPalette settle the colours,
 * showAll updates the boxes and refresh the chart. SaveToSettings stores the result.
 */
#include "Plotcfg/PlotcfgBoxUnit.h"
#include "XSvxPack/SvxCharts.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/IniFile.h"
#include "platform/system/Responds.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqUtils/ValueFormat.h"
#include <QColorDialog>
#include <QFileDialog>
#include <QHeaderView>
#include <QStackedWidget>
#include <QTableWidget>
#include <QTreeWidget>

namespace Plotcfg {

using zqStSkinCtrls::column, zqStSkinCtrls::fill, zqStSkinCtrls::grow, zqStSkinCtrls::LayoutItem, zqStSkinCtrls::named, zqStSkinCtrls::panel,
    zqStSkinCtrls::row, zqStSkinCtrls::stretch;

namespace {

// A field with an empty label spans both columns, as check boxes do, which bring their own text.
QWidget *form(const QList<std::pair<QString, QWidget *>> &rows)
{
    auto *layout = fill(new QFormLayout);
    // By default the style of the platform decides whether fields grow.
    layout->setFieldGrowthPolicy(QFormLayout::FieldsStayAtSizeHint);
    for (const auto &[label, field] : rows)
        label.isEmpty() ? layout->addRow(field) : layout->addRow(label, field);
    return panel(layout);
}

QGroupBox *group(const QString &title, const QList<std::pair<QString, QWidget *>> &rows)
{
    auto *box = new QGroupBox(title);
    (new QVBoxLayout(box))->addWidget(form(rows));
    return box;
}

// The stretch at the end takes the spare width, so the parts keep their size and stay together at
// the start of the row.
QWidget *inRow(const QList<QWidget *> &parts, Qt::Alignment alignment = Qt::AlignTop)
{
    auto *layout = fill(row({}));
    for (QWidget *part : parts)
        layout->addWidget(part, 0, alignment);
    layout->addStretch();
    return panel(layout);
}

QIcon swatch(const QColor &color)
{
    QPixmap picture(32, 16);
    // An alpha of 0 stands for "no colour" on this page and would leave the icon empty, so it is
    // painted white.
    picture.fill(color.alpha() ? color : QColor(Qt::white));
    return picture;
}

// Reads a numbered list from an ini file: with a Count of 2 and the pattern "Theme_%1", the
// sections Theme_0 and Theme_1 give a description and a file each. A Count that is no number is
// taken as 0 and gives an empty list.
QList<std::pair<QString, QString>> listed(const QString &folder, const QString &file, const QString &list, const QString &section)
{
    QList<std::pair<QString, QString>> found;
    const platform::IniFile ini(folder + '/' + file);
    const int count = ini.value(list, "Count").toInt();
    for (int i = 0; i < count; ++i) {
        const QString name = section.arg(i);
        found.append({ini.value(name, "Description"), folder + '/' + ini.value(name, "FileName")});
    }
    return found;
}

// pointerGroup stores the position in this list: Rectangle is 0, RightTriangle 9. Moving an entry
// changes the meaning of settings that are already saved.
QStringList pointerStyles()
{
    return {tr("Rectangle"), tr("Circle"), tr("Triangle"), tr("DownTriangle"), tr("Cross"),
            tr("DiagCross"), tr("Star"),   tr("Diamond"),  tr("LeftTriangle"), tr("RightTriangle")};
}

QStringList nameAndValue()
{
    return {tr("Name"), tr("Value"), tr("Name and Value")};
}

} // namespace

// The handlers keep a reference to value, which therefore has to live as long as the page. The
// widgets in enables must exist before the call; they can be used only while the box is checked.
QWidget *TChartsCfgBox::check(const QString &name, const QString &text, bool &value, QList<QWidget *> enables)
{
    auto *box = named(name, new QCheckBox(text));
    const auto enable = [enables](bool on) {
        for (QWidget *widget : enables)
            widget->setEnabled(on);
    };
    connect(box, &QCheckBox::toggled, this, [this, &value, enable](bool on) {
        value = on;
        enable(on);
        refresh();
    });
    // setChecked sends no signal if the box already has that state, so the dependent widgets are
    // switched here as well. Otherwise a box that is unchecked from the start would leave them
    // enabled.
    m_shown.append([&value, box, enable] {
        box->setChecked(value);
        enable(value);
    });
    return box;
}

QWidget *TChartsCfgBox::number(const QString &name, int low, int high, int step, int &value, const QString &unit)
{
    auto *box = named(name, new QSpinBox);
    // Comes before the connection: a range from 270 to 360 moves the new box from 0 to 270, and
    // the handler would write that into value.
    box->setRange(low, high);
    box->setSingleStep(step);
    box->setSuffix(unit);
    connect(box, &QSpinBox::valueChanged, this, [this, &value](int number) {
        value = number;
        refresh();
    });
    m_shown.append([&value, box] { box->setValue(value); });
    return box;
}

// value holds the position in items, counted from 0, so it doesn't depend on the language of the
// texts.
QWidget *TChartsCfgBox::choice(const QString &name, const QStringList &items, int &value)
{
    auto *box = named(name, new QComboBox);
    // The first item added becomes the current one. With the signal already connected, that would
    // write 0 into value.
    box->addItems(items);
    connect(box, &QComboBox::currentIndexChanged, this, [this, &value](int index) {
        value = index;
        refresh();
    });
    m_shown.append([&value, box] { box->setCurrentIndex(value); });
    return box;
}

QWidget *TChartsCfgBox::pointerGroup(const QString &title, const QString &name, TXSvxSettingsPointer &pointer)
{
    // Both are made before the "Visible" box, which takes them as the widgets that it switches.
    QWidget *style = choice(name + "Style", pointerStyles(), pointer.style),
            *size = number(name + "Size", 1, 100, 1, pointer.size);
    return group(title, {{{}, check(name + "Visible", tr("Visible"), pointer.visible, {style, size})},
                         {tr("Style:"), style},
                         {tr("Size:"), size}});
}

// With all, the page also offers an orthogonal view, which has an angle of its own and does
// without perspective, rotation and elevation. The charts without it get a simpler form, where "3D
// view" alone switches everything.
QWidget *TChartsCfgBox::view3DGroup(const QString &name, TXSvxSettingsView3DOptions &options, bool all)
{
    TXView3DOptions &view = options.view;
    const auto angle = [&](const char *part, int low, int high, int &value) { return number(name + part, low, high, 5, value); };
    QWidget *percent = number(name + "Percent", 1, 100, 5, options.chart3DPercent, " %");
    QWidget *zoom = number(name + "Zoom", 2, 500, 5, view.zoom, " %");
    QWidget *x = angle("OffsetX", -1000, 1000, view.horizOffset), *y = angle("OffsetY", -1000, 1000, view.vertOffset);
    QWidget *rotation = angle("Rotation", 0, 360, view.rotation), *elevation = angle("Elevation", 270, 360, view.elevation);
    QList<std::pair<QString, QWidget *>> left{
        {tr("3D %:"), percent}, {tr("Zoom:"), zoom}, {tr("Offset X:"), x}, {tr("Offset Y:"), y}};
    QList<std::pair<QString, QWidget *>> right{{tr("Rotation:"), rotation}, {tr("Elevation:"), elevation}};
    if (all) {
        QWidget *perspective = angle("Perspective", 0, 200, view.perspective),
                *direction = angle("Angle", 0, 180, view.orthoAngle);
        auto *orthogonal = static_cast<QCheckBox *>(check(name + "Orthogonal", tr("Orthogonal"), view.orthogonal));
        // In 3D with "Orthogonal" on, only the angle can be set; with it off, only perspective,
        // rotation and elevation. When flat, none of the four.
        const auto enable = [=, &options] {
            direction->setEnabled(options.view3D && options.view.orthogonal);
            for (QWidget *turned : {perspective, rotation, elevation})
                turned->setEnabled(options.view3D && !options.view.orthogonal);
        };
        // Qt calls handlers in the order of their connection. The one from check has already
        // written the new state when this one reads options.
        connect(orthogonal, &QCheckBox::toggled, this, enable);
        // Needed in showAll too, as stored settings may leave both boxes as they are and so send
        // no signal.
        m_shown.append(enable);
        right =
            QList<std::pair<QString, QWidget *>>{{{}, orthogonal}, {tr("Angle:"), direction}, {tr("Perspective:"), perspective}} +
            right;
        // Rotation, elevation, perspective and angle are left to enable. If they were in this
        // list, showAll would end by switching them all on in 3D, because the entry of this box in
        // m_shown comes after that of enable.
        auto *on = static_cast<QCheckBox *>(
            check(name + "View3D", tr("3D view"), options.view3D, {percent, orthogonal, zoom, x, y}));
        connect(on, &QCheckBox::toggled, this, enable);
        left.prepend({{}, on});
    } else {
        left.prepend({{}, check(name + "View3D", tr("3D view"), options.view3D, {percent, zoom, rotation, elevation, x, y})});
    }
    return inRow({form(left), form(right)});
}

// One colour of the gradient: the check box says whether it is used, the button shows and changes
// it. Switching it off stores NoColor, so the former colour is gone, and switching it on again
// starts with look::Paper.
QWidget *TChartsCfgBox::gradientRow(const QString &name, QColor &color)
{
    // The colour lives in the preview's theme.
    auto *on = named(name + "On", new QCheckBox);
    auto *button = named(name, new QPushButton);
    const auto show = [=, &color] {
        // Unblocked, checking the box for a colour that a theme has brought would call set and
        // replace that colour with look::Paper.
        const QSignalBlocker blocker(on);
        on->setChecked(color.alpha() > 0);
        button->setEnabled(color.alpha() > 0);
        button->setIcon(swatch(color));
    };
    const auto set = [=, this, &color](const QColor &chosen) {
        color = chosen;
        // The colour has changed in the chart; colorTheme is the copy in the settings and has to
        // follow.
        m_settings.colorTheme = SaveTheme(std::as_const(*m_preview).Chart());
        show();
        refresh();
    };
    connect(on, &QCheckBox::toggled, this, [=](bool checked) { set(checked ? QColor(look::Paper) : NoColor); });
    connect(button, &QPushButton::clicked, this, [=, this, &color] {
        // A cancelled dialog returns an invalid colour, and the old one stays.
        if (const QColor chosen = QColorDialog::getColor(color, this); chosen.isValid())
            set(chosen);
    });
    m_shown.append(show);
    return inRow({on, button}, Qt::AlignVCenter);
}

QWidget *TChartsCfgBox::colorsPage()
{
    // Fills the box and the list in the same order, so that an index in the box is also one in
    // known, and known.size() means "Custom...". With five files, 0 to 4 are files and 5 is
    // custom; without files, custom is 0.
    const auto list = [](QComboBox *box, QList<Listed> &known, const QList<std::pair<QString, QString>> &found) {
        for (const auto &[description, file] : found) {
            known.append({description, file});
            box->addItem(description);
        }
        box->addItem(tr("Custom..."));
    };
    m_theme = named("cbColorScheme", new QComboBox);
    m_palette = named("cbSeriesScheme", new QComboBox);
    // Filled before the signals are connected, since the first item added becomes current and
    // applyTheme would run before the groups below exist.
    list(m_theme, m_themes, listed(GetThemesPath(), "Themes.ini", "ChartThemes", "Theme_%1"));
    list(m_palette, m_palettes, listed(GetPalettesPath(), "Palettes.ini", "ChartPalettes", "Pal_%1"));
    connect(m_theme, &QComboBox::currentIndexChanged, this, &TChartsCfgBox::applyTheme);
    connect(m_palette, &QComboBox::currentIndexChanged, this, [this] { // a listed theme would bring back its own palette when it is loaded
        // applyTheme is called directly, since the theme box may already stand on "Custom..." and
        // would then send no signal. Blocking keeps it from running twice if it doesn't.
        const QSignalBlocker blocker(m_theme);
        m_theme->setCurrentIndex(int(m_themes.size()));
        applyTheme();
    });

    // The gradient runs upwards, so its end is what people see first.
    TXGradient &gradient = m_preview->Chart().gradient;
    m_gradient = group(tr("Chart gradient colors"), {{tr("Start color:"), gradientRow("pickStart", gradient.end)},
                                                     {tr("Middle color:"), gradientRow("pickMiddle", gradient.middle)},
                                                     {tr("End color:"), gradientRow("pickEnd", gradient.start)}});
    m_colorCount = named("edPaletteCount", new QSpinBox);
    // 0 lets showPalette show an empty palette. When somebody enters it, the handler sets 1
    // instead, and the signal from that does the work.
    m_colorCount->setRange(0, 256);
    m_colorCount->setKeyboardTracking(false); // on the way to 12 colours, 1 would drop the others
    connect(m_colorCount, &QSpinBox::valueChanged, this, [this](int count) {
        if (count < 1)
            return m_colorCount->setValue(1);
        // New colours are black and go to the end: from 10 to 12 adds two. From 12 to 4 keeps the
        // first four, and the others are lost.
        QList<QColor> &palette = m_preview->Chart().palette;
        while (palette.size() < count)
            palette.append(Qt::black);
        palette.resize(count);
        showPalette();
        m_settings.colorTheme = SaveTheme(std::as_const(*m_preview).Chart());
        refresh();
    });
    // The 8 columns are built into the index below, where row 1, column 2 is colour 10, and into
    // showPalette.
    m_colors = named("PaletteGrid", new QTableWidget(0, 8));
    m_colors->horizontalHeader()->hide();
    m_colors->verticalHeader()->hide();
    m_colors->horizontalHeader()->setDefaultSectionSize(28);
    m_colors->horizontalHeader()->setMinimumSectionSize(28);
    m_colors->verticalHeader()->setDefaultSectionSize(24);
    // High enough for two rows, which is 16 colours; the rest is reached by scrolling.
    m_colors->setFixedSize(8 * 28 + 20, 2 * 24 + 4);
    m_colors->setEditTriggers(QAbstractItemView::NoEditTriggers);
    m_colors->setSelectionMode(QAbstractItemView::NoSelection);
    connect(m_colors, &QTableWidget::cellDoubleClicked, this,
            [this](int row, int column) { editPaletteColor(row * 8 + column); });
    m_paletteGroup = group(
        tr("Chart series colors"),
        {{tr("Colors:"), inRow({m_colorCount, new QLabel(tr("(Double-click to edit)"))}, Qt::AlignVCenter)}, {{}, m_colors}});
    return panel(fill(column({inRow({form({{tr("Color scheme:"), m_theme}}), form({{tr("Series scheme:"), m_palette}})}),
                              inRow({m_gradient, m_paletteGroup})})));
}

QWidget *TChartsCfgBox::picturePage()
{
    TXBackImage &image = m_settings.backImage;
    m_picture = named("BackImage", new QLabel);
    m_picture->setFixedSize(120, 76);
    m_picture->setAlignment(Qt::AlignCenter);
    m_picture->setFrameShape(QFrame::StyledPanel);
    auto *load = named("btnLoadImage", new QPushButton(tr("Load image"))),
         *remove = named("btnRemoveImage", new QPushButton(tr("Remove image")));
    QWidget *mode = choice("cbImageMode", {tr("Center"), tr("Stretch"), tr("Tile")}, image.mode);
    QWidget *inside = check("cbImageInside", tr("Inside the chart"), image.isInside);
    // A label holds either a picture or a text, and setting one drops the other. The empty pixmap
    // therefore comes first, then the text.
    const auto show = [=, this, &image] {
        m_picture->setPixmap(image.picture.isNull() ? QPixmap()
                                                    : QPixmap::fromImage(image.picture.scaled(
                                                          m_picture->size(), Qt::KeepAspectRatio, Qt::SmoothTransformation)));
        if (image.picture.isNull())
            m_picture->setText(tr("No picture"));
        remove->setEnabled(!image.picture.isNull());
    };
    connect(load, &QPushButton::clicked, this, [=, this, &image] {
        const QString name = QFileDialog::getOpenFileName(
            this, {}, platform::dialogStart(),
            tr("All (*.gif *.png *.jpg *.jpeg *.bmp);;GIF (*.gif);;PNG (*.png);;JPEG (*.jpg *.jpeg);;Bitmap (*.bmp);;All files (*)"));
        if (name.isEmpty())
            return;
        // Read and checked before image is touched, so a file that can't be read leaves the
        // current picture in place.
        const QImage picture(name);
        if (picture.isNull())
            throw Exception(tr("%1 holds no picture that can be read.").arg(name));
        // Wider than any chart. A photo as it comes from the camera would hold up each saving for many seconds.
        constexpr int most = 1600;
        // 4000 by 3000 becomes 1600 by 1200. A picture with neither side above the limit stays as
        // it is.
        image.picture = std::max(picture.width(), picture.height()) > most
            ? picture.scaled(most, most, Qt::KeepAspectRatio, Qt::SmoothTransformation) : picture;
        // This changes the field without its check box, so showAll has to update the box and the
        // widgets that depend on it. Since showAll holds refresh back, that is called afterwards.
        image.active = true;
        showAll();
        refresh();
    });
    connect(remove, &QPushButton::clicked, this, [=, this, &image] {
        // The active flag stays as it was; only loading a picture sets it here.
        image.picture = {};
        show();
        refresh();
    });
    m_shown.append(show);
    return inRow(
        {m_picture, form({{{}, load}, {{}, remove}}),
         form(
             {{{}, check("cbImageActive", tr("Active"), image.active, {mode, inside})}, {tr("Position:"), mode}, {{}, inside}})});
}

// Pages and m_kinds grow together, so one number serves for both, and the tree item carries it. A
// page that isn't top goes below the last top item, so its overview has to be added first.
void TChartsCfgBox::addPage(const QString &caption, Kind kind, const QList<QWidget *> &parts, bool top)
{
    m_pages->addWidget(panel(fill(column(QList<LayoutItem>(parts.begin(), parts.end()) + QList{stretch}))));
    m_kinds.append(kind);
    QTreeWidgetItem *parent = top ? nullptr : m_tree->topLevelItem(m_tree->topLevelItemCount() - 1);
    auto *item = parent ? new QTreeWidgetItem(parent, {caption}) : new QTreeWidgetItem(m_tree, {caption});
    item->setData(0, Qt::UserRole, m_pages->count() - 1);
    if (top) {
        QFont font = item->font(0);
        font.setBold(true);
        item->setFont(0, font);
    }
}

void TChartsCfgBox::addOverview(const QString &caption, const QString &text)
{
    auto *label = new QLabel(text);
    label->setWordWrap(true);
    // The sample chart is hidden on overviews, so Bars only keeps m_kinds in step with the pages.
    addPage(caption, Bars, {label}, true);
}

TChartsCfgBox::TChartsCfgBox(QWidget *parent) : QWidget(parent)
{
    m_tree = named("NavTree", new QTreeWidget);
    m_tree->setAccessibleName(tr("Pages"));
    m_tree->setHeaderHidden(true);
    m_tree->setRootIsDecorated(false);
    m_tree->setItemsExpandable(false);
    m_tree->setFixedWidth(168);
    m_reset = named("btnReset", new QPushButton(tr("Reset to default")));
    m_pages = named("Pages", new QStackedWidget);
    m_preview = named("PreviewChart", new TXVisualChart);
    m_preview->setMinimumSize(380, 200);
    QSizePolicy policy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    policy.setRetainSizeWhenHidden(true); // the overviews stay at the top
    m_preview->setSizePolicy(policy);
    // refresh needs the series in m_marked, so they are made before the tree gets its current item
    // at the end, which brings the first refresh.
    fillPreview();

    TXSvxSettings &s = m_settings;
    addOverview(tr("Chart settings"),
                tr("How all charts look: their colors, legend, hints and labels, a picture behind them, and what is printed."));
    {
        // These widgets are made ahead of the form because the check box "Use animation" takes
        // them as the ones that it switches.
        QWidget *single = check("cbOneByOne", tr("One-by-one animation"), s.animateOneByOne);
        QWidget *speed = number("edSpeed", 1, 100, 5, s.animationSteps);
        // The label "Duration:" belongs to the row with the button, not to the spin box, which
        // needs a name of its own for screen readers.
        speed->setAccessibleName(tr("Duration"));
        m_animate = named("btnAnimate", new QPushButton(tr("&Preview")));
        QWidget *text = check("cbAntiAliasText", tr("Anti-alias text"), s.antiAliasText);
        addPage(tr("General"), Bars,
                {inRow({form({{{}, check("cbAntiAlias", tr("Anti-alias"), s.antiAlias)},
                              {{}, text},
                              {{}, check("cbBorders", tr("Show shape borders"), s.shapeBorders)}}),
                        form({{{}, check("cbAnimation", tr("Use animation"), s.animation, {single, speed, m_animate})},
                              {{}, single},
                              {tr("Duration:"), inRow({speed, m_animate}, Qt::AlignVCenter)}})})});
    }
    addPage(tr("Colors"), Bars, {colorsPage()});
    QWidget *alignment = choice("cbLegendAlignment", {tr("Bottom"), tr("Left"), tr("Right"), tr("Top")}, s.legendAlignment);
    QWidget *legendStyle = choice("cbLegendStyle", nameAndValue(), s.legendStyle);
    addPage(tr("Legend"), Bars, {form({{{}, check("cbLegend", tr("Show legend"), s.legendActive, {alignment, legendStyle})},
                                       {tr("Alignment:"), alignment}, {tr("Legend style:"), legendStyle}})});
    QWidget *hintStyle = choice("cbHintStyle", nameAndValue(), s.hintStyle),
            *labelStyle = choice("cbLabelStyle", nameAndValue(), s.labelsStyle);
    addPage(tr("Hints and labels"), Bars,
            {inRow({form({{{}, check("cbHints", tr("Show series hints"), s.hintVisible, {hintStyle})},
                          {tr("Hint style:"), hintStyle}}),
                    form({{{}, check("cbLabels", tr("Show series labels"), s.labelsVisible, {labelStyle})},
                          {tr("Label style:"), labelStyle}})})});
    addPage(tr("Background image"), Bars, {picturePage()});
    addPage(tr("Printing"), Bars, {check("cbHideShadows", tr("Hide shadows"), s.printHideShadow),
                                   check("cbPrintBackground", tr("Print chart background"), s.printBackGround),
                                   check("cbMonochrome", tr("Monochrome printing"), s.printMonochrome)});
    addOverview(tr("Series settings"),
                tr("How each kind of series looks, and the lines that charts compute: trend and average."));
    addPage(tr("Line"), Line, {inRow({form({{tr("Line height:"), number("edLineHeight", 0, 100, 5, s.series.lineHeight)}}),
                                      pointerGroup(tr("Pointer"), "Line", s.series.linePointer)})});
    // Stored by position, as the pointer styles are: RectGradient is 6.
    const QStringList barStyles{tr("Rectangle"), tr("Pyramid"), tr("InvPyramid"),   tr("Cylinder"),
                                tr("Ellipse"),   tr("Arrow"),   tr("RectGradient"), tr("Cone"),
                                tr("SlantCube"), tr("Diamond"), tr("InvArrow"),     tr("InvCone")};
    addPage(tr("Bar"), Bars,
            {form({{tr("Style:"), choice("cbBarStyle", barStyles, s.series.barStyle)},
                   {tr("Transparency:"), number("edTransparency", 0, 100, 5, s.series.barTransparency, " %")}})});
    addPage(tr("Pie"), Pie,
            {inRow({form({{tr("Donut width:"), number("edDonut", 0, 100, 5, s.series.donutPercent, " %")},
                          {{}, check("cbPieGradient", tr("Gradient"), s.series.pieGradient)},
                          {{}, check("cbPieFocus", tr("Emphasize sector on mouse-over"), s.series.pieFocus)}}),
                    group(tr("Shadow"), {{tr("Horizontal:"), number("edShadowX", 0, 100, 5, s.series.pieShadowHorz)},
                                         {tr("Vertical:"), number("edShadowY", 0, 100, 5, s.series.pieShadowVert)}})})});
    addPage(tr("Average/Maximum"), Marked, {inRow({pointerGroup(tr("Current"), "Current", s.series.current),
                                                   pointerGroup(tr("Average"), "Average", s.series.average),
                                                   pointerGroup(tr("Maximum"), "Maximum", s.series.maximum)})});
    const auto points = [&](const char *name, int high, int &value) {
        auto *box = static_cast<QSpinBox *>(number(name, 0, high, 1, value, tr(" points")));
        // Shown in place of the number when the box is at its minimum, here 0.
        box->setSpecialValueText(tr("all points"));
        return box;
    };
    QWidget *day = points("edDay", 12, s.series.avgDay), *week = points("edWeek", 3, s.series.avgWeek);
    QWidget *month = points("edMonth", 15, s.series.avgMonth), *year = points("edYear", 6, s.series.avgYear);
    addPage(tr("Statistics"), Statistic,
            {inRow({check("cbTrend", tr("Trend enabled"), s.series.trend),
                    group(tr("Average"), {{{}, check("cbAvg", tr("Enabled"), s.series.avg, {day, week, month, year})},
                                          {{},
                                           inRow({form({{tr("Day:"), day}, {tr("Week:"), week}}),
                                                  form({{tr("Month:"), month}, {tr("Year:"), year}})})}})})});
    addOverview(tr("3D settings"),
                tr("Charts are flat unless you turn on their 3D view here, or with the button \"3D\" of a chart."));
    addPage(tr("Bar, line, points"), Bars, {view3DGroup("Bar", s.barLinePoint3D, true)});
    // Without the orthogonal view, angle and perspective.
    addPage(tr("Pie"), Pie, {view3DGroup("Pie", s.pie3D, false)});
    // Users can't unfold the branches, so the pages below the overviews would otherwise stay out
    // of sight.
    m_tree->expandAll();

    setLayout(row({column({m_tree, m_reset}), grow(column({m_pages, grow(m_preview)}))}));
    // Keeps the pages from growing beyond the height they need, and leaves the rest to the
    // preview.
    m_pages->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);

    connect(m_tree, &QTreeWidget::currentItemChanged, this, [this](QTreeWidgetItem *item) {
        const int page = item->data(0, Qt::UserRole).toInt();
        // Has to precede showKind, because refresh asks m_pages which page is in view.
        m_pages->setCurrentIndex(page);
        // Only overviews have no parent.
        m_preview->setVisible(item->parent());
        showKind(m_kinds[page]);
    });
    connect(m_reset, &QPushButton::clicked, this, &TChartsCfgBox::ResetToDefault);
    connect(m_animate, &QPushButton::clicked, this, [this] {
        // Stopping changes neither the button nor the tree here; the handler of AnimationFinished
        // does that.
        if (m_preview->IsAnimatedNow())
            return m_preview->StopAnimation();
        m_animate->setText(tr("&Stop"));
        // Neither the page nor all the settings can be exchanged while the animation runs.
        m_tree->setEnabled(false);
        m_reset->setEnabled(false);
        m_preview->StartAnimation();
    });
    connect(m_preview, &TXVisualChart::AnimationFinished, this, [this] {
        m_animate->setText(tr("&Preview"));
        m_tree->setEnabled(true);
        m_reset->setEnabled(true);
    });
    // Comes after the connections, since it is the handler above that shows the first page and
    // draws the preview.
    m_tree->setCurrentItem(m_tree->topLevelItem(0));
}

// The names are fixed and not translated, because showKind looks for "Pie", "Line" and "Current".
// The order counts as well: refresh expects the line right before "Current", and "Average" and
// "Maximum" after it.
void TChartsCfgBox::fillPreview()
{
    TXChart &chart = m_preview->Chart();
    chart.title.text = tr("Preview");
    const double first = zqUtils::ToDays(QDate(2005, 5, 1).startOfDay());
    TXAxis &bottom = chart.axes.bottom;
    bottom.automatic = false;
    bottom.SetDateTimeStep(OneDay);
    // Eight days, May 1 to 8, for the eight values that each series but the pie has.
    bottom.SetMaxDate(first + 7);
    bottom.SetMinDate(first);
    bottom.dateTimeFormat = "ddd";
    const auto add = [&](TXSeries &series, const QString &name, const QString &title, std::initializer_list<int> values) {
        series.name = name;
        series.title = title;
        // A pie has parts instead of dates. The first is "Part 1", as points is still empty when
        // its label is made.
        series.xDateTime = !dynamic_cast<TXPieSeries *>(&series);
        for (const int value : values)
            series.AddXY(first + double(series.points.size()), value,
                         series.xDateTime ? QString() : tr("Part %1").arg(series.points.size() + 1));
        return series.weak_from_this();
    };
    const auto summary = [](const std::weak_ptr<TXSeries> &series, const QString &text) { series.lock()->summaryValue = text; };
    // The summaries are fixed texts that agree with the values: 62 + 70 + 74 + 71 + 80 + 66 + 42 +
    // 35 is 500. A changed value needs a changed text.
    summary(add(chart.NewSeries<TXBarSeries>(), "USABar", tr("USA"), {62, 70, 74, 71, 80, 66, 42, 35}), "500");
    summary(add(chart.NewSeries<TXBarSeries>(), "UKBar", tr("UK"), {38, 41, 40, 46, 45, 39, 28, 23}), "300");
    summary(add(chart.NewSeries<TXBarSeries>(), "DifferentBar", tr("Different"), {20, 18, 23, 21, 24, 19, 14, 11}),
            tr("150 (combined value)"));
    add(chart.NewSeries<TXPieSeries>(), "Pie", tr("Pie"), {48, 27, 14, 8, 6});
    add(chart.NewSeries<TXLineSeries>(), "Line", tr("Line"), {48, 52, 50, 58, 63, 61, 70, 74});
    m_marked.current = add(chart.NewSeries<TXPointsSeries>(), "Current", tr("Current"), {30, 34, 31, 40, 44, 39, 47, 51});
    m_marked.average = add(chart.NewSeries<TXPointsSeries>(), "Average", tr("Average"), {40, 41, 41, 43, 44, 44, 46, 47});
    m_marked.maximum = add(chart.NewSeries<TXPointsSeries>(), "Maximum", tr("Maximum"), {58, 60, 62, 61, 66, 69, 70, 74});
    // The one series that showKind leaves on the page "Statistics".
    chart.statistic.trend.appliesTo = chart.statistic.avg.appliesTo = m_marked.current;
}

// Bars and Marked choose by type and show three series each; the other kinds choose by name and
// show one.
void TChartsCfgBox::showKind(Kind kind)
{
    TXChart &chart = m_preview->Chart();
    for (int i = 0; i < chart.SeriesCount(); ++i) {
        TXSeries &series = chart.Series(i);
        series.active = kind == Bars   ? bool(dynamic_cast<TXBarSeries *>(&series))
                        : kind == Pie  ? series.name == "Pie"
                        : kind == Line ? series.name == "Line"
                        : kind == Marked ? bool(dynamic_cast<TXPointsSeries *>(&series))
                                         : series.name == "Current";
    }
    refresh();
}

void TChartsCfgBox::refresh()
{
    // While showAll fills the boxes, each of them may call this; its callers refresh once
    // afterwards.
    if (m_loading)
        return;
    TXChart &chart = m_preview->Chart();
    // Comes first, so that it can't undo what the steps below adapt to the page in view. With
    // "Current" at index 5, the loop starts with the line at 4: line and "Current" get colour 0,
    // "Average" 1, "Maximum" 2. Where the palette is too short, value gives an invalid colour.
    m_settings.ApplyProps(chart, &m_marked);
    // Each preview starts with the palette's first color.
    for (int first = chart.IndexOf(*m_marked.current.lock()), i = first - 1; i < chart.SeriesCount(); ++i)
        chart.Series(i).graphicProps.color = chart.palette.value(qMax(0, i - first));
    // Switched off in the chart but not in m_settings, so the user's choice is kept.
    if (m_kinds.value(m_pages->currentIndex()) != Statistic)
        chart.statistic.trend.enabled = chart.statistic.avg.enabled = false;
    // Only this page shows the chart as it will be printed.
    if (m_pages->currentWidget()->findChild<QWidget *>("cbMonochrome"))
        m_settings.PrepareForPrinting(chart);
    else
        TXSvxSettings::RestoreForScreen(chart);
}

void TChartsCfgBox::showAll()
{
    // Filling a box sends its signal, and the handler writes the same field again, which does no
    // harm. The flag only holds back the redrawing.
    m_loading = true;
    for (const auto &show : std::as_const(m_shown))
        show();
    m_loading = false;
}

// Runs when either box changes by hand and at the end of load. It reads the theme from its file,
// chooses the palette that goes with it and leaves the rest to applyPalette.
void TChartsCfgBox::applyTheme()
{
    const int index = m_theme->currentIndex();
    const bool custom = index >= m_themes.size();
    m_gradient->setVisible(custom);
    m_paletteGroup->setVisible(custom);
    m_settings.colorThemeIndex = custom ? TXSvxSettings::Custom : index;
    // Has to precede applyPalette, or the palette of the theme would replace the one chosen there.
    if (!custom)
        LoadTheme(m_preview->Chart(), platform::readFile(m_themes[index].file));
    if (!custom) { // the first theme goes with the first palette, the others bring their own
        // Unblocked, the palette box would set the theme to "Custom...". For theme 0 it goes to
        // palette 0, whose file applyPalette then loads; for theme 3 it goes to "Custom...", and
        // the colours from the theme's file stay.
        const QSignalBlocker blocker(m_palette);
        m_palette->setCurrentIndex(index == 0 && !m_palettes.isEmpty() ? 0 : int(m_palettes.size()));
    }
    applyPalette();
}

void TChartsCfgBox::applyPalette()
{
    const int index = m_palette->currentIndex();
    const bool custom = index >= m_palettes.size();
    // The grid is there only when both boxes stand on "Custom...", so an edited colour never
    // belongs to a listed theme.
    m_paletteGroup->setVisible(custom && m_settings.colorThemeIndex == TXSvxSettings::Custom);
    if (!custom)
        m_preview->Chart().palette = LoadPalette(platform::readFile(m_palettes[index].file));
    // The palette's index counts only beside a custom theme: palette 2 is then stored as 2, but
    // palette 0 beside theme 0 as Custom, since applyTheme chooses it again.
    m_settings.seriesPaletteIndex = custom || m_settings.colorThemeIndex != TXSvxSettings::Custom ? TXSvxSettings::Custom : index;
    // Taken after the palette has been loaded, so that the theme contains it.
    m_settings.colorTheme = SaveTheme(std::as_const(*m_preview).Chart());
    showPalette();
    showAll();
    refresh();
}

void TChartsCfgBox::showPalette()
{
    const QList<QColor> &palette = std::as_const(*m_preview).Chart().palette;
    // Unblocked, setValue would run the handler of the box, which calls this method again.
    const QSignalBlocker blocker(m_colorCount);
    m_colorCount->setValue(int(palette.size()));
    // Rounded up to whole rows: 8 colours take one, 9 take two.
    m_colors->setRowCount(int(palette.size() + 7) / 8);
    // Cells in rows that remain would keep their colours: going from 10 to 9, the tenth would
    // still be seen.
    m_colors->clearContents();
    for (int i = 0; i < palette.size(); ++i) {
        auto *cell = new QTableWidgetItem;
        cell->setBackground(palette[i]);
        cell->setToolTip(palette[i].name());
        m_colors->setItem(i / 8, i % 8, cell);
    }
}

void TChartsCfgBox::editPaletteColor(int index)
{
    QList<QColor> &palette = m_preview->Chart().palette;
    // The last row may have cells without a colour: with 10 colours, row 1, column 5 is number 13.
    if (index >= palette.size())
        return;
    const QColor color = QColorDialog::getColor(palette[index], this);
    if (!color.isValid())
        return;
    palette[index] = color;
    // The palette no longer matches a file. If the box stayed on a listed one, applyPalette would
    // load that file over the new colour.
    const QSignalBlocker blocker(m_palette);
    m_palette->setCurrentIndex(int(m_palettes.size()));
    applyPalette();
}

void TChartsCfgBox::LoadFromSettings()
{
    load(SvxChartSettings());
}

void TChartsCfgBox::load(const TXSvxSettings &settings)
{
    // Assigned to the same object, so the references held by the boxes stay valid.
    m_settings = settings;
    TXChart &chart = m_preview->Chart();
    // These colours last if the theme is custom; a listed one is read again from its file by
    // applyTheme. A listed palette replaces the series colours in either case.
    m_settings.colorTheme.isEmpty() ? DefaultTheme(chart) : LoadTheme(chart, m_settings.colorTheme);
    const int theme = m_settings.colorThemeIndex, palette = m_settings.seriesPaletteIndex;
    {
        // Otherwise applyTheme could run with only one of the boxes set, and the palette box would
        // turn the theme to "Custom...".
        const QSignalBlocker themes(m_theme), palettes(m_palette);
        // An index beyond the list ends at "Custom...": with five themes, 9 becomes 5.
        m_theme->setCurrentIndex(qBound(0, theme, int(m_themes.size())));
        m_palette->setCurrentIndex(qBound(0, palette, int(m_palettes.size())));
    }
    applyTheme();
}

void TChartsCfgBox::SaveToSettings()
{
    // The colours are edited in the chart, so the theme is taken from there once more before
    // saving.
    m_settings.colorTheme = SaveTheme(std::as_const(*m_preview).Chart());
    SaveChartSettings(m_settings);
}

void TChartsCfgBox::ResetToDefault()
{
    load({});
    // Stored at once, without waiting for the host to call Save.
    SaveToSettings();
}

} // namespace Plotcfg
