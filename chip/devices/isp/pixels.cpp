/*
 * Decodes a channel's registers into a Plane, and moves samples of 8 to 16 bits between memory and
 * their left-aligned form. The constructors of PixelReader and PixelWriter settle the length of a
 * row, for a compressed picture with the help of its header, and only then call open(), which
 * places the first sample and checks the whole extent once. Later accesses rely on that check and
 * only keep their coordinates inside the plane. can_move() repeats the arithmetic for callers that
 * want an answer instead of a refusal.
 */
#include "chip/devices/isp/pixels.h"

#include "arch/round_up.h"
#include "camera/IspEngine/registers/channel.h"
#include "camera/records/pixel_formats.h"
#include "chip/devices/core/refuse.h"

#include <cstring>

namespace chip::isp {

namespace {

// The bits are those of one sample, not of a pixel: ARGB8888 has 8 bits and four samples, so a
// pixel takes 32 bits.
struct Format {
    std::uint32_t code;
    std::uint32_t bits;
    std::uint32_t samples = 1; ///< for each pixel
    /// What a chroma channel divides its size by.
    std::uint32_t chroma_x = 1, chroma_y = 1;
};
constexpr Format formats[] = {
    {DMA_PIXEL_FORMAT_RAW8, 8},
    {DMA_PIXEL_FORMAT_RAW10, 10},
    {DMA_PIXEL_FORMAT_RAW12, 12},
    {DMA_PIXEL_FORMAT_RAW14, 14},
    {DMA_PIXEL_FORMAT_RAW16, 16},
    {5, 16}, // the back end's single plane of 16 bits
    {DMA_PIXEL_FORMAT_ARGB565, 16},
    {DMA_PIXEL_FORMAT_ARGB8888, 8, 4},
    {DMA_PIXEL_FORMAT_ARGB16, 16, 4},
    {DMA_PIXEL_FORMAT_YCC4228_1PLANE, 8, 2},
    {DMA_PIXEL_FORMAT_YCC42210_1PLANE, 10, 2},
    {DMA_PIXEL_FORMAT_YCC4228_2PLANE, 8, 1, 2, 1},
    {DMA_PIXEL_FORMAT_YCC42210_2PLANE, 10, 1, 2, 1},
    {DMA_PIXEL_FORMAT_YCC4208_2PLANE, 8, 1, 2, 2},
    {DMA_PIXEL_FORMAT_YCC42010_2PLANE, 10, 1, 2, 2},
    {22, 8}, // a pyramid's planes, which are programmed with their own size
    {23, 10},
    // A statistics engine's own pixels: three components and a spare byte, or one response.
    {DMA_PIXEL_FORMAT_STATS_RGB, 8, 4},
    {DMA_PIXEL_FORMAT_STATS_SRGB_LINEAR, 8, 4},
    {DMA_PIXEL_FORMAT_STATS_SRGB, 8, 4},
    {DMA_PIXEL_FORMAT_STATS_YCC, 8, 4},
    {DMA_PIXEL_FORMAT_STATS_CAM_YCC, 8, 4},
    {DMA_PIXEL_FORMAT_STATS_AF_BAYER_YF0, 8},
    {DMA_PIXEL_FORMAT_STATS_AF_BAYER_YF1, 8},
    {DMA_PIXEL_FORMAT_STATS_AF_CAM_YF0, 8},
    {DMA_PIXEL_FORMAT_STATS_AF_CAM_YF1, 8},
};

/// Stands at the start of each row of a compressed picture's header.
struct HeaderRecord {
    // Counts rows of the payload, so a reader whose address points at a later record starts that
    // many rows into the same payload.
    std::uint16_t first_row;
    // The distance from one row to the next in samples, margins included.
    std::uint16_t row_samples;
    std::uint32_t check;

