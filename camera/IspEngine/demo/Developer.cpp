/*
 * Sets up one engine job that turns a packed 10-bit raw picture into luma and chroma, through
 * block drivers that share the job's register image. The constructor takes the job, Program()
 * resets the drivers and sets sizes, colours and channels, and Calculate() then adds filter
 * settings that depend on a frame's gains. DigestOfCalculations() repeats Calculate() over rising
 * gains and hashes registers and tables. The chart at the end paints a test input.
 */
#include "camera/IspEngine/demo/Developer.h"

#include "camera/records/metadata.h"
#include "camera/records/pipeline/outputs.h"

#include <cstring>
#include <memory>

namespace {

constexpr unsigned int raw_scalers[] = {0x240, 0x241}, bayer_block = 0x242, demosaic_block = 0x243;
constexpr unsigned int noise_block = 0x246, colour_block = 0x247, main_scaler = 0x248;
// Red, green and blue. Against green's 4096 they are 2, 1 and 3, the inverse of the sensor's
// strengths.
constexpr std::uint16_t white_balance[] = {8192, 4096, 12288};

constexpr auto square_root = [] {
    std::array<std::uint16_t, 257> curve = {};
    // 257 points include both ends: 0 gives 0, 64 gives 32768, and 256 gives 65535.5, which the
    // cast cuts to 65535.
    for (std::size_t i = 0; i < curve.size(); ++i)
        curve[i] = static_cast<std::uint16_t>(65535 * __builtin_sqrt(double(i) / 256) + 0.5);
    return curve;
}();

} // namespace

// The class declares job before the drivers, whose initialisers need its image and channels. The
// pictures are kept by reference and must outlive this object.
Developer::Developer(EngineUser& user, const RawPicture& in, const RawPicture& luma,
                     const RawPicture& chroma)
    : job(user.Take(DATA_SOURCE_VELMO_XFDJoint_DMA,
                    {raw_scalers[0], raw_scalers[1], bayer_block, demosaic_block, noise_block,
                     colour_block, main_scaler})),
      user_(user), in_(in), luma_(luma), chroma_(chroma) {}

void Developer::Program(const Recipe& recipe) {
    // Resetting comes first, so that nothing of an earlier recipe stays. Filters have to be
    // calculated again afterwards.
    for (CISPDriver* const driver :
         std::initializer_list<CISPDriver*>{&raw, &scales, &noise, &colour, &scaler})
        driver->Reset();
    raw.SetFirstPixel(recipe.firstPixel);
    ProgramInput(recipe.twoRawScalers);
    ProgramSizes(recipe);
    ProgramColours();
    luma_.On(&Dma(lumaOutput), DMA_PIXEL_FORMAT_YCC4208_2PLANE);
    chroma_.On(&Dma(chromaOutput), DMA_PIXEL_FORMAT_YCC4208_2PLANE);
}

// Each of two raw scalers gets a half of the picture, and some columns beyond the seam.
void Developer::ProgramInput(bool twoRawScalers) {
    constexpr std::uint32_t overlap = 64;
    const std::uint32_t half = in_.width / 2u;
    // With 4032 columns, half is 2016 and each unit reads 2080. The second starts at 1952, so its
    // column 64 is the picture's 2016, where the first one's half ends. This needs an even width
    // of at least 128.
    const auto width = static_cast<std::uint16_t>(twoRawScalers ? half + overlap : in_.width);
    for (std::uint32_t unit = 0; unit < 2; ++unit) {
        CISPLogicalDMAFiske& input =
            in_.On(&Dma(unit == 0 ? rawInput : secondRawInput), DMA_PIXEL_FORMAT_RAW10);
        // On() has set the full width and enabled the channel, so these lines must follow it; the
        // second channel goes off again if it isn't used.
        input.width = width;
        input.offsetX = unit * (in_.width - width);
        input.Enable(unit == 0 || twoRawScalers);
        raw.SrcFrameSizeSet(width, in_.height, in_.width, in_.height, unit);
    }
    const sDualRsclMergeConfigInfo merge = {{{width, in_.height}, {width, in_.height}},
                                            {{0, half}, {overlap, overlap + half}}};
    raw.DualRsclMergeConfig(twoRawScalers, &merge);
}

