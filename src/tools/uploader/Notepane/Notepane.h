#pragma once
// One file of a panel in a window of its own. The library is loaded when it is first needed:
//
//     const std::unique_ptr<INotepane> editor(platform::exported<TGetINotepane>("Notepane", "GetINotepane")(owner, TKind::Editor));
//     if (editor->Open(*file, false))
//         editor->GetForm().exec();
#include "zqSTFilesCommon/uFilesClasses.h"

class QDialog;

namespace Notepane {

class INotepane
{
public:
    virtual ~INotepane() = default;

    // A server's file is fetched first. False: the user has been told why not, or has cancelled.
    [[nodiscard]] virtual bool Open(const zqSTFilesCommon::TBaseFiles &file, bool readOnly) = 0;
    virtual QDialog &GetForm() = 0;

    std::function<void()> OnUploaded; // the saved file is back on the server
};

enum class TKind { Editor, WebView };
using TGetINotepane = INotepane *(QWidget *owner, TKind kind);

} // namespace Notepane
