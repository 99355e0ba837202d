// What each command does.

#include "camera/filters/FESTAT/pipe/common.h"

#include <bit>
#include <functional>
#include <tuple>

namespace {

// Finds the effect of a command by its opcode and carries it out. Run looks into a table built at
// compile time; the entry copies the arguments out of the raw record, calls a method of the pipe,
// of its engine or of StatsPipeCommands, and copies them back, which is how answers return. Many
// setters program the engine and also keep what they were given, because later frames place
// windows and apply gains anew from those copies. Run doesn't judge the arguments, so Accepts has
// to be asked first.
void check_exposure_window(int winID) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->winID >= 0 && pCmd->winID < FE_NUM_AWBAE_WINDOWS",
                      static_cast<unsigned>(winID) < FE_NUM_AWBAE_WINDOWS);
}

// The cast lets one comparison cover both ends, as -1 becomes the largest unsigned number. Windows
// are indices into the pipe's arrays, so this has to come before any use of them.
void check_focus_window(int winID) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->winID >= 0 && pCmd->winID < FE_NUM_AF_WINDOWS",
                      static_cast<unsigned>(winID) < FE_NUM_AF_WINDOWS);
}

// Left without a body, so that a table row whose type is not a festat_command::Command fails to
// compile.
template <typename Command>
struct Record;
// Takes the types of the arguments from the command's own type, and their places from its layout.
// An effect whose parameters don't fit them is thus refused by the compiler.
template <typename... Arguments>
struct Record<festat_command::Command<Arguments...>> {
    /// Calls `use` with the arguments, and writes back what it has made of them.
    static void apply(void* record, auto use) {
        std::tuple<camera::detail::Value<Arguments>...> values;
        const auto each = [&](auto copy) {
            // Starts at the first argument on each pass. The fold below runs from left to right,
            // which keeps places and values in step; a command without arguments never reads it.
            [[maybe_unused]] const std::size_t* place =
                festat_command::Command<Arguments...>::layout.place;
            std::apply(
                [&](auto&... it) { (copy(static_cast<std::byte*>(record) + *place++, it), ...); },
                values);
        };
        // Copied bytewise, so a place in the record needs no particular alignment.
        each([](std::byte* at, auto& value) { std::memcpy(&value, at, sizeof(value)); });
        std::apply(use, values);
        // Inputs are written back as well, mostly unchanged, so the record has to be writable even
        // for a command that answers nothing.
        each([](std::byte* at, auto& value) { std::memcpy(at, &value, sizeof(value)); });
    }
};

} // namespace

/// A row's effect is a method of the pipe or of its engine, or a function that takes the pipe.
struct StatsPipeCommands {
    using Pipe = StatsPipe;
    using Stage = StatsEngine::GainStage;
    using u8 = Pipe::u8;
    using u16 = Pipe::u16;
    using u32 = Pipe::u32;
    using Effect = void (*)(Pipe&, void* record);

    // Makes one plain function for each pair of effect and command, so that the table can hold
    // them all as the same pointer type. An effect that can be called with the pipe gets the pipe;
    // otherwise it must be a method of the engine. The values are passed as references, and an
    // effect that takes a reference can therefore answer through it.
    template <auto effect, typename Command>
    static void Call(Pipe& pipe, void* record) {
        Record<Command>::apply(record, [&](auto&... values) {
            if constexpr (std::is_invocable_v<decltype(effect), Pipe&, decltype(values)...>)
                std::invoke(effect, pipe, values...);
            else
                std::invoke(effect, pipe.engine_, values...);
        });
    }

