/*
 * Ties check boxes to the bits of a mask and refuses the click that would clear the last usable
 * one.
 */
#include "Pagegrader/CheckBoxes.h"

namespace Pagegrader {

QCheckBox *MaskBoxes::add(int bit, const QString &name, const QString &text)
{
    auto box = m_boxes[bit] = new QCheckBox(text);
    box->setObjectName(name);
    QObject::connect(box, &QCheckBox::clicked, box, [this, box, bit](bool checked) {
        const int mask = checked ? m_mask | 1 << bit : m_mask & ~(1 << bit);
        if (!(mask & m_counted))
            return box->setChecked(true);
        m_mask = mask;
        if (OnChange)
            OnChange(mask);
    });
    return box;
}

void MaskBoxes::setMask(int mask, int usable)
{
    m_counted = 0;
    for (const auto &[bit, box] : m_boxes)
        m_counted |= usable & 1 << bit;
    // The lowest set bit is the first usable box: with m_counted 6 (binary 110), 6 & -6 is 2, so
    // bit 1 is switched on.
    m_mask = mask & m_counted ? mask : mask | (m_counted & -m_counted); // the first
    for (const auto &[bit, box] : m_boxes) {
        box->setEnabled(m_counted >> bit & 1);
        box->setChecked((m_mask & m_counted) >> bit & 1);
    }
}

} // namespace Pagegrader
