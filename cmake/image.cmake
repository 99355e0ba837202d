# The AArch64 build: bare metal, picolibc. Images are linked for the addresses that the hardware has.
set(PICOLIBC /usr/lib/picolibc/aarch64-linux-gnu)

add_compile_options(
    -march=armv8.2-a -mno-outline-atomics -fno-pic -fno-pie -ffreestanding -fno-stack-protector
    -O2 -g -ffunction-sections -fdata-sections
    -isystem ${PICOLIBC}/include)
add_link_options(-nostdlib -static -no-pie -L${PICOLIBC}/lib
    -Wl,--gc-sections -Wl,--build-id=none -Wl,--no-warn-rwx-segments)
add_compile_definitions(FW_IMAGE=1)
