#pragma once
// What the actuators without a position sensor share: the probe, the bus, the two states, and the
// answers that follow from a chip's row.
//
// The bus may refuse a write while it is full. The lens then counts as where it was, and whoever
// moves it repeats the step.

#include "camera/devices/CAutoFocusDevice.h"
#include "camera/drivers/FOCUS/chip.h"
#include "pellum/make.h"

#include <algorithm>
#include <optional>

struct sCImageSensorInfo;

class CAutoFocusOpenLoop : public CAutoFocusDevice {
  public:
    static constexpr unsigned short FOCUS_POS_INFINITY = 0, FOCUS_POS_MACRO = 255;

    /// A new driver, if the module admits the row's chip and the chip answers; otherwise null.
    template <class Driver, class Row>
    static CAutoFocusDevice* Attach(const Row& row, CSMBusController* ioCtrl, const char* name,
                                    CObject* parent, const sCImageSensorInfo* sensorInfo) {
        if (!Answers(row.chip, ioCtrl, sensorInfo)) return nullptr;
        CAutoFocusDevice* const hFocus =
            pellum::create<Driver>("hFocus != 0", name, parent, ioCtrl, row);
        return hFocus;
    }

    std::uint64_t IDGet() const override { return chip_.id; }
    void SessionBegin() override { bEnableFocusDACLimiting_ = chip_.dacLimiting; }
    int Standby(bool enter) override;
    unsigned int SettlingTimeGet() override { return chip_.settlingTime; }
    void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                          bool towardInfinity) override;
    unsigned int InfinityToStandbyDelayGet() override;
    unsigned int StandbyToInfinityDelayGet() override { return InfinityToStandbyDelayGet(); }
    int GetNominalEFL() override;
    void GetHyperFocalObjectDistance(int efl, float* nc, int* distance) override;

  protected:
    CAutoFocusOpenLoop(const char* name, CObject* parent, CSMBusController* ioCtrl,
                       const focus::Chip& chip);

    /// What the chip is told on the way out of standby, and into it. A failure leaves it there.
    virtual int Wake() { return 0; }
    virtual int Park() { return 0; }
    bool IsParked() const { return resetStatus_ == parked; }
    /// For a lens that the host lets go of. Meanwhile it has counted as where it was sent, and
    /// nobody sends it there again.
    int GoWhereItWasSent();
    void RequireInfinity() const;

    /// The host chooses positions and limits, but nothing may spill out of a code's bits.
    static std::uint16_t Position(unsigned position) { return std::min(position, 255u); }
    static std::uint16_t Code(unsigned code) { return std::min(code, (1u << dacBits) - 1); }
    std::uint16_t CodeOf(unsigned short position) const;
    void LogMove(unsigned word) const;

    int Send(const focus::Write& write);
    /// The first failure, if there is one.
    int Send(focus::Script script);
    /// One byte.
    std::optional<std::uint16_t> Read(int reg);

    const focus::Chip& chip_;

  private:
    enum : std::uint16_t { parked = 1, active = 2 };

    static bool Answers(const focus::Chip& chip, CSMBusController* ioCtrl,
                        const sCImageSensorInfo* sensorInfo);
};
