#include "camera/drivers/STAT/default_list.h"

#include "camera/IspEngine/registers/blocks/statistics.h"
#include "camera/IspEngine/registers/default_list.h"

namespace isp::statistics {

namespace {

template <int unit>
constexpr auto settings_of = [] {
    constexpr Section first = front(unit), second = back(unit);
    DefaultList<1024> list;
    for (const Range range : {Range{0x4, 0x2F8}, Range{0x9A8, 0xCD4}})
        list.registers(first, range.in(bases[unit]));
    for (const Range range : {Range{0x4004, 0x4890}, Range{0x60F0, 0x60F8}, Range{0x6170, 0x61BC}})
        list.registers(second, range.in(bases[unit]));
    return list;
}();

} // namespace

std::span<const _sRegActionPair> default_settings(int unit) {
    const auto& list = unit == 0 ? settings_of<0> : settings_of<1>;
    return std::span(list.pairs).first(list.count);
}

} // namespace isp::statistics
