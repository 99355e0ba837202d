#include "alwayson/OSPRY/services/OSPRYCobdExtension.h"
#include "alwayson/test/rig.h"
#include "chip/host/hub/hid_host.h"

namespace {

using namespace zeph::wireless;
using chip::hub::Bytes;
using chip::hub::pack;
using testing::ElementsAre;
using testing::SizeIs;

struct Charging : StartedHub {
    static constexpr char name[] = "wireless_chrg";

    std::vector<Bytes> reports(std::uint16_t type = zeph::report::event,
                               std::uint64_t microseconds = 10'000) {
        EXPECT_TRUE(hub.pass(microseconds)) << machine.stop_text();
        std::vector<Bytes> all;
        for (const Heard& each : take(name))
            if (each.header.type == type) all.push_back(each.payload);
        return all;
    }

    chip::hub::Charger& charger = *board.charger;
};

TEST_F(Charging, ReportsPassBothWays) {
    EXPECT_THAT(charger.received, ElementsAre(ElementsAre(0x83, 0, 0, 0, 0)));
    EXPECT_EQ(hub.get(name, zeph::property::vendor_id).reply, pack(charger.vendor));
    EXPECT_EQ(hub.get(name, zeph::property::product_id).reply, pack(charger.product));
    ASSERT_TRUE(chip::hub::set_report(hub, name, 2, 0x01020304));
    EXPECT_EQ(hub.command(name, zeph::command::get_report, pack('\2')).reply,
              pack('\2', 0x01020304));

    for (std::uint8_t i = 0; i < 3; ++i)
        charger.report({1, i});
    EXPECT_THAT(reports(), ElementsAre(pack('\1', '\0'), pack('\1', '\1'), pack('\1', '\2')));
    EXPECT_TRUE(io_report("TULO", "Input Report"));

    ASSERT_TRUE(hub.sleep());
    charger.report({1, 9});
    hub.pass(5000);
    ASSERT_THAT(hub.wake_requests(), SizeIs(1));
    EXPECT_EQ(hub.wake_requests()[0].value, 27u);
}

TEST_F(Charging, AChargerThatIsWrongSilentOrLateGivesErrors) {
    const auto get = [this] { return chip::hub::get_report(hub, name, 2).status; };
    for (const auto& [length, result] : {std::pair{0, OSPRY_ERR_UNSUPPORTED},
                                         {0xffff, OSPRY_ERR_OVERRUN},
                                         {228, OSPRY_ERR_OVERRUN},
                                         {227, OSPRY_OK}}) {
        charger.claimed_length = length;
        EXPECT_EQ(get(), result) << length;
    }
    charger.claimed_length = 0xffff;
    EXPECT_THAT(hub.shared_command(name, zeph::command::report_descriptor, {}, 0x10000).reply,
                SizeIs(50));
    EXPECT_EQ(hub.shared_command(name, zeph::command::set_report, Bytes(20'000), 16).status,
              OSPRY_ERR_OVERRUN);
    charger.claimed_length.reset();
    charger.status = 1;
    EXPECT_EQ(get(), OSPRY_ERR_DEVICE);
    EXPECT_EQ(chip::hub::set_report(hub, name, 2, 0).status, OSPRY_ERR_DEVICE);
    charger.status = 0;
    board.scripts[1].stall(true);
    EXPECT_EQ(get(), OSPRY_ERR_TIMEOUT);
    board.scripts[1].stall(false);

    charger.is_silent = true;
    EXPECT_EQ(hub.shared_command(name, zeph::command::report_descriptor, {}, 49).status,
              OSPRY_ERR_GENERAL);
    charger.report({1, 1});
    EXPECT_THAT(reports(), SizeIs(0));
    charger.is_silent = false;
    EXPECT_THAT(reports(zeph::report::event, 200'000), SizeIs(1));
}

TEST_F(Charging, SomeReportsAreCounted) {
    using Report = AnalyticsReport;
    hub.command(name, 30);
    const std::pair<Report, std::vector<int>> cases[] = {
        {{.kind = Report::flag, .event = 1}, {1, 66, 0}},
        {{.kind = Report::value, .event = 6, .amount = 5}, {2, 71, 5}},
        {{.kind = Report::sum, .event = 255, .amount = 6}, {3, 72, 6}},
        {{.kind = Report::Kind{3}, .event = 1}, {}},
        {{.event = 7}, {}},
        {{.event = 0}, {}},
        {{.event = 1, .is_for_host = 1}, {}}};
    for (const auto& [report, wanted] : cases) {
        ASSERT_TRUE(hub.set(name, inject_input, report));
        hub.pass(2000);
        const auto all = take(name);
        ASSERT_THAT(all, SizeIs(wanted.empty() ? 1 : 2));
        EXPECT_EQ(all.back().payload, pack(report));
        const auto entry = chip::hub::unpack<OSPRYCobdExtension::Entry>(all[0].payload);
        if (wanted.empty()) continue;
        EXPECT_THAT(wanted, ElementsAre(entry.kind, entry.id, +entry.value));
    }
    EXPECT_TRUE(hub.set(name, inject_input, Bytes(232)));
    EXPECT_EQ(hub.set(name, inject_input, Bytes(233)).status, OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_EQ(hub.set(name, transaction_logging, true).status, OSPRY_ERR_BAD_ARGUMENT);
}

TEST_F(Charging, TransactionsCanBeLogged) {
    hub.set(name, transaction_logging, 1);
    chip::hub::set_report(hub, name, 2, Bytes(120, std::byte{0xab}));
    std::vector<std::string> lines;
    for (const Bytes& payload : reports(log_line))
        lines.emplace_back(reinterpret_cast<const char*>(&payload.at(1)));
    const auto data = [](std::string line, int count) {
        while (count--)
            line += " AB";
        return line;
    };
    EXPECT_THAT(lines, ElementsAre("[0000][I2CWriteReg] F1 00", "[0001][I2C   Write] 3F 03 02",
                                   "[0002][I2C   Write] 78 00", data("[0003][I2C   Write]", 50),
                                   data("[0004][I2CWriteCon]", 50), data("[0005][I2CWriteCon]", 20),
                                   "[0006][I2C    Read] 00"));
}

} // namespace
