#pragma once
// Reads of style sheets what tells whether a text can be seen: its colors and its size. It knows selectors of tags, classes and
// ids, also in lists and below one another. What depends on anything else it doesn't guess at: it sets ColorsInDoubt.
#include <QMap>
#include <QStringList>
#include <optional>
#include <vector>

namespace Gradecore {

// Red in the high byte.
using TColor = quint32;
constexpr TColor UnknownColor = 0x1000000; // a picture, a variable, a tint: equal to none
constexpr TColor InheritedColor = 0x2000000; // also a background that lets the one behind show
std::optional<TColor> ColorToInt(QStringView text); // none: it is no color

struct TCSSDeclaration
{
    enum Property {
        Color, Background,
        BackgroundImage, // 1: there is one
        Outline,         // 1: a shadow or stroke sets the letters off, or nothing shows as yet
        Lifted,          // 1: it lies above or below other elements
        Tiny,            // 1: the font is smaller than 4 pixels or points
        PropertyCount
    };
    Property Name;
    quint32 Value;
    bool Important = false;
};
using TCSSDeclarations = QList<TCSSDeclaration>; // shared by the selectors of a list
TCSSDeclarations ParseDeclarations(QStringView text); // of a rule or a style attribute

struct TCSSStep // "div.wide#top"
{
    QString TagName{}, Id{}; // the name in lower case
    QStringList Classes{};
    bool IsChild = false; // of the step before, not just below it
};

struct TCSSClassItem
{
    std::vector<TCSSStep> Selector;
    int Specificity = 0;
    TCSSDeclarations Declarations;
};

class TCSSParser
{
public:
    explicit TCSSParser(QMap<QString, QString> sheets = {}) : m_sheets(std::move(sheets)) {} // by their addresses

    // Both add to what is there.
    void Parse(const QString &text, const QString &address, const QString &media = {});
    void Import(const QString &address, const QString &media = {});

    std::vector<TCSSClassItem> Classes; // in their order, one for each selector of a list
    QStringList Missing;                // sheets that were asked for and aren't there
    bool ColorsInDoubt = false;

private:
    enum Scope { Applies, Uncertain, Never };
    static Scope scopeOf(QStringView media, Scope outer);
    void importSheet(const QString &address, Scope scope, int depth);
    void parseRules(QStringView text, const QString &address, Scope scope, int depth);
    void parseAtRule(QStringView head, QStringView block, const QString &address, Scope scope, int depth);
    void parseRule(QStringView selectors, QStringView block, Scope scope);

    const QMap<QString, QString> m_sheets;
    QStringList m_imported;
};

} // namespace Gradecore
