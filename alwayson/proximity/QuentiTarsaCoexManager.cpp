/*
 * Fits proximity scans into the windows that a projector leaves open. Packets drive the session
 * and window handlers, which ignore repeats, update the shared state with interrupts masked and
 * start a cycle where a scan may be due. For the scan cycle, mayStart() tells whether a scan can
 * go now, plan() how long to wait for the next, and accept() whether a finished one stayed inside
 * a window. Outside a session nothing is held back. Times are in microseconds.
 */
#include "alwayson/proximity/QuentiTarsaCoexManager.h"

#include "alwayson/OSPRY/links/IspTarsaService.h"
#include "alwayson/proximity/log.h"

namespace {

/// Behind a scan; what each scan wants to spare besides; from one scan's start to the next.
constexpr std::uint64_t coex_guard = 350, coex_margin = 2000, coex_spacing = 10'300;

} // namespace

void QuentiTarsaCoexManager::packetReceived(void* manager, const OSPRYReport& report) {
    using Packet = zeph::proximity::CoexistencePacket;
    auto& self = *static_cast<QuentiTarsaCoexManager*>(manager);
    if (report.header->type != IspTarsaService::projector_report)
        return QUENTI_LOG(error, "Invalid packet type");
    if (report.payload.size() != sizeof(Packet))
        return QUENTI_LOG(error, "Invalid Tarsa packet size %u %lu", report.header->payloadSize,
                          sizeof(Packet));
    const auto packet = OSPRYRequest{report.payload}.read<Packet>();
    // An event that isn't listed is ignored without a log line.
    switch (packet.event) {
    case Packet::session_off:
        return self.sessionOff(packet.session_type, packet.time);
    case Packet::session_on:
        return self.sessionOn(packet.session_type, packet.time, packet.duration);
    case Packet::window_close:
        return self.windowClose(packet.time);
    case Packet::window_open:
        return self.windowOpen(packet.time, packet.duration);
    }
}

void QuentiTarsaCoexManager::sessionOn(std::uint8_t type, std::uint64_t time,
                                       std::uint64_t period) {
    // Only a repeat with the same period is ignored; a new period restarts the session and its
    // count of scans.
    if (const State before = read(); before.session.on && before.session.period == period)
        return QUENTI_LOG(information, "Tarsa session state [%s] ignored @(%llu)", "On",
                          Quenti_llu(time));
    QUENTI_LOG(information, "Tarsa session type [%d] period [T=%llu] On @(%llu)", type,
               Quenti_llu(period), Quenti_llu(time));
    if (type > 1) return QUENTI_LOG(error, "Invalid session type");
    {
        const arch::IrqMask masked;
        // The end of the previous session is kept, as snapshot() reports it.
        state_.session = {true, type, time, state_.session.off_at, period};
        // Due scans are counted from here, so the start and the count must be reset together.
        state_.scans.start = OSPRY_get_current_timestamp();
        state_.scans.done = 0;
    }
    // Called after the block, when interrupts are no longer masked.
    runCycle();
}

void QuentiTarsaCoexManager::sessionOff(std::uint8_t type, std::uint64_t time) {
    if (!isOn())
        return QUENTI_LOG(information, "Tarsa session state [%s] ignored @(%llu)", "Off",
                          Quenti_llu(time));
    QUENTI_LOG(information, "Tarsa session type [%d] Off @(%llu)", type, Quenti_llu(time));
    {
        const arch::IrqMask masked;
        state_.session.on = false;
        state_.session.off_at = time;
    }
    runCycle();
}

void QuentiTarsaCoexManager::windowOpen(std::uint64_t time, std::uint64_t duration) {
    if (read().window.open)
        return QUENTI_LOG(error, "Invalid scan state [%s] received @(%llu)", "Open",
                          Quenti_llu(time));
    QUENTI_LOG(debug, "Tarsa scan window with duration [%llu] Open @(%llu)", Quenti_llu(duration),
               Quenti_llu(time));
    {
        const arch::IrqMask masked;
        // The last value is the announced end. The window stays open in the state until
        // windowClose(), even if that comes later.
        state_.window = {true, time, state_.window.closed_at, time + duration};
    }
    const State state = read();
    const std::uint64_t now = OSPRY_get_current_timestamp();
    // With a scan period of 100000, 250000 after the start, a scan is due if at most 2 are done.
    // The test for 0 must come before the division.
    if (state.session.on && state.scans.period != 0 && state.hasRoom(now) &&
        state.scans.done <= (now - state.scans.start) / state.scans.period)
        runCycle();
}

