/*
 * Runs the commands that the header's setters send. CmdProcessor() finds the handler by opcode and
 * gives it to commands_, which runs it with the arguments unpacked. Most handlers pass their
 * values on to the shader's grids or adaptation, or to the modulation, and turn a false answer
 * into a refusal through RefuseUnless(). Only a new crop or a changed mode makes a record at once;
 * other settings show in a later one.
 */
#include "camera/drivers/Algorithm/LensShading/Shader.h"
#include "camera/filters/Algorithm/LensShading/CLSC.h"
#include "pellum/check.h"
#include "pellum/port/port.h"

int CLSC::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    namespace command = lsc_command;
    // A constant table, indexed by opcode. An opcode without a handler gives null and trips the
    // assertion below, so a new command needs its line here.
    static constexpr camera::Handlers<35> handlers{
        Commands::Reset.on<&CLSC::CmdReset>(),
        Commands::UpdateSuspend.on<&CLSC::CmdUpdateSuspend>(),
        Commands::UpdateResume.on<&CLSC::CmdUpdateResume>(),
        Commands::PropertyWrite.on<&CLSC::CmdPropertyWrite>(),
        Commands::PropertyRead.on<&CLSC::CmdPropertyRead>(),
        command::LSParamsFullImageSet.on<&CLSC::CmdLSParamsFullImageSet>(),
        command::LSParamsCroppedImageSet.on<&CLSC::CmdLSParamsCroppedImageSet>(),
        command::LensShadingEnableSet.on<&CLSC::CmdLensShadingEnableSet>(),
        command::LensShadingEnableGet.on<&CLSC::CmdLensShadingEnableGet>(),
        command::LensShadingModeSet.on<&CLSC::CmdLensShadingModeSet>(),
        command::LensShadingModeGet.on<&CLSC::CmdLensShadingModeGet>(),
        command::ALSEnableSet.on<&CLSC::CmdALSEnableSet>(),
        command::ALSEnableGet.on<&CLSC::CmdALSEnableGet>(),
        command::ALSCCTTableSet.on<&CLSC::CmdALSCCTTableSet>(),
        command::ALSCOperationModeSet.on<&CLSC::CmdALSCOperationModeSet>(),
        command::ALSPolynomialTableSet.on<&CLSC::CmdALSPolynomialTableSet>(),
        command::ALSManualCCTSet.on<&CLSC::CmdALSManualCCTSet>(),
        command::ALSCCTFilterSet.on<&CLSC::CmdALSCCTFilterSet>(),
        command::ALSCCTThresholdSet.on<&CLSC::CmdALSCCTThresholdSet>(),
        command::ALSCCTConvSpeedSet.on<&CLSC::CmdALSCCTConvSpeedSet>(),
        command::ALSPolynomialTableGet.on<&CLSC::CmdALSPolynomialTableGet>(),
        command::ALSTestPatternSet.on<&CLSC::CmdALSTestPatternSet>(),
        command::ALSCCTLimitSet.on<&CLSC::CmdALSCCTLimitSet>(),
        command::ALSSuspendUpdates.on<&CLSC::CmdALSSuspendUpdates>(),
        command::LensShadingModulationTableSet.on<&CLSC::CmdLensShadingModulationTableSet>(),
        command::ConfigRawReprocessLSC.on<&CLSC::CmdLSCRawReprocessConfigure>(),
        command::LSCModulationEnableSet.on<&CLSC::CmdLSCModulationEnable>(),
        command::LSCTaskPrioritySet.on<&CLSC::CmdLSCTaskPrioritySet>(),
        command::LSCModulationSuspendSet.on<&CLSC::CmdLSCModulationSuspendSet>(),
        command::LSCSplittingEnableSet.on<&CLSC::CmdLSCSplittingEnableSet>(),
        command::LSNormSelectSet.on<&CLSC::CmdLSNormSelectSet>(),
        command::ALSFastmodeEnable.on<&CLSC::CmdALSFastmodeEnable>(),
        command::FlashLSCEnable.on<&CLSC::CmdFlashLSCEnable>(),
        command::ALS2ProfileSet.on<&CLSC::CmdALS2ProfileSet>(),
    };
    PELLUM_CHECK_TEXT(ASSERT, "false", handlers[opcode] != nullptr);
    // The arguments begin with a Head, so now can be read before the type of the command is known.
    // It decides whether the handler runs at once or is delayed.
    const int rc = commands_.Process(camera::load<Head>(arguments).now, opcode, size, arguments,
                                     handlers[opcode]);
    // A failure here means that there was no room to hold the command. It is reported through
    // CAMERA_REFUSE, as the return value is 0 either way.
    RefuseUnless(rc == 0, "one more delayed command");
    return 0;
}

