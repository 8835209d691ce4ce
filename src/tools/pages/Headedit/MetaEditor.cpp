/*
 * Shows the meta tags of the selected pages and turns what the user edits into finished HTML tags.
 * The caller gives the values page by page to ShowTagValue(), which merges them, and then calls
 * UpdateTemplateMarkers() to fill the controls. Each later change of a control runs through
 * edited(), which has newTag() build the tag and keeps it in m_changes until it is saved or
 * forgotten. m_loading marks changes made by the program, so that they don't count as edits. The
 * first control of a field holds its main value.
 */
#include "Headedit/MetaEditor.h"
#include "Headedit/PageTags.h"
#include "Coreforms/DSAMsg.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "Pagelists/KeywordFields.h"
#include "platform/objects/Digits.h"
#include "zqUtils/PatternFormat.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/ClickedSection.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QCalendarWidget>
#include <QKeyEvent>
#include <QLocale>
#include <QRegularExpression>

namespace Headedit {

using namespace zqStSkinCtrls;

namespace {

const char charsets[] =
    "US-ASCII|ISO-8859-1|ISO-8859-2|ISO-8859-3|ISO-8859-4|ISO-8859-5|ISO-8859-6|ISO-8859-7|ISO-8859-8|ISO-8859-9|"
    "ISO-8859-15|ISO-2022-JP|windows-874|windows-1250|windows-1251|windows-1252|windows-1253|windows-1254|windows-1255|"
    "windows-1256|windows-1257|windows-1258|koi8-r|euc-jp|euc-kr|shift-jis|gb2312|big5|UTF-8";

// The code in brackets is what gets into the tag and what showValue() looks for, so each entry
// must end in one. Where a code occurs twice, as [es] does, the first entry is shown.
const char languages[] =
    "Afrikaans [af]|Albanian [sq]|Arabic [ar]|Arabic (Saudi Arabia) [ar-sa]|Arabic (Iraq) [ar-iq]|Arabic (Egypt) [ar-eg]|"
    "Arabic (Libya) [ar-ly]|Arabic (Algeria) [ar-dz]|Arabic (Morocco) [ar-ma]|Arabic (Tunisia) [ar-tn]|"
    "Arabic (Oman) [ar-om]|Arabic (Yemen) [ar-ye]|Arabic (Syria) [ar-sy]|Arabic (Jordan) [ar-jo]|Arabic (Lebanon) [ar-lb]|"
    "Arabic (Kuwait) [ar-kw]|Arabic (U.A.E.) [ar-ae]|Arabic (Bahrain) [ar-bh]|Arabic (Qatar) [ar-qa]|Basque [eu]|"
    "Bulgarian [bg]|Belarusian [be]|Catalan [ca]|Chinese [zh]|Chinese (Taiwan) [zh-tw]|Chinese (PRC) [zh-cn]|"
    "Chinese (Hong Kong) [zh-hk]|Chinese (Singapore) [zh-sg]|Croatian [hr]|Czech [cs]|Danish [da]|Dutch (Netherlands) [nl]|"
    "Dutch (Belgium) [nl-be]|English [en]|English (United States) [en-us]|English (United Kingdom) [en-gb]|"
    "English (Australia) [en-au]|English (Canada) [en-ca]|English (New Zealand) [en-nz]|English (Ireland) [en-ie]|"
    "English (South Africa) [en-za]|English (Jamaica) [en-jm]|English (Belize) [en-bz]|English (Trinidad) [en-tt]|"
    "Estonian [et]|Faeroese [fo]|Farsi [fa]|Finnish [fi]|French (France) [fr]|French (Belgium) [fr-be]|"
    "French (Canada) [fr-ca]|French (Switzerland) [fr-ch]|French (Luxembourg) [fr-lu]|Gaelic [gd]|German (Germany) [de]|"
    "German (Switzerland) [de-ch]|German (Austria) [de-at]|German (Luxembourg) [de-lu]|German (Liechtenstein) [de-li]|"
    "Greek [el]|Hebrew [he]|Hindi [hi]|Hungarian [hu]|Icelandic [is]|Indonesian [in]|Italian (Italy) [it]|"
    "Italian (Switzerland) [it-ch]|Japanese [ja]|Korean [ko]|Latvian [lv]|Lithuanian [lt]|Macedonian (FYROM) [mk]|"
    "Malay (Malaysia) [ms]|Maltese [mt]|Norwegian (Bokmal) [no]|Norwegian (Nynorsk) [no]|Polish [pl]|"
    "Portuguese (Brazil) [pt-br]|Portuguese (Portugal) [pt]|Rhaeto-Romanic [rm]|Romanian [ro]|Romanian (Moldova) [ro-mo]|"
    "Russian [ru]|Russian (Moldova) [ru-mo]|Serbian (Cyrillic) [sr]|Serbian (Latin) [sr]|Slovak [sk]|Slovenian [sl]|"
    "Sorbian [sb]|Spanish (Traditional Sort) [es]|Spanish (Mexico) [es-mx]|Spanish (International Sort) [es]|"
    "Spanish (Guatemala) [es-gt]|Spanish (Costa Rica) [es-cr]|Spanish (Panama) [es-pa]|"
    "Spanish (Dominican Republic) [es-do]|Spanish (Venezuela) [es-ve]|Spanish (Colombia) [es-co]|Spanish (Peru) [es-pe]|"
    "Spanish (Argentina) [es-ar]|Spanish (Ecuador) [es-ec]|Spanish (Chile) [es-cl]|Spanish (Uruguay) [es-uy]|"
    "Spanish (Paraguay) [es-py]|Spanish (Bolivia) [es-bo]|Spanish (El Salvador) [es-sv]|Spanish (Honduras) [es-hn]|"
    "Spanish (Nicaragua) [es-ni]|Spanish (Puerto Rico) [es-pr]|Sutu [sx]|Swedish [sv]|Swedish (Finland) [sv-fi]|Thai [th]|"
    "Tsonga [ts]|Tswana [tn]|Turkish [tr]|Ukrainian [uk]|Urdu [ur]|Vietnamese [vi]|Xhosa [xh]|Yiddish [ji]|Zulu [zu]";

const char invalidCharacters[] = QT_TRANSLATE_NOOP("Headedit",
    "Sorvane has detected that some Meta tag fields contain invalid HTML characters. On saving the entered data, Sorvane will "
    "automatically substitute them with the symbols that conform HTML standards.");

QString textOf(const QWidget *control)
{
    if (const auto line = qobject_cast<const QLineEdit *>(control))
        return line->text();
    if (const auto memo = qobject_cast<const QPlainTextEdit *>(control))
        return memo->toPlainText();
    // Whatever is neither a line nor a memo is taken for a combo box, so no other kind may be
    // passed.
    return static_cast<const QComboBox *>(control)->currentText();
}

// Whoever saves while he types goes on where he was.
void setText(QWidget *control, const QString &text)
{
    if (const auto line = qobject_cast<QLineEdit *>(control)) {
        // Without the focus the cursor goes to the start, which shows a long text from its
        // beginning. With it the place is kept, but not beyond the end of a shorter text.
        const int cursor = line->hasFocus() ? line->cursorPosition() : 0;
        line->setText(text);
        line->setCursorPosition(std::min(cursor, int(text.size())));
    } else if (const auto memo = qobject_cast<QPlainTextEdit *>(control)) {
        QTextCursor cursor = memo->textCursor();
        // Read before the text is replaced, since that moves the cursor.
        const int place = memo->hasFocus() ? cursor.position() : 0;
        zqdlgs::ShowStored(memo, text);
        cursor.setPosition(std::min(place, int(text.size())));
        memo->setTextCursor(cursor);
    } else if (const auto box = static_cast<QComboBox *>(control); box->isEditable()) {
        box->setEditText(text);
    } else {
        // The search ignores case, so "general" chooses "General". A value that isn't in the list
        // gives -1 and leaves the box without a choice; showValue() then tells it as the hint.
        box->setCurrentIndex(text.isEmpty() ? -1 : box->findText(text, Qt::MatchFixedString));
    }
}

void setHint(QWidget *control, const QString &text)
{
    const auto box = qobject_cast<QComboBox *>(control);
    if (box && box->isEditable())
        box->lineEdit()->setPlaceholderText(text);
    else if (box)
        box->setPlaceholderText(text.isEmpty() ? " " : text); // without one it chooses its first entry
    else
        control->setProperty("placeholderText", text);
}

void setEditable(QWidget *control, bool editable)
{
    // A read-only text can still be selected and copied. Combo boxes have no such property and are
    // disabled.
    if (control->metaObject()->indexOfProperty("readOnly") >= 0 && !qobject_cast<QAbstractSpinBox *>(control))
        control->setProperty("readOnly", !editable);
    else
        control->setEnabled(editable);
}

QComboBox *list(const QStringList &entries)
{
    auto box = new QComboBox;
    box->addItems(entries);
    // A box chooses its first entry as soon as it gets some, which would look like a value of the
    // page.
    box->setCurrentIndex(-1);
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon); // long entries are seen in the list
    box->setMinimumContentsLength(8);
    return box;
}

QString metaTag(const char *attribute, const QString &name, const QString &content)
{
    // All three are filled in by one call, so a "%1" within the content stays as it is. The
    // content must be encoded already, or a quote would end the attribute.
    return QString("<meta %1=\"%2\" content=\"%3\">").arg(attribute, name, content);
}

bool isEmpty(const QDateEdit *date)
{
    return date->date() == date->minimumDate();
}

// Its first day stands for none; the calendar opens at today all the same.
class ExpiryDate : public QDateEdit
{
public:
    ExpiryDate()
    {
        selectClickedSection(this);
        setCalendarPopup(true);
        setDisplayFormat(zqUtils::ShortDateFormat(QLocale())); // with the "Jan." of some languages nobody's "Jan" would do
        setMinimumDate(QDate(1970, 1, 1));
        setSpecialValueText(" ");
        setDate(minimumDate());
        calendarWidget()->installEventFilter(this);
    }

private:
    void keyPressEvent(QKeyEvent *event) override
    {
        if (isEmpty(this) && !event->text().isEmpty() && event->text()[0].isDigit()) { // it has no day yet that could be typed over
            setDate(QDate::currentDate());
            setSelectedSection(sectionAt(0));
        }
        QDateEdit::keyPressEvent(event);
    }
    bool eventFilter(QObject *object, QEvent *event) override
    {
        if (event->type() == QEvent::Show && isEmpty(this))
            calendarWidget()->setCurrentPage(QDate::currentDate().year(), QDate::currentDate().month());
        return QDateEdit::eventFilter(object, event);
    }
};

} // namespace

