#include "pellum/version.h"
#include "arch/round_up.h"
#include "platform/lindu/memory.h"

#include <span>

namespace {

/// The record lies in the image's text: the whole words behind a text are no-op instructions.
/// A list of texts ends with an empty one.
constexpr void fill_with_no_ops(std::span<char> slot, bool is_list = false) {
    constexpr char no_op[] = "\x1f\x20\x03\xd5";
    std::size_t end = slot.size();
    while (end > 0 && slot[end - 1] == '\0')
        --end;
    end += is_list && end > 0 ? 2 : 1;
    for (std::size_t at = arch::round_up(end, 4); at < slot.size(); ++at)
        slot[at] = no_op[at % 4];
}

constexpr sVersionRecord padded(sVersionRecord record) {
    for (const std::span<char> slot : std::initializer_list<std::span<char>>{
             record.application, record.compile_mode, record.link_date, record.link_time,
             record.device, record.release, record.toolchain_name, record.toolchain_version,
             record.toolchain_type})
        fill_with_no_ops(slot);
    fill_with_no_ops(record.repository_names, true);
    fill_with_no_ops(record.repository_versions, true);
    return record;
}

} // namespace

extern "C" [[gnu::section(".version")]] constinit const sVersionRecord version_record = padded({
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
});