// Returns normally after a refusal, so a handler that mustn't go on has to return itself. Several
// do so with "return RefuseUnless(false, ...)".
void CLSC::RefuseUnless(bool accepted, const char* what) {
    if (!accepted) CAMERA_REFUSE("%s: can't take %s", NameGet(), what);
}

// An unknown id is ignored without a refusal.
void CLSC::CmdPropertyWrite(const Head& head, u32 id, u32 value) {
    switch (id) {
    case LSC_PROPERTY_MANUAL_STRENGTH:
        modulation_.manualStrength = value;
        // A strength up to LSC_FULL_STRENGTH, 256, is held by hand; 257 gives the decision back to
        // the modulation. The number is stored in both cases, so a read returns what was written.
        modulation_.manual = value <= LSC_FULL_STRENGTH;
        break;
    case LSC_PROPERTY_BRIGHTNESS_RANGE:
        brightnessRange_ = value;
        break;
    case LSC_PROPERTY_STRENGTH_RANGE:
        strengthRange_ = value;
        break;
    case LSC_PROPERTY_DEBUG:
        // Bit 4, the value 16, makes ProcessLSC() ask for the modulation to be printed.
        debugFlags_ = value;
        break;
    case LSC_PROPERTY_SPLIT:
        // Goes through the command's handler, which also marks the change as pending. Setting
        // split_ alone wouldn't reach state_ with the next frame.
        return CmdLSCSplittingEnableSet(head, value != 0);
    case LSC_PROPERTY_NORM_SELECT:
        return CmdLSNormSelectSet(head, eLSNormSelect{value});
    }
}

void CLSC::CmdPropertyRead(const Head&, u32 id, u32& value) {
    // The order has to be that of eLSCProperty. Split and normSelect are given as last set, even
    // if no record has them yet.
    const u32 values[] = {modulation_.manualStrength,
                          brightnessRange_,
                          strengthRange_,
                          debugFlags_,
                          split_,
                          normSelect_};
    // One test covers both ends, since the subtraction is unsigned: 0x02FF becomes 0xFFFFFFFF and
    // fails, while 0x0304 becomes 4, the split. For an unknown id, value is left as it was.
    if (const u32 index = id - LSC_PROPERTY_MANUAL_STRENGTH; index < std::size(values))
        value = values[index];
}

void CLSC::CmdLSCTaskPrioritySet(const Head&, u32 priority) {
    pellum::port::set_priority(task_, static_cast<int>(priority));
}

// --- grids ---------------------------------------------------------------------------------------

void CLSC::CmdLSParamsFullImageSet(const Head&, const sCIspCmdVemraChLSCConfigure* record) {
    // Makes no record by itself, unlike a crop.
    RefuseUnless(record != nullptr && shader_->SetCalibration(*record), "this calibration");
}

void CLSC::CmdLSParamsCroppedImageSet(const Head&, const sLSParamsCropped& crop) {
    // Tested apart from SetCrop(), so that the refusal can name the wrong order: the calibration
    // has to come first.
    if (shader_->ls.calibration() == nullptr)
        return RefuseUnless(false, "a crop before a calibration");
    if (!shader_->SetCrop(crop)) return RefuseUnless(false, "this crop");
    // Reached only with an accepted crop, so a refused one posts nothing.
    GenerateLS4CroppedImage();
}

void CLSC::CmdLensShadingModeSet(const Head&, eLSMode mode) {
    // Without this, setting the same mode again would make another record and flag its binning as
    // changed.
    if (mode == shader_->Mode()) return;
    shader_->SetMode(mode);
    // Before there is a calibration and a crop, the mode is just kept. The record made for the
    // first crop then follows it.
    if (shader_->IsReady()) GenerateLS4CroppedImage();
}

void CLSC::CmdLensShadingModeGet(const Head&, eLSMode& mode) { mode = shader_->Mode(); }
void CLSC::CmdFlashLSCEnable(const Head&, bool enable) { shader_->ls.FlashLSCEnable(enable); }

