// The chip itself: probe, supplies, start-up and health.

#include "camera/drivers/FOCUS/CAutoFocusAD5844.h"

#include "arch/big_endian.h"
#include "camera/common/SysUtil.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/FOCUS/position/chips.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

namespace {

using focus::word;
namespace regs = focus::ad584x;

// Hall trims sit in 0x0A here, and the stabiliser is marked as having contact stops.
constexpr CAutoFocusAD584x::Row ad5844 = {.chip = {.driver = "CAutoFocusAD5844",
                                                   .id = 0x5844,
                                                   .hallTrims = 0x0A,
                                                   .streamBytes = 14,
                                                   .landingControl = 1,
                                                   .stabiliser = {.hasContactStops = true}},
                                          .registers = regs::ad5844,
                                          .position = focus::ad5844_position,
                                          .afeGain = 0x06E4};

void switch_supply(const sPowerRailInfo& rails, bool on) {
    constexpr std::size_t enable = 5;
    const std::uint16_t gpio = rails.gpio[enable];
    // Boards without an enable pin leave here, before the board services are needed, so for them a
    // call does nothing.
    if (gpio == sPowerRailInfo::absent) return;
    PELLUM_CHECK_TEXT(PRE, "CSystemConfigurator::Instance()", CBoardServices::Instance() != nullptr,
                      return );
    CBoardServices::Instance()->GpioSet(gpio, on);
    // Only switching on waits, as the probe in IsAttached() talks to the chip straight afterwards.
    if (on) ISP_delay(0, 1);
}

/// What counts for a module that has said nothing yet.
sOisCalData ad5844_stabiliser() {
    sOisCalData it = {};
    // The swap flag makes SwapsHall() true until calibration data says otherwise, so the first
    // reset already sets the chip up that way.
    it.flags = OIS_CAL_HALL_SWAP | 1 << 2;
    it.autofocusDampingGel = 1;
    it.signHx[0] = 1;
    it.signHx[1] = -1;
    return it;
}

/// The readers of early modules leave it at 0, which is a controller for the plain loop.
int further_controller(std::uint32_t version) {
    // Turns 0 into the constant for no controller and passes other versions through: 3 stays 3.
    return version != 0 ? static_cast<int>(version) : CAutoFocusDevice::noApsController;
}

} // namespace

CAutoFocusDevice* CAutoFocusAD5844::IsAttached(CSMBusController* ioCtrl, const char* name,
                                               CObject* parent, const sCImageSensorInfo* sensorInfo,
                                               unsigned long channel) {
    PELLUM_CHECK(ASSERT, sensorInfo != nullptr);
    sPowerRailInfo rails;
    const void* descriptor = nullptr;
    CPowerSupply* const supply = CPowerSupply::Instance();
    // A nonzero answer is what allows the descriptor to be mapped to pins.
    if (supply != nullptr && supply->GetPowerRail(channel, POWER_RAIL_FOCUS, &descriptor) != 0)
        supply->PowerRailMapping(descriptor, &rails);
    // The chip can't answer without its supply, so this comes before Find(). If nothing answers,
    // the supply is switched off again before leaving.
    switch_supply(rails, true);
    const std::uint8_t address = Find(ioCtrl, ad5844, nullptr, nullptr);
    if (address == 0) {
        switch_supply(rails, false);
        return nullptr;
    }
    CAutoFocusDevice* const hFocus =
        pellum::create<CAutoFocusAD5844>("hFocus != 0", name, parent, ioCtrl, address);
    // The exclamation mark is the only difference in the log between the usual address and
    // another.
    CLogger::Print(address == regs::usual_address ? "%s: %s AD5844 succeed!\n"
                                                  : "%s: %s AD5844 succeed\n",
                   name, __func__);
    // The constructor isn't given the channel or the rails, so both are handed over once the
    // object exists. The reset in the constructor runs on the supply switched on above.
    hFocus->AuxHandleSet(channel);
    hFocus->PowerRailUpdate(&rails);
    return hFocus;
}

CAutoFocusAD5844::CAutoFocusAD5844(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                   std::uint8_t address)
    : CAutoFocusAD584x(name, parent, ioCtrl, address, ad5844) {
    // Set ahead of the reset below, so that they already hold for it.
    oisBiasOn_ = apsBiasOn_ = true;
    apsControl.endStopGravityTracking = true;
    // Has to come before the reset, as ControlRegSet() takes the swap flag from it.
    oisData_ = ad5844_stabiliser();
    if (CAutoFocusAD5844::Reset() != 0) PELLUM_ERROR(debugLevel_, "%s: Init failed\n", NameGet());
}

void CAutoFocusAD5844::PowerOn() { switch_supply(powerRailMap_, true); }

void CAutoFocusAD5844::PowerOff() { switch_supply(powerRailMap_, false); }

