# Firmware images and the machine that runs them. Rooms may call these in every build; outside the
# AArch64 build they do nothing.
#
#   fw_image(NAME source... [LINK library...] SCRIPT linker-script [WINDOW bytes])
#       build/images/NAME.elf and NAME.bin, the flat image as the host's loader places it. The linker
#       script defines __image_start and __image_end (zero-filled data included); an image that is
#       larger than its memory window doesn't link. __image_window is the window's size.
#       Images without a window may have 16 MiB. tools/image-sizes lists the products, NAME-fw.
#   fw_machine(NAME source... [LINK library...])
#       build/machines/NAME: the monitor with a host's program. Its main(argc, argv) runs on core 0
#       and gets the words that follow the machine's name on the command line of tools/qemu.
#   fw_image_test(NAME MACHINE machine [IMAGES image...] [ARGUMENTS word...]
#                 [EXPECT file] [TWICE] [FAILS text])
#       runs the machine with the images' files as its first words. Passes when main returns 0; with
#       EXPECT when the output is the file's; with TWICE when a second run says the same; with FAILS
#       when the run ends with an error and says that text.
#
# fw_launcher shows a machine with: COMMAND ${FW_QEMU} machine image.bin

set(FW_QEMU "${CMAKE_SOURCE_DIR}/tools/qemu")

if(FW_BUILD STREQUAL "image")
    # Bare metal, with picolibc as the C library.
    set(PICOLIBC /usr/lib/picolibc/aarch64-linux-gnu)

    # The headers of C++ and of the compiler, then those of picolibc in place of the Linux ones.
    set(headers ${CMAKE_CXX_IMPLICIT_INCLUDE_DIRECTORIES})
    list(FILTER headers EXCLUDE REGEX "^/usr/(aarch64-linux-gnu/)?include$")
    foreach(folder IN ITEMS ${CMAKE_CURRENT_LIST_DIR}/freestanding LISTS headers)
        add_compile_options("$<$<COMPILE_LANGUAGE:CXX>:SHELL:-isystem ${folder}>")
    endforeach()
    foreach(folder IN LISTS CMAKE_C_IMPLICIT_INCLUDE_DIRECTORIES)
        if(folder MATCHES "/gcc")
            add_compile_options("$<$<COMPILE_LANGUAGE:C,ASM>:SHELL:-isystem ${folder}>")
        endif()
    endforeach()

    add_compile_options(
        -march=armv8.2-a -mno-outline-atomics -fno-pic -fno-pie -ffreestanding -fbuiltin -fno-stack-protector
        -O2 -g -ffunction-sections -fdata-sections
        # Frames are then described with the debugging information, where a debugger finds them.
        -fno-asynchronous-unwind-tables -fno-unwind-tables
        -nostdinc -isystem ${PICOLIBC}/include)
    add_link_options(-nostdlib -static -no-pie -L${PICOLIBC}/lib
        -Wl,--gc-sections -Wl,--build-id=none -Wl,--no-warn-rwx-segments)
    add_compile_definitions(FW_IMAGE=1)
endif()

function(fw_link_bare name script)
    target_link_libraries(${name} PRIVATE fw_firmware_options ${ARGN} arch_memory c m gcc)
    target_link_options(${name} PRIVATE -T ${script})
    set_target_properties(${name} PROPERTIES LINK_DEPENDS ${script})
endfunction()

function(fw_image name)
    if(NOT FW_BUILD STREQUAL "image")
        return()
    endif()
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "SCRIPT;WINDOW" "LINK")
    get_filename_component(script "${arg_SCRIPT}" ABSOLUTE)
    if(arg_WINDOW)
        math(EXPR window "${arg_WINDOW}")
        file(GENERATE OUTPUT "${FW_OUTPUT}/images/${name}.window" CONTENT "${window}\n")
    else()
        set(window 0x1000000)
        file(REMOVE "${FW_OUTPUT}/images/${name}.window")
    endif()
    add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
    fw_link_bare(${name} ${script} ${arg_LINK})
    target_link_options(${name} PRIVATE
        -Wl,--defsym=__image_window=${window} -T ${CMAKE_SOURCE_DIR}/cmake/window.ld)
    set_target_properties(${name} PROPERTIES
        SUFFIX .elf RUNTIME_OUTPUT_DIRECTORY "${FW_OUTPUT}/images")
    add_custom_command(TARGET ${name} POST_BUILD VERBATIM
        COMMAND ${CMAKE_OBJCOPY} -O binary $<TARGET_FILE:${name}> "${FW_OUTPUT}/images/${name}.bin")
endfunction()

function(fw_machine name)
    if(NOT FW_BUILD STREQUAL "image")
        return()
    endif()
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "LINK")
    add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
    fw_link_bare(${name} ${CMAKE_SOURCE_DIR}/chip/monitor/monitor.ld ${arg_LINK} monitor stdc++)
    target_link_options(${name} PRIVATE -Wl,--undefined=_start)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${FW_OUTPUT}/machines")
endfunction()

function(fw_image_test name)
    if(NOT FW_BUILD STREQUAL "image")
        return()
    endif()
    cmake_parse_arguments(PARSE_ARGV 1 arg "TWICE" "MACHINE;EXPECT;FAILS" "IMAGES;ARGUMENTS")
    set(options)
    if(arg_TWICE)
        list(APPEND options --twice)
    endif()
    if(arg_EXPECT)
        get_filename_component(expected "${arg_EXPECT}" ABSOLUTE)
        list(APPEND options --expect "${expected}")
    endif()
    if(arg_FAILS)
        list(APPEND options --fails "${arg_FAILS}")
    endif()
    list(TRANSFORM arg_IMAGES APPEND .bin)
    add_test(NAME ${name} COMMAND "${CMAKE_SOURCE_DIR}/tools/check-machine" ${options}
        ${arg_MACHINE} ${arg_IMAGES} ${arg_ARGUMENTS})
endfunction()
