#pragma once
// The profile editor's fields for pictures, and for header and footer. Each changes its value at once, and only to what is allowed.
#include "Clientcore/Profile.h"
#include <QWidget>

class QCheckBox;
class QLabel;
class QPlainTextEdit;
class QRadioButton;

namespace clients {

struct TPictureLimits
{
    QString purpose; // "the splash screen"
    int kilobytes;
    QSize least{}, most{}; // in pixels, where that matters
};

// These throw the reason for which the file can't be taken.
Clientcore::TPicture LoadPicture(const QString &fileName, const TPictureLimits &limits);
Clientcore::TProfileText LoadProfileText(const QString &fileName, const QString &section); // "header"

class TPictureField : public QWidget
{
public:
    TPictureField(Clientcore::TPicture &picture, const QString &caption, const TPictureLimits &limits);
    void Load(const QString &fileName); // tells the user when it can't

private:
    class TPreview;
    Clientcore::TPicture &m_picture;
    const TPictureLimits m_limits;
    TPreview *m_preview;
};

class TTextField : public QWidget
{
public:
    TTextField(const Clientcore::TProfileText &stored, const QString &section); // "header", "footer"
    Clientcore::TProfileText Value() const;
    QString Problem() const; // of the file that is to be used

private:
    void load(const QString &fileName);

    const QString m_section;
    Clientcore::TProfileText m_file; // as it was read, perhaps on another computer
    QString m_fileName;
    QCheckBox *m_used;
    QRadioButton *m_fromFile;
    QPlainTextEdit *m_typed, *m_content;
    QLabel *m_problem;
};

} // namespace clients
