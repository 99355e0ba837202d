#pragma once
// A warp as the host has described it: copied from its parameter block, and checked against the
// scaler's limits and both pictures' buffers. It says what each tile's channels move.

#include "camera/IspEngine/agent/lists.h"
#include "camera/records/pipeline/outputs.h"
#include "camera/records/pixel_formats.h"

class WarpJob {
  public:
    enum Side : std::size_t { INPUT, OUTPUT };

    /// What one plane's channel moves for one tile.
    struct Window {
        std::uint64_t addr;
        std::uint32_t stride, width, height;
        std::uint32_t offsetX, offsetY; ///< chroma counts pairs and its own rows
        // Only of a compressed plane, whose header lies at `addr`.
        const sCIspCompressPlaneConfig* compression;
        std::uint64_t payload;
        std::uint32_t size;
    };
    struct Picture {
        const CBuffer* buffer = nullptr;
        std::size_t planes = 2;
        eDMAPixelFormat format = DMA_PIXEL_FORMAT_YCC4208_2PLANE;
        std::uint32_t bits = 8; ///< that a sample takes in memory
    };

    /// `compressCfg` counts unless the block has its own.
    WarpJob(const CBuffer* picIn, const CBuffer* picOut,
            const sCIspGeneralProcessCompressParam& compressCfgIn, std::uint8_t sharpnessKnobIn)
        : pictures{{picIn}, {picOut}}, compressCfg(compressCfgIn), sharpnessKnob(sharpnessKnobIn) {}
    /// Nothing else counts unless this has answered null.
    isp::Refusal Read(isp::HostBytes parameters);

    std::span<const sCBesWarpCmd> Tiles() const { return {info.tiles, info.tileCount}; }
    bool IsCompressed(Side side) const {
        return (side == INPUT ? compressCfg.inputCompressEn : compressCfg.outputCompressEn) != 0;
    }
    Window WindowOf(const sCBesWarpCmd& tile, Side side, std::size_t plane) const;

    Picture pictures[2];
    sCIspGeneralProcessCompressParam compressCfg;
    bool bringsCompression = false;
    const std::uint8_t sharpnessKnob;
    _sCBesWarpPicTileInfo info = {};
    isp::Items<sWarpMatrix> warpArray;
    eBESProcOutputFormat scalerFormat = BES_PROC_OUTPUT_YCC420;
    eFEPixelPackType packType = FE_PIXEL_UNPACKED; ///< of both pictures

  private:
    isp::Refusal DecodeFormats();
    isp::Refusal CheckPictures() const;
    isp::Refusal Check(const sCBesWarpCmd* cmd) const;
    isp::Refusal Locate(const sCBesWarpCmd& tile, Side side, std::size_t plane, Window& it) const;
};
