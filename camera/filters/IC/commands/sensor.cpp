// Commands that go to the sensor's driver. Without a sensor they do nothing, and answer zeros.

#include "camera/filters/IC/core/common.h"

#include "camera/filters/IC/algorithms/corrections.h"

/// What the sensor answers, if there is one.
#define IC_SENSOR(call) (ic.hSensor != nullptr ? ic.hSensor->call : decltype(ic.hSensor->call)())
// A missing sensor counts as a failure. IC_SENSOR would yield 0 there, which for these calls means
// success. Both macros expect a variable called `ic` where they are used.
#define IC_SENSOR_FAILS(call) (ic.hSensor == nullptr || ic.hSensor->call != 0)

// Each row ties a command to the code that carries it out, with the command's arguments as the
// lambda's parameters. The queued row has a second function, which says whether the arguments are
// acceptable.
std::span<const ic::CommandRow> CImageCaptureAbrin::SensorCommands() {
    namespace cmd = ic_command;
    using ic::IC, ic::Method, ic::now, ic::queued;
    static constexpr ic::CommandRow rows[] = {
        now(cmd::SensorPowerOnCmd, Method<&IC::SensorPowerOn>{}),
        now(cmd::SensorPowerOffCmd, Method<&IC::SensorPowerOff>{}),
        now(cmd::SensorInstall, Method<&IC::InstallFakeSensor>{}),
        now(cmd::DeviceReset,
            [](IC& ic, eCICDevice device) {
                // Has to come before the array is indexed; the strobe is its last entry.
                if (!IC_REQUIRE(device <= CIC_DEVICE_STROBE, "%s: there is no device %u",
                                ic.NameGet(), device))
                    return;
                // The device's number is its place in this array, so the order must follow
                // eCICDevice.
                CDeviceDriver* const devices[] = {ic.hSensor, ic.hAutoFocus, ic.hStrobe};
                if (devices[device] == nullptr) return;
                devices[device]->Reset();
                // Only the focus driver has to be started again after its reset.
                if (device != CIC_DEVICE_FOCUS) return;
                ic.hAutoFocus->Start();
            }),
        now(cmd::SensorStreamingStandby,
            [](IC& ic, bool standby) {
                // Without a sensor the first call yields false, so the || stops before hSensor is
                // dereferenced.
                if (!IC_SENSOR(IsStreamingPauseSupported()) || ic.hSensor->Standby(standby) != 0)
                    IC_REFUSE("%s: the sensor doesn't pause", ic.NameGet());
            }),
        now(cmd::BusRead,
            [](IC& ic, sCICBusTransfer& transfer) { ic.BusTransfer(transfer, false); }),
        now(cmd::BusWrite,
            [](IC& ic, sCICBusTransfer& transfer) { ic.BusTransfer(transfer, true); }),

        queued(
            cmd::TestPatternConfig,
            [](IC& ic, u16 on, u16 pattern) {
                // "Off" is none32 and not 0, because 0 is a valid pattern.
                ic.options.testPattern = on ? pattern : ic::none32;
                // Once programmed, the sensor may still be waiting for its master. Until then only
                // "Capture_start" may write to it, which may have sent the last pattern already.
                const ic::Progress start = ic.captureStartState;
                // The state was read once, so the two tests can't disagree. While the start is
                // running the pattern is only marked as due; once it is done the flag is cleared
                // and the pattern sent here; in any other state just the option is kept.
                ic.testPatternIsDue = start == ic::Progress::running;
                if (start == ic::Progress::done) ic.TestPatternSend();
                IC_MESSAGE("CmdTestPatternConfig, enable=%d", on);
            },
            [](IC& ic, u16 on, u16 pattern) {
                // Turning the pattern off ignores its number. With 5 patterns, 0 to 4 pass;
                // without a sensor the total is 0, so turning one on is refused.
                return IC_REQUIRE(!on || pattern < IC_SENSOR(NumTestPatternsGet()),
                                  "%s: there is no pattern %u", ic.NameGet(), pattern);
            }),
        now(cmd::SensorCustomSettingsSet,
            [](IC& ic, u16 count, const u16* addresses, const u8* values) {
                // A count over the limit is refused as a whole; the settings aren't cut down to
                // fit.
                if (IC_REQUIRE(count <= CIMAGESENSOR_MAX_CUSTOM_REG_SETTING, "%s: %u settings",
                               ic.NameGet(), count))
                    IC_SENSOR(CustomSettingsSet(count, addresses, values));
            }),
        now(cmd::CreateNewConfig, [](IC& ic, u8 from, u16 a, u16 b, u16 c,
                                     u16 d) { IC_SENSOR(CreateNewConfig(from, a, b, c, d)); }),
        now(cmd::SensorBinningModeSet,
            [](IC& ic, eImageSensorBinningType mode) {
                if (IC_REQUIRE(mode == SENSOR_BINNING_AVERAGE || mode == SENSOR_BINNING_SUM,
                               "%s: no binning %u", ic.NameGet(), mode))
                    IC_SENSOR(SetBinningMode(mode));
            }),
        now(cmd::SensorBinningModeSupportGet,
            [](IC& ic, u32 index, u32* modes) {
                if (ic.ConfigurationRequire(index)) IC_SENSOR(BinningModeSupportGet(index, modes));
            }),
        now(cmd::SensorEnableSideband, [](IC& ic, u8 on) { IC_SENSOR(SidebandDisable(on == 0)); }),
        now(cmd::SensorBLCUpdateSuspend, [](IC& ic) { IC_SENSOR(BLCUpdateSuspend()); }),
        now(cmd::SensorBLCUpdateResume, [](IC& ic) { IC_SENSOR(BLCUpdateResume()); }),
        now(cmd::SensorHsOutputLevelSet,
            [](IC& ic, u16 level, u32& failed) {
                // Becomes 1 if the driver reports an error or there is no sensor, and 0 on
                // success.
                failed = IC_SENSOR_FAILS(SensorHsOutputLevelSet(level));
            }),
        now(cmd::SensorValidateConfig,
            [](IC& ic, u32& result) { result = static_cast<u32>(IC_SENSOR(ValidateConfig())); }),
        now(cmd::SensorTemperatureGet,
            [](IC& ic, sCICSensorTemp* answer) {
                // Saturates, so a reading above 32767 stays at 32767 and doesn't wrap to a
                // negative temperature. Without a sensor the answer is -1.
                answer->temperature =
                    ic.hSensor
                        ? arch::saturate<std::int16_t>(ic.hSensor->SensorTemperatureReadGet())
                        : std::int16_t{-1};
            }),

        // Frequencies, by their places in the driver's lists.
        now(cmd::SensorCurrentMipiFreqGet,
            [](IC& ic, sCICWord* a) { a->value = IC_SENSOR(MipiFreqConfigGet()); }),
        now(cmd::SensorCurrentMipiFrequencyTotalGet,
            [](IC& ic, sCICWord* a) { a->value = IC_SENSOR(MipiFreqConfigTotGet()); }),
        now(cmd::SensorMipiFrequencyGet,
            [](IC& ic, u32 i, sCICWord* a) {
                // The total is 0 without a sensor, so no index passes and hSensor isn't
                // dereferenced. With 3 entries, index 3 answers 0.
                a->value = i < IC_SENSOR(MipiFreqConfigTotGet()) ? ic.hSensor->MipiFreqGet(i) : 0;
            }),
        // Some drivers take a rate's code as well, or a value that keeps the link awake.
        now(cmd::SensorMipiFreqSet,
            [](IC& ic, u32 i, u32& failed) { failed = IC_SENSOR_FAILS(MipiFreqConfigSet(i)); }),
        now(cmd::SensorLpdpFrequencyGet,
            [](IC& ic, u32 i, sCICLpdpFreq* a) { a->value = IC_SENSOR(LpdpFreqGet(i)); }),
        now(cmd::SensorCurrentChargePumpFreqGet,
            [](IC& ic, sCICWord* a) { a->value = IC_SENSOR(ChargePumpFreqConfigGet()); }),
        now(cmd::SensorCurrentChargePumpFrequencyTotalGet,
            [](IC& ic, sCICWord* a) {
                a->value = static_cast<u32>(IC_SENSOR(ChargePumpFreqConfigTotGet()));
            }),
        now(cmd::SensorChargePumpFrequencyGet,
            [](IC& ic, u32 i, sCICWord* a) {
                // Compares by value, whatever the signs of the two types. With a plain < a signed
                // total of -1 would convert to 4294967295 and let practically any index through.
                a->value = std::cmp_less(i, IC_SENSOR(ChargePumpFreqConfigTotGet()))
                               ? ic.hSensor->ChargePumpFreqGet(i)
                               : 0;
            }),
        now(cmd::SensorChargePumpFreqSet,
            [](IC& ic, u32 i, u32& failed) {
                failed = IC_SENSOR_FAILS(ChargePumpFreqConfigSet(i));
            }),
        now(cmd::SensorCurrentAgileFreqArrayGet,
            [](IC& ic, sCICWord* a) { a->value = IC_SENSOR(AgileFreqArrayGet()); }),
        now(cmd::SensorAgileFreqArrayTotalGet,
            [](IC& ic, sCICWord* a) { a->value = IC_SENSOR(AgileFreqArrayTotGet()); }),
        now(cmd::SensorCurrentAgileFreqArraySet,
            [](IC& ic, u32 i, u32& failed) { failed = IC_SENSOR_FAILS(CurrAgileFreqArraySet(i)); }),
        now(cmd::SensorCurrentPixFreqGet,
            [](IC& ic, sCICWord* a) { a->value = IC_SENSOR(PixFreqConfigGet()); }),
        now(cmd::SensorPixFrequencyGet,
            [](IC& ic, u32 i, sCICWord* a) {
                a->value = i < IC_SENSOR(PixFreqConfigTotGet()) ? ic.hSensor->PixFreqGet(i) : 0;
            }),
        now(cmd::SensorPixFreqSet,
            [](IC& ic, u32 i) {
                // A missing sensor passes the check, so it isn't reported as a bad index; the call
                // after it then does nothing.
                if (IC_REQUIRE(ic.hSensor == nullptr || i < ic.hSensor->PixFreqConfigTotGet(),
                               "%s: no pixel clock %u", ic.NameGet(), i))
                    IC_SENSOR(PixFreqConfigSet(i));
            }),

        // The module's calibration.
        now(cmd::SensorDefectTableGet,
            [](IC& ic, u32 index, sCImageSensorStaticDefecTableInfo* table, u32& count,
               sCIspStaticDPCData* defects, bool binned) {
                if (!ic.ConfigurationRequire(index)) return;
                // Without a sensor the call below doesn't touch the table, and the test of its
                // count would read whatever the caller left there.
                if (table != nullptr && ic.hSensor == nullptr) *table = {};
                IC_SENSOR(StaticDefectTableGet(index, table, &count, defects));
                if (!binned || table == nullptr || table->count == 0) return;
                // Works in place on the list the table points to, which is why the const has to be
                // cast away, and returns how many entries remain. Each entry is one u32.
                table->count = static_cast<u32>(ic::bin_defects(
                    {static_cast<u32*>(const_cast<void*>(table->table)), table->count}));
                // The size is in bytes and must follow the new count: 10 entries make 40.
                table->size = table->count * sizeof(u32);
            }),
        now(cmd::SensorPerModuleLSCInfoGet,
            [](IC& ic, u8* nx, u8* ny, u16* bytes) {
                IC_SENSOR(PerModuleLSCInfoGet(nx, ny, bytes));
            }),
        now(cmd::SensorPerModuleLSCGet,
            [](IC& ic, u8* lsc, u8* valid, float* xs, float* ys) {
                // The driver takes `valid` before the shading data, the other way round from the
                // command.
                IC_SENSOR(PerModuleLSCGet(valid, lsc, xs, ys));
            }),
        now(cmd::SensorFPDCGet,
            [](IC& ic, sCIspCmdChSensorFPDCGet* record) {
                // On success the record stays as the driver filled it. Otherwise, also without a
                // sensor, it is cleared below so that nothing left over passes as valid
                // coefficients.
                if (!IC_SENSOR_FAILS(FPDCGet(record))) return;
                record->revision = record->valid = 0;
                std::ranges::fill(record->coefficients, 0);
            }),
        now(cmd::PDAFInfoGet,
            [](IC& ic, std::int32_t index, PDAF::Sensor& description) {
                // A negative index, such as -1, asks for the configuration in use.
                const u32 configuration = index < 0 ? ic.config.index : static_cast<u32>(index);
                // Cleared before the check, so a refused index or a missing sensor leaves an empty
                // description, not an old one.
                description = {};
                if (ic.ConfigurationRequire(configuration))
                    IC_SENSOR(PDAFInfoGet(configuration, &description));
            }),

        // Sensors that prove who they are. The keys only pass through.
        now(cmd::SensorSecureBootSequenceSet,
            [](IC& ic, u32 size, u32 address) {
                if (!IC_REQUIRE(size != 0 && address != 0,
                                "%s ERROR: ch %zu, script parameters invalid %x %u\n", ic.NameGet(),
                                ic.channel, address, size))
                    return;
                // The address comes as a 32-bit number and is widened to a pointer's size before
                // the conversion.
                void* const sequence = reinterpret_cast<void*>(std::uintptr_t{address});
                // If the driver doesn't accept the sequence, nothing is announced.
                if (ic.hSensor == nullptr || ic.hSensor->SecureBootSeqSet(sequence, size) != 0)
                    return;
                // Until now it couldn't boot, and so not tell what its module is.
                if (!ic.hSensor->ModuleIsKnown() && ic.IsStopped()) ic.ModuleAnnounce();
            }),
        now(cmd::SensorPublicKey,
            [](IC& ic, u64 nonce, bool get, u8* key, u32* keySize, u8* data, u32 dataSize) {
                // Leaves the key and its size as the caller passed them.
                if (ic.hSensor == nullptr) return;
                // The loan needs a name: a temporary would end at once, whereas this one lasts
                // until the lambda returns and so covers the driver's call. It is only wanted for
                // reading a key when the module's NVM data isn't loaded and the sensor's rail is
                // off; setting a key asks for no power.
                const ic::RailLoan power(ic.channel, POWER_RAIL_ALL,
                                         get && !ic.hSensor->IsExternalNVMDataLoaded(0, 0) &&
                                             !ic::rail_is_on(ic.channel, POWER_RAIL_SENSOR));
                // For a read, keySize goes in as the caller's size and comes back as what the
                // driver returns. For a write it is only an input.
                if (get)
                    *keySize = ic.hSensor->PublicKeyGet(key, *keySize, data, dataSize);
                else
                    ic.hSensor->PublicKeySet(key, *keySize, nonce, data, dataSize);
            }),
    };
    // The rows are static, so the span stays valid after the return.
    return rows;
}

