#include "camera/drivers/NVSTORAGE/CNVStorageSerialNumber.h"

#include "pellum/memory/stored_data.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::size_t serial_section_size = 30;
constexpr std::int32_t first_year = 2010;

} // namespace

std::int32_t CNVStorageSerialNumber::Format() const {
    return Data().size() >= serial_section_size && Data()[0] <= 4 ? Data()[0] : 0;
}

std::uint32_t CNVStorageSerialNumber::Validate(eProtectionType protection) {
    return CNVStorageSection::Validate(protection) != 0 && Format() != 0;
}

const char* CNVStorageSerialNumber::GetSerialNumString() {
    if (Format() < 2) return nullptr;
    const auto number = Data().subspan(13, 11);
    std::ranges::fill(serial_, '0');
    if (stringDecodeBase34(number.data(), number.size(), serial_, sizeof(serial_)) < 0)
        return nullptr;
    serial_[sizeof(serial_) - 1] = '\0';
    return serial_;
}

/// The serial number's digits, the most significant first.
std::int32_t CNVStorageSerialNumber::Digits(std::size_t position, std::size_t count) const {
    std::int32_t number = 0;
    for (const char digit : std::span(serial_).subspan(position, count))
        number = number * 34 +
                 static_cast<std::int32_t>(std::strchr(base34_digits, digit) - base34_digits);
    return number;
}

std::int32_t CNVStorageSerialNumber::GetModuleID() {
    if (Format() == 1) return Number(21, 3);
    return GetSerialNumString() != nullptr ? Digits(7, 4) : -1;
}

std::uint32_t CNVStorageSerialNumber::GetDate(stDate* date) {
    const auto fill = [date](std::int32_t year, std::int32_t week, std::int32_t day) {
        *date = {static_cast<std::uint16_t>(first_year + year), static_cast<std::uint8_t>(week),
                 static_cast<std::uint8_t>(day)};
        return 1u;
    };
    if (Format() == 1) return fill(Number(18) & 0x0F, Number(19) & 0x3F, Number(20) & 0x07);
    *date = {};
    return GetSerialNumString() != nullptr ? fill(Digits(3, 1), Digits(4, 2), Digits(6, 1)) : 0;
}

std::uint32_t CNVStorageSerialNumber::GetModuleConfig(stModuleConfig* config) const {
    if (Format() == 0) return 0;
    const auto data = Data();
    const auto upper = [data](std::size_t at) { return static_cast<std::uint8_t>(data[at] >> 4); };
    *config = {.item0 = data[1],
               .integrator = data[2],
               .lens = upper(3),
               .item3 = upper(7),
               .irFilter = upper(4),
               .item5 = upper(6),
               .cameraBuild = data[Format() == 1 ? 16 : 11],
               .item7 = data[26],
               .item8 = data[27]};
    return 1;
}
