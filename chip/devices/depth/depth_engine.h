#pragma once
// The depth engine: finds an infrared picture's dots in a reference, or what one camera shows in
// another's picture, and makes distances of it. It knows registers and memory only.

#include "chip/devices/depth/matcher.h"
#include "chip/devices/depth/registers.h"
#include "chip/devices/power/power_manager.h"

#include <functional>

namespace chip {

class DepthEngine final : private Alarm {
  public:
    static constexpr std::uint64_t address = 0x22BA00000, size = 0x1F310;

    /// The line is high from a pass's end until its status is cleared.
    DepthEngine(Coprocessor& coprocessor, IspPowerManager& power, Line& interrupt);
    ~DepthEngine() override { coprocessor_.set_alarm(*this, Clock::never); }

    /// Only one match is looked for in each square of so many cells. 1 is what the hardware does.
    void set_step(int cells) { step_ = cells; }
    /// Pictures in coarse cells have no dots. Whoever shows such ones tells how many cells match,
    /// and nothing else is measured then.
    std::function<std::uint32_t()> told_matches;

    std::size_t passes() const { return passes_; } ///< so far
    std::size_t writes() const { return writes_; } ///< of the firmware's, to its registers

  private:
    /// A part of its registers: the power manager answers for one in the middle.
    struct Window final : Device {
        Window(DepthEngine& it, std::uint32_t from) : engine(it), first(from) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
        DepthEngine& engine;
        const std::uint32_t first;
    };
    struct Power final : Line {
        explicit Power(DepthEngine& it) : engine(it) {}
        void set(bool on) override;
        DepthEngine& engine;
    };
    struct Output;
    static constexpr const char* name = "depth engine";

    std::uint32_t& word(std::uint32_t offset) { return words_[offset / 4]; }
    void store(std::uint32_t offset, std::uint32_t value);
    void start_when_complete(const depth::StartGroup& group);
    void ring() override;
    void run();

    /// Nothing is compared: the second picture is brought into the form for the next pass.
    bool reads_one() const { return (words_[depth::read_channel(0) / 4] & 1) == 0; }
    std::span<std::byte> reach(std::uint32_t channel, std::uint32_t at, std::size_t bytes) const;
    depth::Light pixels(unsigned channel) const;
    depth::Codes codes(unsigned channel, int width, int height) const;
    depth::Codes picture(unsigned channel) const;
    depth::Codes on_its_side() const;
    /// Null while the channel is off.
    std::optional<Output> output(unsigned channel);
    void write_cells(const depth::Matches& matches, const depth::CellRange& range);
    void write_points(const depth::Matches& matches, const depth::CellRange& range);
    void write_maps(const depth::Matches& matches, const depth::CellRange& range);
    void write_codes(const depth::Codes& codes);
    void write_tiles(const depth::Codes& codes);
    void refine(unsigned plane, unsigned output_channel, std::uint16_t hole);

    Coprocessor& coprocessor_;
    IspPowerManager& power_manager_;
    Line& interrupt_;
    std::vector<std::uint32_t> words_;
    Window before_, behind_;
    Power power_{*this};
    bool is_running_ = false, refines_ = false;
    int step_ = 4;
    std::size_t passes_ = 0, writes_ = 0;
};

} // namespace chip
