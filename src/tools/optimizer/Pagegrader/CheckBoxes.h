#pragma once
// Check boxes that stand for the bits of a mask, of which one stays checked.
#include <QCheckBox>
#include <functional>
#include <map>

namespace Pagegrader {

template<class Widget>
Widget *helped(int context, Widget *widget)
{
    widget->setProperty("helpContext", context);
    return widget;
}

class MaskBoxes
{
public:
    std::function<void(int mask)> OnChange; // by the user

    QCheckBox *add(int bit, const QString &name, const QString &text);
    QCheckBox *box(int bit) const { return m_boxes.at(bit); }
    int mask() const { return m_mask; }
    void setMask(int mask, int usable = ~0); // the others' boxes are disabled, and don't count; bits without a box are kept

private:
    std::map<int, QCheckBox *> m_boxes;
    int m_mask = 0, m_counted = 0;
};

} // namespace Pagegrader
