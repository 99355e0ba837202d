#include "chip/host/korvo/korvo_image.h"

#include <algorithm>
#include <cstring>

namespace chip {

namespace {

constexpr std::array mark = {'u', 'u', 'i', 'd'};
constexpr std::uint32_t supported_version = 4;

// The header follows the second page's first vectors; images have pages of 4 or of 16 KiB.
constexpr std::uint64_t places[] = {0x1204, 0x4204};

constexpr std::size_t longest_text = 256;

struct PatchHead {
    std::uint32_t tag;
    std::uint32_t length;
};

} // namespace

std::optional<KorvoImage> KorvoImage::find(Coprocessor& coprocessor, std::uint64_t address) {
    for (const auto place : places) {
        const auto bytes = coprocessor.memory(address + place, sizeof(Header));
        if (bytes.empty()) continue;
        Header header;
        std::memcpy(&header, bytes.data(), sizeof header);
        if (header.mark == mark && header.version == supported_version)
            return KorvoImage(coprocessor, address, place, header);
    }
    return std::nullopt;
}

std::span<std::byte> KorvoImage::memory(std::uint64_t offset, std::size_t size) const {
    const bool apart = header_.data_address != 0 && offset >= header_.data;
    return coprocessor_->memory(
        apart ? header_.data_address + (offset - header_.data) : address_ + offset, size);
}

bool KorvoImage::place_data(std::uint64_t address, std::uint64_t size) {
    // The loader's patches go along: the firmware leaves them as it finds them.
    const auto patches = memory(header_.patches, header_.patches_size);
    const auto target =
        coprocessor_->memory(address + header_.patches - header_.data, patches.size());
    if (patches.empty() || target.empty()) return false;
    std::ranges::copy(patches, target.begin());

    header_.data_address = address;
    std::memcpy(memory(place_, sizeof header_).data(), &header_, sizeof header_);
    return set_patch("DSRL", 1) && set_patch("DSCL", size);
}

std::string_view KorvoImage::text(std::uint32_t offset) const {
    const auto bytes = memory(offset, longest_text);
    const std::string_view whole(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return whole.substr(0, whole.find('\0'));
}

std::span<std::byte> KorvoImage::find(PatchTag tag) const {
    auto rest = memory(header_.patches, header_.patches_size);
    while (rest.size() >= sizeof(PatchHead)) {
        PatchHead head;
        std::memcpy(&head, rest.data(), sizeof head);
        rest = rest.subspan(sizeof head);
        if (head.length > rest.size()) break;
        if (head.tag == tag.value) return rest.first(head.length);
        rest = rest.subspan(head.length);
    }
    return {};
}

std::uint64_t KorvoImage::load(std::span<const std::byte> place) {
    std::uint64_t value = 0;
    std::memcpy(&value, place.data(), std::min(place.size(), sizeof value));
    return value;
}

bool KorvoImage::set_patch(PatchTag tag, std::span<const std::byte> value) const {
    const auto place = find(tag);
    if (place.empty() || place.size() < value.size()) return false;
    std::memset(place.data(), 0, place.size());
    std::memcpy(place.data(), value.data(), value.size());
    return true;
}

bool KorvoImage::set_patch(PatchTag tag, std::uint64_t value) const {
    const auto place = find(tag);
    const auto size = std::min(place.size(), sizeof value);
    if (size == 0 || (size < sizeof value && value >> 8 * size != 0)) return false;
    std::memset(place.data(), 0, place.size());
    std::memcpy(place.data(), &value, size);
    return true;
}

} // namespace chip
