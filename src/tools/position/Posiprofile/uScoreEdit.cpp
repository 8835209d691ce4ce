/*
 * Edits a profile's score formula and the engine and position weights that go into it. The main
 * dialog copies the profile into two weight tables and a text field, and the user works on those
 * widgets alone. The test button and acceptance both compile the text first, which leaves the
 * result in one formula object that the test dialog borrows. The profile is written only after a
 * successful compile, so a wrong formula leaves it as it was. Empty weights or an empty formula in
 * the profile stand for the built-in ones, which loading puts in their place.
 */
#include "Posiprofile/uScoreEdit.h"
#include "JXSECmn/Engines.h"
#include "Posicore/ScoreFormulaUnit.h"
#include "platform/objects/Exception.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"
#include <QRegularExpressionValidator>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using namespace Posicore;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace Posiprofile {
namespace {

constexpr int helpContext = 4001, weightedPositions = 50;

using TWeights = QMap<int, int>;

TWeights weightsOf(const Ref<zqDataStore::IIdStore> &store)
{
    TWeights weights;
    for (const int id : store->GetIds())
        weights[id] = store->GetValue(id).toInt();
    return weights;
}

// A name and a weight a row.
class TWeightTable : public TTree
{
public:
    // `unlisted` is what counts for a row without a weight of its own.
    TWeightTable(const QString &caption, const QList<std::pair<int, QVariant>> &rows, int unlisted) : m_unlisted(unlisted)
    {
        setColumns({{.caption = caption, .stretch = true}, {.caption = tr("Weight"), .width = 100, .align = Qt::AlignRight, .editable = true}});
        setIndentation(0);
        setEditTriggers(DoubleClicked | SelectedClicked | EditKeyPressed | AnyKeyPressed);
        for (const auto &[id, name] : rows)
            add({name, unlisted}, id);
        // Negative numbers and text that is no number end up as 0: -5 becomes 0, and so does
        // "abc".
        connect(this, &TTree::OnNodeEdited, this, [](TNode *row, int column, const QVariant &value) { row->setValue(column, std::max(value.toInt(), 0)); });
        if (!rows.isEmpty())
            setCurrentIndex(model()->index(0, 1));
    }

