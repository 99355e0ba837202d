// Numbered settings, which the host and the controller itself reach by one pair of operations. One
// table says for each number who keeps it, and whether it can be written and read.

#include "camera/wire/properties.h"

#include "camera/IspEngine/agent/CIspEngineAgentFiske.h"
#include "camera/bases/CICBase.h"
#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/common/services/CROIService.h"
#include "camera/controller/Cresk/stat_windows.h"
#include "camera/controller/Fiske/CDSControllerFiske.h"
#include "camera/controller/Fiske/property_access.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/devices/CStrobeDriver.h"
#include "camera/filters/AICam/wire.h"
#include "camera/filters/nexo/CNexoClient.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/filters.h"
#include "camera/system/CSystemConfigurator.h"

namespace camera::property {

namespace {

// --- the filters ---------------------------------------------------------------------------------

/// Filters differ in whether they have channels, and whether a write has a time limit.
int pass(Access& it, auto* filter, std::size_t ch) {
    // Filters may be absent, and this is the one place that tests for it on behalf of the routes
    // that go through here.
    if (filter == nullptr) return it.Refuse("it has no filter for that property");
    // Called with a channel or with nothing, so that one body serves both kinds of filter: the
    // pack becomes the leading argument or vanishes.
    const auto with = [&](auto... channel) -> int {
        if (!it.writes) {
            // A filter that has no such read operation still compiles, and reading from it gives
            // -1.
            if constexpr (requires { filter->PropertyRead(channel..., it.id, &it.value); })
                return filter->PropertyRead(channel..., it.id, &it.value);
            return -1;
        }
        // The 0 only probes whether a fourth argument is accepted. The actual call then waits
        // without a limit.
        if constexpr (requires { filter->PropertyWrite(channel..., it.id, it.value, 0); })
            return filter->PropertyWrite(channel..., it.id, it.value, PELLUM_FOR_EVER);
        else
            return filter->PropertyWrite(channel..., it.id, it.value);
    };
    // The read operation decides whether the filter has channels. One without any PropertyRead is
    // taken to have them, so its PropertyWrite must accept a channel.
    if constexpr (requires { filter->PropertyRead(it.id, &it.value); })
        return with();
    else
        return with(ch);
}
int pass(Access& it, auto* filter) { return pass(it, filter, it.channel.id); }

// The template's argument is a pointer to a member, so each filter's field yields its own plain
// function, as a Route needs. The variants below differ only in the object that holds the field.
template <auto filter>
int of_channel(Access& it) {
    return pass(it, it.channel.*filter);
}
template <auto filter>
int of_camera(Access& it) {
    return pass(it, it.controller.*filter);
}
template <auto filter>
int of_back_end(Access& it) {
    return pass(it, it.controller.hFlow->BackEnd().*filter);
}
template <auto filter>
int of_statistics(Access& it) {
    return pass(it, it.cresk().*filter);
}
// The second runs even if the first failed, and the result is 0 only if both gave 0. The separate
// statement fixes the order, which the operands of | wouldn't have. On a read both work on the
// same value, so what the second stores replaces the first one's.
template <auto first, auto second>
int both(Access& it) {
    const int rc = first(it);
    return rc | second(it);
}

using Channel = sDSCChannelInfo;
using Controller = CDSControllerFiske;
using BackEnd = sImageFlowBackEnd;
// These are ordinary functions, so the handlers below can call them to pass a property on after
// their own checks.
constexpr auto capture = of_channel<&Channel::hIC>;
constexpr auto exposure = of_channel<&Channel::hAE>;
constexpr auto focus = of_channel<&Channel::hAF>;
constexpr auto tone_curve = of_channel<&Channel::hGammaCurve>;
constexpr auto lens_controller = of_camera<&Controller::hLensController>;
constexpr auto algorithm_control = of_camera<&Controller::hAlgoControl>;
constexpr auto faces = of_back_end<&BackEnd::hFDDcnProc>;
constexpr auto attention = of_back_end<&BackEnd::hADDcnProc>;
constexpr auto scene = of_back_end<&BackEnd::hAICamProc>;

// --- the controller's own ------------------------------------------------------------------------

int nothing(Access&) { return 0; }

// A write converts to the field's type: a bool becomes true for any value but 0, and a narrower
// integer keeps the low bits. There is no check of the range, so fields that need one have
// handlers of their own.
int access_to(Access& it, auto& field) {
    if (it.writes)
        field = static_cast<std::remove_reference_t<decltype(field)>>(it.value);
    else
        it.value = field;
    return 0;
}
template <auto field>
int in_channel(Access& it) {
    return access_to(it, it.channel.*field);
}
template <auto field>
int in_controller(Access& it) {
    return access_to(it, it.controller.*field);
}

// A read gives the stored mode, but a write goes through StreamingModeForce and doesn't touch the
// field here.
int way_of_frames(Access& it) {
    if (!it.writes) return access_to(it, it.channel.streamingMode);
    return it.controller.StreamingModeForce(it.channel, it.value);
}

// A write stores an override, whereas a read gives the decimation in effect. The override reaches
// it when DetermineFlowType runs next. The bits are packed the way they are unpacked there: H = 0
// and V = 1 read as 2.
int decimation(Access& it) {
    if (it.writes) return access_to(it, it.channel.statDecimation);
    it.value = (it.channel.statDecimationH & 1u) | (it.channel.statDecimationV & 1u) << 1;
    return 0;
}

int quick_focus(Access& it) {
    Channel& chDescr = it.channel;
    access_to(it, chDescr.highFpsAF);
    if (!it.writes) return 0;
    // The wish is stored in any case, but the capture is told to use it only while context
    // switching is enabled.
    return chDescr.hIC->HighFPSAFConfig(chDescr.id,
                                        chDescr.highFpsAF && chDescr.contextSwitchEnabled);
}

int sensor_interface(Access& it) {
    constexpr std::uint32_t interfaces = 4;
    // Values 0 to 3 are taken, and only while the channel isn't busy.
    if (it.value >= interfaces || it.channel.IsBusy())
        return it.Refuse("no such sensor interface, or frames are flowing");
    // The system's configuration is changed before the capture hears of the property.
    CSystemConfigurator::SifInterfaceUpdate(it.channel.id, static_cast<int>(it.value));
    return capture(it);
}

/// The buffers are made for one mode.
int second_exposure_mode(Access& it) {
    if (it.channel.IsBusy()) return it.Refuse("frames are flowing");
    const int rc = capture(it);
    // The mode is recorded only if the capture accepted it, and the count of still buffers goes
    // back to 1 with it.
    if (rc == 0) it.channel.sifrMode = it.value, it.channel.stillBufferCount = 1;
    return rc;
}

// The write itself is the trigger: its value is ignored, and one frame is requested each time.
int snapshot(Access& it) {
    sTimeMachineSnapShot request = {};
    request.numOfReqFrames = 1;
    request.timestamp = ~std::uint64_t{0};
    return it.controller.hTimeMachine->SnapShot(it.channel.id, request);
}

// The tuning's own operations report nothing here, so this returns 0 in both directions.
int tuning(Access& it) {
    CSensorTuningParam& params = it.controller.Tuning(it.channel.id);
    if (it.writes)
        params.PropertyWrite(it.id, it.value);
    else
        params.PropertyRead(it.id, &it.value);
    return 0;
}

int black_level(Access& it) {
    if (!it.writes) return access_to(it, it.channel.blackLevel);
    // Clamped and not cut off: 0x12345 becomes 0xFFFF, where a bare conversion to 16 bits would
    // give 0x2345.
    return it.controller.BlackLevelSet(it.channel, std::min(it.value, 0xFFFFu));
}

// A new request takes effect on the options at once if a configuration is selected. Otherwise it
// only waits in the field, and DetermineFlowType reads the options later.
int sensor_crop(Access& it) {
    access_to(it, it.channel.cropOption.requested);
    if (it.writes && it.channel.configNum != CIMAGESENSOR_CONFIG_INVALID)
        it.controller.CropOptionsRead(it.channel);
    return 0;
}

// --- focus windows -------------------------------------------------------------------------------

int floating_window(Access& it) {
    // The value has one bit for each window; a bit at CAF_WINDOWS or above is refused.
    if (it.value >> CAF_WINDOWS != 0) return it.Refuse("no such window");
    // Stored before the next test, so the choice is remembered even if the channel takes no
    // windows now.
    const auto windows = it.cresk().movingWindows.floating = static_cast<std::uint16_t>(it.value);
    if (!takes_windows(it.channel)) return 0;
    const int rc = it.cresk().hFEStat->AFFloatingWindowSet(windows, true);
    // With secondary focus statistics the partner channel has to get the same windows, provided
    // that it is set up. Both results are merged.
    const std::size_t partner = partner_of(it.channel.id);
    if (!it.channel.bUseSecondaryStatAF || !it.controller.channelInfo[partner].IsSetUp()) return rc;
    return rc | it.controller.channelInfoCresk[partner].hFEStat->AFFloatingWindowSet(windows, true);
}

int face_window_source(Access& it) {
    access_to(it, it.cresk().movingWindows.faceSource);
    if (!it.writes || !takes_windows(it.channel)) return 0;
    // Values below 2 select a source and pass true; larger ones pass false along with the number.
    // The value has been stored by then, even for a channel that takes no windows.
    return it.cresk().hFEStat->AF4FDSourceSet(it.value < 2, it.value, true);
}

// --- the pipeline --------------------------------------------------------------------------------

bool is_no_noise_use_case(Access& it, std::uint32_t useCase) {
    // Refuse is called only for a number out of range, and its nonzero result becomes the true
    // that the callers test.
    return useCase >= CISP_NOISE_REDUCTION_USE_CASE_TOT && it.Refuse("no such use case") != 0;
}

// Bits 0 to 3 hold the mode, bit 4 the chroma switch and bits 8 to 11 the use case. For example,
// 0x112 is mode 2 with chroma, for use case 1.
int noise_reduction(Access& it) {
    Channel& chDescr = it.channel;
    const eCIspMBNRMode mode{it.bits(0, 4)};
    if (is_no_noise_use_case(it, it.bits(8, 4))) return -1;
    // The buffers must be there before the multi-scale mode is enabled, so a failed request ends
    // the write with nothing changed on the channel.
    if (mode == CISP_MBNR_MODE_MULTI_SCALE &&
        it.controller.hFlow->RequestMBNRBuffers(chDescr.id, chDescr.fesOutputWidth,
                                                chDescr.fesOutputHeight) != 0)
        return it.Refuse("no buffers for the noise reduction");
    chDescr.bandsChosen = true;
    return it.controller.hAlgoControl->MBNREnable(
        chDescr.id, eCIspNoiseReductionUseCase{it.bits(8, 4)}, mode, it.bits(4, 1) != 0);
}

// The two low bytes are the band's strengths, bits 16 to 19 the band and bits 20 to 23 the use
// case. For example, 0x123040 sets band 2 of use case 1 to 0x40 and 0x30.
int noise_band(Access& it) {
    if (is_no_noise_use_case(it, it.bits(20, 4))) return -1;
    // The limit comes from the record that NoiseReductionRestore reads, so both agree on the
    // number of bands.
    if (it.bits(16, 4) >= std::size(sIspMBNRConfigInfo{}.strength))
        return it.Refuse("no such band");
    return it.controller.hAlgoControl->MBNRConfig(it.channel.id,
                                                  eCIspNoiseReductionUseCase{it.bits(20, 4)},
                                                  it.bits(0, 8), it.bits(8, 8), it.bits(16, 4));
}

// Any value but 0 turns the pyramid on, with the fixed parameters 1 and 4.
int whole_pyramid(Access& it) {
    PELLUM_MESSAGE(it.controller.DbgLevelGet(), "Auxscl_Pyr_Enable %d", it.value);
    return it.value != 0 ? it.controller.PyramidSet(it.channel, true, 1, 4)
                         : it.controller.PyramidSet(it.channel, false, 0, 0);
}

int odometry_pyramid(Access& it) {
    Channel& chDescr = it.channel;
    PELLUM_MESSAGE(it.controller.DbgLevelGet(), "Auxscl_Pyr_Enable_Vio %d", it.value);
    if (it.value == 0 || chDescr.bAuxSclPyrEn)
        return it.controller.PyramidSet(chDescr, false, 0, 0);
    // A second parameter of 0 means that the channel has no parameters to use. Unlike
    // whole_pyramid, this takes them from the channel.
    if (chDescr.auxSclPyrParam1 == 0) return it.Refuse("no pyramid has been configured");
    return it.controller.PyramidSet(chDescr, true, chDescr.auxSclPyrParam0,
                                    chDescr.auxSclPyrParam1);
}

int distortion_tiles(Access& it) {
    PELLUM_TRACE(it.controller.DbgLevelGet(), " ISP_PROPERTY_ALGOCONTROL_TILE_GDC_ENABLE:%d",
                 it.value);
    // Bits 0 and 1 are switches of their own. The comparisons ask whether any bit from 4 up, or
    // from 8 up, is set: 0x10 gives false, false, true, false.
    const int rc = it.controller.hAlgoControl->TileGDCEnable(
        it.channel.id, it.bits(0, 1) != 0, it.bits(1, 1) != 0, it.value > 0xF, it.value > 0xFF);
    // Follows the four low bits together, and only after the change has succeeded; 0x10 would turn
    // the check off.
    if (rc == 0) it.channel.besOutputHeightCheck = it.bits(0, 4) != 0;
    return rc;
}

int yuv_replay(Access& it) {
    PELLUM_TRACE(it.controller.DbgLevelGet(),
                 " ISP_PROPERTY_ALGOCONTROL_YUV_REPLAY_ENABLE:en=%d,ch=%ld", it.value,
                 static_cast<long>(it.channel.id));
    return it.controller.hAlgoControl->YUVReplayEnable(it.channel.id, it.value != 0);
}

// --- detection, depth and odometry ---------------------------------------------------------------

int attention_defects(Access& it) {
    if (it.value > 1) return it.Refuse("that property is 0 or 1");
    // The filter and the vision scaler are both told, and a failure of either shows in the result.
    return attention(it) | it.cresk().hVisionRes->PDPEnable(it.value != 0);
}

/// Two of its bits ask for lists with debug data, which are larger.
int face_pool_fit(Access& it) {
    // A function and not a number, because the write to the scene filter can change the answer: it
    // is asked once before and once after.
    const auto size = [&] { return it.controller.hFlow->FDBufferOutputSize(it.channel.id); };
    // Bits 3 and 4 ask for the larger lists. The current size tells which kind the pool is made
    // for.
    const bool larger = it.bits(3, 2) != 0, isLarger = size() > sizeof(sCIspKestoResults);
    if (larger == isLarger) return scene(it);
    // A change of size needs the pool to be idle, so this is tested before the filter learns of
    // the change.
    if (!it.controller.PoolIsIdle(it.channel, CIMAGEFLOW_POOL_ID_FD))
        return it.Refuse("the faces' buffers are lent");
    const int rc = scene(it);
    // Uses the size reported after the write, even if that failed, so the pool follows the flow's
    // real state and not the request.
    it.controller.PoolConfigure(*it.channel.dynPool[CIMAGEFLOW_POOL_ID_FD], size(), 1);
    return rc;
}

int scene_analysis(Access& it) {
    const std::uint32_t on = it.bits(0, 1);
    it.channel.kestoForceEnable = false;
    // Goes through the table again, where this number leads to whole_pyramid. The pyramid comes
    // first, and if it fails, the analysis isn't configured.
    if (const int rc = it.controller.PropertyWrite(it.channel.id, pyramid, on); rc != 0) return rc;
    it.controller.hFlow->ConfigKesto(static_cast<int>(on), it.channel.id);
    // The filter gets the whole value, while the two steps before it saw only bit 0.
    return it.controller.PropertyWrite(it.channel.id, scene_attributes_test, it.value);
}

int depth_buffers(Access& it) {
    // A value of 0 releases nothing here. In the table this is paired with the algorithm control,
    // which gets the property either way.
    return it.value != 0 ? it.controller.hFlow->AllocatePDEBuffers() : 0;
}

int odometry_suspend(Access& it) {
    CImageFlow& flow = *it.controller.hFlow;
    const std::size_t ch = it.channel.id;
    it.controller.Print("[%s] CH = 0x%zx PropertyWrite VIO set suspend: %d\n",
                        it.controller.NameGet(), ch, it.value);
    // The sense is inverted: a nonzero value suspends odometry by unbinding its output, and 0
    // binds it again.
    return it.value != 0 ? flow.UnbindVFlowOutputVio(ch) : flow.BindVFlowOutputVio(ch);
}

int blur(Access& it) {
    // The cast isn't checked at run time; it relies on this controller's flow being a
    // CImageFlowFiske.
    const auto& flow = *static_cast<const CImageFlowFiske*>(it.controller.hFlow);
    auto* const filter = flow.FiskeChannelGet(it.channel.id).hBlurM;
    return filter != nullptr ? pass(it, filter) : 0; // few devices have it, but set files tune it
}

// --- the table -----------------------------------------------------------------------------------

struct Range {
    // With `last` defaulting to `first`, {0x0005} is a range of one number. Both ends are
    // included.
    std::uint32_t first, last = first;
};
using Ranges = std::initializer_list<Range>;

// A row without read ranges can only be written, and one with empty written ranges can only be
// read. An initializer_list doesn't own its elements, so rows belong in a constant such as
// `routes`, not in copies that outlive it.
struct Route {
    int (*access)(Access& it);
    Ranges written, read = {};
};

// The comma drops the expression's own result, so such a route reports 0 whatever the call
// returns.
#define DO(...) [](Access& it) -> int { return __VA_ARGS__, 0; }

// The first row that has a number counts.
// clang-format off
constexpr Route routes[] = {
    {nothing, {{0x0005}, {0x0B00, 0x0B01}, {0x1280, 0x1281}, {0x1283, 0x1286}, {0x1289}, {0x1290}, {0x1300}, {0x1302, 0x13FF},
               {0x1700, 0x17FF}, {0x5001}, {0x5400, 0x54FF}, {0x6100, 0x6101}},
              {{0x0005, 0x0006}, {0x000A}, {0x0B00, 0x0B01}, {0x1280, 0x1281}, {0x1283, 0x1286}, {0x1289}, {0x1290}, {0x1300, 0x13FF}}},
    {[](Access& it) { return it.Refuse("that property can't be written"); }, {{0x000B}}},

    // The controller.
    {way_of_frames, {{streaming_mode}}, {{streaming_mode}}},
    {decimation, {{statistics_decimation}}, {{statistics_decimation}}},
    {both<in_controller<&Controller::propFlag7>, focus>, {{0x0007}}},
    {in_controller<&Controller::propFlag7>, {}, {{0x0007}}},
    {in_controller<&Controller::propFlag8>, {{0x0008}}, {{0x0008}}},
    {in_controller<&Controller::groupOneShotAF>, {{0x0009}}, {{0x0009}}},
    {in_controller<&Controller::directFocusPosition>, {{0x0710}}, {{0x0710}}},
    {in_channel<&Channel::sbsEnable>, {{side_by_side}}},
    {in_channel<&Channel::sifDmaCompressOverride>, {{raw_compression}}},

    // The board, and what helps to debug.
    {board_setting, {{0x0002, 0x0003}, {0x000D, 0x0010}, {0x5000}}},
    {[](Access& it) { return access_to(it, CStrobeDriver::strobe_hi_period_frames); }, {{0x000C}}, {{0x000C}}},
    {bus_setting, {{0x0505}, {0x0598}}},
    {event_loggers, {{0x0020, 0x0026}}},
    {bandwidth_monitor, {{0x0F00, 0x0F02}, {0x0FFF}}},
    {task_profiler, {{0x1000, 0x1005}}},
    {memory_map, {}, {{0x6000, 0x6001}}},
    {test_condition, {{test_conditions, test_conditions + 0xFF}}},
    {DO(CROIService::instance->DrawSettingsSet(it.value)), {{0x1301}}},
    {[](Access& it) { return pass(it, CRPCClient::instance); }, {{0x1600, 0x16FF}}, {{0x1600, 0x16FF}}},

    // The capture.
    {second_exposure_mode, {{sifr_mode}}},
    {capture, {{0x0500, 0x0504}, {0x0507}, {0x0509, 0x050A}, {0x050C, 0x050E}, {0x0510, 0x0516}, {0x0521}, {0x0528}, {0x0530},
               {0x0532, 0x0544}, {0x0551, 0x0553}, {0x0558, 0x0559}, {0x0570, 0x0573}, {0x0580}, {0x0599}, {0x05A0, 0x05A4},
               {0x05B0}, {0x05C0}, {0x05D0, 0x05D7}, {0x070F}, {0x071A, 0x071D}, {0x0731}, {0x0735}, {0x0E00}, {0x3000}, {0x3101, 0x3108}},
              {{0x0500}, {0x0502, 0x0504}, {0x0507, 0x0509}, {0x050E}, {0x0510, 0x0516}, {0x0521}, {0x0530}, {0x0535, 0x0537},
               {0x0539, 0x053D}, {0x0540}, {0x0551, 0x0552}, {0x0570, 0x0573}, {0x0599}, {0x05A0, 0x05A4}, {0x05B0}, {0x05C0},
               {0x05D0, 0x05D7}, {0x0731}}},
    {both<capture, lens_controller>, {{0x05C1, 0x05C2}}, {{0x05C1, 0x05C2}}},
    {sensor_interface, {{0x0508}}},
    {DO(it.channel.hIC->WaitDeviceReady(it.channel.id, CIC_DEVICE_SENSOR)), {{0x6080}}},
    {tuning, {{0x0C00, 0x0C02}}, {{0x0C00, 0x0C02}}},
    {black_level, {{0x0C03}}, {{0x0C03}}},
    {sensor_crop, {{0x0C04}}, {{0x0C04}}},
    {snapshot, {{0x0506}}},
    {of_camera<&Controller::hTimeMachine>, {{0x0D00, 0x0D05}}, {{0x0D00}, {0x0D02, 0x0D03}}},

    // Exposure, colour, tone and focus.
    {both<capture, exposure>, {{0x010D}}},
    {exposure, {{0x0100, 0x0106}, {0x0108}, {0x010A, 0x010C}, {0x010E}, {0x0110}, {0x0112, 0x0119}},
               {{0x0100, 0x0106}, {0x0108}, {0x010D, 0x010E}}},
    {[](Access& it) { return it.controller.LTMRGBToneCurveEnable(it.channel.id, it.value != 0); }, {{0x0207}}},
    {of_channel<&Channel::hLTM>, {{0x0200, 0x020D}}, {{0x0200, 0x0206}}},
    {of_channel<&Channel::hLSC>, {{0x0300, 0x0305}}, {{0x0300, 0x0305}}},
    {of_channel<&Channel::hAWB>, {{0x0401, 0x0403}}, {{0x0401, 0x0403}}},
    {of_statistics<&sDSCChannelInfoCresk::hDPC>, {{0x0480}}, {{0x0480}}},
    {both<tone_curve, DO(it.channel.hAE->EVMinusMinMaxSet(it.channel.id, 10000, 20000, true))>, {{0x0A60}}},
    {tone_curve, {{0x0A01, 0x0A03}, {0x0A06}, {0x0A11, 0x0A12}, {0x0A21, 0x0A22}, {0x0A41, 0x0A42}, {0x0A51}}, {{0x0A07}, {0x0A52}}},
    {quick_focus, {{0x0700}}, {{0x0700}}},
    {floating_window, {{0x070C}}},
    {face_window_source, {{0x072C}}, {{0x072C}}},
    {focus, {{0x0006}, {0x000A}, {0x0701, 0x0703}, {0x070D, 0x070E}, {0x0711, 0x0712}, {0x0714}, {0x0718, 0x0719}, {0x0729, 0x072B},
             {0x0732, 0x0734}, {0x0738, 0x0739}, {0x0740, 0x074A}, {0x0760}},
            {{0x0701, 0x0703}, {0x070D, 0x070E}, {0x0711, 0x0712}, {0x0714}, {0x0718, 0x0719}, {0x0729, 0x072B},
             {0x0732, 0x0734}, {0x0738, 0x0742}, {0x0748, 0x074A}, {0x0760}}},
    {of_camera<&Controller::hPDAF>, {{0x0717}, {0x071E, 0x0721}, {0x0725}, {0x0780}, {0x0782, 0x0792}},
                                    {{0x0717}, {0x071E, 0x0721}, {0x0725}, {0x0780}, {0x0782, 0x0792}}},
    {lens_controller, {{0x0520}, {0x0522, 0x0523}, {0x0525}, {0x052A, 0x052B}}, {{0x0522, 0x0523}}},
    {lens_controller, {{0x0550}, {0x0554, 0x0557}, {0x055A, 0x055B}, {0x055F, 0x0562},
                       {0x0565}, {0x056A, 0x056B}, {0x056D, 0x056F}, {0x05C3, 0x05C4}, {0x0730}},
                      {{0x0554, 0x0555}, {0x0566, 0x0569}, {0x05C4}, {0x0730}}},
    {of_camera<&Controller::hMotionCapture>, {{0x0900, 0x090B}}, {{0x0900, 0x0903}}},

    // The pipeline.
    {both<in_channel<&Channel::bForceM2M>, algorithm_control>, {{0x0802}}},
    {both<depth_buffers, algorithm_control>, {{0x1400}}},
    {noise_reduction, {{0x1411}}},
    {noise_band, {{0x1412}}},
    {whole_pyramid, {{pyramid}}},
    {scene_analysis, {{0x1420}}},
    {odometry_pyramid, {{0x1421}}},
    {distortion_tiles, {{0x1422}}},
    {yuv_replay, {{0x1424}}},
    {algorithm_control, {{0x0800, 0x08FF}, {0x1400, 0x14FF}}, {{0x0800, 0x08FF}, {0x1400, 0x14FF}}},
    {of_statistics<&sDSCChannelInfoCresk::hVisionRes>, {{0x1A00, 0x1AFF}}},
    {of_back_end<&BackEnd::mpVideoFlow>, {{0x2000, 0x20FF}}},
    {of_back_end<&BackEnd::mpStillFlow>, {{0x2100, 0x21FF}}},
    {of_back_end<&BackEnd::hUserAgent>, {{0x5200, 0x52FF}}},

    // Detection, depth and odometry.
    {both<faces, attention>, {{0x18B0, 0x18BF}}},
    {faces, {{0x1800, 0x18FF}}},
    {attention_defects, {{0x1913}}},
    {attention, {{0x1900, 0x19FF}}},
    {face_pool_fit, {{0x1B02}}},
    {scene, {{0x1B00, 0x1BFF}}},
    {blur, {{0x6700, 0x67FF}}, {{0x6700, 0x67FF}}},
    {of_back_end<&BackEnd::hPDEProc>, {{0x4000, 0x40FF}}},
    {odometry_suspend, {{0x6090}}},
    {[](Access& it) { return pass(it, it.controller.hFlow->BackEnd().hVioProc, 0); }, {{0x6200, 0x62FF}}},
    {of_camera<&Controller::pNexoClient>, {{0x6300, 0x63FF}}, {{0x6300, 0x63FF}}},
};
// clang-format on

#undef DO

/// Set files name properties of other generations, so an unknown one is no failure.
int route(Access it) {
    const auto has = [&](const Range& range) {
        return it.id >= range.first && it.id <= range.last;
    };
    // The order of the rows lets a special case stand before a wide range. Writing 0x1411 stops at
    // noise_reduction, ahead of the algorithm control's 0x1400 to 0x14FF. Reading it skips that
    // row, which has no read ranges, and reaches the algorithm control. A new special case must go
    // above the range that contains it.
    for (const Route& row : routes)
        if (std::ranges::any_of(it.writes ? row.written : row.read, has)) return row.access(it);
    // The message is the only sign of an unknown number, since the caller gets 0 as for a success.
    it.controller.Print("[%s] CH = 0x%x Unsupported property [0x%x]\n", it.controller.NameGet(),
                        static_cast<unsigned>(it.channel.id), it.id);
    return 0;
}

} // namespace

} // namespace camera::property

// The channel number is used as an index without a test, so the caller must pass an existing one.
// Handlers may call this again for other numbers, as scene_analysis does.
int CDSControllerFiske::PropertyWrite(std::size_t ch, std::uint32_t id, std::uint32_t value) {
    return camera::property::route({*this, channelInfo[ch], id, value, true});
}

// `value` must point to an initialised number, because it is read before the route is chosen. If
// no row can read the property, the result is still 0 and the number is left as the caller set it.
int CDSControllerFiske::PropertyRead(std::size_t ch, std::uint32_t id, std::uint32_t* value) {
    return camera::property::route({*this, channelInfo[ch], id, *value, false});
}
