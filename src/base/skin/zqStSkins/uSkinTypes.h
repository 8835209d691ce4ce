#pragma once
// What skin, slices, drawers and controls tell each other.
#include <QList>
#include <QString>

namespace zqStSkins {

enum TstSkinItemEnum { eiNcClient, eiFocus, eiSelect, eiClient }; // frame, focus, selection and content of a control
enum TstSkinItemType { tiBody, tiItems };                         // a part's own decoration; what the control shows in it
enum TstAlignH { alhNone, alhLeft, alhRight, alhCenter, alhClient };
enum TstAlignV { alvNone, alvTop, alvBottom, alvCenter, alvClient };

// What a control, an item or a slice is drawn as.
struct TDrawState
{
    enum Flag : quint32 { First = 0x8, Mixed = 0x10, Expanded = 0x20, Last = 0x40 }; // at the start of its row, half checked, open, at its end
    bool Enabled = true;
    bool Selected = false; // chosen, checked, on
    bool Hot = false;
    bool Down = false;
    bool Focused = false;
    quint32 Flags = 0;

    // One number for the whole state, in which what matters more weighs more.
    quint32 Weight() const
    {
        return Flags | quint32(Selected) << 24 | quint32(Hot) << 25 | quint32(Down) << 26 | quint32(Focused) << 27
            | quint32(!Enabled) << 28;
    }
    // The weight of a state's name in a skin: first, mixed, expanded, last, selected, hot, down, focused, disabled. 0 for any other.
    static quint32 WeightOf(QStringView name);
};

// A value that depends on the state: color="paper" color.hot="hover" color.selected.hot="accent" in a skin. Of the values
// whose states all hold, that with the greatest weight counts.
template<class T>
class TByState
{
public:
    TByState(T normal = T()) : m_values{{0, std::move(normal)}} {}

    const T &at(const TDrawState &state) const
    {
        const quint32 weight = state.Weight();
        auto value = m_values.begin();
        while ((value->states & weight) != value->states)
            ++value;
        return value->value;
    }
    void set(quint32 states, T value)
    {
        auto place = m_values.begin();
        while (place->states > states)
            ++place;
        if (place->states == states)
            place->value = std::move(value);
        else
            m_values.insert(place, {states, std::move(value)});
    }

private:
    struct Value
    {
        quint32 states;
        T value;
    };
    QList<Value> m_values; // the greatest weight first, the normal value last
};

} // namespace zqStSkins