    // Replaces the whole map, including ids that have no row; weights() later hands those back as
    // they came.
    void setWeights(const TWeights &weights)
    {
        m_weights = weights;
        for (TNode *row : Root()->children())
            row->setValue(1, weights.value(int(row->data), m_unlisted));
    }
    // All of them: an empty list would stand for the built-in weights.
    TWeights weights()
    {
        // A value still being typed exists only in the open editor, so it is committed before the
        // rows are read; otherwise confirming the dialog in the middle of an edit would lose it.
        if (QWidget *editor = indexWidget(currentIndex()); editor && state() == EditingState)
            commitData(editor);
        // Rows overwrite their entries, and ids without a row keep theirs. With {5: 20, 9: 30} set
        // and rows 5 and 6, the result holds 5, 6 and 9, where 6 has m_unlisted unless it was
        // edited.
        for (const TNode *row : Root()->children())
            m_weights[int(row->data)] = row->value(1).toInt();
        return m_weights;
    }

private:
    const int m_unlisted;
    TWeights m_weights; // also of engines that just now aren't offered
};

TWeightTable *engineTable()
{
    QList<QIcon> pictures;
    const auto engines = JXSECmn::GetSEIds(toolRankings, JXSECmn::getSesInfo()->GetIds(), pictures);
    QList<std::pair<int, QVariant>> rows;
    // SesSortByName() gives places in `engines`, not engine ids. An ImageIndex outside `pictures`
    // gives an empty icon.
    for (const int place : JXSECmn::SesSortByName(engines))
        rows.emplace_back(engines[place].Id, zqStSkinTree::TCell{.text = engines[place].Name, .pictures = {pictures.value(engines[place].ImageIndex)}});
    return named("SeTable", new TWeightTable(QObject::tr("Search engine"), rows, UnlistedSeWeight));
}

TWeightTable *positionTable()
{
    QList<std::pair<int, QVariant>> rows;
    for (int position = 1; position <= weightedPositions; ++position)
        rows.emplace_back(position, position);
    return named("PosTable", new TWeightTable(QObject::tr("Position"), rows, UnlistedPosWeight));
}

// Evaluates a formula that the caller has already compiled, again at each change of an input. It
// keeps a reference, so the formula object must outlive the dialog.
class TTestScoreFactorForm : public zqdlgs::TdlgSimple1
{
public:
    explicit TTestScoreFactorForm(TScoreFormulaObject &formula)
        : TdlgSimple1(tr("Formula testing"), {}, helpContext, QDialogButtonBox::Ok), m_formula(formula),
          m_result(named("ResultEdit", styled("bold", text({})))), m_error(named("lblError", text({}, "red")))
    {
        m_error->setTextFormat(Qt::PlainText);
        // compute() reads m_inputs by index, so the order of these rows matters. Braced lists are
        // evaluated from left to right, which puts SE_WEIGHT at 0, POS_WEIGHT at 1, Competition at
        // 2, Page at 3 and Position at 4.
        setContent(column({form({
            {u"SE_WEIGHT:"_s, input("SE_WEIGHTEdit", 9)},
            {u"POS_WEIGHT:"_s, input("POS_WEIGHTEdit", 9)},
            {u"Competition:"_s, input("CompetitionEdit", 18)},
            {u"Page:"_s, input("PageEdit", 9)},
            {u"Position:"_s, input("PositionEdit", 9)},
            {tr("Result:"), m_result},
        }), m_error}));
        lblInfo()->hide();
        // With the Tab reason a line edit selects its text, so the first digit typed replaces the
        // 0.
        m_inputs.first()->setFocus(Qt::TabFocusReason);
        compute();
    }

private:
    QLineEdit *input(const char *name, int digits)
    {
        auto edit = named(name, new QLineEdit(u"0"_s));
        // The digit limits keep the conversions from overflowing: 9 digits stay below the int
        // limit of 2,147,483,647, and 18 digits fit a long long. An emptied field is accepted and
        // counts as 0.
        edit->setValidator(new QRegularExpressionValidator(QRegularExpression(u"[0-9]{0,%1}"_s.arg(digits)), edit));
        connect(edit, &QLineEdit::textChanged, this, &TTestScoreFactorForm::compute);
        return m_inputs.emplace_back(edit);
    }

    void compute()
    {
        const auto number = [this](int input) { return m_inputs[input]->text().toInt(); };
        m_error->clear();
        try {
            m_result->setNum(m_formula.GetScore(number(0), number(1), m_inputs[2]->text().toLongLong(), number(3), number(4)));
        } catch (const Exception &error) {
            m_result->setText(u"-"_s);
            m_error->setText(error.text());
        }
        m_error->setVisible(!m_error->text().isEmpty());
    }

    TScoreFormulaObject &m_formula;
    QList<QLineEdit *> m_inputs;
    QLabel *m_result, *m_error;
};

class TScoreEdit : public zqdlgs::TdlgSimple3
{
public:
    explicit TScoreEdit(TNamedProfile &profile)
        : TdlgSimple3(tr("Formula used to calculate ranking score"), tr("Tune the formula used to define each site's ranking score"), helpContext),
          m_profile(profile), m_engines(engineTable()), m_positions(positionTable()), m_text(named("FormulaEdit", new QLineEdit))
    {
        setWindowTitle(tr("Score formula"));
        m_tabs = named("TabControl", tabs({
            {tr("Search engines"), weightsPage(m_engines)},
            {tr("Positions"), weightsPage(m_positions)},
            {tr("Formula"), formulaPage()},
        }));
        setContent(column({grow(m_tabs)}), {named("btnDefault", zqStSkinCtrls::button(tr("Reset to default"), [this] { reset(); }))});
        resize(680, 560);
        fill(profile);
    }

