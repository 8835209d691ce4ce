#include "core/Images.h"
#include "core/Managers.h"

namespace core {

namespace {

class Manager : public Object<IGlobalImageLists>
{
public:
    std::shared_ptr<ImageList> Get(const QString &name) const override { return m_lists.value(name.toLower()); }
    void Register(const QString &name, const std::shared_ptr<ImageList> &list) override
    {
        if (list)
            m_lists.insert(name.toLower(), list);
        else
            m_lists.remove(name.toLower());
    }

private:
    QHash<QString, std::shared_ptr<ImageList>> m_lists;
};

std::function<QIcon(const QString &)> pictureReader = [](const QString &fileName) { return QIcon(fileName); };

} // namespace

QIcon readPicture(const QString &fileName)
{
    return pictureReader(fileName);
}

void setPictureReader(std::function<QIcon(const QString &)> reader)
{
    pictureReader = std::move(reader);
}

Ref<IInterface> makeGlobalImageLists()
{
    return std::make_shared<Manager>();
}

} // namespace core
