// How reports look: the user's logo, texts, style and language.
#include "core/StoredSettings.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Settingshub/Pages.h"
#include "framework/contracts/Host.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Remember.h"
#include "platform/system/Responds.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqUTF/EncodingHTML.h"
#include "zqVaxoUtils/OwnFiles.h"
#include "zqVaxoUtils/ReportStyles.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QDir>
#include <QFileDialog>
#include <QImageReader>

namespace Settingshub {

using namespace zqStSkinCtrls;
using zqVaxoUtils::TReportStyleDesc;

namespace {

// Report options live in the root of the configuration tree, not in the profile key that Stored
// and Store work on. TellChangedSettings flushes that tree once all pages are saved.
QVariant option(const QString &name)
{
    return Crawlcfg::ConfigManager()->GetRoot()->GetValue(name);
}

// Changes the tree in memory's hands only as far as SetValue goes; the Flush in
// TellChangedSettings follows after the last page's Save.
void setOption(const QString &name, const QVariant &value)
{
    Crawlcfg::ConfigManager()->GetRoot()->SetValue(name, value);
}

// Ties the widget's visibility to the box and returns the box, so that the call can stand inside a
// layout list.
QCheckBox *shows(QCheckBox *box, QWidget *widget)
{
    // The signal comes only with later changes, so the first state is set by hand.
    widget->setVisible(box->isChecked());
    QObject::connect(box, &QCheckBox::toggled, widget, &QWidget::setVisible);
    return box;
}

// Wraps a layout in a widget of its own, because a layout can't be hidden but the widget around it
// can. The pages need this for shows and for switching between typed text and file.
QWidget *part(QLayout *layout)
{
    return panel(fill(layout));
}

// Shows what is in the file that an edit names, or why it can't.
class TFilePreview : public QStackedWidget
{
public:
    using Show = std::function<void(const QString &fileName)>; // throws
    // The order of the two addWidget calls matters: the content becomes index 0 and the message
    // index 1, and refresh picks between them by these numbers.
    TFilePreview(QLineEdit *file, QWidget *content, Show show)
        : m_missing(text({}, "gray_text")), m_show(std::move(show))
    {
        m_missing->setAlignment(Qt::AlignCenter);
        addWidget(content);
        addWidget(m_missing);
        setMinimumHeight(120);
        connect(file, &QLineEdit::textChanged, this, &TFilePreview::refresh);
        // Nothing has been edited yet, so no signal would show the file that was stored.
        refresh(file->text());
    }

private:
    // Runs at each change of the text, also while a name is being typed, so a half-typed name
    // simply shows the message for a file that does not exist.
    void refresh(const QString &fileName)
    {
        QString problem;
        try {
            if (!fileName.isEmpty() && !QFileInfo(fileName).isFile())
                throw Exception(tr("The file %1 does not exist.").arg(fileName));
            if (!fileName.isEmpty())
                m_show(fileName);
        } catch (const Exception &error) {
            // A failure of m_show ends here as text in the preview. Choosing a bad file therefore
            // never interrupts the editing, and the name stays in the edit.
            problem = error.text();
        }
        m_missing->setText(plain(problem));
        // False is index 0, the content, and true is index 1, the message. An existing file that
        // m_show accepts gives 0; a missing one gives 1 with its reason. An empty name gives 1
        // too, but with an empty message, so the preview is blank instead of showing the previous
        // file.
        setCurrentIndex(fileName.isEmpty() || !problem.isEmpty());
    }

