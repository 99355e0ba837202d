# The target `lapack`: Debian's reference LAPACK with its BLAS. Images link the AArch64 archives that
# tools/setup has unpacked.

add_library(lapack INTERFACE)
if(FW_BUILD STREQUAL "image")
    set(cache "$ENV{XDG_CACHE_HOME}")
    if(NOT cache)
        set(cache "$ENV{HOME}/.cache")
    endif()
    target_link_libraries(lapack INTERFACE
        ${cache}/firmware-suite/aarch64/liblapack.a ${cache}/firmware-suite/aarch64/libblas.a)
else()
    target_link_libraries(lapack INTERFACE -llapack)
endif()
