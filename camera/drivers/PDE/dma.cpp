// What the engine reads and writes. The driver puts the real buffers' addresses into the window.
#include "camera/drivers/PDE/RegsUpdate.h"
#include "camera/drivers/PDE/engine_registers.h"

#include "pellum/objects/CLogger.h"

#include <numeric>

namespace {

// The step of 0x28 is the 40 bytes by which tarsaRegs_memcpy walks the read channels, and 0x30
// below is its 48 for the write channels: they have to change together.
constexpr std::uint32_t read_channel(std::uint32_t channel) {
    return TARSA_READ_CHANNELS + 0x28 * channel;
}
constexpr std::uint32_t write_channel(std::uint32_t block) {
    return TARSA_WRITE_CHANNELS + 0x30 * block;
}

/// In bytes; the engine counts in 64.
TarsaField stride_field(std::uint32_t offset, std::uint32_t stride) {
    // Rounds up, so that a line always fits. The count sits at bit 6, which makes the register
    // read as bytes again: a stride of 1000 gives 16, and the word holds 1024.
    return {offset, {6, 24}, (stride + 63) / 64};
}

void put_size(tarsaRegs_t& regs, std::uint32_t offset, std::uint32_t width, std::uint32_t height) {
    regs.put({{offset, {0, 14}, width}, {offset, {16, 14}, height}});
}

/// Lines of `line` bytes that lie packed begin at a multiple of 64 bytes now and then: so many of
/// them are one line for the engine.
struct PackedLines {
    // With lines of 400 bytes the least common multiple with 64 is 1600, so four lines make one
    // for the engine. A line of 0 bytes gives a stride of 0, and the count is then set to 0 rather
    // than divided by it.
    std::uint32_t stride, count;
    explicit PackedLines(std::uint32_t line)
        : stride(std::lcm(line, 64u)), count(line == 0 ? 0 : stride / line) {}
    // Counts whole groups only: 480 lines in groups of four are 120, and lines left over at the
    // end don't add one.
    std::uint32_t of(std::uint32_t height) const { return count == 0 ? 0 : height / count; }
};

} // namespace

// Takes the size of the output picture and that of the coarser grid of cells. Pictures 3 and 4 get
// only their enable and tile bits here; strides and sizes of their blocks come from the callers.
void RegsUpdate::ProduceOutputs(std::uint32_t width, std::uint32_t height, std::uint32_t cells,
                                std::uint32_t rows) {
    // The mask bit also picks the write channel, while the enable has its own number. They differ
    // for the first two rows: output 0 uses block 0 but enable 1, output 1 uses block 1 but enable
    // 0.
    const struct {
        std::uint32_t bit;    ///< of the output mask, and the number of its block
        std::uint32_t number; ///< of its enable bit
        std::uint32_t address, stride, width, height;
    } outputs[] = {
        {0, 1, 0x3200000, 2 * width, width, height}, {1, 0, 0x2800000, 2 * width, width, height},
        {2, 2, 0x4600000, width, width / 2, height}, {5, 5, 0x3C00000, 64000, 8000, 1},
        {8, 8, 0x1E00000, 2 * cells, cells, rows},   {9, 9, 0x5000000, 2 * cells, cells, rows},
        {10, 10, 0x5A00000, cells, cells / 2, rows},
    };
    const unsigned mask = config_->outputMask;
    for (const auto& output : outputs) {
        // An output that isn't asked for is skipped, not switched off: its block and its enable
        // keep what the image held.
        if ((mask >> output.bit & 1) == 0) continue;
        const std::uint32_t block = write_channel(output.bit);
        // Addresses are given without their low six bits, so a buffer has to begin at a multiple
        // of 64: 0x3200000 becomes 0xC8000, and at bit 6 it reads as 0x3200000 again.
        regs_.put({{block, {0}, 1},
                   {block + tarsa::write_channel::address, {6, 26}, output.address >> 6},
                   stride_field(block + tarsa::write_channel::stride, output.stride),
                   {TARSA_WRITE_ENABLES, {output.number}, 1}});
        put_size(regs_, block + tarsa::write_channel::size, output.width, output.height);
    }
    // Both scaled pictures, in tiles.
    for (const std::uint32_t picture : {0, 1})
        if (mask >> (3 + picture) & 1)
            regs_.put({{TARSA_WRITE_ENABLES, {3 + picture}, 1}, {0x1A02C + 4 * picture, {0}, 1}});
}

