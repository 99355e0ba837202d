#include "camera/filters/FESTAT/pipe/layout.h"

#include "arch/round_up.h"

#include <cstring>

namespace festat {

namespace {

using Header = _FE_3A_Stats_Fiske;

constexpr std::uint32_t block_count(sStatSize size, std::uint32_t width, std::uint32_t height) {
    return width != 0 && height != 0 ? (size.width / width) * (size.height / height) : 0;
}

std::uint32_t packed_exposure_bytes(const Header& header, std::size_t id) {
    if (header.aeWindowEnable[id] == 0 && header.awbWindowEnable[id] == 0) return 0;
    return (header.wideWindows >> id & 1) != 0 ? sizeof(_AEAWB_Stat_Elem) : sizeof(_TILE_Stat_Elem);
}

/// Calls `visit` for each packed part of each focus window, with the window, the part's place in
/// its slot and in the record, and its size. Answers where the last ends.
std::uint32_t walk_focus_parts(const Header& header, auto visit) {
    static constexpr struct {
        std::uint32_t slot, kept, packed;
    } parts[] = {{0, 128, 128}, {128, 48, 48}, {176, 48, 48}, {224, 28, 32}};
    std::uint32_t at = header.PackedWindowOffset();
    for (std::size_t id = 0; id < FE_NUM_AWBAE_WINDOWS; ++id)
        at += packed_exposure_bytes(header, id);
    for (std::size_t id = 0; id < FE_NUM_AF_WINDOWS; ++id)
        for (std::size_t part = 0; header.afWindowEnable[id] != 0 && part < 4; ++part) {
            if (part != 0 && (header.afExtensions[part - 1] >> id & 1) == 0) continue;
            visit(id, parts[part].slot, at, parts[part].kept);
            at += parts[part].packed;
        }
    return at;
}

} // namespace

void size_misc_area(Header& header) {
    constexpr std::uint32_t behind_histograms = 5248;
    header.misc.size = header.PackedWindowOffset() - header.misc.offset + behind_histograms;
    header.packedEnd = walk_focus_parts(header, [](auto...) {}) - header.misc.offset;
}

std::uint32_t place_areas(Header& header, bool withDenseTiles) {
    header.tiles.offset = Header::firstAreaOffset;
    header.tiles.size =
        std::uint32_t{header.numTilesX} * header.numTilesY * sizeof(_TILE_Stat_Elem);
    header.misc.offset = arch::round_up(header.tiles.end(), 64);
    size_misc_area(header);

    // The windows' slots reach into the gap behind the misc area.
    header.thumbnail.offset = arch::round_up(header.misc.end() + Header::packedWindowBytes, 64);
    header.thumbnail.size =
        2 * header.thumbnailTotal *
        block_count(header.thumbnailSize, header.thumbnailDownsampleX, header.thumbnailDownsampleY);
    header.localHist.offset = arch::round_up(header.thumbnail.end(), 64);
    const std::uint32_t blocks =
        block_count(header.localHistSize, header.localHistBlockWidth, header.localHistBlockHeight);
    header.localHist.size =
        header.localHistEnable ? arch::round_up(2 * blocks * header.localHistBins, 64) : 0;
    header.fpns = {header.localHist.end(), 0, {}};

    header.statBufferSizeTotal = arch::round_up(header.fpns.end(), 64);
    if (withDenseTiles) {
        header.afTileOffset = header.statBufferSizeTotal;
        header.statBufferSizeTotal += Header::denseTileBytes;
    } else {
        header.afTileWidth = header.afTileHeight = header.afTileColumns = header.afTileRows = 0;
    }
    const auto spare = [](bool on, std::uint32_t bytes) {
        return on ? arch::round_up(bytes + 63, 64) : 0;
    };
    return header.statBufferSizeTotal + spare(header.lrsEnable, header.lrsHeight) +
           spare(header.lcsEnable, header.lcsWidth);
}

void unpack_exposure_windows(const Header& header, Header& record) {
    std::uint32_t at = header.PackedWindowOffset();
    for (std::size_t id = 0; id < FE_NUM_AWBAE_WINDOWS; ++id) {
        const std::uint32_t bytes = packed_exposure_bytes(header, id);
        std::memcpy(record.At<std::byte>(header.AEAWBWindowOffset()) +
                        id * sizeof(_AEAWB_Stat_Elem),
                    record.At<std::byte>(at), bytes);
        at += bytes;
    }
}

void unpack_focus_windows(const Header& header, Header& record) {
    std::byte* const slots = record.At<std::byte>(header.AFWindowOffset());
    walk_focus_parts(
        header, [&](std::size_t id, std::uint32_t slot, std::uint32_t at, std::uint32_t bytes) {
            std::memcpy(slots + id * sizeof(_AF_Stat_Elem_Esko) + slot, record.At<std::byte>(at),
                        bytes);
        });
}

} // namespace festat
