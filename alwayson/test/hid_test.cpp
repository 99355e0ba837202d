// The report descriptors, read as a host reads them (USB's Device Class Definition for HID, 6.2.2).

#include "alwayson/test/rig.h"
#include "chip/host/hub/hid_host.h"

namespace {

/// The bytes of each input report, its id included, by that id. Nothing for a malformed descriptor.
std::optional<std::map<int, std::size_t>> input_lengths(std::span<const std::byte> items) {
    enum Item {
        input = 0x80,
        collection = 0xa0,
        end_collection = 0xc0,
        size = 0x74,
        id = 0x84,
        count = 0x94
    };
    std::map<int, std::uint32_t> globals;
    std::map<int, std::size_t> bits;
    int depth = 0;
    while (!items.empty()) {
        const int prefix = std::to_integer<int>(items[0]), item = prefix & ~3;
        const std::size_t length = (1u << (prefix & 3)) / 2;
        if (length >= items.size()) return std::nullopt;
        globals[item] = chip::hub::unpack<std::uint32_t>(items.subspan(1, length));
        items = items.subspan(1 + length);
        depth += (item == collection) - (item == end_collection);
        if (depth < 0 || (item == input && depth == 0)) return std::nullopt;
        if (item == input) bits[static_cast<int>(globals[id])] += globals[size] * globals[count];
    }
    for (auto& [number, length] : bits)
        length = (length + 7) / 8 + (number != 0);
    return depth == 0 ? std::optional(bits) : std::nullopt;
}

TEST_F(StartedHub, DescriptorsTellTheLengthsOfTheReports) {
    hub.set("als", zeph::light::property::test_mode, true);
    hub.set("als", zeph::light::property::interval, 20'000);
    chip::hub::set_report(hub, "prox", zeph::proximity::feature::input_mask, std::uint8_t{0x1f});
    chip::hub::set_report(hub, "prox", zeph::proximity::feature::mode,
                          zeph::proximity::Mode::packet);
    using zeph::touch::Kind;
    board.touch->tap(1, 1);
    board.touch->tap(1, 1, zeph::touch::tap, Kind::third_gesture);
    board.touch->send(Kind::attention, {});
    board.touch->send(Kind::mode, {1});
    board.charger->report({1, 2, 3, 4, 5});
    hub.pass(50'000);

    const auto descriptor = [this](const char* name) {
        return hub.command(name, zeph::command::report_descriptor).reply;
    };
    for (const auto& [name, size] :
         {std::pair{"prox", 66u}, {"als", 20u}, {"ttw", 174u}, {"wireless_chrg", 24u}}) {
        std::map<int, std::size_t> published;
        for (const Heard& each : take(name))
            published[size == 20 ? 0 : std::to_integer<int>(each.payload.at(0))] =
                each.payload.size();
        EXPECT_EQ(descriptor(name).size(), size) << name;
        EXPECT_EQ(input_lengths(descriptor(name)), published) << name;
    }
    board.charger->is_silent = true;
    EXPECT_EQ(input_lengths(descriptor("wireless_chrg")),
              (std::map<int, std::size_t>{{1, 2}, {2, 2}}));
}

} // namespace
