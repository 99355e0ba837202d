#pragma once
// The host's driver for the always-on firmware: shakes hands on every endpoint, learns the services
// from their announcements, sends them commands and hears their reports. Calls that wait let the
// firmware run, and give up after a second of its time.

#include "chip/host/hub/hub_ring.h"
#include "chip/host/korvo/korvo_host.h"

#include <cstring>
#include <string>

namespace chip::hub {

/// Records and numbers, one after another.
template <typename... Values>
Bytes pack(const Values&... values) {
    Bytes bytes;
    [[maybe_unused]] const auto add = [&bytes]<typename T>(const T& value) {
        if constexpr (std::is_same_v<T, Bytes>) {
            bytes.insert(bytes.end(), value.begin(), value.end());
        } else {
            bytes.resize(bytes.size() + sizeof value);
            std::memcpy(&bytes[bytes.size() - sizeof value], &value, sizeof value);
        }
    };
    (add(values), ...);
    return bytes;
}

/// What is missing reads as zeros.
template <typename T>
T unpack(std::span<const std::byte> bytes, std::size_t offset = 0) {
    T value{};
    if (offset < bytes.size())
        std::memcpy(static_cast<void*>(&value), &bytes[offset],
                    std::min(sizeof value, bytes.size() - offset));
    return value;
}

struct Service {
    std::string name;
    std::uint32_t id, flags;
    std::uint32_t endpoint, channel;
};

struct Report {
    const Service& service;
    OSPRYReportHeader header;
    Bytes payload;
    bool was_stored; ///< it came through the store ring
};

struct Response {
    OSPRYResult status = OSPRY_ERR_TIMEOUT;
    Bytes reply{};

    explicit operator bool() const { return status == OSPRY_OK; }
    std::uint32_t word(std::size_t index = 0) const {
        return unpack<std::uint32_t>(reply, 4 * index);
    }
};

class HubHost {
  public:
    struct Endpoint {
        std::uint32_t number;
        const char* name;
        SharedMemory area{};
        Ring store{}, commands{}, reports{};
        bool is_running = true;
    };
    struct Doorbell {
        std::uint32_t endpoint, value;
    };

    HubHost(Coprocessor& coprocessor, KorvoHost& host);

    /// After the firmware's start: greets it and waits until all services have been announced.
    bool open();
    const std::deque<Service>& services() const { return services_; }
    /// Null when it hasn't been announced.
    const Service* find(std::string_view name) const;
    Endpoint& endpoint(std::uint32_t number);

    // --- commands; OSPRY_ERR_NOT_FOUND for a service that isn't there ---
    Response command(std::string_view service, std::uint16_t code, const Bytes& data = {});
    /// Request and reply go through memory of their own, and may be as long as that.
    Response shared_command(std::string_view service, std::uint16_t code, const Bytes& data,
                            std::uint32_t room);
    Response get(std::string_view service, std::uint32_t property) {
        return command(service, zeph::command::get_property, pack(property));
    }
    template <typename... Values>
    Response set(std::string_view service, std::uint32_t property, const Values&... values) {
        return command(service, zeph::command::set_property, pack(property, values...));
    }

    /// Sends a sub-packet without waiting, and answers its tag; nothing when the ring is full.
    std::optional<std::uint16_t> post(const Service& service, ZephPacketKind kind,
                                      std::uint16_t code, const Bytes& payload);
    Response await(std::uint16_t tag);

    // --- reports ---
    void listen(std::function<void(const Report&)> listener) { listener_ = std::move(listener); }
    /// Lets so many microseconds pass. False when the firmware stops.
    bool pass(std::uint64_t microseconds);
    /// A host that is busy leaves reports in their rings until it reads again.
    void set_reading(bool reads);

    // --- sleep ---
    /// Stops every endpoint, and tells the kernel.
    bool sleep(KorvoHost::Power state = KorvoHost::Power::sleep_8);
    /// The doorbells since the host fell asleep: each is a request to wake up.
    const std::vector<Doorbell>& wake_requests() const { return wake_requests_; }
    /// What has been kept for the host arrives meanwhile.
    bool wake();

  private:
    void take(Endpoint& endpoint, zeph::Message message);
    void tell(const Endpoint& endpoint, zeph::MessageType type, std::uint64_t value = 0);
    bool set_running(bool runs);
    void drain(Endpoint& endpoint);
    void take_packet(const Endpoint& endpoint, const Ring::Entry& entry, bool wasStored);
    Response ask(std::string_view service, ZephPacketKind kind, std::uint16_t code,
                 const Bytes& payload);

    Coprocessor& coprocessor_;
    KorvoHost& host_;
    std::deque<Endpoint> endpoints_;
    std::deque<Service> services_;
    std::function<void(const Report&)> listener_ = [](const Report&) {};
    std::vector<std::pair<std::uint16_t, Response>> responses_; ///< that nobody has awaited yet
    std::vector<Doorbell> wake_requests_;
    std::uint16_t tag_ = 0;
    bool is_asleep_ = false, reads_ = true;
};

/// A sensor's state text, as characters.
std::string state_text(std::span<const std::byte> items);

} // namespace chip::hub
