# The vocabulary of the rooms' CMakeLists.txt.
#
#   fw_library(NAME source... [LINK library...] [SEPARATE])
#                                                     firmware code, for every build
#   fw_test(NAME source... [LINK library...] [PREFIX word] [SEPARATE] [SWEEPS])
#                                                     GoogleTest cases, run natively with sanitizers;
#                                                     with SWEEPS there is also an optimised program,
#                                                     for long runs by hand
#   fw_same_on_both(NAME source... [LINK library...] EXPECT file)
#                                                     a program that must print the file's text both
#                                                     natively and on AArch64
#   fw_launcher(demos|benchmarks NAME COMMAND word... [NEEDS target...])
#                                                     what ./run NAME or ./bench NAME executes; it
#                                                     needs a row in tools/demos or tools/benchmarks
#   fw_image, fw_machine, fw_image_test                 firmware images: see image.cmake
#
# Libraries and tests are unity builds: several sources are compiled as one, so names that are private
# to a file must not clash within a target. A source with options of its own is compiled alone, and so
# is every source of a SEPARATE target: for rooms whose files share private names on purpose.
#
# FW_BUILD tells which of the three builds this is: native (sanitizers, tests), optimised
# (benchmarks, demonstrations) or image (AArch64).

set(FW_BUILD native CACHE STRING "native, optimised or image")
set(FW_OUTPUT "${CMAKE_SOURCE_DIR}/build")

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

find_program(CCACHE ccache)
if(CCACHE)
    foreach(language C CXX)
        set(CMAKE_${language}_COMPILER_LAUNCHER ${CCACHE})
    endforeach()
endif()

enable_testing()

add_library(fw_options INTERFACE)
target_include_directories(fw_options INTERFACE ${CMAKE_SOURCE_DIR})
target_compile_options(fw_options INTERFACE
    -Wall -Wextra -Wshadow=local -Wundef -Werror
    $<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor -Woverloaded-virtual>
    # To the compiler, every source of a unity build looks like a header.
    $<$<COMPILE_LANGUAGE:CXX>:-Wno-subobject-linkage>
    # Results are the same on both processors: a fused step stands in the source as std::fma.
    -ffp-contract=off
    # A path in a message is the path in the tree, wherever it was built.
    -ffile-prefix-map=${CMAKE_SOURCE_DIR}/=/
    -ffile-prefix-map=../../=/) # what the compiler's cache makes of it

# Firmware has neither exceptions nor run-time type information. Tests have both, and derive from its
# classes, so that the type information exists natively.
add_library(fw_firmware_options INTERFACE)
target_link_libraries(fw_firmware_options INTERFACE fw_options)
target_compile_options(fw_firmware_options INTERFACE
    $<$<COMPILE_LANGUAGE:CXX>:-fno-exceptions -fno-threadsafe-statics>)
if(FW_BUILD STREQUAL "image")
    target_compile_options(fw_firmware_options INTERFACE $<$<COMPILE_LANGUAGE:CXX>:-fno-rtti>)
endif()

# Libraries may need each other in both directions: which port or profile serves the code above it is
# chosen by naming a library, not by an order.
set(CMAKE_CXX_LINK_EXECUTABLE "<CMAKE_CXX_COMPILER> <FLAGS> <CMAKE_CXX_LINK_FLAGS> <LINK_FLAGS> \
<OBJECTS> -o <TARGET> -Wl,--start-group <LINK_LIBRARIES> -Wl,--end-group")

include(${CMAKE_CURRENT_LIST_DIR}/image.cmake)
if(NOT FW_BUILD STREQUAL "image")
    # Many 32-bit fields of the system hold addresses: programs are linked low, as the images are.
    add_compile_options(-fno-pie)
    add_link_options(-no-pie -fuse-ld=lld)
    # Line numbers are what the sanitizers' reports need. For a debugger's variables: -DFW_DEBUG=-g.
    set(FW_DEBUG -g1 CACHE STRING "how much the native programs tell a debugger")
    add_compile_options(${FW_DEBUG})
    if(FW_BUILD STREQUAL "native")
        add_compile_options(-O1 -fno-omit-frame-pointer
            -fsanitize=address,undefined -fno-sanitize-recover=all)
        add_link_options(-fsanitize=address,undefined)
    else()
        add_compile_options(-O2)
    endif()
endif()

