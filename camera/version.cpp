#include "pellum/version.h"
#include "platform/lindu/memory.h"

extern "C" [[gnu::section(".version")]] const sVersionRecord version_record = {
    .ram_base = lindu::ram_base,
    .ram_size = lindu::ram_size,
    .shared_base = lindu::shared_base,
    .shared_size = lindu::shared_size,
    .disclaimer = "Made for one tablet's cameras",
    .application = "camera-fw",
    .compile_mode = "all",
    .link_date = "Oct 31 2019",
    .link_time = "05:04:28",
    .device = "v9x",
    .release = "27.23.00b",
    .repository_names = "camera\0pellum",
    .repository_versions = "",
    .toolchain_name = "",
    .toolchain_version = "",
    .toolchain_type = "GCC",
    .extra_heap_size_min = lindu::extra_heap_size_min,
    .unused = 0,
};
