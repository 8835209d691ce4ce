#pragma once
// Objects made by class id. A library lists its classes, which are known once it is loaded:
//     static const platform::ClassEntry entry("{40BF2E94-BA4B-442C-A4C5-942BA37A5D42}", [] { return std::make_shared<Thing>(); });
#include "platform/objects/Interface.h"
#include <functional>

namespace platform {

class ClassEntry
{
public:
    using Maker = std::function<Ref<IInterface>()>;
    ClassEntry(const char (&classId)[39], Maker make);
};

// With a library named, that one is loaded first. Throws when nobody has the class.
Ref<IInterface> createObject(const Guid &classId, const QString &library = {});

} // namespace platform
