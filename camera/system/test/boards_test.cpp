// What differs between boards.

#include "camera/devices/CStrobeDriver.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/system/probe_lists.h"
#include "camera/system/test/board.h"
#include "platform/lindu/CPlatformISRManager.h"
#include "platform/lindu/registers.h"

namespace camera::test {
namespace {

using testing::ElementsAre;

// One board's expected wiring, held against the configurator's answers and the simulated
// registers.
struct Wiring {
    std::uint32_t id;
    std::size_t cameras, groups;
    // One digit for each bus: "023" means that bus 1 is only a dummy and that its enable register
    // reads 0.
    const char* buses; ///< the real ones
    std::uint32_t speed_of_bus_2, reset_of_camera_1, clock_of_camera_3, strobe_ntc;
    std::size_t gpio_drivers, gpios;
    // What IDGet() must answer for the strobe found with sensor 0x414 on channel 2; 0 if none may
    // be found.
    std::uint64_t front_strobe;
};
constexpr std::uint64_t display = 0xD5FA, bosk = 0xFFC0;
// clang-format off
constexpr Wiring wirings[] = {
    { 80, 6, 1, "0123", 1'000'000, 0x4000, 0x240, 500, 0,  0, display},
    { 83, 6, 1, "0123", 1'000'000, 0x4000, 0x240, 500, 0,  0, display},
    { 84, 4, 1, "0123",   400'000, 0x224,  0x254, 400, 1,  0, 0},
    {160, 4, 1, "02",     400'000, 0x224,  0x254, 400, 1,  0, bosk},
    {161, 4, 1, "012",    400'000, 0x224,  0x254, 400, 1,  0, bosk},
    {162, 4, 2, "0123", 1'000'000, 0x224,  0x254, 500, 1,  0, display},
    {163, 4, 1, "0123",   400'000, 0x224,  0x254, 400, 1,  0, 0},
    {164, 4, 1, "0123", 1'000'000, 0x224,  0x254, 500, 1,  0, display},
    {170, 4, 1, "023",  1'000'000, 0x4000, 0x240, 500, 1,  0, display},
    {180, 4, 1, "02",     400'000, 0x4000, 0x240, 400, 1,  0, display},
    {195, 4, 2, "0123", 1'000'000, 0x4004, 0x260, 500, 2, 26, display},
    {196, 4, 2, "023",  1'000'000, 0x4014, 0x260, 500, 1,  0, bosk},
};
// clang-format on

struct EachBoard : PoweredBoard, testing::WithParamInterface<Wiring> {};
// GoogleTest finds this through the argument's type and names a failing board by its id instead of
// dumping the struct's bytes.
void PrintTo(const Wiring& wiring, std::ostream* stream) { *stream << wiring.id; }
INSTANTIATE_TEST_SUITE_P(Camera, EachBoard, testing::ValuesIn(wirings));

TEST_P(EachBoard, ComesUpAsItIsWired) {
    const Wiring& wanted = GetParam();
    // Set before powered(), which builds the configurator that reads the wiring.
    offer.platform = wanted.id;
    const bool has_power_chip = wanted.id != 170 && wanted.id != 180;
    // Connecting null takes the chip off the bus. Boards 170 and 180 must still end up with a
    // CPowerSupply, as is checked below.
    if (!has_power_chip) board.bus(0).connect(board.power_chip_address, nullptr);
    powered([&](Configurator& system) {
        EXPECT_EQ(system.totVCs, wanted.cameras);
        EXPECT_EQ(system.totMultiChannels, wanted.groups);
        EXPECT_NE(CPowerSupply::Instance(), nullptr);

        // Gathered from two sides: the first string from the driver objects, the second from the
        // hardware's registers. A bus that has a driver but was never enabled, or the reverse,
        // makes one of them differ.
        std::string buses, enabled;
        for (unsigned bus = 0; bus < 4; ++bus) {
            if (!system.SMBInstanceGet(bus)->IsDummy()) buses += std::to_string(bus);
            if (board.bus(bus).read(0x1c, 4) != 0) enabled += std::to_string(bus);
        }
        EXPECT_EQ(buses, wanted.buses);
        EXPECT_EQ(enabled, wanted.buses);
        // Bus 2 is real in every row, so its timing can be compared on all boards: the register
        // must hold just what the map prescribes.
        sSMBSetupRegs setup;
        system.GetDeviceSMBRegisterMap(2, &setup);
        EXPECT_EQ(setup.speed, wanted.speed_of_bus_2);
        EXPECT_EQ(board.bus(2).read(0x30, 4), setup.timing1);

        EXPECT_EQ(system.GetDeviceSensorResetMap(1), wanted.reset_of_camera_1);
        EXPECT_EQ(system.GetDeviceSensorClockMap(3), wanted.clock_of_camera_3);
        EXPECT_EQ(system.GetDeviceStrobeNTCVoltageMap(), wanted.strobe_ntc);
        EXPECT_EQ(system.gpioCfg_.Drivers(), wanted.gpio_drivers);
        EXPECT_EQ(system.gpioCfg_.map.size(), wanted.gpios);

        auto& interrupts = *static_cast<CPlatformISRManager*>(CISRManager::Instance());
        interrupts.SetExtIntMode(lindu::source::external, 0);
        // Boards 80, 83, 170 and 180 use input 5, the others input 9. Registers lie four bytes
        // apart, so these are offsets 20 and 36.
        const unsigned input = wanted.id <= 83 || !has_power_chip ? 5 : 9;
        EXPECT_EQ(wrapper.external_inputs()[4 * input], 0x300u);

        // The dummy bus is enough here, as the strobes expected in the table are found without a
        // chip that answers.
        CStrobeDriver* const strobe =
            system.StrobeConfiguratorGet(system.DummyInstanceGet(), "Strobe", 0x414, 2);
        EXPECT_EQ(strobe != nullptr ? strobe->IDGet() : 0, wanted.front_strobe);
        // Ties the message to the result in both directions: boards 84 and 163 must log it, and a
        // board with a strobe must not.
        EXPECT_EQ(said().find("Unknown Sensor: 0x414") != std::string::npos, strobe == nullptr);
    });
}

TEST_F(PoweredBoard, TellsOfItsCameras) {
    offer.platform = 81;
    powered([&](Configurator& system) {
        const sConnectivities& wide = *system.ConnectivitiesGet(0);
        // Compares addresses, so it has to be this very list and not one with equal contents.
        EXPECT_EQ(wide.sensors, sensorArrayV7xWide);
        EXPECT_EQ(wide.linkRate, 7'900'000'000u);
        EXPECT_THAT(system.ConnectivitiesGet(5)->phys, ElementsAre(6, -1, -1, -1, -1, -1, -1, -1));
        // Both settings must show up in the text below: SIF 1 in the line of camera 3, and
        // Master3A 0 for the group of cameras 0 and 1.
        system.SifInterfaceUpdate(3, 1);
        system.Master3AChannelSet(1, 0);
        const std::string info = info_of(system);
        EXPECT_THAT(info, HasSubstr("statsMS=-1,IR-RGB=0,rBWR=0,wBWR=0 MBs,PMPCtrlEn=0\n"
                                    "   VC (0) BackWide    I2C(sensor  4 focus  4 strobeA  4 "
                                    "strobeB  4), MultiC  0, SIF  0, MIPI  0\n"));
        EXPECT_THAT(info, HasSubstr("   VC (3) FrontIR     I2C(sensor  1 focus  1 strobeA  3 "
                                    "strobeB  3), MultiC -1, SIF  1, MIPI  0\n"));
        EXPECT_THAT(info, HasSubstr("MultiC (#0): tot 2, Master -1 Master3A 0 ( 0, 1, )\n"));
    });
}

TEST_F(PoweredBoard, AMasterCountsInItsGroupUntilPowerOff) {
    offer.platform = 162;
    run([] {
        // The second life repeats the first one's expectations, so a master left over from before
        // power-off would fail its opening check.
        for (int life = 0; life < 2; ++life) {
            Configurator system;
            EXPECT_EQ(system.MasterChannelGet(3), 3u);
            // Names 2 as master through channel 2, yet channel 3 then answers 2 as well, for they
            // share a group. Channel 1 is in the other group and still answers itself.
            system.MasterChannelSet(2, 2);
            EXPECT_EQ(system.MasterChannelGet(3), 2u);
            EXPECT_EQ(system.MasterChannelGet(1), 1u);
            system.MasterChannelSet(0, 0);
            // -1 withdraws the master, and each channel counts as its own again.
            system.MasterChannelSet(0, -1ul);
            EXPECT_EQ(system.MasterChannelGet(1), 1u);
        }
    });
}

TEST_F(PoweredBoard, TheSensorSaysWhichStrobeToLookFor) {
    chip::SmbusRegisters chip(1);
    powered([&](Configurator& system) {
        // Owns the driver it finds and deletes it on return, so the searches don't pile up
        // drivers. No strobe gives the pair of 0 and FLASH_LED_TYPE_NONE.
        const auto find = [&](unsigned short sensor) {
            const std::unique_ptr<CStrobeDriver> it(
                system.StrobeConfiguratorGet(system.SMBInstanceGet(1), "Strobe", sensor, 1));
            return it ? std::pair(it->IDGet(), it->GetLEDType())
                      : std::pair(0ul, FLASH_LED_TYPE_NONE);
        };
        EXPECT_EQ(find(0x343).first, 0u) << "its chip isn't there";
        chip[0x0C] = 3; // the flash's revision
        board.bus(1).connect(0x63, &chip);
        chip::SmbusRegisters dots(1), timeOfFlight(1), depthSensor(2);
        dots.set_number(0, 3, 0x00B610);
        timeOfFlight.set_number(0, 2, 0x0E75);
        board.bus(1).connect(0x55, &dots);
        board.bus(1).connect(0x30, &timeOfFlight);
        board.bus(1).connect(0x10, &depthSensor);
        // All four chips are connected by now, so what sets the results apart is the sensor's
        // number and not which chip happens to answer.
        for (const unsigned short sensor : {0x337, 0x343, 0x353, 0x356, 0x372, 0x403, 0x405, 0x505})
            EXPECT_EQ(find(sensor), std::pair(0x3566ul, eFlashLEDType{10}));
        EXPECT_EQ(find(0xD56), std::pair(0x00B6ul, eFlashLEDType{4}));
        EXPECT_EQ(find(0x590), std::pair(0x0E75ul, FLASH_LED_TYPE_TOF_PROJECTOR));
        // A known sensor without a strobe: nothing is found, but nothing is logged as unknown
        // either.
        EXPECT_EQ(find(0x229).first, 0u);
        // Also empties the log, which lets the last check compare the whole text.
        EXPECT_THAT(said(), Not(HasSubstr("Unknown")));
        EXPECT_EQ(find(0x123).first, 0u);
        EXPECT_EQ(said(), "Unknown Strobe combination, 0x123\n");
    });
}

} // namespace
} // namespace camera::test