    // BLCConfig uses this too, with offsets that it has already made negative and cut to 17 bits.
    // The other stages get the offsets as the command has them.
    template <Stage stage>
    static void GainStageSet(Pipe& it, eColorChannel color, u16 gain, u32 in, u32 out, u32 low,
                             u32 high) {
        it.engine_.StageGainSet(stage, color, gain);
        it.engine_.StageOffsetsSet(stage, color, in, out);
        it.engine_.StageClipsSet(stage, color, low, high);
    }
    // Bit n of `windows` stands for window n: 0b11 sets windows 0 and 1 and leaves the rest as
    // they are. Bits beyond the last window have no effect.
    template <auto setter>
    static void SumModeSet(Pipe& it, u16 windows, u8 first, u8 second) {
        for (u32 id = 0; id < FE_NUM_AF_WINDOWS; ++id)
            if ((windows >> id & 1) != 0) (it.engine_.*setter)(id, first, second);
    }
    template <auto member, typename Value>
    static void Keep(Pipe& it, const Value& value) {
        it.*member = value;
    }
    // The flag goes up even if the same sensor is set again, and stays up until the owner clears
    // it.
    static void FocusPixelsSet(Pipe& it, const PDAF::Sensor& sensor) {
        it.pdafSensor = sensor;
        it.focusPixelsAreNew = true;
    }

