#pragma once
// The ISP behind its configuration block: two banks, the register DMA, and jobs from memory. What a
// job computes is up to the stages that are plugged in. The sensor interfaces start their own work.

#include "chip/devices/core/wrapper.h"
#include "chip/devices/isp/isp_config.h"
#include "chip/devices/isp/job.h"
#include "chip/devices/isp/register_dma.h"
#include "chip/devices/isp/scaler_core.h"
#include "chip/devices/isp/stages/face_maps.h"

#include <list>
#include <utility>

namespace chip {

class Isp final : private Alarm {
  public:
    static constexpr std::uint64_t pixels_per_second = 2 * 533'000'000ul;

    Isp(Coprocessor& coprocessor, IspConfig& config, Wrapper& core);
    ~Isp() override { coprocessor_.set_alarm(*this, Clock::never); }

    isp::Bank& bank(std::size_t number) { return banks_.at(number); }
    isp::RegisterDma& register_dma(std::size_t number) { return register_dmas_.at(number); }
    /// It loses its program with the back end's power.
    const ScalerCore& warp_core() const { return warp_core_; }
    const ScalerCore& sensor_core() const { return sensor_core_; }
    /// Takes the place of the section's stage so far, which it answers; null is none. The stages
    /// of a job finish in the order of their sections.
    isp::Stage* plug(std::uint32_t section, isp::Stage& stage) {
        return std::exchange(stages_.at(section), &stage);
    }
    /// How fine the pictures are that jobs write from now on.
    void set_detail(Detail detail) { pipeline_.detail = detail; }
    /// Whether the sensors' pictures show them.
    void show_focus_pixels(bool on) { pipeline_.shows_focus_pixels = on; }

    /// For the power manager: the domain of the sections from demosaic to the face detector.
    Line& back_end_power() { return back_end_power_; }
    /// What the loss of power does.
    void reset();

    /// Hears of each job when it starts.
    std::function<void(const isp::Job&)> on_start = [](const isp::Job&) {};
    std::size_t jobs_done() const { return jobs_done_; }

  private:
    /// A bank on the firmware's bus, from `first` on.
    struct Window final : Device {
        Window(isp::Bank& it, std::uint32_t from) : bank(it), first(from) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
        std::uint32_t place(std::uint64_t offset, unsigned bytes) const;
        isp::Bank& bank;
        const std::uint32_t first;
    };
    struct Power final : Line {
        explicit Power(Isp& it) : isp(it) {}
        void set(bool on) override { isp.power_back_end(on); }
        Isp& isp;
    };
    struct Running {
        isp::Job job;
        std::uint64_t end;
    };

    void start(const IspConfig::Route& route);
    void ring() override;
    void finish(const isp::Job& job);
    void set_alarm();
    void power_back_end(bool on);

    Coprocessor& coprocessor_;
    IspConfig& config_;
    std::array<isp::Bank, isp::bank_count> banks_;
    std::array<Window, isp::bank_count> windows_;
    std::array<isp::RegisterDma, 2> register_dmas_;
    std::array<RegisterMemory, 3> face_detector_; ///< it makes maps, and finds no faces
    ScalerCore warp_core_{isp::back_end_scaler::warp_core};
    ScalerCore sensor_core_{isp::back_end_scaler::sensor_core};
    Power back_end_power_{*this};
    isp::RawCopy raw_copy_;
    isp::Pipeline pipeline_{warp_core_};
    isp::FaceMaps face_maps_{pipeline_, face_detector_[0], face_detector_[2]};
    std::array<isp::Stage*, ISPHWFISKESectionId_MaxNbr> stages_ = {};
    std::list<Running> running_;
    std::size_t jobs_done_ = 0;
};

} // namespace chip
