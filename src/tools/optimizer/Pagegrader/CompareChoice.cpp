/*
 * Lets the user choose what a page is compared with, and keeps the competitors' addresses as a
 * list with the latest first. The first entry is the current competitor and the one shown in the
 * box. Edits and choices leave as one signal that carries the type and the whole list, joined by
 * line breaks; loading sends none. Before a job, readCompetitor checks the address and stores it
 * in the same way.
 */
#include "Pagegrader/CompareChoice.h"
#include "platform/network/Urls.h"
#include "zqStSkinCtrls/Layouts.h"
#include <QMessageBox>
#include <QRegularExpression>

namespace Pagegrader {

using namespace zqStSkinCtrls;

static const QString Http = QStringLiteral("http://");

CompareChoice::CompareChoice(const QString &prefix, const QString &rankedText, QWidget *ranks) : m_address(new QComboBox)
{
    m_address->setObjectName(prefix + "URLCombo");
    m_address->setAccessibleName(tr("Competitor's address"));
    m_address->setEditable(true);
    m_address->setInsertPolicy(QComboBox::NoInsert);
    m_address->setCompleter(nullptr); // or no address could be the beginning of an earlier one
    const auto choice = [&](TCompareType type, const char *name, const QString &text) {
        auto button = new QRadioButton(text);
        button->setObjectName(prefix + name + "TBXRadioButton");
        m_types.addButton(button, type);
        return button;
    };
    for (QWidget *field : {static_cast<QWidget *>(m_address), ranks})
        field->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    setLayout(fill(column({choice(ctNone, "DontComp", tr("Don't compare")),
                           enables(choice(ctCompetitor, "URL", tr("Compare to competition:")), {m_address}), row({space(24), grow(m_address)}),
                           enables(choice(ctRanked, "Leader", rankedText), {ranks}), row({space(24), grow(ranks)})}, 4)));

    // The group reports the button that goes off as well as the one that goes on; only the second
    // may send a change.
    connect(&m_types, &QButtonGroup::idToggled, this, [this](int type, bool on) {
        if (on)
            Q_EMIT changed({type, m_competitors.join(u'\n')});
    });
    connect(m_address->lineEdit(), &QLineEdit::editingFinished, this, &CompareChoice::takeAddress);
    // Queued, because takeAddress empties and refills the box, which should first be done with
    // handling the selection.
    connect(m_address, &QComboBox::activated, this, &CompareChoice::takeAddress, Qt::QueuedConnection);
}

void CompareChoice::load(const TComparison &comparison, bool engineHasRanks)
{
    // Checking a button below would otherwise send the loaded values out as if the user had
    // changed them.
    const QSignalBlocker quiet(this);
    m_competitors = comparison.Competitors.trimmed().split(u'\n', Qt::SkipEmptyParts);
    showAddresses();
    m_types.button(ctRanked)->setEnabled(engineHasRanks);
    // A stored choice of ranked pages shows as "Don't compare" if the engine has no ranks. As no
    // signal goes out, the stored choice itself stays.
    const bool possible = comparison.Type == ctCompetitor || (comparison.Type == ctRanked && engineHasRanks);
    m_types.button(possible ? comparison.Type : ctNone)->setChecked(true);
}

void CompareChoice::showAddresses()
{
    m_address->clear();
    m_address->addItems(m_competitors);
    m_address->setEditText(m_competitors.value(0, Http));
}

// Whole addresses are pasted behind the "http://" that is offered.
QString CompareChoice::typed() const
{
    static const QRegularExpression offered("^http://(?=https?://)", QRegularExpression::CaseInsensitiveOption);
    return m_address->currentText().trimmed().remove(offered);
}

void CompareChoice::takeAddress()
{
    const QString address = typed();
    // Nothing new was entered, so no change is sent. This also ends the second call when one entry
    // is reported both by the line edit and by the box.
    if (address.isEmpty() || address.toLower() == Http || address == m_competitors.value(0))
        return;
    // Taking c from the list a, b, c gives c, a, b, with no duplicate.
    m_competitors.removeAll(address);
    m_competitors.prepend(address);
    showAddresses();
    Q_EMIT changed({type(), m_competitors.join(u'\n')});
}

bool CompareChoice::readCompetitor(QString &address)
{
    // With another choice the address isn't needed; it is left untouched and the answer is still
    // true.
    if (type() != ctCompetitor)
        return true;
    const auto refused = [this] {
        m_address->setFocus();
        return false;
    };
    address = typed();
    if (address.isEmpty() || address.toLower() == Http) {
        QMessageBox::warning(this, "Sorvane", tr("Enter your competition URL here, e.g. http://www.competitor.example"));
        return refused();
    }
    if (!address.contains("://")) {
        const QString question = tr("The complete URL of your competition must begin with 'http://'. Add 'http://' before your URL and continue?");
        if (QMessageBox::warning(this, "Sorvane", question, QMessageBox::Yes | QMessageBox::No) != QMessageBox::Yes)
            return refused();
        m_competitors.removeAll(address);
        m_address->setEditText(address.prepend(Http));
    }
    const auto parts = platform::splitUrl(address);
    if (!parts || parts->host.isEmpty() || parts->port < 0 || !QStringList{"http", "https"}.contains(parts->scheme, Qt::CaseInsensitive)) {
        QMessageBox::critical(this, "Sorvane", tr("The complete URL of your competition must begin with 'http://'.\r\nExamples:\r\n"
                                                  "http://www.competitor.example\r\nhttps://www.competitor.example/products.html"));
        return refused();
    }
    takeAddress();
    return true;
}

} // namespace Pagegrader

#include "moc_CompareChoice.cpp"
