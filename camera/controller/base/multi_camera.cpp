// What cameras that run at the same time share: groups, masters, the preview's rate.

#include "camera/bases/CICBase.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/devices/CImageSensor.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/system/traits/board_traits.h"
#include "camera/wire/properties.h"

#include <bit>
#include <tuple>

using camera::has_channel, camera::must;

// --- sessions and groups -------------------------------------------------------------------------

int CDSControllerBase::EnableMultiCamSession(bool enable, const sCIspCmdMultiCamSessionCreate*) {
    // The whole record is replaced, on switching off as well as on. Groups, their masks and the
    // joined masks fall back to their defaults, so cameras have to join after this call, not
    // before it.
    groups = {.bMultiCamSession = enable};
    PELLUM_MESSAGE(debugLevel_, "bMultiCamSession %d enable %d", enable, enable);
    return 0;
}

void CDSControllerBase::SetMultiCamBit(std::size_t ch, std::uint32_t mask, bool enable) {
    Channel& chDescr = channelInfo[ch];
    chDescr.multiCamEnabled = enable;
    PELLUM_MESSAGE(debugLevel_, "chId %d mask %x %x", static_cast<int>(ch), groups.activeChMask,
                   mask);
    // Leaving also drops the channel's override of the statistics pipe. Joining leaves it as it
    // is.
    if (!enable) chDescr.statsPipeMode = camera::no_override;
}

/// Of all lanes together, in bits a second.
void CDSControllerBase::DataRatesLog(std::uint32_t mask) const {
    for (const Channel& chDescr : Channels()) {
        const int ch = static_cast<int>(chDescr.id);
        if (!has_channel(mask, ch)) continue;
        CImageSensor* const sensor = chDescr.IsSetUp() ? chDescr.hIC->DevicesGet().sensor : nullptr;
        if (sensor == nullptr) {
            PELLUM_WARNING(debugLevel_,
                           "Possible error: maxDataRate[%d]= %lld sensor not detected!", ch, 0ll);
            continue;
        }
        const long long frequency = static_cast<long long>(
            sensor->InterfaceType() != 0 ? sensor->LpdpFreqGet(0) : sensor->MipiFreqGet(0));
        // The configuration holds one less than the number of lanes: a value of 3 at 1,000,000,000
        // gives 4,000,000,000. That is past 32 bits, hence the long long.
        const long long rate = frequency * (sensor->ConfigGet(0)->lanes + 1);
        CLogger::Log("%s: maxDataRate[%d]= %lld freq %lld", sensor->NameGet(), ch, rate, frequency);
    }
}

// Members are added to what the group already has, so a group may be built up over several calls.
// A camera's bit in an earlier group isn't taken out here; EnableMultiCamSession resets the masks.
void CDSControllerBase::SyncGroupJoin(std::uint8_t group, std::uint32_t mask) {
    std::uint32_t& members = groups.activeSyncGroupChMask[group];
    for (const Channel& chDescr : Channels()) {
        const int ch = static_cast<int>(chDescr.id);
        if (!has_channel(mask, ch)) continue;
        groups.syncGroupID[ch] = group;
        members |= 1u << ch;
        PELLUM_MESSAGE(debugLevel_, "syncGroupID[%d] = %d syncGroupChMask[%d] = 0x%x", ch, group,
                       group, members);
    }
}

int CDSControllerBase::GroupsAnnounce(const std::uint8_t* table) {
    constexpr std::uint8_t all = ISP_CAMERA_CHANNEL_TOT;
    int rc = 0;
    for (const Channel& it : Channels()) {
        // One camera's failure doesn't keep the others from hearing of the groups. The codes are
        // merged bit by bit, so the result tells only whether something failed, not what. Channels
        // without these filters are passed over.
        if (it.hAE != nullptr) rc |= it.hAE->MultiCamSessionSet(it.id, all, table);
        if (it.hAWB != nullptr) rc |= it.hAWB->MultiCamSessionSet(it.id, all, table);
    }
    return rc;
}

int CDSControllerBase::MasterSlaveControlSet(std::uint32_t inPipeline, std::uint32_t inHistory) {
    // The masks are noted before the filters are told, and stay noted even if one of them refuses.
    // StepLeave compares the second one to see whether the rear pair has already been joined.
    groups.joined = {inPipeline, inHistory};
    int rc = hAlgoControl->MSControlEnable(inPipeline);
    rc |= hTimeMachine->MSControlEnable(inHistory);
    return rc | hTimeMachine->PropertyWrite(0, ISP_PROPERTY_TM_MS_SYNC_ENABLE, inHistory != 0);
}

