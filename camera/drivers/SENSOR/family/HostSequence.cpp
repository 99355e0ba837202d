/*
 * Unpacks a blob of three-byte writes into the 16-bit pairs that a register transfer takes. Take
 * lays the three sections out in one array, each with spare places behind it. EndsWith, Drop and
 * Add then change a section's end in place, without moving the others.
 */
#include "camera/drivers/SENSOR/family/HostSequence.h"

#include "camera/drivers/SENSOR/family/Nvm.h"

#include <new>

namespace imx {

bool HostSequence::Take(std::span<const std::uint8_t> blob, std::size_t spare, bool aligned) {
    constexpr std::size_t header = 32, entry = 3;
    const Nvm bytes(blob);
    std::array<List, sections> lists = {};
    std::array<std::size_t, sections> begins = {};
    std::size_t end = header, room = 0;
    for (std::size_t section = 0; section < sections; ++section) {
        const auto size = static_cast<std::size_t>(bytes.little(4 * (section + 1), 4));
        const std::size_t count = size / entry;
        // With 5 writes in the first section and 2 spare, the second starts at pair 7.
        lists[section] = {room, count};
        begins[section] = end;
        // A size of 10 holds 3 whole writes; the next section begins 10 bytes on if aligned,
        // otherwise 9.
        end += aligned ? size : count * entry;
        room += count + spare;
    }
    if (end > blob.size()) return false;
    HeapArray<unsigned short> pairs(2 * room, std::nothrow);
    if (!pairs) return false;

    for (std::size_t section = 0; section < sections; ++section)
        for (std::size_t i = 0; i < lists[section].count; ++i) {
            const std::size_t from = begins[section] + i * entry,
                              to = 2 * (lists[section].first + i);
            pairs[to] = bytes.be16(from);
            pairs[to + 1] = bytes[from + 2];
        }
    // Members change only from here on, so a failed Take leaves the earlier sequence intact.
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
        // There is no check here: more writes than the spare and dropped places would run into the
        // next section. Each write must be one byte, as just byte(0) is kept.
        const std::size_t at = 2 * (list.first + list.count++);
        pairs_[at] = write.address;
        pairs_[at + 1] = write.byte(0);
    }
}

} // namespace imx
