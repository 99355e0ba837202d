/*
 * Ties the statistics filter to one of two engines: it registers for the engine's interrupts and
 * turns their bits into signals that tell which kinds of statistics are complete. For each frame
 * StatInterruptSelect derives from the header which bits to wait for, and the interrupt handlers
 * gather them until a kind has its full set. The masks are shared between thread and interrupts,
 * so they are replaced with interrupts held off. The rest prepares a frame: the focus pixel stage,
 * reprogrammed only when its input has changed, and the settings of the engine's DMA channels.
 */
#include "camera/filters/FESTAT/CFEStatFiske.h"

#include "arch/processor.h"
#include "camera/IspEngine/registers/blocks/statistics_fields.h"
#include "camera/common/services/CLensService.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/records/channels.h"
#include "camera/system/tunables/TunableManager.h"

#include <cstdio>
#include <utility>

namespace done = isp::statistics::done;

namespace {

// Two of the channels use engine 1, the others engine 0, so more than one filter can sit on the
// same engine.
int engine_of(std::size_t channel) { return channel == TELE_CAM_CH || channel == RGB_CAM_CH; }
// DMA bits take the upper half of the 64-bit masks and the windows' bits the lower, so equal bit
// numbers don't collide.
constexpr std::uint64_t of_dma(std::uint32_t bits) { return std::uint64_t{bits} << 32; }

struct DriverName {
    DriverName(const char* filter, std::size_t channel) {
        // Filter "X" on channel 2 gives "XDriver2"; a longer result is cut to the size of an
        // object's name.
        std::snprintf(text, sizeof(text), "%sDriver%zu", filter, channel);
    }
    char text[CObject::nameSize];
};

/// Halved, with 8 fraction bits.
std::int16_t lens_shift(float position) {
    // A position of 2.0 becomes 256, which is 1.0 with 8 fraction bits. The limits apply before
    // the conversion, which is undefined for a float outside the range: 300 gives 38400 and is
    // held at 32767.
    return static_cast<std::int16_t>(std::clamp(position * 128, -32768.0f, 32767.0f));
}

} // namespace

CFEStatFiske::CFEStatFiske(const char* name, CObject* parent, int priority, std::size_t cmdDepth,
                           std::size_t channel)
    : CFEStatAbrin(name, parent, priority, cmdDepth, channel, engine_of(channel)),
      driver_(DriverName(name, channel).text, this, channel, mStatId) {
    for (std::size_t i = 0; i < sourceCount; ++i) {
        // The choice goes by position in Source's table: 0 and 1 are the windows, 2 to 7 the DMA,
        // 8 the pipe. Reordering a row there would send interrupts to the wrong handler.
        const CConfigDrv::Callback handler = i < 2                 ? ISRStatIRQ
                                             : i + 1 < sourceCount ? ISRStatDMAIRQ
                                                                   : ISRPipeIRQ;
        isrHandleStat[i] =
            CConfigDrv::Instance(nullptr)->InterruptRegister(Source(i), handler, this);
        PELLUM_CHECK(ASSERT, isrHandleStat[i] != 0);
    }
    // Called from here and not from the base's constructor, because driver_ is a member of this
    // class and doesn't exist until the base is complete.
    Initialization(driver_);
}

CFEStatFiske::~CFEStatFiske() {
    // Has to happen in this body, while driver_ is still alive, and before the interrupt handlers
    // are taken away.
    Finalization();
    for (const int handle : isrHandleStat)
        CConfigDrv::Instance(nullptr)->InterruptUnregister(handle);
}

// --- interrupts ----------------------------------------------------------------------------------

/// The windows' two, the DMA's six, and the pipe's.
eQispInterruptSource CFEStatFiske::Source(std::size_t index) const {
    // One row for each engine, with corresponding sources in the same column.
    static constexpr u32 sources[2][sourceCount] = {{32, 34, 26, 28, 30, 46, 44, 24, 51},
                                                    {33, 35, 27, 29, 31, 47, 45, 25, 53}};
    return eQispInterruptSource{sources[mStatId][index]};
}

void CFEStatFiske::InterruptsMask() {
    for (std::size_t i = 0; i < sourceCount; ++i)
        CConfigDrv::Instance(nullptr)->Mask(Source(i));
}

void CFEStatFiske::InterruptsUnmask() {
    for (std::size_t i = 0; i < sourceCount; ++i)
        CConfigDrv::Instance(nullptr)->Unmask(Source(i));
}

// Both filters of an engine hear its interrupts. The one that doesn't wait has no masks.

