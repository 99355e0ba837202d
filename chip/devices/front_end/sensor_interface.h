#pragma once
// Where a sensor's frames enter the ISP. The interface reports the start and end of every frame on
// its input. One that it was armed for goes on: through the crop to memory, and to whoever listens.
// Arming during a frame takes effect when that frame has ended.
//
// Side bands, companding and the pixel scale aren't modelled.

#include "chip/devices/front_end/picture.h"
#include "chip/devices/isp/isp.h"

namespace chip {

class SensorInterface final : private Alarm, private isp::Stage {
  public:
    SensorInterface(Coprocessor& coprocessor, IspConfig& config, Isp& isp, const Scene& scene,
                    unsigned number);
    ~SensorInterface() override { coprocessor_.set_alarm(*this, Clock::never); }

    FrameSink& csi_input() { return csi_; }
    FrameSink& link_input() { return link_; }

    /// An armed frame, with the settings that it met at its start.
    struct Passage {
        IspConfig::Route route;
        SensorFrame frame;
        Cutout crop;
        /// What the statistics get: the crop, with steps of 2 where the interface bins.
        Cutout binned;
    };
    /// What the statistics get of a frame of this size.
    Cutout binned(const isp::Bank& bank, std::uint32_t width, std::uint32_t height) const;
    /// For the models behind the interface: called at the frame's end, while time is held.
    void listen(std::function<void(const Passage&)> listener) {
        listeners_.push_back(std::move(listener));
    }

    /// The status bits for what can go wrong.
    enum Error : std::uint32_t {
        wrong_frame = 0x80, ///< its size or format isn't the programmed one
        overflow = 0x100,
        cut_short = 0x200,
    };
    void report(std::uint32_t errors) { raise(errors); }

    Detail detail = Detail::coarse;
    /// In which part of its width and height, around the middle, a picture shows the sensor's focus
    /// pixels. There are some 400,000.
    float focus_pixels = 0;
    /// A written frame ends with two interrupts, a few microseconds apart.
    enum class Order { dma_first, source_first } order = Order::dma_first;

    struct Counts {
        std::uint32_t seen = 0, taken = 0, written = 0, missed = 0;
    };
    const Counts& counts() const { return counts_; }

  private:
    struct Input final : FrameSink {
        explicit Input(SensorInterface& it) : owner(it) {}
        void frame_starts(const SensorFrame& frame) override { owner.start(*this, frame); }
        void frame_ends(const SensorFrame&) override { owner.end(*this, true); }
        void frame_breaks() override { owner.end(*this, false); }
        SensorInterface& owner;
    };
    struct Capture {
        Passage passage;
        std::optional<isp::Plane> picture = {}, thumbnail = {};
        Cutout thumbnail_source = {};
        bool fits = true;
    };

    bool take_order(const IspConfig::Route& route);
    const isp::Bank* listening_bank() const;
    void start(Input& input, const SensorFrame& frame);
    Capture latch(const IspConfig::Route& route, const SensorFrame& frame) const;
    void end(Input& input, bool whole);
    void deliver(const Capture& capture);
    void ring() override;
    void finish(const isp::Job& job, std::uint32_t section) override;

    unsigned source() const;
    std::uint32_t word(const isp::Bank& bank, std::uintptr_t offset) const;
    Cutout crop_of(const isp::Bank& bank, std::uint32_t width, std::uint32_t height) const;
    void raise(std::uint32_t bits);

    Coprocessor& coprocessor_;
    IspConfig& config_;
    Isp& isp_;
    const Scene& scene_;
    const unsigned number_;
    Input csi_{*this}, link_{*this};
    std::vector<std::function<void(const Passage&)>> listeners_;

    std::optional<IspConfig::Route> armed_;
    bool order_waits_ = false;
    const Input* receiving_ = nullptr;
    std::optional<Capture> capture_;
    /// What is still to be reported of the last frame.
    std::uint32_t dma_bits_due_ = 0;
    bool source_done_due_ = false;
    Counts counts_;
};

} // namespace chip
