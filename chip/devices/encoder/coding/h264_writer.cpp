#include "chip/devices/encoder/coding/h264_writer.h"

#include "chip/devices/encoder/coding/h264_coder.h"

#include <algorithm>

namespace chip::video {
namespace {

std::uint8_t count_levels(std::span<const std::int16_t> levels) {
    return static_cast<std::uint8_t>(levels.size() - std::ranges::count(levels, 0));
}

std::uint8_t coded_block_pattern(const Symbols& symbols) {
    const std::span levels = symbols.levels;
    const bool intra = symbols.units[0].is_intra();
    unsigned luma = 0, chroma = 0;
    for (unsigned n = 0; n < 16; ++n)
        if (any(levels.subspan(16 * n + intra, 16 - intra))) luma |= intra ? 15 : 1 << n / 4;
    for (unsigned n = 16; n < 24; ++n)
        chroma = std::max(chroma, any(levels.subspan(16 * n + 1, 15)) ? 2u : levels[16 * n] != 0);
    return static_cast<std::uint8_t>(chroma << 4 | luma);
}

} // namespace

void H264SliceHeader::append(std::uint32_t value, unsigned count) {
    for (; count-- > 0 && bits < 8 * bytes.size(); ++bits)
        bytes[bits / 8] |= (value >> count & 1) << (7 - bits % 8);
}

std::unique_ptr<H264Writer> H264Writer::create(const Settings& settings) {
    return settings.cabac ? create_cabac_writer(settings) : create_cavlc_writer(settings);
}

void H264Writer::begin_slice(const H264SliceHeader& header, unsigned column) {
    out_.put_start_code();
    for (unsigned i = 0; i < std::min<unsigned>(header.bits, 8 * header.bytes.size()); ++i)
        out_.put(header.bytes[i / 8] >> (7 - i % 8), 1);
    column_ = column;
    in_slice_ = 0;
    begin_data();
}

void H264Writer::write(const Symbols& symbols) {
    left_ = column_ > 0 && in_slice_ > 0 ? &row_[column_ - 1] : nullptr;
    above_ = in_slice_ >= row_.size() ? &row_[column_] : nullptr;
    current_ = {.unit = symbols.units[0]};

    const bool skipped = current_.unit.mode == Prediction::skip;
    if (settings_.kind != SliceKind::i) skip_flag(skipped);
    if (!skipped) macroblock_layer(symbols);
    end_macroblock(symbols.ends);

    row_[column_] = current_;
    column_ = (column_ + 1) % row_.size();
    ++in_slice_;
}

void H264Writer::macroblock_layer(const Symbols& symbols) {
    const Prediction& unit = current_.unit;
    if (unit.mode == Prediction::pcm) {
        // For its neighbours it is full of levels.
        current_.pattern = 0x2F;
        current_.dc_counts.fill(16);
        for (auto& counts : current_.counts)
            counts.fill(16);
        type();
        for (const std::int16_t sample : symbols.levels)
            out_.put(sample, 8);
        residual_bits_ += 8 * symbols.levels.size();
        return;
    }

    current_.pattern = coded_block_pattern(symbols);
    type();
    if (unit.is_intra()) {
        chroma_mode();
    } else {
        const int list = unit.uses(0) ? 0 : 1;
        if (settings_.references[list] > 1) reference(list);
        zero_vector();
        pattern();
        if (current_.luma_pattern() && settings_.transform_8x8_mode) no_8x8_transform();
        if (current_.pattern == 0) return;
    }
    same_qp();
    const std::uint32_t before = out_.bits();
    residual(symbols);
    residual_bits_ += out_.bits() - before;
}

void H264Writer::residual(const Symbols& symbols) {
    const bool intra = current_.unit.is_intra();
    if (intra) dc_block(symbols, 0);
    for (int n = 0; n < 16; ++n)
        if (current_.luma_pattern() >> n / 4 & 1) ac_block(symbols, 0, n, intra ? luma_ac : luma);
    if (current_.chroma_pattern() == 0) return;
    for (const int plane : {1, 2})
        dc_block(symbols, plane);
    if (current_.chroma_pattern() == 1) return;
    for (int n = 0; n < 8; ++n)
        ac_block(symbols, 1 + n / 4, n % 4, chroma_ac);
}

void H264Writer::dc_block(const Symbols& symbols, int plane) {
    std::array<std::int16_t, 16> storage;
    const std::span levels(storage.data(), plane == 0 ? 16 : 4);
    for (std::size_t n = 0; n < levels.size(); ++n)
        levels[n] = symbols.levels[Samples::start(plane) + 16 * n];
    current_.dc_counts[plane] = count_levels(levels);
    block(plane == 0 ? luma_dc : chroma_dc, levels, left_ ? left_->dc_counts[plane] : absent,
          above_ ? above_->dc_counts[plane] : absent);
}

void H264Writer::ac_block(const Symbols& symbols, int plane, int n, Category category) {
    const int x = H264Coder::block_x(n), y = H264Coder::block_y(n), last = plane == 0 ? 3 : 1;
    const auto count = [plane](const Macroblock* macroblock, int column, int line) {
        return macroblock ? macroblock->counts[plane][4 * line + column] : absent;
    };
    const auto levels =
        std::span(&symbols.levels[Samples::start(plane) + 16 * n], 16).subspan(category != luma);
    current_.counts[plane][4 * y + x] = count_levels(levels);
    block(category, levels, x > 0 ? count(&current_, x - 1, y) : count(left_, last, y),
          y > 0 ? count(&current_, x, y - 1) : count(above_, x, last));
}

} // namespace chip::video
