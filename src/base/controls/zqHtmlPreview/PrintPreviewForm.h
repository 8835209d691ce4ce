#pragma once
#include <QDialog>
#include <QPrinter>
#include <memory>

class QPrintPreviewWidget;

namespace zqHtmlPreview {

class HtmlPage;

class TfmPrintPreview : public QDialog
{
public:
    explicit TfmPrintPreview(const QString &fileName, QWidget *parent = nullptr, const QString &header = {});
    ~TfmPrintPreview() override;

    void Print(); // after the system's print dialog
    int GetPageCount() const;
    void SetCurrentPage(int page); // nothing happens when there is no such page

private:
    void keyPressEvent(QKeyEvent *event) override;
    bool render(QPrinter &printer); // with a window to cancel it when it takes long; false: it was
    double scale() const;
    void setUpPage();
    void readMargins();
    void writeMargins();

    std::unique_ptr<HtmlPage> m_page;
    const QString m_header;
    QPrinter m_printer;
    QPrintPreviewWidget *m_pages;
    bool m_footer = false;
    int m_scale = 0; // in the list of scales
    int m_customScale = 100; // percent
};

} // namespace zqHtmlPreview
