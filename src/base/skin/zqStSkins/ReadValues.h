#pragma once
// Values of a skin's description.
#include "platform/objects/Text.h"
#include "zqStSkins/uSkinManager.h"
#include "zqxml/Xml.h"

namespace zqStSkins {

// Leave the value alone when the attribute is missing or bad; a bad one is reported.
void ReadValue(const zqxml::TXmlAttribute &attribute, int &value, TSkinManager &manager);
void ReadValue(const zqxml::TXmlAttribute &attribute, bool &value, TSkinManager &manager);
void ReadValue(const zqxml::TXmlAttribute &attribute, QColor &value, TSkinManager &manager); // "none" is transparent
void ReadMargins(const zqxml::TXmlNode &element, QMargins &margins, TSkinManager &manager); // left, top, right, bottom

template<class T>
void ReadValue(const zqxml::TXmlNode &description, const char *name, T &value, TSkinManager &manager)
{
    if (const auto attribute = description.GetAttribute(name))
        ReadValue(attribute, value, manager);
}

// "color" and all of "color.hot", "color.selected.hot"…
template<class T>
void ReadValue(const zqxml::TXmlNode &description, const char *name, TByState<T> &value, TSkinManager &manager)
{
    for (auto attribute = description.GetAttributes(); attribute; attribute = attribute.GetNext()) {
        const QStringList names = attribute.GetName().split('.');
        if (names[0] != QLatin1String(name))
            continue;
        quint32 states = 0;
        for (const QString &state : names.sliced(1)) {
            const quint32 weight = TDrawState::WeightOf(state);
            if (!weight)
                manager.Report(tr("There is no state %1.").arg(state), description);
            states |= weight;
        }
        T read = value.at({});
        ReadValue(attribute, read, manager);
        if (names.size() == 1 || states)
            value.set(states, read);
    }
}

} // namespace zqStSkins
