#pragma once
// The ISP's two statistics engines. One measures a frame when both its halves are among the
// destinations of the frame's source, its input is that source, and one of its outputs is on. It
// does so at the frame's end, from the bank that the source was started with.

#include "chip/devices/front_end/front_end.h"

#include <deque>
#include <functional>

namespace chip {

namespace statistics {
class RawInput;
}

class Statistics final : private Alarm, private isp::Stage {
  public:
    Statistics(Coprocessor& coprocessor, IspConfig& config, Isp& isp, FrontEnd& front_end,
               const Scene& scene);
    ~Statistics() override { coprocessor_.set_alarm(*this, Clock::never); }

    /// How fine the lattices are. Detail::none gives zeros, and the same interrupts.
    Detail detail = Detail::coarse;
    /// 0: a frame's interrupts come together. Otherwise one by one, in an order that this seeds.
    std::uint32_t shuffle = 0;
    /// The engines measure nothing, and never answer.
    bool silent = false;
    /// Hears of each frame before it is measured.
    std::function<void(const isp::Bank&, int unit)> on_frame = [](const isp::Bank&, int) {};

    std::uint32_t frames_measured(int unit) const { return measured_.at(unit); }

  private:
    struct Interrupt {
        std::uint32_t status, bits;
        std::uint64_t delay = 240; ///< in ticks, if it doesn't come together with the one before
    };

    void from_sensor(const SensorInterface::Passage& passage);
    void finish(const isp::Job& job, std::uint32_t section) override;
    bool is_asked(const isp::Bank& bank, int unit) const;
    void measure(isp::Bank& bank, int unit, statistics::RawInput& input, bool second);
    void ring() override;

    Coprocessor& coprocessor_;
    IspConfig& config_;
    Isp& isp_;
    FrontEnd& front_end_;
    const Scene& scene_;
    std::deque<Interrupt> due_;
    std::array<std::uint32_t, 2> measured_ = {};
};

} // namespace chip
