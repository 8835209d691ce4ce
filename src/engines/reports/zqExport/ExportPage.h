#pragma once
// A page with the files that it shows, on its way to a folder or into one file. All of it is kept until it is complete.
//
//     TExportPage page(TExportPage::Folder, "/home/me/Links.htm");
//     const QString address = page.AddFile("logo.png", bytes); // "Links_files/logo.png"
//     page.Html = "<img src=\"" + address.toUtf8() + "\">";
//     page.Save();
#include <QByteArray>
#include <QList>
#include <QStringList>

namespace zqExport {

class TExportPage
{
public:
    enum Form {
        Folder,  // the page, and beside it a folder with its files
        Archive, // one file (MHT) that browsers and mail programs read
        Memory
    };
    explicit TExportPage(Form form, const QString &fileName = {});

    struct File
    {
        QString name;
        QByteArray data;
    };
    QByteArray Html; // in UTF-8
    QList<File> Files;
    QString Subject; // of the archive

    QString AddFile(const QString &name, const QByteArray &data); // gives the address for the page

    // The old files stay until the new ones are complete; what a failure leaves half done goes. Gives the files, the page first.
    QStringList Save() const;

private:
    void saveArchive() const;
    QString folder() const; // of the files

    const Form m_form;
    const QString m_fileName;
};

QByteArray DocumentToContentType(const QString &fileName);

} // namespace zqExport
