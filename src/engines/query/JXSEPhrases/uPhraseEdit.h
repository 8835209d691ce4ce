#pragma once
// The dialog in which phrases are typed in, looked over after an import, or marked.
#include "JXSEPhrases/uImgEdit.h"
#include "zqdlgs/Dialogs.h"

namespace JXSEPhrases {

struct TPhraseEditConfig
{
    QString Caption{}, Header{}, Info{};
    bool MultiEdit = false; // a phrase a line; else one with its description
    QString NameText{};     // "Phrases:" or "Name:"
    bool ShowDescription = true;
    bool Mirror = false; // the one phrase is a site with mirrors
    int HelpContext = 0;
    bool AreAddresses = false;
    // For addresses: the form in which they are kept, empty for what is none. The dialog then asks to correct it.
    std::function<QString(const QString &text)> Normalize{};
};

class TPhraseEditForm : public zqdlgs::TdlgSimple3
{
public:
    // With phrases to edit their texts stay as they are.
    explicit TPhraseEditForm(const TPhraseEditConfig &config, const TPhrases &edited = {});

    void AddLines(const QString &lines); // before it is shown or meanwhile
    const TPhrases &Phrases() const { return m_phrases; } // after OK; edited ones in their order
    void accept() override;
    void reject() override;

private:
    QLayout *linesPage();
    QLayout *singlePage();
    void editMirrors();
    void updateControls();
    QString normalized(const QString &text) const;
    bool takeLines();
    bool takeSingle();

    const TPhraseEditConfig m_config;
    const bool m_editing;
    TPhrases m_phrases;
    TPhrase m_single;
    TMultiImgEdit *m_lines = nullptr;
    TImgEdit *m_name = nullptr;
    QWidget *m_nameLabel = nullptr; // red while the name is no address
    QPushButton *m_mirrors = nullptr;
};

QPushButton *HelpLink(const QString &text, int helpContext); // "More examples"

} // namespace JXSEPhrases
