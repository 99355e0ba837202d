/*
 * Gives typed views into a statistics buffer whose header says where its areas lie and which of
 * them are present. The constructor checks the header and then cuts out each area, leaving a span
 * empty where the area does not fit. Nothing is copied, so the buffer must outlive the view.
 */
#include "camera/drivers/Algorithm/3A/common/StatsView.h"

namespace aaa {

namespace {

/// Hands out the parts of a buffer, one behind the other. Positions add up in 64 bits.
class AreaWalk {
  public:
    AreaWalk(const void* buffer, std::size_t size, u64 offset)
        : buffer_(static_cast<const std::byte*>(buffer)), size_(size), offset_(offset) {}

    template <typename T>
    std::span<const T> take(u64 bytes) {
        const u64 start = offset_;
        offset_ += bytes;
        // An offset of 0, or one inside the header, gives an empty span. The position has already
        // moved on, so a part that is refused does not shift those behind it.
        if (start < sizeof(StatsView::Header) || start % alignof(T) != 0 || offset_ > size_)
            return {};
        return {reinterpret_cast<const T*>(buffer_ + start), bytes / sizeof(T)};
    }
    void skip(u64 bytes) { offset_ += bytes; }

  private:
    const std::byte* buffer_;
    u64 size_, offset_;
};

// Shifting 32 bits by 32 or more is undefined in C++, so such a header value gives a scale of 0.
constexpr u32 decimated(u32 scale, u8 shift) { return shift < 32 ? scale >> shift : 0; }

} // namespace

const StatsView::Header StatsView::no_header = {};

StatsView::StatsView(const Header* record, std::size_t size) {
    // Must come before any field is read; on failure the members keep their defaults.
    if (record == nullptr || size < sizeof(Header) ||
        reinterpret_cast<std::uintptr_t>(record) % alignof(Header) != 0)
        return;
    header_ = record;
    const Header& head = *record;
    const auto from = [&](u32 offset) { return AreaWalk(record, size, offset); };

    const u32 columns = head.numTilesX, rows = head.numTilesY;
    tiles_ = from(head.tiles.offset)
                 .take<_TILE_Stat_Elem>(u64{columns} * rows * sizeof(_TILE_Stat_Elem));
    if (!tiles_.empty()) {
        // Set only along with the tiles, so the counts cannot promise more than the span holds.
        tiles_x_ = columns;
        tiles_y_ = rows;
    }

    // The order of these calls is the layout. A part that is switched off takes 0 bytes and the
    // next moves up; lrsHeight counts bytes, so 400 gives 100 sums.
    AreaWalk misc = from(head.misc.offset);
    row_sums_ = misc.take<u32>(head.lrsEnable ? head.lrsHeight : 0);
    misc.skip(head.lcsEnable ? head.lcsWidth : 0);
    colour_histogram_ = misc.take<u32>(head.colorHistEnable ? Header::colorHistBytes : 0);
    histograms_ = misc.take<u32>(head.histEnable ? Header::histBytes : 0);
    misc.skip(head.hist0BEnable ? Header::histBytes : 0);
    raw_histograms_ = misc.take<u32>(head.hist1Enable ? Header::hist1Bytes : 0);
    misc.skip(Header::packedWindowBytes);
    windows_ = misc.take<_AEAWB_Stat_Elem>(FE_NUM_AWBAE_WINDOWS * sizeof(_AEAWB_Stat_Elem));
    focus_windows_ = misc.take<_AF_Stat_Elem_Esko>(FE_NUM_AF_WINDOWS * sizeof(_AF_Stat_Elem_Esko));

    focus_tiles_ = from(head.afTileOffset).take<_AF_Tile_Stat_Elem>(head.afTileSize);
    thumbnails_ = from(head.thumbnail.offset).take<u16>(head.thumbnail.size);
    scale_x_ = decimated(head.scaleX, head.decimationX);
    scale_y_ = decimated(head.scaleY, head.decimationY);
}

sCIspFDRect StatsView::scaled(const sCIspFDRect& rect) const {
    // No frame is larger, and sums of such lengths can't overflow.
    constexpr u64 longest = 0xffff;
    const auto length = [&](s64 pixels, u32 scale) {
        // The scale has 16 fraction bits: 100 pixels at 0x8000 give 50. Negative positions become
        // 0.
        return u32(std::min(u64(std::max<s64>(pixels, 0)) * scale >> 16, longest));
    };
    return {s32(length(rect.x, scale_x_)), s32(length(rect.y, scale_y_)),
            length(rect.width, scale_x_), length(rect.height, scale_y_)};
}

} // namespace aaa