// A reference that somebody wrote himself stays one, so that editing a value twice doesn't spoil it.
QString EncodeHtmlEntities(const QString &text)
{
    // Matches an ampersand that doesn't begin a reference: "R&D &copy;" becomes "R&amp;D &copy;".
    // Named, decimal and hexadecimal references are recognised by their semicolon; whether the
    // name exists isn't checked.
    static const QRegularExpression ampersand("&(?!(?:[a-z][a-z0-9]*|#[0-9]+|#x[0-9a-f]+);)",
        QRegularExpression::CaseInsensitiveOption);
    QString encoded = text;
    encoded.replace(ampersand, "&amp;").replace('\'', "&apos;").replace('"', "&quot;");
    return encoded.replace('>', "&gt;").replace('<', "&lt;");
}

QString FormatExpiresDate(const QDateTime &date)
{
    // The C locale gives English names of days and months whatever the user's language. Nothing is
    // converted: the date must be in Greenwich time already.
    return QLocale::c().toString(date, "ddd, d MMM yyyy HH:mm:ss 'GMT'");
}

QDateTime ParseExpiresDate(const QString &text)
{
    // The day of the week may be wrong, and says nothing new.
    static const QRegularExpression around("^[a-z]+,? | GMT$", QRegularExpression::CaseInsensitiveOption);
    // simplified() comes first, because some forms pad a day of one digit with a second space,
    // which the formats below wouldn't match.
    const QString plain = text.simplified().remove(around);
    for (const char *format : {"d MMM yyyy HH:mm:ss", "dd-MMM-yy HH:mm:ss", "MMM d HH:mm:ss yyyy"}) {
        // Qt reads a year of two digits as one of the 1900s. So "94" stays 1994, while "05" gives
        // 1905 and is moved to 2005.
        if (const QDateTime date = QLocale::c().toDateTime(plain, format); date.isValid())
            return date.date().year() < 1970 ? date.addYears(100) : date;
    }
    // An invalid date makes showValue() leave the text of the tag visible instead of the pickers.
    return {};
}

