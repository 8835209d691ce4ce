#pragma once
// A test's own main window, or whatever else is found by name, while this lives.
//
//     struct MainWindow : Object<core::IHost> { int currentProject() override { return 7; } };
//     const StandIn<MainWindow> host("host");
#include "core/Coreinst.h"

template<class T>
struct StandIn : std::shared_ptr<T>
{
    explicit StandIn(const QString &name) : std::shared_ptr<T>(std::make_shared<T>()), name(name) { core::Core()->Register(name, query<IInterface>(*this)); }
    ~StandIn() { core::Core()->Register(name, {}); }
    StandIn(const StandIn &) = delete;
    StandIn &operator=(const StandIn &) = delete;

    const QString name;
};
