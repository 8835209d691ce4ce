#pragma once
// Inside the platform layer: functions of outside libraries that few programs need, and that would be a good part of each start.
//
//     CALLED_LATE("libcurl.so.4", curl_easy_init)
//
// declares in this namespace the function of that name, which hides the library's own. The first call loads the library.
namespace platform {

void *lateFunction(const char *library, const char *name);

} // namespace platform

#define CALLED_LATE(library, function)                                                                                                     \
    inline constexpr auto function = [](auto... arguments) {                                                                               \
        static const auto loaded = reinterpret_cast<decltype(&::function)>(lateFunction(library, #function));                              \
        return loaded(arguments...);                                                                                                       \
    };
