// always-on-demo-host IMAGE [sensors | motion | log | unpatched]: boots the always-on firmware and
// shows what it does for its host, or one half of that. With `log` the first half ends with a whole
// crash log; with `unpatched` the image gets no seed.

#include "alwayson/demo/machine.h"
#include "alwayson/demo/motion_part.h"
#include "alwayson/demo/screen_scenes.h"
#include "alwayson/demo/second_part.h"
#include "chip/host/hub/ping_pong.h"

#include <algorithm>
#include <cstdio>
#include <memory>

namespace {

using namespace chip::hub;
namespace property = zeph::property;

constexpr std::uint32_t gyro_endpoint = 8;

// Turns 16.16 fixed point into a number: 65536 gives 1.0 and -32768 gives -0.5.
double real(std::int32_t fixed) { return fixed / 65536.; }

// Plays the sensor scenes on a machine that has already been started. They build on each other:
// turn_over() leaves the accelerometer running for peek() and stops the gyroscope, and leave()
// then has only the accelerometer to stop.
class Story {
  public:
    // The listener sorts by the report's type, not by its service: a rotation goes to rotations_,
    // anything else from the two services to accelerations_. It holds `this`, so the Story must
    // live as long as reports can reach it.
    explicit Story(HubMachine& machine) : machine_(machine), hub_(machine.hub) {
        hub_.listen([this](const Report& report) {
            if (report.service.name != "accel" && report.service.name != "gyro") return;
            (report.header.type == zeph::report::rotation ? rotations_ : accelerations_)
                .push_back({report.header.timestamp, unpack<zeph::AxisSample>(report.payload),
                            report.was_stored});
        });
    }

    bool boot() {
        std::puts("\n-- the start, and the handshake of one of the endpoints");
        machine_.services.syslog.listen(chip::print_line);
        machine_.host.listen([](chip::Sender sender, const chip::Message& message) {
            if (message.endpoint == gyro_endpoint)
                std::printf("%s gyro 0x%016llx\n", sender == chip::Sender::host ? "host" : "hub ",
                            static_cast<unsigned long long>(message.payload));
        });
        // The mailbox listener has to be in place before this call, or the handshake would pass
        // unseen.
        const bool is_open = hub_.open();
        machine_.host.listen([](chip::Sender, const chip::Message&) {});

        std::puts("\n-- the services that it announces");
        for (const Service& service : hub_.services())
            std::printf("%-18s id %#x on %-18s channel %#x\n", service.name.c_str(), service.id,
                        hub_.endpoint(service.endpoint).name, service.channel);
        return is_open && hub_.find("accel") && hub_.find("gyro");
    }

