#pragma once
// A voice coil whose limits follow gravity, so that the lens touches neither end however the camera
// is held. Near the ends it creeps: a move has to be repeated until it has arrived.

#include "camera/drivers/FOCUS/CAutoFocusOpenLoop.h"

class CAutoFocusGravity : public CAutoFocusOpenLoop {
  public:
    struct Row {
        focus::Chip chip;
        bool announced = false; ///< its probe prints a line
    };

    void SessionBegin() override;
    int Info() const override;
    int MoveToPosition(unsigned short position) override;
    using CAutoFocusDevice::MoveToPosition;
    int FocusLimitsSet(unsigned short min, unsigned short max) override;
    /// Without a margin for gravity.
    int NativeFocusLimitsSet(unsigned short min, unsigned short max) override;
    /// `z` is in g, along the optical axis. With `apply` a lens beyond the new limits moves.
    int UpdateZGravity(float z, bool apply) override;
    /// The whole ramp, in one call.
    bool InfinityToStandby(unsigned int* delay) override;
    bool StandbyToInfinity(unsigned int* delay) override;

    unsigned short applyAFDACLimits(unsigned short code) const;
    int MoveToDac(unsigned short code);
    /// Plans the next step towards a position.
    void SoftwareSlewRateControl(unsigned short position);

  protected:
    struct Family {
        int reg;
        std::uint16_t bits;               ///< around the code
        std::uint32_t downDelay, upDelay; ///< ns
        const char* moveText;
    };

    CAutoFocusGravity(const char* name, CObject* parent, CSMBusController* ioCtrl, const Row& row,
                      const Family& family);
    virtual void ChipInfo() const {}

    std::uint16_t parkCode_ = 0;

  private:
    const Family& family_;
    std::uint16_t dacMargin_ = 0;
    std::uint16_t dacLimitMin_ = 0, dacLimitMax_ = 0; ///< for this gravity
    std::optional<float> lastGravityZ_;
    bool isParking_ = false; ///< while the ramp sleeps, others may tell of the device's motion
};

class CAutoFocusAD5816Family final : public CAutoFocusGravity {
  public:
    CAutoFocusAD5816Family(const char* name, CObject* parent, CSMBusController* ioCtrl,
                           const Row& row);
    int Reset() override;

  private:
    static constexpr Family family = {0x03, 0, 800'000, 30'000'000,
                                      "CAutoFocusAD5816: moved to position %d, code2Write=0x%x"};

    int Park() override;

    bool early_; ///< a revision up to 5
};

class CAutoFocusROHM64290 final : public CAutoFocusGravity {
  public:
    CAutoFocusROHM64290(const char* name, CObject* parent, CSMBusController* ioCtrl,
                        const Row& row);
    ~CAutoFocusROHM64290() override { Standby(true); }
    int FocusISRCEnableSet(bool enable) override;

  private:
    static constexpr Family family = {focus::no_register, 0xC400, 1'000'000, 1'000'000,
                                      "CAutoFocusROHM64290: moved to position %d"};

    int Wake() override;
    int Park() override;
    void ChipInfo() const override;

    bool enableISRC_ = true; ///< the chip's own damping
};
