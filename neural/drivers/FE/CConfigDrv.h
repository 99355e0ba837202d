#pragma once
// The configuration block: the time code, and a registry for its interrupt sources. This generation
// has no such source wired, so the registry starts without records.

#include "neural/common/misc/resources.h"
#include "neural/drivers/CDeviceDriver.h"

class CConfigDrv : public CDeviceDriver {
  public:
    using Callback = void (*)(void* argument);

    /// Built at its first use; without a parent, under the root.
    static CConfigDrv* Instance(CObject* parent = nullptr);
    ~CConfigDrv() override;

    virtual void ServiceRoutine(unsigned line) = 0;
    /// Serves source 0 only. Answers the registration's id, 0 when no record is free.
    virtual std::uint32_t InterruptRegister(unsigned source, Callback callback, void* argument);
    virtual void InterruptUnregister(std::uint32_t id); ///< ignores an unknown one
    virtual void TimeCodeGet(std::uint32_t* low, std::uint32_t* high) const = 0;
    virtual std::uint32_t IspTimestampFrequency() const = 0;
    virtual std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks) const = 0;

    static CConfigDrv* instance;

  protected:
    struct Registration {
        std::uint32_t id;
        Callback callback;
        void* argument;
        Registration* next;
    };
    using CDeviceDriver::CDeviceDriver;

    neural::Mutex mutex_;
    Registration* free_ = nullptr;
    Registration* used_ = nullptr;
    std::uint32_t registered_ = 0;
};

/// Builds the driver of this hardware generation; null without memory.
CConfigDrv* CConfigDrvHxInit(CObject* parent);
