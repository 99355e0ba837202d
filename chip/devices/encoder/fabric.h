#pragma once
// What the encoder's stages share: registers, memory, interrupt lines and the clock.

#include "chip/coprocessor.h"
#include "chip/devices/encoder/coding/loop_filter.h"
#include "encoder/registers.h"

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <vector>

namespace chip::video {

namespace reg = encoder_reg;

/// Why a frame can't be coded. The first reason stays.
struct Fault {
    void require(bool holds, std::uint32_t blamed,
                 reg::transcode::Error otherwise = reg::transcode::unsupported) {
        if (!holds && !*this) *this = {otherwise, blamed};
    }
    void take(const Fault& other) { require(!other, other.cause, other.code); }
    explicit operator bool() const { return code != reg::transcode::none; }

    reg::transcode::Error code = reg::transcode::none;
    std::uint32_t cause = 0; ///< a register
};

/// How far the pipe's latest run in a context has come. The symbols themselves are in memory.
struct Handover {
    bool is_open = false;  ///< no transcode has taken it yet
    bool is_known = false; ///< the pipe has read its registers, and the next four are valid
    bool hevc = false;
    bool had_gates = false;
    std::uint32_t first_row = 0, end_row = 0;
    std::uint32_t next_row = 0;
    Fault fault{};
};

class Fabric {
  public:
    static constexpr std::uint32_t first = 0x1050000, end = 0x1400000;
    using Lines = std::function<Line&(std::uint32_t source)>;

    Fabric(Coprocessor& coprocessor, const Lines& lines);

    std::uint32_t& operator[](std::uint32_t address);
    /// A byte of registers that hold four each.
    std::uint8_t byte(std::uint32_t address) {
        return static_cast<std::uint8_t>((*this)[address & ~3u] >> address % 4 * 8);
    }
    void clear(reg::Array registers);
    void clear_all();

    /// Empty, and a fault of `cause`, where there is none.
    std::span<std::uint8_t> memory(std::uint64_t address, std::size_t size, Fault& fault,
                                   std::uint32_t cause);
    Clock& clock() { return coprocessor_; }
    /// After a change of a status or an enable.
    void update_lines();

    std::array<Handover, 2> handovers{};
    std::array<Fault, 2> search_faults{};
    /// Pictures that await their last rows and then their filter, by address.
    std::map<std::uint64_t, std::vector<FilterBlock>> unfiltered;

    using Reach = std::function<bool(std::uint64_t address, std::size_t size)>;
    using Witness = std::function<void(std::uint32_t source, const std::vector<Row>& picture)>;
    Reach reach = [](std::uint64_t, std::size_t) { return true; };
    Witness witness;

  private:
    using Page = std::array<std::uint32_t, 1024>;
    struct Interrupt {
        Line* line;
        std::uint32_t status, bits;
        std::uint32_t enable; ///< 0: always
    };

    Coprocessor& coprocessor_;
    std::vector<std::unique_ptr<Page>> pages_; ///< made when first used
    std::vector<Interrupt> interrupts_;
};

/// A part of the encoder that works in steps, one at each alarm.
class Stage : private Alarm {
  public:
    explicit Stage(Fabric& fabric) : fabric_(fabric) {}
    ~Stage() override { sleep(); }
    Stage(const Stage&) = delete;
    Stage& operator=(const Stage&) = delete;

  protected:
    /// Each stage takes half a microsecond for a macroblock: 4 ms for 1920 by 1080.
    static constexpr std::uint64_t ticks_per_macroblock = 12;

    virtual void step() = 0;
    /// Unless a step is on its way.
    void step_after(std::uint64_t ticks);
    void sleep();

    Fabric& fabric_;

  private:
    void ring() final;

    bool is_due_ = false;
};

} // namespace chip::video
