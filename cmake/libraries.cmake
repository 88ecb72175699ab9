# Every folder of the source tree is one library, with the dependencies that ARCHITECTURE.md describes. The
# test "layering" finds every include that follows none of them.

add_library(qv_flags INTERFACE)
target_include_directories(qv_flags INTERFACE ${PROJECT_SOURCE_DIR})
target_compile_options(qv_flags INTERFACE
    -Wall -Wextra -Wpedantic -Wshadow -Wnon-virtual-dtor -Wold-style-cast -Wcast-qual
    -Woverloaded-virtual -Wimplicit-fallthrough -Wno-missing-field-initializers)
option(QV_WERROR "Warnings stop the build" ON)
if(QV_WERROR)
    target_compile_options(qv_flags INTERFACE -Werror)
endif()
option(QV_SANITIZE "Build with the address and undefined behaviour sanitizers" OFF)
if(QV_SANITIZE)
    # Without "vptr": libraries built without type information (the script engine) share inline functions of
    # the standard library with this program, and their objects would fail its check.
    target_compile_options(qv_flags INTERFACE -fsanitize=address,undefined -fno-sanitize=vptr
                                              -fno-sanitize-recover=undefined
                                              -fno-omit-frame-pointer)
    target_compile_definitions(qv_flags INTERFACE _GLIBCXX_ASSERTIONS)
    target_link_options(qv_flags INTERFACE -fsanitize=address,undefined)
endif()
option(QV_SANITIZE_THREADS "Build with the thread sanitizer" OFF)
if(QV_SANITIZE_THREADS)
    target_compile_options(qv_flags INTERFACE -fsanitize=thread)
    target_link_options(qv_flags INTERFACE -fsanitize=thread)
endif()

# qv_library(NAME [USES ...] [HIDES ...] [LAYERS ...]) takes every .cpp file of the folder and its subfolders.
#   USES    our libraries, and the packages that show in its headers
#   HIDES   packages that its headers do not show
#   LAYERS  its subfolders from the bottom up; "." stands for the files of the folder itself. A layer includes
#           only itself and those before it. Subfolders joined by "+" are one layer.
function(qv_library name)
    cmake_parse_arguments(library "" "" "USES;HIDES;LAYERS" ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
    if(sources)
        add_library(${name} STATIC ${sources})
        target_link_libraries(${name} PUBLIC qv_flags ${library_USES} PRIVATE ${library_HIDES})
    else()
        add_library(${name} INTERFACE)
        target_link_libraries(${name} INTERFACE qv_flags ${library_USES})
    endif()

    # The folders it may include: those it uses, and what they may include.
    file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    set(reach ${folder})
    foreach(used ${library_USES})
        get_property(beyond GLOBAL PROPERTY reach_of_${used})
        list(APPEND reach ${beyond})
    endforeach()
    list(REMOVE_DUPLICATES reach)
    set_property(GLOBAL PROPERTY reach_of_${name} ${reach})
    set_property(GLOBAL PROPERTY library_in_${folder} ${name})
    string(JOIN " " line ${reach} : ${library_LAYERS})
    set_property(GLOBAL APPEND_STRING PROPERTY layering "${line}\n")
endfunction()

# Sets `result` to our libraries whose headers the source file includes.
function(qv_libraries_included_by source result)
    set(libraries qv_base)
    file(STRINGS ${source} includes REGEX "^#include \"")
    foreach(include ${includes})
        string(REGEX REPLACE "^#include \"([^\"]*)\".*" "\\1" path "${include}")
        while(path)
            cmake_path(GET path PARENT_PATH path)
            get_property(library GLOBAL PROPERTY library_in_${path})
            list(APPEND libraries ${library})
        endwhile()
    endforeach()
    list(REMOVE_DUPLICATES libraries)
    set(${result} ${libraries} PARENT_SCOPE)
endfunction()

# Adds the test that compares the includes of every library with its dependencies. Called after the last one.
function(qv_test_layering)
    get_property(layering GLOBAL PROPERTY layering)
    file(WRITE ${PROJECT_BINARY_DIR}/layering.txt "${layering}")
    add_test(NAME layering
             COMMAND ${PROJECT_SOURCE_DIR}/tools/check-layering ${PROJECT_BINARY_DIR}/layering.txt
             WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
endfunction()

# qv_tests(NAME libraries...) makes one test program of every .cpp file in the folder and its subfolders.
# `ctest -L NAME` runs it alone.
function(qv_tests name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
    if(sources)
        add_executable(${name} ${sources})
        target_link_libraries(${name} PRIVATE ${ARGN} qv_test_flags GTest::gmock_main)
        if(NOT CMAKE_DISABLE_PRECOMPILE_HEADERS)
            target_precompile_headers(${name} REUSE_FROM qv_test_headers)
        endif()
        # Not /tmp: from a folder that lies in memory, nothing can go to the trash.
        gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                             PROPERTIES TIMEOUT 600 LABELS ${name} ENVIRONMENT TMPDIR=/var/tmp)
    endif()
endfunction()