void QuentiTarsaCoexManager::windowClose(std::uint64_t time) {
    if (!read().window.open)
        return QUENTI_LOG(error, "Invalid scan state [%s] received @(%llu)", "Close",
                          Quenti_llu(time));
    {
        const arch::IrqMask masked;
        state_.window.open = false;
        state_.window.closed_at = time;
    }
    if (isOn()) timer_.cancel(); // otherwise nothing would arm it again
    QUENTI_LOG(debug, "Tarsa scan window Close @(%llu)", Quenti_llu(time));
}

// --- the scans --------------------------------------------------------------------------------

bool QuentiTarsaCoexManager::State::hasRoom(std::uint64_t now) const {
    // A scan of 8000 needs at least 8350 until the window closes.
    return window.open && window.closes_at >= now + scans.duration + coex_guard;
}

void QuentiTarsaCoexManager::setScans(std::uint64_t period, std::uint64_t duration) {
    const arch::IrqMask masked;
    // A new period makes the old count meaningless, so counting starts afresh. The same period
    // keeps it, and only the duration is updated.
    if (period != state_.scans.period) state_.scans = {period, OSPRY_get_current_timestamp()};
    state_.scans.duration = duration;
}

bool QuentiTarsaCoexManager::mayStart() const {
    const State state = read();
    return !state.session.on || state.hasRoom(OSPRY_get_current_timestamp());
}

std::optional<std::uint64_t> QuentiTarsaCoexManager::plan() const {
    const State state = read();
    const auto& scans = state.scans;
    const std::uint64_t now = OSPRY_get_current_timestamp(), close = state.window.closes_at;
    // The announced end is checked too, as the closing packet may be late. It also keeps the
    // subtractions below from wrapping around.
    if (!state.window.open || close < now) {
        QUENTI_LOG(debug, "Current time too late");
        return std::nullopt;
    }
    // Scans per projector period: 100000 over 33000 allows 3. If scans are rarer than windows this
    // is 0, and only windowOpen() starts them.
    const std::uint64_t allowed = scans.period != 0 ? state.session.period / scans.period : 0;
    // Stops once as many scans are done as fall due by the end of this window.
    if (allowed == 0 || scans.done >= (close - scans.start) / scans.period) {
        QUENTI_LOG(debug, "No need for another scan");
        return std::nullopt;
    }
    // Uses the same reading of the clock as the sums below, so left is at least coex_guard and the
    // count at least 1.
    if (!state.hasRoom(now)) {
        QUENTI_LOG(debug, "No time to fit another scan");
        return std::nullopt;
    }

    // The time that the remaining scans leave over is spread evenly around them.
    const std::uint64_t left = close - now - scans.duration;
    // With 40000 to go and scans of 8000, left is 32000, which has room for 4; 3 allowed make it
    // 3. Then unused is 11400 and reserved 7050, and the 4350 between them, split into 4 gaps,
    // gives a delay of 1087.
    const std::uint64_t count = std::min(1 + (left - coex_guard) / coex_spacing, allowed);
    const std::uint64_t unused = left - coex_spacing * (count - 1);
    const std::uint64_t reserved = count * (coex_guard + coex_margin);
    // When the scans fit only without their margins, the next one starts at once.
    const std::uint64_t delay = unused < reserved ? 0 : (unused - reserved) / (count + 1);
    if (unused < reserved)
        QUENTI_LOG(
            debug,
            "Immediate scan : Remaining scans : [%d] Current scan dur : [%llu] Timer : [%llu]",
            static_cast<int>(count), Quenti_llu(scans.duration), Quenti_llu(delay));
    else
        QUENTI_LOG(debug, "Remaining scans : [%d] Current scan dur : [%llu] Timer : [%llu]",
                   static_cast<int>(count), Quenti_llu(scans.duration), Quenti_llu(delay));
    return delay;
}

bool QuentiTarsaCoexManager::accept(std::uint64_t start, std::uint64_t finish) {
    const arch::IrqMask masked;
    // Without a session any scan is good, and none is counted.
    if (!state_.session.on) return true;
    const auto& window = state_.window;
    const bool began_early = start < window.opened_at;
    // While a window is open, a scan must have begun in it. After it has closed, the scan must
    // also have finished by then: with a window from 1000 to 6000, one from 2000 to 5500 counts,
    // but one that ends at 6100 doesn't. A closing time of 0 means that no window has closed yet,
    // and the scan passes.
    if (window.open ? began_early
                    : window.closed_at != 0 && (began_early || window.closed_at < finish))
        return false;
    // A refused scan isn't counted, so it remains due and can be made up for.
    ++state_.scans.done;
    return true;
}

zeph::proximity::CoexistenceSnapshot QuentiTarsaCoexManager::snapshot() const {
    // One read() supplies all the fields, so they belong to the same moment.
    const auto [session, window, scans] = read();
    return {session.on,     session.type,     window.open,     session.on_at,
            session.off_at, window.opened_at, window.closed_at};
}
