/*
 * Turns rows into the flat list of values that a template cycle runs through, with the row's type
 * as its last value. While the template is filled, a callback reads that type back to choose the
 * block for the row.
 */
#include "Gradecore/ReportRows.h"
#include "platform/objects/Text.h"

using namespace Gradecommon;
using namespace Qt::StringLiterals;

namespace Gradecore {

TBloc &BlocOf(TWideTemplateParser &parser, const QString &name)
{
    if (TBloc *bloc = parser.Blocs.FindBloc(name))
        return *bloc;
    throw Exception(tr("The report's configuration has no block %1.").arg(name));
}

static QString blocFor(QStringView type)
{
    switch (type.isEmpty() ? 0 : type[0].unicode()) {
    case TReportRows::Title: return u"ROW_TITLE"_s;
    case TReportRows::Subtitle: return u"ROW_SUBTITLE"_s;
    case TReportRows::Heads: return u"ROW_PAR_TITLE"_s;
    case TReportRows::Text: return u"ROW_GENERAL"_s;
    case TReportRows::Nothing: return u"ROW_NOTHING"_s;
    default: return u"ROW_NORMAL"_s;
    }
}

TReportRows::TReportRows(TWideTemplateParser &parser, const QString &cycle)
    : m_rows(BlocOf(parser, cycle)), m_index(BlocOf(parser, u"AREAITEM"_s))
{
    m_rows.CycleVarValues.clear();
    m_index.CycleVarValues.clear();
    m_rows.LocalVariables += u"V_ROWTYPE"_s;
    // Holds the block and not this object, so it may run after the TReportRows is gone.
    parser.OnNeedData = [rows = &m_rows](TWideTemplateParser &parser, TBloc &bloc) {
        // With two cells and the type, IterNum 1 gives (1 + 1) * 3 - 1 = 5, the second row's type.
        if (&bloc == rows)
            parser.SetSelected(u"AL_ROW"_s, blocFor(bloc.CycleVarValues.value((bloc.IterNum + 1) * bloc.LocalVariables.size() - 1)));
    };
}

void TReportRows::addArea(const QString &label)
{
    const QString letter = QChar(m_letter++), title = letter + ". " + label;
    add(Title, {title, letter});
    m_index.CycleVarValues << letter << title;
}

void TReportRows::add(Type type, const QStringList &cells)
{
    // Each row must fill all variables, or later rows would shift; surplus cells are dropped.
    for (qsizetype i = 0; i + 1 < m_rows.LocalVariables.size(); ++i)
        m_rows.CycleVarValues += cells.value(i);
    m_rows.CycleVarValues += QChar(char(type));
}

} // namespace Gradecore