void Developer::ProgramSizes(const Recipe& recipe) {
    const sBTRect all = {0, 0, in_.width, in_.height}, out = {0, 0, luma_.width, luma_.height};
    const sBTRect crop = recipe.crop.width != 0 ? recipe.crop : all;
    // One scaler changes the size and the other passes the picture on. From 4032 x 3024 to 1920 x
    // 1080, early scaling leaves 1920 x 1080 between them, and the late one takes all of that.
    // Otherwise the full size lies between, and the late one crops and scales.
    const sBTRect early = recipe.scaleEarly ? crop : all, late = recipe.scaleEarly ? out : crop;
    const sBTRect between = recipe.scaleEarly ? out : all;
    const auto u16 = [](std::uint32_t value) { return static_cast<std::uint16_t>(value); };
    raw.SetPictureSize(early.x, early.y, u16(early.width), u16(early.height), u16(between.width),
                       u16(between.height), 0, false);

    // Between the split and the merge the picture has half its size.
    const std::uint16_t width = u16(between.width >> recipe.splitBands),
                        height = u16(between.height >> recipe.splitBands);
    // Both bypasses and the halved size must follow the same flag. With it, 4032 x 3024 reaches
    // the noise block as 2016 x 1512, and the merge is told both sizes.
    raw.SBSBypass(!recipe.splitBands);
    colour.SBMBypass(!recipe.splitBands);
    noise.SetSrcSize(width, height);
    colour.IOConfigSBM(width, height, u16(between.width), u16(between.height));

    scaler.EnableScaler(true, 0);
    scaler.SetSrcSize(between.width, between.height, 0);
    scaler.SetScalerCropStart(late.x, late.y, 0);
    scaler.SetOutputPictureSizeFormat(u16(late.width), u16(late.height), luma_.width, luma_.height,
                                      0, BES_PROC_OUTPUT_YCC420, 0, 0, 0, true, 0,
                                      DMA_PIXEL_FORMAT_YCC4228_1PLANE, false);
}

// The black level's gain brings the sensor's white to the pipeline's, and the matrix that to full
// range.
void Developer::ProgramColours() {
    // With 4096 as one, 3805 and 4702 together make about 1.066, or 1023 / 959: that stretches
    // white, which is 959 above black, to the top of 10 bits.
    constexpr std::int16_t matrix[] = {4702, 0, 0, 0, 4702, 0, 0, 0, 4702};
    for (std::uint32_t unit = 0; unit < 2; ++unit) {
        CISPGOCDrv& blackLevel = *raw.BLCGet(unit);
        blackLevel.Enable(true);
        // Black at 64 of 10 bits is 4096 of 16. The cast wraps the negative offset into an
        // unsigned word with the same bits.
        blackLevel.OffsetsSet(COLOR_CHANNEL_ALL, static_cast<std::uint32_t>(-4096), 0);
        blackLevel.GainSet(COLOR_CHANNEL_ALL, 3805);
    }
    CISPGOCDrv& gains = *raw.WBGDrvGet();
    // All channels come first: set last, this would overwrite red and blue.
    gains.GainSet(COLOR_CHANNEL_ALL, white_balance[1]);
    gains.GainSet(COLOR_CHANNEL_R, white_balance[0]);
    gains.GainSet(COLOR_CHANNEL_B, white_balance[2]);
    noise.CSCCoefficientsSet(NOI_PROC_CSC4, matrix);
    std::array curve = square_root;
    colour.GammaMemAccess(curve.data(), 0, 0, curve.size(), true);
}