    // The engine knows scaled pixels, so the answer has to be taken back to the sensor's. Rounding
    // can show: at a ratio of 0x8000, Axis::scale turns 101 into 50, and Axis::unscale turns that
    // into 100.
    static void ComponentRegionGet(Pipe& it, eCFEStatComponent component, sBTRect& rect) {
        it.engine_.RegionGet(component, &rect);
        rect = it.Unmapped(rect);
    }
    static void WindowFiltersSet(Pipe& it, u32 window, const sCFEStatPixelFilterSelect& select) {
        const auto& [a, b, c, d] = select.filter;
        it.engine_.AWBAEPixelFilterSel(window, a, b, c, d);
    }
    static void TileFiltersSet(Pipe& it, const sCFEStatPixelFilterSelect& select) {
        const auto& [a, b, c, d] = select.filter;
        it.engine_.TilePixelFilterSel(a, b, c, d);
    }
    static void ConfigGet(Pipe& it, sCFEStatConfig& config) {
        // Must come first, as it works out the buffer size. It also asserts that there are tiles,
        // so they have to be set up before this command.
        it.StatHdrBufferFill();
        config = {.size = it.bufferSize_, .alignment = 64};
    }
    static void PixelFilterConfig(Pipe& it, const sCFEStatPixelFilterConfig& filter) {
        const auto& [a, b, c, d] = filter.window;
        const auto& [e, f, g, h] = filter.line;
        // The low byte alone decides whether the filter is on: 0x100 counts as off.
        it.engine_.PixelFilterConfig(filter.index, eFEStatsColor{filter.color}, filter.condition,
                                     (filter.enable & 0xff) != 0);
        it.engine_.PixelFilterLumaMinMaxConfig(filter.index, filter.lumaMinimum,
                                               filter.lumaMaximum);
        it.engine_.PixelFilterWinConfig(filter.index, a, b, c, d, e, f, g, h);
    }
    static void CSCConfigSet(Pipe& it, const sFEStatCSCConfig& config) {
        it.engine_.CSCSet(&config);
        // The copy is what ColourPathSet multiplies by each frame's gains. Without it the next
        // frame would bring back the previous matrix.
        std::ranges::copy(config.ccm, it.ccm_);
    }
    static void CSC2ConfigSet(Pipe& it, const sFEStatCSC2Config& config) {
        it.engine_.CSC2Set(&config);
        std::ranges::copy(config.csc, it.csc2_);
    }
    // The engine's own matrices have a frame's gains. Whoever sets an answer again must not apply
    // those twice.
    static void CSCConfigGet(Pipe& it, sFEStatCSCConfig& config) {
        // The engine fills in the whole configuration, and then its matrix is replaced by the one
        // without gains. The other way round, the engine's would win.
        it.engine_.CSCGet(&config);
        std::ranges::copy(it.ccm_, config.ccm);
    }
    static void CSC2ConfigGet(Pipe& it, sFEStatCSC2Config& config) {
        it.engine_.CSC2Get(&config);
        std::ranges::copy(it.csc2_, config.csc);
    }
    static void ColorHistConfigSet(Pipe& it, const sFEStatColorHistConfig& config) {
        it.engine_.SetColorHistConfig(&config);
    }
    static void ColorHistConfigGet(Pipe& it, sFEStatColorHistConfig& config) {
        it.engine_.GetColorHistConfig(&config);
    }
    static void Hist0ConfigSet(Pipe& it, const sCFEStatHist0Config& config) {
        for (u32 i = 0; i < 3; ++i)
            it.engine_.HistogramScaleOffsetSet(i, config.scale[i], config.offset[i]);
        it.engine_.HistogramConfig(config.color);
    }
    // The record holds a pointer here, so the answer goes straight to the caller's structure and
    // not through the record.
    static void Hist0ConfigGet(Pipe& it, sCFEStatHist0Config* config) {
        for (u32 i = 0; i < 3; ++i)
            it.engine_.HistogramScaleOffsetGet(i, &config->scale[i], &config->offset[i]);
        it.engine_.HistogramConfigGet(&config->color);
    }
    static void PixelOutputConfig(Pipe& it, u32 source, u32 destination) {
        it.pixelOutputSource = source;
        it.pixelOutputDestination = destination;
    }
    // A new input size drops the crop, also the one remembered for each bank. Ratio, limit and
    // decimation stay as they are.
    static void InputSizeConfig(Pipe& it, u32 width, u32 height) {
        it.x.input = it.x.cropSize = width;
        it.y.input = it.y.cropSize = height;
        it.x.cropStart = it.y.cropStart = 0;
        std::ranges::fill(it.given_.cropOfBank, sBTRect{0, 0, width, height});
    }
    static void FilterTapsSet(Pipe& it, eFEAF2DFitlerColorSpace space, u16 index,
                              const sAF2DFilterTaps& taps) {
        it.engine_.SetAF2DFilterCoef(space, index, taps.tap);
    }
    static void FilterTapsGet(Pipe& it, eFEAF2DFitlerColorSpace space, u16 index,
                              sAF2DFilterTaps& taps) {
        it.engine_.GetAF2DFilterCoef(space, index, taps.tap);
    }
    static void HorizontalTapsSet(Pipe& it, const sAFHorzFilterTaps& taps) {
        it.engine_.AFHorzFiltCoefSet(taps.tap);
        // ColourPathSet starts from this copy whenever a frame brings no new focus settings.
        std::ranges::copy(taps.tap, it.horizontalTaps_);
    }
    // Gathers windows for the next bracket without touching the engine. An all-zero rectangle
    // switches its window off, and BracketConfigured then declares the set complete.
    static void BracketWindowSet(Pipe& it, int window, const sBTRect& rect) {
        check_focus_window(window);
        it.bracket_.next.window[window] = rect;
        it.bracket_.next.enable[window] = !festat::same(rect, {});
    }
    static void BracketConfigured(Pipe& it) { it.bracket_.configured = true; }
    static void FPNSSizeSet(Pipe& it, const sBTRect& rect, const sCFEStatFPNSSize&) {
        it.ComponentRegionSet(FESTAT_FPNS, rect);
    }
    // Without a curve of its own a frame switches this stage off in ColourPathSet, and with one it
    // loads that from entry 0 onwards.
    static void SlinMemSet(Pipe& it, const u32* table, u16 count, u16 first) {
        it.engine_.SLinMemAccess(FESTATS_CHANNEL_ALL, const_cast<u32*>(table), first, count, true);
    }
    /// Comes with each configuration, and when a camera wakes: its rest has cut off the bracket
    /// that was to come.
    static void DecimationConfig(Pipe& it, u8 horizontal, u8 vertical) {
        it.bracket_.configured = false;
        it.bracket_.next = {};
        // Any factor but 0 means one halving: both 1 and 4 give a shift of 1. The shift is left
        // pending and the axes keep theirs for now; stale banks tell DecimationProcess that there
        // is something to bring up to date.
        it.given_.pendingShiftX = horizontal != 0;
        it.given_.pendingShiftY = vertical != 0;
        std::ranges::fill(it.given_.bankIsStale, true);
    }
    // The axes change at once, but both banks still hold places computed with the old ratio, hence
    // the marks. A ratio of 0x8000 turns 4000 pixels into 2000 before decimation.
    static void PreScaleSet(Pipe& it, u32 scaleX, u32 scaleY, u16 width, u16 height) {
        it.x.ratio = scaleX;
        it.y.ratio = scaleY;
        it.x.limit = width;
        it.y.limit = height;
        std::ranges::fill(it.given_.bankIsStale, true);
    }
    // Without faces to follow, the focus window goes back to the rectangle that it had when
    // AF4FDWindowSet chose it.
    static void FaceEnableSet(Pipe& it, bool enable) {
        it.face_.enable = enable;
        if (!enable) it.face_.focus = it.face_.focusDefault;
    }
    static void FaceSourceSet(Pipe& it, bool enable, std::uint64_t source) {
        it.face_.hasSource = enable;
        it.face_.source = source;
    }
    static void FaceSourceGet(Pipe& it, std::uint64_t& source) { source = it.face_.source; }
    static void TileSetup(Pipe& it, u16 width, u16 height, const sBTRect& area) {
        it.TileIntervalSet(width, height);
        it.ComponentRegionSet(FESTAT_TILES, area);
    }
    static void AFTileSetup(Pipe& it, const sBTRect& area) {
        it.ComponentRegionSet(FESTAT_AF_TILES, area);
    }
    // Differs from an empty entry: Run answers true for it, so the caller takes the command as
    // done.
    static void NothingHere(Pipe&, void*) {}