    // The depth is mixed in, so a picture written with 10 bits is not accepted by a channel that
    // is set up for 8.
    std::uint32_t expected_check(std::uint32_t bits) const {
        return (first_row | std::uint32_t{row_samples} << 16) * 0x9E3779B1 ^ 0x434D5000 ^ bits;
    }
};

[[noreturn]] void refuse_channel(std::uint32_t channel, const char* what) {
    refuse("ISP DMA", channel, what);
}

std::span<std::byte> reach(Coprocessor& coprocessor, std::uint32_t channel, std::uint32_t address,
                           std::uint64_t size) {
    // An empty span is also how a failed lookup shows, so a size of zero has to leave before it.
    if (size == 0) return {};
    const std::span<std::byte> memory = coprocessor.memory(address, size);
    if (memory.empty()) refuse_channel(channel, "the channel leaves the memory that was lent");
    return memory;
}

void read_compression_block(const Bank& bank, const Channel& channel, Plane& plane) {
    // The compression registers follow directly after the channel's own, and are laid out
    // differently for reading and writing.
    const std::uint32_t block = channel.offset + channel.bytes;
    const dma::CompressionLayout& layout =
        channel.writes ? dma::write_compression : dma::read_compression;
    plane.compressed = get(bank, dma::compress.in(block + layout.control));
    plane.header_stride = get(bank, layout.header_stride.in(block));
    plane.header_end = get(bank, layout.header_end.in(block));
    plane.payload = get(bank, layout.payload.in(block));
    plane.payload_end = get(bank, layout.payload_end.in(block));
}

std::span<std::byte> header_of(Coprocessor& coprocessor, const Plane& plane) {
    // The sum is made in 64 bits because an address near the top of the 32-bit range would wrap
    // and pass. The second test keeps the later subtraction of the two payload addresses from
    // wrapping.
    if (plane.header_end < std::uint64_t{plane.address} + sizeof(HeaderRecord) ||
        plane.payload_end < plane.payload)
        refuse_channel(plane.channel, "the compressed picture has no header or no payload");
    return reach(coprocessor, plane.channel, plane.address, plane.header_end - plane.address);
}

} // namespace

bool is_enabled(const Bank& bank, std::uint32_t channel) {
    return get(bank, dma::enable.in(map.channels[channel].offset));
}

Plane plane_of(const Bank& bank, std::uint32_t id) {
    const Channel& channel = map.channels[id];
    const dma::Layout* const layout = dma::layout_of(channel);
    if (layout == nullptr) refuse_channel(channel.offset, "this channel moves no pictures");
    const auto field = [&](Field<> it) { return get(bank, it.in(channel.offset)); };

    const std::uint32_t code = field(dma::pixel_format.in(layout->format));
    const Format* const format = std::ranges::find(formats, code, &Format::code);
    if (format == std::end(formats)) refuse_channel(channel.offset, "no such pixel format");
    // A chroma sample is a Cb or a Cr, so each column is a pair. In a 4:2:0 format a luma size of
    // 1920 by 1080 gives 1920 / 2 * 2 = 1920 samples and 540 rows. Dividing first keeps the pairs
    // whole when the width is odd.
    const std::uint32_t samples = channel.is_chroma ? 2 : format->samples;
    const std::uint32_t across = channel.is_chroma ? format->chroma_x : 1;
    const std::uint32_t down = channel.is_chroma ? format->chroma_y : 1;

    Plane plane = {
        .channel = channel.offset,
        .format = code,
        .bits = format->bits,
        .packed = !get(bank, dma::unpacked.in(channel.offset + layout->format)),
        .address = field(dma::address.in(layout->format)),
        .stride = field(dma::stride.in(layout->format)),
        .width = field(layout->width) / across * samples,
        .height = field(layout->height) / down,
        .offset_x = field(layout->offset_x) * samples,
        .offset_y = field(layout->offset_y),
    };
    plane.right = plane.width;
    plane.bottom = plane.height;
    // An end of zero in either direction means no crop. The ends are limited to the picture but
    // the starts are not, so a start at or past its end leaves an empty plane, which can_move()
    // answers with false and PixelMemory refuses.
    if (channel.writes && field(layout->end_x) != 0 && field(layout->end_y) != 0) {
        plane.left = field(layout->start_x) * samples;
        plane.top = field(layout->start_y);
        plane.right = std::min(plane.width, field(layout->end_x) * samples);
        plane.bottom = std::min(plane.height, field(layout->end_y));
    }
    if (channel.is_compressible) read_compression_block(bank, channel, plane);
    return plane;
}

std::span<std::byte> buffer_of(Coprocessor& coprocessor, const Bank& bank, std::uint32_t id) {
    const Channel& channel = map.channels[id];
    // The size of a channel's register block is what tells a linear channel from the others.
    if (channel.bytes != dma::linear_bytes) refuse_channel(channel.offset, "no linear channel");
    // Widened before the shift, so that a large count of units keeps its high bits.
    std::uint64_t size = std::uint64_t{get(bank, dma::linear_size.in(channel.offset))}
                         << channel.unit_shift;
    // With a companion, the bytes go round in a ring.
    constexpr std::uint64_t ring_block = 64;
    const std::uint32_t companion =
        channel.offset + channel.bytes + channel.companion_compression_bytes;
    // The ring's size replaces the programmed one: 32 blocks give 2048 bytes, whatever the linear
    // size says.
    if (channel.is_companion && get(bank, dma::companion_enable.in(companion)))
        size = ring_block * get(bank, dma::companion_blocks.in(companion));
    return reach(coprocessor, channel.offset, get(bank, dma::linear_address.in(channel.offset)),
                 size);
}

bool can_move(Coprocessor& coprocessor, const Plane& plane, bool writes) {
    if (plane.left >= plane.right || plane.top >= plane.bottom) return false;
    if (!plane.compressed) return true;
    // Tested here first because header_of() would refuse the same picture instead of returning.
    if (plane.header_end < std::uint64_t{plane.address} + sizeof(HeaderRecord) ||
        plane.payload_end < plane.payload)
        return false;
    const std::uint64_t columns = plane.right - plane.left;
    std::uint64_t row_samples = columns + 2 * plane.offset_x;
    std::uint64_t last_row = plane.offset_y + (plane.bottom - plane.top - 1);
    // A writer makes its own header, so its row length follows from the margins. A reader has to
    // take row length and first row from the record that is in memory.
    if (!writes) {
        HeaderRecord record;
        std::memcpy(&record, header_of(coprocessor, plane).data(), sizeof(record));
        if (record.check != record.expected_check(plane.bits) || record.row_samples < columns)
            return false;
        row_samples = record.row_samples;
        last_row += record.first_row;
    }
    // The end of the last sample, counted in samples, as open() finds it in bits. Four rows of 64
    // samples without offsets end at 3 * 64 + 64 = 256, which at 10 bits is 320 bytes.
    const std::uint64_t samples = last_row * row_samples + plane.offset_x + columns;
    return (samples * plane.bits + 7) / 8 <= plane.payload_end - plane.payload;
}

// Unpacked samples take whole bytes, so 10 bits advance by 16, while compressed rows are packed
// whatever the channel says. The row length taken from the stride is only right for uncompressed
// planes; the derived constructors replace it for the others before open().
PixelMemory::PixelMemory(const Plane& plane)
    : plane_(plane),
      step_(plane.packed || plane.compressed ? plane.bits : arch::round_up(plane.bits, 8)),
      row_bits_(std::uint64_t{plane.stride} * 8) {
    // Later code subtracts 1 from the right and bottom edges and relies on neither being zero.
    if (plane.left >= plane.right || plane.top >= plane.bottom)
        refuse_channel(plane.channel, "the picture is empty");
}

// Needs the final row_bits_ and first_row_. A single row never uses the stride, so only taller
// planes are held to it; for them the test also means that rows don't overlap.
void PixelMemory::open(Coprocessor& coprocessor, std::uint32_t address, std::uint64_t limit) {
    const std::uint32_t rows = plane_.bottom - plane_.top;
    if (rows > 1 && std::uint64_t{plane_.right - plane_.left} * step_ > row_bits_)
        refuse_channel(plane_.channel, "a row is longer than the stride");
    first_bit_ =
        (first_row_ + plane_.offset_y) * row_bits_ + std::uint64_t{plane_.offset_x} * step_;
    // The last row counts only up to its last sample, not to the stride. Four packed rows of 100
    // samples at 10 bits with a stride of 128 bytes end at bit 3 * 1024 + 1000 = 4072, which is
    // 509 bytes.
    const std::uint64_t size = (bit_of(plane_.right, plane_.bottom - 1) + 7) / 8;
    if (size > limit) refuse_channel(plane_.channel, "the payload has no room for the picture");
    data_ =
        reinterpret_cast<std::uint8_t*>(reach(coprocessor, plane_.channel, address, size).data());
}

PixelReader::PixelReader(Coprocessor& coprocessor, const Plane& plane) : PixelMemory(plane) {
    if (!plane.compressed) {
        open(coprocessor, plane.address, ~0ul);
        return;
    }
    HeaderRecord record;
    std::memcpy(&record, header_of(coprocessor, plane).data(), sizeof(record));
    if (record.check != record.expected_check(plane.bits))
        refuse_channel(plane.channel, "that is no header of a compressed picture");
    // Both values go into the position of the first sample, so they must be set before open().
    first_row_ = record.first_row;
    row_bits_ = std::uint64_t{record.row_samples} * step_;
    open(coprocessor, plane.payload, plane.payload_end - plane.payload);
}

bool PixelReader::rows_are_equal(std::uint32_t a, std::uint32_t b) const {
    const std::uint64_t first = bit_of(plane_.left, a), second = bit_of(plane_.left, b);
    if (first % 8 != 0 || second % 8 != 0) return false;
    const std::uint8_t *one = data_ + first / 8, *other = data_ + second / 8;
    // Rounded up, so the last byte may hold bits that belong to no sample of these rows. They can
    // turn equal rows into a false, but never different ones into a true.
    std::uint64_t bytes = (std::uint64_t{plane_.right - plane_.left} * step_ + 7) / 8;
    // The monitor's memcmp() goes byte by byte.
    using Words [[gnu::vector_size(16)]] = std::uint64_t;
    constexpr std::uint64_t block = 8 * sizeof(Words);
    // Differences are gathered over 128 bytes and tested once for each block. What is left, fewer
    // than 128 bytes, goes to memcmp().
    for (; bytes >= block; bytes -= block, one += block, other += block) {
        Words difference = {};
#pragma GCC unroll 8
        for (std::uint64_t at = 0; at < block; at += sizeof(Words)) {
            Words left, right;
            std::memcpy(&left, one + at, sizeof(left));
            std::memcpy(&right, other + at, sizeof(right));
            difference |= left ^ right;
        }
        if ((difference[0] | difference[1]) != 0) return false;
    }
    return std::memcmp(one, other, bytes) == 0;
}

Grid::Grid(const PixelReader& reader)
    : plane_(reader.plane()), last_column_(plane_.width - 1), last_row_(plane_.height - 1) {
    // Rows follow each other without a gap, which is what get() relies on for its index. The
    // samples are copies, so later writes to memory don't show.
    samples_.reserve(std::size_t{plane_.width} * plane_.height);
    for (std::uint32_t y = 0; y < plane_.height; ++y)
        for (std::uint32_t x = 0; x < plane_.width; ++x)
            samples_.push_back(reader.get(x, y));
}

PixelWriter::PixelWriter(Coprocessor& coprocessor, const Plane& plane) : PixelMemory(plane) {
    if (!plane.compressed) {
        open(coprocessor, plane.address, ~0ul);
        return;
    }
    // The offsets are margins on both sides.
    row_bits_ = std::uint64_t{plane.right - plane.left + 2 * plane.offset_x} * step_;
    // The header stores the row length and open() measures the payload with it, so row_bits_ has
    // to be set before both. With 64 columns and a margin of 8, a row has 80 samples.
    write_header(coprocessor);
    open(coprocessor, plane.payload, plane.payload_end - plane.payload);
}

void PixelWriter::write_header(Coprocessor& coprocessor) const {
    const std::span<std::byte> header = header_of(coprocessor, plane_);
    // A stride of zero would divide by zero below, and one shorter than a record would make
    // records overlap.
    const std::size_t stride = std::max<std::size_t>(plane_.header_stride, sizeof(HeaderRecord));
    const std::size_t records = std::max<std::size_t>(header.size() / stride, 1);
    const std::size_t rows = plane_.bottom - plane_.top + 2 * plane_.offset_y;
    // Rounded up, so that the records cover all rows, margins included. Ten rows over four records
    // make three for each, and the records name rows 0, 3, 6 and 9.
    const std::size_t rows_per_record = (rows + records - 1) / records;
    for (std::size_t number = 0; number < records; ++number) {
        HeaderRecord record = {static_cast<std::uint16_t>(number * rows_per_record),
                               static_cast<std::uint16_t>(row_bits_ / step_), 0};
        record.check = record.expected_check(plane_.bits);
        std::memcpy(&header[number * stride], &record, sizeof(record));
    }
}

std::uint32_t PixelWriter::bytes() const {
    // The same end that open() checked, counted from the start of the buffer, so offsets are
    // included.
    return static_cast<std::uint32_t>((bit_of(plane_.right, plane_.bottom - 1) + 7) / 8);
}

void PixelWriter::put(std::uint32_t x, std::uint32_t y, std::uint16_t sample) {
    if (x < plane_.left || x >= plane_.right || !keeps_row(y)) return;
    const std::uint64_t bit = bit_of(x, y);
    // The mask spans the whole step, so the spare high bits of an unpacked sample become zero.
    // Packed samples can straddle bytes: the second one of 14 bits starts at bit 14, is shifted by
    // 6 and touches three bytes, whose other bits stay.
    std::uint32_t mask = ((1u << step_) - 1) << bit % 8;
    std::uint32_t value = std::uint32_t{sample} >> (16 - plane_.bits) << bit % 8;
    for (std::uint8_t* at = data_ + bit / 8; mask != 0; ++at, mask >>= 8, value >>= 8)
        *at = static_cast<std::uint8_t>((*at & ~mask) | value);
}

void PixelWriter::put_row(std::uint32_t y, std::span<const std::uint16_t> samples) {
    // A span that ends before the right edge leaves the remaining columns as they are.
    const std::size_t end = std::min<std::size_t>(samples.size(), plane_.right);
    if (!keeps_row(y) || end <= plane_.left) return;
    const std::uint64_t first = bit_of(plane_.left, y);
    const std::uint32_t step = step_, dropped = 16 - plane_.bits;
    std::uint8_t* at = data_ + first / 8;
    // With 8 bits to a step, offsets and rows are whole bytes, so no sample straddles two.
    if (step == 8) {
        for (const std::uint16_t sample : samples.subspan(plane_.left, end - plane_.left))
            *at++ = static_cast<std::uint8_t>(sample >> 8);
        return;
    }
    std::uint32_t filled = first % 8;
    // The low bits of the first byte can belong to samples before this row, so they are picked up
    // and written back with it.
    std::uint32_t pending = *at & ((1u << filled) - 1);
    for (const std::uint16_t sample : samples.subspan(plane_.left, end - plane_.left)) {
        pending |= std::uint32_t{sample} >> dropped << filled;
        for (filled += step; filled >= 8; filled -= 8, pending >>= 8)
            *at++ = static_cast<std::uint8_t>(pending);
    }
    // The last byte is shared, too: with 4 bits filled, the low half comes from the row and the
    // high half stays as memory has it.
    if (filled != 0) *at = static_cast<std::uint8_t>((*at >> filled << filled) | pending);
}

void PixelWriter::repeat_row(std::uint32_t from, std::uint32_t to) {
    if (!keeps_row(to) || from == to) return;
    if (!keeps_row(from)) refuse_channel(plane_.channel, "a model repeats a row that was cropped");
    const std::uint64_t source = bit_of(plane_.left, from), target = bit_of(plane_.left, to);
    std::uint32_t x = plane_.left;
    if (source % 8 == 0 && target % 8 == 0) {
        const std::uint32_t whole = (plane_.right - x) / 4 * 4; // four samples always fill bytes
        // The rows can't overlap, because open() refuses rows longer than their distance.
        std::memcpy(data_ + target / 8, data_ + source / 8, std::size_t{whole} * step_ / 8);
        x += whole;
    }
    // Takes the last one to three samples, or the whole row if either start is inside a byte. At
    // 10 columns of 10 bits, 8 go as 10 bytes and 2 go through here.
    for (; x < plane_.right; ++x)
        put(x, to, sample_at(bit_of(x, from)));
}

} // namespace chip::isp