MetaEditor::MetaEditor()
{
    // Both pages must be built before clear(), which needs the controls and the marker of every
    // tag.
    m_important = makeImportantTags();
    m_optional = makeOptionalTags();
    m_calm.setSingleShot(true);
    // Each edit starts the timer anew, so the words are counted when typing pauses and not at each
    // key.
    m_calm.setInterval(200);
    connect(&m_calm, &QTimer::timeout, this, &MetaEditor::showCounts);
    clear();
}

// Registers the control with its tag and connects the signal that fits its type. The order of
// calls counts for a tag with two controls: Refresh has the address at 0 and the seconds at 1.
template<class Control> Control *MetaEditor::add(MetaTag tag, const char *name, Control *control)
{
    control->setObjectName(QLatin1String(name));
    m_fields[tag].controls.push_back(control);
    const auto edited = [this, tag] { this->edited(tag); };
    if constexpr (std::is_same_v<Control, QPlainTextEdit>) {
        control->setTabChangesFocus(true);
        connect(control, &QPlainTextEdit::textChanged, this, edited);
    } else if constexpr (std::is_same_v<Control, QLineEdit>) {
        connect(control, &QLineEdit::textChanged, this, edited);
    } else {
        connect(control, &QComboBox::currentTextChanged, this, edited);
    }
    return control;
}