    // Entries without a row stay null, which Run reports as a command that isn't the pipe's.
    static constexpr std::array<Effect, festat_command::count> Table() {
        std::array<Effect, festat_command::count> table = {};
        using Engine = StatsEngine;
// The effect is variadic because some, such as Keep with its two template arguments, contain a
// comma that would otherwise split it. The command's constness is removed since Record is
// specialised for the plain type.
#define ROW(name, ...)                                                                             \
    table[festat_command::name.opcode] =                                                           \
        Call<&__VA_ARGS__, std::remove_const_t<decltype(festat_command::name)>>
        // Names without a prefix are functions of this struct; the others belong to the pipe or
        // the engine. Exposure and white balance share one set of windows, so both read them
        // through AWBAEWindowGet.
        ROW(AEWindowSet, Pipe::AEWindowSet);
        ROW(AEWindowGet, Pipe::AWBAEWindowGet);
        ROW(AEWindowEnable, Pipe::AEWindowEnable);
        ROW(AFWindowSet, Pipe::UpdateAFWindow);
        ROW(AFWindowGet, Pipe::AFWindowGet);
        ROW(AFWindowEnable, Pipe::AFWindowEnable);
        ROW(AFWindowsSet, Pipe::AFWindowsSet);
        ROW(AWBWindowSet, Pipe::AWBWindowSet);
        ROW(AWBWindowGet, Pipe::AWBAEWindowGet);
        ROW(AWBWindowEnable, Pipe::AWBWindowEnable);
        ROW(DPRConfig, Engine::DPRThresholdSet);
        ROW(ComponentEnable, Pipe::ComponentEnable);
        ROW(ComponentRegionSet, Pipe::ComponentRegionSet);
        ROW(ComponentRegionGet, ComponentRegionGet);
        ROW(AWBAEPixelFilterSel, WindowFiltersSet);
        ROW(TilePixelFilterSel, TileFiltersSet);
        ROW(TileIntervalSet, Pipe::TileIntervalSet);
        ROW(ConfigGet, ConfigGet);
        ROW(LSCConfig, Pipe::LSCConfig);
        ROW(PixelFilterConfig, PixelFilterConfig);
        ROW(BLCConfig, Pipe::BLCConfig);
        ROW(IBLCConfig, GainStageSet<Stage::IBLC>);
        ROW(AFIBLCConfig, GainStageSet<Stage::AFIBLC>);
        ROW(CSCConfigSet, CSCConfigSet);
        ROW(CSCConfigGet, CSCConfigGet);
        ROW(CSC2ConfigSet, CSC2ConfigSet);
        ROW(CSC2ConfigGet, CSC2ConfigGet);
        ROW(ColorHistConfigSet, ColorHistConfigSet);
        ROW(ColorHistConfigGet, ColorHistConfigGet);
        ROW(CSCGammaSet, Engine::SetCSCGamma);
        ROW(Hist0ConfigSet, Hist0ConfigSet);
        ROW(Hist0ConfigGet, Hist0ConfigGet);
        ROW(StatPixelOutputConfig, PixelOutputConfig);
        ROW(InputSizeConfig, InputSizeConfig);
        ROW(ColorHistCapture, Keep<&Pipe::colorHistDestination, u32*>);
        ROW(AF4FDWindowSet, Pipe::AF4FDWindowSet);
        ROW(CropScaleWindowSet, Pipe::CropScaleWindowSet);
        ROW(AF2DFilterCoefSet, FilterTapsSet);
        ROW(AF2DFilterCoefGet, FilterTapsGet);
        ROW(ThumbnailConfigSet, Pipe::ThumbnailConfigSet);
        ROW(ThumbnailDownsampleSet, Pipe::ThumbnailDownsampleSet);
        ROW(LocalhistConfigSet, Pipe::LocalhistConfigSet);
        ROW(AFHorzFiltCoefSet, HorizontalTapsSet);
        ROW(AFHorzFiltEnableSet, Engine::AFHorzFiltEnableSet);
        ROW(AFHorzFiltSumModeSet, Engine::AFHorzFiltSumModeSet);
        ROW(AFHorzFiltThdSet, Engine::AFHorzFiltThdSet);
        ROW(AFWindow4BracketCaptureSet, BracketWindowSet);
        ROW(FPNSSizeSet, FPNSSizeSet);
        ROW(LocalHistMetaDataEnable, Keep<&Pipe::localHistToHost, bool>);
        ROW(SlinMemSet, SlinMemSet);
        ROW(AFFloatingWindowSet, Pipe::AFFloatingWindowSet);
        ROW(OutputStatsConfig, Keep<&Pipe::outputs, sCFEStatsOutConfig>);
        ROW(DecimationConfig, DecimationConfig);
        ROW(AF4FDEnableSet, FaceEnableSet);
        ROW(DecimationClipPreserveSet, Engine::DecimationClipPreserveSet);
        ROW(AFBayerYSumModeSet, SumModeSet<&Engine::AFBayerYSumModeSet>);
        ROW(AFSumEnableSet, Engine::AFSumEnableSet);
        ROW(AFSum2EnableSet, Engine::AFSum2EnableSet);
        ROW(AFCountValidPixEnableSet, Engine::AFCountValidPixEnableSet);
        ROW(AFCamYSumModeSet, SumModeSet<&Engine::AFCamYSumModeSet>);
        ROW(AFCamYOutputFunctionSet, Engine::AFCamYOutputFunctionSet);
        ROW(AFBayerYOutputFunctionSet, Engine::AFBayerYOutputFunctionSet);
        ROW(AFWindow4BracketCaptureConfigured, BracketConfigured);
        ROW(PDPInfoSet, FocusPixelsSet);
        ROW(StatZoomUpdate, Pipe::StatZoomUpdate);
        ROW(RawAvgModeEnable, Keep<&Pipe::rawAverage, bool>);
        ROW(AF4FDSourceSet, FaceSourceSet);
        ROW(AF4FDSourceGet, FaceSourceGet);
        ROW(PreScaleSet, PreScaleSet);
        ROW(TileSetup, TileSetup);
        ROW(AFTileSetup, AFTileSetup);
#undef ROW
        // This generation has no such histogram and no fixed-pattern statistics, and each frame
        // starts its own DMA.
        using namespace festat_command;
        for (const std::int32_t opcode : {Hist1ConfigSet.opcode, Hist1ConfigGet.opcode,
                                          FPNSConfigSet.opcode, StatInDMAGo.opcode})
            table[opcode] = NothingHere;
        return table;
    }
};

