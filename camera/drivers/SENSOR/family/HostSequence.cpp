#include "camera/drivers/SENSOR/family/HostSequence.h"

#include "camera/drivers/SENSOR/family/Nvm.h"

#include <new>

namespace imx {

bool HostSequence::Take(std::span<const std::uint8_t> blob, std::size_t spare) {
    constexpr std::size_t header = 32, entry = 3;
    const Nvm bytes(blob);
    std::array<List, sections> lists = {};
    std::size_t writes = 0, room = 0;
    for (std::size_t section = 0; section < sections; ++section) {
        const auto count = static_cast<std::size_t>(bytes.little(4 * (section + 1), 4)) / entry;
        lists[section] = {room, count};
        writes += count;
        room += count + spare;
    }
    if (blob.size() < header || writes * entry > blob.size() - header) return false;
    HeapArray<unsigned short> pairs(2 * room, std::nothrow);
    if (!pairs) return false;

    std::size_t from = header;
    for (const List& list : lists)
        for (std::size_t i = list.first; i < list.first + list.count; ++i, from += entry) {
            pairs[2 * i] = bytes.be16(from);
            pairs[2 * i + 1] = bytes[from + 2];
        }
    lists_ = lists;
    pairs_ = std::move(pairs);
    return true;
}

bool HostSequence::EndsWith(Section section, std::uint16_t reg) const {
    const PairList list = Get(section);
    return list.count != 0 && list.pairs[2 * list.count - 2] == reg;
}

void HostSequence::Add(Section section, Script writes) {
    List& list = lists_[section];
    for (const Write& write : writes) {
        const std::size_t at = 2 * (list.first + list.count++);
        pairs_[at] = write.address;
        pairs_[at + 1] = write.byte(0);
    }
}

} // namespace imx
