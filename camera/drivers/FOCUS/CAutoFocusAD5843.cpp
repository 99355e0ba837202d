/*
 * Runs a focus and stabiliser chip by handing a table of its traits to the base class and adding
 * what is its own: the register lists of the reset, the start word, and the way each module's lens
 * is turned or bent. The probe creates the driver only when an address answers, and the
 * constructor resets the chip. The start word and the order of the Hall readings depend on the
 * calibration data, so both may change once a module's data has been set.
 */
#include "camera/drivers/FOCUS/CAutoFocusAD5843.h"

#include "camera/drivers/FOCUS/position/chips.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

namespace {

using focus::word;
namespace regs = focus::ad584x;

constexpr CAutoFocusAD584x::Row ad5843 = {.chip = {.driver = "CAutoFocusAD5843",
                                                   .id = 0x5843,
                                                   .hallTrims = 0x07,
                                                   .streamBytes = 6,
                                                   .landingControl = 1},
                                          .registers = regs::ad5843,
                                          .position = focus::ad5843_position,
                                          .afeGain = 0x0900};

} // namespace

CAutoFocusDevice* CAutoFocusAD5843::IsAttached(CSMBusController* ioCtrl, const char* name,
                                               CObject* parent, const sCImageSensorInfo* sensorInfo,
                                               unsigned long) {
    PELLUM_CHECK(ASSERT, sensorInfo != nullptr);
    const std::uint8_t address =
        Find(ioCtrl, ad5843, "Failed to instantiate CAutoFocusAD5843 line %d rcv: %02x %02x !!!!\n",
             "Failed to instantiate CAutoFocusAD5843 for QV line %d rcv: %02x %02x !!!!\n");
    // Address 0 stands for no chip found.
    if (address == 0) return nullptr;
    CAutoFocusDevice* const hFocus =
        pellum::create<CAutoFocusAD5843>("hFocus != 0", name, parent, ioCtrl, address);
    return hFocus;
}

CAutoFocusAD5843::CAutoFocusAD5843(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                   std::uint8_t address)
    : CAutoFocusAD584x(name, parent, ioCtrl, address, ad5843) {
    oisData_ = focus::unmeasured_stabiliser();
    // Called from this body, Bends() reaches the override of this class; from the base class's
    // constructor it could not. It comes before the reset, so the model has its defaults by then.
    stabiliser_.Calibrate(oisData_, Bends());
    if (CAutoFocusAD5843::Reset() != 0) PELLUM_ERROR(debugLevel_, "%s: Init failed\n", NameGet());
    oisBiasOn_ = apsBiasOn_ = true; // from the next reset on
}

int CAutoFocusAD5843::Reset() {
    static constexpr focus::Write sensors[] = {
        word(0x0C, 0x040F).queued(), word(0x07, 0x8080).queued(), word(0x0D, 0x0018).queued(),
        word(0x10, 0x12D5).queued(), word(0x13, 0x11E3).then_wait(2)};
    static constexpr focus::Write drives[] = {
        word(regs::control, 0x05BF).queued(),     word(0x16, 0x0111).queued(),
        word(regs::ois_x, 0x1000).queued(),       word(regs::ois_y, 0x0000).queued(),
        word(regs::focus_drive, 0x1000).queued(), word(0x0B, 0x0A02)};
    // Without a restart the settings and both lists are skipped, but the Hall trims below are
    // written all the same.
    if (Restart()) {
        const regs::Registers& it = regs::ad5843;
        // The control register is cleared before the settings go in. The drives list gives it its
        // working value of 0x05BF only after the settings and the sensors list.
        Send(word(regs::control, 0));
        Send(word(it.ois_bias, oisBiasReg_).queued());
        Send(word(it.aps_current, apsCurrentBiasReg_).queued());
        Send(word(it.afe_gain, afeGainReg_).queued());
        Send(word(it.afe_offset, afeOffsetReg_).queued());
        // With softening off the register isn't touched.
        if (arcEnabled_) Send(word(it.ringing, arcRegister_));
        Send(sensors);
        Send(drives);
    }
    Send(HallTrims(chip_.hallTrims).then_wait(1));
    return FinishReset();
}

int CAutoFocusAD5843::Start() {
    const sApsCalData& data = model_.Data();
    // All of these must match: project 23 or 24, plant 2 and build 0x50. A module of project 23
    // with another build gets 0x4F03 like the rest.
    const bool early = (data.CameraProject == 23 || data.CameraProject == 24) &&
                       data.IntegratorPlantCode == 2 && data.CameraBuild == 0x50;
    return Send(word(regs::start, early ? 0x0703 : 0x4F03));
}

// Maps the measured axes to the module's own. With x = 100 and y = 20, projects 23 and 35 give 20
// and -100, a quarter turn, while 24 and 36 give -100 and 20, a mirrored x. Other projects keep
// the readings as they are.
CAutoFocusStabilised::Drives CAutoFocusAD5843::HallOrder(Drives measured) const {
    const auto turned = [](int value) { return static_cast<std::int16_t>(-value); };
    switch (model_.Data().CameraProject) {
    case 23:
    case 35:
        return {measured.y, turned(measured.x)};
    case 24:
    case 36:
        return {turned(measured.x), measured.y};
    default:
        return measured;
    }
}

focus::StabiliserModel::Bends CAutoFocusAD5843::Bends() const {
    using enum focus::StabiliserModel::Bends;
    // The module table is asked at each call rather than once, so the answer follows the module
    // known at that time.
    return model_.ModuleRow().camera == focus::Camera::tele ? crosswise : never;
}