QWidget *MetaEditor::marker(MetaTag tag)
{
    auto label = m_fields[tag].marker = new QLabel;
    label->setObjectName("imgDW" + QString(MetaTagNames()[tag]).remove('-').toLower());
    label->setFixedSize(16, 16);
    QSizePolicy place = label->sizePolicy();
    // Keeps the marker's place free, so that the line doesn't shift when it appears.
    place.setRetainSizeWhenHidden(true);
    label->setSizePolicy(place);
    return label;
}

QWidget *MetaEditor::removeButton(MetaTag tag, const char *name)
{
    auto button = named(name, toolButton("main/edit/delete", tr("Delete"), [this, tag] { remove(tag); }));
    m_fields[tag].remove = button;
    return button;
}

QLayout *MetaEditor::counted(MetaTag tag, const QString &label, const char *prefix)
{
    const auto named = [prefix](const char *name, QLabel *label) {
        label->setObjectName(QString::fromLatin1("lb%1%2").arg(prefix, name));
        return label;
    };
    Count &count = m_counts[tag];
    count.words = named("words", styled("hint_text", new QLabel));
    count.characters = named("chars", styled("hint_text", new QLabel));
    count.warning = repeatsWarning(QString::fromLatin1("lb%1Warning").arg(prefix));
    count.table = new KeywordTable;
    count.table->setObjectName(QString("dbgrOptimization%1").arg(tag + 1));
    count.table->setMaximumWidth(420);

    QWidget *field;
    if (tag == Title) {
        field = add(tag, "edTitle", new QLineEdit);
    } else {
        auto memo = add(tag, tag == Keywords ? "edKeywords" : "edDescription", tag == Keywords ? Pagelists::keywordList() : new QPlainTextEdit);
        memo->setFixedHeight(68);
        field = memo;
    }
    auto caption = styled("bold", new QLabel(label));
    caption->setBuddy(field);
    auto below = row({count.words, space(8), count.characters, stretch, count.warning});
    auto left = column({row({caption, marker(tag), stretch}), field, below, stretch}, 4);
    auto both = row({grow(left), space(8), grow(count.table)});
    both->setAlignment(count.table, Qt::AlignTop);
    return both;
}

QLayout *MetaEditor::saveLine()
{
    auto button = named("actSaveMeta", mainButton(tr("Save"), [this] { Q_EMIT save(); }));
    // Both pages have a Save button; they are collected so that updateControls() can switch them
    // together.
    m_saves.push_back(button);
    return row({stretch, button});
}

QWidget *MetaEditor::makeImportantTags()
{
    auto robots = add(Robots, "edRobots", list({"all", "index, follow", "index, nofollow", "noindex, follow", "none"}));
    robots->setFixedWidth(324); // holds "<This tag is not the same in selected pages>"
    auto address = add(Refresh, "edRefresh1", new QLineEdit);
    address->setMaximumWidth(360);
    auto seconds = add(Refresh, "edRefresh2", new QLineEdit);
    seconds->setAccessibleName(tr("Seconds"));
    seconds->setFixedWidth(64);
    const auto label = [](const QString &text, QWidget *field) {
        auto label = styled("bold", new QLabel(text));
        label->setFixedWidth(76);
        label->setBuddy(field);
        return label;
    };
    auto short1 = row({label(tr("Robots:"), robots), robots, removeButton(Robots, "btnDelRobots"), marker(Robots), stretch});
    auto short2 = row({label(tr("Refresh to"), address), grow(address, 4), tr("after"), seconds, tr("sec"),
        removeButton(Refresh, "btnDelRefresh"), marker(Refresh), grow(stretch)});
    auto fields = column({}, 0);
    for (QLayout *part : std::initializer_list<QLayout *>{counted(Title, tr("Title:"), "T"), counted(Keywords, tr("Keywords:"), "K"),
             counted(Description, tr("Description:"), "D"), column({short1, short2, stretch})}) {
        // The thin line goes between the parts, so there is none above the first.
        if (fields->count()) {
            auto line = skinned("line", new QWidget);
            line->setFixedHeight(1);
            fields->addWidget(line);
        }
        part->setContentsMargins(10, 8, 10, 8);
        fields->addLayout(part);
    }
    // The last part takes the spare height, and the others stay together at the top.
    fields->setStretch(fields->count() - 1, 1);
    QWidget *scrolled = scrolling(fields, {}); // so that Save is in reach in a low window
    return group(tr("Meta tags important for search engines"), {grow(scrolled), saveLine()});
}

