#pragma once
// The dot projector's chip in numbers: its modes, currents, temperatures and limits. Currents are
// in mA unless a name says otherwise, pulse widths in µs.
//
// Its light may fall into an eye. Each limit here comes from the projector's makers: never raise
// one because something looks too dark.

#include "camera/drivers/STROBE/laser/heat.h"
#include "camera/records/devices/strobe.h"

#include <array>
#include <span>

namespace fenwa {

using namespace heat;
using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

// --- currents ------------------------------------------------------------------------------------

/// The emitters, in the order of their registers: two groups of dots, the flood, and two that
/// follow the dots.
enum Channel { A0, B0, B1, S0, S1, channels };
using Currents = std::array<u32, channels>;

/// What the chip can give to an emitter of dots, to the flood's, and to one that follows the dots,
/// in µA. What an emitter may get is mostly less: see Limits.
inline constexpr u32 most_dots = 2'514'300, most_flood = 2'032'760, most_follower = 163'000;

/// What the register of A0, B0 or B1 gets for a current in µA.
u8 current_code(Channel channel, u32 microamperes);
constexpr u8 follower_code(u32 microamperes) {
    return static_cast<u8>((microamperes + 2627) / 5254);
}

// --- modes ---------------------------------------------------------------------------------------

/// What a projector can be told to do by itself. The last are weak dots, for one that is hot.
extern const std::array<ProjectorMode, 7> modes;
inline constexpr std::size_t dark = 0, flood = 5, weak_dots = 6;
inline constexpr ProjectorMode off = {};

/// What a mode's channels get. A current of 0xFFFF means off.
Currents currents_of(const ProjectorMode& mode);
u32 pulse_width_of(const ProjectorMode& mode);
/// For so long a mode may shine: what has been given with it, or what its channels say.
u32 longest_of(const ProjectorMode& mode);
/// A sensor counts its exposure in lines, so that a pulse may be this much longer than its mode
/// says.
inline constexpr u32 one_line = 49;

/// What the flood's emitter may get at most, by its module's calibration.
struct FloodCalibration {
    u32 microamperes = 0; ///< 0: not known, and only the memory's limit holds
    u32 width = 9000;

    u32 current() const { return static_cast<u32>((std::uint64_t{microamperes} + 990) / 1000); }
};
/// At a level of 255 at most. Nothing for a pattern that doesn't exist.
const ProjectorMode* pattern(u32 type, u32 level, const FloodCalibration& flood,
                             ProjectorMode& mode);

/// How the depth engine calls a mode.
struct Pattern {
    u32 type;
    u16 pattern, followers;
    bool is_known;
};
Pattern pattern_of(const ProjectorMode& mode);

// --- limits --------------------------------------------------------------------------------------

/// What a module's emitters may get. A mode that asks for more doesn't fire at all. Only floods
/// have a longest time: dots shine as long as their mode says, and their makers limit their current
/// and, when something is close, their number (`pulses_allowed()`).
struct Limits {
    std::array<u32, 5> currents = {}; ///< of A0, B0 and B1; two more have no channel
    FloodCalibration flood;
};
inline constexpr u32 flood_tolerance = 5; ///< µs by which a flood may miss its calibration's width
/// What the chip's memory allows, of 64 bytes.
std::array<u32, 3> limits_of(std::span<const u8> memory);

/// Floods that each are short enough may be too much for an eye together.
class FloodPace {
  public:
    /// Whether one may start then, in µs.
    eFloodFault Check(u64 start, u32 spacing, u32 most) const;
    /// Of each frame, whether it had a flood.
    void Add(bool isFlood, u64 start, u32 period);
    /// When the latest really started. Before a stream's first frame that is a guess.
    void Correct(u64 start) {
        if (last_) last_ = start;
    }

  private:
    /// µs: floods in frames that are further apart don't add up.
    static constexpr u32 fast_period = 17'650;
    std::optional<u64> last_; ///< when it started, if the latest frame had one
    u32 in_a_row_ = 0;
};

/// Lets a projector that must be spared fire only now and then, and weakly: it is too hot, or
/// something is too close to it. While dots are wanted, too, these are the pulses: only they show
/// when the view is free. So floods alone would stay weak for good, and needn't be spared then.
class Protection {
  public:
    void Restart() { *this = {}; }
    /// What is to be done in place of the next mode.
    const ProjectorMode& Pass(const ProjectorMode& mode, bool spares_floods);

  private:
    static constexpr u32 period = 11; ///< frames, of which one has light
    static constexpr u32 longest_sequence = 12;
    u32 requests_ = 1;    ///< since the last weak pulse
    u32 withoutDots_ = 0; ///< in a row
};

/// So many pulses may reach an eye that is too close. `rate` is 256 times the frames in a second.
u32 pulses_allowed(const Currents& currents, u32 width, u32 rate, bool is_moskar);

// --- temperatures --------------------------------------------------------------------------------

/// Three numbers of ten bits, back to back.
std::array<unsigned, 3> unpack(std::span<const u8, 4> bytes);
float chip_celsius(unsigned code);
/// Of the module's thermistor, which is in series with 8.5 kilohms.
constexpr int ohms_of(unsigned code) { return static_cast<int>(code * 8500 / (1024 - code)); }
/// Goes by a nominal thermistor.
float module_celsius(unsigned code);

/// The mean of the latest three readings. Those that failed don't count.
class Smoothed {
  public:
    /// `answers`: the thermometer does, if only between the pulses.
    float Add(float celsius, bool answers);
    /// A projector that was hot is believed to be so until it has been measured.
    void Restart(bool wasHot);
    bool IsBlind() const { return failures_ >= readings_.size(); }

  private:
    std::array<float, 3> readings_ = {unread, unread, unread};
    unsigned failures_ = 0; ///< in a row
};

} // namespace fenwa
