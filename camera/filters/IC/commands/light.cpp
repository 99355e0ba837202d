// Commands for a camera's lights: flash and torch, a depth camera's projector, the indicator.

#include "camera/filters/IC/core/common.h"

#include "pellum/board.h"

// What a light of that kind answers, if the camera has one.
#define IC_LIGHT(is_there, call) ((is_there) ? ic.hStrobe->call : decltype(ic.hStrobe->call)())
// Asks only for a driver, whatever kind of light it works. The two below are narrower, and they
// rely on HasFlash() and HasProjector() being false without a driver, since hStrobe is then used
// with no further test.
#define IC_STROBE(call) IC_LIGHT(ic.hStrobe != nullptr, call)
#define IC_FLASH(call) IC_LIGHT(ic.HasFlash(), call)
#define IC_PROJECTOR(call) IC_LIGHT(ic.HasProjector(), call)

// Most rows go straight to the strobe driver through the macros above, so a command for a light
// that the camera lacks does nothing or answers with zeros. Rows with more to do, such as
// switching supplies or asking a projector, call the methods further down. The table is static
// because the returned span only points to it.
std::span<const ic::CommandRow> CImageCaptureAbrin::LightCommands() {
    namespace cmd = ic_command;
    using ic::IC, ic::Method, ic::now;
    static constexpr ic::CommandRow rows[] = {
        now(cmd::LEDTorchSet, Method<&IC::TorchOn>{}),
        now(cmd::LEDTurnOff,
            [](IC& ic) {
                if (!ic.flash.record.active) ic.TorchOff(); // a flash at work is no torch
            }),
        now(cmd::LEDTorchManualSet,
            [](IC& ic, u16 level) {
                if (!ic.HasFlash()) return;
                // Colour matching waits until the camera has current settings. Without them the
                // torch is lit all the same.
                if (ic.currSetting != nullptr) ic.StrobeColorMatch();
                // It may have lost its settings, and a start changes nothing while it shines.
                if (level != 0 && !ic.HasTofProjector() && !ic.hStrobe->TorchOnGet())
                    ic.hStrobe->Reset();
                // TorchAnswer() reports just one outcome, a flash at work. Level 0 goes the same
                // way and puts the torch out.
                ic.TorchAnswer(level, ic.hStrobe->LEDTorchControl(level));
            }),
        now(cmd::LEDTorchColorModeSet,
            [](IC& ic, u8 mode, u16 value) { IC_STROBE(SetColorMode(mode, value)); }),
        now(cmd::LEDTorchCurrentsGet,
            [](IC& ic, u16& cool, u16& warm) {
                // Cleared first, because without a driver the call below does nothing and the
                // caller would read old values.
                cool = warm = 0;
                IC_STROBE(LEDTorchCurrentsGet(&cool, &warm));
            }),
        now(cmd::LEDFlashlightSelectSet,
            [](IC& ic, u32 levels) {
                // A depth camera's projector hangs on the same driver, so a flash driver alone
                // isn't enough to go on.
                if (!ic.HasFlash() || ic.HasTofProjector()) return;
                // The same order as in TorchOn(): the flash supply goes off, the strobe supply
                // comes on, and only then is the driver reset, since settings written before the
                // supply is up would be lost.
                ic::rail_off(ic.channel, POWER_RAIL_FLASH);
                ic::rail_on(ic.channel, POWER_RAIL_STROBE);
                if (!ic.hStrobe->TorchOnGet()) ic.hStrobe->Reset();
                ic.TorchAnswer(levels, ic.hStrobe->LEDIndividualFlashlightControl(levels));
            }),
        now(cmd::LEDIndicatorSet,
            [](IC& ic, u8 current, u8 control, u8 on) {
                IC_STROBE(LEDIndicatorContrl(current, control, on));
            }),
        now(cmd::LEDParmsSet,
            [](IC& ic, u16 type, u16 value) {
                // These types are refused for a lamp. A camera whose light is not a lamp may set
                // any type, its own projector's included.
                constexpr u16 projectors[] = {FLASH_LED_TYPE_PROJECTOR, FLASH_LED_TYPE_PROJECTOR_2,
                                              FLASH_LED_TYPE_TOF_PROJECTOR};
                // Else the camera has neither torch nor flash any more.
                const bool isLamp = ic.HasFlash() && !ic.HasTofProjector();
                // For a lamp the count must be 0. For anything else the first half is already true
                // and the list isn't consulted.
                if (IC_REQUIRE(!isLamp || std::ranges::count(projectors, type) == 0,
                               "%s: its light is no projector", ic.NameGet()))
                    IC_STROBE(SetLEDType(static_cast<eFlashLEDType>(type), value));
            }),
        now(cmd::LEDPreFlashCurrentSet,
            [](IC& ic, u16 select, u16 value) {
                // The four current limits reach only a camera with a flash; on others they are
                // dropped without a message.
                IC_FLASH(LEDPreFlashCurrentLimitSet(select, value));
            }),
        now(cmd::LEDMainFlashCurrentSet,
            [](IC& ic, u16 select, u16 value) {
                IC_FLASH(LEDMainFlashCurrentLimitSet(select, value));
            }),
        now(cmd::LEDTorchCurrentSet,
            [](IC& ic, u16 select, u16 value) {
                IC_FLASH(LEDTorchCurrentLimitSet(select, value));
            }),
        now(cmd::LEDFlashlightCurrentSet,
            [](IC& ic, u16 select, u16 value) {
                IC_FLASH(LEDFlashlightCurrentLimitSet(select, value));
            }),
        now(cmd::LEDTotalStrobeOverrideSet,
            [](IC& ic, u32 pre, u32 main) { IC_FLASH(LEDTotalStrobeOverrideSet(pre, main)); }),
        now(cmd::LEDColorConfigParamsSet,
            [](IC& ic, u16 low, u16 high, u16 points, void* table) {
                // A camera without a driver passes the test, so the message appears only when a
                // driver has turned the table down.
                IC_REQUIRE(ic.hStrobe == nullptr ||
                               ic.hStrobe->LEDColorParamsConfig(low, high, points, table),
                           "%s: no such table of colours", ic.NameGet());
            }),
        now(cmd::LEDLumaConfigParamsSet,
            [](IC& ic, u16 ratio, u16 points, void* table) {
                IC_REQUIRE(ic.hStrobe == nullptr ||
                               ic.hStrobe->LEDLumaParamsConfig(ratio, points, table),
                           "%s: no such table of luminances", ic.NameGet());
            }),
        now(cmd::LEDPerModuleCalibDataSet,
            [](IC& ic, const void* data, std::size_t size) {
                // The driver's parameter isn't const, so the cast is needed to hand the host's
                // data through.
                IC_STROBE(
                    SetLEDPerModuleCalibData(static_cast<u8*>(const_cast<void*>(data)), size));
            }),
        now(cmd::StrobeNTCStatusGet,
            [](IC& ic, u8& status) { status = IC_STROBE(StrobeNTCStatusGet()); }),
        now(cmd::StrobeNTCStatusGetEnable, [](IC& ic, bool on) { ic.flash.ntcReporting = on; }),
        now(cmd::DoFlash,
            [](IC& ic, const sCICFlashParam& request, u32& status) {
                // A flash is taken only while the camera captures, isn't stopping, and the flash
                // state machine is off or charging. A second request during a flash therefore
                // fails.
                const bool ready =
                    ic.IsCapturing() && !ic.IsStopping() &&
                    ic.hFSMFlash.In(ic::FlashState::STROBE_OFF, ic::FlashState::STROBE_CHARGING);
                // The caller learns at once whether the request was taken: 0 if so, none32 if not.
                // It says nothing of how the flash turns out.
                status = ready ? 0 : ic::none32;
                if (!ready) return;
                // The request and its flags have to be in place before the event at the end is
                // posted, so that whatever handles STROBE_START finds this request and not the
                // last one.
                ic.flash.request = request;
                ic.flash.inProgress = true;
                ic.flash.repeated = false;
                // A load of exactly 0x10000 still passes. A larger one is logged and not handed
                // on, so the earlier load stays in force, but the flash is started all the same.
                if (request.maxLoad > 0x10000) {
                    CLogger::Print("CIC_CMD_DO_FLASH: camStrobeMaxLoad > 0x10000\n");
                } else {
                    // The exchange stores the new load and compares the old one with it, so only a
                    // change is logged. The driver gets the load each time.
                    if (std::exchange(ic.flash.maxLoad, request.maxLoad) != request.maxLoad)
                        CLogger::Print("CIC_CMD_DO_FLASH: camStrobeMaxLoad : 0x%08x\n",
                                       request.maxLoad);
                    IC_STROBE(MainFlashLoadSet(request.maxLoad));
                }
                ic.hFSMFlash.Post(ic::FlashEvent::STROBE_START);
            }),

        now(cmd::ProjectorAllowOn,
            [](IC& ic) {
                // The last version that is refused: 0x101 is turned down and 0x102 is allowed.
                constexpr u16 lastUnsafeVersion = 0x101;
                // Zeroed, so that the message below has defined values to print even if the driver
                // gives no specification.
                ProjectorSpec made = {};
                // A depth camera's projector is allowed without a look at its version. Any other
                // must first give its specification, with result 0, and be new enough. A camera
                // with no projector falls through both branches silently.
                if (ic.HasTofProjector() ||
                    (ic.HasProjector() && ic.hStrobe->GetProjectorSpec(&made) == 0 &&
                     made.hwVersion > lastUnsafeVersion))
                    ic.hStrobe->AllowOn();
                else if (ic.HasProjector())
                    CLogger::Print("Cannot allow on projector. %04x  %02x %04d\n", made.hwVersion,
                                   made.compatClass, made.moduleBuild);
            }),
        now(cmd::ProjectorForceOff,
            [](IC& ic) {
                // Set before anything else and whether or not there is a projector, so the lock is
                // on record even if the calls below find nothing to switch off.
                ic.projectorIsLockedDown = true;
                // The controller of the projector is switched off first, then the driver is locked
                // down.
                if (ic.hProjector != nullptr) ic.hProjector->PowerOff();
                IC_LIGHT(ic.HasProjector() || ic.HasTofProjector(), LockDown());
            }),
        now(cmd::ProjectorWDTSet,
            [](IC& ic, u32 seconds) {
                // Seconds become milliseconds. The limit is applied before the multiplication, so
                // the product can't pass none32: 5 gives 5000, and a huge number gives the largest
                // whole second that fits.
                IC_LIGHT(ic.HasProjector() || ic.HasTofProjector(),
                         SetWDTInterval(std::min(seconds, ic::none32 / 1000) * 1000));
            }),
        now(cmd::ProjectorScriptSet, Method<&IC::CmdProjectorScriptSet>{}),
        now(cmd::ProjectorLUTSet,
            [](IC& ic, const ProjectorMode& mode, u32 value) {
                if (ic.hProjector != nullptr) ic.hProjector->ModeSet(mode, value);
            }),
        now(cmd::ProjectorSequenceSet,
            [](IC& ic, u16* order, u16* repeats) {
                // No projector counts as success here, so the complaint is only about a sequence
                // that a projector has refused.
                IC_REQUIRE(ic.hProjector == nullptr || ic.hProjector->SequenceSet(order, repeats),
                           "%s: the projector's sequence is too long", ic.NameGet());
            }),
        now(cmd::ProjectorCalCurrentSet,
            [](IC& ic, u32* currents) { IC_PROJECTOR(SetCalCurrents(currents)); }),
        now(cmd::ProjectorSerialNumSet,
            [](IC& ic, u32 type, u32 length, const void* serial) {
                // Serial numbers of other types are ignored without a message, as they are on a
                // camera without a projector.
                if (type != 0 || !ic.HasProjector()) return;
                if (!IC_REQUIRE(serial != nullptr && length != 0,
                                "%s: no serial number of a projector", ic.NameGet()))
                    return;
                u8 text[64] = {}; // the host's needn't end
                // At most 63 bytes are copied, so the last of the 64 stays 0 and ends the text. A
                // serial number of 100 bytes is cut to its first 63.
                std::copy_n(static_cast<const u8*>(serial), std::min<std::size_t>(length, 63),
                            text);
                ic.hStrobe->SetGavrelSN(text);
            }),
        now(cmd::BexilParamsSet,
            [](IC& ic, u32 size, u8* data) { IC_PROJECTOR(SetBexilParams(data, size)); }),
        now(cmd::ProjectorTemperatureGet,
            [](IC& ic, sCICProjectorTemp* answer) { ic.ProjectorTemperatureRead(*answer); }),
        now(cmd::ProjectorSpecGet,
            [](IC& ic, u16* compatClass, u16* version, u32* maxCurrent, u32* calCurrent,
               u32* pulseWidth, u16* build) {
                // Zeroed because the driver may be missing, and the caller then gets zeros in all
                // its fields.
                ProjectorSpec made = {};
                IC_STROBE(GetProjectorSpec(&made));
                *compatClass = made.compatClass;
                *version = made.hwVersion;
                // The three arrays are copied whole, so each of the caller's must have room for as
                // many elements as the one in ProjectorSpec. None of the pointers is tested.
                std::ranges::copy(made.maxCurrent, maxCurrent);
                std::ranges::copy(made.calCurrent, calCurrent);
                std::ranges::copy(made.pulseWidth, pulseWidth);
                *build = made.moduleBuild;
            }),
        now(cmd::ProjectorRequest, Method<&IC::ProjectorRequestProcess>{}),
        now(cmd::ProjectorUsageGet,
            [](IC& ic, sProjectorUsage* usage) { *usage = ic.projector.usage; }),
        now(cmd::ProjectorChangeOTPPage,
            [](IC& ic, u32 page, u32& failed) {
                // As with the test mode below, 1 means that the driver is missing or has returned
                // something other than 0.
                failed = ic.hStrobe == nullptr || ic.hStrobe->ChangeOTPPage(page) != 0;
            }),
        now(cmd::ProjectorEnableTestMode,
            [](IC& ic, bool on, u32& failed) {
                failed = ic.hStrobe == nullptr || ic.hStrobe->EnableTestMode(on) != 0;
            }),
        now(cmd::ProjectorValidateConfig,
            [](IC& ic, std::int32_t pulses, u32& faults) {
                // 0 means no faults, and it is also the answer without a driver.
                faults = IC_STROBE(ValidateConfig(pulses));
            }),
        now(cmd::PowerSupplyValidateConfig,
            [](IC& ic, u32& faults) {
                // Only a depth camera's projector has its supply checked. Other cameras, and a
                // board without a power supply object, answer 0.
                faults = ic.HasTofProjector() && CPowerSupply::instance
                             ? static_cast<u32>(CPowerSupply::instance->ValidateConfig())
                             : 0;
            }),
        now(cmd::DevAccessAllowed,
            [](IC& ic, u32 address, bool& allowed) {
                // The address is compared after masking, so 0xD5 is taken for 0x55 too. The
                // identity is compared without bit 8, so a driver that reports 0xB6 or 0x1B6 is
                // guarded.
                constexpr u32 projectorAddress = 0x55, guardedId = 0xB6;
                address &= 0x7F; // a bus sends no more of it
                // A laser without a driver hasn't been allowed by anybody.
                const bool isGuarded = ic.hStrobe != nullptr
                                           ? (ic.hStrobe->IDGet() & ~u64{0x100}) == guardedId
                                           : ic.channel == IR_CAM_CH;
                // Under a sensor's pulses it has to keep the currents that its driver has checked.
                allowed = address != projectorAddress || !isGuarded ||
                          (IC_STROBE(IsAllowedOn()) && !ic.IsCapturing());
                // What the host writes to the sensor may make its exposure longer, and so the
                // projector's pulse.
                if (!allowed || ic.hSensor == nullptr || !ic.hSensor->HostWrites(address)) return;
                // Reached only for an allowed access to an address that counts as a host's write
                // to the sensor, and only while frames are streaming.
                if (ic.streaming && ic.hProjector != nullptr) ic.hProjector->Interrupt();
            }),

        now(cmd::StatusLEDBrightnessManSet,
            [](IC& ic, u16 brightness) {
                if (ic.hLED != nullptr) ic.hLED->BrightnessManualSet(brightness);
            }),
        now(cmd::StatusLEDBrightnessManGet,
            [](IC& ic, u16* brightness) {
                *brightness = ic.hLED != nullptr ? ic.hLED->BrightnessManualGet() : 0;
            }),
        now(cmd::StatusLEDDebugSet,
            [](IC& ic, u8 setting, u16 a, u16 b) {
                if (ic.hLED != nullptr) ic.hLED->DebugSet(setting, a, b);
            }),
    };
    return rows;
}

