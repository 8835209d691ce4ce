# One line declares a deliverable; everything that all of them share stands here.
#
#   suite_library(NAME "what it is for" [WIDGETS] [EXPOSES lib…] [USES lib…] [CALLS lib…] [LOADS name…] [PACKAGES pkg…])
#   suite_manager(NAME …)    a library that the framework loads by the manager's name
#   suite_plugin(NAME …)     a library with a <NAME>.plugin.xml beside its sources
#   suite_program(NAME …)
#   suite_maker(NAME …)      a program that only the build runs
#   suite_tests(ROOM [PARTS n] …)  ROOM_tests from the folder tests/; ./test begins with the rooms of the most PARTS, and runs
#                            these side by side. With the same libraries it makes a program of each file in benchmarks/, which
#                            measure, and in sheets/, which draw something to be looked at
#
# The sources are those in the folder of that name. EXPOSES is for libraries whose headers appear in the deliverable's own
# headers, USES for those that only its sources include, CALLS gives headers alone, of what is reached by name at run time.
# LOADS names what has to be built with it, though it doesn't link it: managers that it obtains, programs that it starts.
# PACKAGES names outside libraries, which the deliverable wraps, as pkg-config does.
# ROOMS names folders within that folder, of a deliverable with too many sources for a single one.
# WIDGETS is needed once, at the lowest library that includes Qt Widgets; it goes up from there by itself.
# A deliverable can only link what was declared before it, so the order of the floors and rooms is the architecture. CALLS may
# name a later room of its own floor; what is asked of a higher floor stands in src/framework/contracts.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_SHARED_LIBRARY_PREFIX "")
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)  # libraries are found from the file that needs them, so an installation can be moved
set(SUITE_SHARE ${CMAKE_BINARY_DIR}/share/sorvane)  # what ships, laid out like the program folder
set(SUITE_SANITIZE "" CACHE STRING "address or thread: build everything with that sanitizer, of the package libclang-rt-dev")
find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
find_package(Qt6 6.4 REQUIRED COMPONENTS Core Gui Widgets PrintSupport Svg Test)
set_target_properties(Qt6::Test PROPERTIES INTERFACE_COMPILE_DEFINITIONS QT_TESTLIB_LIB) # without paths, for ccache
find_package(GTest REQUIRED)

set(SUITE_FLAGS -std=c++20 -O2 -g1 -fPIC -pthread -Wall -Wextra -Werror -Wno-overloaded-virtual -Wno-return-type-c-linkage
    -DQT_NO_DEBUG -DQT_NO_KEYWORDS -DQT_NO_CAST_FROM_BYTEARRAY -DQT_NO_URL_CAST_FROM_STRING -D_FILE_OFFSET_BITS=64)
if(SUITE_SANITIZE)
    list(APPEND SUITE_FLAGS -fsanitize=${SUITE_SANITIZE} -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${SUITE_SANITIZE}) # libraries find it in the program
else()
    add_link_options(-Wl,--no-undefined)
endif()
add_compile_options(${SUITE_FLAGS})
add_link_options(-fuse-ld=mold -Wl,--as-needed -Wl,--no-threads) # ninja keeps the cores busy

# ccache keeps its hits across work trees: relative paths, and precompiled headers known by what they contain.
# What it lacks it compiles at once: the compiler tells the headers, so nothing is preprocessed before.
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1
        CCACHE_PCH_EXTSUM=1 CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
endif()

function(suite_precompile NAME FLAGS)
    set(folders)
    foreach(module ${ARGN})
        get_target_property(some Qt6::${module} INTERFACE_INCLUDE_DIRECTORIES)
        list(APPEND folders ${some})
    endforeach()
    list(REMOVE_DUPLICATES folders)
    list(TRANSFORM folders PREPEND -isystem)
    set(header ${CMAKE_BINARY_DIR}/pch/${NAME}.h)
    configure_file(${CMAKE_SOURCE_DIR}/cmake/${NAME}.h ${header} COPYONLY)
    set(command ${CMAKE_CXX_COMPILER} ${SUITE_FLAGS} ${FLAGS} ${folders} -x c++-header ${header})
    # The sum has to change with the header's contents: ccache trusts it.
    add_custom_command(OUTPUT ${header}.gch ${header}.gch.sum
        COMMAND ${command} -fpch-instantiate-templates -c -MD -MF ${header}.d -MT pch/${NAME}.h.gch -o ${header}.gch
        COMMAND sh -c "{ echo '${SUITE_FLAGS} ${FLAGS}'; \"$@\" -E -P; } | sha256sum > pch/${NAME}.h.gch.sum" sh ${command}
        DEPFILE ${header}.d DEPENDS ${header} VERBATIM COMMENT "Precompiling ${NAME}.h")
    add_custom_target(${NAME}_header DEPENDS ${header}.gch)
