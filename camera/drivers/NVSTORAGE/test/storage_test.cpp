// An older module's EEPROM, and the sections in it.

#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/NVSTORAGE/CAS24LS128/CNVStorageCAS24LS128.h"
#include "camera/drivers/NVSTORAGE/CNVStorageColorCal.h"
#include "camera/drivers/NVSTORAGE/CNVStorageLscCal.h"
#include "camera/drivers/NVSTORAGE/test/protection.h"
#include "camera/system/test/board.h"
#include "chip/devices/calibration/eeprom.h"

#include <random>

namespace camera::test {

struct ModuleEeprom : PoweredBoard {
    void with_driver(const std::function<void(CNVStorage&)>& body) {
        powered([&](Configurator& system) {
            CSMBusController* const bus = system.SMBInstanceGet(2);
            bus->SetSMBRegisters(2, false);
            EXPECT_EQ(CNVStorageCAS24LS128::IsAttached(bus, "Storage", nullptr), nullptr);
            EXPECT_EQ(bus->CounterGet(), 0u);
            board.bus(2).connect(eeprom.bus_address, &eeprom);
            body(*std::unique_ptr<CNVStorage>(
                CNVStorageCAS24LS128::IsAttached(bus, "Storage", nullptr)));
        });
    }
    static std::vector<std::uint8_t> random_bytes(std::size_t count) {
        std::vector<std::uint8_t> bytes(count);
        std::ranges::generate(bytes, std::mt19937(count));
        return bytes;
    }

    chip::Eeprom eeprom{board.clock()};
};

TEST_F(ModuleEeprom, ABankTakesEighteenTransfersAndAWriteMayCrossPages) {
    with_driver([&](CNVStorage& storage) {
        const auto written = random_bytes(200);
        ASSERT_EQ(storage.Write(0x0C30, written.data(), 200), 1u);
        std::vector<std::uint8_t> expected(1024, 0xFF), bank(1024);
        std::ranges::copy(written, &expected[0x30]);
        const std::size_t before = board.bus(2).transfers();
        EXPECT_EQ(storage.Read(0x0C00, bank.data(), 1024), 1u);
        EXPECT_EQ(board.bus(2).transfers() - before, 18u);
        EXPECT_EQ(bank, expected);

        eeprom.write_ticks = 24'000'000; // it stays busy
        EXPECT_EQ(storage.Write(0, written.data(), 200), 0u);
        EXPECT_EQ(storage.Read(0, bank.data(), 1), 0u);
    });
}

TEST_F(ModuleEeprom, OneWrongBitIsRepairedAndAFalseRepairIsUndone) {
    run([] {
        auto sound = random_bytes(477);
        protect<std::uint32_t, std::uint16_t>(sound);
        const auto check = [&](std::initializer_list<unsigned> wrong_bits) {
            auto bytes = sound;
            for (const unsigned bit : wrong_bits)
                bytes[bit / 8] ^= 1 << bit % 8;
            CNVStorageLscCal section("Lsc", nullptr, bytes.data(), 477, 4);
            const bool valid = section.Validate();
            EXPECT_THAT(std::span(section.GetDataPointer(), 475),
                        testing::ElementsAreArray((valid ? sound : bytes).data(), 475));
            return valid;
        };
        EXPECT_TRUE(check({}));
        for (unsigned bit = 0; bit < 8 * 477; bit += 37)
            EXPECT_TRUE(check({bit})) << bit;
        EXPECT_FALSE(check({100, 2000}));
        EXPECT_FALSE(check({100, 200, 400})); // the code takes three for one

        for (const std::uint8_t blank : {0x00, 0xFF}) {
            const std::vector<std::uint8_t> bytes(18, blank);
            EXPECT_EQ(CNVStorageColorCal("Color", nullptr, bytes.data(), 18, 4).Validate(), 0u);
        }
    });
}

} // namespace camera::test
