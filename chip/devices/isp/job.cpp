#include "chip/devices/isp/job.h"

#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/IspEngine/registers/channel.h"
#include "chip/devices/core/refuse.h"

namespace chip::isp {

namespace {

std::uint32_t needed(const Job& job, std::uint32_t channel) {
    if (!job.is_enabled(channel))
        refuse("ISP DMA", map.channels[channel].offset, "the job needs a channel that is off");
    return channel;
}

} // namespace

PixelReader Job::reader(std::uint32_t channel) const {
    return {coprocessor, plane_of(bank, needed(*this, channel))};
}

PixelWriter Job::writer(std::uint32_t channel) const {
    const PixelWriter it(coprocessor, plane_of(bank, needed(*this, channel)));
    if (it.plane().compressed)
        set(bank,
            dma::tile_offset.in(it.plane().channel + map.channels[channel].bytes)(it.bytes()));
    return it;
}

std::span<std::byte> Job::buffer(std::uint32_t linear_channel) const {
    return buffer_of(coprocessor, bank, needed(*this, linear_channel));
}

void RawCopy::finish(const Job& job, std::uint32_t section) {
    const int output = raw_scaler::unscaled_output(section == 15 ? 0 : 1);
    if (!job.is_enabled(output)) return;
    const PixelReader in = job.reader(job.input());
    PixelWriter out = job.writer(output);
    std::vector<std::uint16_t> row(out.plane().right);
    for (std::uint32_t y = out.plane().top; y < out.plane().bottom; ++y) {
        for (std::uint32_t x = out.plane().left; x < row.size(); ++x)
            row[x] = in.get(x, y);
        out.put_row(y, row);
    }
}

} // namespace chip::isp
