# The vocabulary of the rooms' CMakeLists.txt.
#
#   fw_library(NAME source... [LINK library...])      firmware code, for every build
#   fw_test(NAME source... [LINK library...] [PREFIX word])
#                                                     GoogleTest cases, run natively with sanitizers
#   fw_same_on_both(NAME source... [LINK library...] EXPECT file)
#                                                     a program that must print the file's text both
#                                                     natively and on AArch64
#   fw_launcher(demos|benchmarks NAME COMMAND word...)  what ./run NAME or ./bench NAME executes
#   fw_image, fw_machine, fw_image_test                 firmware images: see image.cmake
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
    -Wall -Wextra -Wshadow -Wundef -Werror
    $<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor -Woverloaded-virtual>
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
    add_compile_options(-fno-pie -g)
    add_link_options(-no-pie)
    if(FW_BUILD STREQUAL "native")
        add_compile_options(-O1 -fno-omit-frame-pointer
            -fsanitize=address,undefined -fno-sanitize-recover=all)
        add_link_options(-fsanitize=address,undefined)
    else()
        add_compile_options(-O2)
    endif()
endif()

function(fw_library name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "LINK")
    add_library(${name} STATIC ${arg_UNPARSED_ARGUMENTS})
    target_link_libraries(${name} PUBLIC ${arg_LINK} PRIVATE fw_firmware_options)
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR})
endfunction()

function(fw_test name)
    if(NOT FW_BUILD STREQUAL "native")
        return()
    endif()
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "PREFIX" "LINK")
    find_package(GTest REQUIRED)
    include(GoogleTest)
    add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
    # Cases are many and short: what they cost is their compilation, half of which is optimisation.
    target_compile_options(${name} PRIVATE -O0)
    # Any test may boot what it links as firmware, see chip/native/README.md.
    target_link_libraries(${name} PRIVATE
        ${arg_LINK} chip_native fw_options GTest::gmock GTest::gtest_main)
    gtest_discover_tests(${name} TEST_PREFIX "${arg_PREFIX}" DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300)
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

function(fw_launcher kind name)
    cmake_parse_arguments(PARSE_ARGV 2 arg "" "" "COMMAND")
    list(JOIN arg_COMMAND "' '" words)
    file(GENERATE OUTPUT "${FW_OUTPUT}/${kind}/${name}"
        CONTENT "#!/bin/sh\nexec '${words}' \"$@\"\n"
        FILE_PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE)
endfunction()