    QLabel *m_missing;
    const Show m_show;
};

// The dialog callback copies caption and filter, since it runs long after this function has
// returned. It begins at the present name, or in the documents folder when there is none.
QLineEdit *fileField(QString &fileName, const QString &caption, const QString &filter)
{
    return zqDialogUtils::dialogEdit(fileName, tr("Choose a file"), [=](const QString &now) {
        return QFileDialog::getOpenFileName(QApplication::activeWindow(), caption, now.isEmpty() ? platform::documentsStart() : now, filter);
    });
}

// Throws when nothing can be shown, which TFilePreview turns into its message.
void showPicture(QLabel *label, const QString &fileName)
{
    QImageReader reader(fileName);
    // The content decides, so a PNG that is named .jpg is still shown.
    reader.setDecideFormatFromContent(true);
    const QImage picture = reader.read();
    if (picture.isNull())
        throw Exception(tr("The file %1 is no picture that can be shown.").arg(fileName));
    // Bigger pictures are shrunk into this box with their proportions kept: 720 x 200 is halved to
    // 360 x 100. Smaller ones are not enlarged, so 100 x 50 stays as it is.
    const QSize most(360, 180);
    const bool fits = picture.width() <= most.width() && picture.height() <= most.height();
    label->setPixmap(QPixmap::fromImage(fits ? picture : picture.scaled(most, Qt::KeepAspectRatio, Qt::SmoothTransformation)));
}

// The members hold the edited copy; the options change only in Save.
class TLogoPage : public TSettingsPage
{
public:
    TLogoPage() : m_enabled(option("Rpt_Logo_Enabled").toBool()), m_file(option("Rpt_Logo").toString())
    {
        const QString filter = tr("Pictures") + " (*.jpg *.jpeg *.jpe *.gif *.png);;" + tr("All files") + " (*)";
        auto *file = named("edLogo", fileField(m_file, tr("Your report logo "), filter));
        auto *picture = named("imgLogo", new QLabel);
        picture->setAlignment(Qt::AlignCenter);
        auto *preview = new TFilePreview(file, picture, [picture](const QString &name) { showPicture(picture, name); });
        auto *logo = part(column({field(tr("... from &file"), file), group(tr("Preview"), preview)}));
        // The box hides the whole part below it, while the chosen file name is kept and saved even
        // when the logo is off.
        setLayout(column({shows(named("cbLogo", editor(m_enabled, tr("&Use custom logo"))), logo), logo, stretch}));
    }
    void Save() override
    {
        setOption("Rpt_Logo_Enabled", m_enabled);
        setOption("Rpt_Logo", m_file);
        // Handed over whether or not the logo is enabled, and with an empty name if no file was
        // chosen.
        zqVaxoUtils::KeepReportFile(m_file);
    }

private:
    bool m_enabled;
    QString m_file;
};

// Serves header and footer alike; the name given is the stem of all keys. "Header" leads to
// Rpt_Header_Enabled, Rpt_Header_File, Rpt_Header and Rpt_Header_Unused. Rpt_Header holds either
// the text itself or a file name, and Rpt_Header_File tells which.
class TTextPage : public TSettingsPage
{
public:
    struct Texts
    {
        QString use, file, note;
    };
    // m_name is declared before the flags and so is ready when their initializers build keys from
    // it. The body then puts the value in use into m_file or m_text as m_isFile says, and the
    // laid-aside one into the other, so both fields are filled whichever choice is active.
    TTextPage(const QString &name, const Texts &texts)
        : m_name("Rpt_" + name), m_enabled(option(m_name + "_Enabled").toBool()), m_isFile(option(m_name + "_File").toBool())
    {
        (m_isFile ? m_file : m_text) = option(m_name).toString();
        (m_isFile ? m_text : m_file) = Stored(qPrintable(m_name + Unused), QString());
        const QString pages = "*.html *.htm *.xhtml *.shtml";
        const QString filter = tr("HTML pages") + " (" + pages + ");;" + tr("Text files") + " (*.txt);;"
            + tr("All supported files") + " (*.txt " + pages + ")";
        auto *file = named("edFile", fileField(m_file, texts.file, filter));
        auto *content = named("mmContent", new QPlainTextEdit);
        content->setReadOnly(true);
        auto *preview = new TFilePreview(file, content, [content](const QString &fileName) {
            // The kind is checked before the file is read, so that a wrong choice gives its own
            // message and not a page of garbage.
            if (!zqVaxoUtils::IsReportText(fileName))
                throw Exception(tr("The file %1 is neither an HTML page nor a text file (.txt).").arg(fileName));
            content->setPlainText(zqUTF::PageToUnicode(platform::readFile(fileName)));
        });
        auto *typed = named("edText", editor(m_text));
        auto *chosen = part(column({file, preview}));
        // The only place that changes m_isFile after loading, so the flag and the visible part
        // can't drift apart. Index 0 is the typed text and 1 the file, in the order of the radio
        // buttons below.
        const auto show = [this, typed, chosen](int index) {
            m_isFile = index == 1;
            typed->setVisible(!m_isFile);
            chosen->setVisible(m_isFile);
        };
        // Sets the first visibility; the flag converts to the index, false to 0 and true to 1.
        show(m_isFile);
        const auto choices = radioButtons({tr("Enter some &text (you may use HTML tags)"), tr("from &file")}, m_isFile, show);
        auto *all = part(column({choices, typed, chosen, text(texts.note, "hint_text")}));
        setLayout(column({shows(named("cbUse", editor(m_enabled, texts.use)), all), all, stretch}));
    }
    // Both values survive a switch of the choice. With the file h.html chosen and "Hi" typed
    // earlier, Rpt_Header gets h.html and Rpt_Header_Unused gets "Hi"; the constructor puts them
    // back into the same fields.
    void Save() override
    {
        setOption(m_name + "_Enabled", m_enabled);
        setOption(m_name + "_File", m_isFile);
        setOption(m_name, m_isFile ? m_file : m_text);
        Store(qPrintable(m_name + Unused), m_isFile ? m_text : m_file);
        zqVaxoUtils::KeepReportFile(m_file);
        // The page may name pictures that the report needs as well. They are looked for last, when
        // the values above have already been set.
        platform::attempt([&] {
            const QString html = m_isFile ? zqUTF::PageToUnicode(platform::readFile(m_file)) : m_text;
            // The folder that goes with the pictures' names: that of the chosen page, or the
            // program's BIN folder for typed text, which has no place of its own.
            const QDir folder = m_isFile ? QFileInfo(m_file).dir() : platform::programFile("BIN");
            for (const zqVaxoUtils::TReportPicture &picture : zqVaxoUtils::ReportPictures(html, folder))
                zqVaxoUtils::KeepReportFile(picture.File);
        });
    }

private:
    static constexpr QLatin1StringView Unused{"_Unused"}; // what the other choice takes up again
    const QString m_name;
    bool m_enabled, m_isFile;
    QString m_text, m_file;
};

// m_style stays empty until a scheme is chosen, and Save then leaves the stored style alone.
class TColorSchemePage : public TSettingsPage
{
public:
    TColorSchemePage() : m_schemes(zqVaxoUtils::ReportStyles())
    {
        auto *names = named("cbScheme", new QComboBox);
        auto *preview = named("Preview", new zqHtmlPreview::HtmlView([](const QString &) {}));
        // Only file names are compared, without regard to case, so the folder in which a style
        // lies doesn't matter. If none matches, chosen stays -1 and no scheme is selected.
        const QString current = QFileInfo(zqVaxoUtils::GetCSSFilename()).fileName();
        int chosen = -1;
        for (const TReportStyleDesc &scheme : m_schemes) {
            if (QFileInfo(scheme.style).fileName().compare(current, Qt::CaseInsensitive) == 0)
                chosen = names->count();
            names->addItem(scheme.name);
        }
        names->setCurrentIndex(-1); // adding the first one has chosen it
        // Connected after the list is filled and reset to -1, so choose runs first for the real
        // choice. Without the reset, choosing index 0 would be no change, no signal would come and
        // the preview would stay blank.
        connect(names, &QComboBox::currentIndexChanged, this, [this, preview](int index) { choose(index, *preview); });
        names->setCurrentIndex(chosen);
        // The placeholder becomes current as it is added, so choose runs with 0 on an empty list.
        if (m_schemes.isEmpty()) {
            names->addItem(tr("Default"));
            names->setEnabled(false);
        }
        setLayout(column({field(tr("Color &scheme"), names), grow(group(tr("Preview"), grow(preview)))}));
    }
    void Save() override
    {
        if (!m_style.isEmpty())
            Store("Style", m_style);
    }

private:
    void choose(int index, zqHtmlPreview::HtmlView &preview)
    {
        // value() gives an empty description for an index outside the list, such as -1, where at()
        // would not be allowed.
        const TReportStyleDesc scheme = m_schemes.value(index);
        m_style = QFileInfo(scheme.style).fileName();
        QString page;
        if (QFileInfo(scheme.preview).isFile())
            page = QString::fromUtf8(platform::readFile(scheme.preview));
        // The preview page carries a placeholder where the style's file name belongs, and the
        // style's folder goes along as the second argument. Without a preview file the page is
        // empty.
        preview.setHtml(page.replace("%ZUZ_CSS_STYLE_FILE%", m_style), QFileInfo(scheme.style).path());
    }