/// Nothing reads or writes before the driver says so.
void RegsUpdate::ProduceIdleChannels() {
    // Clears bit 0 of seven words, 0x3C to 0x54, among them the starts of the two read channels
    // and of the planes.
    for (std::uint32_t trigger = 0x003C; trigger <= 0x0054; trigger += 4)
        regs_.put({trigger, {0}, 0});
    regs_.put({{0x00000, {0, 2}, 0},
               {read_channel(0) + tarsa::read_channel::address, {6, 26}, 0x0A00000 >> 6},
               {read_channel(1) + tarsa::read_channel::address, {6, 26}, 0x1400000 >> 6},
               {0x1C000, {0}, 0}});
    // Sets bits 0, 1 and 8 and leaves the others. Bit 4 of this word is decided later by the
    // preset: ProduceDmaConfig clears it, ProduceScalingDma sets it and takes these three away
    // again.
    regs_.at(0x1A07C) |= 0x103;
}

// Fills in the common case first and lets the presets with a data path of their own overwrite
// parts of it at the end. If the input's depth isn't supported it returns early, with the read
// channels already written but no outputs.
int RegsUpdate::ProduceDmaConfig() {
    const PCEDepthConfig& config = *config_;
    // The first channel reads what the sensor gives, the second one what is processed as it is.
    const bool second = !config.stereoMode && !config.swapCameras;
    // Either stereoMode or swapCameras exchanges the roles: `raw` is then the second camera and
    // `processed` the first.
    const CamParams &raw = camsA_[second ? 0 : 1], &processed = camsA_[second ? 1 : 0];
    const std::uint32_t line = processed.width / 2;
    const PackedLines packed(line);

    ProduceIdleChannels();
    regs_.at(TARSA_READ_SIZE_0) = raw.sensorHeight << 16 | (raw.sensorWidth & 0xFFFF);
    regs_.at(TARSA_READ_SIZE_1) = processed.height << 16 | (processed.width & 0xFFFF);
    // The picture format is only a start value here; it is put again below, once the number of
    // input bits has been checked.
    regs_.put({{tarsa::picture_format, {0, 4}, 0},
               {tarsa::second_format, {0, 4}, 0xD},
               {tarsa::second_format, {7}, 0},
               {0x1B024, {0}, 0},
               {0x1B024, {2}, 0},
               {0x1B028, {0}, 0},
               {0x1B028, {2}, 0},
               {read_channel(0), {0}, 1},
               {read_channel(1), {0}, 1},
               {read_channel(0) + tarsa::read_channel::packing, {16}, !packedInput_},
               {read_channel(1) + tarsa::read_channel::packing, {8, 9}, 0x104},
               stride_field(read_channel(0) + tarsa::read_channel::stride,
                            static_cast<std::uint32_t>(inputStride_)),
               stride_field(read_channel(1) + tarsa::read_channel::stride, packed.stride)});
    put_size(regs_, read_channel(0) + tarsa::read_channel::size, raw.sensorWidth, raw.sensorHeight);
    // A processed width of 800 has lines of 400 bytes, four of which share a stride of 1600. The
    // engine then sees 4 * 200 = 800 units of two bytes in a line, and 480 rows become 120.
    put_size(regs_, read_channel(1) + tarsa::read_channel::size,
             packed.count * (processed.width / 4), packed.of(processed.height));

    regs_.put(
        {{TARSA_WRITE_ENABLES + tarsa::output::distance_format, {0, 2}, fp16Output_ ? 3u : 0u},
         {TARSA_WRITE_ENABLES + tarsa::output::disparity_format, {0, 2}, fp16Output_ ? 3u : 0u},
         {0x1A01C, {24, 2}, 2},
         {0x1A00C, {24, 2}, fp16Output_ ? 2u : 1u}});
    // Integer outputs mark a hole with 0 in the distances and with 0x1FFF, the largest number of
    // 13 bits, in the disparities. For fp16 the hole registers aren't touched here.
    if (!fp16Output_)
        regs_.put({{TARSA_WRITE_ENABLES + tarsa::output::distance_hole, {0, 16}, 0},
                   {TARSA_WRITE_ENABLES + tarsa::output::disparity_hole, {0, 16}, 0x1FFF}});

    // Besides 10, only 12 to 15 bits pass. The check has to stand before the packing code is
    // computed, as that is unsigned and would wrap for fewer than 10 bits.
    if (inputBits_ != 10 && (inputBits_ < 12 || inputBits_ > 15)) {
        CLogger::Print("Input bits %d is not supported!\n", static_cast<int>(inputBits_));
        return REGS_INPUT_BITS;
    }
    // Gives 1 for 10 bits and 5, 7, 9 and 11 for 12 to 15, less packVariant_, so it fits in the
    // format's four bits.
    const std::uint32_t packing = 2 * static_cast<std::uint32_t>(inputBits_) - 19 - packVariant_;
    regs_.put({{read_channel(0) + tarsa::read_channel::packing, {8, 8}, inputBits_ == 10 ? 1u : 4u},
               {tarsa::picture_format, {0, 4}, packing}});

    // Bit 3 alone sets up the blocks of both scaled pictures. Whether they are enabled is settled
    // in ProduceOutputs, by bits 3 and 4 separately.
    if ((config.outputMask & 1 << 3) != 0) {
        regs_.put(
            {{write_channel(3), {0}, 1},
             {write_channel(4), {0}, 1},
             stride_field(write_channel(3) + tarsa::write_channel::stride, baseInputWidth_ / 2),
             stride_field(write_channel(4) + tarsa::write_channel::stride, line)});
        put_size(regs_, write_channel(3) + tarsa::write_channel::size, baseInputWidth_ / 4,
                 baseInputHeight_);
        put_size(regs_, write_channel(4) + tarsa::write_channel::size, processed.width / 4,
                 processed.height);
    }
    const CamParams& output = camsB_[0];
    // With scaling on, the outputs take the configured size, otherwise that of the output camera.
    // The grid of cells is half the first camera's picture both ways, whichever camera is the
    // processed one.
    const bool scaled = config.outputScaleEnable;
    ProduceOutputs(scaled ? config.outputWidth : output.width,
                   scaled ? config.outputHeight : output.height, camsA_[0].width / 2,
                   camsA_[0].height / 2);

    // This has to come last: the two special cases replace sizes, formats and enables that were
    // put above, some of them by ProduceOutputs.
    if (config.depthPreset == 12 || config.depthPreset == 13)
        ProducePairDma(raw, processed);
    else if (config.depthPreset == 11)
        ProduceScalingDma();
    else
        regs_.put({0x1A07C, {4}, 0});
    return 0;
}

