/*
 * Keeps the registers of the audio DSP and its wrapper, and hands microphone sound to the firmware
 * through a FIFO. No timer fills it: fill() catches up with the clock when the FIFO's registers
 * are read or the microphone route is written, as long as is_streaming() finds power, clocks and
 * settings in place. The interrupt line is worked out anew by report() after a change to the
 * events, their mask or the DSP's power.
 */
#include "chip/devices/hub/audio_dsp.h"

#include "chip/devices/core/refuse.h"
#include "chip/surroundings/surroundings.h"

#include <algorithm>
#include <utility>

namespace chip::hub {

namespace dunvo = audio_registers::dunvo;
namespace dma_fifo = audio_registers::dma_fifo;
namespace misc = audio_registers::misc;

AudioDsp::AudioDsp(Coprocessor& coprocessor, const Sound& sound, const AudioClocks& clocks,
                   PowerManager& power, Line& fifo_interrupt)
    : clock_(coprocessor), sound_(sound), clocks_(clocks), fifo_interrupt_(fifo_interrupt) {
    using namespace audio_registers;
    // Windows that overlap show one device. That of the globals lies inside the DSP's.
    const auto attach = [&](audio_registers::Window first, audio_registers::Window last,
                            Device& to) {
        coprocessor.attach(first.base, last.base + last.size - first.base, to);
    };
    attach(dsp, dsp, *this);
    attach(dsp_misc, dsp_misc, wrapper_);
    attach(dsp_dma(0), dsp_dma(4), dma_);
    attach(dsp_mca(0), dsp_mca(dsp_mcas - 1), serial_ports_);
    attach(mca, mca, serial_port_);

    wrapper_.reader = [this](std::uint64_t offset) {
        return offset == misc::fifo_status(0) ? fifo_events_ : wrapper_[offset];
    };
    wrapper_.written = [this](std::uint64_t offset) {
        // Writing a 1 clears that event: with 5 pending, a write of 1 leaves 4.
        if (offset == misc::fifo_status(0)) fifo_events_ &= ~wrapper_[offset];
        report();
    };
    dma_.reader = [this](std::uint64_t offset) { return read_fifo(offset); };
    dma_.written = [this](std::uint64_t offset) {
        if (offset == dma_fifo::command && (dma_[offset] & dma_fifo::layouts[0].flush))
            fifo_.clear();
    };
    power.connect(AUD_PMGR_DEVICE_DUNVO, [this](bool on) { set_power(on); });
    power.connect(AUD_PMGR_DEVICE_AUDIO_SHIM, [this](bool on) {
        // Being told the same state twice must not empty the FIFO; switching on and switching off
        // both do.
        if (std::exchange(shim_has_power_, on) == on) return;
        dma_.clear();
        fifo_.clear();
    });
}

void AudioDsp::set_power(bool on) {
    if (std::exchange(has_power_, on) == on) return;
    pages_.clear();
    wrapper_.clear();
    fifo_events_ = 0;
    // The enable bit has just been cleared, so this lowers the line.
    report();
}

// --- the window -------------------------------------------------------------------------------

std::uint32_t AudioDsp::word(std::uint64_t offset) const {
    const auto page = pages_.find(offset / page_size);
    return page == pages_.end() ? 0 : page->second[offset % page_size / 4];
}

std::uint64_t AudioDsp::read(std::uint64_t offset, unsigned bytes) {
    if (bytes != 4 || offset % 4 != 0) refuse("audio DSP", offset, "it takes only aligned words");
    if (!has_power_ || !clocks_.feeds_dsp()) return 0;
    constexpr std::uint64_t globals = audio_registers::dsp_globals.base - audio_registers::dsp.base;
    constexpr std::uint32_t threads = 4, threads_register = 0x80010;
    if (offset == globals + dunvo::version) return version;
    if (offset == globals + dunvo::core_count) return dunvo::cores;
    // The same register in each core: the remainder strips the core's number from the offset.
    if (offset < dunvo::cores * dunvo::core_size && offset % dunvo::core_size == threads_register)
        return threads;
    return word(offset);
}

void AudioDsp::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (bytes != 4 || offset % 4 != 0) refuse("audio DSP", offset, "it takes only aligned words");
    if (!has_power_ || !clocks_.feeds_dsp()) return;
    // Has to come before the word changes, while is_streaming() still sees the old route. With the
    // route off this moves next_frame_ up to now, so that switching it on brings in no sound from
    // before.
    if (offset == dunvo::route(dunvo::microphone_route)) fill();
    // Writing 0 where nothing was stored creates no page. The listener hears of the write even
    // when the word stays the same.
    if (value != word(offset)) pages_[offset / page_size][offset % page_size / 4] = value;
    listener(offset, value);
}

// --- the FIFO ---------------------------------------------------------------------------------

bool AudioDsp::is_streaming() const {
    return has_power_ && shim_has_power_ && clocks_.feeds_dsp() &&
           clocks_.microphone_hertz() != 0 && (word(dunvo::run) & 1) &&
           (word(dunvo::route(dunvo::microphone_route)) & dunvo::routed) &&
           (wrapper_[misc::fifo_control(0)] & misc::fifo_enable) && dma_[dma_fifo::setup] != 0;
}

void AudioDsp::raise_fifo_events(std::uint32_t bits) {
    fifo_events_ |= bits;
    report();
}

void AudioDsp::report() {
    fifo_interrupt_.set((wrapper_[misc::interrupt_enable] & 1) &&
                        (fifo_events_ & wrapper_[misc::fifo_interrupts(0)]));
}

/// A full FIFO drops what comes. Channels beyond the microphones are silent.
void AudioDsp::fill() {
    const double now = seconds_of(clock_.now());
    const std::uint32_t channels = (wrapper_[misc::fifo_control(0)] & misc::fifo_channels) + 1;
    // A frame goes in whole or not at all: with 4 channels and 3 places left, none does.
    for (; is_streaming() && fifo_.size() + channels <= fifo_size; next_frame_ += 1 / 48e3) {
        // The time of the next frame is kept, so that frequent reads don't shift the 48 kHz grid.
        if (next_frame_ > now) return;
        for (unsigned channel = 0; channel < channels; ++channel) {
            const double heard =
                channel < audio_registers::decimators ? sound_.at(next_frame_, channel) : 0;
            // Clamped first, since a value beyond 1.0 would overflow the 32 bits: 1.5 becomes
            // 2147483647.
            fifo_.push_back(static_cast<std::int32_t>(std::clamp(heard, -1.0, 1.0) * INT32_MAX));
        }
    }
    // Reached when the FIFO is full or the stream is off: the frames up to now are lost, and the
    // next is due at once.
    next_frame_ = now;
}

std::uint32_t AudioDsp::read_fifo(std::uint64_t offset) {
    fill();
    if (offset == dma_fifo::command) return 0;
    if (offset == dma_fifo::status) return fifo_.size() << dma_fifo::layouts[0].level_shift;
    // An empty FIFO gives the stored word of the data register, and nothing is taken out.
    if (offset != dma_fifo::data || fifo_.empty()) return dma_[offset];
    const std::int32_t sample = fifo_.front();
    fifo_.pop_front();
    return static_cast<std::uint32_t>(sample);
}

} // namespace chip::hub
