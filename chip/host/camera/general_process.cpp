/*
 * Lays out lists and parameter blocks as flat bytes in which words near the front hold the offsets
 * of what follows. An offset is written just before its item is appended, when the end of the
 * bytes is the place where the item will start. The offsets count from the start of the same
 * bytes, so a finished block can be copied anywhere as a whole. The key point functions share one
 * layout of the output buffer, a result followed by points.
 */
#include "chip/host/camera/general_process.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace chip::general_process {

namespace {

// Copies the record's memory as it is, so only plain records without pointers or containers fit.
// The bytes may move as they grow, which is why callers keep indices into them and not addresses.
template <typename Record>
void append(Bytes& bytes, const Record& record) {
    const std::size_t end = bytes.size();
    bytes.resize(end + sizeof(record));
    std::memcpy(&bytes[end], &record, sizeof(record));
}

/// Has the word at `place` say where the bytes end now.
void point_at_end(Bytes& bytes, std::size_t place) {
    const auto end = static_cast<std::uint32_t>(bytes.size());
    std::memcpy(&bytes[place], &end, sizeof(end));
}

// The count comes first, then one offset for each item, then the items. With two items the offsets
// lie at 4 and 8, and the first item starts at 12.
template <typename Item>
Bytes list_of(std::span<const Item> items, auto append_item) {
    Bytes list;
    append(list, sCIspCmdChGeneralProcessListHeader{static_cast<std::uint32_t>(items.size())});
    // An empty list must be longer than its header, too.
    list.resize(4 + 4 * std::max<std::size_t>(items.size(), 1));
    for (std::size_t i = 0; i < items.size(); ++i) {
        point_at_end(list, 4 + 4 * i);
        append_item(list, items[i]);
    }
    return list;
}

} // namespace

// --- key points ----------------------------------------------------------------------------------

KeyConfig key_config(std::uint32_t width, std::uint32_t height, std::uint16_t threshold,
                     std::uint32_t most) {
    constexpr std::uint16_t margin = 4;
    KeyConfig config = {};
    config.usingKey = 1;
    config.inputWidth = width;
    config.inputHeight = height;
    config.inputFormat = CISP_INPUT_FORMAT_RAW8;
    sCIspGeneralProcessParamKey& key = config.key;
    key.bypassGlobLUT = key.nonMaxSuppress = 1;
    key.responseShift = 9;
    key.keyOutShift = 7;
    key.activeStartX = key.activeStartY = margin;
    // The division rounds down, and what is left over stays outside the tiles. With 5 tiles, a
    // width of 640 leaves 632 within the margins, so a tile is 126 wide and 2 columns go
    // unsearched.
    key.blockSizeX = static_cast<std::uint16_t>((width - 2 * margin) / KEY_TILES);
    key.blockSizeY = static_cast<std::uint16_t>((height - 2 * margin) / KEY_TILES);
    for (auto& row : key.responseMapThreshold)
        std::ranges::fill(row, threshold);
    key.keyOutMax = most;
    key.keyLineMax = 2047;
    return config;
}

Bytes operation_list(std::span<const Operation> operations) {
    return list_of(operations, [](Bytes& list, const Operation& it) {
        append(list,
               sCIspCmdChGeneralProcessOperation{.opId = it.id, .sizeOfConfig = sizeof(it.config)});
        append(list, it.config);
    });
}

Bytes action_list(std::span<const Action> actions) {
    return list_of(actions, [](Bytes& list, const Action& it) {
        append(list, sCIspCmdChGeneralProcessAction{
                         .opId = it.operation,
                         .nbrOfBuffer = static_cast<std::uint32_t>(it.slots.size())});
        for (const sCIspActionBuffer& slot : it.slots)
            append(list, sCIspCmdChGeneralProcessActionBufferList{slot});
    });
}

