#pragma once
// Detects and tracks what is in the scene.

#include "camera/standins/StandIn.h"
#include "camera/standins/TakesProperties.h"
#include "pellum/filters/CMultiFilter.h"

class CAICamProcKesto1 final : public camera::StandIn<CMultiFilter>,
                               public camera::TakesProperties<CAICamProcKesto1> {
  public:
    CAICamProcKesto1(const char* name, CObject* parent, int priority, std::uint32_t word,
                     std::size_t channels);

    /// Of a frame's results.
    static std::size_t MetaDataSize() { return 12672; }
};
