/*
 * Lets the user choose the sitemap types, their compression and the folder in a modal dialog. The
 * fields are bound to a copy of the settings and to four booleans, which accept() turns back into
 * the numbers that the settings keep. EditSitemapSettings hands the copy to its caller once the
 * dialog has been accepted.
 */
#include "zqSitemaps/uSitemapSettings.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqdlgs/Dialogs.h"
#include <QDir>

using namespace zqStSkinCtrls;

namespace zqSitemaps {

namespace {

class TfrmSitemapSettings : public zqdlgs::TdlgSimple3
{
public:
    // A number of 0, 1 or 2 is split into two marks: inXML = 2 sets m_xml and m_xmlPacked, 1 sets
    // the first alone, 0 neither.
    explicit TfrmSitemapSettings(TSettings &settings)
        : TdlgSimple3(tr("Sitemap generation settings"), tr("Choose the sitemap types to create and the folder to save them to"), 2016),
          m_settings(settings), m_xml(settings.inXML > 0), m_xmlPacked(settings.inXML > 1), m_txt(settings.inTXT > 0),
          m_txtPacked(settings.inTXT > 1)
    {
        setWindowTitle(tr("Sitemaps settings"));
        const auto hint = [](const QString &hint) { return text(hint, "hint_text"); };
        const auto below = [](QWidget *widget) { return row({space(16), grow(widget)}); };
        auto xmlPacked = named("cbXMLgz", editor(m_xmlPacked, tr("Use compression (.xml.gz)")));
        auto txtPacked = named("cbTXTgz", editor(m_txtPacked, tr("Use compression (.txt.gz)")));
        auto folder = named("edFolder", zqDialogUtils::folderEdit(m_settings.folder, tr("Choose the folder:")));
        setContent(column({
            group(tr("Sitemap types"), column({
                hint(tr("If your site has more than 100 pages, we suggest you create compressed sitemaps for faster uploading. Below, check the "
                        "sitemap types you’d like to be generated:")),
                named("cbXML", enables(editor(m_xml, tr("Sitemap in the .xml format (for Google, Bing and Yahoo!)")), {xmlPacked})),
                below(xmlPacked),
                below(hint(tr("It is strongly recommended to use compression if your XML Sitemap includes more than 50000 pages."))),
                named("cbTXT", enables(editor(m_txt, tr("Sitemap in the .txt format (for Yahoo! and optionally for Google)")), {txtPacked})),
                below(txtPacked),
                named("cbROR", editor(m_settings.inROR, tr("ROR Sitemap (for ANY search engine)"))),
                named("cbHTML", editor(m_settings.inHTML, tr("Sitemap in .html format"))),
                below(hint(tr("Check this option to create an HTML sitemap that displays your entire website structure and helps visitors "
                              "navigate across it."))),
            })),
            group(tr("Select the folder to save the generated sitemaps to"), column({field(tr("Save sitemaps to:"), folder)})),
        }));
        // Reads the bound fields, not the widgets, so an editor must have stored its new value
        // before this runs.
        const auto check = [this] {
            button(QDialogButtonBox::Ok)->setEnabled((m_xml || m_txt || m_settings.inROR || m_settings.inHTML) && !m_settings.folder.trimmed().isEmpty());
        };
        // Has to follow setContent: findChildren sees a box only once it is below the dialog.
        for (const QCheckBox *box : findChildren<QCheckBox *>())
            connect(box, &QCheckBox::toggled, this, check);
        connect(folder, &QLineEdit::textChanged, this, check);
        // No signal has come yet, and a project without a folder must open with OK disabled.
        check();
        resize(900, 600);
    }

    void accept() override
    {
        // Returning before the base class is called keeps the dialog open. A path such as "~/site"
        // is relative too.
        if (QDir::isRelativePath(m_settings.folder.trimmed())) // it would lie wherever the program was started
            return tellWrong(findChild<QLineEdit *>("edFolder"), tr("Please enter the folder's whole path, such as /home/me/site"));
        // The packed mark adds 0 or 1: on and packed gives 2. With the type off it is dropped, so
        // the box opens cleared next time.
        m_settings.inXML = m_xml ? 1 + m_xmlPacked : 0;
        m_settings.inTXT = m_txt ? 1 + m_txtPacked : 0;
        m_settings.folder = m_settings.folder.trimmed();
        TdlgSimple3::accept();
    }

private:
    // Refers to the copy in EditSitemapSettings, which outlives the dialog.
    TSettings &m_settings;
    bool m_xml, m_xmlPacked, m_txt, m_txtPacked;
};

} // namespace

bool EditSitemapSettings(TSettings &settings)
{
    TSettings edited = settings;
    if (TfrmSitemapSettings(edited).exec() != QDialog::Accepted)
        return false;
    settings = edited;
    return true;
}

} // namespace zqSitemaps