void CFEStatFiske::Accumulate(std::uint64_t bits) {
    for (int kind = 0; Completion & it : completions_) {
        // The signal goes out on the step to complete and not again for repeated bits. A kind with
        // an empty mask counts as complete from the start, so it raises nothing.
        const bool wasComplete = it.seen == it.mask;
        // Bits that the frame doesn't wait for are dropped. With mask 6, the bits 2 and then 5
        // give 2 and then 6, and the second call raises the signal.
        it.seen |= it.mask & bits;
        if (!wasComplete && it.seen == it.mask) Raise(semaFirstKind + kind);
        ++kind;
    }
}

int CFEStatFiske::ISRStatIRQ(void* filter, unsigned int status, eQispInterruptSource) {
    static_cast<CFEStatFiske*>(filter)->Accumulate(status);
    return 1;
}

int CFEStatFiske::ISRStatDMAIRQ(void* filter, unsigned int status, eQispInterruptSource) {
    CFEStatFiske& self = *static_cast<CFEStatFiske*>(filter);
    // These two signals don't depend on the masks, so waiting_ keeps a filter without a frame from
    // taking the other filter's interrupts as its own.
    if (self.waiting_ && (status & done::misc) != 0) self.Raise(semaMiscDMADone);
    if (self.waiting_ && (status & done::tiles) != 0) self.Raise(semaTiledDone);
    self.Accumulate(of_dma(status));
    return 1;
}

int CFEStatFiske::ISRPipeIRQ(void* filter, unsigned int status, eQispInterruptSource) {
    CFEStatFiske& self = *static_cast<CFEStatFiske*>(filter);
    // The pipe's bit differs between the engines.
    if (self.waiting_ && (status & done::pipe(self.mStatId)) != 0) self.PassEnded();
    return 1;
}

std::uint32_t CFEStatFiske::StatInterruptSelect(const _FE_3A_Stats_Fiske* header) {
    std::array<Completion, ALL> wanted = {};
    if (header != nullptr) {
        const auto when = [](bool on, u32 bits) { return on ? of_dma(bits) : 0; };
        u32 exposure = 0, focus = 0;
        for (u32 id = 0; id < FE_NUM_AWBAE_WINDOWS; ++id)
            if (header->aeWindowSize[id]) exposure |= done::window(id);
        for (u32 id = 0; id < FE_NUM_AF_WINDOWS; ++id)
            if (header->afWindowSize[id]) focus |= done::focus_window(id);
        const auto windows = [&](u32 bits) {
            // With two banks a kind that has windows waits for the miscellaneous DMA as well;
            // without windows nothing is added and the mask can stay empty.
            return bits | when(bits != 0 && bankOpMode_ == BANK_OP_MODE_DUAL, done::misc);
        };
        // The tiles are required for exposure and white balance even if no window is on. The other
        // parts are added only if the header enables them, as their interrupts would otherwise be
        // awaited for nothing.
        wanted[AE].mask = windows(exposure) | of_dma(done::tiles) |
                          when(header->lrsEnable, done::row_sums) |
                          when(header->histEnable, done::histogram);
        wanted[AWB].mask = windows(exposure) | of_dma(done::tiles) |
                           when(header->colorHistEnable, done::colour_histogram);
        wanted[AF].mask =
            windows(focus) |
            when(header->afTileColumns != 0 && header->afTileRows != 0, done::focus_tiles);
        // Both kinds depend on the same two outputs and so complete together. If neither output is
        // on, their masks are empty and they aren't expected.
        wanted[LTM].mask = wanted[HR].mask =
            when(header->thumbnail.size != 0, done::thumbnails) |
            when(header->localHist.size != 0, done::local_histograms);
    }
    // ALL is expected of every frame that has a header, even if no single kind is. A frame with
    // just exposure and white balance returns their two bits and that of ALL.
    u32 kinds = header != nullptr ? 1u << ALL : 0;
    for (std::size_t kind = 0; kind < wanted.size(); ++kind)
        kinds |= u32{wanted[kind].mask != 0} << kind;
    // Held until the return, so that a handler can't see the new masks together with the old
    // waiting_. The masks are worked out beforehand to keep this stretch short.
    const arch::IrqMask masked;
    completions_ = wanted;
    waiting_ = header != nullptr;
    return kinds;
}

void CFEStatFiske::InterruptsInfo(PellumPrinter print) const {
    // Indexed by kind, so the order has to match the numbering of the kinds.
    static constexpr const char* names[] = {"AE", "AWB", "AF", "LTM", "HR"};
    for (std::size_t kind = 0; kind < completions_.size(); ++kind) {
        const auto [mask, seen] = completions_[kind];
        print("  Collected %s: %#08x%08x, expected %#08x%08x\n", names[kind], u32(seen >> 32),
              u32(seen), u32(mask >> 32), u32(mask));
    }
}