/// All sizes are in the registers already.
void RegsUpdate::ProduceRearSDoFDmaConfig() {
    // Reads the read sizes, TARSA_RGS_1 and TARSA_RG_SIZE back from the image, so whatever fills
    // those has to run first. Unlike ProduceDmaConfig it leaves the read channels' strides and
    // sizes alone.
    ProduceIdleChannels();
    const std::uint32_t format = fp16Output_ ? 3 : 0, range = fp16Output_ ? 0xFFFF : 0x1FFF;
    regs_.put(
        {{TARSA_WRITE_ENABLES + tarsa::output::distance_format, {0, 2}, format},
         {TARSA_WRITE_ENABLES + tarsa::output::disparity_format, {0, 2}, format},
         {TARSA_WRITE_ENABLES + tarsa::output::disparity_hole, {0, 16}, range},
         {TARSA_WRITE_ENABLES + tarsa::output::distance_hole, {0, 16}, fp16Output_ ? 0xFFFFu : 0u},
         {0x1A01C, {24, 2}, fp16Output_ ? 0u : 2u},
         {0x1A00C, {24, 2}, 1}});
    if ((config_->outputMask & 1 << 3) != 0)
        for (const std::uint32_t picture : {0, 1}) {
            const std::uint32_t size =
                regs_.at(picture == 0 ? TARSA_READ_SIZE_0 : TARSA_READ_SIZE_1);
            // The low half is the width and the high half the height: 0x01E00280 is 640 x 480, and
            // the scaled picture is written as 320 x 240.
            const std::uint32_t width = (size & 0xFFFF) / 2, height = (size >> 16) / 2;
            const std::uint32_t block = write_channel(3 + picture);
            regs_.put({{block, {0}, 1}, stride_field(block + tarsa::write_channel::stride, width)});
            put_size(regs_, block + tarsa::write_channel::size, width, height);
        }
    const auto size = [this](std::uint32_t offset, unsigned first) {
        // The register holds the last index, so one is added: 319 gives 320. It is read as a
        // signed number, so that a last index of -1 gives a size of 0 and not 1024.
        const std::int32_t last = arch::Field{first, 10}.signed_of(regs_.at(offset));
        return static_cast<std::uint32_t>(last + 1);
    };
    ProduceOutputs(size(TARSA_RGS_1 + 0x008, 0), size(TARSA_RGS_1 + 0x008, 16),
                   size(TARSA_RG_SIZE, 0), size(TARSA_RG_SIZE, 16));
}

