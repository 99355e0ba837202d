/*
 * Moves a hand, a lamp, a finger and a charger's messages past the emulated hub, and checks what
 * reaches the host, the camera and the touch controller. A listener prints each input report that
 * can be described and keeps its payload in heard_. The class's own pass() empties that list
 * before time runs, so a check sees only what the latest step has caused. The scenes share one
 * machine and switch off the services they have started.
 */
#include "alwayson/demo/screen_scenes.h"

#include "chip/host/hub/hid_host.h"

#include <cstdio>

namespace {

class ScreenScenes {
  public:
    // Reports without a description are dropped and do not count in heard_. Those of every service
    // share the one list, so the sizes checked below are totals.
    explicit ScreenScenes(HubMachine& machine) : machine_(machine), hub_(machine.hub) {
        hub_.listen([this](const chip::hub::Report& report) {
            const std::string line = chip::hub::describe_input(report);
            if (line.empty()) return;
            std::printf("    %-14s %s\n", report.service.name.c_str(), line.c_str());
            heard_.push_back(report.payload);
        });
    }
    // The machine outlives this object, and the old listener holds `this`; an empty one takes its
    // place.
    ~ScreenScenes() {
        hub_.listen([](const chip::hub::Report&) {});
    }

    bool hand() {
        using namespace zeph::proximity;
        std::puts("\n-- a hand comes near the screen, and leaves");
        // The reports from 2000 mm are discarded by the next hold(). Coming closer, 80 mm must
        // bring nothing and 30 mm exactly one report.
        if (!set_proximity(feature::mode, Mode::active) || !hold(2000) || !hold(80) ||
            !heard_.empty() || !hold(30) || heard_.size() != 1)
            return false;
        const auto near = last<StateReport>();
        // On the way out 80 mm again brings nothing, and only 150 mm reports that the hand has
        // gone. The two thresholds thus lie apart, and a hand at 80 mm keeps whichever state it
        // had.
        if (near.state != 1 || std::abs(near.distance - 30) > 2 || !hold(80) || !heard_.empty() ||
            !hold(150) || heard_.size() != 1 || last<StateReport>().state != 0)
            return false;

        std::puts("it comes back while a projector leaves 15 ms of every 33");
        // The hand was last reported gone, so its return must bring one report despite the
        // simulated windows. They are reset before the mode goes off, which must leave the state
        // at 0.
        return set_proximity(feature::simulated_windows, SimulatedWindows{1, 0, 30, 45}) &&
               hold(30) && heard_.size() == 1 &&
               set_proximity(feature::simulated_windows, SimulatedWindows{}) &&
               set_proximity(feature::mode, Mode::off) && pass(50'000) &&
               last<StateReport>().state == 0;
    }

    bool camera() {
        namespace isp = zeph::link;
        std::puts("\n-- the camera wants to know whether the sensor is covered");
        machine_.world.nearest_object.set(machine_.now(), {0.01, 0.88});
        // A reference, taken before the link is opened, so that it shows the packets that arrive
        // later.
        const auto& packets = machine_.camera.received(isp::tarsa);
        const zeph::proximity::CoexistencePacket session{.time = machine_.core.now() / 24,
                                                         .event = session.session_off};
        // The projector's session is reported as off before the camera subscribes. Exactly one
        // packet may follow within 100 ms, although hand() has left the host's own mode off.
        if (!machine_.camera.open(isp::tarsa) ||
            !machine_.camera.send(isp::tarsa, ZephPacketKind::report, isp::projector_message,
                                  chip::hub::pack(session)) ||
            !machine_.camera.ask(isp::tarsa, isp::subscribe_proximity) || !pass(100'000) ||
            packets.size() != 1)
            return false;
        const auto state = chip::hub::unpack<sQuentiState>(packets[0].payload);
        std::printf("it gets a packet of type %u with the value %u\n", packets[0].header.type,
                    state.proximity);
        return state.proximity == 16 && machine_.camera.ask(isp::tarsa, isp::unsubscribe_proximity);
    }

    bool lamp() {
        using namespace zeph::light;
        std::puts("\n-- a lamp is switched on");
        machine_.world.light.set(machine_.now(), 40);
        if (!hub_.set("als", property::calibration, chip::hub::light_calibration()) ||
            !hub_.set("als", property::interval, 100'000) || !pass(250'000))
            return false;
        machine_.world.light.set(machine_.now(), 1000);
        // Report is the light service's type here, not the hub's. At an interval of 100 ms, 250 ms
        // leave room for a sample taken wholly under the new light.
        return pass(250'000) && std::abs(last<Report>().lux - 1000) < 5 &&
               hub_.set("als", property::interval, 0);
    }

    bool tap() {
        std::puts("\n-- a tap wakes the host, and starts the light sensor for it");
        if (!hub_.sleep()) return false;
        machine_.board.touch->tap(10'000, 30'768);
        if (!pass(5000) || hub_.wake_requests().size() != 1) return false;
        const std::uint32_t reason = hub_.wake_requests()[0].value;
        std::printf("a doorbell with reason %u\n", reason);
        // Calls the hub's pass(), not the one below, which would empty heard_ and lose what came
        // with the wake. The tap has started the light sensor that lamp() had stopped, so it is
        // stopped again.
        return reason == zeph::wake::touch && hub_.wake() && hub_.pass(110'000) &&
               heard_.size() == 3 && hub_.set("als", zeph::light::property::interval, 0);
    }

    bool charger() {
        std::puts(
            "\n-- the charger has a report for the host, and a message for the touch controller");
        machine_.board.charger->report({1, 50, 0, 0, 0});
        machine_.board.charger->report({zeph::wireless::touch_message, 0x5a});
        const auto& requests = machine_.board.touch->requests;
        // Two messages went in but only one may be heard: the one marked touch_message goes to the
        // touch controller, with 0x5a as its first byte.
        if (!pass(10'000) || heard_.size() != 1 || requests.empty()) return false;
        std::printf("the touch controller has got %#x\n", requests.back().data.at(0));
        return requests.back().data.at(0) == 0x5a;
    }

  private:
    template <typename Value>
    bool set_proximity(std::uint8_t id, const Value& value) {
        return bool(chip::hub::set_report(hub_, "prox", id, value));
    }
    bool pass(std::uint64_t microseconds) {
        heard_.clear();
        return hub_.pass(microseconds);
    }
    bool hold(int millimetres) {
        std::printf("at %d mm\n", millimetres);
        machine_.world.nearest_object.set(machine_.now(), {millimetres / 1000., 0.88});
        return pass(500'000);
    }
    // Reads the newest payload as the wanted type without checking which service sent it; the
    // caller has to know. With nothing heard, unpack gets empty bytes.
    template <typename Wanted>
    Wanted last() const {
        return chip::hub::unpack<Wanted>(heard_.empty() ? chip::hub::Bytes{} : heard_.back());
    }

    HubMachine& machine_;
    chip::hub::HubHost& hub_;
    std::vector<chip::hub::Bytes> heard_;
};

} // namespace

bool show_screen_and_charger(HubMachine& machine) {
    ScreenScenes scenes(machine);
    return scenes.hand() && scenes.camera() && scenes.lamp() && scenes.tap() && scenes.charger();
}