bool CDSControllerBase::RunsInStep(std::size_t ch) const {
    return has_channel(pSysConfigurator->SysConfigGet()->syncChannelMask, ch);
}

bool CDSControllerBase::OthersRunInStep(std::size_t ch) const {
    // True only for a camera outside the step while some others are in it. With nobody in step it
    // is false.
    return pSysConfigurator->SysConfigGet()->syncChannelMask != 0 && !RunsInStep(ch);
}

std::uint32_t CDSControllerBase::SyncGroupMask(std::size_t ch) const {
    // A group that the host has made comes first. Without one, the answer is the board's rear
    // group or the front cameras, so it is a default and doesn't prove that those cameras are
    // running.
    if (const std::uint32_t mask = groups.GroupOf(ch); mask != 0) return mask;
    return camera::is_rear(ch) ? camera::board_traits().rear_group : camera::front_cameras;
}

std::uint8_t CDSControllerBase::GetNumberOfChannelsInSync(std::size_t ch) const {
    PELLUM_CHECK(PRE, ch < chTot);
    // A group counts all its members, whether they run or not. Without a group, a camera in step
    // is taken to have one partner.
    if (const std::uint32_t mask = groups.GroupOf(ch); mask != 0)
        return static_cast<std::uint8_t>(std::popcount(mask));
    return RunsInStep(ch) ? 2 : 1;
}

// --- masters and slaves --------------------------------------------------------------------------

/// Only while those of its pair that belong to it run in step. A front pair may, too.
bool CDSControllerBase::UseWideAsStats3AMaster() const {
    // Only members of the wide camera's own pair matter. If the mask is 0b11 and only 0b01 is in
    // step, 0b10 is left over and the answer is no. If the group holds just one of the pair, the
    // other needn't run in step.
    const std::uint32_t members = SyncGroupMask(WIDE_CAM_CH) & camera::pair_of(WIDE_CAM_CH);
    return msSyncActive && (members & ~pSysConfigurator->SysConfigGet()->syncChannelMask) == 0 &&
           pSysConfigurator->StatsMasterModeGet() != CISP_STATS_MASTER_OFF &&
           pSysConfigurator->StatsMasterGet() == WIDE_CAM_CH;
}

int CDSControllerBase::SetStatsMaster(std::size_t ch, std::uint32_t mode) {
    return channelInfo[ch].hIC->PropertyWrite(ch, camera::property::statistics_master, mode);
}

/// The others stay in step, unless it has been one of them.
int CDSControllerBase::StepLeave(const Channel& chDescr) {
    constexpr unsigned long none = -1ul;
    const std::size_t ch = chDescr.id;
    std::uint32_t& synchronised = pSysConfigurator->SysConfigGet()->syncChannelMask;
    // This has to be read before the mask changes. Once the camera's own bit is gone, a partner
    // still in step would look like others that go on without it.
    const bool othersStay = OthersRunInStep(ch);
    // Nobody would take a partner out of step that was never set up.
    synchronised &= ~(channelInfo[ch ^ 1].IsSetUp() ? 1u << ch : camera::pair_of(ch));
    // The property writes here don't add to the result, which starts with the answer of the tone
    // mapping below.
    chDescr.hIC->PropertyWrite(ch, camera::property::sync, 2);
    chDescr.hIC->PropertyWrite(ch, camera::property::sensor_sync, 0);
    // The largest unsigned long stands for no master, so code that reads a master has to expect a
    // value far outside the channels.
    CSystemConfigurator::MasterChannelSet(ch, none);
    CSystemConfigurator::Master3AChannelSet(ch, none);
    const int rc = chDescr.hLTM->MSControlEnable(false);
    // Both pairs may have been told to run in step. The rear one goes on without the front one, but
    // not the other way round: orders for the rear group would go on to the one that has left.
    const std::uint32_t rear = synchronised & ~camera::front_cameras;
    // A front camera has left and both rear ones are still in step. The masks shrink to the rear
    // pair, and msSyncActive stays as it is.
    if (!camera::is_rear(ch) && std::popcount(rear) == 2) {
        // Nothing has to be sent when a session governs the groups, or when the history was last
        // joined with just this pair.
        const bool joined = groups.bMultiCamSession || groups.joined[1] == rear;
        return joined ? rc : rc | MasterSlaveControlSet(rear, rear);
    }
    // The camera wasn't in step itself, so the others' step isn't ended on its account.
    if (othersStay) return rc;
    // From here the step is over for everybody. The flag falls in a session too, but there the
    // clock master and the joined masks are left alone.
    msSyncActive = false;
    return groups.bMultiCamSession ? rc : rc | StepEnd();
}