bool StatsPipe::Run(std::size_t opcode, void* record) {
    static constexpr auto effects = StatsPipeCommands::Table();
    // The range is tested before the entry is read, so any number may be passed as an opcode.
    if (opcode >= effects.size() || effects[opcode] == nullptr) return false;
    effects[opcode](*this, record);
    return true;
}

// Reads single arguments in place, without unpacking the record and without a pipe. Commands that
// aren't listed are accepted as they are.
bool StatsPipe::Accepts(std::size_t opcode, const void* record) {
    const auto argument = [record](const auto& command, std::size_t index) {
        return static_cast<const std::byte*>(record) + command.layout.place[index];
    };
    const auto count = [&](const auto& command) { return camera::load<u16>(argument(command, 1)); };
    switch (opcode) {
    case festat_command::BLCConfig.opcode:
        // Arguments 0 and 7 are the colour and the number of bits. Read as unsigned, a negative
        // colour is too large and refused. BLCConfig needs at least 8 bits for its shifts.
        return camera::load<u32>(argument(festat_command::BLCConfig, 0)) < COLOR_CHANNEL_ALL &&
               camera::load<u16>(argument(festat_command::BLCConfig, 7)) >= 8;
    case festat_command::CSCGammaSet.opcode:
        // A longer count would exceed the points of a curve.
        return count(festat_command::CSCGammaSet) <= FESTAT_GAMMA_POINTS;
    case festat_command::SlinMemSet.opcode:
        return count(festat_command::SlinMemSet) <= FESTAT_GAMMA_POINTS;
    default:
        return true;
    }
}

