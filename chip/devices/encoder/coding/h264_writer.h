#pragma once

#include "chip/devices/encoder/coding/bit_writer.h"
#include "chip/devices/encoder/coding/macroblock.h"

#include <memory>

namespace chip::video {

/// The bits between a slice's start code and its data, from the most significant on.
struct H264SliceHeader {
    void append(std::uint32_t value, unsigned count);

    std::uint16_t bits = 0;
    std::array<std::uint8_t, 72> bytes{};
};

/// Writes H.264 slices, macroblock by macroblock. This class knows the order of the syntax
/// elements; those derived from it know their codes.
class H264Writer {
  public:
    struct Settings {
        bool cabac = false;
        unsigned width = 1; ///< in macroblocks
        SliceKind kind = SliceKind::i;
        int qp = 26;
        std::array<unsigned, 2> references{}; ///< active in each list
        bool transform_8x8_mode = false;
    };

    static std::unique_ptr<H264Writer> create(const Settings& settings);
    virtual ~H264Writer() = default;

    void begin_slice(const H264SliceHeader& header, unsigned column);
    void write(const Symbols& symbols);

    Bytes take() { return out_.take(); }
    std::uint32_t bits() const { return out_.bits(); }
    std::uint32_t residual_bits() const { return residual_bits_; }
    virtual std::uint32_t bins() const { return 0; }

  protected:
    enum Category { luma_dc, luma_ac, luma, chroma_dc, chroma_ac };
    static constexpr int absent = -1;

    /// What later macroblocks' codes depend on.
    struct Macroblock {
        unsigned luma_pattern() const { return pattern & 15; }
        unsigned chroma_pattern() const { return pattern >> 4; }

        Prediction unit;
        std::uint8_t pattern = 0; ///< coded_block_pattern
        std::array<std::uint8_t, Samples::planes> dc_counts{};
        std::array<std::array<std::uint8_t, 16>, Samples::planes> counts{}; ///< four to a line
    };

    explicit H264Writer(const Settings& settings) : settings_(settings), row_(settings.width) {}

    virtual void begin_data() = 0;
    virtual void skip_flag(bool skipped) = 0;
    virtual void type() = 0; ///< of I_PCM: with the alignment of its samples
    virtual void chroma_mode() = 0;
    virtual void reference(int list) = 0;
    virtual void zero_vector() = 0;
    virtual void pattern() = 0;
    virtual void no_8x8_transform() = 0;
    virtual void same_qp() = 0;
    /// `left` and `above` count the levels of the neighbouring blocks, or are `absent`.
    virtual void block(Category category, std::span<const std::int16_t> levels, int left,
                       int above) = 0;
    virtual void end_macroblock(bool ends_slice) = 0;

    const Settings settings_;
    BitWriter out_;
    Macroblock current_;
    const Macroblock *left_ = nullptr, *above_ = nullptr;

  private:
    void macroblock_layer(const Symbols& symbols);
    void residual(const Symbols& symbols);
    void dc_block(const Symbols& symbols, int plane);
    void ac_block(const Symbols& symbols, int plane, int n, Category category);

    std::vector<Macroblock> row_; ///< the latest of each column
    unsigned column_ = 0, in_slice_ = 0;
    std::uint32_t residual_bits_ = 0;
};

std::unique_ptr<H264Writer> create_cavlc_writer(const H264Writer::Settings& settings);
std::unique_ptr<H264Writer> create_cabac_writer(const H264Writer::Settings& settings);

} // namespace chip::video