void Developer::Calculate(const sMetaData& frame) {
    constexpr std::uint8_t knob = 128;
    constexpr std::uint16_t spreads[] = {128, 128, 128, 128, 128}, pitch = 63;
    constexpr std::uint16_t four_gains[] = {white_balance[0], white_balance[1], white_balance[1],
                                            white_balance[2]};
    constexpr sBTRGGB16 wb = {four_gains[0], four_gains[1], four_gains[2], four_gains[3]};
    constexpr float clips[] = {1, 1, 1};
    const std::uint32_t id = frame.sensorId;
    const std::uint16_t analog = frame.ae.gainAnalog, digital = frame.ae.gainSensor;
    // Gains have 8 fraction bits: 512 (2.0) times 384 (1.5) gives 768 (3.0). The product has to
    // stay below 2^24 for the result to fit.
    const auto total = static_cast<std::uint16_t>(analog * digital >> 8);
    std::int16_t toYcc[9];
    raw.RsmProcCSC2Get(toYcc);

    raw.RNFProcess(id, false, knob, total, analog, digital, 256, 0, white_balance, 256, false,
                   false, 0, false);
    raw.RNFApply(true, knob);
    raw.HRDProcess(&frame, knob);
    sHRout highlights = {};
    highlights.enable = 1;
    highlights.imageWidth = in_.width;
    highlights.imageHeight = in_.height;
    raw.HRParamSet(&highlights, 1, clips, 1, 1023, 0.6f, 8, 8);
    raw.HRBypass(true); // there is no map of hues
    raw.FsclProcess(id, 0, 0, 0, 0, total, total);
    raw.FsclApply(true);
    raw.MBNRConfig(&frame, knob, 0, four_gains, toYcc, 1, 1, pitch, pitch, false);
    scales.MsMBNRSetup(&frame, knob, spreads, spreads, 1, 1, 0, pitch, pitch, false, true);

    noise.NFProcess(id, false, knob, knob, analog, 0, digital, 0, false, false, 0, 256, 512, false,
                    &wb, toYcc);
    noise.NFApply();
    float levels[5], norm;
    noise.CTFProcess(0, true, analog, digital, 256, 0, false, false, 0, 256, 512, true, levels,
                     &norm, 1, knob);
    colour.YSHProcess(knob, total, 200, 2, true);
    colour.LCEProcess(knob, analog, digital, 256, 0.8f, 1, false, false, false);
}

std::uint32_t Developer::DigestOfCalculations() {
    const std::unique_ptr<sMetaData> frame(new (std::nothrow) sMetaData{});
    std::uint32_t digest = 2166136261; // FNV-1a, by words
    const auto add = [&](std::uint32_t word) { digest = (digest ^ word) * 16777619; };
    // About a third more each time: 256, 341, 454 and so on to 8042, 13 frames in all. They share
    // one image and one running digest, so their order counts. A change to the values that
    // Calculate() leaves there changes the digest, and knownDigest has to follow.
    for (std::uint32_t gain = 256; gain <= 8192; gain += gain / 3) {
        frame->ae.gainAnalog = static_cast<std::uint16_t>(gain);
        frame->ae.gainSensor = static_cast<std::uint16_t>(256 + gain % 300);
        frame->ae.hdrRatio = 256;
        Calculate(*frame);
        for (std::uint32_t offset = 0x38000; offset < 0x54270; offset += 4)
            add(job.image->Word(offset));
        for (const int table : {56, 57, 58, 71, 74, 80, 81, 86, 88, 89, 93, 111}) {
            // A table in the list may have 289 entries at most, since nothing here compares
            // compSize with this room.
            std::uint32_t entries[289];
            const std::uint32_t count = isp::map.tables[table].compSize;
            job.image->AccessTable(table, entries, count, 0, 0, false);
            std::for_each_n(entries, count, add);
        }
    }
    return digest;
}

void RawChart::draw(const RawPicture& picture) {
    const unsigned int height = picture.height / rows;
    for (unsigned int y = 0; y < picture.height; ++y) {
        std::uint8_t* const row = picture.bytes + y * picture.stride;
        // Light is constant down a patch and the colour pattern repeats every two rows, so only a
        // patch's first two rows are computed. With 3024 rows a patch has 756, and row 758 copies
        // row 756. A picture needs at least 4 rows, or the patch height is zero and this divides
        // by it.
        if (y % height >= 2)
            std::memcpy(row, row - 2 * picture.stride, picture.stride);
        else
            for (unsigned int x = 0; x < picture.width; ++x)
                picture.PutPacked10(x, y,
                                    raw_of(light_of(x * columns / picture.width, y / height),
                                           FE_FIRST_PIXEL_R, x, y));
    }
}
