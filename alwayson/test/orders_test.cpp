// Whatever a host orders, and whichever transfer a bus loses: all that clients want goes on, the
// host can sleep, and what nobody wants is off. ORDERS_STORIES and ORDERS_SEED choose the stories,
// ORDERS_STORY tells one again, as a failure has printed it:
//
//     set accel 22 0 100000    property 22 of "accel", with 100000 from its byte 0 on
//     set accel 22 0 7 5       likewise with 7, in data of 5 bytes
//     lose 87                  behind 87 transfers on I2C, a chip misses one
//     delay 87                 behind 87 on SPI, one ends too late for whoever waits for it

#include "alwayson/test/busy_hub.h"

#include <sstream>

namespace {

using namespace chip::hub;
namespace property = zeph::property;
namespace motion = zeph::motion;

// --- what clients want --------------------------------------------------------------------------

struct Wish {
    const char* service;
    std::uint32_t interval;
};
constexpr Wish wishes[] = {{"accel", 10'000},     {"gyro", 10'000}, {"compass", 20'000},
                           {"pressure", 40'000},  {"als", 200'000}, {"devmotion", 20'000},
                           {"devmotion6", 10'000}};

/// What the hub mustn't be blamed for: it does what it is told.
struct Explained {
    const char* order;  ///< its beginning
    const char* effect; ///< the complaint's beginning
    const char* reason;
    bool lasts = false; ///< also when the service has begun anew
};
constexpr Explained explained_effects[] = {
    {"close client 0", "ping-pong client", "it has the same id"},
    {"report prox 65 0 2", "prox", "no channel takes part in its scans", true},
    {"report prox 80 ", "prox", "the host may switch it off"},
    {"report prox 81 0 ", "prox", "the host may mask its reports", true},
    {"report prox 182 ", "prox", "what it tells is overridden", true},
    {"set accel 9 ", "accel", "its motion detector sends samples of its own", true},
    {"set accel 85 ", "accel", "likewise", true},
    {"set baseband 66 ", "baseband", "the host may choose its line's rate", true},
    {"set baseband 213 ", "baseband", "and how long the modem may take to wake up", true},
    {"set baseband 209 ", "baseband", "the host may close the line"},
    {"motion vqa 3 ", "early wake by vqa", "an alarm wakes the host"},
    {"motion vqa 6 ", "vqa", "activities and steps may be switched off"},
    {"motion vqa 19 ", "vqa", "a simulated activity never changes"},
};

/// Properties by which a client chooses how often its service reports.
constexpr std::uint32_t rates[] = {property::interval, property::latency, property::only_when_due,
                                   property::client_test};

struct Device : BusyHub {
    using BusyHub::BusyHub;

    void begin_all();
    /// A second in which something happens to each sensor.
    void watch();
    void sleep_and_wake();
    /// Sees that all goes on, stops when nobody wants it any more, and starts again.
    void look(const chip::Story& story);
    /// Unless an order explains it.
    void complain(const std::string& what, const std::string& how);

    chip::Sight* sight = nullptr;
    std::string when = "at first";
    std::vector<std::string> obeyed; ///< the orders that have been answered with success
    std::deque<PingPongClient> others{{machine, hub, "accel", 7}, {machine, hub, "accel", 8}};
};

void Device::complain(const std::string& what, const std::string& how) {
    const bool isAnew = when.ends_with("again");
    const auto explains = [&](const std::string& order) {
        for (const std::uint32_t id : rates)
            if (!isAnew && order.starts_with("set " + what + " " + std::to_string(id) + " "))
                return true;
        return std::ranges::any_of(explained_effects, [&](const Explained& row) {
            return (row.lasts || !isAnew) && order.starts_with(row.order) &&
                   what.starts_with(row.effect);
        });
    };
    if (std::ranges::any_of(obeyed, explains)) return;
    sight->note(what + ", " + when, how);
}

void Device::begin_all() {
    // A host that is refused tries again.
    const auto insist = [](const auto& order) { return order() || order(); };
    for (const auto& [service, interval] : wishes)
        insist([&] { return hub.set(service, property::interval, interval); });
    insist([&] { return set_proximity(zeph::proximity::Mode::active); });
    follow_walks(1);
    batch(100);
    enable_modem_link(1);
    enable_touch_link(1);
    listen(true);
    run(audio::node::low_power_chain, 1);
    open_client(true);
}

void Device::watch() {
    const double start = now();
    heard.clear();
    world.turn(start + 0.2, 0.2, chip::x_axis, 60);
    world.turn(start + 0.6, 0.2, chip::x_axis, -60);
    world.nearest_object.set(start + 0.1, {0.03, 0.88});
    world.nearest_object.set(start + 0.6, {2, 0.18});
    pass_until(start + 0.3);
    board.touch->tap(10'000, 10'000);
    board.charger->report({1, 2, 3, 4, 5});
    hub.command("baseband", zeph::modem::read_echo);
    hub.command("baseband", zeph::modem::send_echo, pack(std::uint16_t{0x201}));
    pass_until(start + 1);

    std::map<std::string, int> counts;
    for (const Heard& each : heard)
        ++counts[each.service];
    for (const auto& [service, interval] : wishes) {
        const double wanted = 1e6 / interval;
        if (std::fabs(counts[service] - wanted) > 2 + wanted / 20)
            complain(service, std::to_string(counts[service]) + " reports a second");
    }
    for (const char* const service : {"prox", "ttw", "wireless_chrg", "zeph-audio", "vqa"})
        if (counts[service] == 0) complain(service, "silent");
    if (!hub.command("baseband", zeph::modem::read_echo)) complain("baseband", "no echo");
    const auto latest = client.latest();
    if (!latest || now() - 1e-6 * static_cast<double>(latest->value) > 0.025)
        complain("ping-pong client", "no new sample");
    // The camera looks at its projector's temperature there.
    if (!hub.command("i2c", 32, pack(0u, '\0', zeph::board::companion_address, '\0', '\0', '\2')))
        complain("companion chip", "closed");
}

void Device::sleep_and_wake() {
    hub.pass(33'000); // some samples wait for their doorbell
    if (!hub.sleep()) complain("sleep", "refused");
    hub.pass(300'000);
    for (const HubHost::Doorbell& doorbell : hub.wake_requests())
        complain(std::string("early wake by ") + hub.endpoint(doorbell.endpoint).name,
                 "with " + std::to_string(doorbell.value));
    board.touch->tap(10'000, 10'000);
    hub.pass(50'000);
    if (hub.wake_requests().empty()) complain("sleep", "goes on after a tap");
    if (!hub.wake()) complain("sleep", "has no end");
}

void Device::look(const chip::Story& story) {
    // Two runs with the same complaint would agree, so one without a story has names of its own.
    const std::string run = story.empty() ? "without a story, " : "";
    when = run + "at work";
    watch();
    sleep_and_wake();
    end_all();
    hub.pass(200'000);
    see_rest(*sight);
    when = run + "at work again";
    begin_all();
    hub.pass(500'000);
    watch();
}

// --- orders -------------------------------------------------------------------------------------

/// A property, or a report of the services that speak in HID reports.
struct Setting {
    std::string kind, service;
    std::uint32_t id = 0;

    Response read(HubHost& hub) const {
        return kind == "report" ? get_report(hub, service, static_cast<std::uint8_t>(id))
                                : hub.get(service, id);
    }
    Response write(HubHost& hub, const Bytes& value) const {
        return kind == "report" ? set_report(hub, service, static_cast<std::uint8_t>(id), value)
                                : hub.set(service, id, value);
    }
};

/// They silence a sensor, as they should. Histories have them.
constexpr std::uint32_t spared[] = {property::power_off, property::locked, property::test_mode};

/// All that can be read, but for those of the audio service: they are plain values, its states too.
std::vector<Setting> settings_of(HubHost& hub) {
    std::vector<Setting> found;
    for (const Service& service : hub.services())
        for (const char* const kind : {"set", "report"})
            for (std::uint32_t id = 0; id < 256; ++id) {
                const Setting setting{kind, service.name, id};
                if (service.name != AudioHost::audio_service && setting.read(hub))
                    found.push_back(setting);
            }
    return found;
}

/// As the rest of a step says. There may be room for only a part of the number.
Bytes edit(Bytes data, std::istream& words) {
    std::size_t place = 0, length = 0;
    std::uint32_t number = 0;
    words >> place >> number;
    if (place < data.size())
        std::memcpy(&data[place], &number, std::min(sizeof number, data.size() - place));
    if (words >> length) data.resize(length);
    return data;
}

Response change(Device& it, const Setting& setting, std::istream& words) {
    const Response before = setting.read(it.hub);
    const Bytes wanted = edit(before ? before.reply : Bytes(12), words);
    const Response answer = setting.write(it.hub, wanted);
    if (!answer && wanted != before.reply && setting.read(it.hub).reply == wanted)
        it.complain(setting.service + " " + std::to_string(setting.id), "refused, and done");
    return answer;
}

/// The words are a kind, whom it goes to, a number there, and then what edit() reads.
Response tell(Device& it, const std::string& step) {
    std::istringstream words(step);
    std::string kind, service;
    std::uint32_t id = 0;
    words >> kind >> service >> id;
    if (kind == "open") return it.others.at(id).open(34);
    if (kind == "close") return it.others.at(id).close();
    if (kind == "command")
        return it.hub.command(service, static_cast<std::uint16_t>(id), edit(Bytes(12), words));
    if (kind != "motion") return change(it, {kind, service, id}, words);
    Bytes command(std::max<std::size_t>(motion::command_sizes.at(id), 1));
    command[0] = static_cast<std::byte>(id);
    return it.hub.command(service, motion::service_command, edit(command, words));
}

/// Half of them change settings that there are.
chip::Story invent(std::mt19937& random, const std::vector<Setting>& settings) {
    const auto below = [&](std::size_t limit) { return random() % limit; };
    const auto one_of = [&](const auto& choices) { return choices[below(std::size(choices))]; };
    constexpr std::size_t places[] = {0, 0, 0, 0, 1, 2, 3, 4, 8, 12, 16, 20, 40};
    constexpr std::uint32_t numbers[] = {0,         1,          2,          3,          5,
                                         16,        100,        1000,       20'000,     100'000,
                                         1'000'000, 0x7fffffff, 0x80000000, 0xffffffff, 0x3f800000};
    chip::Story story;
    for (std::size_t length = 8 + below(9); story.size() < length;) {
        Setting order = one_of(settings);
        const std::size_t kind = below(12);
        if (kind == 0)
            order = {below(2) ? "open" : "close", "client", static_cast<std::uint32_t>(below(2))};
        else if (kind == 1)
            order = {"command", order.service, static_cast<std::uint32_t>(32 + below(32))};
        else if (kind == 2)
            order = {"set", order.service, static_cast<std::uint32_t>(below(256))};
        else if (kind < 6)
            order = {"motion", "vqa", static_cast<std::uint32_t>(1 + below(37))};
        // The app's commands are tests, which stop the hub, suspend services and hold it up.
        if ((order.kind == "command" && order.service == "OSPRYApp") ||
            (order.kind == "set" && std::ranges::count(spared, order.id) != 0))
            continue;
        std::ostringstream step;
        step << order.kind << " " << order.service << " " << order.id << " " << one_of(places)
             << " " << one_of(numbers);
        if (below(8) == 0) step << " " << below(40);
        story.push_back(step.str());
    }
    return story;
}

/// Boards differ in their motion sensors, compass and barometer.
enum class Chips { usual, others };

struct HubOrders : testing::TestWithParam<Chips> {
    static Board::Settings fitted() {
        Board::Settings settings = BusyHub::exact();
        if (GetParam() == Chips::usual) return settings;
        settings.inertial->id = bmi262_registers::bmi282;
        settings.compass_602.reset();
        settings.compass_601 = Magnetometer::Settings{};
        settings.barometer->floating_layout = true;
        return settings;
    }
    struct Fitted : Device {
        Fitted() : Device(fitted()) {
            if (GetParam() == Chips::others)
                boot.barometer = {zeph::board::Barometer::triggered, 1, 0, 0, 0};
        }
    };
};
INSTANTIATE_TEST_SUITE_P(Boards, HubOrders, testing::Values(Chips::usual, Chips::others),
                         [](const auto& chips) {
                             return chips.param == Chips::usual ? "UsualChips" : "OtherChips";
                         });

/// Each story begins with a copy of a device that has been at work for a while.
TEST_P(HubOrders, AnyOrderLeavesTheOthersAtWork) {
    Fitted it;
    ASSERT_TRUE(it.begin()) << it.machine.stop_text();
    const std::vector<Setting> settings = settings_of(it.hub);
    it.begin_all();
    it.hub.pass(8'000'000);
    const auto live = [&](const chip::Story& story, chip::Sight& sight) {
        it.sight = &sight;
        for (const std::string& step : story)
            if (tell(it, step)) it.obeyed.push_back(step);
        it.hub.pass(300'000);
        it.look(story);
    };
    const auto any = [&](std::mt19937& random) { return invent(random, settings); };
    EXPECT_EQ((chip::Histories{"ORDERS", any, live}.judge(2)), 0u);
}

/// From the start on, in which the hub looks for its chips.
TEST_P(HubOrders, AnyLossIsMadeGood) {
    const auto live = [](const chip::Story& story, chip::Sight& sight) {
        Fitted it;
        it.sight = &sight;
        for (const std::string& step : story) {
            std::istringstream words(step);
            std::string kind;
            std::size_t before = 0;
            words >> kind >> before;
            if (kind == "delay")
                it.board.spi().runs_in_time = before;
            else
                chip::SmbusWire::loses = [before](const auto&) mutable { return before-- == 0; };
        }
        if (!it.begin()) it.complain("start", "fails");
        it.begin_all();
        it.hub.pass(1'000'000);
        it.look(story);
    };
    const auto any = [](std::mt19937& random) {
        const char* const kind = random() % 3 == 0 ? "delay " : "lose ";
        return chip::Story{kind + std::to_string(random() % 400)};
    };
    EXPECT_EQ((chip::Histories{"ORDERS", any, live}.judge(2)), 0u);
}

} // namespace