// A restart brings the settings back from this object. The Hall trims, the filters of the inner
// loops and the loop states are dealt with whether or not there was one.
int CAutoFocusAD5844::Reset() {
    static constexpr focus::Write startUp[] = {word(regs::loops::status, 0x0000).awaited(),
                                               word(regs::ois_x, 0x1000).awaited(),
                                               word(regs::ois_y, 0x0000).awaited(),
                                               word(regs::focus_drive, 0x1000).awaited(),
                                               word(0x0E, 0x0A02).awaited(),
                                               word(0x0F, 0x040F).awaited(),
                                               word(0x10, 0x0018).awaited(),
                                               word(0x13, 0x75D5).awaited(),
                                               word(0x16, 0x73E5).awaited(),
                                               word(0x19, 0x0111).awaited()};
    if (Restart()) {
        const regs::Registers& it = regs::ad5844;
        ControlRegSet();
        // Follows ControlRegSet() and writes the same three drive registers, so these values
        // replace the drives that were just restored.
        Send(startUp);
        Send(word(it.ois_bias, oisBiasReg_).queued());
        Send(word(it.aps_current, apsCurrentBiasReg_).queued());
        Send(word(it.afe_gain, afeGainReg_).queued());
        Send(word(it.afe_offset, afeOffsetReg_).queued());
        if (arcEnabled_) Send(word(it.ringing, arcRegister_).queued());
    }
    Send(HallTrims(chip_.hallTrims));
    InitInnerLoop();
    pellum::port::sleep(1);
    // Both loops count as disabled and open from here on, so a caller who had them closed must
    // enable and close them again.
    for (Loop* const loop : {&focusLoop_, &oisLoop_})
        loop->enabled = loop->closed = false;
    // What was sent before no longer tells what the registers hold.
    sentDrives_.reset();
    return FinishReset();
}

int CAutoFocusAD5844::ControlRegSet() {
    // Matches the switches word below: 0x57FF has bits 0 and 1 set, which are the openSwitch bits
    // of the two loops.
    focusLoop_.closed = oisLoop_.closed = false;
    // Bit 15 carries the swap of the Hall axes, so the word is 0xD7FF with it and 0x57FF without.
    Send(word(regs::loops::switches, 0x57FFu | (SwapsHall() ? 1u << 15 : 0u)).queued());
    // The drives last in force are written before the control register, so that the outputs have
    // their values when that takes effect.
    Send(word(regs::focus_drive, FocusWord(lastCode_)).queued());
    Send(word(regs::ois_x, StabiliserWord(drives_.x)).queued());
    // Keeps 11 bits, which turns -1 into 0x07FF.
    Send(word(regs::ois_y, drives_.y & 0x7FFu));
    // The two values differ in bit 9 alone, which turns the thermal shutdown on.
    const std::uint16_t value =
        WithoutSupplies(thermalShutdownEnable_ ? std::uint16_t{0x07BF} : std::uint16_t{0x05BF});
    Send(word(regs::control, value).awaited());
    CLogger::Print("%s: %s Sending control reg\n", NameGet(), __func__);
    return 0;
}

// Sends the start word and then checks that the chip has come up, with a pause after each check
// that fails. Gives 0 when it is active and 1 when both checks fail.
int CAutoFocusAD5844::Start() {
    constexpr unsigned tries = 2;
    // A dummy bus has no chip to wake, so it counts as started.
    if (smbusCtrl_->IsDummy()) return 0;
    Send(word(regs::start, 0x00E3));
    for (unsigned i = 0; i < tries; ++i, pellum::port::sleep(1))
        if (IsDeviceActive()) {
            // The count is of the checks that failed before: a chip active at once logs 0.
            PELLUM_MESSAGE(debugLevel_, "%s: %s AD5844 device active after %u tries\n", NameGet(),
                           __func__, i);
            return 0;
        }
    CLogger::Print("%s: %s AD5844 device inactive after %u tries\n", NameGet(), __func__, tries);
    return 1;
}

bool CAutoFocusAD5844::IsDeviceActive() {
    const auto control = focus::read(*smbusCtrl_, MainAddress(), regs::control, 2);
    if (!control) CLogger::Print("%s: %s I2C read failed\n", NameGet(), __func__);
    // Only the low 13 bits count: 0x05BF is active, 0xE000 is not. A failed read becomes 0 and so
    // looks like an inactive chip.
    return (control.value_or(0) & 0x1FFF) != 0;
}

bool CAutoFocusAD5844::GetThermalShutdownStatus() {
    const auto status = Read(regs::loops::status);
    // A failed read gives false too, so false doesn't prove that no shutdown took place.
    if (!status) return false;
    CLogger::Print("%s: %s Status %#04x\n", NameGet(), __func__, *status);
    // Bit 6 is the answer: 0x0040 gives true.
    return (*status >> 6 & 1) != 0;
}

float CAutoFocusAD5844::GetLensTemperture() {
    // The low half of byte 7 goes above byte 8 to make 12 bits; the high half is ignored. Bytes
    // 0x06 and 0xB0 give 1712, and (1712 - 1569) / 5.72 is 25. Nothing is read from the chip here,
    // so the result is as old as frame_.
    const int code = (frame_[7] & 0x0F) << 8 | frame_[8];
    return static_cast<float>(code - 1569) / 5.72f;
}

int CAutoFocusAD5844::ApsControllerGet() {
    // Passed on as stored: unlike the two below, a version of 0 stays 0.
    return static_cast<int>(model_.Data().ApsControllerVersion);
}
int CAutoFocusAD5844::ApsInnerLoopControllerGet() {
    return further_controller(model_.Data().ApsControllerVersionIL);
}
int CAutoFocusAD5844::ApsGcolControllerGet() {
    return further_controller(model_.Data().ApsControllerVersionParvo);
}
int CAutoFocusAD5844::OisControllerVersionGet() {
    // Comes from the stabiliser's data, not from the position model's, and is passed on unchanged,
    // as is the next one.
    return static_cast<int>(oisData_.controllerVersion);
}
int CAutoFocusAD5844::OisControllerVersionILGet() {
    return static_cast<int>(oisData_.controllerVersionIL);
}
