#pragma once
// The I2C buses of the always-on processor, which carries transfers out on request. The filter that
// has the link to it, CMotionCaptureZeph, provides them.

#include <cstdint>

class AlwaysOnBus {
  public:
    static inline AlwaysOnBus* instance = nullptr;

    // Both wait for the answer. Below 0: failed.
    virtual int SendI2CReadMsgToZeph(std::uint32_t selector, std::uint8_t secondSelector,
                                     std::uint8_t device, std::uint16_t reg, std::uint8_t count,
                                     std::uint8_t* data) = 0;
    virtual int SendI2CWriteMsgToZeph(std::uint32_t selector, std::uint8_t secondSelector,
                                      std::uint8_t device, std::uint16_t reg, std::uint8_t count,
                                      const std::uint8_t* data) = 0;

  protected:
    AlwaysOnBus() { instance = this; }
    ~AlwaysOnBus() {
        if (instance == this) instance = nullptr;
    }
};
