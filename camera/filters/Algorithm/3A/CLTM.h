/*
 * Defines the local tone mapping commands and the filter class that both sends and runs them. A
 * public method sends the command object of its name, and CmdProcessor later calls the matching
 * Cmd handler, so both sides share one definition of the opcode and the argument types. The
 * handlers mostly pass their values to the driver in pLTMDrv. A derived class supplies the
 * handling of frames and uses that driver and ProcessFDInput for it.
 */
#pragma once
// A channel's local tone mapping: its settings, and the faces that it goes by. The public methods
// are commands for other tasks.

#include "camera/bases/CAFilterBase.h"
#include "camera/filters/Algorithm/3A/common/FrameFaces.h"
#include "camera/records/pipeline/config.h"

#include <memory>

class CLTMDrvLTM51;
struct sMetaData;

// The numbers serve as pins, by which a derived filter tells its inputs apart. CLTMFiske makes
// tables only from CLTM_INPUT_HITH.
enum eCLTMInput : std::uint32_t { CLTM_INPUT_FRONT_END, CLTM_INPUT_HITH };
enum eCLTMOutput : std::uint32_t { CLTM_OUTPUT_0 };
enum eCLTMPool : std::uint32_t { CLTM_POOL_0 };

/// This generation has nothing to configure.
struct sLTMConfigureParams {
    std::uint16_t reserved;
};

namespace ltm_command {

using camera::Answer;
// Each command carries a head with a now flag, followed by values of the listed types in that
// order.
template <typename... Arguments>
using Command = camera::NowCommand<Arguments...>;

// The opcodes are indices into the handler table in CmdProcessor, so they have to be distinct and
// below its size. They begin at 6 because the common commands, such as Reset, share the same
// table.
inline constexpr Command<std::uint16_t, std::uint16_t, eLTMMode> InitParamsSet{6};
inline constexpr Command<eLTMMode> ModeSet{7};
inline constexpr Command<sLTMConfigureParams> ParamsConfigure{8};
inline constexpr Command<std::uint16_t, std::uint16_t> ParamsReset{9};
inline constexpr Command<> DeInit{10};
inline constexpr Command<std::uint16_t> FilterStrengthSet{11};
// Answer marks a value that travels back: the sender passes a pointer to it, and the handler gets
// a reference to fill in.
inline constexpr Command<Answer<std::uint32_t>> FilterStrengthGet{12};
inline constexpr Command<bool> MSControlEnable{13};
inline constexpr Command<bool> EnableRGBToneCurve{14};
inline constexpr Command<> StartRGBToneCurve{15};
inline constexpr Command<> StopRGBToneCurve{16};
inline constexpr Command<bool> EnableHLGGammaCurve{17};
inline constexpr Command<> LtmUpdateSuspend{18};
inline constexpr Command<> LtmUpdateResume{19};
inline constexpr Command<> LtmUpdateStart{20};
inline constexpr Command<> LtmUpdateStop{21};
inline constexpr Command<std::uint16_t> LtmNShotUpdate{22};

} // namespace ltm_command

// Declares no BufferProcessor of its own. Handling the statistics is left to a derived class such
// as CLTMFiske.
class CLTM : public CAFilterBase {
  public:
    CLTM(const char* name, CObject* parent, int priority);
    ~CLTM() override;

