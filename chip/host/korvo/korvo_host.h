#pragma once
// The host's driver for a firmware that runs Korvo: the link over the mailbox, its endpoints and
// power states. Calls that wait let the firmware run, answer what it asks meanwhile, and give up
// after a second of its time.

#include "arch/wrapper/mailbox_registers.h"
#include "chip/coprocessor.h"
#include "chip/devices/core/mailbox.h"
#include "kernel/link/wire.h"

#include <array>
#include <deque>
#include <functional>
#include <optional>

namespace chip {

enum class Sender : std::uint8_t { host, firmware };

struct Message {
    std::uint64_t payload;
    std::uint32_t endpoint;
};

class KorvoHost {
  public:
    using Power = kor_management::Power;
    using Listener = std::function<void(Sender, const Message&)>;
    using Handler = std::function<void(std::uint64_t payload)>;

    struct Settings {
        std::uint16_t protocol_version = kor_management::protocol_version;
        std::uint64_t endpoints = ~std::uint64_t{0}; ///< those to start when the link comes up
    };
    KorvoHost(Coprocessor& coprocessor, Mailbox& mailbox) : KorvoHost(coprocessor, mailbox, {}) {}
    KorvoHost(Coprocessor& coprocessor, Mailbox& mailbox, const Settings& settings);

    /// Hears every message in the order in which the host sees it. See print_message().
    void listen(Listener listener) { listener_ = std::move(listener); }

    /// After the start of the firmware: waits until it is awake, and tells it that the host is too.
    /// A firmware that is started again after a crash wants a new KorvoHost: this one counts on
    /// what it was told before.
    bool greet();
    bool ping(std::uint32_t value);
    /// Bit n: the firmware has endpoint n.
    std::uint64_t endpoints() const { return endpoints_; }
    bool start_endpoint(std::uint32_t endpoint);
    bool stop_endpoint(std::uint32_t endpoint);

    /// Asks the firmware for a power state and waits until it is there.
    bool set_firmware_power(Power power);
    /// Announces the host's own and waits until the firmware has followed.
    bool set_host_power(Power power);
    /// While the host holds a reference the firmware stays awake. It starts with one held.
    bool hold_awake(bool hold);

    /// For handlers: the message goes out at the next poll() with room in the inbox.
    void post(std::uint32_t endpoint, std::uint64_t payload) {
        outgoing_.push_back({payload, endpoint});
    }
    /// Waits while the inbox is full.
    bool send(std::uint32_t endpoint, std::uint64_t payload);
    /// The endpoint's next message.
    std::optional<std::uint64_t> receive(std::uint32_t endpoint);
    /// From now on the endpoint's messages go to `handler` as soon as the host sees them.
    void handle(std::uint32_t endpoint, Handler handler) {
        handlers_.at(endpoint) = std::move(handler);
    }

    /// Sends what waits for room, and takes what the firmware has sent so far.
    void poll();
    /// Lets the firmware run until `condition` holds. False when its time is over, or it has
    /// stopped.
    template <typename Condition>
    bool wait(Condition condition) {
        return coprocessor_.run_until(patience, [&] {
            poll();
            return condition();
        });
    }

  private:
    static constexpr std::uint64_t patience = 24'000'000; // counter ticks
    static constexpr std::size_t endpoint_count = 256;

    bool full() const {
        return mailbox_.read(mailbox_registers::inbox_control, 4) & mailbox_registers::full;
    }
    bool empty() const {
        return mailbox_.read(mailbox_registers::outbox_control, 4) & mailbox_registers::empty;
    }
    void post(kor_management::Type type, std::uint64_t content);
    void take(const Message& message);
    void manage(std::uint64_t message);

    Coprocessor& coprocessor_;
    Mailbox& mailbox_;
    const Settings settings_;
    Listener listener_ = [](Sender, const Message&) {};
    std::deque<Message> outgoing_; ///< until the inbox has room
    std::array<Handler, endpoint_count> handlers_;
    std::array<std::deque<std::uint64_t>, endpoint_count> received_;

    std::uint64_t endpoints_ = 0;
    std::optional<Power> firmware_power_; ///< as the firmware told last
    std::optional<Power> host_power_;     ///< likewise: what it has followed
    std::optional<std::uint32_t> pong_;
};

/// One readable line.
void print_message(Sender sender, const Message& message);

} // namespace chip
