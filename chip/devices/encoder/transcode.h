#pragma once

#include "chip/devices/encoder/channels.h"
#include "chip/devices/encoder/coding/h264_writer.h"
#include "chip/devices/encoder/coding/hevc_writer.h"

#include <optional>

namespace chip::video {

/// A transcode stage: follows the pipe row by row, and after each report waits until the firmware
/// has cleared it. After a fault it reports the error and ends as if the run were whole.
class Transcode : public Stage {
  public:
    void start(unsigned context);
    virtual void reset();
    /// The pipe has moved on, or a report was cleared.
    void resume();

  protected:
    struct Kind {
        bool hevc;
        reg::Array entropy;
        std::uint32_t rows_at_once;
        std::uint32_t done; ///< its bit of the interrupt status
    };
    Transcode(Fabric& fabric, const Kind& kind) : Stage(fabric), kind_(kind) {}

    /// Takes the registers, and answers the picture's width.
    virtual std::uint32_t begin() = 0;
    virtual bool has_report() = 0;
    virtual void write_rows(std::uint32_t first, std::uint32_t count) = 0;
    /// The last reports, after the last row or a fault. Called until it leaves none open.
    virtual void conclude() = 0;

    /// The next macroblock of a row, which must be one that a slice of that kind can have.
    Symbols read_symbols(std::uint32_t row, SliceKind kind);
    /// Sets those bits of a status word that its control word allows.
    void raise(std::uint32_t status, std::uint32_t control, std::uint32_t report);

    Handover* handover_ = nullptr; ///< while it runs
    std::optional<EntropyBuffers> entropy_;
    Fault fault_;

  private:
    void step() final;

    const Kind kind_;
    unsigned context_ = 0;
    std::uint32_t width_ = 0, rows_done_ = 0;
};

class H264Transcode final : public Transcode {
  public:
    explicit H264Transcode(Fabric& fabric)
        : Transcode(fabric, {false, reg::dma::avcEntropyIn, 1, reg::common::done::avcTranscode}) {}

    void reset() override;

  private:
    std::uint32_t begin() override;
    bool has_report() override { return fabric_[reg::avc_transcode::status] != 0; }
    void write_rows(std::uint32_t first, std::uint32_t count) override;
    void conclude() override;
    void report_positions();

    H264Writer::Settings settings_;
    std::unique_ptr<H264Writer> writer_;
    Output output_;
    std::vector<std::uint32_t> positions_; ///< not yet reported
    bool is_in_slice_ = false, has_told_fault_ = false;
};

/// Both units.
class HevcTranscode final : public Transcode {
  public:
    explicit HevcTranscode(Fabric& fabric)
        : Transcode(fabric, {true, reg::dma::hevcEntropyIn, 2, reg::common::done::hevcTranscode}) {}

    void reset() override;

  private:
    std::uint32_t& word(unsigned unit, std::uint32_t offset) {
        return fabric_[reg::hevc_transcode::units[unit] + offset];
    }
    std::uint32_t begin() override;
    bool has_report() override;
    void write_rows(std::uint32_t first, std::uint32_t count) override;
    void conclude() override;
    void count_row(std::uint32_t size, bool begins_segment);
    void report(unsigned unit, std::uint32_t bit);
    std::uint32_t rows_of_run() const {
        return (handover_->end_row - handover_->first_row + 1) / 2;
    }

    HevcWriter::Settings settings_;
    std::optional<HevcWriter> writer_;
    std::array<Output, 2> outputs_;
    std::uint32_t rows_ = 0, bytes_ = 0; ///< of both units so far
    bool has_concluded_ = false;
};

} // namespace chip::video