void CLSC::CmdLensShadingModulationTableSet(const Head&, const sLSCModulationTable* table,
                                            const sLSCLuxModulationTable* luxTable) {
    // The null test has to come first, because the table is dereferenced in the same condition.
    // luxTable goes on as a pointer, since it may be null.
    if (table == nullptr || !modulation_.SetTables(*table, luxTable))
        return RefuseUnless(false, "this modulation table");
    // Only for an accepted table, and it needs at least one entry, as count - 1 is the index of
    // the last. A first value of 200 and a last of 50 give 200 << 16 | 50 = 13107250. The mask
    // keeps the last value out of the upper half.
    brightnessRange_ = table->brightness[0] << 16 | (table->brightness[table->count - 1] & 0xFFFF);
    strengthRange_ = table->strength[0] << 16 | (table->strength[table->count - 1] & 0xFFFF);
}

// --- adaptation to the light ---------------------------------------------------------------------

void CLSC::CmdALSEnableSet(const Head&, bool enable, eCIspALSMethod method) {
    shader_->als.SetEnable(enable, method);
}
// Tells what was set, not whether the last record was adapted: state_.alsOn can be off while this
// is on.
void CLSC::CmdALSEnableGet(const Head&, bool& enable) { enable = shader_->als.IsEnabled(); }
void CLSC::CmdALSCOperationModeSet(const Head&, eALSCOpMode mode) {
    shader_->als.SetALSCOperationMode(mode);
}
void CLSC::CmdALSManualCCTSet(const Head&, u32 enable, u32 cct) {
    shader_->als.SetALSManualCCT(enable != 0, cct);
}
void CLSC::CmdALSCCTFilterSet(const Head&, eALSCCCTFilter filter) {
    shader_->als.SetCCTFilter(filter);
}
void CLSC::CmdALSCCTThresholdSet(const Head&, u32 threshold) {
    shader_->als.SetCCTDeltaThres(threshold);
}
// Serves both ALSSuspend() and ALSResume().
void CLSC::CmdALSSuspendUpdates(const Head&, bool suspend) {
    shader_->als.SuspendALSUpdates(suspend);
}
void CLSC::CmdALSFastmodeEnable(const Head&, bool enable) {
    shader_->als.ALSFastmodeEnable(enable);
}

void CLSC::CmdALSTestPatternSet(const Head&, eALSTestPattern pattern) {
    // ALS_TEST_PATTERN_HALF switches the half correction on, and a lower pattern switches it off.
    if (pattern <= ALS_TEST_PATTERN_HALF)
        shader_->als.EnableHalfALSC(pattern == ALS_TEST_PATTERN_HALF);
}

void CLSC::CmdALSCCTTableSet(const Head&, std::uint8_t count,
                             const lsc_command::Temperatures& ccts) {
    // The count is compared with the array's size before the span is built, or the span could
    // reach past its end.
    RefuseUnless(count <= ccts.size() && shader_->als.SetCCTTableForALS({ccts.data(), count}),
                 "so many temperatures");
}

void CLSC::CmdALSPolynomialTableSet(const Head&, std::uint8_t anchor,
                                    const sALSPolynomial& polynomial) {
    // The anchor isn't checked here; the shader's answer covers both it and the polynomial.
    RefuseUnless(shader_->als.SetALSPolynomialTable(anchor, polynomial), "this polynomial");
}

void CLSC::CmdALSPolynomialTableGet(const Head&, std::uint8_t anchor, sALSPolynomial& polynomial) {
    // Fills the caller's polynomial by reference.
    RefuseUnless(shader_->als.GetALSPolynomialTable(anchor, polynomial), "this anchor");
}

void CLSC::CmdALSCCTConvSpeedSet(const Head&, u32 numerator, u32 denominator) {
    RefuseUnless(shader_->als.SetCCTConvSpeed(numerator, denominator), "a speed above 1");
}

void CLSC::CmdALSCCTLimitSet(const Head&, u32 minimum, u32 maximum) {
    RefuseUnless(shader_->als.SetCCTLimits(minimum, maximum), "these limits");
}

void CLSC::CmdALS2ProfileSet(const Head&, const sCIspCmdChAls2ProfileSet* set) {
    // Prints the address only, so this line can stand before the null test.
    CLogger::Print("CLSC2::CmdALS2ProfileSet() pProfiles = %p\n", static_cast<const void*>(set));
    RefuseUnless(set != nullptr && shader_->als.ProfileSet(*set), "these profiles");
}
