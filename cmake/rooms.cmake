# Every folder of the source tree is a room: one library whose dependencies are the arrows of
# ARCHITECTURE.md. The test "rooms" finds every include that follows no arrow.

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
    target_link_options(qv_flags INTERFACE -fsanitize=address,undefined)
endif()

# qv_room(NAME USES rooms and libraries seen in its headers  HIDES libraries its headers do not show)
# takes every .cpp file of the folder and its subfolders.
function(qv_room name)
    cmake_parse_arguments(room "" "" "USES;HIDES" ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
    if(sources)
        add_library(${name} STATIC ${sources})
        target_link_libraries(${name} PUBLIC qv_flags ${room_USES} PRIVATE ${room_HIDES})
    else()
        add_library(${name} INTERFACE)
        target_link_libraries(${name} INTERFACE qv_flags ${room_USES})
    endif()

    # The rooms it may include: those it uses, and what they may include.
    file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    set(reach ${folder})
    foreach(used ${room_USES})
        get_property(beyond GLOBAL PROPERTY reach_of_${used})
        list(APPEND reach ${beyond})
    endforeach()
    list(REMOVE_DUPLICATES reach)
    set_property(GLOBAL PROPERTY reach_of_${name} ${reach})
    set_property(GLOBAL APPEND PROPERTY rooms ${name})
endfunction()

# Adds the test that compares the includes of every room with its arrows. Called after the last room.
function(qv_test_rooms)
    get_property(rooms GLOBAL PROPERTY rooms)
    set(lines)
    foreach(room ${rooms})
        get_property(reach GLOBAL PROPERTY reach_of_${room})
        string(JOIN " " line ${reach})
        string(APPEND lines "${line}\n")
    endforeach()
    file(WRITE ${PROJECT_BINARY_DIR}/rooms.txt "${lines}")
    add_test(NAME rooms COMMAND ${PROJECT_SOURCE_DIR}/tools/check-rooms ${PROJECT_BINARY_DIR}/rooms.txt
             WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
endfunction()

# qv_tests(NAME rooms...) makes one test program of every .cpp file in the folder. `ctest -L NAME` runs it alone.
function(qv_tests name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
    if(sources)
        add_executable(${name} ${sources})
        target_link_libraries(${name} PRIVATE ${ARGN} GTest::gmock_main)
        gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120 LABELS ${name})
    endif()
endfunction()
