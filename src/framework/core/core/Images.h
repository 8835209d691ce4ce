#pragma once
// Pictures that several deliverables show by number. Main thread only.
#include "platform/objects/Interface.h"
#include <QIcon>
#include <functional>

namespace core {

class ImageList
{
public:
    int add(const QIcon &image)
    {
        m_images.append(image);
        return int(m_images.size()) - 1;
    }
    QIcon image(int index) const { return m_images.value(index); }
    int count() const { return int(m_images.size()); }

private:
    QList<QIcon> m_images;
};

// The picture of an SVG file. The skin sets a reader that draws it in the skin's colors.
QIcon readPicture(const QString &fileName);
void setPictureReader(std::function<QIcon(const QString &fileName)> reader);

class IGlobalImageLists : public virtual IInterface
{
public:
    static constexpr Iid<IGlobalImageLists> iid{"{EFAB5BDD-FC1C-49CD-BABD-BDF94E31EAEA}"};
    virtual std::shared_ptr<ImageList> Get(const QString &name) const = 0; // "default", "global:16x16"; none when unknown
    virtual void Register(const QString &name, const std::shared_ptr<ImageList> &list) = 0; // none removes the name
};

} // namespace core
