/*
 * Names the commands that algorithm control takes and gives other tasks typed methods for sending
 * them. Each constant ties an opcode to the argument types of its record, and both ends use the
 * same constant: a method here calls send on it, while the processor binds a handler to it with
 * on. The methods put a head in front of the arguments, with the channel where the command has
 * one, and pass back the result of send. They keep no state, so what a command changes is up to
 * its handler. A channel needs DownstreamInit first and DownstreamExit last.
 */
#pragma once
// What other tasks tell algorithm control. The handlers are in commands/.

#include "camera/bases/command.h"
#include "camera/drivers/Algorithm/LensShading/CAdaptiveLS.h"
#include "camera/filters/FESTAT/CFEStat.h"
#include "camera/records/capture/stills.h"
#include "camera/records/pipeline/config.h"
#include "camera/records/pipeline/multi_pass.h"
#include "camera/records/pipeline/outputs.h"
#include "camera/records/pipeline/tuning_controls.h"
#include "camera/records/statistics/statistics.h"
#include "camera/records/tuning.h"
#include "camera/wire/shading_commands.h"
#include "pellum/filters/CMultiFilter.h"

// Only pointers to these classes appear here, so declaring them is enough and their headers
// needn't be included.
class CFlowBase;
class CIspEngineClient;

namespace algo_command {

using camera::Answer;
// Fixes the channel head as the start of the record, so that a command has to spell out only its
// own arguments. Commands without a channel use camera::NowCommand instead.
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

// The number in braces is the opcode that the processor looks handlers up by, so two commands must
// not share one. The types stand in the order of the handler's parameters after the head. Here the
// first two are the same type, and only their position tells the video flow from the still flow.
inline constexpr Command<CFlowBase*, CFlowBase*, CIspEngineClient*> DownstreamInit{0};
inline constexpr Command<std::uint32_t, std::uint32_t> PropertyWrite{1};
// An Answer travels back to the sender. The sending method passes a pointer to the place for it,
// and the handler gets a reference to fill in, as CmdStripProcessingFrameCntGet does with its
// count.
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> PropertyRead{2};
inline constexpr Command<int, bool> ComponentEnable{3};
inline constexpr Command<int, sBTRect> ComponentRegionSet{4};
inline constexpr Command<int, sBTRect> ComponentRegionSetAgain{5}; ///< the same, by another number
inline constexpr Command<bool> DPCEnable{6};
// The record holds the table's address and not its contents, so the table has to stay in place at
// least until the handler has read it. The number after the pointer is its size in bytes.
inline constexpr Command<const void*, std::uint32_t, eImageCaptureType, std::uint32_t>
    DefectivePixelTableConfig{7};
// After the colour come the gain, the offsets in and out, the clip maximum, the white level and
// the bits, as BLCConfig below names them. The last five have one type, so the compiler won't
// notice if two of them change places.
inline constexpr Command<eColorChannel, std::uint16_t, std::uint32_t, std::uint32_t, std::uint32_t,
                         std::uint32_t, std::uint32_t>
    BLCConfig{8};
inline constexpr Command<std::uint16_t> ZeroBiasSet{9};
inline constexpr Command<> OutputConfig{10};
inline constexpr Command<bool> RNFEnable{11};
inline constexpr Command<std::uint16_t, std::uint16_t> RNFOptCenterSet{12};
inline constexpr Command<std::uint16_t> RNFRadiusScaleSet{13};
inline constexpr Command<std::uint8_t, std::uint8_t> RNFBinningModeSet{14};
inline constexpr Command<bool> RNFKnobGainAdaptationEnable{15};
// The argument is the struct itself, and the getter that follows answers with the same type. A
// caller can therefore read the table, change an entry and send the whole table back.
inline constexpr Command<sRNFGainAdaptationTable> RNFKnobGainAdaptationTableSet{16};
inline constexpr Command<Answer<sRNFGainAdaptationTable>> RNFKnobGainAdaptationTableGet{17};
// Only the address of the gains is passed, without a count, so the sender and the handler have to
// agree on how many there are.
inline constexpr Command<const std::uint16_t*> RNFRadialGainsInit{18};
inline constexpr Command<std::uint8_t> RNFKnobSet{19};
inline constexpr Command<Answer<std::uint8_t>> RNFKnobGet{20};
// The use case comes before the strength both here and in the getter. Each use case is set and
// read by a command of its own.
inline constexpr Command<eCIspNoiseReductionUseCase, std::uint8_t> RNFStrengthSet{21};
inline constexpr Command<eCIspNoiseReductionUseCase, Answer<std::uint8_t>> RNFStrengthGet{22};
inline constexpr Command<std::uint32_t, bool> HREnable{23};
inline constexpr Command<sBTRect> FSCLCropSet{24};
inline constexpr Command<std::uint16_t, std::uint16_t> FSCLOutputSizeSet{25};
inline constexpr Command<PDAF::Sensor> PDAFSensorSet{26};
// The pointer is to const: the handler may read the configuration but not write to it. The flash
// command that follows works the same way, while the parameters for the cropped image are passed
// as a struct.
inline constexpr Command<const sCIspCmdVemraChLSCConfigure*> LsParamsFullImageSet{27};
inline constexpr Command<const sCIspCmdVemraChFlashLSCConfigure*> FlashLsParamsFullImageSet{28};
inline constexpr Command<sLSParamsCropped> LSParamsCroppedImageSet{29};
inline constexpr Command<eLSMode> LensShadingModeSet{30};
inline constexpr Command<bool, eCIspALSMethod> ALSEnableSet{31};
inline constexpr Command<eALSCOpMode> ALSCOperationModeSet{32};
/// The values are those of sALSPolynomial.
inline constexpr Command<std::uint8_t, std::uint8_t, std::uint32_t,
                         std::array<std::int64_t, ALS_DEGREE_POLYNOMIALS>>
    ALSPolynomialTableSet{33};
inline constexpr Command<eALSTestPattern> ALSTestPatternSet{34};
inline constexpr Command<const sCIspCmdChAls2ProfileSet*> ALS2ProfileSet{35};
inline constexpr Command<bool> ALSFastmodeEnable{36};
inline constexpr Command<bool> FlashLSCEnable{37};
inline constexpr Command<bool> SBSEnable{38};
inline constexpr Command<bool, bool> DualRsclEnable{39};
inline constexpr Command<eCIspNoiseReductionUseCase, eCIspMBNRMode, bool> MBNREnable{40};
inline constexpr Command<eCIspNoiseReductionUseCase, std::uint8_t, std::uint8_t, std::uint8_t>
    MBNRConfig{41};
inline constexpr Command<eCIspNoiseReductionUseCase, Answer<sIspMBNRConfigInfo>> MBNRConfigGet{42};
// Width, height and number of levels go in, in that order, and the configuration worked out for
// them comes back. The $ is part of the name; standard C++ doesn't promise it in identifiers, but
// the common compilers accept it as an extension.
inline constexpr Command<std::uint32_t, std::uint32_t, std::uint32_t, Answer<sMsMbnrM$ConfigInfo>>
    MsMBNRM$ConfigGet{43};
inline constexpr Command<std::uint16_t, std::uint16_t, bool> TFConfig{44};
// Two buffers, each an address followed by its stride, then the width, the height, the mode and
// the pixel format. The reference comes before the history, and since both have the same types a
// swap would go unnoticed.
inline constexpr Command<void*, std::uint32_t, void*, std::uint32_t, std::uint16_t, std::uint16_t,
                         std::uint16_t, eFEPixelFormat>
    BufConfig{45};
inline constexpr Command<bool> TFEnable{46};
inline constexpr Command<bool, std::uint32_t> TFTNRAverageEnable{47};
inline constexpr Command<std::uint32_t> TFTNRAverageFrameCountSet{48};
inline constexpr Command<std::uint32_t, std::uint8_t> SHKnobSet{49};
inline constexpr Command<std::uint32_t, Answer<std::uint8_t>> SHKnobGet{50};
inline constexpr Command<std::uint8_t> NFKnobSet{51};
inline constexpr Command<Answer<std::uint8_t>> NFKnobGet{52};
inline constexpr Command<std::uint8_t> CNFKnobSet{53};
inline constexpr Command<Answer<std::uint8_t>> CNFKnobGet{54};
inline constexpr Command<bool, bool> CNFEnable{55};
inline constexpr Command<std::uint32_t> LuxAdaptationSuspend{56};
inline constexpr Command<std::uint32_t> LuxAdaptationResume{57};
inline constexpr Command<std::uint32_t, sLATable, sLATableBias> LuxAdaptationTableSet{58};
// The table and the bias are plain pointers here and not Answers, so the handler gets the caller's
// pointers themselves and has to write through them. Both targets must live until that has
// happened. The getter of the input mode does the same.
inline constexpr Command<std::uint32_t, sLATable*, sLATableBias*> LuxAdaptationTableGet{59};
inline constexpr Command<eLuxScale> LuxAdaptationInputModeSet{60};
inline constexpr Command<eLuxScale*> LuxAdaptationInputModeGet{61};
inline constexpr Command<std::uint32_t, std::uint32_t> LuxAdaptationOpModeSet{62};
inline constexpr Command<int, bool> SubBlockLock{63};
// The last argument is a 16-bit number, though the sending method takes a bool for it: true goes
// out as 1 and false as 0.
inline constexpr Command<const std::uint16_t*, std::uint16_t, std::uint16_t, std::uint16_t,
                         std::uint16_t>
    GammaMemAccess{64};
inline constexpr Command<const std::int16_t*, eAlgoControlFlowType> CSCCoefficientsSet{65};
inline constexpr Command<sCLRProcCSCSettings, eAlgoControlFlowType> CSCConfigSet{66};
inline constexpr Command<sThumbnailConfig> ThumbnailConfigSet{67};
inline constexpr Command<std::uint16_t, std::uint16_t> ThumbnailDownsampleSet{68};
inline constexpr Command<std::uint32_t, std::uint16_t, std::uint16_t> LocalHistConfigSet{69};
// The first two values, the phases, are signed, so a grid may be given a negative phase. The
// block's width and height are unsigned.
inline constexpr Command<std::int32_t, std::int32_t, std::uint16_t, std::uint16_t> LTMGridConfig{
    70};
inline constexpr Command<bool> LTMRGBToneCurveEnable{71};
inline constexpr Command<std::uint16_t, std::uint16_t> LTMCompGainConfig{72};
inline constexpr Command<std::uint32_t> LTMProcModeSet{73};
inline constexpr Command<Answer<std::uint32_t>> HITHBufferSizeGet{74};
/// The thumbnails' switches, those of the local and the global histogram, then regions and sizes.
inline constexpr Command<std::array<bool, HITH_MAX_THUMBNAIL_COUNT>, bool, bool, const sBTRect*,
                         const sBTRect*, sSize16, sSize16>
    HITHStatConfig{75};
inline constexpr Command<sCTFMotionParams> CTFParamSet{76};
inline constexpr Command<bool> SqrtToneCurveEnable{77};
inline constexpr Command<std::uint32_t, std::uint8_t> LCEKnobSet{78};
inline constexpr Command<std::uint32_t, Answer<std::uint8_t>> LCEKnobGet{79};
inline constexpr Command<std::uint32_t, bool> ClrProcOutputFormatSet{80};
inline constexpr Command<std::uint32_t, sBTRect> ClrProcCropSet{81};
inline constexpr Command<bool, std::uint32_t> ClrProcOutputEnable{82};
/// The second argument has no meaning.
inline constexpr Command<sAlgoCtrlGDCGeometry, std::uint32_t, Answer<sCIspRect>>
    BESOutputValidRectGet{83};
// Width, height, padding rows and buffer height are four numbers of the same type in a row. Only
// their order tells them apart, so it must be the same here, in the sending method and in the
// handler.
inline constexpr Command<std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t, eBackEndOutput>
    OutputSizeSet{84};
inline constexpr Command<eBESProcOutputFormat, eBESProcOutputPackType, eBackEndOutput, bool>
    OutputFormatSet{85};
inline constexpr Command<sBTRect, eBackEndOutput> ScalerCropSet{86};
inline constexpr Command<std::uint8_t, std::uint8_t, eBackEndOutput> ChromaSampleOffsetSet{87};
inline constexpr Command<sBTRect, std::uint8_t> Zoom1xCropSet{88};
inline constexpr Command<std::array<std::uint32_t, 4>> VisAlgParamSet{89};
inline constexpr Command<std::uint8_t> ScalerSharpnessKnobSet{90};
inline constexpr Command<Answer<std::uint8_t>> ScalerSharpnessKnobGet{91};
// The head names no channel, so the answer is one count for the whole filter. The handler in
// CAlgoControl answers 0.
inline constexpr camera::NowCommand<Answer<std::uint32_t>> StripProcessingFrameCntGet{92};
inline constexpr Command<eBackEndOutput, bool, std::uint32_t> OutputStreamEnable{93};
inline constexpr Command<bool> InterleaveSet{94};
inline constexpr Command<bool, bool, std::uint32_t> AuxSclPyrConfig{95};
/// The last answer isn't 0 when there is no picture to make a level of.
inline constexpr Command<Answer<sPyrVioOutputConfigInfo>, std::uint16_t, Answer<std::uint16_t>>
    PYRVIOOutputConfig{96};
inline constexpr Command<bool, bool, bool, bool> TileGDCEnable{97};
inline constexpr Command<float, float> TileGDCStrengthSet{98};
inline constexpr Command<sAlgoCtrlGDCGeometry, Answer<float>> MaxGDCStrengthGet{99};
inline constexpr Command<std::uint32_t> AuxSclCascadeEnable{100};
inline constexpr Command<bool> YUVReplayEnable{101};
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> MaxInputTileLinesGet{102};
// 103 to 176, 194 and 195 set the statistics up: statistics_rows.h.
inline constexpr Command<bool, std::uint8_t> StatEnable{172};
inline constexpr Command<> ReProcessingGo{177};
// A 32-bit value and not a bool; the sending method below only ever makes it 0 or 1.
inline constexpr Command<std::uint32_t> FDEnable{178};
// Two commands with the same argument types share this declaration. Their numbers aren't
// neighbours: 180 to 182 belong to the commands that follow.
inline constexpr Command<std::uint32_t, std::uint32_t> SetFDOutputSize{179},
    BEIFPixelFormatSet{183};
/// The third argument has no meaning.
inline constexpr Command<sSize16, sBTRect, std::uint16_t, bool> SetFDCropRegion{180};
/// Width and height of one map, then of the other.
inline constexpr Command<std::uint16_t*, std::uint16_t*, std::uint16_t*, std::uint16_t*>
    GetFDMapSize{181};
// A size, a rectangle and a second size go in. The results come back through four plain pointers,
// which must stay valid until the handler has written to them.
inline constexpr Command<sSize16, sBTRect, sSize16, std::uint16_t*, std::uint16_t*, std::uint16_t*,
                         std::uint16_t*>
    QueryFDMapSize{182};
// No channel is named because the handler sets one flag, bFDBypass, in the state that the channels
// share.
inline constexpr camera::NowCommand<bool> FDSuspend{184};
inline constexpr Command<bool, std::uint32_t> VisionResEnable{185};
inline constexpr Command<sBTRect, std::uint32_t> VisionResCropSet{186};
inline constexpr Command<std::uint16_t, std::uint16_t, std::uint32_t> VisionResSizeSet{187};
inline constexpr Command<bool> SuspendAWB{189};
// Bit n of the mask stands for channel n, and 0 turns the control off. Mask 6, for example, takes
// in channels 1 and 2.
inline constexpr camera::NowCommand<std::uint32_t> MSControlEnable{190};
inline constexpr Command<std::uint32_t> SlaveCameraProcessingConfig{191};
// The list isn't strictly in the order of the numbers: this is 188, although 191 stands before it.
// Look through the whole list before giving a number to a new command.
inline constexpr Command<bool, bool> PDEEnable{188};
inline constexpr Command<eCIspCamProcessingMode> CameraProcessingConfig{192};
inline constexpr Command<bool> LTMMetaDataConfig{193};
inline constexpr Command<> StopCTF{196};
// The array's length is part of the type, so a sender with more or fewer than seven flags won't
// compile.
inline constexpr Command<std::array<bool, 7>> FocusPixelEnable{197};
inline constexpr Command<bool> RawPDPEnable{198};
inline constexpr Command<sKeyPointConfig> KeyPointConfigSet{199};
inline constexpr Command<bool> KeyPointEnableSet{200};
inline constexpr Command<Answer<sKeyPointConfig>> KeyPointConfigGet{201};
inline constexpr Command<Answer<bool>> KeyPointEnableGet{202};
// The last argument is a 16-bit number that the sending method fills from a bool, as 1 or 0.
inline constexpr Command<eCIspMetaDataUseCase, std::uint16_t, std::uint16_t> SetMetaDataRequired{
    203};
inline constexpr Command<> WaitOutputStreamChangeReady{204};
inline constexpr Command<eControlType, eControlMode> ManualControlEnable{205};
inline constexpr Command<const std::uint16_t*, bool> ManualControlConfigWB{206};
// The coefficients are signed, unlike the gains and curves of the neighbouring commands. No count
// goes with them, so both ends must agree on the length.
inline constexpr Command<const std::int16_t*> ManualControlConfigCCM{207};
inline constexpr Command<const std::uint16_t*> ManualControlConfigGTC{208};
inline constexpr Command<bool, std::uint16_t, const std::uint16_t*> ManualControlConfigLTM{209};
inline constexpr Command<const std::uint16_t*> ManualControlConfigLTMGTC{210};
inline constexpr Command<const sCIspBracketingTuningInfo*> BracketingTuningSet{211};
// The pointer isn't to const, unlike the one of the set command: here the handler writes to the
// caller's struct.
inline constexpr Command<sCIspBracketingTuningInfo*> BracketingTuningGet{212};
inline constexpr Command<bool, bool> PDCRawEnable{213};
inline constexpr Command<bool, bool> FPCDataEnable{214};
inline constexpr Command<float> AEMasterSlaveRatioSet{215};
inline constexpr Command<bool> Reset{216};
inline constexpr Command<bool> VIOEnable{217};
inline constexpr Command<> DownstreamExit{218};
/// Not while local tone mapping is stopped: the last tables are of another scene.
inline constexpr Command<bool> LTMTablesEnable{219};
inline constexpr Command<bool> StillClrProcOutputEnable{220};
// One more than the highest number in use, 220. A command added as 221 has to raise this to 222,
// or its number would lie outside the total.
inline constexpr std::size_t ALGOCTRL_CMD_TOT = 221;

} // namespace algo_command

