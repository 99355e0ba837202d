/*
 * Turns the symbols that a run of the pipe left in memory into an H.264 stream, a row at a time.
 * Each row drains the writer into the output and notes where slices start; these positions go out
 * in batches through a few registers. At the end come the remaining batches and, once, a fault.
 */
#include "chip/devices/encoder/transcode.h"
#include "chip/devices/encoder/writer_settings.h"

#include <utility>

namespace chip::video {

void H264Transcode::reset() {
    using namespace reg::avc_transcode;
    Transcode::reset();
    for (const std::uint32_t word : {status, bytes, bins, positionCount, progress})
        fabric_[word] = 0;
}

std::uint32_t H264Transcode::begin() {
    using namespace reg::avc_transcode;
    settings_ = h264_writer_settings(fabric_, reg::avc::transcodeCopy);
    settings_.cabac = cabac.of(fabric_[mode]);
    fault_.require(settings_.width > 0, reg::avc::transcodeCopy + reg::avc::PicSizeInMbs);
    writer_ = H264Writer::create(settings_);
    output_ = {fabric_, reg::dma::avcBitstream};
    positions_.clear();
    is_in_slice_ = has_told_fault_ = false;
    return settings_.width;
}

void H264Transcode::write_rows(std::uint32_t row, std::uint32_t) {
    using namespace reg::avc_transcode;
    for (std::uint32_t x = 0; x < settings_.width; ++x) {
        const Symbols symbols = read_symbols(row, settings_.kind);
        // A slice must begin exactly where none is open. A beginning inside a slice is as bad as a
        // macroblock that follows an end without one.
        fault_.require(is_in_slice_ == !symbols.begins, reg::dma::avcEntropyIn.first,
                       reg::transcode::badSymbols);
        if (fault_) return;
        if (symbols.begins) {
            // Earlier bits have to be out first, or the count wouldn't be the place where this
            // slice starts.
            output_.write(writer_->take(), fault_);
            positions_.push_back(output_.count());
            writer_->begin_slice(entropy_->get<H264SliceHeader>(row, fault_), x);
        }
        writer_->write(symbols);
        is_in_slice_ = !symbols.ends;
    }
    output_.write(writer_->take(), fault_);
    fabric_[bytes] = fabric_[reg::dma::avcBitstream + reg::dma::written] = output_.count();
    fabric_[bins] = writer_->bins();
    fabric_[progress] = nextRow(row + 1);
    if (positions_.size() > positions.count) report_positions();
}

void H264Transcode::conclude() {
    using namespace reg::avc_transcode;
    // Stops while a report is unread, so that its positions aren't overwritten; the rest wait for
    // another call.
    while (!positions_.empty() && !has_report())
        report_positions();
    // The exchange runs only when there is a fault, so later calls don't raise it again.
    if (!fault_ || std::exchange(has_told_fault_, true)) return;
    fabric_[errorCode] = fault_.code;
    fabric_[errorValue] = fault_.cause;
    fabric_[progress] = nextRow(handover_->end_row);
    raise(status, control, reg::transcode::error);
}

void H264Transcode::report_positions() {
    using namespace reg::avc_transcode;
    const std::uint32_t count = std::min<std::size_t>(positions_.size(), positions.count);
    for (std::uint32_t i = 0; i < count; ++i)
        fabric_[positions[i]] = positions_[i];
    // What didn't fit moves to the front for the next batch.
    positions_.erase(positions_.begin(), positions_.begin() + count);
    fabric_[positionCount] = count;
    raise(status, control, reg::transcode::positionsReady);
}

} // namespace chip::video