endfunction()
suite_precompile(suite_core "" Core)
suite_precompile(suite_widgets "" Core Gui Widgets)
set(SUITE_TEST_FLAGS -O0 -DGTEST_HAS_PTHREAD=1 -DQT_GUI_LIB -DQT_WIDGETS_LIB)  # tests are compiled more often than run
if(NOT SUITE_SANITIZE)
    list(APPEND SUITE_TEST_FLAGS -g0) # a test that fails names its line
endif()
suite_precompile(suite_tests "${SUITE_TEST_FLAGS}" Core Gui Widgets Test)

# Where the headers of a deliverable lie, also of one that is declared later.
file(GLOB SUITE_FOLDERS CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/*/* ${CMAKE_SOURCE_DIR}/src/*/*/*)
function(suite_room_of NAME RESULT)
    list(FILTER SUITE_FOLDERS INCLUDE REGEX "/${NAME}$")
    foreach(folder ${SUITE_FOLDERS})
        if(IS_DIRECTORY ${folder})
            cmake_path(GET folder PARENT_PATH room)
            set(${RESULT} ${room} PARENT_SCOPE)
            return()
        endif()
    endforeach()
    message(FATAL_ERROR "${CMAKE_CURRENT_LIST_DIR}: there is no deliverable ${NAME}")
endfunction()

# How high a folder lies.
set(SUITE_FLOORS platform framework base engines services tools programs)
function(suite_height_of FOLDER RESULT)
    cmake_path(RELATIVE_PATH FOLDER BASE_DIRECTORY ${CMAKE_SOURCE_DIR}/src)
    string(REGEX MATCH "^[^/]+" floor ${FOLDER})
    list(FIND SUITE_FLOORS ${floor} height)
    set(${RESULT} ${height} PARENT_SCOPE)
endfunction()

# All that the user runs, without tests, benchmarks and sheets.
add_custom_target(suite)

# `cmake --install build --prefix FOLDER` copies what has been built of it. Updates read a file's version from the marked text.
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/version.cpp
    CONTENT "[[gnu::used, gnu::retain]] static const char version[] = \"@(#)Sorvane version ${PROJECT_VERSION}.0\";\n")
add_library(suite_version OBJECT ${CMAKE_BINARY_DIR}/version.cpp)
function(suite_installs NAME)
    target_sources(${NAME} PRIVATE $<TARGET_OBJECTS:suite_version>)
    get_target_property(type ${NAME} TYPE)
    if(type STREQUAL "EXECUTABLE")
        install(PROGRAMS $<TARGET_FILE:${NAME}> DESTINATION bin OPTIONAL)
    else()
        install(FILES $<TARGET_FILE:${NAME}> DESTINATION lib OPTIONAL)
    endif()
endfunction()

function(suite_deliverable NAME PURPOSE)
    if(NOT PURPOSE MATCHES " ")
        message(FATAL_ERROR "Say in one quoted line after its name what ${NAME} is for")
    endif()
    suite_target(${NAME} ${CMAKE_CURRENT_SOURCE_DIR}/${NAME} ${PURPOSE} ${ARGN})
    if(NOT CMAKE_CURRENT_SOURCE_DIR MATCHES "/tests$")
        add_dependencies(suite ${NAME})
        if(NOT TARGET_IS_MAKER)
            suite_installs(${NAME})
        endif()
    endif()
endfunction()

# moc output for each header or source that holds a Q_OBJECT: `#include "moc_<unit>.cpp"` or "<unit>.moc" ends the source.
function(suite_moc TARGET)
    foreach(file ${ARGN})
        file(STRINGS ${file} found REGEX "^[ \t]*(Q_OBJECT|Q_GADGET|Q_NAMESPACE)" LIMIT_COUNT 1)
        if(found)
            cmake_path(GET file STEM unit)
            set(output moc_${unit}.cpp)
            if(file MATCHES "\\.cpp$")
                set(output ${unit}.moc)
            endif()
            set(output ${CMAKE_CURRENT_BINARY_DIR}/${TARGET}_moc/${output})
            add_custom_command(OUTPUT ${output} COMMAND Qt6::moc --no-notes -o ${output} ${file} DEPENDS ${file} VERBATIM)
            set_source_files_properties(${output} PROPERTIES HEADER_FILE_ONLY ON)
            target_sources(${TARGET} PRIVATE ${output})
        endif()
    endforeach()
    target_include_directories(${TARGET} PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/${TARGET}_moc)
endfunction()

function(suite_target TARGET FOLDER)
    cmake_parse_arguments(ARG "WIDGETS" "" "EXPOSES;USES;CALLS;LOADS;PACKAGES;ROOMS" ${ARGN})
    list(POP_FRONT ARG_UNPARSED_ARGUMENTS purpose)
    if(ARG_UNPARSED_ARGUMENTS)
        message(FATAL_ERROR "${TARGET}: what is ${ARG_UNPARSED_ARGUMENTS}?")
    endif()
    list(TRANSFORM ARG_ROOMS PREPEND ${FOLDER}/ OUTPUT_VARIABLE folders)
    list(APPEND folders ${FOLDER})
    list(TRANSFORM folders APPEND /*.cpp OUTPUT_VARIABLE sources)
    list(TRANSFORM folders APPEND /*.h OUTPUT_VARIABLE headers)
    file(GLOB files CONFIGURE_DEPENDS ${sources} ${headers})
    target_sources(${TARGET} PRIVATE ${files})
    suite_moc(${TARGET} ${files})
    get_target_property(type ${TARGET} TYPE)
    foreach(other ${ARG_EXPOSES} ${ARG_USES})
        if(NOT TARGET ${other})
            message(FATAL_ERROR "${TARGET} uses ${other}, which no earlier floor or room has declared. "
                "Arrows point down only: see docs/architecture.md")
        endif()
        get_target_property(widgets ${other} SUITE_WIDGETS)
        if(widgets)
            set(ARG_WIDGETS ON)
        endif()
    endforeach()
    cmake_path(GET FOLDER PARENT_PATH room)
    if(type STREQUAL "SHARED_LIBRARY")
        target_link_libraries(${TARGET} PUBLIC Qt6::Core ${ARG_EXPOSES} PRIVATE ${ARG_USES})
        target_include_directories(${TARGET} PUBLIC ${room})
    else()
        target_link_libraries(${TARGET} PRIVATE Qt6::Core ${ARG_EXPOSES} ${ARG_USES})
        target_include_directories(${TARGET} PRIVATE ${room})
    endif()
    foreach(package ${ARG_PACKAGES})
        pkg_check_modules(${package} REQUIRED IMPORTED_TARGET GLOBAL ${package})
        target_link_libraries(${TARGET} PRIVATE PkgConfig::${package})
    endforeach()
    suite_height_of(${FOLDER} own_height)
    foreach(other ${ARG_CALLS})
        suite_room_of(${other} room)
        suite_height_of(${room} height)
        if(height GREATER own_height)
            message(FATAL_ERROR "${TARGET} calls ${other}, which lies on a higher floor. What it asks of it belongs into "
                "src/framework/contracts and needs no CALLS: see docs/architecture.md")
        endif()
        target_include_directories(${TARGET} PRIVATE ${room})
    endforeach()
    set(header suite_core)
    if(ARG_WIDGETS)
        set(header suite_widgets)
        target_link_libraries(${TARGET} PRIVATE Qt6::Widgets)
    endif()
    set_target_properties(${TARGET} PROPERTIES SUITE_WIDGETS "${ARG_WIDGETS}" DEFINE_SYMBOL "")
    if(TARGET_IS_TESTS)
        set(header suite_tests)
        target_compile_options(${TARGET} PRIVATE ${SUITE_TEST_FLAGS})
    endif()
    target_compile_options(${TARGET} PRIVATE -include ${CMAKE_BINARY_DIR}/pch/${header}.h)
    add_dependencies(${TARGET} ${header}_header ${ARG_LOADS})
endfunction()

function(suite_library NAME)
    add_library(${NAME} SHARED)
    suite_deliverable(${NAME} ${ARGN})
endfunction()

function(suite_manager NAME)
    suite_library(${NAME} ${ARGN})
endfunction()

# The file of an icon: one drawn beside the sources, else Breeze's of that name, the small one if there are several.
function(suite_icon NAME RESULT)
    file(GLOB found ${CMAKE_CURRENT_SOURCE_DIR}/*/${NAME}.svg)
    foreach(size 16 22 24 32 48 64)
        file(GLOB some /usr/share/icons/breeze/*/${size}/${NAME}.svg)
        list(APPEND found ${some})
    endforeach()
    if(NOT found)
        message(FATAL_ERROR "${CMAKE_CURRENT_LIST_DIR}: there is no icon ${NAME}")
    endif()
    list(GET found 0 file)
    set(${RESULT} ${file} PARENT_SCOPE)
endfunction()

# The pictures that the descriptor names as ResourceName lie in images/ beside the library.
function(suite_plugin NAME)
    suite_library(${NAME} ${ARGN})
    set(descriptor ${CMAKE_CURRENT_SOURCE_DIR}/${NAME}/${NAME}.plugin.xml)
    set(installed ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${NAME}.plugin.xml)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${descriptor})
    file(STRINGS ${descriptor} lines REGEX "ResourceName=\"[^\"]+\"")
    set(copies)
    foreach(line ${lines})
        string(REGEX REPLACE ".*ResourceName=\"([^\"]+)\".*" "\\1" image "${line}")
        suite_icon(${image} file)
        list(APPEND copies COMMAND ${CMAKE_COMMAND} -E copy ${file} ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/images/${image}.svg)
    endforeach()
    add_custom_command(OUTPUT ${installed} COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/images
        ${copies} COMMAND ${CMAKE_COMMAND} -E copy ${descriptor} ${installed} DEPENDS ${descriptor} VERBATIM)
    target_sources(${NAME} PRIVATE ${installed})
    set_property(GLOBAL APPEND PROPERTY SUITE_DESCRIPTORS ${installed})
endfunction()

function(suite_program NAME)
    add_executable(${NAME})
    suite_deliverable(${NAME} ${ARGN})
endfunction()

function(suite_maker NAME)
    set(TARGET_IS_MAKER ON)
    suite_program(${NAME} ${ARGN})
endfunction()

# Tests, benchmarks and sheets all use the headers that rooms share.
function(suite_trial NAME FOLDER)
    suite_target(${NAME} ${CMAKE_CURRENT_SOURCE_DIR}/${FOLDER} ${ARGN})
    target_link_libraries(${NAME} PRIVATE platform Qt6::Widgets Qt6::Test GTest::gmock)
    target_include_directories(${NAME} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
endfunction()

function(suite_tests ROOM)
    cmake_parse_arguments(PARSE_ARGV 1 TESTS "" "PARTS" "")
    file(GLOB programs CONFIGURE_DEPENDS benchmarks/*.cpp sheets/*.cpp)
    foreach(program ${programs})
        cmake_path(GET program STEM name)
        add_executable(${name} ${program})
        suite_trial(${name} benchmarks/${name} ${TESTS_UNPARSED_ARGUMENTS})
        target_include_directories(${name} PRIVATE . tests)
    endforeach()
    set(TARGET_IS_TESTS ON)
    add_executable(${ROOM}_tests $<TARGET_OBJECTS:testmain>)
    suite_trial(${ROOM}_tests tests ${TESTS_UNPARSED_ARGUMENTS})
    file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/fixtures) # see tests/fixtures.h
    file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR}/tests/fixtures ${CMAKE_BINARY_DIR}/fixtures/${ROOM}_tests SYMBOLIC)
    set(cost ${TESTS_PARTS}000) # for 0 ctest takes the seconds that it remembers
    if(NOT TESTS_PARTS)
        set(TESTS_PARTS 1)
    endif()
    foreach(part RANGE 1 ${TESTS_PARTS})
        set(name ${ROOM})
        if(part GREATER 1)
            string(APPEND name _${part})
        endif()
        math(EXPR index "${part} - 1")
        add_test(NAME ${name} COMMAND ${ROOM}_tests)
        set_tests_properties(${name} PROPERTIES TIMEOUT 600 COST ${cost}
            ENVIRONMENT "GTEST_TOTAL_SHARDS=${TESTS_PARTS};GTEST_SHARD_INDEX=${index}")
    endforeach()
endfunction()

# Ships files: suite_ships(FOLDER file…) puts them into that folder of the program folder.
function(suite_ships FOLDER)
    foreach(file ${ARGN})
        cmake_path(ABSOLUTE_PATH file)
        cmake_path(GET file FILENAME name)
        set_property(GLOBAL APPEND PROPERTY SUITE_SHIPPED "${file}|${FOLDER}/${name}")
    endforeach()
endfunction()

# Files that rules of this folder make below ${SUITE_SHARE} ship as well. A rule needs a target in its own folder.
function(suite_shipped)
    string(SHA1 id "${ARGN}")
    add_custom_target(shipped_${id} DEPENDS ${ARGN})
    foreach(file ${ARGN})
        cmake_path(RELATIVE_PATH file BASE_DIRECTORY ${SUITE_SHARE} OUTPUT_VARIABLE name)
        set_property(GLOBAL APPEND PROPERTY SUITE_SHIPPED "${file}|${name}")
    endforeach()
endfunction()

# Copies what ships into ${SUITE_SHARE} and lists its checksums, by which a program finds out what the user's folder lacks.
function(suite_finish)
    get_property(shipped GLOBAL PROPERTY SUITE_SHIPPED)
    list(TRANSFORM shipped REPLACE "\\|.*" "" OUTPUT_VARIABLE files)
    list(JOIN shipped "\n" shipped)
    set(list ${CMAKE_BINARY_DIR}/shipped.txt)
    file(GENERATE OUTPUT ${list} CONTENT "${shipped}")
    set(script ${CMAKE_SOURCE_DIR}/cmake/ship.cmake)
    add_custom_command(OUTPUT ${SUITE_SHARE}/.shipped
        COMMAND ${CMAKE_COMMAND} -DLIST=${list} -DSHARE=${SUITE_SHARE} -P ${script}
        DEPENDS ${files} ${list} ${script} VERBATIM COMMENT "Gathering what ships")
    add_custom_target(shipped ALL DEPENDS ${SUITE_SHARE}/.shipped)
    add_dependencies(suite shipped)

    # The host would offer a plug-in that another branch has left in this build folder.
    get_property(descriptors GLOBAL PROPERTY SUITE_DESCRIPTORS)
    file(GLOB strays ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/*.plugin.xml)
    list(REMOVE_ITEM strays ${descriptors})
    if(strays)
        file(REMOVE ${strays})
    endif()

    list(FILTER descriptors INCLUDE REGEX "/lib/[^/]+$") # not those of the tests' own tools
    install(FILES ${descriptors} DESTINATION lib OPTIONAL)
    install(DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/firebird ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/images DESTINATION lib OPTIONAL)
    install(DIRECTORY ${SUITE_SHARE} DESTINATION share)

    # Since "platform/…" is found from src/, a path from there could lead to any floor. So could one that begins with "..".
    list(SUBLIST SUITE_FLOORS 2 -1 upper)
    list(JOIN upper "|" upper)
    add_custom_target(floors ALL VERBATIM COMMENT "Checking the floors" WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
        COMMAND sh -c "! grep -rnE \"$0\" --include=*.h --include=*.cpp src || ! echo 'error: these includes go round the floors'"
            "^#include \"(${upper}|\\.\\./\\.\\.)/")
endfunction()
