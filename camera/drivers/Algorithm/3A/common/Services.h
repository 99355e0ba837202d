#pragma once
// All that the cores want to know of the world beside a frame: time, the board, the sensor's tuning
// and the camera's services. As it stands here it is a world in which no service exists; the
// firmware and the tests override what they have.

#include "camera/drivers/Algorithm/3A/common/arithmetic.h"
#include "camera/records/motion.h"
#include "camera/records/proc_window.h"

#include <array>
#include <optional>

struct sMetaData;

namespace aaa {

/// What the body detector last found. Rectangles are fractions of its input.
struct BodyRegion {
    u32 frame = 0, count = 0;
    u32 orientation = 0;               ///< quarter turns
    sFloatRect rectA = {}, rectB = {}; ///< the person, and a part of it
    bool valid = false;
};

struct StageConfidence {
    float confidence; ///< that the scene is a lit stage, 0 to 1
    bool fresh;       ///< nobody has asked since the classifier reported
};

/// The weights of red, green and blue in the luma that focus looks at, with 14 fraction bits.
using BayerToLuma = std::array<s16, 3>;

class Services {
  public:
    virtual ~Services() = default;

    virtual u64 time_code() const { return 0; }
    /// Takes an interval between two time codes.
    virtual u32 microseconds(u64 time_codes) const { return u32(time_codes / 6); }
    virtual u32 board() const { return 0; }
    /// A bit for each channel that runs in step with others.
    virtual u32 sync_mask() const { return 0; }

    // --- the tuning of the sensor with this identifier, or of the frame's ---
    virtual std::optional<BayerToLuma> bayer_to_luma(u32 /*sensor*/) const { return {}; }
    virtual void set_bayer_to_luma(u32 /*sensor*/, BayerToLuma) {}
    virtual bool slow_sync_supported(const sMetaData&) const { return false; }

    // --- the newest that the services have ---
    virtual std::optional<_sVector3d> gravity() const { return {}; }
    virtual std::optional<BodyRegion> body(u8 /*channel*/) const { return {}; }
    virtual std::optional<StageConfidence> stage_confidence(u8 /*channel*/) { return {}; }

    // --- a frame's geometry ---
    virtual sRectSize output_size(u8 /*channel*/, eProcWindowSize, u32 /*frame*/) const {
        return {};
    }
    virtual sBTRect crop(u8 /*channel*/, eProcWindowCrop, u32 /*frame*/) const { return {}; }
    virtual sBTRect map(u8 /*channel*/, eProcWindowDomain /*from*/, eProcWindowDomain /*to*/,
                        const sBTRect& rect, u32 /*frame*/) const {
        return rect;
    }
};

/// The camera's own, from the library camera_3a_services. Any task may call.
Services& firmware_services();

} // namespace aaa
