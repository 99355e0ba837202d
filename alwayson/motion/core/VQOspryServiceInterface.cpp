/*
 * Finds a sensor's service, registers for its data and sets its properties on the loop that
 * registered. setProperty stores the wanted value under a lock, then calls apply directly when it
 * is on that loop, or signals the source that runs it there. The free functions turn reports into
 * samples and look up the compass's limit.
 */
#include "alwayson/motion/core/VQOspryServiceInterface.h"

#include "alwayson/motion/core/log.h"

#include <utility>

bool VQOspryServiceInterface::findService(VQUsage usage) {
    if (OSPRY_service_find(usage.page, usage.usage, &fService)) return true;
    VQ_log("OSPRY_service_find(%u, %u) failed.", usage.page, usage.usage);
    return false;
}

bool VQOspryServiceInterface::connect(VQUsage usage, void* refcon, OSPRYDataCallback callback) {
    if (!findService(usage)) return false;
    if (const OSPRYResult result =
            OSPRY_service_register_data_callback(fService, callback, refcon, this)) {
        VQ_log("OSPRY_service_register_data_callback() = %d.", result);
        return false;
    }
    fSource.init<&VQOspryServiceInterface::apply>(this);
    RunLoop::current()->addEventSource(&fSource);
    return true;
}

void VQOspryServiceInterface::setProperty(std::uint32_t id, std::uint32_t value) {
    // Before a successful connect there is no loop to apply the value on, so it is dropped.
    if (!fSource.workloop) return;
    {
        const kor_lock_guard guard(fLock);
        // A later value replaces one that is still waiting. The id must be among the settable
        // ones, as its position there is the slot.
        fWanted[std::ranges::find(settable, id) - settable] = value;
    }
    if (RunLoop::current() == fSource.workloop) return apply();
    fSource.signal();
}

void VQOspryServiceInterface::apply() {
    // A locked sensor refuses everything, and doesn't tell when that ends.
    if (getProperty<std::uint32_t>(zeph::property::locked) != 0)
        return fSource.arm(vq::one_second, 0);
    const auto handle = reinterpret_cast<std::uintptr_t>(fService);
    for (std::size_t i = 0; i < std::size(settable); ++i) {
        // Each value is taken under the lock but set outside it, so other threads don't wait for
        // the sensor. A value that arrives meanwhile goes into the emptied slot.
        const auto value = [&] {
            const kor_lock_guard guard(fLock);
            return std::exchange(fWanted[i], std::nullopt);
        }();
        if (!value) continue;
        VQ_log_detail("SENSOR,Generic,VQOspryServiceInterface{%x} setProperty %d = %d", handle,
                      settable[i], *value);
        const OSPRYResult result =
            OSPRY_service_set_property(fService, settable[i], &*value, sizeof *value, this);
        if (result != OSPRY_OK)
            VQ_log("OSPRY_service_set_property(%x, %d, ...) = %d.", handle, settable[i], result);
    }
    // Also reached when setting a property failed: it means that the values were tried.
    if (whenApplied) whenApplied->signal();
}

void VQOspryServiceInterface::get(std::uint32_t id, void* value, std::size_t size) {
    if (!fService) return;
    if (const OSPRYResult result = OSPRY_service_get_property(fService, id, value, &size, this))
        VQ_log("OSPRY_service_get_property(%x, %d, ...) = %d.",
               reinterpret_cast<std::uintptr_t>(fService), id, result);
}

namespace {

// The lower 16 bits are the fraction: 98304 becomes 1.5.
constexpr float from_fixed(std::int32_t value) { return static_cast<float>(value) * 0x1p-16f; }

std::optional<zeph::AxisSample> axes_of(const OSPRYReport& report, std::uint16_t type) {
    if (report.header->type != type) return std::nullopt;
    const auto axes = OSPRYRequest{.data = report.payload}.read<zeph::AxisSample>();
    return axes.index == axes.sample ? std::optional(axes) : std::nullopt;
}

VQVector vector_of(const zeph::AxisSample& axes) {
    return {from_fixed(axes.x), from_fixed(axes.y), from_fixed(axes.z)};
}

} // namespace

std::optional<VQSample> VQ_sample_of(const OSPRYReport& report, std::uint16_t type) {
    const auto axes = axes_of(report, type);
    if (!axes) return std::nullopt;
    return VQSample{vector_of(*axes), report.header->timestamp};
}

std::optional<VQGyroSample> VQ_gyro_sample_of(const OSPRYReport& report) {
    const auto axes = axes_of(report, zeph::report::rotation);
    if (!axes) return std::nullopt;
    return VQGyroSample{vector_of(*axes), from_fixed(axes->temperature), report.header->timestamp};
}

float VQ_compass_limit() {
    constexpr std::uint32_t wide_range = 216;
    static constinit float limit = 0;
    // 0 means not asked yet. Either answer is above 0, so the sensor is asked once; a failed
    // search or read also settles on 2400.
    if (VQOspryServiceInterface compass; limit == 0)
        limit = compass.findService(VQ_compass) && compass.getProperty<std::uint8_t>(wide_range)
                    ? 4800
                    : 2400;
    return limit;
}
