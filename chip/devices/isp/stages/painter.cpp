/*
 * Spreads a picture over memory from one value per cell, and turns memory back into a picture.
 * paint() sizes square cells by the detail, asks for their middles, and hands the values to a
 * painter per plane, which builds one row of samples and repeats it. Raw pictures go another way,
 * as neighbouring pixels differ in colour: two rows and columns of a cell are worked out and the
 * rest copied from two pixels back.
 */
#include "chip/devices/isp/stages/painter.h"

#include "camera/records/pixel_formats.h"

#include <cstring>
#include <optional>

namespace chip::isp {

namespace {

bool is_interleaved(const Plane& plane) {
    return plane.format == DMA_PIXEL_FORMAT_YCC4228_1PLANE ||
           plane.format == DMA_PIXEL_FORMAT_YCC42210_1PLANE;
}

/// By how many bits a chroma plane's pairs and rows are fewer than the luma's pixels.
Point chroma_shift(const Plane& plane) {
    // This leans on the order of the formats' numbers: from COMPONENT8 up nothing is halved, from
    // YCC4208_2PLANE up to there both directions are, and below that just the columns.
    const bool is_level = plane.format >= DMA_PIXEL_FORMAT_COMPONENT8;
    return {!is_level, !is_level && plane.format >= DMA_PIXEL_FORMAT_YCC4208_2PLANE};
}

/// Even, unless it is a single pixel.
std::uint32_t cell_for(std::uint32_t width, Detail detail) {
    // Rounds up twice, so there are never more cells than the detail asks for. 1920 pixels in 700
    // cells need 3 each, which becomes 4.
    const std::uint32_t cell = (width - 1) / static_cast<std::uint32_t>(detail) + 1;
    return cell == 1 ? 1 : (cell + 1) & ~1u;
}

std::uint16_t rounded(std::int32_t value, const Plane& plane) {
    // Adds half of the plane's smallest step: 128 for 8 bits, 32 for 10, nothing for 16.
    return static_cast<std::uint16_t>(std::clamp(value + (0x8000 >> plane.bits), 0, 0xFFFF));
}

/// One of a picture's planes, row after row.
class PlanePainter {
  public:
    PlanePainter(const Job& job, std::uint32_t channel)
        : writer_(job.writer(channel)), is_chroma_(map.channels[channel].is_chroma),
          shift_(is_chroma_ ? chroma_shift(writer_.plane()) : Point{}),
          row_(writer_.plane().right) {}

    /// In the picture's pixels.
    Point size() const {
        const Plane& plane = writer_.plane();
        const std::int32_t columns = plane.width / (is_chroma_ || is_interleaved(plane) ? 2 : 1);
        return {columns << shift_.x, static_cast<std::int32_t>(plane.height << shift_.y)};
    }

    /// The picture's rows from `top` to before `bottom` all have these cells.
    void fill(std::uint32_t top, std::uint32_t bottom, std::span<const Pixel> cells,
              std::uint32_t cell) {
        const Plane& plane = writer_.plane();
        // Halved rows round up, so a chroma row goes with the cell that has its first luma row.
        // With cells of one pixel, picture row 0 fills chroma row 0 and picture row 1 fills
        // nothing.
        const std::uint32_t first = std::max(plane.top, (top + shift_.y) >> shift_.y);
        const std::uint32_t end = std::min(plane.bottom, (bottom + shift_.y) >> shift_.y);
        if (first >= end) return;
        // The last cell goes on to the row's end.
        for (std::uint32_t index = 0, x = 0; x < row_.size(); ++index) {
            const std::size_t stop =
                index + 1 < cells.size() ? first_sample((index + 1) * cell) : row_.size();
            x = spread(cells[index], x, std::min(stop, row_.size()));
        }
        writer_.put_row(first, row_);
        for (std::uint32_t y = first + 1; y < end; ++y)
            writer_.repeat_row(first, y);
    }

