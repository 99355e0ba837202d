#pragma once
// The configuration block of the camera's ISP: which chip this is, and the time code. Its other
// registers, and the front end's reset and control, keep what is written.

#include "chip/coprocessor.h"
#include "chip/devices/core/register_memory.h"

namespace chip {

class IspConfig final : public Device {
  public:
    explicit IspConfig(Coprocessor& coprocessor);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    /// What the loss of power does: the time code stands still at 0.
    void reset();

    std::uint64_t time_code();
    void set_time_code(std::uint64_t code);
    RegisterMemory& front_end() { return front_end_; }

    /// Generation 9, in its later revision.
    std::uint32_t identification = 0x0009'01d5;

  private:
    Clock& clock_;
    RegisterMemory registers_;
    RegisterMemory front_end_;
    std::uint64_t code_ = 0; ///< at the time `since_`, when the timer was last configured
    std::uint64_t since_ = 0;
};

} // namespace chip