#undef IC_LIGHT
#undef IC_STROBE
#undef IC_FLASH
#undef IC_PROJECTOR

/// The controller has wired the text.
void CImageCaptureAbrin::CmdProjectorScriptSet(u32 size, u32 address) {
    // All three are needed. The address is tested before it is turned into a pointer, as 0 stands
    // for no script.
    if (size == 0 || address == 0 || hProjector == nullptr)
        return CAMERA_REFUSE("%s ERROR: ch %zu, script parameters invalid %x %u\n", NameGet(),
                             channel, address, size);
    // The view takes its length from the command, so the text needn't end in a zero. It owns
    // nothing and is good only as long as the host's memory behind it.
    const std::string_view text(static_cast<const char*>(pellum::board.pointer_to(address)), size);
    if (!hProjector->ScriptSet(text))
        CAMERA_REFUSE("%s ERROR: cannot allocate memory.\n", NameGet());
}

// A camera with a projector controller switches that on, and the level is ignored. Otherwise the
// strobe driver gets the torch level, after its supply has been switched over.
void CImageCaptureAbrin::TorchOn(u32 level) {
    if (hProjector != nullptr) return hProjector->PowerOn();
    if (hStrobe == nullptr) return;
    // Relies on currSetting being set whenever the camera streams. Colour temperature and
    // brightness go to the driver before the torch is lit.
    if (streaming) hStrobe->SetCCT(ic::gain16(currSetting->awb.cct), currSetting->ae.luxLevel);
    // The supplies change over before the reset and the start. TorchOff() brings the flash supply
    // back.
    ic::rail_off(channel, POWER_RAIL_FLASH);
    ic::rail_on(channel, POWER_RAIL_STROBE);
    // It has lost its settings with the supply, and a start changes nothing while it shines.
    if (!HasTofProjector() && !hStrobe->TorchOnGet()) hStrobe->Reset();
    TorchAnswer(level, hStrobe->LEDTorchControl(level));
}

