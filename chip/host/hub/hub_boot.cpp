#include "chip/host/hub/hub_boot.h"

#include <algorithm>

namespace chip::hub {

namespace patch = zeph::board::patch;

Boot Boot::repeatable(std::uint64_t number) {
    const auto next = [&number] {
        return number = number * 6364136223846793005 + 1442695040888963407;
    };
    Boot boot{.nonce = next(), .chip_id = next() | 1};
    std::ranges::generate(boot.entropy, [&] { return static_cast<std::uint8_t>(next() >> 56); });
    return boot;
}

bool Boot::apply(const std::function<bool(PatchTag, std::span<const std::byte>)>& set) const {
    const auto put = [&set](PatchTag tag, const auto& value) {
        return set(tag, std::as_bytes(std::span(&value, 1)));
    };
    return put(patch::entropy, entropy) && put(patch::nonce, nonce) &&
           put(patch::personalisation, chip_id) && put(patch::deliver_samples, deliver_samples) &&
           put(patch::accel_store_size, accel_store_size) && put(patch::may_idle, may_idle) &&
           put(patch::board_variant, board_variant) && put(patch::dram_copy, dram_copy) &&
           put(patch::i2c_allow_all, i2c_allow_all) && put(patch::barometer, barometer) &&
           put(patch::modem_present, modem_present) && put(patch::without_motion, without_motion) &&
           put(patch::audio_debug, audio_debug);
}

bool prepare_image(Coprocessor& coprocessor, std::uint64_t address, Boot boot) {
    const auto image = KorvoImage::find(coprocessor, address);
    if (!image) return false;
    const auto start = image->patch<std::uint64_t>(patch::dram_start);
    const auto end = image->patch<std::uint64_t>(patch::dram_end);
    if (!start || !end || *end <= *start) return false;

    const std::span<std::byte> segment = image->memory(*start, *end - *start);
    const SharedMemory copy = coprocessor.lend(segment.size());
    if (segment.empty() || !copy) return false;
    std::ranges::copy(segment, copy.data);
    std::ranges::fill(segment, std::byte{});
    boot.dram_copy = copy.address;
    return boot.apply([&](PatchTag tag, std::span<const std::byte> value) {
        return image->set_patch(tag, value);
    });
}

} // namespace chip::hub