/// Two cameras: the infrared picture is written back as it is scaled, for the next pass.
void RegsUpdate::ProducePairDma(const CamParams& infrared, const CamParams& color) {
    // Tiles are 16 pixels wide, so the width is rounded up: 636 becomes 640. This replaces the
    // size that ProduceDmaConfig has put for the second channel.
    const std::uint32_t width = (color.width + 15) / 16 * 16;
    regs_.at(TARSA_READ_SIZE_1) = color.height << 16 | width;
    // One row of tiles counts as a line. For 640 x 480 that is 30 rows, and the stride field gets
    // 640 / 8 = 80 units of 64, or 5120 bytes: 16 lines of 320.
    regs_.put({{tarsa::second_format, {0, 4}, 0xD},
               {tarsa::second_format, {7}, 1},
               {read_channel(1) + tarsa::read_channel::size, {0, 2}, 0},
               {read_channel(1) + tarsa::read_channel::size, {2, 12}, width},
               {read_channel(1) + tarsa::read_channel::size, {16, 14}, color.height >> 4 & 0xFFF},
               {read_channel(1) + tarsa::read_channel::stride, {6, 24}, width / 8}});

    const auto scaled = [this](std::uint32_t size) {
        // Rounds up to a multiple of 8: 1282 pixels at a scale of 0.4 are 512.8, which gives 520.
        // shift_.irScale has to be set before this runs.
        return arch::saturate<std::uint32_t>(std::ceil(shift_.irScale * size / 8) * 8);
    };
    const std::uint32_t line = scaled(infrared.sensorWidth), rows = scaled(infrared.sensorHeight);
    const PackedLines packed(line / 2);
    // Rounds the groups up, where PackedLines::of rounds down, so the last lines are written too.
    // A line of 520 takes 260 bytes, 16 of which share a stride of 4160; 392 rows then need 25
    // groups, not 24.
    put_size(regs_, write_channel(3) + tarsa::write_channel::size, packed.count * (line / 4),
             packed.count == 0 ? 0 : (rows + packed.count - 1) / packed.count);
    // Picture 3 is switched on whatever the output mask says. The enable and the tile bit of
    // picture 4, which ProduceOutputs may have set, are taken back.
    regs_.put({{write_channel(3), {0}, 1},
               stride_field(write_channel(3) + tarsa::write_channel::stride, packed.stride),
               {0x1A030, {0}, 0},
               {0x1A02C, {0}, 1},
               {TARSA_WRITE_ENABLES, {4}, 0}});
}

