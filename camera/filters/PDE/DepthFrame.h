#pragma once
// What a use case works on: a frame's buffers as they have arrived, and the buffers that get its
// depth.

#include "camera/bases/HeldBuffer.h"
#include "camera/records/frame_info.h"
#include "camera/records/host/metadata.h"
#include "camera/records/metadata.h"

#include <array>
#include <span>

enum eCPDEUseCase : std::uint32_t {
    CPDEPROC_UC_TARSA = 0, ///< the projector's dots
    CPDEPROC_UC_SDOF = 1,  ///< the two rear cameras
    CPDEPROC_UC_FRONT_STEREO = 2,
    CPDEPROC_UC_SPLIT_PD = 3, ///< not with this engine
    CPDEPROC_UC_TOT = 4
};

/// A message of buffers. Whoever has it, has a reference to each.
struct DepthFrame {
    static constexpr std::size_t MAX_REF = 10;
    enum Place : std::size_t { IMAGE, METADATA, HOST_METADATA, HOST_DEPTH };

    std::size_t pin = 0, channel = 0;
    std::size_t count = 0;
    std::array<HeldBuffer, MAX_REF> inputRefs;
    sFrameExtraInfo info = {};
    bool isWatched = false; ///< its dots have told already whether something is too close

    CBuffer* image() const { return inputRefs[IMAGE].get(); }
    /// Null where there is none, as for the next.
    const sMetaData* meta() const { return inputRefs[METADATA].as<sMetaData>(); }
    HostBlock host() const { return HostBlock(inputRefs[HOST_METADATA].get()); }
    std::uint32_t syncTag() const { return meta() != nullptr ? meta()->syncTag.tag : 0; }

    explicit operator bool() const { return count != 0; }
};

/// The buffers for a frame's results. Any may be missing.
struct DepthOutputs {
    enum Slot : std::size_t { DX, DY, GMS, NORMALISED, DEPTH, SLOTS };

    std::array<HeldBuffer, SLOTS> outBuf;
    HeldBuffer sinkHostMeta; ///< the host's block that goes to the sink with them
    HeldBuffer outBufKvz, outBuf6, outBuf9;
    HeldBuffer gmsPointsBuf; ///< the rear pair's matches, which the filter itself looks at
    /// The projector's disparities have the unit and the view of the front pair's.
    bool isLikePair = false;
};

/// What the host wants of a use case.
struct DepthRequest {
    enum Option : std::uint32_t { AS_COLOR = 1 << 0, HALF_FLOAT = 1 << 1, CTM = 1 << 2 };

    bool configured = false;
    std::uint16_t width = 0, height = 0;
    std::uint32_t options = 0;
    bool hasMap = false; ///< whose size that is; otherwise it is that of the disparities

    bool operator==(const DepthRequest&) const = default;
};
