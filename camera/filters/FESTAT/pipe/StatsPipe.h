#pragma once
// The settings of one statistics engine for one channel, and the header that describes them. The
// statistics filter has one over a bank; algorithm control has one over each engine of its register
// image. It keeps windows and regions in the sensor's pixels, so that it can place them anew when
// the crop or the decimation changes.
//
// Not thread-safe: it belongs to its owner's task. A frame is set up in this order:
//
//     DecimationProcess, WindowsProcess, the engine's Config, ShadingProcess, MetaDataProcess,
//     HeaderUpdate, UpdateHostMetaAFWindow

#include "camera/drivers/STAT/StatsEngine.h"
#include "camera/filters/FESTAT/commands.h"
#include "camera/filters/FESTAT/pipe/Axis.h"
#include "camera/records/host/metadata.h"

#include <optional>

struct sMetaData;
struct sAFStatsConfig;
struct uLensShadingConfiguration;

class StatsPipe {
  public:
    using u8 = std::uint8_t;
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;

    /// The owner lends its name and its debug level.
    StatsPipe(const CObject& owner, std::size_t channel, StatsEngine& engine);

    // --- commands ---
    /// Runs the record of a festat_command; answers are written into it. False: that command is the
    /// filter's own business, or nobody's.
    bool Run(std::size_t opcode, void* record);
    /// False for arguments that have to be refused.
    static bool Accepts(std::size_t opcode, const void* record);

    /// Black levels and outputs are as at the start.
    void Reset();
    /// The engine has new default values: its matrices and taps become those that gains apply to.
    void CoefficientsReload();
    /// When a stream ends: forgets windows, regions, crop and decimation.
    void ResetDecimationSetting();

    // --- each frame ---
    /// `crop` is what reaches the engine. Each bank is brought up to date by itself.
    void DecimationProcess(const sMetaData& meta, const sBTRect& crop, unsigned bank = 0);
    /// The windows that follow faces, brackets and the host's finger.
    void WindowsProcess(const sMetaData& meta, const HostBlock& host);
    /// A grid without a table bypasses the stage.
    void ShadingProcess(const uLensShadingConfiguration& grid);
    /// Black level, gains, matrices and focus filters. `borrowed`: the frame is another channel's.
    void MetaDataProcess(sMetaData& meta, const HostBlock& host, bool borrowed);
    /// Keeps the windows inside the frame, then describes all settings in the header.
    void HeaderUpdate();
    /// `read` is the part of the frame that the engine reads from memory.
    void UpdateHostMetaAFWindow(const HostBlock& host, const sBTRect& read = {});

    /// Describes all settings in the header, which must have tiles, and sizes the buffers.
    void StatHdrBufferFill();
    void DecimationAndCropUpdate();

    const _FE_3A_Stats_Fiske& Header() const { return header_; }

    festat::Axis x, y;

    // What the commands have left for the owner.
    static constexpr u32 noPixelOutput = 0xFFFFFFFF;
    u32 pixelOutputSource = 0, pixelOutputDestination = 0;
    sCFEStatsOutConfig outputs = {};
    u32* colorHistDestination = nullptr; ///< the owner fills it once, and clears this
    PDAF::Sensor pdafSensor = {};
    bool focusPixelsAreNew = false; ///< the engine may hold another sensor's; the owner clears this
    bool localHistToHost = false, rawAverage = false;

    /// Otherwise white balance's windows are kept whole until the next frame.
    bool cutsWhiteBalance = true;

  private:
    struct Area {
        festat::Span x, y;
        static Area of(const sBTRect& rect);
        sBTRect rect() const;
        sBTRegion region() const;
        sStatSize size() const;
    };
    struct Block {
        u16 width = 0, height = 0;
        explicit operator bool() const { return width != 0 && height != 0; }
    };
    using RegionSetter = void (StatsEngine::*)(u16, u16, u16, u16);
    friend struct StatsPipeCommands;

    const char* NameGet() const { return owner_.NameGet(); }
    int DbgLevelGet() const { return owner_.DbgLevelGet(); }
    bool HasDenseTiles() const { return channel_ <= 1; }

    // --- StatsPipeCommands.cpp ---
    sBTRegion ExposureWindowSet(int window, const sBTRect& rect, bool cut);
    void AEWindowSet(int window, const sBTRect& rect);
    void AWBWindowSet(int window, const sBTRect& rect);
    void AEWindowEnable(int window, bool enable);
    void AWBWindowEnable(int window, bool enable);
    void AWBAEWindowGet(int window, sBTRect& rect);
    void AFWindowGet(int window, sBTRect& rect);
    void AFWindowEnable(int window, bool enable);
    void AFWindowSwitch(int window, bool enable);
    void AFWindowsSet(const sCFEStatAFWindowsSet* windows);
    void AF4FDWindowSet(u16 window, u16 scale);
    void AFFloatingWindowSet(u16 windows);
    void ComponentEnable(eCFEStatComponent component, bool enable);
    void BLCConfig(eColorChannel color, u16 gain, u32 black, u32 offsetOut, u32 clipMin,
                   u32 clipMax, u32 white, u16 bits);
    void ThumbnailConfigSet(const sThumbnailConfig& config);
    void LSCConfig(const sCLSCConfig& config);

