# The AArch64 build: bare metal, picolibc. Images are linked for the addresses that the hardware has.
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
    -march=armv8.2-a -mno-outline-atomics -fno-pic -fno-pie -ffreestanding -fno-stack-protector
    -O2 -g -ffunction-sections -fdata-sections
    -nostdinc -isystem ${PICOLIBC}/include)
add_link_options(-nostdlib -static -no-pie -L${PICOLIBC}/lib
    -Wl,--gc-sections -Wl,--build-id=none -Wl,--no-warn-rwx-segments)
add_compile_definitions(FW_IMAGE=1)