QWidget *MetaEditor::makeOptionalTags()
{
    auto charset = list(QString(charsets).split('|'));
    charset->setEditable(true);
    // A charset that isn't in the list can be typed, but doesn't become an entry.
    charset->setInsertPolicy(QComboBox::NoInsert);
    charset->setCurrentIndex(-1);
    auto days = add(RevisitAfter, "edRevisit_After", new QLineEdit);
    days->setMaximumWidth(96);
    const auto line = [this](const QString &label, MetaTag tag, const char *remove, const LayoutItem &field) {
        return FormLine{label, row({grow(field), removeButton(tag, remove), marker(tag)})};
    };
    const auto edit = [this](MetaTag tag, const char *name) { return add(tag, name, new QLineEdit); };
    const auto choice = [this](MetaTag tag, const char *name, const QStringList &entries) {
        return add(tag, name, list(entries));
    };
    auto left = form({
        line(tr("Author:"), Author, "btnDelAuthor", edit(Author, "edAuthor")),
        line(tr("E-mail:"), Email, "btnDelEmail", edit(Email, "edEmail")),
        line(tr("Copyright:"), Copyright, "btnDelCopyright", edit(Copyright, "edCopyright")),
        line(tr("Generator:"), Generator, "btnDelGenerator", edit(Generator, "edGenerator")),
        line(tr("Charset:"), ContentType, "btnDelCharset", add(ContentType, "edCharset", charset)),
        line(tr("Language:"), Language, "btnDelLanguage", choice(Language, "edLanguage", QString(languages).split('|'))),
    });
    auto right = form({
        line(tr("Revisit after:"), RevisitAfter, "btnDelRevisitAfter", row({days, tr("days"), stretch})),
        line(tr("Page Caching:"), Pragma, "btnDelPragma", choice(Pragma, "edPragma", {"", "no-cache"})),
        line(tr("Distribution:"), Distribution, "btnDelDistribution",
            choice(Distribution, "edDistribution", {"Global", "Local"})),
        line(tr("Rating:"), Rating, "btnDelRating", choice(Rating, "edRating", {"General", "14 Years", "Mature", "Restricted"})),
        line(tr("Expires:"), Expires, "btnDelExpires", expiry()),
    });
    auto both = row({grow(left), space(16), grow(right)});
    return group(tr("Optional META tags"),
        {grow(column({both, stretch})), saveLine()});
}

// The text of the tag; in its place a date and a time while there is one, or somebody is there to choose it.
QWidget *MetaEditor::expiry()
{
    // Only this line belongs to the field. The pickers write their date into it, so edited() and
    // newTag() need to know nothing of them.
    auto text = add(Expires, "edExpires", new QLineEdit);
    text->setAccessibleName(tr("Expires"));
    text->installEventFilter(this);
    m_date = named("edExpiresDate", hinted(tr("Greenwich time"), new ExpiryDate));
    m_time = named("edExpiresTime", hinted(tr("Greenwich time"), new QTimeEdit));
    m_date->setAccessibleName(tr("Date"));
    m_time->setAccessibleName(tr("Time"));
    m_time->setDisplayFormat("HH:mm:ss");
    selectClickedSection(m_time);
    const auto choose = [this, text] {
        // Pickers that showValue() or remove() sets mustn't write back, and an empty date with
        // midnight means that nothing has been chosen.
        if (m_loading || (isEmpty(m_date) && m_time->time() == QTime(0, 0)))
            return;
        // Whoever sets just the time gets today's date. The signal is blocked, or this handler
        // would run again within itself.
        if (isEmpty(m_date)) {
            const QSignalBlocker quiet(m_date);
            m_date->setDate(QDate::currentDate());
        }
        text->setText(FormatExpiresDate({m_date->date(), m_time->time()}));
    };
    connect(m_date, &QDateEdit::dateChanged, this, choose);
    connect(m_time, &QTimeEdit::timeChanged, this, choose);
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *now) {
        // When the focus goes elsewhere and no day was chosen, the text line takes its place
        // again. Without a new widget in focus, as when another program comes to the front, the
        // pickers stay.
        if (now && m_date->isVisible() && !m_date->isAncestorOf(now) && now != m_date && now != m_time && isEmpty(m_date))
            showExpiry(false);
    });
    auto all = panel(fill(row({grow(text), grow(m_date), grow(m_time)})));
    return all;
}

