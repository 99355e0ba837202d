// The link's states.

#include "alwayson/OSPRY/baseband/BasebandLink.h"

#include "alwayson/kernel/log.h"

using PinMode = OSPRYPinDevice::PinMode;

namespace {
constexpr std::size_t receive_pin = 0, transmit_pin = 1;
// Numbers of the GPIO controller's pulls.
constexpr std::uint32_t no_pull = 0, transmit_pull = 1, receive_pull = 3;
} // namespace

// clang-format off
constexpr BasebandLink::Transition BasebandLink::transitions[] = {
    {idle, entry, [](BasebandLink& link) {
        // Aborting the packet under way raises `packet_finished` from inside this call. `enter`
        // has set `state_` to `idle` by then, and `idle` has no row for that event, so nothing
        // restarts on the closed line.
        link.closeLine();
        link.setPin(receive_pin, PinMode::on_rising_edge, receive_pull);
        // Packets that were queued while the line was still up, or that a failed wake left behind,
        // raise no new event, so the queue is looked at here.
        link.wakeIfNeeded();
    }},
    {idle, packet_queued, [](BasebandLink& link) { link.wakeIfNeeded(); }},
    {idle, modem_wakes, [](BasebandLink& link) { if (link.control_) link.enter(woken); }},
    {idle, disable, [](BasebandLink& link) { link.enter(disabled); }},

    {waking, entry, [](BasebandLink& link) {
        link.openLine();
        ++link[wakes_started];
        // Bits 2 and 8, so 0x104: the modem's wake and the end of our own transmission may come in
        // either order, and both are needed.
        link.pending_ = 1 << modem_wakes | 1 << wake_sent;
        link.sendControl(zeph::modem::wake, [](BasebandLink& same) { same.dispatch(wake_sent); });
        link.startTimer(handshake_timeout);
    }},
    {waking, modem_wakes, [](BasebandLink& link) { link.wakeProgressed(modem_wakes); }},
    {waking, wake_sent, [](BasebandLink& link) { link.wakeProgressed(wake_sent); }},
    {waking, timer_expired, [](BasebandLink& link) { link.wakeTimedOut(); }},
    {waking, disable, [](BasebandLink& link) {
        ++link[disables_while_waking];
        link.retries_left_ = link[wake_retries];
        link.leaveFor(disabled);
    }},

    {woken, entry, [](BasebandLink& link) {
        ++link[wakes_by_modem];
        link.startTimer(answer_delay);
    }},
    {woken, timer_expired, [](BasebandLink& link) {
        link.openLine();
        // Packets that were queued meanwhile need no step here: `finishPacket` completes the
        // control packet, which enters `kept_awake`, and only then raises `packet_finished`, whose
        // row there starts the next one.
        link.sendControl(zeph::modem::wake, [](BasebandLink& same) { same.enter(kept_awake); });
    }},
    {woken, disable, [](BasebandLink& link) { link.leaveFor(disabled); }},

    {active, entry, [](BasebandLink& link) {
        // Fixed once per wake, so a steady stream of packets can't push the deadline back.
        link.active_until_ = OSPRY_get_current_timestamp() + link[longest_active_time];
        link.sendOrLinger();
    }},
    {active, packet_queued, [](BasebandLink& link) { link.sendOrLinger(); }},
    {active, packet_finished, [](BasebandLink& link) { link.sendOrLinger(); }},
    {active, timer_expired, [](BasebandLink& link) { link.enter(sleeping); }},
    {active, modem_leaves, [](BasebandLink& link) { link.leaveFor(modem_sleeps); }},
    {active, disable, [](BasebandLink& link) { link.leaveFor(disabled); }},

    {kept_awake, entry, [](BasebandLink& link) { link.startTimer(woken_time); }},
    {kept_awake, packet_queued, [](BasebandLink& link) { link.startNextPacket(); }},
    {kept_awake, packet_finished, [](BasebandLink& link) { link.startNextPacket(); }},
    {kept_awake, timer_expired, [](BasebandLink& link) { link.enter(sleeping); }},
    {kept_awake, modem_leaves, [](BasebandLink& link) { link.leaveFor(modem_sleeps); }},
    {kept_awake, disable, [](BasebandLink& link) { link.leaveFor(disabled); }},

    {sleeping, entry, [](BasebandLink& link) {
        // Bits 4 and 9, so 0x210. Bit 9 also tells the `packet_finished` row below whether our
        // sleep is still to be sent.
        link.pending_ = 1 << modem_leaves | 1 << sleep_sent;
        link.sendControl(zeph::modem::sleep, [](BasebandLink& same) { same.dispatch(sleep_sent); });
        link.startTimer(handshake_timeout);
    }},
    {sleeping, timer_expired, [](BasebandLink& link) { link.leaveFor(idle); }},
    {sleeping, modem_leaves, [](BasebandLink& link) { link.sleepProgressed(modem_leaves); }},
    {sleeping, sleep_sent, [](BasebandLink& link) { link.sleepProgressed(sleep_sent); }},
    {sleeping, packet_finished, [](BasebandLink& link) {
        // Packets ahead of the sleep still go out. Once the sleep is sent its bit is clear, and
        // later packets stay queued until `idle` wakes the line again.
        if (link.pending_ & 1 << sleep_sent) link.startNextPacket();
    }},
    {sleeping, disable, [](BasebandLink& link) { link.leaveFor(disabled); }},

    {modem_sleeps, entry, [](BasebandLink& link) {
        link.sendControl(zeph::modem::sleep, [](BasebandLink& same) { same.enter(idle); });
    }},
    {modem_sleeps, packet_finished, [](BasebandLink& link) { link.startNextPacket(); }},
    {modem_sleeps, disable, [](BasebandLink& link) { link.enter(disabled); }},

    {disabled, entry, [](BasebandLink& link) {
        link.closeLine();
        link.setPin(receive_pin, PinMode::input, receive_pull);
        link.setPin(transmit_pin, PinMode::off, no_pull);
    }},
    {disabled, enable, [](BasebandLink& link) {
        // `openLine` sets up the receive pin alone, so the transmit pin that `disabled` switched
        // off has to come back here.
        link.setPin(transmit_pin, PinMode::uart, transmit_pull);
        link.enter(idle);
    }},
};
// clang-format on

