#pragma once
// A projector's programme: its modes, the sequence in which they follow each other, and the table
// made of both, of which each frame plays a row.

#include "camera/common/HeapArray.h"
#include "camera/records/devices/strobe.h"

#include <array>
#include <span>
#include <string_view>

namespace ic {

struct IRProjectorControl {
    enum Flag : std::uint32_t { fired = 1, idle = 2, loaded = 0x10 };
    static constexpr std::uint32_t endless = 0xFFFFFFFF;

    std::uint32_t flags;
    std::uint32_t repeat;     ///< of a loop. Endless in a frame's row: row 0 follows
    std::uint32_t index;      ///< within its step of the sequence; of a loop, its first row
    std::uint32_t pulseWidth; ///< µs
    ProjectorMode mode;
};

/// The numbers of a script's line. A comment has none.
struct ScriptLine {
    explicit ScriptLine(std::string_view text);
    bool Counts() const { return size >= 2; }

    std::array<std::uint32_t, 20> fields = {};
    std::size_t size = 0;
};
/// Takes it off the text.
std::string_view next_line(std::string_view& text);
std::size_t count_lines(std::string_view text);

class ProjectorTable {
  public:
    using Row = IRProjectorControl;
    static constexpr std::size_t modeCount = 64, maxRows = 4096;
    /// What a mode's pulses may say in the place of a value.
    static constexpr std::uint32_t keep = 0xFFFFFFFF, usual = 0xCAFE, calibrated = 0xCA1B,
                                   half = 0xCA1C;

    /// The first pulse width that a mode has, as its driver sees it.
    struct Widths {
        virtual ~Widths() = default;
        virtual std::uint32_t Of(ProjectorMode& mode) = 0;
    };
    explicit ProjectorTable(Widths& widths) : widths_(widths) {}

    /// False: it has asked for a calibrated current that there isn't, and got 0.
    bool ModeSet(ProjectorMode request, std::size_t index, std::uint32_t count,
                 const ProjectorSpec& made);
    /// What is played between the frames of the sequence.
    void IdleModeSet(ProjectorMode mode);

    // These answer false, and change nothing, if the table wouldn't fit.
    bool SequenceSet(const std::uint16_t* order, const std::uint16_t* repeats);
    bool IdleCountSet(std::uint8_t count);
    bool ScriptLoad(std::string_view text);

    // The new table follows the current row. If there is none, and its first pulse is shorter than
    // `exposed` µs, it follows a dark frame.
    bool Build(std::uint32_t exposed); ///< false: the sequence is empty, or too long
    void ScriptEnable(std::uint32_t exposed);

    bool Exists() const { return table_.count != 0; }
    bool HasScript() const { return script_.count != 0; }
    std::size_t ScriptSize() const { return script_.count; }
    std::uint8_t IdleCount() const { return idleCount_; }
    const Row& Current() const { return table_.rows[current_]; }
    std::span<const Row> Modes() const { return modes_; }
    std::span<const Row> Frames() const { return {table_.rows.get(), table_.count}; }
    void Advance();
    void Rewind() { current_ = 0; }
    void Drop() { table_ = {}, current_ = 0; }

  private:
    struct Step {
        std::uint16_t mode = modeCount, repeat = 0;
    };
    using Sequence = std::array<Step, modeCount>;
    /// With a spare row at the end, for the change from another table.
    struct Rows {
        HeapArray<Row> rows;
        std::size_t count = 0;
        std::size_t loopStart = maxRows;

        bool Reserve(std::size_t size);
        void Add(const Row& row);
        void LoopEnd(std::uint32_t repeat);
    };

    /// Answers how many rows it makes. Without `out` it only counts them.
    std::size_t Expand(const Sequence& sequence, std::size_t idleCount, Rows* out) const;
    void Install(Rows rows, std::uint32_t exposed);

    Widths& widths_;
    std::array<Row, modeCount> modes_ = {};
    Row idle_ = {};
    Sequence sequence_;
    std::uint8_t idleCount_ = 0;
    Rows table_, script_;
    std::size_t current_ = 0;
};

} // namespace ic
