#include "camera/drivers/SENSOR/family/HostSequence.h"

#include "camera/drivers/SENSOR/family/Nvm.h"

#include <new>

namespace imx {

bool HostSequence::Take(std::span<const std::uint8_t> blob, const SequenceEndings& endings) {
    constexpr std::size_t header = 32, entry = 3;
    const Nvm bytes(blob);
    std::size_t entries = 0;
    for (unsigned section = 0; section < sections; ++section)
        entries += static_cast<std::size_t>(bytes.little(4 * (section + 1), 4)) / entry;
    if (blob.size() < header || entries * entry > blob.size() - header) return false;
    HeapArray<unsigned short> pairs(2 * (entries + sections), std::nothrow);
    if (!pairs) return false;

    unsigned short* to = pairs.get();
    std::size_t from = header;
    for (unsigned section = 0; section < sections; ++section) {
        const auto count = static_cast<std::size_t>(bytes.little(4 * (section + 1), 4)) / entry;
        const unsigned short* const first = to;
        for (std::size_t i = 0; i < count; ++i, from += entry) {
            *to++ = bytes.be16(from);
            *to++ = bytes[from + 2];
        }
        const bool isEnded = count != 0 && to[-2] == endings.reg;
        if (!isEnded && (count != 0 || section != last)) {
            *to++ = endings.reg;
            *to++ = endings.commands[section];
        }
        lists_[section] = {first, static_cast<std::size_t>(to - first) / 2};
    }
    pairs_ = std::move(pairs);
    return true;
}

} // namespace imx
