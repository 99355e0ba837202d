/*
 * Writes macroblock symbols as H.265 substreams, one per row of coding tree blocks, and deals
 * these out to two units in turn. begin takes the settings and the saved context states from the
 * registers, write_rows writes a row and publishes its size, and conclude accounts for rows that
 * were not written, saves the states and reports a fault. rows_ selects the unit and the size
 * slot, while bytes_ is the running position in the joined stream.
 */
#include "chip/devices/encoder/transcode.h"
#include "chip/devices/encoder/writer_settings.h"

#include <utility>

namespace chip::video {

namespace xc = reg::hevc_transcode;

static_assert(hevc_contexts::count <= 4 * xc::state.count);

void HevcTranscode::reset() {
    Transcode::reset();
    for (const unsigned unit : {0, 1}) {
        for (const std::uint32_t offset :
             {xc::sourceGo, xc::status, xc::bytes, xc::positionCount, xc::sizeCount, xc::rowsDone})
            word(unit, offset) = 0;
        fabric_[reg::dma::hevcBitstream[unit] + reg::dma::written] = 0;
    }
    fabric_.clear({xc::units[1] + xc::state.first, xc::state.count});
}

std::uint32_t HevcTranscode::begin() {
    const std::uint32_t base = xc::units[0], slice = word(1, xc::sliceWord);
    settings_ = hevc_writer_settings(fabric_, base + xc::pictureSize, base + xc::sequence,
                                     base + xc::picture, base + xc::referenceCounts, fault_);
    settings_.kind = std::min(static_cast<SliceKind>(xc::slice::type.of(slice)), SliceKind::i);
    settings_.qp = xc::slice::qp.of(slice);
    settings_.cabac_init = xc::slice::cabacInit.of(slice);
    settings_.mvd_l1_zero = xc::slice::mvdL1Zero.of(slice);
    settings_.sao_luma = xc::slice::saoLuma.of(slice);
    settings_.sao_chroma = xc::slice::saoChroma.of(slice);
    fault_.require(settings_.width > 0, base + xc::pictureSize);
    // The settings were read through unit 0 except for the slice word, so unit 1 must have been
    // given the same values.
    for (const std::uint32_t offset :
         {xc::pictureSize, xc::sequence, xc::picture, xc::referenceCounts})
        fault_.require(word(0, offset) == word(1, offset), xc::units[1] + offset);

    writer_.emplace(settings_);
    // These are the states that conclude stored, which lets a run continue the contexts of the one
    // before it.
    for (std::uint32_t i = 0; i < hevc_contexts::count; ++i)
        writer_->wavefront()[i] = fabric_.byte(xc::units[1] + xc::state.first + i);
    for (const unsigned unit : {0, 1})
        outputs_[unit] = {fabric_, reg::dma::hevcBitstream[unit]};
    rows_ = bytes_ = 0;
    has_concluded_ = false;
    return settings_.width;
}

bool HevcTranscode::has_report() { return word(0, xc::status) || word(1, xc::status); }

void HevcTranscode::write_rows(std::uint32_t first, std::uint32_t count) {
    const unsigned unit = rows_ % 2;
    // Each unit is checked once, at its first row: unit 0 at row 0 of the run, unit 1 at row 1.
    if (rows_ < 2)
        fault_.require(word(unit, xc::firstRow) == first, xc::units[unit] + xc::firstRow);
    std::vector<Symbols> macroblocks;
    for (std::uint32_t i = 0; i < count * settings_.width; ++i)
        macroblocks.push_back(read_symbols(first + i / settings_.width, settings_.kind));
    if (fault_) return;

    const Bytes substream = writer_->write_row(macroblocks);
    outputs_[unit].write(substream, fault_);
    if (fault_) return;
    word(unit, xc::bytes) = outputs_[unit].count();
    fabric_[reg::dma::hevcBitstream[unit] + reg::dma::written] = outputs_[unit].count();
    count_row(substream.size(), macroblocks.front().begins);
}

void HevcTranscode::count_row(std::uint32_t size, bool begins_segment) {
    const unsigned unit = rows_ % 2;
    if (begins_segment) {
        // bytes_ does not include this row yet, so it is the place where the segment starts.
        word(0, xc::positions[0]) = bytes_;
        word(unit, xc::positionCount) = 1;
        report(unit, reg::transcode::positionsReady);
    }
    // Each unit gets every second row, so rows 0, 2 and 4 fill slots 0, 1 and 2 of unit 0 until
    // the slots wrap around. Sizes are reported when the slots are full or when the unit has no
    // further row, its next one being rows_ + 2.
    const std::uint32_t index = rows_ / 2 % xc::sizes.count;
    word(unit, xc::sizes[index]) = size;
    word(unit, xc::sizeCount) = index + 1;
    word(unit, xc::rowsDone) += 2;
    if (index + 1 == xc::sizes.count || rows_ + 2 >= rows_of_run())
        report(unit, reg::transcode::sizesReady);
    bytes_ += size;
    ++rows_;
}

void HevcTranscode::conclude() {
    // Whoever joins the rows waits for the sizes of all of them.
    while (handover_->first_row < handover_->end_row && rows_ < rows_of_run()) {
        count_row(0, rows_ == 0);
        // A report ends the call early. Since rows_ has already advanced, a later call resumes
        // with the next row.
        if (has_report()) return;
    }
    if (std::exchange(has_concluded_, true)) return;

    if (!handover_->had_gates) ++word(0, xc::rowsDone);
    // The words are cleared first because the bytes are then combined with OR, four to a word from
    // the lowest up. State 5 goes to word 1, bits 8 to 15.
    fabric_.clear({xc::units[1] + xc::state.first, xc::state.count});
    for (std::uint32_t i = 0; i < hevc_contexts::count; ++i)
        word(1, xc::state[i / 4]) |= std::uint32_t{writer_->wavefront()[i]} << i % 4 * 8;
    if (!fault_) return;
    word(0, xc::errorCode) = fault_.code;
    word(0, xc::errorValue) = fault_.cause;
    report(0, reg::transcode::error);
}

void HevcTranscode::report(unsigned unit, std::uint32_t bit) {
    raise(xc::units[unit] + xc::status, xc::units[unit] + xc::control, bit);
}

} // namespace chip::video