/// Nothing is matched: the second picture is only scaled, and written in tiles.
void RegsUpdate::ProduceScalingDma() {
    const std::uint32_t width = arch::saturate<std::uint32_t>(config_->depthWidth);
    const std::uint32_t height = arch::saturate<std::uint32_t>(config_->depthHeight);
    const std::uint32_t lastRow = arch::saturate<std::uint32_t>(config_->depthHeight - 1);
    const std::uint32_t lastColumn = arch::saturate<std::uint32_t>(config_->depthWidth - 1);
    // The picture lies on its side.
    regs_.put({{0x010, {0, 12}, lastRow},
               {0x010, {12, 12}, lastColumn},
               {0x00C, {0, 11}, lastRow},
               {0x00C, {11, 11}, lastColumn},
               {0x024, {0, 11}, 0},
               {0x024, {11, 11}, lastColumn},
               {0x014, {0, 30}, fixed(-32.0 / 45, 17)},
               {0x018, {0, 30}, fixed(-32.0 / 45, 17)},
               {0x01C, {0, 18}, fixed(1, 17)},
               {0x020, {0, 18}, fixed(1, 17)}},
              TARSA_SCALER_1);
    ProduceSoftTaps(TARSA_SCALER_1);
    regs_.at(TARSA_FILTER_0) |= 0x21000;
    regs_.at(TARSA_READ_SIZE_0) = 0;
    // Width and height are exchanged on purpose, here and in the channel's size below: a line in
    // memory is depthHeight pixels long.
    regs_.at(TARSA_READ_SIZE_1) = width << 16 | (height & 0xFFFF);
    // Clears the first channel's packing, stride and size, which ProduceDmaConfig has filled for
    // the raw picture. Its address at 0x10 stays.
    for (const std::uint32_t word : {0x0C, 0x14, 0x1C})
        regs_.at(read_channel(0) + word) = 0;
    regs_.put({{TARSA_SCALER_0, {29, 3}, 2},
               {TARSA_SCALER_0, {0}, 1},
               {TARSA_SCALER_1, {29, 3}, 1},
               {TARSA_SCALER_1, {0}, 0},
               {0x090A4, {28}, 0},
               {TARSA_FILTER_1, {17}, 0},
               {TARSA_FILTER_1, {12}, 1},
               {0x1B024, {0}, 0},
               {0x1B024, {2}, 1},
               {0x1B028, {0}, 1},
               {0x1B028, {2}, 0},
               {0x0003C, {0}, 0},
               {0x00040, {0}, 0},
               {read_channel(0), {0}, 0},
               {read_channel(1), {0}, 1}});
    put_size(regs_, read_channel(1) + tarsa::read_channel::size, height, width);

    // Only packed input of 10 bits is read with the sensor's stride. Anything else takes two bytes
    // a pixel, and as the picture lies on its side, 480 rows make a line of 960 bytes.
    const bool packed = packedInput_ && inputBits_ == 10;
    regs_.put({{tarsa::second_format, {0, 4}, packed ? 0x1u : 0xFu},
               {tarsa::second_format, {7}, 0},
               {read_channel(1) + tarsa::read_channel::packing, {8, 9}, packed ? 0x001u : 0x104u},
               stride_field(read_channel(1) + tarsa::read_channel::stride,
                            packed ? static_cast<std::uint32_t>(inputStride_) : 2 * height)});

    // As in ProducePairDma, a row of tiles is one line: a width of 640 gives a stride of 5120
    // bytes, and the height is counted in sixteens.
    const std::uint32_t tiles = (width + 15) / 16 * 16;
    regs_.put({{write_channel(4), {0}, 1},
               {write_channel(4) + 0x28, {0}, 1},
               {write_channel(4) + tarsa::write_channel::address, {6, 26}, 0x1E00000 >> 6},
               stride_field(write_channel(4) + tarsa::write_channel::stride, 8 * tiles),
               {write_channel(4) + tarsa::write_channel::size, {2, 12}, tiles},
               {write_channel(4) + tarsa::write_channel::size, {16, 14}, height >> 4},
               {0x1A030, {0}, 1},
               {0x1A02C, {0}, 0}});
    // Covers bits 0 to 5 and 8 to 10. In the first two words only bit 4 of them is left on, the
    // picture written here, so outputs enabled earlier don't run; the other two words lose them
    // all. Bits outside the mask are kept.
    constexpr std::uint32_t outputs = 0x73F;
    for (const std::uint32_t word : {0x1A07C, 0x1A000})
        regs_.at(word) = (regs_.at(word) & ~outputs) | 1 << 4;
    for (const std::uint32_t word : {0x1A080, 0x1A084})
        regs_.at(word) &= ~outputs;
}
