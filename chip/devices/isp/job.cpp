/*
 * Ties a job to the pictures its channels are set up for: it picks the input channel, decodes the
 * channel's registers and opens a reader, a writer or a linear buffer. A compressed output of a
 * warp starts after the tiles before it, and the running size in the channel's registers carries
 * that position from one writer to the next. RawCopy copies the input row by row through these
 * calls.
 */
#include "chip/devices/isp/job.h"

#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/IspEngine/registers/channel.h"
#include "chip/devices/core/refuse.h"

namespace chip::isp {

namespace {

constexpr std::uint32_t warp_in_a_stream = 37, warp_in_tiles = 38;
constexpr std::uint32_t plain_warp_input = 151, compressed_warp_input = 147;

bool is_warp(const Job& job) {
    return job.source == warp_in_a_stream || job.source == warp_in_tiles;
}

Field<> running_size(std::uint32_t channel) {
    return dma::tile_offset.in(map.channels[channel].offset + map.channels[channel].bytes);
}

// The running size is capped at the room that the payload has. With a payload from 0x1000 to
// 0x1800 and a running size of 0x300, the tile starts at 0x1300.
Plane moved_plane(const Job& job, std::uint32_t channel) {
    Plane plane = plane_of(job.bank, channel);
    if (!plane.compressed || !map.channels[channel].writes || !is_warp(job)) return plane;
    plane.offset_x = plane.offset_y = 0;
    plane.payload +=
        std::min(get(job.bank, running_size(channel)), plane.payload_end - plane.payload);
    return plane;
}

} // namespace

std::uint32_t Job::input() const {
    if (!is_warp(*this)) return route_of(source).input;
    return is_enabled(compressed_warp_input) ? compressed_warp_input : plain_warp_input;
}

bool Job::moves(std::uint32_t channel) const {
    return is_enabled(channel) &&
           can_move(coprocessor, moved_plane(*this, channel), map.channels[channel].writes);
}

std::uint32_t Job::require(std::uint32_t channel) const {
    if (!is_enabled(channel))
        refuse("ISP DMA", map.channels[channel].offset, "the job needs a channel that is off");
    return channel;
}

PixelReader Job::reader(std::uint32_t channel) const {
    return {coprocessor, plane_of(bank, require(channel))};
}

PixelWriter Job::writer(std::uint32_t channel) const {
    const PixelWriter it(coprocessor, moved_plane(*this, require(channel)));
    // Counts the earlier tiles, too: a start 0x300 into the payload and 0x200 bytes of its own
    // give 0x500. A second writer for the same tile would therefore start behind the first.
    if (it.plane().compressed)
        set(bank, running_size(channel)(it.plane().payload - plane_of(bank, channel).payload +
                                        it.bytes()));
    return it;
}

std::span<std::byte> Job::buffer(std::uint32_t linear_channel) const {
    return buffer_of(coprocessor, bank, require(linear_channel));
}

void RawCopy::finish(const Job& job, std::uint32_t section) {
    const int output = raw_scaler::unscaled_output(section == 15 ? 0 : 1);
    if (!job.is_enabled(output)) return;
    const PixelReader in = job.reader(job.input());
    PixelWriter out = job.writer(output);
    // put_row() counts from column 0, so the row reaches to the right edge although columns before
    // the left one are never filled.
    std::vector<std::uint16_t> row(out.plane().right);
    for (std::uint32_t y = out.plane().top; y < out.plane().bottom; ++y) {
        for (std::uint32_t x = out.plane().left; x < row.size(); ++x)
            row[x] = in.get(x, y);
        out.put_row(y, row);
    }
}

} // namespace chip::isp