/// Another camera would wait for a session's clock master. The front pair has always the same one.
int CDSControllerBase::StepEnd() {
    channelInfo[WIDE_CAM_CH].hIC->PropertyWrite(WIDE_CAM_CH, camera::property::clock_master,
                                                WIDE_CAM_CH);
    // The step may end while there is no hAlgoControl, and MasterSlaveControlSet would call
    // through it. The clock master is given back in either case.
    return hAlgoControl != nullptr ? MasterSlaveControlSet(0, 0) : 0;
}

void CDSControllerBase::MasterChannelReset(std::size_t ch) {
    constexpr unsigned long none = -1ul;
    CSystemConfigurator::MasterChannelSet(ch, none);
    CSystemConfigurator::Master3AChannelSet(ch, none);
    // Zero clears the noted ratio only. Nothing is sent to the hardware here, unlike in
    // SlaveCameraFrameSkippingControl.
    channelInfo[ch].frameSkipHostRatio = 0;
}

void CDSControllerBase::SlaveCameraFrameSkippingControl(const Channel& chDescr) {
    if (!msSyncActive || !RunsInStep(chDescr.id)) return;
    // A camera without a master reports a huge number, as MasterChannelReset sets it. The limit
    // keeps that from being used as an index.
    const std::size_t master =
        std::min<std::size_t>(CSystemConfigurator::MasterChannelGet(chDescr.id), RGB_CAM_CH);
    // The slave is the other half of the master's pair, as flipping the lowest bit turns 0 into 1
    // and 2 into 3. A call for either camera of the pair therefore reaches the same slave.
    Channel& slave = channelInfo[master ^ 1];
    if (!slave.frameSkipAuto) return;
    // The ratio is noted even if the slave isn't set up; only the write below needs its hardware.
    // A ratio of 0 is warned about but still written.
    slave.frameSkipHostRatio = channelInfo[master].SlaveSkipRatio();
    if (slave.frameSkipHostRatio == 0)
        PELLUM_WARNING(debugLevel_, "skipRatio=0 ch%d\n", static_cast<int>(slave.id));
    if (slave.IsSetUp())
        slave.hIC->PropertyWrite(slave.id, camera::property::frame_skipping,
                                 slave.frameSkipHostRatio);
}

// --- how often the pipeline's stages run ---------------------------------------------------------

void CDSControllerBase::SetPreviewFrameRate(std::uint16_t rate) {
    // The rate is stored first, because PreviewThinningSet reads it from the member and not from
    // an argument.
    previewFrameRate = rate;
    PreviewThinningSet(CPipelineDecimationService::instance->CurrentRateGet());
}

/// A rate below one frame a second thins nothing out.
void CDSControllerBase::PreviewThinningSet(float standardFrameRate, int table) {
    constexpr std::uint32_t usual_rate = 60; // as in the tables
    // The rate carries 8 bits of fraction, which are dropped: 0x1E00 gives 30. Without a rate from
    // the host, 60 is taken.
    const std::uint32_t wanted =
        previewFrameRate != invalidFrameRate ? previewFrameRate >> 8 : usual_rate;
    PELLUM_TRACE(debugLevel_, " previewFrameRate=%#x, standardFrameRate=%f", previewFrameRate,
                 static_cast<double>(standardFrameRate));
    // With a standard rate of 60 and 30 wanted, the period is 2. The lower bound of 1 stands for
    // every frame, and covers a standard rate of 0 too.
    const auto period = camera::quotient(static_cast<std::uint32_t>(standardFrameRate), wanted);
    must(CPipelineDecimationService::instance->AddOrModifyOneConfig(previewSlot, 1,
                                                                    std::max(period, 1u), table));
}

