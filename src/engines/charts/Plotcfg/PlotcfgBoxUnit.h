#pragma once
// The page "Charts" of the settings.
#include "PlotwisePack/Plotwise.h"
#include "XSvxPack/XSvxData.h"
#include <QWidget>
#include <functional>

class QComboBox;
class QLabel;
class QPushButton;
class QSpinBox;
class QStackedWidget;
class QTableWidget;
class QTreeWidget;

namespace Plotcfg {

using namespace XSvxPack;

// Edits a copy of the settings, which the preview shows at once.
class TChartsCfgBox : public QWidget
{
public:
    explicit TChartsCfgBox(QWidget *parent = nullptr);
    void LoadFromSettings();
    void SaveToSettings(); // and tells all charts
    void ResetToDefault(); // stored at once

private:
    enum Kind { Bars, Line, Pie, Marked, Statistic }; // what the preview shows
    struct Listed // a theme or palette that ships
    {
        QString description, file;
    };

    QWidget *check(const QString &name, const QString &text, bool &value, QList<QWidget *> enables = {});
    QWidget *number(const QString &name, int low, int high, int step, int &value, const QString &unit = {});
    QWidget *choice(const QString &name, const QStringList &items, int &value);
    void addPage(const QString &caption, Kind kind, const QList<QWidget *> &parts, bool top = false);
    void addOverview(const QString &caption, const QString &text);
    QWidget *pointerGroup(const QString &title, const QString &name, TXSvxSettingsPointer &pointer);
    QWidget *view3DGroup(const QString &name, TXSvxSettingsView3DOptions &options, bool all);
    QWidget *colorsPage();
    QWidget *gradientRow(const QString &name, QColor &color);
    QWidget *picturePage();

    void load(const TXSvxSettings &settings);
    void fillPreview();
    void showKind(Kind kind);
    void refresh();
    void showAll();
    void applyTheme();
    void applyPalette();
    void showPalette();
    void editPaletteColor(int index);

    TXSvxSettings m_settings;
    TXSvxSettings::MarkedSeries m_marked;
    QList<std::function<void()>> m_shown; // each puts one value into its control
    QList<Listed> m_themes, m_palettes;
    QList<Kind> m_kinds; // of the pages
    bool m_loading = false;

    QTreeWidget *m_tree;
    QStackedWidget *m_pages;
    TXVisualChart *m_preview;
    QPushButton *m_reset, *m_animate;
    QWidget *m_gradient, *m_paletteGroup;
    QComboBox *m_theme, *m_palette;
    QSpinBox *m_colorCount;
    QTableWidget *m_colors;
    QLabel *m_picture;
};

} // namespace Plotcfg
