#pragma once
// One engine's registers in one bank.

#include "camera/IspEngine/registers/blocks/statistics.h"
#include "chip/devices/isp/bank.h"

namespace chip::statistics {

using namespace ::isp::statistics;
using isp::get, isp::get_row;

/// In an engine's pixels; the ends lie behind the last.
struct Box {
    std::int32_t left = 0, top = 0, right = 0, bottom = 0;

    constexpr std::int32_t width() const { return std::max(right - left, 0); }
    constexpr std::int32_t height() const { return std::max(bottom - top, 0); }
    constexpr Box operator&(Box it) const {
        return {std::max(left, it.left), std::max(top, it.top), std::min(right, it.right),
                std::min(bottom, it.bottom)};
    }
    constexpr double quads() const { return width() * (height() / 4.0); }
};

/// get() works on this, with the fields of statistics_fields.h.
struct Settings {
    isp::Bank& bank;
    int unit;

    std::uint32_t base() const { return bases[unit]; }
    std::uint32_t read(std::uint32_t offset) const { return bank.read(base() + offset); }
    void write(std::uint32_t offset, std::uint32_t value) const {
        bank.write(base() + offset, value);
    }
    int table(TableId id) const { return static_cast<int>(id + unit * tables_of_an_engine); }

    std::int32_t whole(isp::Field<> field) const {
        return static_cast<std::int32_t>(get(*this, field));
    }
    /// For a field of 16 bits that has a sign.
    std::int32_t with_sign(isp::Field<> field) const {
        return static_cast<std::int16_t>(get(*this, field));
    }
    Box box(isp::Region it) const {
        return {whole(it.start.x), whole(it.start.y), whole(it.end.x), whole(it.end.y)};
    }
    /// The identifier of the channel at this place of the bank.
    static std::uint32_t channel_at(std::uint32_t offset) {
        return std::ranges::find(isp::map.channels, offset, &isp::Channel::offset)->id;
    }
    std::uint32_t output(std::uint32_t which) const { return channel_at(outputs(unit) + which); }
};

} // namespace chip::statistics