// The sending side of the commands, for callers in other tasks. The methods don't touch a
// channel's descriptor themselves; the work is done in the handler that the processor finds for
// the number. Methods with a body here return what send returns, except PYRVIOOutputConfig, which
// also takes an answer into account.
class CAlgoControlCommands : public CMultiFilter {
  public:
    // The channel count goes to the base class twice, so its first two counts are equal. The
    // remaining numbers are the same for any count of channels.
    CAlgoControlCommands(const char* name, CObject* parent, int priority, std::size_t channels)
        : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 14, 18, 5) {}

    // Has to come before work that needs the channel's driver, since the handler creates it. The
    // handler checks that the channel exists and that videoFlow and client aren't null. It stores
    // stillFlow without a check, so a channel may do without one. The objects are kept as pointers
    // until DownstreamExit and have to live that long.
    int DownstreamInit(std::size_t channel, CFlowBase* videoFlow, CFlowBase* stillFlow,
                       CIspEngineClient* client) {
        return algo_command::DownstreamInit.send(*this, {channel, true}, videoFlow, stillFlow,
                                                 client);
    }
    /// The idle channel lets go of its flows and its client.
    int DownstreamExit(std::size_t channel) {
        // The handler checks that the channel's state is ALGOCTRL_IDLE, so its frames must be
        // finished first. It deletes the driver and then clears the three pointers that
        // DownstreamInit stored; after that the channel needs DownstreamInit again.
        return algo_command::DownstreamExit.send(*this, {channel, true});
    }
    // The result is written to config, while the return value only tells how sending went. Check
    // the return value before using config.
    int MsMBNRM$ConfigGet(std::size_t channel, std::uint32_t width, std::uint32_t height,
                          std::uint32_t levels, sMsMbnrM$ConfigInfo* config) {
        return algo_command::MsMBNRM$ConfigGet.send(*this, {channel, true}, width, height, levels,
                                                    config);
    }
    /// While white balance is held, no frame waits for a result of its own.
    int SuspendAWB(std::size_t channel, bool suspend) {
        return algo_command::SuspendAWB.send(*this, {channel, true}, suspend);
    }
    int HITHBufferSizeGet(std::size_t channel, std::uint32_t* size) {
        return algo_command::HITHBufferSizeGet.send(*this, {channel, true}, size);
    }
    /// For one of the engine's two pipes. The command is the statistics filter's, and gets the
    /// answers.
    int StatCommand(std::size_t channel, std::uint8_t pipe, pellumMsgCmd& command);
    // The pipe comes before the switch here but after it in the record. StatEnable(0, 1, false)
    // sends false and then 1, which turns pipe 1 off. Sent in the order of the parameters, the
    // same values would ask for pipe 0 to be turned on.
    int StatEnable(std::size_t channel, std::uint8_t pipe, bool enable) {
        return algo_command::StatEnable.send(*this, {channel, true}, enable, pipe);
    }
    // The command has a 32-bit argument, so true is sent as 1 and false as 0.
    int FDEnable(std::size_t channel, bool enable) {
        return algo_command::FDEnable.send(*this, {channel, true}, enable);
    }
    int PDEEnable(std::size_t channel, bool preview, bool still) {
        return algo_command::PDEEnable.send(*this, {channel, true}, preview, still);
    }
    // Takes no channel, since the flag it sets is shared: suspending for one camera suspends for
    // the others too. The same call with false lifts it again.
    int FDSuspend(bool suspend) { return algo_command::FDSuspend.send(*this, {true}, suspend); }
    // The command has a bool, but this method sends true each time, so a caller can ask for a
    // reset and not take one back.
    int Reset(std::size_t channel) {
        return algo_command::Reset.send(*this, {channel, true}, true);
    }
    int PropertyWrite(std::size_t channel, std::uint32_t property, std::uint32_t value) {
        return algo_command::PropertyWrite.send(*this, {channel, true}, property, value);
    }
    int ComponentEnable(std::size_t channel, int component, bool enable) {
        return algo_command::ComponentEnable.send(*this, {channel, true}, component, enable);
    }
    // Sends number 4. The command with number 5 has the same arguments, but no call here uses it.
    int ComponentRegionSet(std::size_t channel, int component, const sBTRect& region) {
        return algo_command::ComponentRegionSet.send(*this, {channel, true}, component, region);
    }
    int DPCEnable(std::size_t channel, bool enable) {
        return algo_command::DPCEnable.send(*this, {channel, true}, enable);
    }
    // Passes on the address of the table and its size in bytes. The caller keeps the table and
    // must not free or change it before the handler has read it.
    int DefectivePixelTableConfig(std::size_t channel, const void* table, std::uint32_t bytes,
                                  eImageCaptureType type, std::uint32_t config) {
        return algo_command::DefectivePixelTableConfig.send(*this, {channel, true}, table, bytes,
                                                            type, config);
    }
    // The names show what the plain numbers of the command stand for. Keep the parameters in the
    // order of the record, because the compiler would accept two swapped numbers of the same type.
    int BLCConfig(std::size_t channel, eColorChannel color, std::uint16_t gain,
                  std::uint32_t offsetIn, std::uint32_t offsetOut, std::uint32_t clipMax,
                  std::uint32_t white, std::uint32_t bits) {
        return algo_command::BLCConfig.send(*this, {channel, true}, color, gain, offsetIn,
                                            offsetOut, clipMax, white, bits);
    }
    int RNFEnable(std::size_t channel, bool enable) {
        return algo_command::RNFEnable.send(*this, {channel, true}, enable);
    }
    int RNFOptCenterSet(std::size_t channel, std::uint16_t x, std::uint16_t y) {
        return algo_command::RNFOptCenterSet.send(*this, {channel, true}, x, y);
    }
    int RNFBinningModeSet(std::size_t channel, std::uint8_t binningH, std::uint8_t binningV) {
        return algo_command::RNFBinningModeSet.send(*this, {channel, true}, binningH, binningV);
    }
    // Takes the table by reference to spare the caller a pointer; the command's argument is the
    // struct, so a null table can't be sent.
    int RNFKnobGainAdaptationTableSet(std::size_t channel, const sRNFGainAdaptationTable& table) {
        return algo_command::RNFKnobGainAdaptationTableSet.send(*this, {channel, true}, table);
    }
    int RNFKnobSet(std::size_t channel, std::uint8_t knob) {
        return algo_command::RNFKnobSet.send(*this, {channel, true}, knob);
    }
    int RNFStrengthSet(std::size_t channel, eCIspNoiseReductionUseCase useCase,
                       std::uint8_t strength) {
        return algo_command::RNFStrengthSet.send(*this, {channel, true}, useCase, strength);
    }
    int FSCLCropSet(std::size_t channel, const sBTRect& crop) {
        return algo_command::FSCLCropSet.send(*this, {channel, true}, crop);
    }
    int FSCLOutputSizeSet(std::size_t channel, std::uint16_t width, std::uint16_t height) {
        return algo_command::FSCLOutputSizeSet.send(*this, {channel, true}, width, height);
    }
    int PDAFSensorSet(std::size_t channel, const PDAF::Sensor& sensor) {
        return algo_command::PDAFSensorSet.send(*this, {channel, true}, sensor);
    }
    int LsParamsFullImageSet(std::size_t channel, const sCIspCmdVemraChLSCConfigure* record) {
        return algo_command::LsParamsFullImageSet.send(*this, {channel, true}, record);
    }
    // Takes the polynomial apart into the arguments of the command: the anchor, the number of
    // coefficients, the colour temperature and the coefficients. std::to_array makes a std::array
    // of the built-in array, which couldn't be passed by value. The whole array goes along,
    // whatever count says, so count has to tell the handler how many entries matter.
    int ALSPolynomialTableSet(std::size_t channel, std::uint8_t anchor,
                              const sALSPolynomial& polynomial) {
        return algo_command::ALSPolynomialTableSet.send(*this, {channel, true}, anchor,
                                                        polynomial.count, polynomial.cct,
                                                        std::to_array(polynomial.coefficients));
    }
    int ALSTestPatternSet(std::size_t channel, eALSTestPattern pattern) {
        return algo_command::ALSTestPatternSet.send(*this, {channel, true}, pattern);
    }
    int ALS2ProfileSet(std::size_t channel, const sCIspCmdChAls2ProfileSet* set) {
        return algo_command::ALS2ProfileSet.send(*this, {channel, true}, set);
    }
    // Unlike LsParamsFullImageSet, this takes the parameters themselves and not a pointer to a
    // record.
    int LSParamsCroppedImageSet(std::size_t channel, const sLSParamsCropped& params) {
        return algo_command::LSParamsCroppedImageSet.send(*this, {channel, true}, params);
    }
    int LensShadingModeSet(std::size_t channel, eLSMode mode) {
        return algo_command::LensShadingModeSet.send(*this, {channel, true}, mode);
    }
    int ALSEnableSet(std::size_t channel, bool enable, eCIspALSMethod method) {
        return algo_command::ALSEnableSet.send(*this, {channel, true}, enable, method);
    }
    int ALSCOperationModeSet(std::size_t channel, eALSCOpMode mode) {
        return algo_command::ALSCOperationModeSet.send(*this, {channel, true}, mode);
    }
    int SBSEnable(std::size_t channel, bool enable) {
        return algo_command::SBSEnable.send(*this, {channel, true}, enable);
    }
    int DualRsclEnable(std::size_t channel, bool enable, bool halved) {
        return algo_command::DualRsclEnable.send(*this, {channel, true}, enable, halved);
    }
    int MBNREnable(std::size_t channel, eCIspNoiseReductionUseCase useCase, eCIspMBNRMode mode,
                   bool chroma) {
        return algo_command::MBNREnable.send(*this, {channel, true}, useCase, mode, chroma);
    }
    int MBNRConfig(std::size_t channel, eCIspNoiseReductionUseCase useCase, std::uint8_t luma,
                   std::uint8_t chroma, std::uint8_t band) {
        return algo_command::MBNRConfig.send(*this, {channel, true}, useCase, luma, chroma, band);
    }
    int TFConfig(std::size_t channel, std::uint16_t first, std::uint16_t second, bool history) {
        return algo_command::TFConfig.send(*this, {channel, true}, first, second, history);
    }
    // The stride after each pointer belongs to that buffer, while the width, height, mode and
    // format are given once for both. The caller still owns the two buffers.
    int BufConfig(std::size_t channel, void* reference, std::uint32_t referenceStride,
                  void* history, std::uint32_t historyStride, std::uint16_t width,
                  std::uint16_t height, std::uint16_t mode, eFEPixelFormat format) {
        return algo_command::BufConfig.send(*this, {channel, true}, reference, referenceStride,
                                            history, historyStride, width, height, mode, format);
    }
    int TFEnable(std::size_t channel, bool enable) {
        return algo_command::TFEnable.send(*this, {channel, true}, enable);
    }
    // Here flag is a bool, but the record has a 16-bit number in its place, so it arrives as 0 or
    // 1. The offset, read and size before it are 16-bit as well, and only their order tells them
    // apart.
    int GammaMemAccess(std::size_t channel, const std::uint16_t* table, std::uint16_t offset,
                       std::uint16_t read, std::uint16_t size, bool flag) {
        return algo_command::GammaMemAccess.send(*this, {channel, true}, table, offset, read, size,
                                                 flag);
    }
    // Sends only the address of the coefficients, without a count. The flow says which of the
    // flows they are for, so setting both takes two calls.
    int CSCCoefficientsSet(std::size_t channel, const std::int16_t* coefficients,
                           eAlgoControlFlowType flow) {
        return algo_command::CSCCoefficientsSet.send(*this, {channel, true}, coefficients, flow);
    }
    int CSCConfigSet(std::size_t channel, const sCLRProcCSCSettings& settings,
                     eAlgoControlFlowType flow) {
        return algo_command::CSCConfigSet.send(*this, {channel, true}, settings, flow);
    }
    int ThumbnailConfigSet(std::size_t channel, const sThumbnailConfig& config) {
        return algo_command::ThumbnailConfigSet.send(*this, {channel, true}, config);
    }
    int LTMGridConfig(std::size_t channel, std::int32_t phaseX, std::int32_t phaseY,
                      std::uint16_t blockWidth, std::uint16_t blockHeight) {
        return algo_command::LTMGridConfig.send(*this, {channel, true}, phaseX, phaseY, blockWidth,
                                                blockHeight);
    }
    /// Only local tone mapping can be locked: new tables are ignored then.
    int SubBlockLock(std::size_t channel, int component, bool lock) {
        return algo_command::SubBlockLock.send(*this, {channel, true}, component, lock);
    }
    // The crop comes before the flow here, but the command wants the flow first, as a 32-bit
    // number. Keep the swap when changing either side.
    int ClrProcCropSet(std::size_t channel, const sBTRect& crop, eAlgoControlFlowType flow) {
        return algo_command::ClrProcCropSet.send(*this, {channel, true}, flow, crop);
    }
    // The channel comes last here, unlike in the other methods that take one. Both parameters are
    // 32-bit numbers, so a swap compiles: InterleaveSet(1, 0) turns it on for channel 0, while
    // InterleaveSet(0, 1) turns it off for channel 1. A value other than 0 counts as on, so 2
    // sends true as well.
    int InterleaveSet(std::uint32_t enable, std::uint32_t channel) {
        return algo_command::InterleaveSet.send(*this, {channel, true}, enable != 0);
    }
    int FlashLsParamsFullImageSet(std::size_t channel,
                                  const sCIspCmdVemraChFlashLSCConfigure* record) {
        return algo_command::FlashLsParamsFullImageSet.send(*this, {channel, true}, record);
    }
    int ALSFastmodeEnable(std::size_t channel, bool enable) {
        return algo_command::ALSFastmodeEnable.send(*this, {channel, true}, enable);
    }
    int FlashLSCEnable(std::size_t channel, bool enable) {
        return algo_command::FlashLSCEnable.send(*this, {channel, true}, enable);
    }
    int SqrtToneCurveEnable(std::size_t channel, bool enable) {
        return algo_command::SqrtToneCurveEnable.send(*this, {channel, true}, enable);
    }
    int LTMRGBToneCurveEnable(std::size_t channel, bool enable) {
        return algo_command::LTMRGBToneCurveEnable.send(*this, {channel, true}, enable);
    }
    // Takes effect for one channel. It is a separate command from SubBlockLock, so undoing the one
    // doesn't undo the other.
    int LTMTablesEnable(std::size_t channel, bool enable) {
        return algo_command::LTMTablesEnable.send(*this, {channel, true}, enable);
    }
    int LTMCompGainConfig(std::size_t channel, std::uint16_t width, std::uint16_t height) {
        return algo_command::LTMCompGainConfig.send(*this, {channel, true}, width, height);
    }
    /// The colour block's own picture takes the host's code for its format, and each frame's crop.
    int ClrProcOutputFormatSet(std::size_t channel, std::uint32_t format, bool compress) {
        // The format goes out as the plain number it came in as, with no check here that the code
        // is a known one.
        return algo_command::ClrProcOutputFormatSet.send(*this, {channel, true}, format, compress);
    }
    int StillClrProcOutputEnable(std::size_t channel, bool enable) {
        return algo_command::StillClrProcOutputEnable.send(*this, {channel, true}, enable);
    }
    // The frame number goes along with the switch, so the handler knows which frame the change is
    // meant for.
    int ClrProcOutputEnable(std::size_t channel, bool enable, std::uint32_t frame) {
        return algo_command::ClrProcOutputEnable.send(*this, {channel, true}, enable, frame);
    }
    int ChromaSampleOffsetSet(std::size_t channel, std::uint8_t offsetH, std::uint8_t offsetV,
                              eBackEndOutput output) {
        return algo_command::ChromaSampleOffsetSet.send(*this, {channel, true}, offsetH, offsetV,
                                                        output);
    }
    int VIOEnable(std::size_t channel, bool enable) {
        return algo_command::VIOEnable.send(*this, {channel, true}, enable);
    }
    // The size, padding and buffer height are for the one output named last. Each output needs a
    // call of its own, and so do its format and its crop, which have separate commands.
    int OutputSizeSet(std::size_t channel, std::uint16_t width, std::uint16_t height,
                      std::uint16_t paddingRows, std::uint16_t bufferHeight,
                      eBackEndOutput output) {
        return algo_command::OutputSizeSet.send(*this, {channel, true}, width, height, paddingRows,
                                                bufferHeight, output);
    }
    int OutputFormatSet(std::size_t channel, eBESProcOutputFormat format,
                        eBESProcOutputPackType packType, eBackEndOutput output, bool compress) {
        return algo_command::OutputFormatSet.send(*this, {channel, true}, format, packType, output,
                                                  compress);
    }
    int ScalerCropSet(std::size_t channel, const sBTRect& crop, eBackEndOutput output) {
        return algo_command::ScalerCropSet.send(*this, {channel, true}, crop, output);
    }
    // The scaler is a plain 8-bit number here, whereas ScalerCropSet names its output by an
    // enumerator. The two must not be mixed up, even though both take a crop before it.
    int Zoom1xCropSet(std::size_t channel, const sBTRect& crop, std::uint8_t scaler) {
        return algo_command::Zoom1xCropSet.send(*this, {channel, true}, crop, scaler);
    }
    // The output comes first here and in the record, but last in the methods for its size, format
    // and crop.
    int OutputStreamEnable(std::size_t channel, eBackEndOutput output, bool enable,
                           std::uint32_t value) {
        return algo_command::OutputStreamEnable.send(*this, {channel, true}, output, enable, value);
    }
    int AuxSclPyrConfig(std::size_t channel, bool enable, bool chroma, std::uint32_t levels) {
        return algo_command::AuxSclPyrConfig.send(*this, {channel, true}, enable, chroma, levels);
    }
    int YUVReplayEnable(std::size_t channel, bool enable) {
        return algo_command::YUVReplayEnable.send(*this, {channel, true}, enable);
    }
    int ReProcessingGo(std::size_t channel) {
        return algo_command::ReProcessingGo.send(*this, {channel, true});
    }
    int CameraProcessingConfig(std::size_t channel, eCIspCamProcessingMode mode) {
        return algo_command::CameraProcessingConfig.send(*this, {channel, true}, mode);
    }
    // The command has a 16-bit number where this method has enable, so true arrives as 1. It
    // stands right after the field, which has the same type in the record.
    int SetMetaDataRequired(std::size_t channel, eCIspMetaDataUseCase useCase, std::uint16_t field,
                            bool enable) {
        return algo_command::SetMetaDataRequired.send(*this, {channel, true}, useCase, field,
                                                      enable);
    }
    int WaitOutputStreamChangeReady(std::size_t channel) {
        return algo_command::WaitOutputStreamChangeReady.send(*this, {channel, true});
    }
    // The value is an Answer: it is written to the caller's variable, while the return value stays
    // free for the result of sending. PropertyWrite is the counterpart with the same property
    // numbers.
    int PropertyRead(std::size_t channel, std::uint32_t property, std::uint32_t* value) {
        return algo_command::PropertyRead.send(*this, {channel, true}, property, value);
    }
    int HREnable(std::size_t channel, std::uint32_t useCase, bool enable) {
        return algo_command::HREnable.send(*this, {channel, true}, useCase, enable);
    }
    // Four switches of one type, told apart only by position. All four are sent on each call, so a
    // caller who wants to change one has to give the present values of the other three.
    int TileGDCEnable(std::size_t channel, bool enPrev, bool enStill, bool third, bool fourth) {
        return algo_command::TileGDCEnable.send(*this, {channel, true}, enPrev, enStill, third,
                                                fourth);
    }
    int AuxSclCascadeEnable(std::size_t channel, std::uint32_t enable) {
        return algo_command::AuxSclCascadeEnable.send(*this, {channel, true}, enable);
    }
    // Sets the whole group at once, so the mask must name all the channels that belong to it: 3
    // puts channels 0 and 1 in sync and takes the others out. The handler also forgets what it
    // knew of earlier frames and warns of channels with frames still queued, so call it before
    // frames come in.
    int MSControlEnable(std::uint32_t channelMask) {
        return algo_command::MSControlEnable.send(*this, {true}, channelMask);
    }
    // The mode is a plain number here, while CameraProcessingConfig takes an enumerator, so the
    // compiler doesn't check its value.
    int SlaveCameraProcessingConfig(std::size_t channel, std::uint32_t mode) {
        return algo_command::SlaveCameraProcessingConfig.send(*this, {channel, true}, mode);
    }
    int LTMMetaDataConfig(std::size_t channel, bool enable) {
        return algo_command::LTMMetaDataConfig.send(*this, {channel, true}, enable);
    }
    int PDCRawEnable(std::size_t channel, bool preview, bool still) {
        return algo_command::PDCRawEnable.send(*this, {channel, true}, preview, still);
    }
    int FPCDataEnable(std::size_t channel, bool preview, bool still) {
        return algo_command::FPCDataEnable.send(*this, {channel, true}, preview, still);
    }
    int AEMasterSlaveRatioSet(std::size_t channel, float ratio) {
        return algo_command::AEMasterSlaveRatioSet.send(*this, {channel, true}, ratio);
    }
    int RNFRadiusScaleSet(std::size_t channel, std::uint16_t scale) {
        return algo_command::RNFRadiusScaleSet.send(*this, {channel, true}, scale);
    }
    int RNFKnobGainAdaptationEnable(std::size_t channel, bool enable) {
        return algo_command::RNFKnobGainAdaptationEnable.send(*this, {channel, true}, enable);
    }
    // Fills the caller's whole table. To change one entry, read the table with this, edit it and
    // send it back with RNFKnobGainAdaptationTableSet.
    int RNFKnobGainAdaptationTableGet(std::size_t channel, sRNFGainAdaptationTable* table) {
        return algo_command::RNFKnobGainAdaptationTableGet.send(*this, {channel, true}, table);
    }
    // The gains are passed by address, with no length. The caller has to supply as many as the
    // handler reads and keep them until then.
    int RNFRadialGainsInit(std::size_t channel, const std::uint16_t* gains) {
        return algo_command::RNFRadialGainsInit.send(*this, {channel, true}, gains);
    }
    int RNFKnobGet(std::size_t channel, std::uint8_t* knob) {
        return algo_command::RNFKnobGet.send(*this, {channel, true}, knob);
    }
    // The strength is read for one use case, and the answer is a single byte written to the
    // caller's variable.
    int RNFStrengthGet(std::size_t channel, eCIspNoiseReductionUseCase useCase,
                       std::uint8_t* strength) {
        return algo_command::RNFStrengthGet.send(*this, {channel, true}, useCase, strength);
    }
    int MBNRConfigGet(std::size_t channel, eCIspNoiseReductionUseCase useCase,
                      sIspMBNRConfigInfo* config) {
        return algo_command::MBNRConfigGet.send(*this, {channel, true}, useCase, config);
    }
    int TFTNRAverageEnable(std::size_t channel, bool enable, std::uint32_t mode) {
        return algo_command::TFTNRAverageEnable.send(*this, {channel, true}, enable, mode);
    }
    int TFTNRAverageFrameCountSet(std::size_t channel, std::uint32_t count) {
        return algo_command::TFTNRAverageFrameCountSet.send(*this, {channel, true}, count);
    }
    // The knob belongs to a use case, so the same use case must be given to SHKnobGet to read it
    // back. NFKnobSet and CNFKnobSet below have one knob for the channel and take no use case.
    int SHKnobSet(std::size_t channel, std::uint32_t useCase, std::uint8_t knob) {
        return algo_command::SHKnobSet.send(*this, {channel, true}, useCase, knob);
    }
    int SHKnobGet(std::size_t channel, std::uint32_t useCase, std::uint8_t* knob) {
        return algo_command::SHKnobGet.send(*this, {channel, true}, useCase, knob);
    }
    int NFKnobSet(std::size_t channel, std::uint8_t knob) {
        return algo_command::NFKnobSet.send(*this, {channel, true}, knob);
    }
    int NFKnobGet(std::size_t channel, std::uint8_t* knob) {
        return algo_command::NFKnobGet.send(*this, {channel, true}, knob);
    }
    int CNFKnobSet(std::size_t channel, std::uint8_t knob) {
        return algo_command::CNFKnobSet.send(*this, {channel, true}, knob);
    }
    int CNFKnobGet(std::size_t channel, std::uint8_t* knob) {
        return algo_command::CNFKnobGet.send(*this, {channel, true}, knob);
    }
    // The two switches go out together, so a call made to change one also sets the other.
    int CNFEnable(std::size_t channel, bool enable, bool stills) {
        return algo_command::CNFEnable.send(*this, {channel, true}, enable, stills);
    }
    // Suspends one table by its number and leaves the choice of the others to further calls.
    // LuxAdaptationResume has to get the same number to undo it.
    int LuxAdaptationSuspend(std::size_t channel, std::uint32_t tableID) {
        return algo_command::LuxAdaptationSuspend.send(*this, {channel, true}, tableID);
    }
    int LuxAdaptationResume(std::size_t channel, std::uint32_t tableID) {
        return algo_command::LuxAdaptationResume.send(*this, {channel, true}, tableID);
    }
    // The table and its bias go out in one command, so there is no moment when a new table stands
    // beside an old bias because only one of two commands has arrived.
    int LuxAdaptationTableSet(std::size_t channel, std::uint32_t tableID, const sLATable& table,
                              const sLATableBias& bias) {
        return algo_command::LuxAdaptationTableSet.send(*this, {channel, true}, tableID, table,
                                                        bias);
    }
    // Hands the caller's two pointers to the handler as they are, since the command has no
    // Answers. Both must point to memory that the handler may write to.
    int LuxAdaptationTableGet(std::size_t channel, std::uint32_t tableID, sLATable* table,
                              sLATableBias* bias) {
        return algo_command::LuxAdaptationTableGet.send(*this, {channel, true}, tableID, table,
                                                        bias);
    }
    int LuxAdaptationInputModeSet(std::size_t channel, eLuxScale scale) {
        return algo_command::LuxAdaptationInputModeSet.send(*this, {channel, true}, scale);
    }
    // The command has a plain pointer to the scale and not an Answer, so it is the handler that
    // writes through the caller's pointer.
    int LuxAdaptationInputModeGet(std::size_t channel, eLuxScale* scale) {
        return algo_command::LuxAdaptationInputModeGet.send(*this, {channel, true}, scale);
    }
    int LuxAdaptationOpModeSet(std::size_t channel, std::uint32_t tableID, std::uint32_t mode) {
        return algo_command::LuxAdaptationOpModeSet.send(*this, {channel, true}, tableID, mode);
    }
    int LTMProcModeSet(std::size_t channel, std::uint32_t mode) {
        return algo_command::LTMProcModeSet.send(*this, {channel, true}, mode);
    }
    int CTFParamSet(std::size_t channel, const sCTFMotionParams& params) {
        return algo_command::CTFParamSet.send(*this, {channel, true}, params);
    }
    int LCEKnobSet(std::size_t channel, std::uint32_t useCase, std::uint8_t knob) {
        return algo_command::LCEKnobSet.send(*this, {channel, true}, useCase, knob);
    }
    int LCEKnobGet(std::size_t channel, std::uint32_t useCase, std::uint8_t* knob) {
        return algo_command::LCEKnobGet.send(*this, {channel, true}, useCase, knob);
    }
    // Sends 0 for the argument that has no meaning, so callers needn't know of it. The rectangle
    // comes back through rect.
    int BESOutputValidRectGet(std::size_t channel, const sAlgoCtrlGDCGeometry& geometry,
                              sCIspRect* rect) {
        return algo_command::BESOutputValidRectGet.send(*this, {channel, true}, geometry, 0, rect);
    }
    int ScalerSharpnessKnobSet(std::size_t channel, std::uint8_t knob) {
        return algo_command::ScalerSharpnessKnobSet.send(*this, {channel, true}, knob);
    }
    int ScalerSharpnessKnobGet(std::size_t channel, std::uint8_t* knob) {
        return algo_command::ScalerSharpnessKnobGet.send(*this, {channel, true}, knob);
    }
    // Two things can go wrong here: sending the command, and making the level that it asks for.
    // The second is told by an answer of its own, which this method turns into the return value,
    // so a caller has one number to test.
    int PYRVIOOutputConfig(std::size_t channel, sPyrVioOutputConfigInfo* info,
                           std::uint16_t factor) {
        // Starts at 0, the value that stands for success.
        std::uint16_t status = 0;
        const int rc =
            algo_command::PYRVIOOutputConfig.send(*this, {channel, true}, info, factor, &status);
        // An error in sending comes first, because the status means nothing then. If send gives 0
        // and the status is 3, the caller gets 3; if both are 0, info can be used.
        return rc != 0 ? rc : status;
    }
    // Both strengths are sent on each call, so changing the preview's means giving the still's
    // again. MaxGDCStrengthGet tells the largest strength for a geometry and can be asked
    // beforehand.
    int TileGDCStrengthSet(std::size_t channel, float preview, float still) {
        return algo_command::TileGDCStrengthSet.send(*this, {channel, true}, preview, still);
    }
    int MaxGDCStrengthGet(std::size_t channel, const sAlgoCtrlGDCGeometry& geometry,
                          float* strength) {
        return algo_command::MaxGDCStrengthGet.send(*this, {channel, true}, geometry, strength);
    }
    // The number of the resolution comes last in this method and in those for its crop and size.
    // All three must be given the same number to set up one output.
    int VisionResEnable(std::size_t channel, bool enable, std::uint32_t resID) {
        return algo_command::VisionResEnable.send(*this, {channel, true}, enable, resID);
    }
    int VisionResCropSet(std::size_t channel, const sBTRect& crop, std::uint32_t resID) {
        return algo_command::VisionResCropSet.send(*this, {channel, true}, crop, resID);
    }
    int VisionResSizeSet(std::size_t channel, std::uint16_t width, std::uint16_t height,
                         std::uint32_t resID) {
        return algo_command::VisionResSizeSet.send(*this, {channel, true}, width, height, resID);
    }
    // The order of the seven flags is the order in the array, and all seven are sent each time.
    // The reference to an array of fixed length rules out a list that is too short.
    int FocusPixelEnable(std::size_t channel, const std::array<bool, 7>& flags) {
        return algo_command::FocusPixelEnable.send(*this, {channel, true}, flags);
    }
    int RawPDPEnable(std::size_t channel, bool enable) {
        return algo_command::RawPDPEnable.send(*this, {channel, true}, enable);
    }
    // The configuration and the switch are separate commands: sending a configuration doesn't send
    // an enable, and KeyPointEnableSet has to be called for that.
    int KeyPointConfigSet(std::size_t channel, const sKeyPointConfig& config) {
        return algo_command::KeyPointConfigSet.send(*this, {channel, true}, config);
    }
    int KeyPointEnableSet(std::size_t channel, bool enable) {
        return algo_command::KeyPointEnableSet.send(*this, {channel, true}, enable);
    }
    int KeyPointConfigGet(std::size_t channel, sKeyPointConfig* config) {
        return algo_command::KeyPointConfigGet.send(*this, {channel, true}, config);
    }
    // The answer is a bool in the caller's variable. The return value is the result of sending and
    // must not be taken for the state.
    int KeyPointEnableGet(std::size_t channel, bool* enable) {
        return algo_command::KeyPointEnableGet.send(*this, {channel, true}, enable);
    }
    // Picks the mode for one type of control. The values to use are sent separately, by the
    // ManualControlConfig methods below.
    int ManualControlEnable(std::size_t channel, eControlType type, eControlMode mode) {
        return algo_command::ManualControlEnable.send(*this, {channel, true}, type, mode);
    }
    // The gains are given by address and without a count. The flag still sends them for stills or
    // for the preview, so setting both takes two calls.
    int ManualControlConfigWB(std::size_t channel, const std::uint16_t* gains, bool still) {
        return algo_command::ManualControlConfigWB.send(*this, {channel, true}, gains, still);
    }
    int ManualControlConfigCCM(std::size_t channel, const std::int16_t* coefficients) {
        return algo_command::ManualControlConfigCCM.send(*this, {channel, true}, coefficients);
    }
    int ManualControlConfigGTC(std::size_t channel, const std::uint16_t* curve) {
        return algo_command::ManualControlConfigGTC.send(*this, {channel, true}, curve);
    }
    // The cells come last, after the flag that says whether they are matrices and the stride
    // needed to walk through them. No total size is sent, so the cells have to cover as much as
    // the handler reads with that stride.
    int ManualControlConfigLTM(std::size_t channel, bool matrices, std::uint16_t stride,
                               const std::uint16_t* cells) {
        return algo_command::ManualControlConfigLTM.send(*this, {channel, true}, matrices, stride,
                                                         cells);
    }
    int ManualControlConfigLTMGTC(std::size_t channel, const std::uint16_t* curve) {
        return algo_command::ManualControlConfigLTMGTC.send(*this, {channel, true}, curve);
    }
    // Sends the address of the caller's struct, which has to stay unchanged until the handler has
    // read it. The pointer is to const, so the handler can't write its results there.
    int BracketingTuningSet(std::size_t channel, const sCIspBracketingTuningInfo* tuning) {
        return algo_command::BracketingTuningSet.send(*this, {channel, true}, tuning);
    }
};
