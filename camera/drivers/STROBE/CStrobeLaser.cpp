/*
 * Gives the projector drivers guarded access to their chip and its supply. Two flags steer it:
 * hasSupply_ keeps the power sequences from running twice in a row, and isCut_ stops register
 * transfers once SupplyCut has succeeded. SupplyOn clears isCut_ and so opens the registers again.
 */
#include "camera/drivers/STROBE/CStrobeLaser.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "pellum/objects/CLogger.h"

#include <utility>

namespace {
constexpr unsigned int patience = 8; ///< ticks for a transfer
constexpr PowerSequence::Step power_down[] = {{8}, {9}, {4}, {3}};
} // namespace

const PowerSequence CStrobeLaser::supplyOff = {power_down, false, 0};

// The power-on sequence is kept by reference, so it has to outlive the driver. The supply counts
// as on from the start, so SupplyOn runs the sequence only after a SupplyOff.
CStrobeLaser::CStrobeLaser(const char* name, CObject* parent, CSMBusController* hIO, u8 address,
                           eFlashLEDType type, const PowerSequence& on)
    : CStrobeDriver(name, parent, nullptr, hIO, address), address_(address), supplyOn_(on) {
    ledType_ = type;
    powerOn_ = true;
}

void CStrobeLaser::ReportDark(Level level) {
    // Powering down needs no permission, so it is never reported as denied.
    if (level != powerDown && !IsAllowedOn())
        PELLUM_ERROR(debugLevel_, "%s: PROJECTOR ON DENIED.\n", NameGet());
    else if (WDTExpired())
        PELLUM_ERROR(debugLevel_, "%s: PROJECTOR WDT EXPIRED.\n", NameGet());
    else
        PELLUM_MESSAGE(debugLevel_, "PROJECTOR Standby. %d @%llu\n", level, Now());
}

unsigned long long CStrobeLaser::Now() { return IspTimeCodeGet(); }

// --- registers -----------------------------------------------------------------------------------

bool CStrobeLaser::Read(u8 reg, std::span<u8> bytes) const {
    return !isCut_ &&
           ioCtrl_->Read(address_, &reg, 1, bytes.data(), bytes.size(), patience) == SMB_OK;
}

std::optional<std::uint8_t> CStrobeLaser::Read(u8 reg) const {
    u8 value = 0;
    // An empty answer means failure, so a register that holds 0 can be told from one that wasn't
    // read.
    return Read(reg, {&value, 1}) ? std::optional(value) : std::nullopt;
}

bool CStrobeLaser::Write(u8 reg, u8 value) const {
    return !isCut_ && ioCtrl_->Write(address_, &reg, 1, &value, 1, patience) == SMB_OK;
}

// --- the supply ----------------------------------------------------------------------------------

void CStrobeLaser::SupplyOn() {
    if (!hasSupply_) supplyOn_.Run(&powerRailMap_);
    hasSupply_ = true;
    isCut_ = false;
}

void CStrobeLaser::SupplyOff() {
    if (std::exchange(hasSupply_, false)) supplyOff.Run(&powerRailMap_);
}

bool CStrobeLaser::SupplyCut() {
    if (isCut_) return true;
    PELLUM_ERROR(debugLevel_, "%s: the laser doesn't obey\n", NameGet());
    CPowerSupply* const supply = CPowerSupply::Instance();
    if (supply == nullptr || ledType_ != FLASH_LED_TYPE_PROJECTOR) return false;
    // A failed cut leaves isCut_ false, so the chip can still be reached and the cut tried again.
    return isCut_ = supply->ProjectorCut();
}
