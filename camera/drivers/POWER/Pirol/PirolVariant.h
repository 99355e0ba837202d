#pragma once
// What the later boards with the Pirol chip have in common: their resets are general pins, and the
// 3.3 V of the wide camera and the projector come in one of three ways.

#include "camera/drivers/POWER/Pirol/CPowerSupplyPirol.h"

class PirolVariant : public CPowerSupplyPirol {
  public:
    std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t, std::uint64_t,
                            std::uint64_t) override;

  protected:
    enum class Mode3V3 : std::uint32_t {
        regulator, ///< the wide camera has ldo_20; the projector shares ldo_21 with it
        switched,  ///< the wide camera has wide_switch
        separate,  ///< likewise, and the projector has ldo_20 to itself
    };
    /// The groups whose times are kept.
    static constexpr std::uint32_t timedGroups = POWER_GROUPS_ALL & ~POWER_GROUP_TELE;

    /// `facts` is the format that prints the strap and three boot arguments.
    PirolVariant(const char* name, CObject* parent, CSMBusController* bus, const char* facts,
                 const char* sharedWarning);

    void AuxiliaryOn();
    /// After a group has gone off: the 3.3 V that nobody needs any more.
    void UnusedOff();

    Mode3V3 mode_;
};
