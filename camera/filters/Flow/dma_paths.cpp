/*
 * Describes in constant tables which DMA channel moves what between a job's buffers and the
 * hardware blocks, and picks the tables that a job needs. blocks_of turns the job's mode and step
 * into a list of blocks; a block names its paths, and a path gives a channel, an enable bit, a
 * buffer and a transfer. Where one of these depends on the job, the table holds a function of the
 * job in place of a constant. select_paths sets the enable bits that follow from the job's outputs
 * and source, so its bit numbers must agree with the tables' bit column. The remaining functions
 * tell where a pyramid gets its picture and how many levels it has.
 */
#include "camera/filters/Flow/dma_paths.h"

#include "arch/round_up.h"
#include "camera/IspEngine/registers/routes.h"
#include "camera/filters/Flow/flow_pins.h"

#include <bit>

namespace flow {

namespace {

using Moved = std::optional<Transfer>;
using Alg = sFlowAlgBufInfo;
constexpr auto RAW16 = DMA_PIXEL_FORMAT_RAW16;

// --- conditions ----------------------------------------------------------------------------------

constexpr bool always(const Job&) { return true; }
template <std::uint32_t blocks>
bool runs(const Job& job) {
    return job.Runs(blocks);
}
bool is_joint(const Job& job) { return job.input.bJoint; }
bool input_has_chroma(const Job& job) { return has_two_planes(job.input.dmaFmt); }

// --- the frame that comes in ---------------------------------------------------------------------

Transfer input_at(const Job& job, sFlowWindow picture) {
    return {picture, job.input.dmaFmt, job.input.packType};
}
Moved input(const Job& job) {
    return input_at(job, {job.input.x, job.input.y, job.input.width, job.input.height});
}
// Leaves out the input's x and y: with x at 16 and a width of 1920 it covers columns 0 to 1919,
// where input() covers 16 to 1935.
Moved whole_input(const Job& job) {
    return input_at(job, {0, 0, job.input.width, job.input.height});
}

// The channel that reads the frame follows from where the job takes its data. replay_chroma relies
// on the chroma channel being the next one.
int input_channel(const Job& job) { return isp::route_of(job.dataSource).input; }

template <std::size_t scaler>
Moved raw_input(const Job& job) {
    // In a joint job each raw scaler reads its own window of the same frame. Otherwise the input's
    // window serves, and is_joint holds back the second row of raw_in.
    Transfer it = job.input.bJoint ? input_at(job, job.input.rscl[scaler]) : *input(job);
    if (!job.input.bCompressed) return it;
    constexpr std::uint32_t tile = 128, header_bytes = 4;
    it.compressed = true;
    // The stride of a compressed frame counts tile headers, not pixels: 4000 columns need 32
    // tiles, the last one partly filled, which makes 128 bytes. It depends on the width of this
    // scaler's window, so the window has to be chosen first.
    it.stride = header_bytes * ((it.picture.width + tile - 1) / tile);
    return it;
}

/// Both halves of the hue map's input lie in one plane.
Moved hue_map_second_input(const Job& job) {
    Transfer it = *input(job);
    // The second half begins after the lines of the first, rounded up to 64 bytes: a stride of 100
    // and 5 lines give 500, so it starts at 512. The buffer is used without a test, so the block's
    // condition, has_hue_map_work, must hold first.
    it.offset = arch::round_up(job.buf[IN_HUE_MAP]->Stride() * job.input.height, 64);
    return it;
}
Moved hue_map_output(const Job& job) {
    return Transfer{
        {0, 0, job.hueMap.width, job.hueMap.height}, job.hueMap.format, job.hueMap.packType};
}
bool has_hue_map_work(const Job& job) {
    return job.buf[IN_HUE_MAP] && job.dmaEnInfo[FLOWFISKE_DMA_GROUP_HUE_MAP] != 0;
}

// --- tables and statistics -----------------------------------------------------------------------

Transfer grid(const Job& job, Buffer buffer, const sFlowTable& it, bool unpacked = true) {
    // The table's address is one in the CPU's mapping of the buffer, and the channel needs the
    // distance from the buffer's start: a buffer mapped at 0x1000 with its table at 0x1400 gives
    // an offset of 0x400. The address must therefore lie in this very buffer, which must already
    // be in the job.
    return {.picture = {it.x, it.y, it.width, it.height},
            .format = RAW16,
            .packType = unpacked ? FE_PIXEL_UNPACKED : FE_PIXEL_PACKED,
            .offset = it.addr - reinterpret_cast<std::uintptr_t>(job.buf[buffer]->DataPointer()),
            .size = it.size,
            .stride = it.stride,
            .isAlgorithmData = unpacked,
            .isTable = true};
}
Moved lsc_table(const Job& job) { return grid(job, TABLE_LSC, job.algBufInfo.lsc); }
Moved ltm_table(const Job& job) { return grid(job, TABLE_LTM, job.algBufInfo.ltm); }
// The one grid table that is packed. The same flag also keeps it from being marked as algorithm
// data.
Moved hr_table(const Job& job) { return grid(job, TABLE_HR, job.algBufInfo.hr, false); }
Moved hpp_table(const Job& job) {
    // Unlike the grids, it has no offset, size or stride of its own here; the window and the
    // format describe it.
    const sFlowTable& it = job.algBufInfo.hpp;
    return Transfer{.picture = {it.x, it.y, it.width, it.height},
                    .format = RAW16,
                    .isAlgorithmData = true,
                    .isTable = true};
}
template <std::size_t pipe>
Moved stats_lsc_table(const Job& job) {
    return grid(job, pipe == 0 ? TABLE_STATS0_LSC : TABLE_STATS1_LSC, job.stats[pipe].lsc);
}
/// With a value for each pixel.
template <bool unpacked>
Moved full_table(const Job& job) {
    // The size is that of the input, and the table's description in algBufInfo isn't consulted.
    // The lsc and ltm tables use the unpacked form and hr the packed one, as their grids do.
    return Transfer{.picture = {0, 0, job.input.width, job.input.height},
                    .format = RAW16,
                    .packType = unpacked ? FE_PIXEL_UNPACKED : FE_PIXEL_PACKED,
                    .isAlgorithmData = unpacked};
}

// For data without rows and columns, where a place and a length are enough. Callers that also need
// a stride or a format set it on the result.
Transfer bytes(sFlowRegion region, bool isAlgorithmData = false) {
    return {.offset = region.offset, .size = region.size, .isAlgorithmData = isAlgorithmData};
}
template <std::size_t scaler>
Moved pdc_static(const Job& job) {
    // Rounds the size up to an even number of bytes: 101 becomes 102, and 100 stays.
    return bytes({0, (job.algBufInfo.pdcStaticSize[scaler] + 1) & ~1u});
}
template <std::size_t scaler>
Moved fpc(const Job& job) {
    return bytes({0, job.algBufInfo.fpcSize[scaler]});
}
template <std::size_t scaler>
Moved afe(const Job& job) {
    return bytes({0, job.algBufInfo.afeSize[scaler]});
}
Moved dpc_stat(const Job& job) { return bytes({0, job.algBufInfo.dpcStatSize}); }
// The template argument picks the region, so the thumbnail and the histogram share OUT_HITH and
// are kept apart by their offsets alone. The regions must not overlap.
template <sFlowRegion Alg::*region>
Moved hith(const Job& job) {
    return bytes(job.algBufInfo.*region, true);
}
template <std::size_t pipe, eFlowStatsRegion region>
Moved stats(const Job& job) {
    return bytes(job.stats[pipe].regions[region], true);
}
// The seven face maps lie in one buffer, each at its own offset and with its own stride. The index
// here is the place in fdProc, not the channel: output 0 goes through channel 3.
template <std::size_t output>
Moved face_map(const Job& job) {
    Transfer it = bytes(job.fdProc.regions[output]);
    it.stride = job.fdProc.stride[output];
    return it;
}
Moved warp_table(const Job& job) {
    Transfer it = bytes({0, job.algBufInfo.warpM3InSize});
    it.format = DMA_PIXEL_FORMAT_ARGB8888;
    return it;
}

// --- noise reduction -----------------------------------------------------------------------------

Transfer ring(const Job& job, std::uint32_t lineSize, std::uint32_t lines, std::uint32_t height) {
    // The size covers the whole picture, but the ring holds just some of its lines. With lines of
    // 1024 bytes, 16 lines and a height of 1080, 1105920 bytes pass through a ring of 16384. The
    // context comes from the job's flow.
    return {.size = lineSize * height,
            .stride = arch::round_up(lineSize, 64),
            .ringBytes = lineSize * lines,
            .ringContext = static_cast<std::uint8_t>(flow_of(job.ispJobId))};
}
template <std::size_t level>
Moved high_pass(const Job& job) {
    const sMsMbnrM$ConfigInfo& it = job.mbnr;
    // Level 0 has no switch of its own here, while a higher level that is off gives no transfer.
    // The tables put levels 1 to 4 in planes 0 to 3 of SBS_HIGH, and level 0 in plane 1 of
    // SBS_LOW.
    if (level != 0 && !it.levelEnable[level]) return {};
    return ring(job, it.sbsHP$LineSize[level], it.sbsHP$Lines[level], it.height[level]);
}
Moved low_pass(const Job& job) {
    const sMsMbnrM$ConfigInfo& it = job.mbnr;
    return ring(job, it.msSbsLP$LineSize, it.msSbsLP$Lines, it.msSbsLPHeight);
}

Moved ctf_output(const Job& job) {
    return Transfer{{0, 0, job.ctf.imgW, job.ctf.imgH}, job.ctf.pixelFormat, job.ctf.packType};
}
// After a restart there is no earlier picture to blend with, so nothing is read. Otherwise the
// reference has the layout of the output, because the output of one job is laid out to be the
// reference of another.
Moved ctf_reference(const Job& job) { return job.bCTFRestart ? Moved{} : ctf_output(job); }

// --- pictures that go out ------------------------------------------------------------------------

Transfer placed(const sFlowBaseOutStrmConfig& it) {
    return {.picture = {it.x, it.y, it.width, it.height},
            .format = it.dmaFmt,
            .packType = it.packType,
            .compressed = it.bCompressionEn != 0};
}
/// The block's picture has this size, and the output is a part of it.
Transfer cropped(const sFlowBaseOutStrmConfig& it, std::uint16_t width, std::uint16_t height) {
    Transfer transfer = placed(it);
    // Swaps roles: the output's place becomes the window, and the picture grows to the block's
    // full size. An output of 1920x1080 at 8, 8 from a block of 4000x3000 gives that place as the
    // window and 0, 0, 4000, 3000 as the picture.
    transfer.window = std::exchange(transfer.picture, {0, 0, width, height});
    return transfer;
}

Moved pre_scale0(const Job& job) {
    // The full size is what scaler 0 really reads. In a joint job that is its own window, not the
    // input's width.
    const sFlowWindow in = raw_input<0>(job)->picture;
    return cropped(job.Output(FLOW_OUT_STRM_RSCL_PRESCALE0), in.width, in.height);
}
Moved pre_scale1(const Job& job) { return placed(job.Output(FLOW_OUT_STRM_RSCL_PRESCALE1)); }
Moved bayer_output(const Job& job) {
    return cropped(job.Output(FLOW_OUT_STRM_BAYERPROC), job.input.width, job.input.height);
}
/// Two raw scalers leave half of the columns.
Moved bayer_raw(const Job& job) {
    Transfer it = *input(job);
    // With bJoint at 1 the shift halves the place and the width, so x 16 and width 4000 become 8
    // and 2000; at 0 it changes nothing. The height stays, since just columns are shared out.
    it.picture.x >>= job.input.bJoint;
    it.picture.width >>= job.input.bJoint;
    return it;
}
// The raw copy uses channel 77, as the selected Bayer output does, so the two must never run in
// one job. It also gives way to the second pre-scaled output.
bool bayer_side_output(const Job& job) {
    return !job.Selects(FLOW_OUT_STRM_RSCL_PRESCALE1) && !job.Selects(FLOW_OUT_STRM_BAYERPROC);
}

/// Its buffer is missing when the output is decimated.
Moved colour_output(const Job& job) {
    if (!job.buf[OUT_CLRPROC]) return {};
    return cropped(job.Output(FLOW_OUT_STRM_CLRPROC), job.input.clrProc.width,
                   job.input.clrProc.height);
}
template <int plane>
int colour_channel(const Job& job) {
    // Compressed planes use channels 141 and 143, plain ones 145 and 146: the step between planes
    // is two in the first case and one in the second.
    return job.Output(FLOW_OUT_STRM_CLRPROC).bCompressionEn ? 141 + 2 * plane : 145 + plane;
}

/// With a chroma pyramid, the auxiliary scaler's chroma is the pyramid's first level.
bool chroma_is_level(const Job& job, std::size_t stream) {
    // The level count must match as well as the switches, since pyramid_levels counts the levels
    // whose path bits are set. If they differ, the chroma goes out as an ordinary plane.
    const sFlowBasePyramidConfig& it = job.pyramidConfig;
    return makes_pyramid(job) && it.bChromaPyrEn && it.numberOfPyrLevels == pyramid_levels(job) &&
           job.Stream(stream).scalerId == VFLOWFISKE_AUX_SCL;
}
template <std::size_t stream, int plane>
int scaler_channel(const Job& job) {
    const sFlowBaseOutStrmConfig& it = job.Stream(stream);
    // Has to come before the general rule, which would give the auxiliary scaler's usual chroma
    // channel.
    if (plane == 1 && chroma_is_level(job, stream)) return 169;
    // Each scaler has eight channels: scaler 0 uses 154 and 156 for compressed planes or 158 and
    // 159 for plain ones, and scaler 1 uses 162 and 164 or 166 and 167.
    return 8 * it.scalerId + (it.bCompressionEn ? 154 + 2 * plane : 158 + plane);
}
// Stream 0 wins when both buffers are there. Stream 1 is the answer even if it has no buffer
// either.
Buffer replayed(const Job& job) { return job.buf[OUT_STREAM0] ? OUT_STREAM0 : OUT_STREAM1; }
template <std::size_t stream, int plane>
bool is_scaled(const Job& job) {
    // A replayed picture lies in the buffer that a scaler would write.
    const bool is_replayed =
        job.pplMode == FLOW_PPL_MODE_YUV_REPLAY && replayed(job) == OUT_STREAM0 + stream;
    // A single-plane format has no chroma to write, so its second path is left out even though the
    // buffer is there.
    return job.buf[OUT_STREAM0 + stream] && !is_replayed &&
           (plane == 0 || has_two_planes(job.Stream(stream).dmaFmt));
}
template <std::size_t stream, int plane>
Moved scaled(const Job& job) {
    Transfer it = placed(job.Stream(stream));
    // Chroma that serves as a pyramid level is described as a picture of its own from here on. Its
    // columns are counted in chroma samples, so a width of 1920 becomes 960, and it takes a single
    // component's format.
    if (plane == 0 || !chroma_is_level(job, stream)) return it;
    it.picture.x /= 2;
    it.picture.y /= is_420(it.format) ? 2 : 1;
    it.picture.width /= 2;
    it.picture.height /= 2;
    it.format = component_format(it.format);
    return it;
}
template <int plane>
Moved from_corner(const Job& job) {
    // The plane number is also the shift: plane 0 keeps a height of 1080 and plane 1 gets 540. The
    // stream's x and y are left out.
    const sFlowBaseOutStrmConfig& it = job.Stream(0);
    return Transfer{
        {0, 0, it.width, static_cast<std::uint16_t>(it.height >> plane)}, it.dmaFmt, it.packType};
}
bool has_scaled_streams(const Job& job) {
    // Asks for the stream output as well as for a scaler. BesScaler and AuxScaler don't ask for
    // it, so a scaler can be a destination of the job while no stream is written.
    return job.Runs(FLOW_DST_BES | FLOW_DST_AUX) && job.Selects(FLOW_OUT_STRM_BESPROC);
}

// --- replay and pyramid sources ------------------------------------------------------------------

int replay_chroma(const Job& job) { return input_channel(job) + 1; }
bool replays(const Job& job) { return job.Selects(FLOW_OUT_STRM_BESPROC); }

// Both planes get the same description. It is that of the output which wrote the picture, so the
// pyramid finds it where that output put it.
Moved pyramid_input(const Job& job) {
    const sFlowBaseOutStrmConfig& it = pyramid_source_config(job);
    return Transfer{{it.x, it.y, it.width, it.height}, it.dmaFmt, it.packType};
}
bool pyramid_has_chroma(const Job& job) {
    return has_two_planes(pyramid_source_config(job).dmaFmt);
}

// --- vision --------------------------------------------------------------------------------------

Transfer vision_picture(const sFlowPicture& it, bool unpacked) {
    return {{0, 0, it.width, it.height}, it.format, unpacked ? FE_PIXEL_UNPACKED : FE_PIXEL_PACKED};
}
bool depth_via_scaler(const Job& job) { return job.DepthViaScaler(); }
// This and depth() read the same flag, so that unpacked pixels go to the raw-resolution buffer and
// packed ones to the other. Changing one without the other would mix up buffer and layout.
Buffer depth_buffer(const Job& job) { return job.vision.bRawRes ? OUT_PDE_RAW_RES : OUT_PDE; }
Moved depth(const Job& job) { return vision_picture(job.vision.pde, job.vision.bRawRes); }
template <bool unpacked>
Moved plain_depth(const Job& job) {
    return vision_picture(job.vision.pde, unpacked);
}
Moved dpm(const Job& job) { return vision_picture(job.vision.dpm, true); }
/// The start of the buffer is left free for the key-point filter.
Moved key_points(const Job&) { return bytes({arch::round_up(132, 64), 4096}); }

// --- the paths -----------------------------------------------------------------------------------

// clang-format off
// name            channel                bit     buffer           plane  what it moves   condition
constexpr Path raw_in[] = {
    {"rawIn",        input_channel,        no_bit, IN_FRAME,         0, raw_input<0>},
    {"rawInRscl1",   22,                   no_bit, IN_FRAME,         0, raw_input<1>, is_joint},
};
constexpr Path raw_scaler0[] = {
    {"PdcStatic0",   29,                   1,      TABLE_PDC0,       0, pdc_static<0>},
    {"DpcStat0",     30,                   2,      OUT_DPC_STAT0,    0, dpc_stat},
    {"AFE0",         31,                   3,      OUT_AFE0,         0, afe<0>},
    {"FPC0",         32,                   4,      OUT_FPC0,         0, fpc<0>},
    {"RSCLPreScale0Out", 33,               5,      OUT_PRE_SCALE0,   0, pre_scale0},
};
// Follows raw_scaler0 row by row, with channels and bits that are higher by eight: AFE0 has
// channel 31 and bit 3, AFE1 has 39 and 11.
constexpr Path raw_scaler1[] = {
    {"PdcStatic1",   37,                   9,      TABLE_PDC1,       0, pdc_static<1>},
    {"DpcStat1",     38,                   10,     OUT_DPC_STAT1,    0, dpc_stat},
    {"AFE1",         39,                   11,     OUT_AFE1,         0, afe<1>},
    {"FPC1",         40,                   12,     OUT_FPC1,         0, fpc<1>},
    {"RSCLPreScale1Out", 41,               13,     OUT_PRE_SCALE1,   0, pre_scale1},
};
// The last two rows share a channel but not a buffer. The first of them is switched by its bit,
// which select_paths sets; the other has no bit, and its condition keeps them apart.
constexpr Path bayer[] = {
    {"lsc",          74,                   0,      TABLE_LSC,        0, lsc_table},
    {"hr",           75,                   1,      TABLE_HR,         0, hr_table},
    {"BayerProcOut", 77,                   3,      OUT_BAYERPROC,    0, bayer_output},
    {"BayerRawOut",  77,                   no_bit, OUT_BAYER_RAW,    0, bayer_raw, bayer_side_output},
};
// The block writes level 0 of the high pass, and the colour block has the same plane with the same
// transfer on channel 134. A change to one needs the same change to the other.
constexpr Path demosaic[] = {
    {"rsmIn",        79,                   0,      IN_FRAME,         0, input},
    {"SBSHP",        83,                   4,      SBS_LOW,          1, high_pass<0>},
};
// Works on the same planes and with the same transfers as scales_up, on channels that are higher
// by 16. The two tables must stay in step, or one side would take the rings for something else
// than the other.
constexpr Path scales_down[] = {
    {"SBSLP",        115,                  no_bit, SBS_LOW,          0, low_pass},
    {"HpA",          118,                  no_bit, SBS_HIGH,         0, high_pass<1>},
    {"HpB",          122,                  no_bit, SBS_HIGH,         1, high_pass<2>},
    {"HpC",          125,                  no_bit, SBS_HIGH,         2, high_pass<3>},
    {"HpD",          128,                  no_bit, SBS_HIGH,         3, high_pass<4>},
};
constexpr Path scales_up[] = {
    {"SBSLP",        99,                   no_bit, SBS_LOW,          0, low_pass},
    {"HpA",          102,                  no_bit, SBS_HIGH,         0, high_pass<1>},
    {"HpB",          106,                  no_bit, SBS_HIGH,         1, high_pass<2>},
    {"HpC",          109,                  no_bit, SBS_HIGH,         2, high_pass<3>},
    {"HpD",          112,                  no_bit, SBS_HIGH,         3, high_pass<4>},
};
// The reference that is read and the one that is written are separate buffers, so this job's
// result doesn't overwrite what it still reads. The luma and chroma bits are switched separately
// in select_paths.
constexpr Path noise[] = {
    {"noiIn",        87,                   0,      IN_FRAME,         0, input},
    {"CTFRefLuma",   88,                   1,      CTF_REF_IN,       0, ctf_reference},
    {"CTFRefChroma", 90,                   2,      CTF_REF_IN,       1, ctf_reference},
    {"CTFOutLuma",   92,                   3,      CTF_REF_OUT,      0, ctf_output},
    {"CTFOutChroma", 94,                   4,      CTF_REF_OUT,      1, ctf_output},
};
constexpr Path colour[] = {
    {"ltm",          133,                  1,      TABLE_LTM,        0, ltm_table},
    {"SBSHP",        134,                  2,      SBS_LOW,          1, high_pass<0>},
    {"hpp",          138,                  3,      TABLE_HPP,        0, hpp_table},
    {"HithThumb",    139,                  4,      OUT_HITH,         0, hith<&Alg::hithThumb>},
    {"HithLhist",    140,                  5,      OUT_HITH,         0, hith<&Alg::hithLhist>},
    {"lumaOut(ClrProc)", colour_channel<0>, 6,     OUT_CLRPROC,      0, colour_output},
    {"chromaOut(ClrProc)", colour_channel<1>, 7,   OUT_CLRPROC,      1, colour_output},
};
// The index is the stream, not the scaler: the stream's settings name the scaler, and
// scaler_channel turns that into a channel. Two streams set to one scaler would therefore meet on
// the same channels.
constexpr Path scalers[] = {
    {"lumaOut(0)",   scaler_channel<0, 0>, no_bit, OUT_STREAM0,      0, scaled<0, 0>, is_scaled<0, 0>},
    {"chromaOut(0)", scaler_channel<0, 1>, no_bit, OUT_STREAM0,      1, scaled<0, 1>, is_scaled<0, 1>},
    {"lumaOut(1)",   scaler_channel<1, 0>, no_bit, OUT_STREAM1,      0, scaled<1, 0>, is_scaled<1, 0>},
    {"chromaOut(1)", scaler_channel<1, 1>, no_bit, OUT_STREAM1,      1, scaled<1, 1>, is_scaled<1, 1>},
};
// Apart from the scalers' table because the YUV mode uses those without a warp.
constexpr Path warp[] = {
    {"warp",         153,                  4,      TABLE_WARP,       0, warp_table},
};
constexpr Path pyramid_in[] = {
    {"AuxSclSrcLuma", 160,                 no_bit, pyramid_source,   0, pyramid_input},
    {"AuxSclSrcChroma", 161,               no_bit, pyramid_source,   1, pyramid_input, pyramid_has_chroma},
};
// The face detector's own channels.
constexpr Path face_maps[] = {
    {"FD3",          3,                    3,      OUT_FD_MAP,       0, face_map<0>},
    {"FD4",          4,                    4,      OUT_FD_MAP,       0, face_map<1>},
    {"FD5",          5,                    5,      OUT_FD_MAP,       0, face_map<2>},
    {"FD6",          6,                    6,      OUT_FD_MAP,       0, face_map<3>},
    {"FD7",          7,                    7,      OUT_FD_MAP,       0, face_map<4>},
    {"FD8",          8,                    8,      OUT_FD_MAP,       0, face_map<5>},
    {"FD9",          9,                    9,      OUT_FD_MAP,       0, face_map<6>},
};
// Channel 158 is also the plain luma channel of scaler 0, so depth that goes this way takes the
// place of a stream from that scaler. It brings its own warp path, on the same channel and bit as
// the warp table.
constexpr Path scaled_depth[] = {
    {"PdeViaBes",    158,                  no_bit, OUT_PDE,          0, plain_depth<false>},
    {"warp",         153,                  4,      TABLE_WARP,       0, warp_table},
};
constexpr Path vision_pipe[] = {
    {"VisPipe0Dst",  178,                  2,      depth_buffer,     0, depth},
};
constexpr Path detector[] = {
    {"VisSDetKey",   183,                  7,      OUT_KEY_POINTS,   0, key_points},
    {"VisSDetDpm",   184,                  8,      OUT_DPM,          0, dpm},
};
constexpr Path statistics0[] = {
    {"Stat0lsc",     56,                   2,      TABLE_STATS0_LSC, 0, stats_lsc_table<0>},
    {"Stat0FixedPattern", 44,              4,      OUT_STATS0,       0, stats<0, FLOW_STATS_FIXED_PATTERN>},
    {"Stat0Misc",    49,                   9,      OUT_STATS0,       0, stats<0, FLOW_STATS_MISC>},
    {"DmaTile0",     50,                   10,     OUT_STATS0,       0, stats<0, FLOW_STATS_TILE>},
    {"Stat0DenseAF", 51,                   11,     OUT_STATS0,       0, stats<0, FLOW_STATS_DENSE_AF>},
    {"Stat0Thumb",   52,                   12,     OUT_STATS0,       0, stats<0, FLOW_STATS_THUMBNAIL>},
    {"Stat0Lhist",   53,                   13,     OUT_STATS0,       0, stats<0, FLOW_STATS_LOCAL_HISTOGRAM>},
};
// Follows statistics0 row by row with both channels and bits higher by 15: the miscellaneous
// statistics have channel 49 and bit 9 there, 64 and 24 here. Both pipes' bits thus fit in the one
// mask of their group.
constexpr Path statistics1[] = {
    {"Stat1lsc",     71,                   17,     TABLE_STATS1_LSC, 0, stats_lsc_table<1>},
    {"Stat1FixedPattern", 59,              19,     OUT_STATS1,       0, stats<1, FLOW_STATS_FIXED_PATTERN>},
    {"Stat1Misc",    64,                   24,     OUT_STATS1,       0, stats<1, FLOW_STATS_MISC>},
    {"DmaTile1",     65,                   25,     OUT_STATS1,       0, stats<1, FLOW_STATS_TILE>},
    {"Stat1DenseAF", 66,                   26,     OUT_STATS1,       0, stats<1, FLOW_STATS_DENSE_AF>},
    {"Stat1Thumb",   67,                   27,     OUT_STATS1,       0, stats<1, FLOW_STATS_THUMBNAIL>},
    {"Stat1Lhist",   68,                   28,     OUT_STATS1,       0, stats<1, FLOW_STATS_LOCAL_HISTOGRAM>},
};
// Both inputs name plane 0, as the second is told from the first by its offset.
constexpr Path hue_map[] = {
    {"hueMapLumaIn", 204,                  no_bit, IN_HUE_MAP,       0, input},
    {"hueMapChromaIn", 203,                no_bit, IN_HUE_MAP,       0, hue_map_second_input},
    {"hueMapOut",    207,                  no_bit, OUT_HUE_MAP,      0, hue_map_output},
};
constexpr Path yuv_in[] = {
    {"lumaIn",       147,                  no_bit, IN_FRAME,         0, input},
    {"chromaIn",     149,                  no_bit, IN_FRAME,         1, input, input_has_chroma},
};
// Depth goes to OUT_PDE unpacked whatever bRawRes says, unlike in vision_pipe. The detector's rows
// are taken over as they are, so a change there counts here too.
constexpr Path yuv_vision[] = {
    {"VisPipe0Dst",  178,                  2,      OUT_PDE,          0, plain_depth<true>},
    detector[0], detector[1],
};
// Reads from a stream's output buffer, not from IN_FRAME. is_scaled leaves that stream out, or a
// scaler would write over the picture while it is being read.
constexpr Path replay_in[] = {
    {"replayLumaIn", input_channel,        no_bit, replayed,         0, input},
    {"replayChromaIn", replay_chroma,      no_bit, replayed,         1, input, input_has_chroma},
};
constexpr Path scaler_bypass[] = {
    {"lumaIn",       147,                  no_bit, IN_FRAME,         0, whole_input},
    {"lumaOut(0)",   158,                  no_bit, OUT_STREAM0,      0, from_corner<0>},
};
// The frame goes straight through to the channels of scaler 0. The chroma row asks is_scaled, so
// it needs a second plane and a buffer for stream 0.
constexpr Path bit_perfect[] = {
    {"rawIn",        input_channel,        no_bit, IN_FRAME,         0, input},
    {"lumaOut(0)",   158,                  no_bit, OUT_STREAM0,      0, from_corner<0>},
    {"chromaOut(0)", 159,                  no_bit, OUT_STREAM0,      1, from_corner<1>, is_scaled<0, 1>},
};
constexpr Path bit_perfect_bayer[] = {
    {"lsc",          74,                   0,      TABLE_LSC,        0, full_table<true>},
    {"hr",           75,                   1,      TABLE_HR,         0, full_table<false>},
};
constexpr Path bit_perfect_colour[] = {
    {"ltm",          133,                  1,      TABLE_LTM,        0, full_table<true>},
};

// --- the blocks ----------------------------------------------------------------------------------

constexpr auto RSCL = FLOWFISKE_DMA_GROUP_RSCL, STAT = FLOWFISKE_DMA_GROUP_STAT,
               BAYER = FLOWFISKE_DMA_GROUP_BAYER, RSM = FLOWFISKE_DMA_GROUP_RSM,
               NOI = FLOWFISKE_DMA_GROUP_NOI, CLR = FLOWFISKE_DMA_GROUP_CLR,
               BES = FLOWFISKE_DMA_GROUP_BES, VIS = FLOWFISKE_DMA_GROUP_VIS,
               HUE = FLOWFISKE_DMA_GROUP_HUE_MAP, FD = FLOWFISKE_DMA_GROUP_FD_PROC;
// A job may have just one part. JobDma then puts SECOND blocks in that part too, so the same block
// serves jobs with one part and with two.
constexpr auto FIRST = Block::FIRST, SECOND = Block::SECOND;
constexpr const char *rscl_check = "rsclProcDmaEn == rsclProcDmaEnabled",
                     *bayer_check = "bayerProcDmaEn == bayerProcDmaEnabled",
                     *rsm_check = "rsmProcDmaEn == rsmProcDmaEnabled",
                     *noi_check = "noiProcDmaEn == noiProcDmaEnabled",
                     *clr_check = "clrProcDmaEn == clrProcDmaEnabled",
                     *fd_check = "fdProcDmaEn == fdProcDmaEnabled",
                     *vis_check = "visProcDmaEn == visProcDmaEnabled",
                     *stats_check = "statsDmaEn == statsDmaEnabled";
constexpr std::uint32_t raw_scalers = FLOW_DST_RSCL0 | FLOW_DST_RSCL1,
                        multi_scale = FLOW_DST_MS_DOWN | FLOW_DST_MS_UP,
                        statistics = FLOW_DST_STATS0 | FLOW_DST_STATS1;

// A block can have paths without destinations or the reverse: BesProc moves the streams of both
// scalers, while BesScaler and AuxScaler just enter 584 and 585. Stats0 and Stats1 enter two
// destinations apiece. Blocks of one group draw their bits from the same mask, so their bits must
// not clash when they run together.
constexpr Block
    //                condition                    group  part    paths         destinations
    RawIn          = {runs<raw_scalers | statistics>, RSCL, FIRST, raw_in},
    RsclProc0      = {runs<FLOW_DST_RSCL0>,        RSCL,  FIRST,  raw_scaler0,  {576}, rscl_check},
    RsclProc1      = {runs<FLOW_DST_RSCL1>,        RSCL,  FIRST,  raw_scaler1,  {577}, rscl_check},
    BayerProc      = {runs<FLOW_DST_BAYER>,        BAYER, FIRST,  bayer,        {578}, bayer_check},
    RsmProc        = {runs<FLOW_DST_RSM>,          RSM,   FIRST,  demosaic,     {579}, rsm_check},
    MsProcDown     = {runs<multi_scale>,           RSM,   FIRST,  scales_down,  {580}},
    MsProcUp       = {runs<multi_scale>,           RSM,   SECOND, scales_up,    {581}},
    NoiProc        = {runs<FLOW_DST_NOI>,          NOI,   SECOND, noise,        {582}, noi_check},
    ClrProc        = {runs<FLOW_DST_CLR>,          CLR,   SECOND, colour,       {583}, clr_check},
    BesProc        = {has_scaled_streams,          BES,   SECOND, scalers},
    Warp           = {has_scaled_streams,          BES,   SECOND, warp},
    BesScaler      = {runs<FLOW_DST_BES>,          BES,   SECOND, {},           {584}},
    AuxScaler      = {runs<FLOW_DST_AUX>,          BES,   SECOND, {},           {585}},
    PyramidIn      = {always,                      BES,   SECOND, pyramid_in},
    FDProc         = {runs<FLOW_DST_BEIF>,         FD,    SECOND, face_maps,    {589}, fd_check},
    DepthViaBes    = {depth_via_scaler,            BES,   SECOND, scaled_depth, {584}},
    VisPipe0       = {runs<FLOW_DST_VISPIPE0>,     VIS,   SECOND, vision_pipe,  {570}, vis_check},
    VisPipe1       = {runs<FLOW_DST_VISPIPE1>,     VIS,   SECOND, {},           {571}},
    VisSDet        = {runs<FLOW_DST_VISSDET>,      VIS,   SECOND, detector,     {574}, vis_check},
    VisStats       = {runs<FLOW_DST_VISSTATS>,     VIS,   SECOND, {},           {575}},
    Stats0         = {runs<FLOW_DST_STATS0>,       STAT,  FIRST,  statistics0,  {564, 566}, stats_check},
    Stats1         = {runs<FLOW_DST_STATS1>,       STAT,  FIRST,  statistics1,  {565, 567}, stats_check},
    HueMap         = {has_hue_map_work,            HUE,   FIRST,  hue_map,      {588}},
    YuvIn          = {always,                      BES,   FIRST,  yuv_in},
    YuvVision      = {always,                      VIS,   FIRST,  yuv_vision,   {}, vis_check},
    YuvVisPipe0    = {runs<FLOW_DST_VISPIPE0>,     VIS,   FIRST,  {},           {570}},
    YuvVisSDet     = {runs<FLOW_DST_VISSDET>,      VIS,   FIRST,  {},           {574}},
    YuvBEIF        = {runs<FLOW_DST_BEIF>,         FD,    FIRST,  {},           {589}},
    ReplayIn       = {replays,                     BES,   FIRST,  replay_in},
    BesBypass      = {always,                      BES,   FIRST,  scaler_bypass, {584}},
    BitPerfect     = {always,                      RSCL,  FIRST,  bit_perfect,  {576, 578, 579, 582, 584}, rscl_check},
    BitPerfectBayer = {always,                     BAYER, FIRST,  bit_perfect_bayer, {}, bayer_check},
    BitPerfectRsm  = {always,                      RSM,   FIRST,  {},           {}, rsm_check},
    BitPerfectClr  = {always,                      CLR,   FIRST,  bit_perfect_colour, {}, clr_check};

// --- the modes -----------------------------------------------------------------------------------

constexpr const Block* raw_to_yuv[] = {
    &RawIn, &RsclProc0, &RsclProc1, &BayerProc, &RsmProc, &MsProcDown, &MsProcUp, &NoiProc, &ClrProc,
    &BesProc, &Warp, &BesScaler, &AuxScaler, &FDProc,
    &DepthViaBes, &VisPipe0, &VisPipe1, &VisSDet, &VisStats, &Stats0, &Stats1};
constexpr const Block* hue_map_step[] = {&HueMap};
constexpr const Block* pyramid_step[] = {&PyramidIn};
// The vision blocks appear here in variants for the first part, with one block for the paths and
// others for the destinations. The scaler blocks are those of the raw mode.
constexpr const Block* yuv_to_yuv[] = {
    &YuvIn, &BesProc, &BesScaler, &AuxScaler,
    &YuvVision, &YuvVisPipe0, &VisPipe1, &YuvVisSDet, &VisStats, &YuvBEIF};
// Only a pyramid, if there is one, leads to the second scaler.
constexpr const Block* yuv_replay[] = {
    &ReplayIn, &BesProc, &Warp, &BesScaler,
    &DepthViaBes, &VisPipe0, &VisPipe1, &VisSDet, &VisStats};
constexpr const Block* bes_bypass[] = {&BesBypass};
// The first block moves the picture and enters the destinations for the whole chain; the next two
// that have paths add tables with a value for each pixel.
constexpr const Block* sif_to_bes[] = {&BitPerfect, &BitPerfectBayer, &BitPerfectRsm, &BitPerfectClr};

// Just the first scaler's buffer may come from the host's pool; FPC1 has a fixed one.
int fpc0_pool(const Job& job) {
    return job.algBufInfo.bFpcToHost ? VFLOWFISKE_BUFFER_POOL_HOST_FPC : VFLOWFISKE_BUFFER_POOL_FPC;
}
// Lists a buffer once, since side_output stops at the first match. Stream, colour and pre-scaled
// outputs aren't here, so a search for them finds nothing.
constexpr SideOutput side_outputs[] = {
    {OUT_HITH,        VFLOWFISKE_BUFFER_POOL_HITH},
    {OUT_FPC0,        fpc0_pool,                          "FPC0 buffer not available"},
    {OUT_AFE0,        VFLOWFISKE_BUFFER_POOL_AFE,         "AFE0 buffer not available"},
    {OUT_DPC_STAT0,   VFLOWFISKE_BUFFER_POOL_DPC_STAT},
    {OUT_FPC1,        VFLOWFISKE_BUFFER_POOL_FPC,         "FPC1 buffer not available"},
    {OUT_AFE1,        VFLOWFISKE_BUFFER_POOL_AFE,         "AFE1 buffer not available"},
    {OUT_DPC_STAT1,   VFLOWFISKE_BUFFER_POOL_DPC_STAT},
    {OUT_STATS0,      VFLOWFISKE_BUFFER_POOL_STATS},
    {OUT_STATS1,      VFLOWFISKE_BUFFER_POOL_STATS},
    {OUT_FD_MAP,      VFLOWFISKE_BUFFER_POOL_FDMAP,       ""},
    {OUT_BAYER_RAW,   VFLOWFISKE_BUFFER_POOL_RAW_AUX,     ""},
    {OUT_DPM,         VFLOWFISKE_BUFFER_POOL_DPM},
    {OUT_PDE,         VFLOWFISKE_BUFFER_POOL_PDE},
    {OUT_PDE_RAW_RES, VFLOWFISKE_BUFFER_POOL_RAW_RES},
    {OUT_KEY_POINTS,  VFLOWFISKE_BUFFER_POOL_VISSDET_KEY},
    {SBS_LOW,         VFLOWFISKE_BUFFER_POOL_SBS_LOW},
    {SBS_HIGH,        VFLOWFISKE_BUFFER_POOL_SBS_HIGH},
};
// clang-format on

bool is_hue_map_step(const Job& job) {
    // The step number alone doesn't decide: it counts just in the two multi-step modes that begin
    // with a hue map.
    return (job.msMode == MULTI_STEP_MODE_HUEMAP || job.msMode == MULTI_STEP_MODE_PYRAMID) &&
           job.frame.stepId == HUEMAP_GENERATION_STEP;
}

std::span<const Block* const> raw_blocks(const Job& job) {
    // A separate pyramid or hue map step gets its own short list and never reaches the full raw
    // chain. Each reads through one fixed source, which the checks compare with the job's.
    if (job.IsPyramidStep()) {
        PELLUM_CHECK_TEXT(ASSERT, "pPplInfo->dataSource == DATA_SOURCE_VELMO_AUX_PROC_DMA",
                          job.dataSource == DATA_SOURCE_VELMO_AUX_PROC_DMA);
        return pyramid_step;
    }
    if (is_hue_map_step(job)) {
        PELLUM_CHECK_TEXT(ASSERT, "pPplInfo->dataSource == DATA_SOURCE_VELMO_HUE_MAP_PIPE_DMA",
                          job.dataSource == DATA_SOURCE_VELMO_HUE_MAP_PIPE_DMA);
        return hue_map_step;
    }
    // The face detector's block and its path bits must be both on or both off: with a block but no
    // paths its maps would go nowhere, and with paths but no block nothing would fill them.
    PELLUM_CHECK_TEXT(ASSERT, "(isBEIFEnabled && fdProcDmaEn) || (!isBEIFEnabled && !fdProcDmaEn)",
                      job.Runs(FLOW_DST_BEIF) == (job.dmaEnInfo[FD] != 0));
    return raw_to_yuv;
}

} // namespace

std::span<const Block* const> blocks_of(const Job& job) {
    // Shared by the two modes whose tables read through fixed scaler channels. Replay looks its
    // channel up from the data source, so it doesn't ask for this.
    const auto require_scaler_input = [&] {
        PELLUM_CHECK_TEXT(ASSERT, "pChInfo->dataSource == DATA_SOURCE_VELMO_BES_PROC_DMA",
                          job.dataSource == DATA_SOURCE_VELMO_BES_PROC_DMA);
    };
    switch (job.pplMode) {
    case FLOW_PPL_MODE_RAW2YUV:
    case FLOW_PPL_MODE_STILL_CAPTURE:
        return raw_blocks(job);
    case FLOW_PPL_MODE_YUV2YUV:
        require_scaler_input();
        return yuv_to_yuv;
    case FLOW_PPL_MODE_YUV_REPLAY:
        return yuv_replay;
    case FLOW_PPL_MODE_BES_BYPASS:
        require_scaler_input();
        return bes_bypass;
    case FLOW_PPL_MODE_SIF2BES_BIT_PERFECT:
        return sif_to_bes;
    // Nothing is to be moved, so the list is empty, as it is for a mode that isn't named here.
    case FLOW_PPL_MODE_BYPASS_ALL:
        break;
    }
    return {};
}

const SideOutput* side_output(Buffer buffer) {
    // A missing entry is an ordinary answer: it gives null, which callers must test for.
    const SideOutput* const found = std::ranges::find(side_outputs, buffer, &SideOutput::buffer);
    return found != std::end(side_outputs) ? found : nullptr;
}

void select_paths(Job& job) {
    const auto select = [&](eFlowFiskeDmaGroup group, std::uint32_t paths, bool on) {
        // Changes just the named bits and keeps the rest of the group. With 0b1001 in the mask,
        // switching 0b0010 on gives 0b1011, and switching 0b0001 off gives 0b1000.
        job.dmaEnInfo[group] = on ? job.dmaEnInfo[group] | paths : job.dmaEnInfo[group] & ~paths;
    };
    constexpr std::uint32_t demosaic_source = 32, noise_source = 35;
    const bool colour_out = job.Selects(FLOW_OUT_STRM_CLRPROC);
    select(RSCL, bit(5), job.Selects(FLOW_OUT_STRM_RSCL_PRESCALE0));
    select(RSCL, bit(13), job.Selects(FLOW_OUT_STRM_RSCL_PRESCALE1));
    select(BAYER, bit(3), job.Selects(FLOW_OUT_STRM_BAYERPROC));
    // Here and for the noise block, the path that reads IN_FRAME is on just when the job starts at
    // that block. Otherwise its bit is cleared, even if it was set before.
    select(RSM, bit(0), job.dataSource == demosaic_source);
    select(NOI, bit(0), job.dataSource == noise_source);
    select(NOI, ctf_luma_paths, job.ctf.enableLuTF);
    select(NOI, ctf_chroma_paths, job.ctf.enableChTF);
    select(CLR, bit(6), colour_out);
    // Needs a second plane besides the selected output. A format with one plane clears the bit, so
    // that no chroma path is left on from the job's earlier settings.
    select(CLR, bit(7), colour_out && has_two_planes(job.Output(FLOW_OUT_STRM_CLRPROC).dmaFmt));
}

// The order of the tests matters. Replay obeys the switch alone, and modes other than the two raw
// ones make no pyramid. In the multi-step pyramid mode the step decides and the switch isn't
// asked; in the rest the switch counts, except during the hue map step.
bool makes_pyramid(const Job& job) {
    if (job.pplMode == FLOW_PPL_MODE_YUV_REPLAY) return job.pyramidConfig.bPyramidEn;
    if (job.pplMode != FLOW_PPL_MODE_RAW2YUV && job.pplMode != FLOW_PPL_MODE_STILL_CAPTURE)
        return false;
    if (job.msMode == MULTI_STEP_MODE_PYRAMID) return job.IsPyramidStep();
    return job.pyramidConfig.bPyramidEn && !is_hue_map_step(job);
}

std::uint32_t pyramid_levels(const Job& job) {
    // The leading 1 is the first level, which has no bit among these three. With bits 17 and 21
    // set and 19 clear, the answer is 3.
    return 1 + std::popcount(job.dmaEnInfo[BES] & (bit(17) | bit(19) | bit(21)));
}

Buffer pyramid_source(const Job& job) {
    // Without scaled streams the colour block's output is the source. With them it is the last
    // stream: the second of two, otherwise the first.
    if (!job.Selects(FLOW_OUT_STRM_BESPROC)) return OUT_CLRPROC;
    return job.numOfOutputStreams == 2 ? OUT_STREAM1 : OUT_STREAM0;
}

const sFlowBaseOutStrmConfig& pyramid_source_config(const Job& job) {
    const Buffer source = pyramid_source(job);
    // The subtraction turns the buffer into a stream index, so OUT_STREAM1 must directly follow
    // OUT_STREAM0.
    return source == OUT_CLRPROC ? job.Output(FLOW_OUT_STRM_CLRPROC)
                                 : job.Stream(source - OUT_STREAM0);
}

eDMAPixelFormat component_format(eDMAPixelFormat picture) {
    // Two formats count as 8-bit. Any other gets the 10-bit component, so a new 8-bit format has
    // to be added here.
    const bool bytes =
        picture == DMA_PIXEL_FORMAT_YCC4228_2PLANE || picture == DMA_PIXEL_FORMAT_YCC4208_2PLANE;
    return bytes ? DMA_PIXEL_FORMAT_COMPONENT8 : DMA_PIXEL_FORMAT_COMPONENT10;
}

} // namespace flow