    const QList<TReportStyleDesc> m_schemes;
    QString m_style;
};

class TLanguagePage : public TSettingsPage
{
public:
    TLanguagePage()
    {
        // Pairs of a caption and a language code; the code is what is stored.
        const auto known = zqVaxoUtils::ReportLanguages();
        zqVaxoUtils::TZQStorage storage;
        m_localize = storage.ReadVariant("KERNEL", "reports.localization", false).toBool();
        m_language = storage.ReadVariant("KERNEL", "reports.locale.default", "en").toString();
        // A stored language that is no longer offered would leave the list without a choice. The
        // page falls back to "en" with localization off, and this reaches the storage only with
        // Save.
        if (std::none_of(known.begin(), known.end(), [this](const auto &each) { return each.second == m_language; })) {
            m_language = "en";
            m_localize = false;
        }
        auto *list = named("cbLanguage", choice(m_language, known));
        auto *localize = enables(named("cbLocalize", editor(m_localize, tr("&Localize exported and emailed report"))), {list});
        auto *help = link(tr("How to localize reports in other languages"),
                          [] { core::Host()->openHelp(25149); });
        setLayout(column({localize, field(tr("&Set a default language of the exported and emailed reports:"), list), row({help, stretch}), stretch}));
    }
    void Save() override
    {
        // Both values go in one call, into the same KERNEL group that the constructor reads.
        core::WriteGroups(0, {{"KERNEL", {{"reports.localization", m_localize}, {"reports.locale.default", m_language}}}});
    }

private:
    bool m_localize;
    QString m_language;
};

} // namespace

TSettingsPage *NewLogoPage()
{
    return new TLogoPage;
}

TSettingsPage *NewHeaderPage()
{
    return new TTextPage("Header", {tr("&Use custom header"), tr("Your text file to be included as a report header"),
                                          tr("Note: custom header is not exported into .xls (Microsoft Excel) files.")});
}

TSettingsPage *NewFooterPage()
{
    return new TTextPage("Footer", {tr("&Use custom footer"), tr("Your text file to be included as a report footer"),
                                          tr("Note: custom footer is not exported into .xls (Microsoft Excel) files.")});
}

TSettingsPage *NewColorSchemePage()
{
    return new TColorSchemePage;
}

TSettingsPage *NewLanguagePage()
{
    return new TLanguagePage;
}

} // namespace Settingshub
