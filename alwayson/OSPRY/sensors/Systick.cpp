/*
 * Ticks each user periodically or once, driven by the accelerometer's batches or by a timer. The
 * source's interval notifications reach setInterval, which picks the mode, and its batch
 * notifications reach batchArrived, which ticks once the deadline has passed. Every tick sets the
 * reference for the next one and restarts the watchdog. A client must be attached before it is
 * started, since that sets its timers up.
 */
#include "alwayson/OSPRY/sensors/Systick.h"

#include "alwayson/OSPRY/core/ospry.h"

#include <utility>

// --- a client ---------------------------------------------------------------------------------

void SystickClient::attach(std::uint8_t index, RunLoop* loop) {
    index_ = index;
    timer_.init<&SystickClient::timerExpired>(this);
    watchdog_.init<&SystickClient::watchdogExpired>(this);
    loop->addEventSource(&timer_);
    loop->addEventSource(&watchdog_);
}

void SystickClient::start(const Settings& settings) {
    settings_ = settings;
    // The client has to be running before setInterval, which otherwise only notes the interval.
    // The mode is set to off so that the timer is armed anew, even if it was in use before.
    running_ = true;
    mode_ = Mode::off;
    setReference(OSPRY_get_current_timestamp());
    setInterval(source_interval_);
    petWatchdog();
}

void SystickClient::stop() {
    running_ = false;
    timer_.cancel();
    watchdog_.cancel();
}

void SystickClient::setInterval(std::uint32_t interval) {
    source_interval_ = interval;
    if (!running_) return;
    // A period of 10000 keeps step with batches every 5000, but falls back when they come every
    // 20000.
    const bool keeps_up = interval != 0 && settings_.period >= interval;
    const Mode before = std::exchange(mode_, keeps_up ? Mode::aligned : settings_.fallback);
    if (keeps_up && settings_.lateTicks) late_tick_pending_ = true;
    // A timer that runs already goes on, or frequent changes of the source would hold its ticks up.
    if (mode_ != Mode::own_timer)
        timer_.cancel();
    else if (before != Mode::own_timer)
        timer_.arm(settings_.period, settings_.periodic ? settings_.period : 0);
    user_->modeChanged(mode_);
    updateDeadline();
}

void SystickClient::setReference(std::uint64_t time) {
    base_ = time + settings_.period;
    updateDeadline();
}

/// Of the batches around the due time, the nearest is taken.
void SystickClient::updateDeadline() {
    deadline_ = base_;
    if (mode_ != Mode::aligned) return;
    // With a period of 10000, batches every 4000 and a base of 100000, the first batch from 98000
    // on ticks. The reduction is capped at a period, so for very rare batches the deadline is the
    // reference time itself.
    deadline_ -= std::min<std::uint64_t>(settings_.period, source_interval_ / 2);
    if (!running_ || settings_.fallback != Mode::own_timer || settings_.watchdog) return;
    // Without a watchdog, the ticks go on when the source falls silent.
    const std::uint64_t usual_wait = 2 * settings_.period;
    // The timer normally leaves the source two periods. If the last batch came more than a period
    // before the reference, one is enough: with a period of 10000 and a reference of 100000, a
    // batch at 85000 gives 10000, one at 95000 gives 20000.
    timer_.arm(last_batch_ + usual_wait < base_ ? settings_.period : usual_wait, 0);
}

void SystickClient::tick(std::uint64_t time) {
    if (!running_) return;
    // A single tick ends the run here, so the watchdog is cancelled and not armed again. The user
    // is called last, so that it may stop or restart the client from its tick.
    running_ = settings_.periodic;
    petWatchdog();
    setReference(time);
    user_->tick(time);
}

void SystickClient::timerExpired() { tick(OSPRY_get_current_timestamp()); }

void SystickClient::batchArrived(std::uint64_t time) {
    last_batch_ = time;
    // The exchange comes first so that the pending tick is used up by this batch even when it was
    // due anyway.
    if (std::exchange(late_tick_pending_, false) || time >= deadline_) tick(time);
}

void SystickClient::petWatchdog() {
    watchdog_.cancel();
    if (watchdog_enabled_ && settings_.watchdog && running_) watchdog_.arm(watchdog_time, 0);
}

void SystickClient::watchdogExpired() {
    // The sensors note their registers for the crash log.
    OSPRY_service_broadcast(OSPRY_notification::about_to_stop, 0, {}, Systick::get().record);
    KOR_abort("Systick Watchog%d not pet !", index_);
}

// --- the service ------------------------------------------------------------------------------

Systick& Systick::get() {
    OSPRYServiceRecord* found = nullptr;
    if (!OSPRY_service_find_by_name("systick", &found))
        KOR_abort("systick service is not available");
    return *static_cast<Systick*>(found->instance);
}

bool Systick::addClient(SystickUser* user) {
    OSPRYServiceRecord* source = nullptr;
    const bool has_source = OSPRY_service_find_by_name("accel", &source);
    // A user that already has a place keeps it along with its source; only the answer is looked up
    // again.
    if (user->client) return has_source;
    auto& clients = get().clients_;
    const auto client = std::ranges::find(clients, nullptr, &SystickClient::user_);
    if (client == clients.end()) KOR_abort("too many systick clients");
    client->user_ = user;
    client->source_ = source;
    user->client = &*client;
    return has_source;
}

void Systick::start(RunLoop* loop) {
    for (std::uint8_t index = 0; index < clients_.size(); ++index)
        clients_[index].attach(index, loop);
}

void Systick::pause(std::uint32_t reason, bool on) {
    const std::uint32_t bit = 1u << reason;
    const std::uint32_t before = on ? __atomic_fetch_or(&pauses_, bit, __ATOMIC_ACQ_REL)
                                    : __atomic_fetch_and(&pauses_, ~bit, __ATOMIC_ACQ_REL);
    // Only clearing the last reason brings the watchdogs back. With bits 1 and 3 set, clearing 1
    // finds 0b1010 instead of 0b0010 and returns.
    if (!on && before != bit) return;
    for (SystickClient& client : clients_) {
        client.watchdog_enabled_ = !on;
        client.petWatchdog();
    }
}

void Systick::notify(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                     const void* sender) {
    if (kind != OSPRY_notification::batch_complete)
        return OSPRYService::notify(kind, argument, data, sender);
    for (SystickClient& client : clients_)
        if (client.mode_ == SystickClient::Mode::aligned && client.source_ == sender)
            client.batchArrived(argument);
}

void Systick::handleNotification(std::uint64_t code, OSPRYBytes data, const void* sender) {
    // Free places have a null source, so a null sender would match them.
    if (code != OSPRY_notification::report_interval || !sender) return;
    for (SystickClient& client : clients_)
        if (client.source_ == sender) client.setInterval(OSPRYRequest{data}.word());
}