function(fw_library name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "SEPARATE" "" "LINK")
    add_library(${name} STATIC ${arg_UNPARSED_ARGUMENTS})
    target_link_libraries(${name} PUBLIC ${arg_LINK} PRIVATE fw_firmware_options)
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR})
    if(NOT arg_SEPARATE)
        set_target_properties(${name} PROPERTIES UNITY_BUILD ON)
    endif()
endfunction()

# Tests are many and short: what they cost is their compilation. They aren't optimised, and share
# one precompiled header.
if(NOT FW_BUILD STREQUAL "image")
    find_package(GTest REQUIRED)
    include(GoogleTest)
    add_library(fw_test_options INTERFACE)
    target_link_libraries(fw_test_options INTERFACE fw_options GTest::gmock)
    target_compile_options(fw_test_options INTERFACE
        $<$<STREQUAL:${FW_BUILD},native>:-O0> -fpch-preprocess)
    file(CONFIGURE OUTPUT test_headers.cpp CONTENT "")
    add_library(fw_test_headers OBJECT EXCLUDE_FROM_ALL ${CMAKE_BINARY_DIR}/test_headers.cpp)
    target_link_libraries(fw_test_headers PRIVATE fw_test_options)
    target_precompile_headers(fw_test_headers PRIVATE <gmock/gmock.h> <gtest/gtest.h>
        <algorithm> <array> <cmath> <deque> <functional> <map> <optional> <random> <span> <vector>)
endif()

function(fw_test name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "SEPARATE;SWEEPS" "PREFIX" "LINK")
    if(NOT FW_BUILD STREQUAL "native" AND NOT (arg_SWEEPS AND FW_BUILD STREQUAL "optimised"))
        return()
    endif()
    add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
    if(NOT arg_SEPARATE)
        set_target_properties(${name} PROPERTIES UNITY_BUILD ON)
    endif()
    target_precompile_headers(${name} REUSE_FROM fw_test_headers)
    # Any test may boot what it links as firmware, see chip/native/README.md.
    target_link_libraries(${name} PRIVATE
        ${arg_LINK} chip_native fw_test_options GTest::gtest_main)
    if(FW_BUILD STREQUAL "native")
        gtest_discover_tests(${name} TEST_PREFIX "${arg_PREFIX}" DISCOVERY_TIMEOUT 300)
    else()
        set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL ON)
    endif()
endfunction()

function(fw_same_on_both name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "EXPECT" "LINK")
    get_filename_component(expected "${arg_EXPECT}" ABSOLUTE)
    fw_machine(${name} ${arg_UNPARSED_ARGUMENTS} LINK ${arg_LINK})
    fw_image_test(${name}OnTheImage MACHINE ${name} EXPECT ${expected})
    if(FW_BUILD STREQUAL "native")
        add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
        target_link_libraries(${name} PRIVATE ${arg_LINK} fw_options)
        add_test(NAME ${name}Natively COMMAND bash -o pipefail -c
            "'$<TARGET_FILE:${name}>' | diff -u '${expected}' -")
    endif()
endfunction()

function(fw_depend_if_target dependent word)
    if(TARGET "${word}")
        add_dependencies(${dependent} ${word})
    endif()
endfunction()

function(fw_launcher kind name)
    cmake_parse_arguments(PARSE_ARGV 2 arg "" "" "COMMAND;NEEDS")
    file(STRINGS ${CMAKE_SOURCE_DIR}/tools/${kind} row REGEX "^${name} ")
    if(NOT row)
        message(FATAL_ERROR "tools/${kind} needs a row for ${name}")
    endif()
    set(build image)
    if(row MATCHES "^${name} +(\\* )?optimised: ")
        set(build optimised)
    endif()
    if(NOT build STREQUAL FW_BUILD)
        return()
    endif()
    # The target KIND-NAME builds only what the command names.
    add_custom_target(${kind}-${name})
    foreach(word IN LISTS arg_COMMAND arg_NEEDS)
        string(REGEX REPLACE "^\\$<TARGET_FILE:|>$|\\.bin$" "" target "${word}")
        # At the end, when every room has declared its targets.
        cmake_language(EVAL CODE "cmake_language(DEFER DIRECTORY [[${CMAKE_SOURCE_DIR}]]
            CALL fw_depend_if_target ${kind}-${name} [[${target}]])")
    endforeach()
    list(JOIN arg_COMMAND "' '" words)
    file(GENERATE OUTPUT "${FW_OUTPUT}/${kind}/${name}"
        CONTENT "#!/bin/sh\nexec '${words}' \"$@\"\n"
        FILE_PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE)
endfunction()