void CDSControllerBase::PipelineDutyCyclControlInit(
    std::span<const sDSCProcessingDutyCycleConfig> configs, int table) {
    constexpr float rates[] = {0, 240, 60, 120}; // of the first tables
    CPipelineDecimationService* const decimationService = CPipelineDecimationService::instance;
    PELLUM_CHECK(ASSERT, decimationService != 0);
    // An entry that is refused is only logged, and the rest are still entered.
    for (const sDSCProcessingDutyCycleConfig& it : configs)
        if (decimationService->AddOrModifyOneConfig(it.slot, it.pattern, it.period, table) != 0)
            PELLUM_ERROR(debugLevel_, "Duty cycle control configuration failed!");
    // The preview's entry is put in after the given ones, so it prevails if they use its slot.
    // Table 0 is left out here. A table past the end of the list counts as rate 0, which makes the
    // period 1.
    if (previewFrameRate != invalidFrameRate && table != 0)
        PreviewThinningSet(table < std::ssize(rates) ? rates[table] : 0, table);
}

// --- sizes ---------------------------------------------------------------------------------------

int CDSControllerBase::DeterminePreviewScaler(Channel& chDescr) {
    const auto [first, second, ycc] = chDescr.outputsOn;
    // The colour block's output wins whenever it is on. Scaler 1 is taken only if it runs alone,
    // and 0 stands for all other cases, even with no output on.
    chDescr.besOutSel = ycc ? Channel::ycc : second && !first ? 1 : 0;
    return chDescr.hIC->PreviewScalerSet(chDescr.id, chDescr.besOutSel);
}

/// Of any camera: they share the pyramid's buffers, and others may start while one has them.
sRectSize CDSControllerBase::GetMaxFESOutputSize() const {
    return {pSysConfigurator->MaxFESOutputWidthGet(), pSysConfigurator->MaxFESOutputHeightGet()};
}

/// A pyramid has 8 bits whatever the outputs have, so that cameras can share the buffers.
int CDSControllerBase::PyramidRequest(const Channel& chDescr) {
    if (!chDescr.bAuxSclPyrEn || (chDescr.id == IR_CAM_CH && groups.bMirrokPair)) return 0;
    const sRectSize size = GetMaxFESOutputSize();
    const bool chroma = chDescr.auxSclPyrParam0 != 0;
    // The buffers come before the settings, so a lack of memory leaves the filter's configuration
    // untouched.
    if (hFlow->RequestAuxsclPYRBuffers(chDescr.id, size.width, size.height, chroma,
                                       chDescr.auxSclPyrParam1, CISP_OUTPUT_FORMAT_YUV420) != 0)
        return -1;
    return hAlgoControl->AuxSclPyrConfig(chDescr.id, true, chroma, chDescr.auxSclPyrParam1);
}

int CDSControllerBase::PyramidSet(Channel& chDescr, bool enable, std::uint8_t chroma,
                                  std::uint8_t levels) {
    // The tuple holds references, so assigning to it writes the channel's own fields, while the
    // copy below keeps their old values. The fields have to be written before PyramidRequest,
    // which reads them from the channel.
    auto settings =
        std::tie(chDescr.bAuxSclPyrEn, chDescr.auxSclPyrParam0, chDescr.auxSclPyrParam1);
    const std::tuple<bool, std::uint8_t, std::uint8_t> before = settings;
    settings = std::tuple(enable, chroma, levels);
    // One that rests keeps its buffers, and has to wake with them.
    if ((chDescr.started || chDescr.standby) && PyramidRequest(chDescr) != 0) {
        // This puts all three fields back, so that the channel doesn't claim a pyramid for which
        // it has no buffers.
        settings = before;
        return Refuse(chDescr, "there is no memory for a pyramid");
    }
    // This also covers what PyramidRequest passes over: a channel that neither runs nor rests, and
    // a pyramid being switched off.
    return hAlgoControl->AuxSclPyrConfig(chDescr.id, enable, chroma != 0, levels);
}

sMaxZoomFactor CDSControllerBase::ComputeMaxZoomFactor(std::size_t ch) const {
    const Channel& chDescr = channelInfo[ch];
    const camera::BoardTraits::ZoomMargin& margin = camera::board_traits().zoom_margin;
    // The board's margin belongs to one sensor model. A channel with another sensor gets 0.
    return camera::zoom_limits(chDescr, margin.sensor == chDescr.sensorID ? margin.part : 0,
                               ChipIDGet());
}
