/*
 * Keeps the registers of a lane-based link as a sparse map of 32-bit words and works out the
 * link's state from them whenever it is asked. A write stores its word, may clear an error count,
 * and lets the ports drop a frame in flight; a read puts computed values in place of the stored
 * status. A starting frame goes from its port through the lane, routing and decoder checks to the
 * decoder's sink. The port then remembers that decoder until the frame ends or breaks. Because the
 * checks read the registers afresh, the order in which they were programmed before a frame doesn't
 * matter.
 */
#include "chip/devices/receivers/link_receiver.h"

#include "camera/drivers/LPDP/link_registers.h"
#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <utility>

namespace chip {

namespace {

namespace lpdp {

namespace reg = ::lpdp;

constexpr std::uint64_t base = reg::front_end_at(0), end = 0x22bd5d000;

constexpr std::uint64_t front_end(unsigned number) { return reg::front_end_at(int(number)); }
constexpr std::uint64_t decoder(unsigned number) { return reg::decoder_at(int(number)); }
constexpr std::uint64_t main_link_control = 0x34, frame_width = 0xd0, frame_height = 0xd8;

constexpr std::uint64_t lane_map(unsigned front_end) {
    return reg::routing_at + reg::route::lane_maps + 4 * front_end;
}
constexpr std::uint64_t decoder_sources = reg::routing_at + reg::route::decoder_sources;
constexpr std::uint64_t auxiliary_sources = reg::routing_at + reg::route::auxiliary_sources;
constexpr std::uint64_t lane_owners = reg::routing_at + reg::route::lane_owners;

constexpr std::uint64_t power_control = reg::lane_controls_at + reg::power_control;
constexpr std::uint64_t lane_control(unsigned lane) {
    return reg::lane_controls_at + reg::lane_control[lane].control;
}
constexpr std::uint64_t lane_status(unsigned lane) {
    return reg::lane_controls_at + reg::lane_control[lane].status;
}

constexpr std::uint64_t phy(unsigned lane) { return reg::phy_at(int(lane)); }
constexpr std::uint64_t first_phy = phy(0), phy_size = phy(1) - phy(0);
constexpr std::uint32_t calibration_passed = 0x10 << 3 | 3;

/// The range word that a lane needs up to so many Mbit/s.
constexpr struct {
    // Inclusive, and ascending because lane_takes() stops at the first entry that is large enough.
    // At 1,250 Mbit/s, 1100 is too small and 1300 fits, so the lane needs word 3. Words repeat, so
    // a word alone doesn't tell the rate.
    std::uint16_t up_to;
    std::uint8_t word;
} ranges[] = {{760, 5},  {870, 3},  {1100, 5}, {1300, 3}, {1400, 1},
              {1700, 5}, {2000, 3}, {2400, 1}, {2650, 3}, {3250, 5},
              {3900, 3}, {4500, 5}, {4800, 1}, {5400, 3}, {10000, 1}};

// The configuration data, as DisplayPort lays them out.
constexpr std::uint32_t revision = 0x000, highest_rate = 0x001, most_lanes = 0x002;
// Each of the first two bytes holds two lanes, the even one in the low nibble.
constexpr std::uint32_t lanes_0_and_1 = 0x202, lanes_2_and_3 = 0x203, alignment = 0x204;
constexpr std::uint8_t clock_recovered = 1, fully_locked = 7;

} // namespace lpdp

} // namespace

LinkReceiver::LinkReceiver(Coprocessor& coprocessor) {
    coprocessor.attach(lpdp::base, lpdp::end - lpdp::base, *this);
}

// A negative lane takes up no place: {0, -1, 6} puts lane 6 at place 1. At least one lane must
// remain, since front_end() looks at the first. The reference stays valid when more sensors are
// plugged in, because a deque doesn't move its elements when it grows at the end.
SensorPort& LinkReceiver::plug(std::span<const int> lanes, int auxiliary_lane) {
    std::vector<unsigned> wired;
    for (const int lane : lanes)
        if (lane >= 0) wired.push_back(static_cast<unsigned>(lane));
    return ports_.emplace_back(*this, std::move(wired), static_cast<unsigned>(auxiliary_lane));
}

// --- registers ----------------------------------------------------------------------------------

std::uint32_t LinkReceiver::peek(std::uint64_t address) const {
    // An address that was never written reads as 0, and looking it up adds no entry.
    const auto found = words_.find(address);
    return found == words_.end() ? 0 : found->second;
}

std::uint64_t LinkReceiver::read(std::uint64_t offset, unsigned) {
    const std::uint64_t address = lpdp::base + offset;
    const std::uint32_t word = peek(address);
    if (address == lpdp::power_control) {
        // The acknowledgement follows the request bit alone, while has_power() wants the run bit
        // too. The stored copy of the status bit is masked out, so writing it has no effect on
        // what is read.
        const bool good = (word & lpdp::reg::power_request) && !power_never_comes;
        return (word & ~lpdp::reg::APB_RESET_N_STS) | (good ? lpdp::reg::APB_RESET_N_STS : 0);
    }
    if (address < lpdp::first_phy) {
        for (unsigned lane = 0; lane < lane_count; ++lane)
            if (address == lpdp::lane_status(lane))
                return lane_is_on(lane) ? lpdp::reg::ACK_STS : 0;
        return word;
    }
    // The PHY blocks lie at equal distances, so the quotient is the lane and the rest is the
    // register within its block.
    const auto lane = static_cast<unsigned>((address - lpdp::first_phy) / lpdp::phy_size);
    switch (address - lpdp::phy(lane)) {
    case lpdp::reg::lane::error_count:
        // The count saturates at 16 bits for the reader, while errors_ itself goes on counting.
        return std::min(errors_[lane], 0xffffu);
    case lpdp::reg::lane::calibration:
        return lane_is_on(lane) ? lpdp::calibration_passed : 0;
    case lpdp::reg::lane::adapted_1:
        return adaptation[0];
    case lpdp::reg::lane::adapted_2:
        return adaptation[1];
    default:
        return word;
    }
}

void LinkReceiver::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (bytes != 4) refuse("low-power link", offset, "an access of the wrong width");
    const std::uint64_t address = lpdp::base + offset;
    words_[address] = static_cast<std::uint32_t>(value);
    // Bit 0 of the error control keeps the count; a write that leaves it clear sets the lane's
    // count to 0.
    for (unsigned lane = 0; lane < lane_count; ++lane)
        if (address == lpdp::phy(lane) + lpdp::reg::lane::error_control && !(value & 1))
            errors_[lane] = 0;
    // This comes after the word is stored, so that the ports judge the new state. A frame whose
    // first lane has just gone off breaks here, without waiting for its end.
    for (Port& port : ports_)
        port.check();
}

