#pragma once
// One client of one of the hub's sensors.

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/motion/core/records.h"

struct VQUsage {
    std::uint32_t page, usage;
};
inline constexpr VQUsage VQ_accelerometer{0xff00, 3}, VQ_gyroscope{0xff00, 9},
    VQ_compass{0xff00, 10}, VQ_barometer{0x20, 0x31};

class VQOspryServiceInterface {
  public:
    /// During the hub's start. These log their failures.
    bool findService(VQUsage usage);
    /// The handler takes an OSPRYReport, on the main loop.
    template <auto handler, typename Owner>
    bool registerDataCallback(VQUsage usage, Owner* owner) {
        return connect(usage, owner, [](void* self, const OSPRYReport& report) {
            (static_cast<Owner*>(self)->*handler)(report);
        });
    }
    OSPRYServiceRecord* service() const { return fService; }

    /// On any thread, after registerDataCallback. Sensors keep to the main loop, so from another
    /// thread the value is only passed to it, and a failure is only logged.
    void setProperty(std::uint32_t id, std::uint32_t value);
    /// The interval, in microseconds; 0 stops.
    void setPropertyU32(std::uint32_t value) { setProperty(zeph::property::interval, value); }
    /// Is signalled when values that were passed on have been set.
    RunLoopEventSource* whenApplied = nullptr;

    /// Zeros after a failure.
    template <typename T>
    T getProperty(std::uint32_t id) {
        T value{};
        get(id, &value, sizeof value);
        return value;
    }

  private:
    bool connect(VQUsage usage, void* refcon, OSPRYDataCallback callback);
    void get(std::uint32_t id, void* value, std::size_t size);
    void apply();

    static constexpr std::uint32_t settable[] = {zeph::property::periodic, zeph::property::interval,
                                                 zeph::property::latency};
    OSPRYServiceRecord* fService = nullptr;
    TimerRunLoopEventSource fSource;
    kor_lock fLock{};
    std::optional<std::uint32_t> fWanted[std::size(settable)];
};

/// The report's sample. Nothing when it is of another type, or tells of an event.
std::optional<VQSample> VQ_sample_of(const OSPRYReport& report, std::uint16_t type);
std::optional<VQGyroSample> VQ_gyro_sample_of(const OSPRYReport& report);

/// Where the compass saturates, in microtesla.
float VQ_compass_limit();

/// The HID descriptor of a motion service whose reports have so many bytes.
constexpr std::array<std::uint8_t, 21> VQ_report_descriptor(std::uint8_t usage, std::uint8_t size) {
    return {0x06, 0x0c, 0xff, 0x09, usage, 0xa1, 0x01, 0x85, 0x00, 0x15, 0x00,
            0x26, 0xff, 0x00, 0x75, 0x08,  0x95, size, 0x81, 0x02, 0xc0};
}