bool MetaEditor::eventFilter(QObject *object, QEvent *event)
{
    // The cast holds because expiry() installs this filter on its text line alone. A read-only
    // line keeps showing the text of the tag.
    if (event->type() == QEvent::FocusIn && !static_cast<QLineEdit *>(object)->isReadOnly()) {
        // The pickers must be visible first, as a hidden widget doesn't get the focus.
        showExpiry(true);
        m_date->setFocus();
    }
    return QObject::eventFilter(object, event);
}

void MetaEditor::showExpiry(bool pickers)
{
    m_fields[Expires].controls.front()->setVisible(!pickers);
    m_date->setVisible(pickers);
    m_time->setVisible(pickers);
}

void MetaEditor::clear()
{
    // An empty, unlocked first page for each tag also resets what earlier pages left as mixed or
    // locked.
    for (int tag = 0; tag < MetaTagCount; ++tag)
        ShowTagValue(MetaTag(tag), {}, true, false);
    UpdateTemplateMarkers();
}

// Collects only; nothing is seen before UpdateTemplateMarkers(). The first page has to come first,
// since it resets the field and the others are compared with it.
void MetaEditor::ShowTagValue(MetaTag tag, const QString &value, bool firstPage, bool locked)
{
    Field &field = m_fields[tag];
    if (firstPage) {
        field.value = value;
        field.mixed = false;
        field.locked = locked ? OnAllPages : Nowhere;
    } else {
        // Stays true once a single page differs from the first.
        field.mixed |= field.value != value;
        // Locked, locked, free gives OnAllPages, OnAllPages, OnSomePages; free, then locked gives
        // OnSomePages as well. From there no further page leads back.
        if ((field.locked == OnAllPages) != locked)
            field.locked = OnSomePages;
    }
}

void MetaEditor::UpdateTemplateMarkers()
{
    // Edits that weren't saved are dropped here, because the controls are about to show the stored
    // values.
    m_changes.clear();
    m_loading = true;
    for (int tag = 0; tag < MetaTagCount; ++tag) {
        const Field &field = m_fields[tag];
        showValue(MetaTag(tag));
        field.marker->setVisible(field.locked != Nowhere);
        const bool everywhere = field.locked == OnAllPages;
        field.marker->setPixmap(zqStSkins::icon(everywhere ? "editor/dw-locked" : "editor/dw-locked-and-not").pixmap(16, 16));
        field.marker->setToolTip(everywhere ? tr("Lies in a read-only area of the page's template")
                                            : tr("Lies in a read-only area of the template on some of the pages"));
    }
    m_loading = false;
    // Comes after the loop, as it looks at the controls of every tag. The counts are called for
    // directly, since no edit has started the timer.
    updateControls();
    showCounts();
}