bool LinkReceiver::has_power() const {
    constexpr std::uint32_t on = lpdp::reg::power_request | lpdp::reg::power_run;
    return (peek(lpdp::power_control) & on) == on && !power_never_comes;
}

// The enable bit must be set and the parked and held bits clear; other bits of the control word
// don't matter.
bool LinkReceiver::lane_is_on(unsigned lane) const {
    const std::uint32_t control = peek(lpdp::lane_control(lane));
    return has_power() && !(silent_lanes >> lane & 1) &&
           (control & (lpdp::reg::lane_enable | lpdp::reg::lane_parked | lpdp::reg::lane_held)) ==
               lpdp::reg::lane_enable;
}

bool LinkReceiver::lane_takes(unsigned lane, std::uint64_t bits_a_second) const {
    if (!lane_is_on(lane) || (cut_lanes >> lane & 1)) return false;
    // A signal that gives no rate fits any range.
    if (bits_a_second == 0) return true;
    // The division drops the fraction, so 1,300.9 Mbit/s still falls under 1300. A rate above the
    // last entry fits no range.
    for (const auto& range : lpdp::ranges)
        if (bits_a_second / 1'000'000 <= range.up_to)
            return (peek(lpdp::phy(lane) + lpdp::reg::lane::rate_range) & 0xf) == range.word;
    return false;
}

// Both ends must agree: the front end enables the decoder, and the decoder's routing nibble names
// the front end. If several decoders qualify, the lowest wins.
std::optional<unsigned> LinkReceiver::decoder_of(unsigned front_end) const {
    const std::uint32_t enabled = peek(lpdp::front_end(front_end) + lpdp::reg::fe::decoder_enable);
    for (unsigned decoder = 0; decoder < decoder_count; ++decoder)
        if ((enabled >> decoder & 1) && field(lpdp::decoder_sources, decoder) == front_end &&
            peek(lpdp::decoder(decoder) + lpdp::main_link_control) != 0)
            return decoder;
    return std::nullopt;
}

/// A frame may end early: a sensor reads fewer rows when it zooms.
bool LinkReceiver::decoder_takes(unsigned decoder, const SensorFrame& frame) const {
    // Each register holds one byte, the high one first: 0x0f and then 0x00 make 3840.
    const auto two_bytes = [&](std::uint64_t offset) {
        const std::uint64_t address = lpdp::decoder(decoder) + offset;
        return peek(address) << 8 | peek(address + 4);
    };
    return frame.width == two_bytes(lpdp::frame_width) &&
           frame.height <= two_bytes(lpdp::frame_height);
}

// --- one sensor's link --------------------------------------------------------------------------

unsigned LinkReceiver::Port::front_end() const {
    // The owner of the first lane stands for the whole link; lane_locks() then holds the other
    // lanes to it. The field can reach 7, and the remainder keeps it a valid front end.
    return receiver_.field(lpdp::lane_owners, lanes_.front()) % decoder_count;
}

bool LinkReceiver::Port::auxiliary_works() const {
    return receiver_.has_power() && !(receiver_.cut_lanes >> auxiliary_ & 1) &&
           (receiver_.peek(lpdp::phy(auxiliary_) + lpdp::reg::lane::auxiliary) & 1) &&
           receiver_.field(lpdp::auxiliary_sources, auxiliary_) == front_end();
}