#undef IC_SENSOR
#undef IC_SENSOR_FAILS

// Answers true without a sensor, so callers still need their own null test, which IC_SENSOR gives
// them. With 4 configurations, index 4 is the first to be refused.
bool CImageCaptureAbrin::ConfigurationRequire(u32 index) {
    if (hSensor == nullptr || index < hSensor->TotalConfigsGet()) return true;
    CAMERA_REFUSE("%s: there is no configuration %u", NameGet(), index);
    return false;
}

// Serves both BusRead and BusWrite. It goes through hI2C, so SensorBusSelect decides which
// controller is used.
void CImageCaptureAbrin::BusTransfer(sCICBusTransfer& transfer, bool write) {
    // The names are references into the caller's record, which is how the data read and the result
    // get back. They follow the order of its fields, so a change to sCICBusTransfer has to be made
    // here too.
    auto& [device, address, addressLength, data, dataLength, failed] = transfer;
    // The lengths are held to the record's own fields, so a transfer can't run past them. An
    // address length of 0 is allowed, a data length of 0 isn't.
    if (addressLength > sizeof(address) || dataLength > sizeof(data) || dataLength == 0)
        return CAMERA_REFUSE("%s: a transfer of that length can't be made", NameGet());
    constexpr auto timeout = CIOController::defaultTimeout;
    failed = (write ? hI2C->Write(device, address, addressLength, data, dataLength, timeout)
                    : hI2C->Read(device, address, addressLength, data, dataLength, timeout)) != 0;
}