  private:
    /// The first that belongs to this pixel or to one behind it.
    std::size_t first_sample(std::uint32_t pixel) const {
        return is_chroma_ ? (pixel + shift_.x) >> shift_.x << 1
                          : pixel << is_interleaved(writer_.plane());
    }
    std::uint32_t spread(Pixel pixel, std::uint32_t x, std::size_t end) {
        using Samples = std::array<std::uint16_t, 4>;
        const Plane& plane = writer_.plane();
        const std::uint16_t luma = rounded(pixel[0], plane), cb = rounded(pixel[1], plane),
                            cr = rounded(pixel[2], plane);
        const Samples samples = is_chroma_              ? Samples{cb, cr, cb, cr}
                                : is_interleaved(plane) ? Samples{luma, cb, luma, cr}
                                                        : Samples{luma, luma, luma, luma};
        // The pattern of four starts at multiples of 4, so the samples up to the next one are set
        // singly before whole blocks can be copied.
        for (; x < end && x % 4 != 0; ++x)
            row_[x] = samples[x % 4];
        for (; x + 4 <= end; x += 4)
            std::memcpy(&row_[x], samples.data(), sizeof(samples));
        for (; x < end; ++x)
            row_[x] = samples[x % 4];
        return x;
    }

    // Declared first because the members below are initialised from it.
    PixelWriter writer_;
    const bool is_chroma_;
    const Point shift_;
    std::vector<std::uint16_t> row_;
};

} // namespace

void paint(const Job& job, Detail detail, std::uint32_t luma, std::uint32_t chroma,
           const Picture& picture) {
    std::vector<PlanePainter> planes;
    for (const std::uint32_t channel : {luma, chroma})
        if (channel != no_channel && job.is_enabled(channel)) planes.emplace_back(job, channel);
    if (planes.empty() || detail == Detail::none) return;

    const Point size = planes.front().size();
    if (size.x == 0) return;
    const std::int32_t cell = cell_for(size.x, detail);
    std::vector<Pixel> cells((size.x + cell - 1) / cell);
    for (std::int32_t top = 0; top < size.y; top += cell) {
        // The last cell may stick out. In 10 pixels with cells of 4 the middles are 2, 6 and 10,
        // and the last is asked for at 9.
        Point middle = {cell / 2, std::min(top + cell / 2, size.y - 1)};
        for (Pixel& it : cells) {
            it = picture({std::min(middle.x, size.x - 1), middle.y});
            middle.x += cell;
        }
        for (PlanePainter& plane : planes)
            plane.fill(top, top + cell, cells, cell);
    }
}

void paint_raw(const Job& job, Detail detail, std::uint32_t channel,
               const std::function<std::int32_t(Point)>& picture) {
    PixelWriter writer = job.writer(channel);
    const Plane& plane = writer.plane();
    if (detail == Detail::none) return;
    const std::uint32_t cell = std::max(cell_for(plane.width, detail), 2u);
    std::vector<std::uint16_t> row(plane.right);
    for (std::uint32_t y = plane.top; y < plane.bottom; ++y) {
        // Two rows up has the same colours. With cells of 4, rows 0 and 1 are worked out and 2 and
        // 3 repeat them; the plane's first two rows have none to repeat.
        if (y % cell >= 2 && y >= plane.top + 2) {
            writer.repeat_row(y - 2, y);
            continue;
        }
        for (std::uint32_t x = plane.left; x < row.size(); ++x)
            row[x] =
                x % cell >= 2 && x >= plane.left + 2
                    ? row[x - 2]
                    : rounded(picture({static_cast<std::int32_t>(x), static_cast<std::int32_t>(y)}),
                              plane);
        writer.put_row(y, row);
    }
}

Picture picture_in_memory(const Job& job, std::uint32_t luma, std::uint32_t chroma) {
    if (luma == no_channel || !job.moves(luma))
        return [](Point) { return Pixel{0, grey_chroma, grey_chroma}; };
    std::optional<PixelReader> colours;
    if (chroma != no_channel && job.moves(chroma)) colours.emplace(job.reader(chroma));
    // The readers are copied in, since the picture outlives this call.
    return [first = job.reader(luma), colours](Point at) -> Pixel {
        const Plane& plane = first.plane();
        const std::int32_t last = plane.width / (is_interleaved(plane) ? 2 : 1) - 1;
        // Two neighbours share a chroma pair. Interleaved, pixel 5 has its luma at sample 10 and
        // the chroma it shares with pixel 4 at 9 and 11.
        const std::int32_t x = std::min(at.x, last), pair = x & ~1;
        if (is_interleaved(plane))
            return {first.get(2 * x, at.y), first.get(2 * pair + 1, at.y),
                    first.get(2 * pair + 3, at.y)};
        if (!colours) return {first.get(x, at.y), grey_chroma, grey_chroma};
        const std::int32_t row = at.y >> chroma_shift(colours->plane()).y;
        return {first.get(x, at.y), colours->get(pair, row), colours->get(pair + 1, row)};
    };
}

} // namespace chip::isp