// --- windows -------------------------------------------------------------------------------------

sBTRegion StatsPipe::ExposureWindowSet(int window, const sBTRect& rect, bool cut) {
    check_exposure_window(window);
    // Kept as given, before crop and scaling, so that the window can be placed again when either
    // changes.
    given_.exposureWindows[window] = rect;
    const Area cropped = AdjustWindowForPreISPCrop(rect);
    const auto along = [cut](const festat::Axis& axis, festat::Span it) {
        // Cutting ends a window at a multiple of 4 inside the frame: at unity, 900 to 1001 in a
        // frame of 1001 pixels becomes 900 to 1000. Without it both ends are merely scaled, and
        // 1001 stays.
        return cut ? axis.cut(it) : festat::Span{axis.scale(it.start), axis.scale(it.end)};
    };
    const sBTRegion it = Area{along(x, cropped.x), along(y, cropped.y)}.region();
    engine_.AWBAEWindowCongfig(window, it.startX, it.startY, it.endX, it.endY);
    return it;
}

void StatsPipe::AEWindowSet(int window, const sBTRect& rect) {
    const auto [x0, y0, x1, y1] = ExposureWindowSet(window, rect, true);
    // Shows what the engine has been given, not the rectangle of the command.
    PELLUM_MESSAGE(DbgLevelGet(), "%s: Set AEWindow[%d], x=%d, y=%d, w=%d, h=%d.", NameGet(),
                   window, x0, y0, x1 - x0, y1 - y0);
}

void StatsPipe::AWBWindowSet(int window, const sBTRect& rect) {
    const auto [x0, y0, x1, y1] = ExposureWindowSet(window, rect, cutsWhiteBalance);
    PELLUM_MESSAGE(DbgLevelGet(), "%s: Set AWBWindow[%d], x=%d, y=%d, w=%d, h=%d.", NameGet(),
                   window, x0, y0, x1 - x0, y1 - y0);
}

// The same switch as AWBWindowEnable has: a window number means the same window in both, and the
// later call wins.
void StatsPipe::AEWindowEnable(int window, bool enable) {
    check_exposure_window(window);
    engine_.AWBAECongfig(window, enable);
    PELLUM_MESSAGE(DbgLevelGet(), "%s: AEWindow[%d], enable=%d.", NameGet(), window, enable);
}

