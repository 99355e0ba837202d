#pragma once
// What the provider keeps for one device-motion service. Guarded by the provider's lock.

#include "alwayson/OSPRY/core/request.h"
#include "alwayson/motion/attitude/VQCourseFilter.h"

#include <utility>

class VQOspryDMProviderClient {
  public:
    static inline constinit VQOspryDMProviderClient* first = nullptr;
    VQOspryDMProviderClient* const next = std::exchange(first, this);

    virtual void publishSample(OSPRYBytes sample, std::uint64_t time) = 0;

    const bool usesCompass, usesCourse;
    bool takesVisionBias = false;
    bool requested = false; ///< the host wants reports, for which the gyroscope runs all the time

    /// Exists while the service is attached.
    struct Attachment {
        VQCourseFilter filter;
        std::uint16_t flags = 0; ///< of vq::status
        float visionBias = 0;

        bool inCourseMode = false, hasNewCalibration = false, hasHeldCourse = false;
        struct Course {
            float angle, accuracy;
        };
        std::optional<Course> course{};
        std::uint64_t courseTime = 0, courseUsedAt = 0;

        void mark(std::uint16_t flag, bool holds = true) {
            flags = static_cast<std::uint16_t>(holds ? flags | flag : flags & ~flag);
        }
    };
    std::optional<Attachment> attached;

  protected:
    VQOspryDMProviderClient(bool compass, bool course) : usesCompass(compass), usesCourse(course) {}
    ~VQOspryDMProviderClient() = default;
};
