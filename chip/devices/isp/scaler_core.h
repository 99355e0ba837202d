#pragma once
// One of the two small processors in the back-end scaler. The model doesn't run its program: it
// only knows whether there is one, and whether the core has been released.

#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "chip/device.h"
#include "chip/devices/core/refuse.h"

namespace chip {

class ScalerCore final : public Device {
  public:
    explicit ScalerCore(const isp::back_end_scaler::Core& place) : place_(place) {}

    std::uint64_t address() const { return place_.memory; }
    std::uint64_t size() const { return place_.control + 4 - place_.memory; }
    bool runs() const { return program_words_ != 0 && released_; }
    /// Counted up to the last word that isn't 0.
    std::uint32_t program_words() const { return program_words_; }
    void reset() {
        program_words_ = 0;
        released_ = false;
    }

    std::uint64_t read(std::uint64_t offset, unsigned) override {
        refuse("scaler core", offset, "nothing can be read there");
        return 0;
    }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        if (place_.memory + offset == place_.control) {
            released_ = value == place_.release;
            return;
        }
        const auto word = static_cast<std::uint32_t>(offset / 4);
        if (word >= place_.memory_words) refuse("scaler core", offset, "beyond its memory");
        // Programs are loaded from their first word on.
        if (word == 0) program_words_ = 0;
        if (value != 0) program_words_ = word + 1;
    }

  private:
    const isp::back_end_scaler::Core place_;
    std::uint32_t program_words_ = 0;
    bool released_ = false;
};

} // namespace chip
