/*
 * Brings a link with the host up by messages and then runs it. On start it says hello unless the
 * host speaks first; the answers lead to a memory area, which is divided into rings, and then the
 * endpoint is ready. From then on the loop drains the mailbox, serves commands one at a time and
 * follows the host's starts and stops. Reports kept during sleep are handed on when the host
 * starts, under a lock shared with the code that wakes it, so that none is left between the two.
 */
#include "alwayson/OSPRY/endpoints/MailboxSharedMemoryEndpoint.h"

#include "alwayson/OSPRY/endpoints/EndpointStore.h"
#include "alwayson/OSPRY/power/OSPRYPowerState.h"
#include "kernel/image.h"
#include "kernel/link/mbi.h"

#include <utility>

using zeph::MessageType;

namespace {

constexpr char mailbox_module[] = "MailboxSharedMemoryEndpoint";

// Guards the list of endpoints that drain in turn.
constinit kor_lock turn_lock;
constinit bool turn_is_taken = false;
constinit MailboxSharedMemoryEndpoint* waiting_for_turn = nullptr;

} // namespace

void OSPRY_endpoint_send_message(std::uint32_t handle, MessageType type, std::uint64_t value) {
    OSPRY_require(
        mailbox_module, 324,
        KOR_mbi_endpoint_send_msg(handle, zeph::Message::make(type, value).word, KOR_FOREVER));
}

void MailboxSharedMemoryEndpoint::prepare() {
    // Rounds down to whole units, so a store smaller than one unit becomes 0. The flag then goes
    // too, and later reports aren't kept for a ring that doesn't exist.
    config.storeSize -= config.storeSize % zeph::Region::unit;
    if (!(flags & has_store_ring)) config.storeSize = 0;
    if (config.storeSize == 0) flags &= ~has_store_ring;
    constexpr std::uint32_t largest_area = 0xffff * zeph::Region::unit; // that a message can name
    if (config.storeSize > largest_area || areaSize() > largest_area)
        OSPRY_abort(mailbox_module, __LINE__, config.storeSize);
    SharedMemoryEndpoint::prepare();
}

void MailboxSharedMemoryEndpoint::start(RunLoop* loop) {
    const auto known = std::ranges::find_if(KOR_image.endpoints, [this](const kor_endpoint& each) {
        return std::strcmp(each.name, name) == 0;
    });
    if (known == KOR_image.endpoints.end()) OSPRY_abort(mailbox_module, 104);
    if (known->number == kor_endpoints::management) OSPRY_abort(mailbox_module, 115);
    // Only endpoints with has_store reach wakeHost from enqueueReport, so only they need an id to
    // hold the host awake.
    if (flags & has_store) client_id_ = OSPRY_ap_force_wake.takeClientId();

    source_.init(
        known->number,
        [](void* endpoint) {
            auto& self = *static_cast<MailboxSharedMemoryEndpoint*>(endpoint);
            self.flags& drains_in_turn ? self.takeTurn() : self.drainMessages();
            return 0u;
        },
        this);
    loop->addEventSource(&source_);
    source_.attach();
    KOR_mbi_endpoint_attach(source_.handle, messageArrived, this);
    // Last, because the answer needs the source and the mailbox handler in place. If the host
    // speaks first, the handshake simply waits for its message.
    if (!(flags & host_speaks_first)) tell(MessageType::hello, zeph::protocol_version);
}

void MailboxSharedMemoryEndpoint::ringDoorbell(std::uint32_t value) {
    tell(MessageType::doorbell, value);
}

// --- messages from the host -------------------------------------------------------------------

/// A host may tell of each of its commands, and there are more of them than messages can wait. One
/// such message stands for all until another kind comes.
std::uint32_t MailboxSharedMemoryEndpoint::messageArrived(void* endpoint, std::uint64_t word) {
    auto& self = *static_cast<MailboxSharedMemoryEndpoint*>(endpoint);
    self.source_.signal();
    const bool tells = zeph::Message{word}.type() == MessageType::commands_waiting;
    // Commands, commands, stop, commands answer 0, 1, 0, 0: only a repeat right behind its like
    // gives 1. The source is signalled in each case.
    const bool is_new = !tells || !self.is_told_;
    self.is_told_ = tells;
    return is_new ? 0 : 1;
}

void MailboxSharedMemoryEndpoint::takeTurn() {
    // The guard lasts only as long as the if statement, so draining runs without the lock and
    // others can queue meanwhile. The exchange on waits_for_turn_ keeps an endpoint from being
    // linked twice, which would close the list into a circle.
    if (const kor_lock_guard guard(turn_lock); std::exchange(turn_is_taken, true)) {
        if (!std::exchange(waits_for_turn_, true))
            next_in_turn_ = std::exchange(waiting_for_turn, this);
        return;
    }
    drainMessages();
    const kor_lock_guard guard(turn_lock);
    turn_is_taken = false;
    // Wakes all that wait; they compete anew, and those that lose queue again. The lock stays held
    // because queueing again overwrites the link that this loop still has to read.
    for (auto* other = std::exchange(waiting_for_turn, nullptr); other;
         other = other->next_in_turn_) {
        other->waits_for_turn_ = false;
        other->source_.signal();
    }
}