void StatsPipe::AWBWindowEnable(int window, bool enable) {
    check_exposure_window(window);
    engine_.AWBAECongfig(window, enable);
    PELLUM_MESSAGE(DbgLevelGet(), "%s: AWBWindow[%d], enable=%d.", NameGet(), window, enable);
}

// Reads the engine and not the kept rectangle, so the answer shows a window after cropping and
// rounding.
void StatsPipe::AWBAEWindowGet(int window, sBTRect& rect) {
    check_exposure_window(window);
    engine_.AWBAEWindowGet(window, &rect);
    rect = Unmapped(rect);
}

void StatsPipe::AFWindowGet(int window, sBTRect& rect) {
    check_focus_window(window);
    rect = AFWindowRead(window);
}

void StatsPipe::AFWindowEnable(int window, bool enable) {
    check_focus_window(window);
    AFWindowSwitch(window, enable);
    PELLUM_MESSAGE(DbgLevelGet(), "%s: AFWindow[%d], enable=%d\n", NameGet(), window, enable);
}

void StatsPipe::AFWindowsSet(const sCFEStatAFWindowsSet* windows) {
    // Goes through all windows, so the set replaces the former one completely, switches included.
    for (int id = 0; const sBTRect& rect : windows->window) {
        PELLUM_MESSAGE(DbgLevelGet(), "i %d rect %d %d %d %d en %d", id, rect.x, rect.y, rect.width,
                       rect.height, windows->enable[id]);
        UpdateAFWindow(id, rect);
        AFWindowSwitch(id, windows->enable[id] != 0);
        ++id;
    }
}

void StatsPipe::AFWindowSwitch(int window, bool enable) {
    engine_.AFCongfig(window, enable);
    // Noted as the host's wish, so that programming the saved set after a bracket restores the
    // switch as well.
    bracket_.saved.enable[window] = enable;
}

// Each frame places these two windows anew. They are kept as the host has given them: what the
// engine has is cut to the crop of the moment.

void StatsPipe::AF4FDWindowSet(u16 window, u16 scale) {
    if (window != FE_STATS_NO_WINDOW) check_focus_window(window);
    AFWindowsProgram(bracket_.saved); // another may have followed until now
    face_.window = window;
    face_.scale = scale;
    // The default is kept beside the current rectangle because faces move the latter. With no
    // window chosen, both stay as they were.
    if (window != FE_STATS_NO_WINDOW)
        face_.focus = face_.focusDefault = bracket_.saved.window[window];
}

void StatsPipe::AFFloatingWindowSet(u16 windows) {
    AFWindowsProgram(bracket_.saved); // another may have floated until now, or a bracket moved it
    // The lowest set bit names the window: 0b0110 chooses window 1. An empty mask has no such bit
    // and is handled apart; then no window floats.
    floatingWindow_ =
        windows != 0 ? static_cast<u16>(std::countr_zero(windows)) : FE_STATS_NO_WINDOW;
    if (windows != 0) floatingRect_ = bracket_.saved.window[floatingWindow_];
}

// --- stages --------------------------------------------------------------------------------------

