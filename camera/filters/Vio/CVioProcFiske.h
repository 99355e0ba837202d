#pragma once
// Finds the features from which the host tracks how the device moves.

#include "camera/records/channels.h"
#include "camera/standins/StandIn.h"
#include "camera/standins/TakesProperties.h"
#include "pellum/filters/CMultiFilter.h"

enum eVioOutputPin : std::uint32_t {
    VIO_OUTPUT_PIN_0,
};

class CVioProcFiske final : public camera::StandIn<CMultiFilter>,
                            public camera::TakesProperties<CVioProcFiske> {
  public:
    CVioProcFiske(const char* name, CObject* parent, int priority, std::uint32_t word,
                  std::size_t channels);

    // On the caller's task.
    void SetEnable(std::size_t ch, std::uint32_t enable) { enable_[ch] = enable; }
    std::uint32_t GetEnable(std::size_t ch) const { return enable_[ch]; }

  private:
    std::uint32_t enable_[ISP_CAMERA_CHANNEL_TOT] = {};
};
