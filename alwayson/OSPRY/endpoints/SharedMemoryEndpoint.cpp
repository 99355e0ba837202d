/*
 * Decides what becomes of a report and feeds commands to the services. A report goes into the ring
 * while the host runs; otherwise flags and state decide whether it is written anyway, stored,
 * stored with a wake-up, or refused with false. Commands are copied out of shared memory, handed
 * to the adapter and then consumed, one per call. The state that enter sets steers the reports and
 * is passed on to the services.
 */
#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/EndpointStore.h"
#include "kernel/memory/malloc.h"

#include <utility>

SharedMemoryEndpoint::SharedMemoryEndpoint(const char* title, std::uint8_t mailbox,
                                           std::uint32_t options,
                                           std::span<EndpointAdapter::Channel> channels,
                                           EndpointStore* keeper)
    : name(title), unit(mailbox), flags(options), adapter(*this, channels), store(keeper),
      next(std::exchange(first, this)) {}

void SharedMemoryEndpoint::startAndWait(RunLoop* loop) {
    start(loop);
    // Becoming ready can depend on messages that this same loop handles, so it has to run
    // meanwhile.
    loop->runUntil(ready_);
}

void SharedMemoryEndpoint::enter(State state, bool tells) {
    constexpr std::uint32_t told_as[] = {0, 0, 1, 3, 2};
    // Set before the services are told, so a report sent from their callback is judged by the new
    // state. The table follows the numbering of State and has to change with it.
    state_ = state;
    if (tells) adapter.power(told_as[static_cast<std::size_t>(state)]);
}

bool SharedMemoryEndpoint::initReportRing(std::span<std::byte> memory) {
    report_ring_.threshold = static_cast<std::uint32_t>(memory.size() / 2);
    return report_ring_.init(memory);
}

void SharedMemoryEndpoint::setDoorbellBatching(std::uint32_t reports) {
    // Clamped, since 40000 would turn negative as 16 bits and count as a batching below 2.
    report_ring_.setBatching(
        static_cast<std::int16_t>(std::min<std::uint32_t>(reports, INT16_MAX)));
}

bool SharedMemoryEndpoint::serveCommand() {
    // A service that waits for something runs the loop, and with it this handler once more.
    if (std::exchange(serving_, true)) return false;
    if (const auto entry = command_ring_.peek()) {
        // The other side could change the packet between a check and a use.
        const std::size_t size = entry->payload.size();
        auto* const copy = static_cast<std::byte*>(_kor_malloc(size));
        if (!copy) OSPRY_abort("SharedMemoryEndpoint", __LINE__, size);
        std::memcpy(copy, entry->payload.data(), size);
        adapter.receive(entry->channel, {copy, size}, entry->flags);
        command_ring_.consume(); // not before: the other side rings when it finds the ring empty
        _kor_free(copy);
    }
    serving_ = false;
    // Looks again after consuming, so the caller knows whether to come back for another command.
    return command_ring_.peek().has_value();
}

bool SharedMemoryEndpoint::writeReport(std::uint32_t channel, OSPRYPieces pieces,
                                       std::uint32_t reportFlags) {
    const bool is_urgent = reportFlags & OSPRY_report::doorbell_now;
    if (report_ring_.write(channel, is_urgent ? zeph::RingEntryHeader::doorbell_now : 0, pieces))
        return true;
    // Logs the first failure only; the flag is cleared when a write finds the ring empty.
    if (!std::exchange(report_ring_.fullLogged, true))
        OSPRY_log(OSPRY_level::information, "SharedMemoryEndpoint", 398, "%s: queue is full (%#x)",
                  "enqueueReport", reportFlags);
    return false;
}

bool SharedMemoryEndpoint::enqueueReport(std::uint32_t channel, OSPRYPieces pieces,
                                         std::uint32_t reportFlags, std::uint32_t wakeReason) {
    using Mode = EndpointStore::Mode;
    const State state = state_;
    const bool is_direct = reportFlags & OSPRY_report::direct;
    const bool is_for_ring = (reportFlags & OSPRY_report::keep) && (flags & has_store_ring);
    // A direct report still goes to the store if it is to be kept and there is a store ring,
    // unless the host runs or the endpoint is always direct.
    if (state == State::running || (flags & always_direct) || (is_direct && !is_for_ring))
        return writeReport(channel, pieces, reportFlags);
    if (!store) return false;

    const auto keep = [&](Mode mode) {
        return store->keep(*this, mode, channel, pieces, reportFlags, wakeReason);
    };
    if (is_direct) return keep(Mode::at_once);
    // A host that is starting counts as being woken, so its reports join those already waiting for
    // it.
    const bool wakes =
        state == State::starting || (flags & always_wakes) || (reportFlags & OSPRY_report::wake);
    if (wakes && (flags & has_store)) {
        // Kept before the wake-up, so that the host finds it when it starts. The host is woken
        // even when there was no room.
        const bool is_kept = keep(Mode::waking);
        wakeHost(wakeReason);
        return is_kept;
    }
    // Without has_store even a waking report ends here, and is kept only if it asks for it and a
    // store ring exists.
    return is_for_ring && keep(Mode::kept);
}