/// True when the rest has to wait for the loop's next turn.
bool MailboxSharedMemoryEndpoint::serveCommands() {
    commands_wait_ = serveCommand();
    if (commands_wait_) source_.signal();
    return commands_wait_;
}

void MailboxSharedMemoryEndpoint::drainMessages() {
    zeph::Message message{};
    // Commands left from an earlier turn go before the next message, so a stop sent after them
    // isn't handled too early.
    if (commands_wait_ && serveCommands()) return;
    while (KOR_mbi_endpoint_receive_msg(source_.handle, &message.word, 0) == KOR_ST_OK) {
        // Cleared before the command ring is looked at. A command told of later then gets a
        // message of its own instead of counting as a repeat of this one.
        is_told_ = false;
        switch (message.type()) {
        case MessageType::commands_waiting:
            if (serveCommands()) return;
            break;
        case MessageType::start:
            hostStarts();
            break;
        case MessageType::stop:
            enter(State::stopping);
            // The services hear of the stop before the host gets its answer. Until the state is
            // stopped, wakeHost rings no doorbell.
            tell(MessageType::stopped);
            enter(State::stopped);
            break;
        case MessageType::hello_answer:
        case MessageType::memory_granted:
        case MessageType::extra_step_done:
            handshake(message);
            break;
        default:
            OSPRY_log(OSPRY_level::information, mailbox_module, 376, "unexpected: msg=%016llx",
                      static_cast<unsigned long long>(message.word));
        }
    }
}

void MailboxSharedMemoryEndpoint::handshake(zeph::Message message) {
    const auto expect = [message](MessageType type, std::uint32_t line) {
        if (message.type() != type) OSPRY_abort(mailbox_module, line, message.word);
    };
    // Each step accepts just the answer it waits for and aborts on another one. Without the extra
    // step, granted memory leads straight to ready.
    switch (awaits_) {
    case Awaits::hello:
        expect(MessageType::hello_answer, 175);
        awaits_ = Awaits::memory;
        // The offset is 0 because there is no address yet; with the default sizes the request is
        // for 0x8000 bytes.
        return tell(MessageType::memory_wanted, zeph::Region{0, areaSize()}.value());
    case Awaits::memory:
        expect(MessageType::memory_granted, 208);
        layOutArea(message.value());
        if (!(flags & extra_handshake_step)) break;
        awaits_ = Awaits::extra_step;
        return tell(MessageType::extra_step);
    case Awaits::extra_step:
        expect(MessageType::extra_step_done, 292);
        break;
    case Awaits::nothing:
        break;
    }
    awaits_ = Awaits::nothing;
    ready_ = true;
    adapter.registerServices();
}

void MailboxSharedMemoryEndpoint::layOutArea(std::uint64_t address) {
    const std::uint32_t mapping =
        kor_mc::shared | (flags & transient_memory ? kor_mc::transient : 0);
    OSPRY_require(mailbox_module, 219, area_.map(address, areaSize(), mapping));

    // The regions lie end to end: store, commands, reports. By default there is no store, so
    // commands begin at 0 and reports at 0x4000. Each ring is laid out before its message tells
    // the host where it is.
    const zeph::Region kept{0, config.storeSize}, commands{kept.size, config.fromHostSize};
    const zeph::Region reports{commands.offset + commands.size, config.toHostSize};
    const auto memory = [this](zeph::Region region) {
        return std::span(area_.data + region.offset, region.size);
    };
    if (kept.size != 0) {
        store->init(*this, memory(kept), config.storeThreshold);
        tell(MessageType::store_ring, kept.value());
    }
    command_ring_.init(memory(commands));
    tell(MessageType::command_ring, commands.value());
    initReportRing(memory(reports));
    tell(MessageType::report_ring, reports.value());
}

// --- waking the host --------------------------------------------------------------------------

void MailboxSharedMemoryEndpoint::wakeHost(std::uint32_t reason) {
    const kor_lock_guard guard(wake_lock_);
    // It has started since the report was kept for it.
    if (state() == State::running && store) store->sendToHistorical(this);
    if (state() != State::stopped) return;
    // A reason above 0xffff is told by its upper half: 0x120000 rings with 0x12, while 0x34 goes
    // as it is.
    ringDoorbell(reason > 0xffff ? reason >> 16 : reason);
    // Counted once however often the host is woken; hostStarts gives the one reference back.
    if (client_id_ && !std::exchange(holds_host_awake_, true))
        OSPRY_ap_force_wake.netRefCount(*client_id_, true);
    // From here on further calls find the state no longer stopped, so one sleep gets one such
    // doorbell. The services are told only when the host really starts.
    enter(State::starting, false); // it still sleeps
}

void MailboxSharedMemoryEndpoint::hostStarts() {
    const kor_lock_guard guard(wake_lock_);
    enter(State::starting);
    // Handed on before the state is running, since from then on new reports go straight into the
    // ring and would overtake the older ones.
    if (store) store->sendToHistorical();
    tell(MessageType::started);
    enter(State::running);
    // What other threads have reported since would otherwise wait for the next sleep.
    if (store) store->sendToHistorical(this);
    // Released last, so the host is held awake until the kept reports have been handed over.
    if (std::exchange(holds_host_awake_, false))
        OSPRY_ap_force_wake.netRefCount(*client_id_, false);
}