/// A flash at work isn't disturbed, and behind it nothing lights the torch.
void CImageCaptureAbrin::TorchAnswer(u32 level, int answer) {
    // Switching off is never refused here, and other answers of the driver are passed over.
    if (level != 0 && answer == CStrobeDriver::flashAtWork)
        CAMERA_REFUSE("%s: a flash is at work", NameGet());
}

// Undoes TorchOn() by the same two ways: through the projector controller if there is one,
// otherwise through the driver and its supply.
void CImageCaptureAbrin::TorchOff() {
    if (hStrobe == nullptr) return;
    if (hProjector != nullptr) {
        // This way ends with PendingLightEnd() and doesn't touch the supplies, just as TorchOn()
        // left them alone for a projector.
        hProjector->PowerOff();
        return PendingLightEnd();
    }
    // Whichever camera has lit it. Another one's flash and its supply are left alone.
    if (!HasTofProjector() && hStrobe->LEDTorchControl(0) != 0) return;
    // The driver is switched off before the flash supply returns. For a depth camera's projector
    // this comes without asking the torch first.
    hStrobe->PowerOff();
    ic::rail_on(channel, POWER_RAIL_FLASH);
}

// While frames are streaming, an ordinary projector gives its cached reading. At rest it is
// powered if need be, told to measure and then read. A depth camera's projector is read directly
// in both cases.
void CImageCaptureAbrin::ProjectorTemperatureRead(sCICProjectorTemp& answer) {
    if (!HasProjector() && !HasTofProjector())
        return CAMERA_REFUSE("%s: Cannot get projector temperature. Exist?\n", NameGet());
    // A projector at rest has to be told to measure, and may have no power.
    const bool resting = HasProjector() && !streaming;
    // Lives until the method returns, so the supply lasts through all the driver calls below. The
    // condition keeps a supply that is already on out of the loan.
    const ic::RailLoan power(channel, POWER_RAIL_STROBE,
                             resting && !ic::rail_is_on(channel, POWER_RAIL_STROBE));
    sProjectorTemperature reading = {};
    reading.useCached = HasProjector() && streaming;
    // Has to come before the reading, or there would be no new measurement to fetch.
    if (resting) hStrobe->SpecialFn(2, ~u64{0}, 0, 0);
    hStrobe->ProjectorTemperatureReadGet(&reading);
    std::ranges::copy(reading.temperatures, answer.temperatures);
    // Comes after the copy, which would overwrite it. At rest, element 6 holds the driver's
    // separate answer, an integer turned into a float.
    if (resting)
        answer.temperatures[6] =
            static_cast<float>(static_cast<int>(hStrobe->SpecialFn(8, 5, 0, 0)));
}

