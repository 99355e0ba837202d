#pragma once
// The sections that make pictures. Each output pulls its points: back through the scalers to pixels
// in memory, and forward again through the stages.

#include "chip/devices/isp/scaler_core.h"
#include "chip/devices/isp/stages/painter.h"

#include <map>
#include <memory>

namespace chip::isp {

class FrontHalf;
class RawStages;

class Pipeline final : public Stage {
  public:
    /// Bayer, the multi-scale split, colour, the two back-end scalers, and the vision blocks.
    static constexpr std::uint32_t sections[] = {20, 23, 25, 26, 27, 29, 30, 31, 34, 35};

    explicit Pipeline(const ScalerCore& warp_core) : warp_core_(warp_core) {}

    void prepare(const Job& job, std::uint32_t section) override;
    void finish(const Job& job, std::uint32_t section) override;

    /// What leaves the colour block.
    Picture developed(const Job& job) const;

    Detail detail = Detail::coarse;
    /// Whether the raw pictures show focus pixels. Else their settings have no effect.
    bool shows_focus_pixels = false;

  private:
    void finish_bayer(const Job& job);
    std::shared_ptr<const FrontHalf> front_half(const Job& job) const;
    Picture scaler_input(const Job& job) const;
    Picture scaled(const Job& job, std::size_t scaler) const;
    void scale(const Job& job, std::size_t scaler) const;
    Picture vision_output(const Job& job, int unit) const;
    void finish_vision(const Job& job, std::uint32_t section) const;

    const ScalerCore& warp_core_;
    std::shared_ptr<const RawStages> raw_; ///< of the job that ends
    /// The first parts of jobs that have two, by the buffer in which the parts meet.
    std::map<std::uint32_t, std::shared_ptr<const FrontHalf>> first_parts_;
};

} // namespace chip::isp