void StatsPipe::ComponentEnable(eCFEStatComponent component, bool enable) {
    switch (component) {
    case FESTAT_DPR:
        return engine_.DPREnable(enable);
    case FESTAT_BLC:
        // ColourPathSet switches this stage anew for each frame and consults this flag. Without
        // it, switching the stage off would last just until the next frame.
        takesBlackLevel_ = enable;
        [[fallthrough]];
    case FESTAT_IBLC:
    case FESTAT_LSC:
        return engine_.StageEnable(component, enable);
    case FESTAT_COLOR_HISTOGRAM:
        return engine_.ColorHistogramEnable(enable);
    case FESTAT_ROW_COLUMN_SUMS:
        return engine_.LumaRowSumEnable(enable);
    case FESTAT_HISTOGRAM_0:
        return engine_.HistogramEnable(enable);
    case FESTAT_HISTOGRAM_0B:
        return engine_.Histogram0BEnable(enable);
    case FESTAT_LOCAL_HISTOGRAM:
        // The header has to agree with the engine's switch, as it tells which statistics are
        // there.
        header_.localHistEnable = enable;
        return engine_.LocalHistogramEnable(enable);
    case FESTAT_FPNS:
        // There is no stage to switch in the engine; the header alone records the wish.
        header_.fpnsEnable = enable;
        return;
    // Holds until the next MetaDataProcess, which decides by the frame's own curve.
    case FESTAT_SLIN:
        return engine_.SlinEnable(enable);
    // Accepted without any effect; an unknown component, in contrast, runs into the assertion
    // below.
    case FESTAT_HISTOGRAM_1:
    case FESTAT_TILES:
    case FESTAT_AF_TILES:
        return;
    default:
        PELLUM_CHECK(ASSERT, false);
    }
}

void StatsPipe::BLCConfig(eColorChannel color, u16 gain, u32 black, u32 offsetOut, u32 clipMin,
                          u32 clipMax, u32 white, u16 bits) {
    // Levels are brought to 16 bits whatever the sensor's depth: with 10 bits the shift is 6, and
    // a black level of 64 becomes 4096.
    const int leftShift = 16 - bits;
    PELLUM_CHECK(ASSERT, leftShift >= 0);
    PELLUM_CHECK(PRE, color < COLOR_CHANNEL_ALL && bits >= 8);
    black_[color] = black << leftShift;
    blackOut_[color] = offsetOut << leftShift;
    // White's top bits repeat below, so that the sensor's largest value becomes all ones.
    const u32 range = (white << leftShift | white >> (bits - leftShift)) + 1 - black_[color];
    // The factor that stretches this range to the full 16 bits, with 16 fraction bits: 2^32 /
    // 61440 gives 69905, about 1.067. The dividend needs 64 bits, and an empty range gives 0.
    const auto stretch = static_cast<u32>(festat::divided(std::int64_t{1} << 32, range));
    // A gain of 4096 becomes 4369 in the example. Offsets are negated in 17 bits, 4096 as 0x1F000,
    // while the clips pass unshifted. MetaDataProcess later writes the offsets again with the
    // frame's average.
    StatsPipeCommands::GainStageSet<StatsEngine::GainStage::BLC>(
        *this, color, static_cast<u16>(std::uint64_t{stretch} * gain >> 16),
        -black_[color] & 0x1FFFF, -blackOut_[color] & 0x1FFFF, clipMin, clipMax);
}

void StatsPipe::ThumbnailConfigSet(const sThumbnailConfig& config) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->config.index < MAX_THUMBNAIL_COUNT",
                      config.index < MAX_THUMBNAIL_COUNT);
    header_.thumbnailEnable[config.index] = config.enable != 0;
    // Counted afresh and not stepped up or down, so that enabling the same thumbnail twice counts
    // once. It relies on the flags above being stored as 0 or 1.
    header_.thumbnailTotal = static_cast<u32>(std::ranges::count(header_.thumbnailEnable, 1));
    engine_.ThumbnailEnable(config.index, config.enable != 0);
    engine_.ThumbnailConfig(config.index, config.generation, config.input);
}

void StatsPipe::LSCConfig(const sCLSCConfig& config) {
    PELLUM_CHECK_TEXT(ASSERT, "pCmd->config.base != 0", config.base != nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "pCmd->config.stride > 0", config.stride > 0);
    // Kept in the sensor's pixels and stored before the grid is placed: ShadingGridPlace takes no
    // arguments and can be run again after a change of crop or decimation.
    given_.shadingInterval = {config.intervalX, config.intervalY};
    given_.shadingOffset = {config.offsetX, config.offsetY};
    given_.shadingSpacing = {config.spacingX, config.spacingY};
    ShadingGridPlace();
    engine_.ShadingTableSet(config.firstPixel, config.base, config.stride);
}