    // --- StatsPipeRegions.cpp ---
    Area Mapped(const sBTRect& rect) const;
    sBTRect Unmapped(const sBTRect& rect) const;
    void RegionSet(RegionSetter setter, const Area& area);
    void ComponentRegionSet(eCFEStatComponent component, const sBTRect& rect);
    void RegionPlace(eCFEStatComponent component);
    void CropScaleWindowSet(u16 width, u16 height, const sBTRect& crop);
    void TileIntervalSet(u16 width, u16 height);
    void ThumbnailDownsampleSet(u16 width, u16 height);
    void LocalhistConfigSet(const sLocalhistConfig& config);
    void StatZoomUpdate(const sCFEStatZoom& zoom);
    void TilesPlace();
    void ThumbnailsPlace();
    void LocalHistogramsPlace();
    void ShadingGridPlace();
    void StatHdrTileOffsetUpdate();
    void HeaderScaleSet(std::int64_t width, std::int64_t height);
    void DenseGridPlace(bool whole);
    void ConfigDenseAFTile(const Area& region, std::int64_t maxY);
    void MapAFRoi2DenseAFTileGrid(u32 roi, const Area& region, u32 cellsX, u32 cellsY);

    // --- StatsPipeWindows.cpp ---
    Area AdjustWindowForPreISPCrop(const sBTRect& rect) const;
    Area PlacedForFocus(const sBTRect& rect) const;
    void ConfigAFWindow(u32 id, const sBTRect& rect);
    void ConfigAWBWindow(u32 id, sBTRect rect);
    void UpdateAFWindow(int id, const sBTRect& rect);
    void TapMap(const sBTRect& first, const sBTRect& last);
    sBTRect AFWindowRead(u32 id) const;
    void ConfigAF4Floating(const sBTRect& rect);
    void AFWindowsProgram(const sCFEStatAFWindowsSet& windows);
    void ConfigAFWindow4BracketCapture(const sMetaData& meta);
    void ValidateFloatingWindow();
    void DrawAFWindows(const sMetaData& meta) const;

    // --- StatsPipeFaces.cpp ---
    std::size_t FaceChannel(const sMetaData& meta) const;
    void UpdateAFFD(const sMetaData& meta, std::optional<sFloatRect> face);
    void ConfigAFWindow4FD();
    void ProcessAWBFDInput(const sMetaData& meta, std::optional<sFloatRect> face);
    void ConfigAWBWindow4FD();
    void FacesProcess(const sMetaData& meta, bool withFocus);

    // --- StatsPipeColour.cpp, StatsPipeFocus.cpp ---
    void ColourPathSet(sMetaData& meta, const HostBlock& host, bool borrowed);
    void MetaDataProcessAFBayerYFilter();
    void MetaDataProcessConfigAFStats(const sMetaData& meta);
    void MetaDataProcessConfigAFPlintorOverride();
    void AFSwitchesSet(const sAFStatsConfig& config);
    void AFFiltersSet(const sAFStatsConfig& config, u32 gain);

    const CObject& owner_;
    const std::size_t channel_;
    StatsEngine& engine_;
    _FE_3A_Stats_Fiske header_ = {};
    u32 bufferSize_ = 0;

    /// What a stream has been given, in the sensor's pixels.
    struct Given {
        sBTRect exposureWindows[FE_NUM_AWBAE_WINDOWS] = {}, focusWindows[FE_NUM_AF_WINDOWS] = {};
        sBTRect regions[FESTAT_COMPONENT_TOTAL] = {};
        Block tile, thumbnailStep, localHistBlock;
        Block shadingInterval, shadingOffset, shadingSpacing;
        u8 pendingShiftX = 0, pendingShiftY = 0;
        sBTRect cropOfBank[2] = {};
        bool bankIsStale[2] = {true, true};
    } given_;
    bool zoomConfigured_ = false;
    bool takesBlackLevel_ = true; ///< of frames that still have it

    struct Face {
        u16 window = FE_STATS_NO_WINDOW;
        u16 scale = 0x1000; ///< of white balance's windows, with 12 fraction bits
        bool enable = false, largeEnough = false;
        bool hasSource = false;
        std::uint64_t source = 0;
        sCIspRectNormalized normalised = {};
        sBTRect focus = {}, focusDefault = {}, whiteBalance = {};
    } face_;
    u16 floatingWindow_ = FE_STATS_NO_WINDOW;
    sBTRect floatingRect_ = {};
    struct Bracket {
        sCFEStatAFWindowsSet next = {};   ///< for the bracket to come, if `configured`
        sCFEStatAFWindowsSet wanted = {}; ///< for the one under way, if `applied`
        sCFEStatAFWindowsSet saved = {};  ///< as the host has set them, bracket or not
        bool configured = false, underWay = false, applied = false;
        int restoresDue = 0; ///< one for each bank
    } bracket_;

    // Before the frame's gains.
    u32 black_[4] = {}, blackOut_[4] = {};
    std::int16_t ccm_[9] = {}, csc2_[9] = {}, bayerLuma_[3] = {}, horizontalTaps_[16] = {};
};
