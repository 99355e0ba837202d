#pragma once

#include "chip/devices/encoder/channels.h"

#include <optional>

namespace chip::video {

/// Some rows of a picture on their way through the pipe. What both codecs do alike is here.
class PipeRun {
  public:
    /// `fifo` has the slice headers of a run without sub-processors; with them it is null.
    static std::unique_ptr<PipeRun> h264(Fabric& fabric, Handover& handover,
                                         const std::vector<std::uint32_t>* fifo);
    static std::unique_ptr<PipeRun> h265(Fabric& fabric, Handover& handover, bool has_blocks);
    virtual ~PipeRun() = default;

    void code_row();
    /// Leaves the results in the sub-processors' memories.
    void finish();
    std::uint32_t width() const { return width_; }

  protected:
    /// Where a codec's map of macroblocks without residual is.
    struct ZeroMap {
        reg::Array words;
        std::uint32_t half_size;
    };

    PipeRun(Fabric& fabric, Handover& handover, reg::Array entropy, const ZeroMap& zero_map,
            bool has_blocks);

    /// The pictures that a slice of this kind may use, with the slot of each.
    std::vector<std::pair<Reference, unsigned>>
    take_references(reg::Array descriptors, std::uint32_t base, SliceKind kind,
                    const std::array<unsigned, 2>& active);
    /// The weights of a slot, from its three words on.
    void weigh(Reference& reference, std::uint32_t words);
    SliceKind take_kind(std::uint32_t slice_type, std::uint32_t cause);
    void use(std::unique_ptr<MacroblockCoder> coder);
    bool map_changes_at(std::uint32_t entry) const;

    /// `address` counts the picture's macroblocks.
    virtual Symbols::Begins begins(std::uint32_t address) const = 0;
    /// Puts a row's symbols into the entropy buffers and counts their bits.
    virtual void pass_on(std::uint32_t row, std::span<const Symbols> symbols) = 0;
    virtual void report(const Statistics& statistics) = 0;
    /// A whole picture, which later ones will refer to.
    virtual void filter(std::vector<Row>& picture, std::span<const FilterBlock> blocks) const = 0;

    Fabric& fabric_;
    Handover& handover_;
    Fault& fault_;
    const std::uint32_t width_, height_;
    EntropyBuffers entropy_;
    TiledPicture reconstruction_;
    std::uint32_t blocks_per_slice_ = 0;
    bool wants_intra_ = true; ///< in P and B slices
    bool has_filter_ = false;
    std::uint32_t least_variance_ = ~0u, most_variance_ = 0;

  private:
    void measure(std::span<const Symbols> symbols);
    void note_blocks(std::uint32_t row, std::span<const Symbols> symbols);
    void report_zero_map();
    void complete_picture();

    SourcePicture source_;
    std::vector<TiledPicture> references_;
    std::array<std::array<std::uint64_t, Prediction::unused>, 2>
        addresses_{}; ///< by list and index
    std::vector<std::uint8_t> slice_map_;
    std::unique_ptr<MacroblockCoder> coder_;
    std::optional<RowCoder> rows_;
    Row source_row_;
    std::vector<Row> reference_rows_;

    const reg::Array zero_map_;
    const bool is_half_size_map_;
    std::vector<bool> has_residual_; ///< of the run's macroblocks; intra ones count, too
    std::uint32_t variance_sum_ = 0;
};

} // namespace chip::video