// The controls show the part of the value that is edited there.
void MetaEditor::showValue(MetaTag tag)
{
    Field &field = m_fields[tag];
    field.edited = false;
    // Differing values are shown as an empty control with a hint, so that none of them passes for
    // the value of all pages.
    QString value = field.mixed ? QString() : field.value;
    if (tag == ContentType) {
        // "text/html; charset=utf-8" is edited as "utf-8"; newTag() puts the rest in front again.
        value = value.section("charset=", 1, -1, QString::SectionCaseInsensitiveSeps).trimmed();
    } else if (tag == RevisitAfter) {
        // "7 days" is shown as "7". A value with another unit, such as "2 weeks", is shown whole.
        value = value.section(" day", 0, 0, QString::SectionCaseInsensitiveSeps);
    } else if (tag == Language && !value.isEmpty()) {
        const auto box = static_cast<QComboBox *>(field.controls.front());
        // The brackets keep "en" from finding "en-us" or a part of a language's name. An unknown
        // code stays as it is and ends up in the hint.
        const int found = box->findText('[' + value + ']', Qt::MatchContains);
        value = found < 0 ? value : box->itemText(found);
    } else if (tag == Refresh) {
        const JXHtmlLib::PageRefresh refresh = JXHtmlLib::ReadRefresh(value);
        value = refresh.address;
        setText(field.controls[1], refresh.seconds);
    } else if (tag == Expires) {
        const QDateTime date = ParseExpiresDate(value);
        // The first day stands for no date. As m_loading is set, the pickers don't rewrite the
        // tag's text in their own format.
        m_date->setDate(date.isValid() ? date.date() : m_date->minimumDate());
        m_time->setTime(date.isValid() ? date.time() : QTime(0, 0));
        showExpiry(!isEmpty(m_date));
    }
    QWidget *control = field.controls.front();
    setText(control, value);
    // A value that the list doesn't have is at least told.
    const QString other = textOf(control).isEmpty() ? value : QString();
    setHint(control, field.mixed ? tr("<This tag is not the same in selected pages>") : other);
}

void MetaEditor::setReadOnly(bool readOnly)
{
    m_readOnly = readOnly;
    updateControls();
}

void MetaEditor::setKeepLocked(bool keep)
{
    m_keepLocked = keep;
    updateControls();
}

void MetaEditor::updateControls()
{
    for (const Field &field : m_fields) {
        // Only a tag that is locked on all pages is closed to editing; one that is locked on some
        // can still be changed.
        const bool editable = !m_readOnly && !(m_keepLocked && field.locked == OnAllPages);
        // Delete must also work when the control looks empty: for differing values, or for one
        // that the list doesn't have. Once the field is edited, only what the controls hold
        // counts.
        bool any = !field.edited && (field.mixed || !field.value.isEmpty());
        for (QWidget *control : field.controls) {
            setEditable(control, editable);
            any |= !textOf(control).isEmpty();
        }
        // Title, keywords and description have no Delete button.
        if (field.remove)
            field.remove->setEnabled(editable && any);
    }
    // The pickers aren't among the field's controls, so they follow the text line that the loop
    // has just set.
    const bool editable = !m_fields[Expires].controls.front()->property("readOnly").toBool();
    m_date->setEnabled(editable);
    m_time->setEnabled(editable);
    for (QWidget *button : m_saves)
        button->setEnabled(!m_readOnly && !m_changes.empty());
}

void MetaEditor::setKeywords(const QStringList &keywords)
{
    m_keywords = keywords;
    showCounts();
}

void MetaEditor::showCounts()
{
    for (const MetaTag tag : {Title, Keywords, Description}) {
        const Count &count = m_counts[tag];
        const Field &field = m_fields[tag];
        const QString text = textOf(field.controls.front());
        // The control is empty while the pages differ, and "0 words" would be wrong for them. Once
        // the user types, the counts hold again.
        const bool differs = field.mixed && !field.edited;
        const int words = zqwtool::GetWordCnt(zqwtool::PrepareText(text));
        count.words->setText(differs ? tr("n/a") : words == 1 ? tr("1 word") : tr("%1 words").arg(words));
        count.characters->setText(differs ? QString() : text.size() == 1 ? tr("1 character") : tr("%1 characters").arg(text.size()));
        // count() fills the table and returns whether a keyword follows itself.
        count.warning->setVisible(count.table->count(m_keywords, text));
    }
}

void MetaEditor::edited(MetaTag tag)
{
    if (m_loading || m_readOnly)
        return;
    m_fields[tag].edited = true;
    // The hint told of differing or unlisted values, which the new text replaces.
    setHint(m_fields[tag].controls.front(), {});
    // Has to come before newTag(), which reads the seconds that this may fill in.
    if (tag == Refresh)
        completeRefresh();

    // Each tag has at most one entry, and the latest edit replaces it. A deleted tag stays in the
    // list with an empty text, so that the deletion is saved, too.
    const TagChange change{MetaTagNames()[tag], newTag(tag)};
    const auto found = std::ranges::find(m_changes, change.name, &TagChange::name);
    if (found == m_changes.end())
        m_changes.push_back(change);
    else
        *found = change;
    updateControls();
    m_calm.start();
}

