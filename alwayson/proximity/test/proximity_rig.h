/*
 * Puts an object in front of a simulated proximity sensor, lets the hub run and collects what
 * comes of it. A test sets features, then calls hold(), which places the object, passes the time
 * and returns the reports of one kind. The front end's hook fills the list of scans meanwhile;
 * hold() clears it first, so period() tells of the latest hold alone. The hub must have been
 * started before any of this, which the fixture does in SetUp().
 */
#pragma once
// The hub with something in front of its proximity sensor.

#include "alwayson/test/rig.h"
#include "chip/host/hub/hid_host.h"

struct ProximityRig : HubRig {
    using Mode = zeph::proximity::Mode;
    using Scan = chip::hub::ProximityFrontEnd::Scan;
    using StateReport = zeph::proximity::StateReport;
    // Far beyond the 300 millimetres that the service reports at most.
    static constexpr double nothing = 2000;

    explicit ProximityRig(const chip::hub::ProximityFrontEnd::Settings& fitted = {})
        : HubRig({.proximity = fitted}), part(*board.proximity) {
        // The hook keeps a pointer to this rig. A test that replaces it gets no scans recorded
        // until it puts it back.
        part.on_scan = [this](const Scan& scan) { scans.push_back(scan); };
    }

    template <typename... Values>
    OSPRYResult set(std::uint8_t id, const Values&... values) {
        return chip::hub::set_report(hub, "prox", id, values...).status;
    }
    // Each value is sent in its own size, so a plain int would make the report three bytes too
    // long.
    OSPRYResult set_byte(std::uint8_t id, int value) {
        return set(id, static_cast<std::uint8_t>(value));
    }
    OSPRYResult set_mode(Mode mode) { return set(zeph::proximity::feature::mode, mode); }
    template <typename T>
    T get(std::uint8_t id) {
        const chip::hub::Response response = chip::hub::get_report(hub, "prox", id);
        EXPECT_EQ(response.reply.size(), sizeof(T)) << std::hex << +id << ": " << response.status;
        return chip::hub::unpack<T>(response.reply);
    }

    /// The reports of one kind that come while an object stays at so many millimetres.
    template <typename Report = StateReport>
    std::vector<Report> hold(double distance, std::uint64_t microseconds = 500'000,
                             double reflectance = 0.88) {
        // The world counts in metres: 30 millimetres become 0.03.
        world.nearest_object.set(now(), {distance / 1000, reflectance});
        scans.clear();
        EXPECT_TRUE(hub.pass(microseconds)) << machine.stop_text();
        std::vector<Report> reports;
        for (const Heard& each : take("prox"))
            if (const auto report = chip::hub::proximity_report<Report>(each.payload))
                reports.push_back(*report);
        return reports;
    }
    /// Between the last two scans, in microseconds.
    double period() const {
        // With fewer than two scans the result is 0, which fails a comparison with a real period.
        return scans.size() < 2 ? 0 : (scans.back().start - scans.end()[-2].start) * 1e6;
    }

    /// In the active mode, with nothing in front so far.
    void expect_a_hand_to_come_and_go() {
        // 80 millimetres lies between the near threshold of 50 and the far one of 100, so there it
        // keeps whatever state it had: no report on the way in, none on the way out. Only 30 and
        // 150 change it, with one report each, and the period is shorter while the hand is near.
        EXPECT_THAT(hold(nothing), testing::IsEmpty());
        EXPECT_THAT(hold(80), testing::IsEmpty());
        EXPECT_NEAR(period(), 16'667, 30);
        const auto coming = hold(30);
        ASSERT_EQ(coming.size(), 1u);
        // The plus makes a copy, as a reference can't bind to a field of a packed struct.
        EXPECT_EQ(+coming[0].state, 1);
        EXPECT_NEAR(coming[0].distance, 30, 2);
        EXPECT_NEAR(period(), 13'333, 30);
        EXPECT_THAT(hold(80), testing::IsEmpty());
        const auto going = hold(150);
        ASSERT_EQ(going.size(), 1u);
        EXPECT_EQ(+going[0].state, 0);
        EXPECT_NEAR(period(), 16'667, 30);
    }

    chip::hub::ProximityFrontEnd& part;
    std::vector<Scan> scans;
};

struct Proximity : testing::Test, ProximityRig {
    void SetUp() override { ASSERT_TRUE(start()) << machine.stop_text(); }
};
