#include "Clientcore/Manager.h"

extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<Clientcore::TClientManagerProxy>());
}