    int InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode) {
        return ltm_command::InitParamsSet.send(*this, {true}, width, height, mode);
    }
    int ParamsReset(std::uint16_t width, std::uint16_t height) {
        return ltm_command::ParamsReset.send(*this, {true}, width, height);
    }
    int ModeSet(eLTMMode mode) { return ltm_command::ModeSet.send(*this, {true}, mode); }
    int ParamsConfigure(const sLTMConfigureParams& params) {
        return ltm_command::ParamsConfigure.send(*this, {true}, params);
    }
    int DeInit() { return ltm_command::DeInit.send(*this, {true}); }
    /// Doesn't wait.
    int FilterStrengthSet(std::uint16_t strength, bool now);
    int FilterStrengthGet(std::uint32_t* strength) {
        return ltm_command::FilterStrengthGet.send(*this, {true}, strength);
    }
    int MSControlEnable(bool enable) {
        return ltm_command::MSControlEnable.send(*this, {true}, enable);
    }

    /// The tables bring the global tone curve along: a fixed one until it is started.
    int EnableRGBToneCurve(bool enable) {
        return ltm_command::EnableRGBToneCurve.send(*this, {true}, enable);
    }
    // __func__ is evaluated here, so the trace shows this method's name and not that of Traced.
    int StartRGBToneCurve() { return Traced(__func__, ltm_command::StartRGBToneCurve); }
    int StopRGBToneCurve() { return Traced(__func__, ltm_command::StopRGBToneCurve); }
    int EnableHLGGammaCurve(bool enable) {
        return ltm_command::EnableHLGGammaCurve.send(*this, {true}, enable);
    }

    // The driver only stores these.
    int ltmUpdateStart() { return Traced(__func__, ltm_command::LtmUpdateStart); }
    int ltmUpdateStop() { return Traced(__func__, ltm_command::LtmUpdateStop); }
    // Not the same as the filter's own hold: this writes a driver property, while CmdUpdateSuspend
    // sets bUpdateSuspended_, which keeps finished tables from being posted.
    int ltmUpdateSuspend() { return Traced(__func__, ltm_command::LtmUpdateSuspend); }
    int ltmUpdateResume() { return Traced(__func__, ltm_command::LtmUpdateResume); }
    int ltmNShotUpdate(std::uint16_t count) {
        return Traced(__func__, ltm_command::LtmNShotUpdate, count);
    }

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override;
    int DbgLevelSet(int level) override;
    using CObject::Info;
    int Info() const override;

  protected:
    /// Hands the channel's newest faces to the driver.
    void ProcessFDInput(const sMetaData& meta);

    // Made in the constructor and owned by the filter. Protected, so a derived class can run the
    // driver on its statistics.
    std::unique_ptr<CLTMDrvLTM51> pLTMDrv;

  private:
    using Head = camera::NowHead;

    // Traces before sending, so the message appears even if the command is refused later.
    int Traced(const char* name, const auto& command, auto... arguments) {
        PELLUM_TRACE(DbgLevelGet(), "%s", name);
        return command.send(*this, {true}, arguments...);
    }

    void CmdReset(const Head&);
    // CLTMFiske goes on working out tables during a hold but doesn't post them, apart from the
    // very first.
    void CmdUpdateSuspend(const Head&) { bUpdateSuspended_ = true; }
    void CmdUpdateResume(const Head&) { bUpdateSuspended_ = false; }
    void CmdPropertyWrite(const Head&, std::uint32_t id, std::uint32_t value);
    void CmdPropertyRead(const Head&, std::uint32_t id, std::uint32_t& value);
    void CmdInitParamsSet(const Head&, std::uint16_t width, std::uint16_t height, eLTMMode mode);
    void CmdModeSet(const Head&, eLTMMode mode);
    // There is nothing to do, but the handler has to exist, because CmdProcessor insists on one
    // for the opcode it gets.
    void CmdParamsConfigure(const Head&, sLTMConfigureParams) {}
    void CmdParamsReset(const Head&, std::uint16_t width, std::uint16_t height);
    void CmdDeInit(const Head&);
    void CmdFilterStrengthSet(const Head&, std::uint16_t strength);
    void CmdFilterStrengthGet(const Head&, std::uint32_t& strength);
    void CmdMSControlEnable(const Head&, bool enable) { bMSControlEnable = enable; }
    void CmdEnableRGBToneCurve(const Head&, bool enable);
    void CmdStartRGBToneCurve(const Head&);
    void CmdStopRGBToneCurve(const Head&);
    /// For the commands that only write a property of the driver.
    template <std::uint32_t id, typename... Value>
    void CmdDriverProperty(const Head& head, Value... value) {
        // The fold turns an optional value into a number: no value gives 0, true gives 1 and a
        // count of 5 gives 5. Going through CmdPropertyWrite brings its refusal along for an id
        // that the driver doesn't take.
        CmdPropertyWrite(head, id, (0 + ... + value));
    }

    bool bMSControlEnable = false, bRgbToneCurveEnabled = false;
    // What a read of LTM_PROPERTY_VERSION answers until a write replaces it.
    std::uint32_t version_ = 1;
    // Too large for the stack.
    FrameFaces faces_;
};
