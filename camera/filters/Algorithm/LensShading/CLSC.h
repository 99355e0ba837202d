/*
 * Turns calls from other tasks into commands, and frames into correction records. The public
 * setters pass through Send() or Tell(), and CmdProcessor() picks the handler that changes the
 * shader, the modulation or a stored setting. Records start in ProcessLSC() or
 * GenerateLS4CroppedImage(), and both go through RecordGet(), Publish() and Post(). state_ links
 * them: each record is made from it, and the next goes on from there. modulationMode_ is set
 * without a command.
 */
#pragma once
// A channel's lens-shading correction. The capture filter sends each frame's metadata with the
// record in force, and gets the next record; a new crop and a replay bring one at once. Nothing is
// made before it has a calibration and a crop, and is enabled.
//
// The public methods are commands for other tasks. What they point to is checked and copied; -1:
// it was refused, and the old stays.

#include "camera/bases/CAFilterBase.h"
#include "camera/bases/HeldBuffer.h"
#include "camera/filters/Algorithm/LensShading/Modulation.h"
#include "camera/filters/Algorithm/LensShading/commands.h"

#include <atomic>
#include <memory>

namespace lsc {
// Declared only, so that users of this header don't need the driver's. This is why the destructor
// is defined in the source file.
class Shader;
}

// CLSC itself doesn't look at the pin and treats what arrives as a frame. CLSC2 tells the two
// apart.
enum eCLSCInput : std::uint32_t { CLSC_INPUT_FRAME, CLSC_INPUT_STATS };
enum eCLSCOutput : std::uint32_t { CLSC_OUTPUT_0 };
enum eCLSCPool : std::uint32_t { CLSC_POOL_0 };

// The ids run on without gaps, because CmdPropertyRead() uses the distance from the first as an
// index: 0x0302 is entry 2, the strength range. A new id belongs at the end, together with an
// entry in that array.
enum eLSCProperty : std::uint32_t {
    LSC_PROPERTY_MANUAL_STRENGTH = 0x0300, ///< of 256; more: the modulation decides
    LSC_PROPERTY_BRIGHTNESS_RANGE,         ///< these two are only stored
    LSC_PROPERTY_STRENGTH_RANGE,
    LSC_PROPERTY_DEBUG,
    LSC_PROPERTY_SPLIT,
    LSC_PROPERTY_NORM_SELECT,
};

class CLSC : public CAFilterBase {
  public:
    CLSC(const char* name, CObject* parent, int priority);
    ~CLSC() override;

    // clang-format off
    int LSParamsFullImageSet(const sCIspCmdVemraChLSCConfigure* record) { return Send(lsc_command::LSParamsFullImageSet, true, record); }
    // With now the command is to run at once; without it, it may be held as a delayed one. The
    // flag travels in the head of the command, and CmdProcessor() reads it there.
    int LSParamsCroppedImageSet(const sLSParamsCropped& params, bool now) { return Send(lsc_command::LSParamsCroppedImageSet, now, params); }
    int LensShadingEnableSet(bool enable, bool now) { return Send(lsc_command::LensShadingEnableSet, now, enable); }
    int LensShadingModeSet(eLSMode mode, bool now) { return Send(lsc_command::LensShadingModeSet, now, mode); }
    int FlashLSCEnable(bool enable, bool now) { return Send(lsc_command::FlashLSCEnable, now, enable); }
    /// Makes the record of a past frame again, by any of the three.
    int ConfigRawReprocessLSC(CBuffer* metaData, CBuffer* hostMetaData, CBuffer* record, bool now) { return Send(lsc_command::ConfigRawReprocessLSC, now, metaData, hostMetaData, record); }