// Zero seconds without an address would load the page again and again.
void MetaEditor::completeRefresh()
{
    const auto address = static_cast<QLineEdit *>(m_fields[Refresh].controls[0]);
    const auto seconds = static_cast<QLineEdit *>(m_fields[Refresh].controls[1]);
    // This is called from edited(), and the signal of the seconds would lead there again.
    const QSignalBlocker quiet(seconds);
    // An address without seconds gets "0", and that "0" goes when the address does; any other
    // number stays. While the user is in the seconds field nothing is changed under his hands.
    if (!address->text().isEmpty() && seconds->text().isEmpty() && !seconds->hasFocus())
        seconds->setText("0");
    else if (address->text().isEmpty() && seconds->text() == "0" && !seconds->hasFocus())
        seconds->clear();
}

// Returns the whole tag, or an empty text when the tag shall go. Only the content type always
// gives a tag, "text/html" alone if no charset is entered.
QString MetaEditor::newTag(MetaTag tag) const
{
    const QString &name = MetaTagNames()[tag];
    const QString text = textOf(m_fields[tag].controls.front());
    const QString encoded = AroundCode(text, EncodeHtmlEntities);
    // The notice comes once: its state is switched off before it is shown.
    if (encoded != text && Coreforms::DSAIdentsGetState("entity_in_meta_prompt")) {
        Coreforms::DSAIdentsSetState("entity_in_meta_prompt", false);
        zqVaxoUtils::MessageToMeX("Editor", 0, tr(invalidCharacters), core::LogInformation);
    }
    if (tag == ContentType)
        return metaTag("http-equiv", name, text.isEmpty() ? "text/html" : "text/html; charset=" + encoded);
    if (tag == Refresh) {
        // "2,5 sec" becomes "2.5": digits of other scripts are turned into Latin ones, the comma
        // into a point, and the next step drops the rest.
        QString seconds = platform::latinDigits(textOf(m_fields[tag].controls[1])).replace(u',', u'.');
        seconds.removeIf([](QChar c) { return !c.isDigit() && c != u'.'; }); // of "2,5" and "5 sec" browsers take the rest for the address
        if (text.isEmpty() && seconds.isEmpty())
            return {};
        const bool isHost = text.startsWith("www.", Qt::CaseInsensitive); // browsers would look for a page of that name
        const QString address = text.isEmpty() ? QString() : (isHost ? ";url=http://" : ";url=") + encoded;
        // An address without seconds gives "0;url=" and the address; 5 seconds without an address
        // give just "5", which reloads the page itself.
        return metaTag("http-equiv", name, (seconds.isEmpty() ? "0" : seconds) + address);
    }
    if (text.isEmpty())
        return {};
    if (tag == Title)
        return "<title>" + encoded + "</title>";
    if (tag == RevisitAfter) {
        const QString period = platform::latinDigits(encoded).trimmed();
        // "7" becomes "7 days", while "2 weeks" has letters and is kept as it is.
        const bool hasUnit = std::ranges::any_of(period, [](QChar c) { return c.isLetter(); });
        return metaTag("http-equiv", name, hasUnit ? period : period + " days");
    }
    if (tag == Language)
        return metaTag("name", name, text.section('[', 1).section(']', 0, 0));
    return metaTag(tag == Pragma || tag == Expires ? "http-equiv" : "name", name, encoded);
}

void MetaEditor::remove(MetaTag tag)
{
    // Clearing the controls one by one would make several edits, some with half of the old value.
    // So they are cleared quietly, and edited() is called once at the end.
    m_loading = true;
    for (QWidget *control : m_fields[tag].controls)
        setText(control, {});
    // The focus goes to Author afterwards, because in the text line it would bring the pickers
    // back at once.
    if (tag == Expires) {
        m_date->setDate(m_date->minimumDate());
        m_time->setTime(QTime(0, 0));
        showExpiry(false);
    }
    m_loading = false;
    edited(tag);
    (tag == Expires ? m_fields[Author] : m_fields[tag]).controls.front()->setFocus();
}

void MetaEditor::changesSaved()
{
    // Only the list of changes is emptied; the controls keep showing what was saved.
    m_changes.clear();
    updateControls();
}

void MetaEditor::forgetChanges()
{
    // Shows the values last given to ShowTagValue() again. Without changes nothing is redrawn, and
    // cursors stay where they are.
    if (!m_changes.empty())
        UpdateTemplateMarkers();
}

} // namespace Headedit

#include "moc_MetaEditor.cpp"
