#include "chip/host/korvo_image.h"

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
            return KorvoImage(coprocessor, address, header);
    }
    return std::nullopt;
}

std::string_view KorvoImage::text(std::uint32_t offset) const {
    const auto bytes = coprocessor_->memory(address_ + offset, longest_text);
    const std::string_view whole(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return whole.substr(0, whole.find('\0'));
}

std::span<std::byte> KorvoImage::find(PatchTag tag) const {
    auto rest = coprocessor_->memory(address_ + header_.patches, header_.patches_size);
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

bool KorvoImage::set_patch(PatchTag tag, std::uint64_t value) const {
    const auto place = find(tag);
    const auto size = std::min(place.size(), sizeof value);
    if (size == 0 || (size < sizeof value && value >> 8 * size != 0)) return false;
    std::memset(place.data(), 0, place.size());
    std::memcpy(place.data(), &value, size);
    return true;
}

} // namespace chip