    int ALSEnableSet(bool enable, eCIspALSMethod method, bool now) { return Send(lsc_command::ALSEnableSet, now, enable, method); }
    int ALSCOperationModeSet(eALSCOpMode mode, bool now) { return Send(lsc_command::ALSCOperationModeSet, now, mode); }
    int ALSPolynomialTableSet(std::uint8_t anchor, const sALSPolynomial& polynomial, bool now) { return Send(lsc_command::ALSPolynomialTableSet, now, anchor, polynomial); }
    // Sent with now, since the answer comes back through the caller's pointer and can't be put
    // off.
    int ALSPolynomialTableGet(std::uint8_t anchor, sALSPolynomial* polynomial) { return Send(lsc_command::ALSPolynomialTableGet, true, anchor, polynomial); }
    // A nonzero enable means on.
    int ALSManualCCTSet(std::uint32_t enable, std::uint32_t cct, bool now) { return Send(lsc_command::ALSManualCCTSet, now, enable, cct); }
    int ALSCCTFilterSet(eALSCCCTFilter filter, bool now) { return Send(lsc_command::ALSCCTFilterSet, now, filter); }
    int ALSCCTThresholdSet(std::uint32_t threshold, bool now) { return Send(lsc_command::ALSCCTThresholdSet, now, threshold); }
    // The speed is numerator / denominator and at most 1, so 3 / 2 is refused.
    int ALSCCTConvSpeedSet(std::uint32_t numerator, std::uint32_t denominator, bool now) { return Send(lsc_command::ALSCCTConvSpeedSet, now, numerator, denominator); }
    int ALSCCTLimitSet(std::uint32_t minimum, std::uint32_t maximum, bool now) { return Send(lsc_command::ALSCCTLimitSet, now, minimum, maximum); }
    // A pattern beyond ALS_TEST_PATTERN_HALF is ignored without a refusal.
    int ALSTestPatternSet(eALSTestPattern pattern, bool now) { return Send(lsc_command::ALSTestPatternSet, now, pattern); }
    int ALSFastmodeEnable(bool enable, bool now) { return Send(lsc_command::ALSFastmodeEnable, now, enable); }
    int ALS2ProfileSet(const sCIspCmdChAls2ProfileSet* set) { return Send(lsc_command::ALS2ProfileSet, true, set); }

    /// The second may be null.
    int LensShadingModulationTableSet(const sLSCModulationTable* table, const sLSCLuxModulationTable* luxTable) { return Send(lsc_command::LensShadingModulationTableSet, true, table, luxTable); }
    int LSCModulationEnableSet(bool enable, bool now) { return Send(lsc_command::LSCModulationEnableSet, now, enable); }
    // clang-format on

    // These don't wait.
    int ALSSuspend(bool now) { return Tell(lsc_command::ALSSuspendUpdates, now, true); }
    // The same command as ALSSuspend(), with the opposite value.
    int ALSResume(bool now) { return Tell(lsc_command::ALSSuspendUpdates, now, false); }
    int LSCModulationSuspendSet(bool suspend, bool now) {
        return Tell(lsc_command::LSCModulationSuspendSet, now, suspend);
    }
    // Stored directly, not queued, so it can overtake commands sent before it. The next frame's
    // modulation step reads it.
    void LensShadingModulationModeSelect(eLSModulationMode mode) { modulationMode_ = mode; }

    void Started() override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override;
    using CObject::Info;
    int Info() const override;

  protected:
    // Protected because CLSC2 feeds the thumbnails to it. The pointer is const: one shader serves
    // for the life of the filter.
    const std::unique_ptr<lsc::Shader> shader_;

  private:
    using Head = camera::NowHead;
    using u32 = std::uint32_t;

    // The braces build the Head that the arguments begin with. The result is that of the command's
    // send().
    int Send(const auto& command, bool now, const auto&... arguments) {
        return command.send(*this, {now}, arguments...);
    }
    // Takes commands with a single bool only. As the caller doesn't wait, a pointer to its data
    // could dangle by the time the command runs.
    int Tell(const lsc_command::Command<bool>& command, bool now, bool value) {
        sCIOObjectCmd cmd = command.build(*this, {now}, value);
        return Cmd(&cmd, 0);
    }

    void Initialization();
    void ProcessLSC(const sLsConfigMeta& frame, bool replay);
    void GenerateLS4CroppedImage();
    void Publish(const HeldBuffer& buffer, const sBTRect& crop, bool replay);
    HeldBuffer RecordGet();
    void Post(CBuffer* record);
    void RefuseUnless(bool accepted, const char* what);