// --- each frame ----------------------------------------------------------------------------------

void CFEStatFiske::InputProcessPDP(const sMetaData& meta, eRegisterBankSelection bank,
                                   bool isFirst) {
    // The flag is read first and thereby cleared, on the first frame too. Forgetting both banks'
    // inputs forces each to be programmed again.
    if (std::exchange(pipe_->focusPixelsAreNew, false) || isFirst) focusPixelInputs_ = {};
    // The entry stays empty on the early returns below. After a preset or a bypass the stage no
    // longer holds the earlier input, so an equal one must be programmed anew.
    const auto before = std::exchange(focusPixelInputs_[bank], std::nullopt);
    CPDPDrvFiske& stage = *driver_.PDPDrvGet();
    const PDAF::Sensor& sensor = pipe_->pdafSensor;
    const auto* const preset = reinterpret_cast<const PDAF::ISP::PDP*>(meta.pdpPreset);
    // Zero if the black level is already taken off before this stage; otherwise it would be
    // subtracted twice.
    const std::uint16_t blackLevel = meta.slin.performStatsBLCInSlin ? 0 : meta.blackLevel;
    const festat::Axis &x = pipe_->x, &y = pipe_->y;
    // A preset can only be moved to the right and down.
    const std::int32_t offsetX = meta.imageDataRegion.x - x.cropStart,
                       offsetY = meta.imageDataRegion.y - y.cropStart;
    // A region at 16 with a crop starting at 48 gives -32, so the preset is passed over and the
    // sensor's description is used, if there is one.
    if (preset != nullptr && offsetX >= 0 && offsetY >= 0) {
        stage.PDPSetParams(*preset, offsetX, offsetY); // which say, too, whether it is bypassed
        return stage.PDPSetBlackLevel(blackLevel);
    }
    if (sensor.pDescr == nullptr) return stage.PDPBypass(true);

    PELLUM_CHECK_TEXT(ASSERT, "this->pdafSensor.pDescr && this->pdafSensor.pUnit",
                      sensor.pUnit != nullptr);
    const auto step = [](const festat::Axis& axis) {
        // The stage's input can be described at full or half size only.
        PELLUM_CHECK_TEXT(ASSERT, "false",
                          axis.ratio == axis.unity || axis.ratio == axis.unity / 2);
        return axis.ratio == axis.unity ? 1 : 2;
    };
    // Without a lens service the lens counts as centred.
    float lensX = 0, lensY = 0;
    if (const CLensService* const lens = CLensService::instance)
        lens->GetAvgXYPos(meta.channel, meta.timestamp, meta.timestamp + 1, &lensX, &lensY);
    const auto& [rect, pitchX, pitchY] = sensor.config;
    // The window is converted from image to sensor pixels: with a start of 8, a pitch of 2 and a
    // crop starting at 100, it begins at 208.
    const PDAF::ISP::PDP::Input input = {
        {rect.start.x + pitchX * x.cropStart, rect.start.y + pitchY * y.cropStart,
         pitchX * static_cast<std::int32_t>(x.cropSize),
         pitchY * static_cast<std::int32_t>(y.cropSize), pitchX * step(x), pitchY * step(y)},
        step(x) != 1 || step(y) != 1,
        static_cast<std::int16_t>(blackLevel),
        lens_shift(lensX),
        lens_shift(lensY),
        0,
        true,
        true,
        false,
        true};
    // The block knows the shares of pixels that are halved once in both directions, and even
    // windows.
    const bool known = input.weightedBinning == 0 || (input.binningX == 2 && input.binningY == 2);
    if (!known || !input.is_even()) return stage.PDPBypass(true);
    // Compared with what this same bank was last given, since the other bank may hold something
    // else. The lens position is part of the input, so a moved lens also leads to new settings.
    if (before != input) stage.PDPSet(sensor, input, focusPixels_);
    focusPixelInputs_[bank] = input;
}

void CFEStatFiske::ConfigRTDMAs(const sMetaData& meta) {
    static constexpr u32 channels[2][5] = {{9, 21, 22, 24, 23}, {13, 34, 35, 37, 36}};
    const std::uint8_t path = meta.format.path;
    // A reprocessed frame comes from memory and has no sensor to keep up with, so its channels
    // aren't marked as real time.
    const bool realTime =
        path == STREAMING_MODE_DMA || path == STREAMING_MODE_OTF || path == STREAMING_MODE_DMA_OTF;
    // Without a tunable manager the channels keep the settings they have.
    if (TunableManager* const tunables = TunableManager::GetInstance())
        for (const u32 id : channels[mStatId])
            tunables->ConfigRTDma(channel_, realTime, id, 0);
}
