/*
 * Edits change frequency, modification time and priority for one page or several. Each has a group
 * of radio buttons whose id is the mode, and value fields usable only in the mode that needs them.
 * Show() fills them, ApplyTo() writes back just the groups with a choice, and edits in between run
 * through changed(), which enables the save button. m_filling keeps Show()'s own writes from
 * counting as edits.
 */
#include "zqSitemaps/PageParameters.h"
#include "zqStSkinCtrls/Layouts.h"

using namespace zqStSkinCtrls;

namespace zqSitemaps {

// With narrowest at 0 the layout keeps the width that the text needs; 150 lets it squeeze the
// button to that many pixels.
static QRadioButton *radio(QButtonGroup &group, int mode, const char *name, const QString &text, int narrowest = 0)
{
    auto button = named(name, new QRadioButton(text));
    button->setMinimumSize(narrowest, 28); // in line with the fields beside it
    group.addButton(button, mode);
    return button;
}

// A mode that no button has leaves the group without a choice, and checkedId() then gives -1.
// Show() passes 0 when there is no page.
static void choose(QButtonGroup &group, int mode)
{
    group.setExclusive(false); // or the last choice couldn't be taken back
    for (QAbstractButton *button : group.buttons())
        button->setChecked(group.id(button) == mode);
    group.setExclusive(true);
}

static QComboBox *list(const char *name, const QStringList &texts)
{
    auto box = named(name, new QComboBox);
    box->addItems(texts);
    return box;
}

// m_date and m_clock have to stay declared before the editors made from them, since members are
// built in that order.
TPageParameters::TPageParameters(std::function<void()> save)
    : m_frequencies(list("cbPageChanges", {tr("Always"), tr("Hourly"), tr("Daily"), tr("Weekly"), tr("Monthly"), tr("Yearly"), tr("Never")})),
      m_priorities(list("cbPriority", {"0.1", "0.2", "0.3", "0.4", "0.5", "0.6", "0.7", "0.8", "0.9", "1.0"})),
      m_dateEdit(named("cbDateModification", editor(m_date))), m_timeEdit(named("cbTimeModification", editor(m_clock))),
      m_save(named("btnSave", button(tr("Save"), std::move(save))))
{
    m_timeEdit->setDisplayFormat("HH:mm");
    m_timeEdit->setButtonSymbols(QAbstractSpinBox::NoButtons);
    m_timeEdit->setFixedWidth(56);
    m_dateEdit->setMinimumWidth(m_dateEdit->sizeHint().width()); // in a narrow window the texts are cut, not the values
    const QString leftOut = tr("Do not include this parameter");
    auto written = radio(m_frequency, Written, "rbtnPageChangesOn", {});
    written->setAccessibleName(tr("Update frequency:"));
    const auto title = [](const QString &text) { return styled("bold", new QLabel(text)); };
    auto dateLine = row({radio(m_time, Fixed, "rbtnTimeModificationOn", tr("Use date"), 50), m_dateEdit, tr("and time"), m_timeEdit, stretch});
    auto fields = row({
        column({title(tr("Update frequency:")), radio(m_frequency, Left, "rbtnPageChangesOff", leftOut, 150), row({written, m_frequencies, stretch}),
                stretch}),
        stretch,
        column({title(tr("Last modified:")), radio(m_time, Left, "rbtnTimeModificationOff", leftOut, 150),
                radio(m_time, FromServer, "rbtnTimeModificationServer", tr("Use server’s response")),
                dateLine}),
        stretch,
        column({title(tr("Priority:")), radio(m_priority, Left, "rbtnPriorityOff", leftOut, 150),
                row({radio(m_priority, Written, "rbtnPriorityOn", tr("Use priority:")), m_priorities, stretch}), stretch}),
    });
    for (QBoxLayout *tight : {dateLine, fields}) // for a narrow window
        tight->setSpacing(4);
    setLayout(column({group(tr("Set up parameters for selected pages"), {fields, row({stretch, m_save})})}));

    // Moving a choice toggles two buttons, so one click can run changed() twice; it reads the
    // whole state, not the signal, so the result is the same.
    for (const QButtonGroup *group : {&m_frequency, &m_time, &m_priority})
        connect(group, &QButtonGroup::idToggled, this, &TPageParameters::changed);
    for (const QComboBox *box : {m_frequencies, m_priorities})
        connect(box, &QComboBox::currentIndexChanged, this, &TPageParameters::changed);
    for (const QDateTimeEdit *edit : std::initializer_list<QDateTimeEdit *>{m_dateEdit, m_timeEdit})
        connect(edit, &QDateTimeEdit::dateTimeChanged, this, &TPageParameters::changed);
    Show(nullptr);
}

void TPageParameters::Show(const TPage *page)
{
    m_filling = true;
    const QDateTime time = page && page->modified.isValid() ? page->modified : QDateTime::currentDateTime();
    choose(m_frequency, page ? page->frequencyMode : 0);
    m_frequencies->setCurrentIndex(page ? page->frequency : -1);
    choose(m_time, page ? page->modifiedMode : 0);
    m_dateEdit->setDate(time.date());
    m_timeEdit->setTime(time.time());
    choose(m_priority, page ? page->priorityMode : 0);
    m_priorities->setCurrentIndex(page ? page->priority : -1);
    m_filling = false;
    // The writes above were ignored, so this call brings the enabled states up to date. It also
    // marks an edit, hence SetModified(false) must follow it.
    changed();
    SetModified(false);
}

// With only priority 0.8 chosen for several pages, the other two groups give -1 and leave the page
// alone, while priority becomes 7, the index in the list and not its text.
void TPageParameters::ApplyTo(TPage &page) const
{
    if (m_frequency.checkedId() > 0) {
        page.frequencyMode = m_frequency.checkedId();
        // The list may still be blank if the parameter is left out; a new page's default then
        // replaces the -1.
        page.frequency = m_frequencies->currentIndex() < 0 ? TPage().frequency : m_frequencies->currentIndex();
    }
    if (m_time.checkedId() > 0) {
        page.modifiedMode = m_time.checkedId();
        // In the other modes the page keeps the time it had.
        if (page.modifiedMode == Fixed)
            page.modified = QDateTime(m_date, m_clock);
    }
    if (m_priority.checkedId() > 0) {
        page.priorityMode = m_priority.checkedId();
        page.priority = m_priorities->currentIndex() < 0 ? TPage().priority : m_priorities->currentIndex();
    }
}

void TPageParameters::SetModified(bool modified)
{
    m_modified = modified;
    m_save->setEnabled(modified);
}

void TPageParameters::changed()
{
    if (m_filling)
        return;
    SetModified(true);
    // A blank list gets the default once it is usable. Setting the index calls changed() again
    // through the signal; that call finds the list filled and goes no deeper.
    const auto follow = [](QComboBox *box, const QButtonGroup &group, int usual) {
        box->setEnabled(group.checkedId() == Written);
        if (box->isEnabled() && box->currentIndex() < 0)
            box->setCurrentIndex(usual);
    };
    follow(m_frequencies, m_frequency, TPage().frequency);
    follow(m_priorities, m_priority, TPage().priority);
    for (QWidget *edit : std::initializer_list<QWidget *>{m_dateEdit, m_timeEdit})
        edit->setEnabled(m_time.checkedId() == Fixed);
}

} // namespace zqSitemaps
