#pragma once
// Fetches samples of motion from the always-on processor and hands them out.

#include "camera/drivers/CAPACITY/AlwaysOnBus.h"
#include "camera/standins/StandIn.h"
#include "pellum/filters/CFilter.h"

enum eCMotionCaptureOutput : std::uint32_t {
    CMOTIONCAPTURE_OUTPUT_0,
    CMOTIONCAPTURE_OUTPUT_1,
    CMOTIONCAPTURE_OUTPUT_2,
    CMOTIONCAPTURE_OUTPUT_3,
    CMOTIONCAPTURE_OUTPUT_LC0,
    CMOTIONCAPTURE_OUTPUT_LC1,
    CMOTIONCAPTURE_OUTPUT_LC2,
    CMOTIONCAPTURE_OUTPUT_LC3,
};
enum eCMotionCapturePool : std::uint32_t {
    CMOTIONCAPTURE_POOL_FRAME,
};

class CMotionCaptureZeph final : public camera::StandIn<CFilter>, public AlwaysOnBus {
  public:
    CMotionCaptureZeph(const char* name, CObject* parent, int priority, std::size_t outputs,
                       bool writerInit);

    // The stand-in has no link, so these fail.
    int SendI2CReadMsgToZeph(std::uint32_t, std::uint8_t, std::uint8_t, std::uint16_t, std::uint8_t,
                             std::uint8_t*) override {
        return -1;
    }
    int SendI2CWriteMsgToZeph(std::uint32_t, std::uint8_t, std::uint8_t, std::uint16_t,
                              std::uint8_t, const std::uint8_t*) override {
        return -1;
    }
};
