#pragma once
// Shares the blocks that work at a sensor's pace among the cameras.

#include <cstdint>

enum eStatsMode : std::uint32_t { STATS_MODE_OTF, STATS_MODE_M2M };

class CIspRTResourceManager {
  public:
    virtual ~CIspRTResourceManager() = default;
    /// Meanwhile it has no say.
    bool IsBypassed() const { return bypassed_; }
    virtual eStatsMode StatsModeGet(unsigned int block) const = 0;

    static inline CIspRTResourceManager* instance = nullptr;

  protected:
    bool bypassed_ = false;
};
