#include "camera/drivers/NVSTORAGE/VIRTUAL/CNVStorageSection.h"

#include "pellum/memory/stored_data.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstring>

namespace {

using Bytes = std::span<std::uint8_t>;

template <typename Word>
Word load(Bytes bytes) {
    Word word;
    std::memcpy(&word, bytes.data(), sizeof(word));
    return word;
}

bool all_are(Bytes bytes, std::uint8_t value) {
    return std::ranges::all_of(bytes, [value](std::uint8_t byte) { return byte == value; });
}

/// The checksum covers the contents, the code both.
template <typename Crc, typename Ecc, auto check, auto fix>
bool sound(Bytes section) {
    constexpr std::size_t protection = sizeof(Crc) + sizeof(Ecc);
    if (section.size() <= protection || all_are(section.last(protection), 0xFF)) return false;
    const auto matches = [section] {
        return static_cast<Crc>(CRC32(section.data(), section.size() - protection)) ==
               load<Crc>(section.last(protection));
    };
    if (matches()) return true;
    if (all_are(section, 0)) return false;

    const Bytes covered = section.first(section.size() - sizeof(Ecc));
    Ecc code = load<Ecc>(section.last(sizeof(Ecc)));
    const std::int32_t wrong = check(covered.data(), covered.size(), code);
    if (wrong <= 0) return false;
    fix(covered.data(), covered.size(), &code, wrong);
    if (matches()) return true;
    // The code has named a bit that wasn't the wrong one: flipping it again undoes the repair.
    fix(covered.data(), covered.size(), &code, wrong);
    return false;
}

bool is_sound(Bytes section, CNVStorageSection::eProtectionType protection) {
    switch (protection) {
    case CNVStorageSection::PROTECTION_NONE:
        return true;
    case CNVStorageSection::PROTECTION_CRC8_ECC8:
        return sound<std::uint8_t, std::uint8_t, eccCheck8, eccFix8>(section);
    case CNVStorageSection::PROTECTION_CRC32_ECC16:
        return sound<std::uint32_t, std::uint16_t, eccCheck16, eccFix16>(section);
    }
    return false;
}

} // namespace

CNVStorageSection::CNVStorageSection(const char* name, CObject* parent, const std::uint8_t* data,
                                     std::uint32_t size, eProtectionType protection,
                                     std::uint32_t bankCount)
    : CNVStorage(name, parent, 0ul), capacity_(bankCount),
      banks_(bankCount, "_data_storage != NULL"), protection_(protection) {
    if (data != nullptr && Init(size) != 0) std::copy_n(data, size, GetDataPointer());
}

int CNVStorageSection::Info() const {
    const PellumPrinter print = Outputter();
    CDeviceDriver::Info();
    print("  Class: CNVStorageSection\n");
    print("   Bank Size       = %d\n", size_);
    print("   Bank Count      = %d\n", allocated_);
    print("   Current Bank    = %d\n", current_);
    return print("   Protection Type = %d\n", protection_);
}

int CNVStorageSection::Reset() {
    for (std::uint32_t bank = 0; bank < capacity_; ++bank)
        banks_[bank] = {};
    size_ = allocated_ = current_ = 0;
    return 0;
}

std::uint32_t CNVStorageSection::Init(std::uint32_t size) {
    if (size == 0 || allocated_ != 0) return 0;
    size_ = size;
    return CNVStorageSection::SetBank(0);
}

std::uint32_t CNVStorageSection::SetBank(std::uint32_t bank) {
    if (bank >= capacity_) return 0;
    current_ = bank;
    if (banks_[bank]) return 1;
    banks_[bank] = {size_, std::nothrow};
    if (!banks_[bank]) return 0;
    ++allocated_;
    return 1;
}

std::span<std::uint8_t> CNVStorageSection::Part(int offset, std::uint32_t length) const {
    const bool fits = offset >= 0 && std::uint64_t{length} + offset <= Data().size();
    return fits ? Data().subspan(offset, length) : Bytes();
}

std::uint32_t CNVStorageSection::Read(int offset, std::uint8_t* buffer, std::uint32_t length) {
    const Bytes part = Part(offset, length);
    if (buffer == nullptr || part.empty()) return 0;
    std::ranges::copy(part, buffer);
    return 1;
}

std::uint32_t CNVStorageSection::Write(int offset, const std::uint8_t* data, std::uint32_t length) {
    const Bytes part = Part(offset, length);
    if (data == nullptr || part.empty()) return 0;
    std::copy_n(data, length, part.begin());
    return 1;
}

std::uint32_t CNVStorageSection::Validate(eProtectionType protection) {
    const bool valid = is_sound(Data(), protection);
    PELLUM_MESSAGE(debugLevel_, "%s: Checksum validation result: %s", NameGet(),
                   valid ? "PASS" : "FAIL");
    return valid;
}

std::int32_t CNVStorageSection::Number(std::size_t offset, std::size_t bytes) const {
    if (offset + bytes > Data().size()) return -1;
    std::int32_t number = 0;
    std::memcpy(&number, &Data()[offset], bytes);
    return number;
}