    // Accepted, but settings and state stay as they are.
    void CmdReset(const Head&) {}
    void CmdUpdateSuspend(const Head&) { bUpdateSuspended_ = true; }
    void CmdUpdateResume(const Head&) { bUpdateSuspended_ = false; }
    void CmdPropertyWrite(const Head&, u32 id, u32 value);
    void CmdPropertyRead(const Head&, u32 id, u32& value);
    void CmdLSParamsFullImageSet(const Head&, const sCIspCmdVemraChLSCConfigure* record);
    void CmdLSParamsCroppedImageSet(const Head&, const sLSParamsCropped& crop);
    // Makes no record by itself. BufferProcessor() tests the flag when the next frame comes.
    void CmdLensShadingEnableSet(const Head&, bool enable) { enabled_ = enable; }
    void CmdLensShadingEnableGet(const Head&, bool& enable) { enable = enabled_; }
    void CmdLensShadingModeSet(const Head&, eLSMode mode);
    void CmdLensShadingModeGet(const Head&, eLSMode& mode);
    void CmdALSEnableSet(const Head&, bool enable, eCIspALSMethod method);
    void CmdALSEnableGet(const Head&, bool& enable);
    // The array has a fixed size, and count tells how many of its entries are meant: with 3, the
    // first three.
    void CmdALSCCTTableSet(const Head&, std::uint8_t count, const lsc_command::Temperatures& ccts);
    void CmdALSCOperationModeSet(const Head&, eALSCOpMode mode);
    void CmdALSPolynomialTableSet(const Head&, std::uint8_t anchor,
                                  const sALSPolynomial& polynomial);
    void CmdALSManualCCTSet(const Head&, u32 enable, u32 cct);
    void CmdALSCCTFilterSet(const Head&, eALSCCCTFilter filter);
    void CmdALSCCTThresholdSet(const Head&, u32 threshold);
    void CmdALSCCTConvSpeedSet(const Head&, u32 numerator, u32 denominator);
    void CmdALSPolynomialTableGet(const Head&, std::uint8_t anchor, sALSPolynomial& polynomial);
    void CmdALSTestPatternSet(const Head&, eALSTestPattern pattern);
    void CmdALSCCTLimitSet(const Head&, u32 minimum, u32 maximum);
    void CmdALSSuspendUpdates(const Head&, bool suspend);
    void CmdLensShadingModulationTableSet(const Head&, const sLSCModulationTable* table,
                                          const sLSCLuxModulationTable* luxTable);
    void CmdLSCRawReprocessConfigure(const Head&, CBuffer* metaData, CBuffer* hostMetaData,
                                     CBuffer* record);
    void CmdLSCModulationEnable(const Head&, bool enable) { modulation_.enabled = enable; }
    void CmdLSCTaskPrioritySet(const Head&, u32 priority);
    void CmdLSCModulationSuspendSet(const Head&, bool suspend) { modulation_.suspended = suspend; }
    // Only notes the wish. ProcessLSC() moves it into state_ with the next live frame, while a new
    // crop takes it up at once.
    void CmdLSCSplittingEnableSet(const Head&, bool split) {
        split_ = split, normalisationPending_ = true;
    }
    // Shares the pending flag with the split, so changes to both between two frames reach the same
    // record.
    void CmdLSNormSelectSet(const Head&, eLSNormSelect select) {
        normSelect_ = select, normalisationPending_ = true;
    }
    void CmdALSFastmodeEnable(const Head&, bool enable);
    void CmdFlashLSCEnable(const Head&, bool enable);
    void CmdALS2ProfileSet(const Head&, const sCIspCmdChAls2ProfileSet* set);

    bool enabled_ = false;
    lsc::Modulation modulation_;
    // Atomic because callers write it from their own tasks while the filter's task reads it.
    std::atomic<eLSModulationMode> modulationMode_ = LS_MODULATION_BY_TABLES;
    // Each range packs two numbers, the first in the upper 16 bits and the last in the lower: 110
    // and 0 for brightness, 256 and 1 for strength. A new modulation table replaces both.
    u32 brightnessRange_ = 110 << 16, strengthRange_ = 256 << 16 | 1, debugFlags_ = 0;
    // What was asked for. The values in use are those in state_, and the pending flag says that
    // they have yet to be copied there.
    bool split_ = false, normalisationPending_ = false;
    eLSNormSelect normSelect_ = LS_NORM_SELECT_AUTO;

    // A replay replaces it for one record and then restores it.
    sLSCState state_ = {}; ///< of the last record
    // Zero until the first frame brings the values of the record in force.
    u32 chromaticity_[2] = {};
    bool binningChanged_ = false; ///< the next record is to say so
    // Goes up by one for each published record, those of crops and replays included, so the first
    // has 1. It wraps round to 0 after 2^32 records.
    u32 settingCounter_ = 0;
};
