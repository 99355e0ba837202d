#include "camera/filters/PDE/ReferenceFrames.h"

#include "camera/drivers/PDE/reference_container.h"

#include <algorithm>
#include <cmath>
#include <cstring>

const ReferenceFrames::Reference* ReferenceFrames::Load(std::uint32_t dataType,
                                                        std::span<const std::byte> file) {
#pragma pack(push, 4)
    struct {
        std::uint32_t index, mode;
        double temperature;
        std::uint32_t fmt;
    } trailer;
#pragma pack(pop)
    static_assert(sizeof(trailer) == 20);
    if (file.size() < sizeof(trailer)) return nullptr;
    std::memcpy(&trailer, file.last(sizeof(trailer)).data(), sizeof(trailer));
    if (trailer.index >= CPDEPROC_TARSA_MAX_RFC_REFS || trailer.mode >= references_.size())
        return nullptr;
    Reference& reference = references_[trailer.mode][trailer.index];
    if (unpacked_ == &reference) Forget();
    reference = {dataType, file.first(file.size() - sizeof(trailer)), trailer.fmt,
                 static_cast<std::uint8_t>(trailer.index), static_cast<float>(trailer.temperature)};
    return &reference;
}

const ReferenceFrames::Reference* ReferenceFrames::Select(std::size_t mode,
                                                          float temperature) const {
    if (mode >= references_.size()) return nullptr;
    const Reference* nearest = nullptr;
    float distance = HUGE_VALF;
    for (const Reference& reference : references_[mode]) {
        const float off = std::fabs(reference.temperature - temperature);
        if (reference.data.empty() || !(off <= distance)) continue;
        nearest = &reference;
        distance = off;
    }
    return nearest;
}

std::size_t ReferenceFrames::Count(std::size_t mode) const {
    return static_cast<std::size_t>(std::ranges::count_if(
        references_[mode], [](const Reference& reference) { return !reference.data.empty(); }));
}

bool ReferenceFrames::IsEmpty() const {
    for (std::size_t mode = 0; mode < references_.size(); ++mode)
        if (Count(mode) != 0) return false;
    return true;
}

ReferenceFrames::Picture ReferenceFrames::Unpack(const Reference& reference) {
    const std::span<const std::byte> data = reference.data;
    if (unpacked_ == &reference) return {room_.first(unpackedSize_), 0};
    Forget();
    const int result = DecodeLZ4(data.data(), static_cast<unsigned>(data.size()), room_.data(),
                                 static_cast<int>(room_.size()));
    if (result > 0) {
        unpacked_ = &reference;
        unpackedSize_ = static_cast<std::size_t>(result);
        return {room_.first(unpackedSize_), result};
    }
    // One that isn't packed is used where it is, behind its signature.
    if (result != LZ4_NO_CONTAINER || data.size() < reference_prefix_size) return {{}, result};
    const bool prefix = has_reference_prefix(data.data(), data.size());
    return {data.subspan(prefix ? reference_prefix_size : 0), result};
}