std::vector<sCIspActionBuffer> key_slots(sCIspActionBuffer input, std::uint32_t output,
                                         std::uint32_t offset, std::uint16_t most) {
    // Slots that are not named below stay zero.
    std::vector<sCIspActionBuffer> slots(GPISP_GC_PRIMITIVE_VELMO_RES_KEY_IO_BUFFER_ID_TOT);
    slots[RES_KEY_INPUT] = input;
    slots[RES_KEY_RESULT] = {output, offset, 64, 1, 64};
    // A point takes 4 bytes, so a row of 64 bytes holds 16, and the rows are rounded up: 100
    // points need 7. With the 64 bytes of the result that makes 512, the same as key_bytes(100).
    slots[RES_KEY_POINTS] = {output, offset + 64, 64, static_cast<std::uint16_t>((most + 15) / 16),
                             64};
    return slots;
}

KeyPoints key_points_in(std::span<const std::byte> output) {
    KeyPoints it;
    std::memcpy(&it.result, output.data(), sizeof(it.result));
    // With no points key_bytes gives 64, which is where they begin. The output must be at least
    // that long.
    const std::span words = output.subspan(key_bytes(0));
    // The count is the firmware's and is cut to what the output can hold: 512 bytes have room for
    // 112 points.
    it.points.resize(std::min<std::size_t>(it.result.keyCount, words.size() / 4));
    if (!it.points.empty()) std::memcpy(it.points.data(), words.data(), 4 * it.points.size());
    return it;
}

// --- warps ---------------------------------------------------------------------------------------

Matrix turn(double degrees, double x, double y) {
    // The matrix leads from output to input, so it turns the other way round from the picture. The
    // last column keeps the centre in place. At 90 degrees about the origin the output's (1, 0)
    // reads the input's (0, -1): what was above is now on the right.
    const double angle = degrees * std::numbers::pi / 180, c = std::cos(angle), s = std::sin(angle);
    return {float(c),  float(s), float(x - c * x - s * y),
            float(-s), float(c), float(y + s * x - c * y),
            0,         0,        1};
}

Warp& Warp::add(Rect input, Rect output, std::optional<Matrix> matrix, std::uint16_t slice_height) {
    // Rounded up, so that a last, shorter slice counts: a height of 100 makes 2 slices of 64.
    // Without a matrix there are none.
    const auto slices =
        static_cast<std::uint16_t>(matrix ? (output.height + slice_height - 1) / slice_height : 0);
    info.tiles[info.tileCount++] = {input.x,  input.y,     input.width,  input.height,
                                    output.x, output.y,    output.width, output.height,
                                    slices,   slice_height};
    // One copy for each slice. The tiles' matrices follow one another in the order of the calls,
    // and nothing else tells whose they are.
    if (matrix) matrices.insert(matrices.end(), slices, *matrix);
    return *this;
}

Bytes parameter_block(const Parameters& parameters) {
    Bytes block;
    append(block, sCIspGeneralProcessParamHeader{.totDescriptors = CISP_GENERAL_PROCESS_PARAM_TOT});
    append(block, std::uint32_t{0});
    const auto add = [&](eCIspGeneralProcessParam index, const auto& descriptor) {
        // The header's word for this index gets the offset. Descriptors that are left out never
        // get one written.
        point_at_end(block, offsetof(sCIspGeneralProcessParamHeader, offsets) + 4 * index);
        append(block, descriptor);
    };
    if (parameters.sensor) add(CISP_GENERAL_PROCESS_PARAM_SENSOR, *parameters.sensor);
    if (parameters.image) add(CISP_GENERAL_PROCESS_PARAM_IMAGE, *parameters.image);
    if (parameters.warp) {
        add(CISP_GENERAL_PROCESS_PARAM_STABILIZATION, parameters.warp->info);
        // The matrices have no offset of their own and must stay directly behind the tiles, before
        // any other descriptor.
        for (const Matrix& it : parameters.warp->matrices)
            append(block, it);
    }
    if (parameters.compression) add(CISP_GENERAL_PROCESS_PARAM_COMPRESS, *parameters.compression);
    return block;
}

} // namespace chip::general_process