    void accept() override
    {
        if (!compiles())
            return;
        m_profile.EngineWeights = m_engines->weights();
        m_profile.PositionWeights = m_positions->weights();
        // The built-in formula is stored as an empty string, which fill() turns back into
        // DefaultScoreFormula, so such a profile follows a later change of the default.
        m_profile.Formula = m_text->text().trimmed() == DefaultScoreFormula ? QString() : m_text->text().trimmed();
        TdlgSimple3::accept();
    }

private:
    static QLayout *weightsPage(TWeightTable *table)
    {
        return column({grow(table), text(tr("Weights are whole numbers: for %1 to 1, enter 25 to 10.").arg(QLocale().toString(2.5)), "gray_text")});
    }
    QLayout *formulaPage()
    {
        auto test = named("btnTest", zqStSkinCtrls::button(tr("&Test"), [this] {
            // Compiling first makes the test use the text as it stands in the field, not what was
            // compiled earlier.
            if (compiles())
                TTestScoreFactorForm(m_formula).exec();
        }));
        m_text->setAccessibleName(tr("Formula"));
        return column({
            row({u"SCORE ="_s, grow(m_text), test}),
            text(tr("<p>You can use the following in your custom formula:</p>"
                    "<p><b>SE_WEIGHT</b> - means importance index of a particular search engine<br>(you set it for each engine on the "
                    "'Search engines' tab)</p>"
                    "<p><b>POS_WEIGHT</b> - means importance index for a position in the search result list<br>(you set the importance of "
                    "each position on the 'Positions' tab)</p>"
                    "<p><b>Competition</b> - means the number of results found for a particular search term</p>"
                    "<p><b>Page</b> - means result page where a site is found</p>"
                    "<p><b>Position</b> - means the position (rank) of a site in the search results</p>"
                    "<p>Also, you can use all basic arithmetic operations (+, -, /, *)<br>and the 'power' function: power(5,2) means 25 "
                    "(5 in the 2nd power).</p>")),
            stretch,
        }, 12);
    }

    // Each part falls back by itself: a profile with engine weights alone gets the built-in
    // position weights and formula beside them.
    void fill(const TNamedProfile &profile)
    {
        m_engines->setWeights(profile.EngineWeights.isEmpty() ? weightsOf(ScoreSesDef()) : profile.EngineWeights);
        m_positions->setWeights(profile.PositionWeights.isEmpty() ? weightsOf(ScorePosDef()) : profile.PositionWeights);
        m_text->setText(profile.Formula.trimmed().isEmpty() ? DefaultScoreFormula : profile.Formula);
    }

    void reset()
    {
        TNamedProfile defaults{.PositionWeights = weightsOf(ScorePosDef())};
        // Positions after the last built-in one get 1, up to row 50: if the built-in list ended at
        // 10, this would set 11 to 50. lastKey() needs a non-empty map, so ScorePosDef() must
        // supply at least one position.
        for (int position = defaults.PositionWeights.lastKey() + 1; position <= weightedPositions; ++position)
            defaults.PositionWeights[position] = 1;
        fill(defaults);
    }

    // Success leaves the compiled text in m_formula for the test dialog; a syntax error arrives as
    // an exception.
    bool compiles()
    {
        try {
            m_formula.Compile(m_text->text());
            return true;
        } catch (const Exception &) {
            // The field has to be visible when the message points to it. This relies on the
            // formula's tab being the last one.
            m_tabs->setCurrentIndex(m_tabs->count() - 1);
            tellWrong(m_text, tr("Incorrect formula syntax. Please check the formula (opening and closing brackets, variable names, and "
                                 "arithmetic operations) and try again."));
            return false;
        }
    }

    TNamedProfile &m_profile;
    TScoreFormulaObject m_formula;
    TWeightTable *m_engines, *m_positions;
    QLineEdit *m_text;
    QTabWidget *m_tabs;
};

} // namespace

bool EditScoreFormula(TNamedProfile &profile)
{
    return TScoreEdit(profile).exec();
}

} // namespace Posiprofile