// A place counts in the sensor's order, a lane in the PHY's. The lane must name its owner, and the
// owner's map must lead from the place back to the lane: in a map of 0x610, place 2 is lane 6. The
// unused bits go by place, not by lane.
bool LinkReceiver::Port::lane_locks(unsigned place, const LaneSignal& signal) const {
    if (place >= lanes_.size() || place >= signal.lanes) return false;
    const unsigned lane = lanes_[place], owner = front_end();
    return receiver_.lane_takes(lane, signal.bits_a_second) &&
           receiver_.field(lpdp::lane_owners, lane) == owner &&
           receiver_.field(lpdp::lane_map(owner), place) == lane &&
           !(receiver_.peek(lpdp::front_end(owner) + lpdp::reg::fe::unused_lanes) >> place & 1);
}

// A signal with more lanes than are wired fails in lane_locks(). One with none would slip through
// the loop, hence the check for more than 0.
bool LinkReceiver::Port::trains(const LaneSignal& signal) {
    for (unsigned place = 0; place < signal.lanes; ++place)
        if (!lane_locks(place, signal)) return false;
    return signal.lanes > 0 && auxiliary_works() &&
           receiver_.peek(lpdp::front_end(front_end()) + lpdp::reg::fe::link_reset) == 0;
}

/// Lanes lock together or not at all; without the others a lane only recovers its clock.
std::uint8_t LinkReceiver::Port::configuration(std::uint32_t address, const LaneSignal& signal) {
    // With three good lanes the two status bytes are 0x77 and 0x07. If place 2 fails, the others
    // fall back to their clocks and the bytes are 0x11 and 0x00.
    const auto status = [&](unsigned place) {
        if (!lane_locks(place, signal)) return 0;
        return int{trains(signal) ? lpdp::fully_locked : lpdp::clock_recovered};
    };
    switch (address) {
    case lpdp::revision:
        return 0x12;
    case lpdp::highest_rate:
        return static_cast<std::uint8_t>(
            receiver_.peek(lpdp::front_end(front_end()) + lpdp::reg::fe::rate_code));
    case lpdp::most_lanes:
        return static_cast<std::uint8_t>(lanes_.size());
    case lpdp::lanes_0_and_1:
        return static_cast<std::uint8_t>(status(0) | status(1) << 4);
    case lpdp::lanes_2_and_3:
        return static_cast<std::uint8_t>(status(2) | status(3) << 4);
    case lpdp::alignment:
        return trains(signal);
    default:
        // Other addresses give back what was written there, or 0. A write to one of the computed
        // addresses is stored but never shows.
        return written_[address];
    }
}

bool LinkReceiver::Port::auxiliary_read(const LaneSignal& signal, std::uint32_t address,
                                        std::span<std::uint8_t> bytes) {
    if (!auxiliary_works()) return false;
    for (std::uint8_t& byte : bytes)
        byte = configuration(address++, signal);
    return true;
}

bool LinkReceiver::Port::auxiliary_write(std::uint32_t address,
                                         std::span<const std::uint8_t> bytes) {
    if (!auxiliary_works()) return false;
    for (const std::uint8_t byte : bytes)
        written_[address++] = byte;
    return true;
}

// A frame that is turned away counts one error on each wired lane that is on. As decoder_ isn't
// set for it, its end passes without a count or a call to a sink.
void LinkReceiver::Port::frame_starts(const SensorFrame& frame) {
    const std::optional<unsigned> decoder = receiver_.decoder_of(front_end());
    if (!trains(frame.signal) || !decoder || !receiver_.decoder_takes(*decoder, frame)) {
        for (const unsigned lane : lanes_)
            if (receiver_.lane_is_on(lane)) receiver_.count_errors(lane, 1);
        return;
    }
    decoder_ = decoder;
    if (FrameSink* const sink = receiver_.decoders_[*decoder].sink) sink->frame_starts(frame);
}

void LinkReceiver::Port::frame_ends(const SensorFrame& frame) {
    // The link is tested again, since registers may have changed during the frame.
    if (!decoder_ || !trains(frame.signal)) return frame_breaks();
    // The frame ends at the decoder where it started, even if the routing has changed since. The
    // exchange forgets the decoder before the sink is called, and the frame counts even without a
    // sink.
    Decoder& decoder = receiver_.decoders_[*std::exchange(decoder_, std::nullopt)];
    ++decoder.frames;
    if (decoder.sink != nullptr) decoder.sink->frame_ends(frame);
}

void LinkReceiver::Port::frame_breaks() {
    // Nothing is in flight, or check() has already broken the frame; so the sink hears of a break
    // once.
    if (!decoder_) return;
    FrameSink* const sink = receiver_.decoders_[*std::exchange(decoder_, std::nullopt)].sink;
    if (sink != nullptr) sink->frame_breaks();
}

void LinkReceiver::Port::check() {
    // This looks at the first lane alone; the loss of another one shows when frame_ends() trains
    // the link again.
    if (decoder_ && !receiver_.lane_is_on(lanes_.front())) frame_breaks();
}

} // namespace chip
