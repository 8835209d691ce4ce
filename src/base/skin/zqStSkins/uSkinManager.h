#pragma once
// The skin that all windows wear. Main thread only.
//
//     const QString problem = SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
//     const TCustomSkin *skin = SkinManager().getSkin("button", "button green");
//
// Skins and template slices are good until the next Changed().
#include "zqStSkins/uSkins.h"
#include <QHash>
#include <QMap>
#include <QObject>
#include <functional>

class QPainter;

namespace zqxml {
class TXmlDocument;
}

namespace zqStSkins {

using TstFillerEvent = std::function<void(TSlice &slice)>;
using TstActiveEvent = std::function<void(QObject *sender, TSlice &slice)>;

class TSkinManager : public QObject
{
    Q_OBJECT

public:
    // A skin's folder or its archive. Loads whatever of it is sound; the result tells what is not, and is empty when all is.
    [[nodiscard]] QString LoadSkin(const QString &path);
    QString getSkinPath() const { return m_path; } // empty while none is loaded
    void Clear(); // widgets are then drawn by the style beneath, in the colours and text styles that they had

    // A file of the skin, by its name there: "style/default.css". Empty when it is missing.
    QByteArray ReadFile(const QString &name) const { return m_files.value(name.toLower()); }
    QStringList FileNames() const { return m_files.keys(); }

    // That of the name, else the class's "default"; none when there is neither.
    const TCustomSkin *getSkin(const QString &skinClass, const QString &name = {}) const;
    QStringList getSkinNames(const QString &skinClass) const;
    // The value of a colour that the skin names ("accent"), or of "#rrggbb" and the like. Invalid for anything else.
    QColor getColor(const QString &name) const;

    // For what reads a skin's description: ReadPicture() takes a file of the skin ("image/check.svg"), Report() notes what is
    // wrong at an element, for the result of LoadSkin().
    QIcon ReadPicture(const QString &file, const zqxml::TXmlNode &description);
    void Report(const QString &problem, const zqxml::TXmlNode &description);
    // What a `slice` element describes, none for an unknown one, and the children of a `slices` element.
    std::unique_ptr<TSlice> ReadSlice(const zqxml::TXmlNode &description);
    TSlices ReadSlices(const zqxml::TXmlNode &description);

    // Templates: single slices, and lists of them ("default" without a name). Adding takes the name from the element.
    const TSlice *getTemplateSlice(const QString &name) const { return m_sliceTemplates.value(name.toLower()).get(); }
    const TSlices *getTemplateSlices(const QString &name = {}) const;
    QStringList getSliceTemplateNames() const;
    QStringList getSlicesTemplateNames() const;
    void AddSliceTemplate(const zqxml::TXmlNode &slice);
    void AddSlicesTemplate(const zqxml::TXmlNode &slices);

    // Where the loaded skin describes a skin ("button.button green"), a template slice or a template list; none for an unknown one.
    zqxml::TXmlNode GetSkinNode(const QString &key);
    zqxml::TXmlNode GetSliceTemplateNode(const QString &name);
    zqxml::TXmlNode GetSlicesTemplateNode(const QString &name);

    // Fillers set values of slices that a skin's description gives to them; events answer clicks on slices.
    void RegisterFiller(const QString &name, TstFillerEvent filler) { m_fillers.insert(name, std::move(filler)); }
    void UnregisterFiller(const QString &name) { m_fillers.remove(name); }
    TstFillerEvent GetFiller(const QString &name) const { return m_fillers.value(name); }
    void RegisterEvent(const QString &name, TstActiveEvent event) { m_events.insert(name, std::move(event)); }
    void UnregisterEvent(const QString &name) { m_events.remove(name); }
    TstActiveEvent GetEvent(const QString &name) const { return m_events.value(name); }

Q_SIGNALS:
    void Changed();

private:
    void unload();
    void readSkin(const zqxml::TXmlNode &description, const QString &prefix);
    zqxml::TXmlNode described();

    QString m_path;
    QHash<QString, QByteArray> m_files;
    std::shared_ptr<zqxml::TXmlDocument> m_description; // for those who ask for its elements
    QHash<QString, QColor> m_colors;
    QMap<QString, TCustomSkin> m_skins;
    QMap<QString, TSlices> m_slicesTemplates;
    QMap<QString, std::shared_ptr<TSlice>> m_sliceTemplates;
    QHash<QString, TstFillerEvent> m_fillers;
    QHash<QString, TstActiveEvent> m_events;
    QStringList m_problems;
};

TSkinManager &SkinManager();

} // namespace zqStSkins