    bool turn_over() {
        std::puts("\n-- both sensors every 10 ms, while the device is turned on its face");
        if (!hub_.set("accel", property::interval, 10'000) ||
            !hub_.set("gyro", property::interval, 10'000))
            return false;
        std::printf("%s %s, running at %u us\n", text("accel", property::vendor).c_str(),
                    text("accel", property::model).c_str(),
                    hub_.get("accel", property::interval).word());
        // The turn begins after 0.1 s and takes 0.4 s. The ten passes of 60 ms cover 0.6 s, so the
        // device lies still again by the last sample.
        machine_.world.turn(machine_.now() + 0.1, 0.4, chip::x_axis, 180);
        std::puts("      us   acceleration in g        rotation in degrees a second");
        for (int line = 0; line < 10; ++line) {
            if (!hub_.pass(60'000) || rotations_.empty() || accelerations_.empty()) return false;
            const zeph::AxisSample &a = accelerations_.back().sample, &r = rotations_.back().sample;
            std::printf("%8llu  %6.3f %6.3f %6.3f    %7.1f %7.1f %7.1f\n",
                        static_cast<unsigned long long>(accelerations_.back().time), real(a.x),
                        real(a.y), real(a.z), real(r.x), real(r.y), real(r.z));
        }
        // Integrates the rate: each sample stands for 0.01 s, which must match the interval set
        // above. Half a turn in 0.4 s averages 450 degrees a second over 40 samples, and 40 * 450
        // * 0.01 = 180.
        double angle = 0;
        for (const Timed& each : rotations_)
            angle += real(each.sample.x) * 0.01;
        std::printf("the rotations add up to %.2f degrees\n", angle);
        // At the end z must read 1 g, which is 65536, within 16 steps or about 0.00024 g.
        return std::abs(angle - 180) < 0.4 &&
               std::abs(accelerations_.back().sample.z - 65536) <= 16 &&
               hub_.set("gyro", property::interval, 0);
    }

    bool peek() {
        std::puts("\n-- a ping-pong client looks at the latest sample whenever it likes");
        PingPongClient client(machine_.core, hub_, "accel", 1);
        if (!client.open(hub_.get("accel", property::fast_path_size).word())) return false;
        // Torn samples would show: all that a sample says follows from its time.
        unsigned looks = 0, torn = 0;
        std::optional<PingPongClient::Sample> first;
        // Lasts 100 ms, at 24 ticks a microsecond. The function returns false on every path, so it
        // never asks for an early end and serves only as the place where the host looks.
        machine_.core.run_until(24 * 100'000, [&] {
            machine_.host.poll();
            const auto latest = client.latest();
            if (!latest) return false;
            if (!first) first = latest;
            const auto number = [](const auto& of) {
                return unpack<zeph::FastPathSample>(of->payload).sample.sequence;
            };
            // The sequence advances once every 1250 us, and adding half of that rounds to whole
            // steps: 10,010 us gives 10,635 / 1250 = 8. Both counts are cut to 16 bits, so they
            // still agree after the sequence wraps from 65535 to 0.
            const auto frames =
                static_cast<std::uint16_t>((latest->value - first->value + 625) / 1250);
            ++looks;
            torn += static_cast<std::uint16_t>(number(latest) - number(first)) != frames;
            return false;
        });
        std::printf("%u looks, %u torn samples\n", looks, torn);
        return looks != 0 && torn == 0 && client.close();
    }

    bool sleep() {
        std::puts("\n-- the host sleeps; the hub keeps every acceleration for it");
        if (!hub_.set("accel", property::latency, 50'000) ||
            !hub_.set("accel", property::interval, 1250) || !hub_.pass(60'000) || !hub_.sleep())
            return false;
        accelerations_.clear();
        if (!hub_.pass(400'000)) return false;
        std::printf("in 400 ms it has woken the host %zu times, and the host's memory %u times\n",
                    hub_.wake_requests().size(), machine_.board.force_wake.dram.requests);
        if (!hub_.wake()) return false;
        // Covers every sample since the clearing, stored or live, so a loss at the moment of
        // waking would show too. The cast lets 0 follow 65535.
        const auto gap =
            std::ranges::adjacent_find(accelerations_, [](const Timed& a, const Timed& b) {
                return b.sample.sequence != static_cast<std::uint16_t>(a.sample.sequence + 1);
            });
        const auto stored = std::ranges::count(accelerations_, true, &Timed::was_stored);
        std::printf("awake again, the host finds %td samples, %s\n", stored,
                    gap == accelerations_.end() ? "none missing" : "with a gap");
        // At 1250 us, 400 ms yield about 320 samples. The lower bound also rules out an empty
        // list, in which no gap could be found.
        return stored > 250 && gap == accelerations_.end();
    }

    bool leave() {
        std::puts("\n-- the last client leaves");
        if (!hub_.set("accel", property::interval, 0)) return false;
        std::printf("the chip's period: %u\n", machine_.board.inertial->period());
        std::printf("%s", state_text(hub_.get("accel", property::state_text).reply).c_str());
        for (const chip::IoReport& report : machine_.services.io_reports.refresh())
            if (report.group == "Zeph Sensors" || report.group == "DRAM force wake")
                chip::print_report(report);
        return machine_.board.inertial->period() == 0;
    }

  private:
    struct Timed {
        std::uint64_t time;
        zeph::AxisSample sample;
        bool was_stored;
    };

    std::string text(const char* service, std::uint32_t id) {
        const Bytes reply = hub_.get(service, id).reply;
        // An empty reply has no data to point at. Otherwise the text runs to its first zero byte,
        // and is copied into the string before `reply` goes.
        return reply.empty() ? "" : reinterpret_cast<const char*>(reply.data());
    }

    HubMachine& machine_;
    HubHost& hub_;
    std::vector<Timed> accelerations_, rotations_;
};

/// Without the motion services, which would keep the sensors running.
bool show_sensors(const char* image, std::string_view option) {
    const auto owned = std::make_unique<HubMachine>();
    HubMachine& machine = *owned;
    if (!machine.start(image, option == "unpatched" ? Boot{} : Boot::quiet())) return false;

    Story story(machine);
    // The chain stops at the first scene that fails. Its order matters: show_environment() takes
    // back the 180 degrees that turn_over() has turned the device.
    const bool has_held = story.boot() && story.turn_over() && story.peek() && story.sleep() &&
                          story.leave() && show_environment(machine) &&
                          show_camera_and_trace(machine) && show_voice(machine) &&
                          show_screen_and_charger(machine);
    // Reached after a failed scene as well, so that a crash log is still printed if there is one.
    machine.host.poll();
    if (const auto log = option == "log" ? machine.services.crash_logs.snapshot()
                                         : machine.services.crash_logs.latest())
        log->print();
    return has_held;
}

} // namespace

// Ends with 2 without an image, 1 when a scene fails and 0 otherwise. No option runs both halves
// and `motion` only the second; any other word, known or not, runs only the first.
int main(int argc, char** argv) {
    if (argc < 2) return 2;
    const std::string_view option = argc > 2 ? argv[2] : "";
    if (option != "motion" && !show_sensors(argv[1], option)) return 1;
    return (option != "" && option != "motion") || show_motion(argv[1]) ? 0 : 1;
}
