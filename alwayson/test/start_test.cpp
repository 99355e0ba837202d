#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/test/rig.h"

#include <set>

namespace {

using namespace chip::hub;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
namespace property = zeph::property;

TEST(HubStart, ShakesHandsOnEveryEndpointAndAnnouncesItsServices) {
    HubRig rig;
    rig.boot.without_motion = 0;
    std::vector<std::uint64_t> of_gyro;
    rig.host.listen([&](chip::Sender sender, const chip::Message& message) {
        if (sender == chip::Sender::firmware && message.endpoint == 8)
            of_gyro.push_back(message.payload);
    });
    ASSERT_TRUE(rig.start());
    EXPECT_THAT(of_gyro, ElementsAre(0x0080000000000008, 0x008900000200CAFE, 0x008A00000100CAFE,
                                     0x008B01000100CAFE, 0x0085000000000000));
    EXPECT_EQ(rig.logged("===( ZEPH IS READY )==="), 1u);

    std::set<std::uint32_t> endpoints;
    for (const Service& service : rig.hub.services())
        endpoints.insert(service.endpoint);
    EXPECT_EQ(endpoints.size(), 19u);
    EXPECT_EQ(rig.hub.find("bmi262"), nullptr);
    EXPECT_EQ(rig.hub.find("accel")->channel, 0x10000002u);
    EXPECT_EQ(rig.hub.find("wakehint")->channel, 2u);
    EXPECT_EQ(rig.hub.get("als2", property::unit).word(), 6u);
    EXPECT_EQ(rig.hub.endpoint(rig.hub.find("zeph-audio")->endpoint).store.memory().size(),
              0x90000u);
}

TEST(HubStart, WithoutTheInertialChipNeitherSensorIsAnnounced) {
    HubRig rig({.inertial = std::nullopt});
    rig.boot.without_motion = 0;
    ASSERT_TRUE(rig.start());
    EXPECT_EQ(rig.logged("BMI262::probe -- Probe error=e00002c0, ID=0xff"), 1u);
    EXPECT_EQ(rig.hub.find("accel"), nullptr);
    EXPECT_EQ(rig.hub.find("gyro"), nullptr);
    EXPECT_TRUE(rig.hub.sleep() && rig.hub.wake() && rig.hub.pass(300'000));
}

TEST(HubStart, WithoutASeedItStops) {
    HubRig rig;
    rig.boot = {};
    EXPECT_FALSE(rig.start());
    EXPECT_THAT(rig.last_words(), StartsWith("PRNG !patchbay"));
}

/// Notes the steps that it is taken through.
struct Walker final : OSPRYService {
    OSPRYResult step(char name) {
        return steps += name, name == fails ? OSPRY_ERR_GENERAL : OSPRY_OK;
    }
    OSPRYResult init(RunLoop*) override { return step('i'); }
    OSPRYResult probe(RunLoop*, std::uint32_t* wanted) override {
        return *wanted = rank, step('p');
    }
    OSPRYResult setUp(RunLoop*) override { return step('u'); }
    void start(RunLoop*) override { step('s'); }
    bool matchUsage(std::uint32_t page, std::uint32_t) override { return page == rank; }

    char fails = 0;
    std::uint32_t rank = 100;
    std::string steps;
};

TEST(HubStart, FailuresAndHigherRanksDropServices) {
    static Walker broken, lower, higher, unlucky, heir, late;
    broken.fails = 'i';
    lower.rank = heir.rank = 90;
    unlucky.fails = 'u';
    late.rank = 7;
    HubRig::replace("vqa", broken);
    (&HubRig::replace("compass", lower))[1].instance = &higher;
    OSPRYServiceRecord* const lights = &HubRig::replace("als", unlucky);
    lights[1] = {.name = "als", .instance = &heir};
    HubRig::replace("bexil", late);

    HubRig rig;
    ASSERT_TRUE(rig.start());
    EXPECT_EQ(broken.steps, "i");
    EXPECT_EQ(lower.steps, "ip");
    EXPECT_EQ(higher.steps, "ipus");
    EXPECT_EQ(unlucky.steps, "ipu");
    EXPECT_EQ(heir.steps, "ipus");
    EXPECT_EQ(rig.hub.find("vqa"), nullptr);
    EXPECT_EQ(rig.hub.find("compass")->id, 0x1000000fu);

    OSPRYServiceRecord* found = nullptr;
    EXPECT_FALSE(OSPRY_service_find(7, 0, &found));
    EXPECT_TRUE(OSPRY_service_find_by_name("bexil", &found));
    EXPECT_TRUE(OSPRY_service_find(0xff00, 9, &found) && found->instance == OSPRY_services::gyro);
}

TEST_F(StartedHub, IoReportsComeBackAfterTheHostHadTakenTheirBuffer) {
    ASSERT_TRUE(host.set_firmware_power(chip::KorvoHost::Power::reduced));
    ASSERT_TRUE(host.set_firmware_power(chip::KorvoHost::Power::on));
    const auto report = io_report("accel power", "sample interval");
    ASSERT_TRUE(report);
    EXPECT_EQ(report->values.front().name, "20000");
    EXPECT_EQ(report->values.back().name, "off");
    EXPECT_GT(report->values.back().value, 0u);
}

TEST_F(StartedHub, ALoopThatBlocksStopsItUnlessTheHeartbeatIsPaused) {
    EXPECT_TRUE(inside([] {
        RunLoop::pauseHeartbeat();
        _kor_sleep(250'000);
        RunLoop::resumeHeartbeat();
    }));
    EXPECT_FALSE(inside([] { _kor_sleep(250'000); }));
    EXPECT_THAT(last_words(), StartsWith("No pulse on 0x"));

    const std::string sections = crash_log();
    EXPECT_THAT(sections, HasSubstr("GPIO8 [CONFIG:703ae GRP:7]\n"));
    EXPECT_THAT(sections, HasSubstr("PMGR dev1 PS:"));
    EXPECT_THAT(sections, HasSubstr("scm-spi"));
}

} // namespace
