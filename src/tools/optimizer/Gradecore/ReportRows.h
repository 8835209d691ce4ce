#pragma once
// A long table of a report, as a cycle of its template: each row is its cells and a letter, by which the template's AL_ROW shows it.
// Its areas are lettered, and the cycle AREAITEM is their index.
#include "Gradecommon/TemplateParser.h"

namespace Gradecore {

class TReportRows
{
public:
    enum Type { Title = 't', Subtitle = 's', Heads = 'p', Normal = 'n', Text = 'g', Nothing = 'e' };

    TReportRows(Gradecommon::TWideTemplateParser &parser, const QString &cycle); // empties it
    void addArea(const QString &label);
    void add(Type type, const QStringList &cells); // markup; those that are missing stay empty

private:
    Gradecommon::TBloc &m_rows, &m_index;
    char m_letter = 'A';
};

// The template may be the user's own: this throws when the settings lack the block.
Gradecommon::TBloc &BlocOf(Gradecommon::TWideTemplateParser &parser, const QString &name);

} // namespace Gradecore