void BasebandLink::start(RunLoop* loop) {
    transport_.start(loop);
    queue_source_.init<&BasebandLink::raise<packet_queued>>(this);
    pin_source_.init<&BasebandLink::raise<modem_wakes>>(this);
    state_timer_.init<&BasebandLink::raise<timer_expired>>(this);
    packet_timer_.init<&BasebandLink::continuePacket>(this);
    RunLoopEventSource* const sources[] = {&queue_source_, &pin_source_, &state_timer_,
                                           &packet_timer_};
    for (RunLoopEventSource* const source : sources)
        loop->addEventSource(source);
    device_.registerEvent(device_.pin_changed, transport_.relay, &pin_source_);
    // `state_` is already `idle`, so disabling finds its row; otherwise `enter` is called for the
    // entry action, which closes the line and arms the pin.
    flags_& starts_disabled ? setDisabled(true) : enter(idle);
    if (flags_ & takes_no_power_votes) transport_.setProperty(transport_.no_power_vote, 1);
}

// --- properties and the trace -----------------------------------------------------------------

std::uint32_t* BasebandLink::valueOf(std::uint32_t id) {
    // Unsigned subtraction makes one comparison enough: 0x1020003 gives 3, `woken_time`, while an
    // id below the base wraps to a huge index and fails.
    if (id - handshake_timeout < settings_.size()) return &settings_[id - handshake_timeout];
    return id - wakes_started < counters_.size() ? &counters_[id - wakes_started] : nullptr;
}

OSPRYResult BasebandLink::setProperty(std::uint32_t id, std::uint32_t value) {
    std::uint32_t* const own = valueOf(id);
    if (!own) return transport_.setProperty(id, value);
    *own = value;
    // `retries_left_` is otherwise reloaded only when a wake ends well, a packet is given up or a
    // wake is disabled, so a new limit would come into force late.
    if (id == wake_retries) retries_left_ = value;
    return OSPRY_OK;
}

OSPRYResult BasebandLink::getProperty(std::uint32_t id, std::uint32_t* value) {
    const std::uint32_t* const own = valueOf(id);
    if (!own) return transport_.getProperty(id, value);
    *value = *own;
    return OSPRY_OK;
}