// A pair of request and parameter picks the question. Two results go out through r1 and r2, and
// only the counters of (3, 4) also fill r3, whose room is given by word. A pair that nobody
// handles leaves none32 in both results.
void CImageCaptureAbrin::ProjectorRequestProcess(u32 request, u32 parameter, u32* r1, u32* r2,
                                                 u32* r3, u64 word) {
    // Takes the results for which the caller gave no pointer. If both are missing, both references
    // name this one variable, so the code below only writes to them and never reads them back.
    u32 unwanted;
    u32 &first = r1 != nullptr ? *r1 : unwanted, &second = r2 != nullptr ? *r2 : unwanted;
    first = second = ic::none32;
    const auto asks = [&](u32 a, u32 b) { return request == a && parameter == b; };
    // The last status is kept by the camera itself, so this one question has an answer even
    // without a driver.
    if (hStrobe == nullptr && asks(1, 5)) first = 0, second = projector.lastStatus;
    if (!HasProjector() && !HasTofProjector()) return;

    // Any question that gets this far may need the driver, so the supply is lent until the method
    // returns, unless it is on already.
    const ic::RailLoan power(channel, POWER_RAIL_STROBE,
                             !ic::rail_is_on(channel, POWER_RAIL_STROBE));
    // Splits one 64-bit answer of the driver into its low and high words.
    const auto special = [&](u64 a, u64 b) {
        return sWordPair::of(hStrobe->SpecialFn(a, b, 0, 0));
    };
    if (asks(2, 2)) {
        first = special(8, 4).low;
    } else if (HasProjector()) {
        // Here the high word goes out first. The pair (4, 9) further down gives the low word
        // first, so the two mustn't be merged.
        if (asks(0, 1)) {
            const sWordPair halves = special(3, streaming ? 2 : 1);
            first = halves.high, second = halves.low;
        }
        // Both pairs share the first result. For (1, 5) the second is the remembered status, while
        // for (1, 0) the next statement replaces it with what the driver reports now.
        if (asks(1, 0) || asks(1, 5)) first = special(9, 3).low, second = projector.lastStatus;
        if (asks(1, 0))
            second = static_cast<u32>(hStrobe->GetProjectorStatus(eProjectorComponent{1}, false));
        // Everything after this line belongs to the counters alone.
        if (!asks(3, 4)) return;
        constexpr std::size_t words = CProjectorControl::safetyWords;
        // This question needs all three pointers, unlike the others, because the counters are
        // written straight through them. A count in word below safetyWords is refused before
        // anything is written to r3, and the first two results stay none32.
        if (!r1 || !r2 || !r3 || word < words || hProjector == nullptr)
            return CAMERA_REFUSE("%s: no room for the projector's counters", NameGet());
        hProjector->SafetyQuery(*r1, *r2, std::span<u32, words>(r3, words));
    } else if (asks(0, 8)) {
        // From here on the camera has a depth projector and no ordinary one.
        first = special(3, 3).low;
    } else if (ProjectorError faults = {};
               asks(4, 6) && hStrobe->GetProjectorErrors(&faults) == 0) {
        // Packs the first three faults into one word, a byte apart: 1, 2 and 3 give 0x030201. The
        // last two are not part of the answer. If the driver can't report its faults, this branch
        // is skipped and none32 remains.
        const auto& [a, b, c, d, e] = faults.faults;
        first = a | b << 8 | c << 16;
    } else if (asks(4, 9)) {
        const sWordPair halves = special(4, 0);
        first = halves.low, second = halves.high;
    } else if (asks(5, 7) && CPowerSupply::instance != nullptr) {
        // Fills only the first result; the second keeps none32.
        CPowerSupply::instance->MiscOutputParamGet(0, &first);
    }
}
