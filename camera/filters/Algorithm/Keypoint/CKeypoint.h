#pragma once
// What key-point filters have in common: the buffers in which they send their settings.

#include "camera/bases/HeldBuffer.h"
#include "camera/records/faces/detection.h"
#include "pellum/filters/CMultiFilter.h"

enum eCKeypointOutput : std::uint32_t {
    CKEYPOINT_OUTPUT,
};
enum eCKeypointPool : std::uint32_t {
    CKEYPOINT_POOL_0,
};

inline constexpr std::size_t CKEYPOINT_CHANNEL_TOT = 4;

class CKeypoint : public CMultiFilter {
  public:
    CKeypoint(const char* name, CObject* parent, int priority, std::size_t channels);

  protected:
    /// From the channel's pool, without waiting. False: there is none.
    bool RequestOutputBuffer(std::size_t channel);
    void ReleaseOutputBuffer() { output_.Release(); }

    HeldBuffer output_;
    sKeypointSetting* pSetting = nullptr; ///< in that buffer
};