void BasebandLink::trace(std::uint32_t event, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                         std::uint32_t d) const {
    serial_trace::event(traceIndex(), serial_trace::link, event, a, b, c, d);
}

void BasebandLink::traceFrame(std::uint16_t event, const BasebandPacket& packet) const {
    serial_trace::data(traceIndex(), serial_trace::link, event, packet.frame());
}

// --- the machine ------------------------------------------------------------------------------

void BasebandLink::dispatch(Event event) {
    constexpr std::uint32_t before = 1, after = 2; // events of the trace
    trace(before, state_, event, pending_, retries_left_);
    const auto row = std::ranges::find_if(transitions, [&](const Transition& each) {
        return each.state == state_ && each.event == event;
    });
    // An event without a row is ignored in that state; several states count on it.
    if (row != std::end(transitions)) row->action(*this);
    trace(after, state_, event, pending_, retries_left_);
}

void BasebandLink::enter(State state) {
    // Set first, so that events raised by the entry action are looked up in the new state. The
    // timer and `pending_` are left as they are; `leaveFor` clears them.
    state_ = state;
    dispatch(entry);
}

/// Ends a handshake or a wait.
void BasebandLink::leaveFor(State state) {
    pending_ = 0;
    state_timer_.cancel();
    enter(state);
}

void BasebandLink::startTimer(Property time) {
    state_timer_.cancel();
    state_timer_.interval = (*this)[time];
    state_timer_.trigger();
}

void BasebandLink::wakeIfNeeded() {
    if (control_ && !queue_.empty()) enter(waking);
}

void BasebandLink::wakeProgressed(Event event) {
    // From 0x104 a `modem_wakes` leaves 0x100 and the link waits on; `wake_sent` then leaves 0.
    // The same event twice clears nothing more.
    pending_ &= ~(1u << event);
    if (pending_ != 0) return;
    retries_left_ = (*this)[wake_retries];
    ++(*this)[wakes_completed];
    leaveFor(active);
}

void BasebandLink::wakeTimedOut() {
    ++(*this)[wake_timeouts];
    // With `wake_retries` at 2, the first two timeouts count 2 down to 0 and the third gives up
    // the oldest packet, so it gets three attempts. At 0 the first timeout gives it up.
    if (retries_left_ != 0) {
        --retries_left_;
    } else {
        retries_left_ = (*this)[wake_retries];
        ++(*this)[packets_given_up];
        if (BasebandPacket* const oldest = queue_.pop()) oldest->complete(OSPRY_ERR_ABORTED);
    }
    // Going through `idle` closes the line and, if packets remain, starts the next attempt.
    leaveFor(idle);
}

void BasebandLink::sendOrLinger() {
    if (current_) return;
    // Checked before the queue, so the deadline holds even with packets waiting. Those go out
    // ahead of the sleep packet.
    if (OSPRY_get_current_timestamp() > active_until_) return leaveFor(sleeping);
    // With the initial settings an urgent packet is followed by 0 µs, so the line heads for sleep
    // as soon as the timer is served, and other packets by 5000 µs in which more may follow.
    if (queue_.empty()) return startTimer(last_was_urgent_ ? urgent_linger : normal_linger);
    startNextPacket();
}

void BasebandLink::sleepProgressed(Event event) {
    pending_ &= ~(1u << event);
    if (pending_ == 0) leaveFor(idle);
}

// --- the line ---------------------------------------------------------------------------------

void BasebandLink::setPin(std::size_t index, PinMode mode, std::uint32_t pull) {
    OSPRYDeviceInterface::control(device_, index, mode, pull);
}

void BasebandLink::openLine() {
    setPin(receive_pin, PinMode::uart, receive_pull);
    transport_.openTransmit();
    transport_.openReceive();
}

void BasebandLink::closeLine() {
    transport_.closeTransmit();
    transport_.closeReceive();
    // Tells `receive` to drop a half-received frame when bytes come again.
    was_closed_ = true;
    state_timer_.cancel();
    if (current_) finishPacket(OSPRY_ERR_ABORTED);
    // The next handshake builds the one control packet anew.
    if (control_ && queue_.remove(*control_)) control_->complete(OSPRY_ERR_ABORTED);
}
