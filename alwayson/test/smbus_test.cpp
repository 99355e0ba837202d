#include "alwayson/kernel/platform.h"
#include "alwayson/kernel/smbus.h"
#include "alwayson/test/rig.h"
#include "chip/devices/hub/i2c_controller.h"

namespace {

using testing::ElementsAre;
using Octets = std::vector<std::uint8_t>;

struct HubSmbus : StartedHub {
    static constexpr std::uint8_t chip = 0x2a;
    static constexpr kor_smbus_settings settings{"smb0", 0x24a858000,     zeph::board::line(92),
                                                 2,      {1, 2, 3, 4, 5}, 60};

    HubSmbus() {
        machine.attach(settings.address, 4096, block);
        block.connect(chip, &target);
        block.listen([this](const auto& transfer) { written.push_back(transfer.written); });
    }
    void switch_on() {
        ASSERT_EQ(bus.operate(KOR_DEV_START), KOR_ST_OK);
        ASSERT_EQ(bus.operate(KOR_DEV_RESUME), KOR_ST_OK);
    }

    chip::hub::I2cController block{machine, board.wrapper.interrupt(settings.interrupt)};
    chip::SmbusRegisters target{1};
    std::vector<Octets> written;
    dev_smbus bus{settings};
};

TEST_F(HubSmbus, RunsTheNineTransactions) {
    ASSERT_TRUE(inside([this] {
        switch_on();
        std::uint8_t byte = 0, next = 0;
        std::uint16_t word = 0;
        Octets bytes{7, 8, 9};
        const kor_status results[] = {bus.quick_command(chip, false),
                                      bus.write_byte(chip, 1, 0xab),
                                      bus.write_word(chip, 2, 0x1234),
                                      bus.write_block(chip, 4, bytes),
                                      bus.read_byte(chip, 1, &byte),
                                      bus.read_word(chip, 2, &word),
                                      bus.send_byte(chip, 3),
                                      bus.receive_byte(chip, &next),
                                      bus.read_block(chip, 4, bytes = Octets(3))};
        EXPECT_THAT(results, testing::Each(KOR_ST_OK));
        EXPECT_EQ(std::tuple(byte, word, next), std::tuple(0xab, 0x1234, 0x12));
        EXPECT_THAT(bytes, ElementsAre(7, 8, 9));
    }));
    EXPECT_EQ(written,
              (std::vector<Octets>{
                  {}, {1, 0xab}, {2, 0x34, 0x12}, {4, 3, 7, 8, 9}, {1}, {2}, {3}, {}, {4}}));
    EXPECT_EQ(block.read(i2c_registers::control, 4) & 0xff, 60u);
}

TEST_F(HubSmbus, TellsItsFailuresApartAndGoesOn) {
    std::vector<kor_status> heard_of;
    ASSERT_TRUE(inside([&] {
        kor_smbus_settings incomplete = settings;
        incomplete.configuration[4].reset();
        EXPECT_EQ(dev_smbus(incomplete).operate(KOR_DEV_START), KOR_ST_INVALID_ARGUMENT);
        switch_on();
        EXPECT_EQ(bus.operate(KOR_SMBUS_SET_DIVIDER, 0), KOR_ST_INVALID_ARGUMENT);
        Octets bytes(2), too_long(bus.longest_block + 1);
        EXPECT_EQ(bus.write_block(chip, 0, too_long), KOR_ST_INVALID_ARGUMENT);
        EXPECT_EQ(bus.read_block(chip, 0, bytes), KOR_ST_COUNT_MISMATCH);
        EXPECT_EQ(bus.send_byte(chip + 1, 0), KOR_ST_NOT_FOUND);

        const kor_smbus_callback note = [](void* list, kor_status status) {
            static_cast<std::vector<kor_status>*>(list)->push_back(status);
        };
        bus.operate(KOR_SMBUS_ON_COMPLETION, reinterpret_cast<std::uintptr_t>(note), &heard_of);
        for (const bool is_jammed : {true, false}) {
            block.is_jammed = is_jammed;
            bus.send_byte(chip, 0);
        }
        bus.operate(KOR_DEV_RESUME);
        for (int users = 2; users > 0; --users) {
            bus.operate(KOR_DEV_HIBERNATE);
            bus.send_byte(chip, 0);
        }
    }));
    EXPECT_THAT(heard_of,
                ElementsAre(KOR_ST_BAD_CONFIGURATION, KOR_ST_OK, KOR_ST_OK, KOR_ST_NOT_ACTIVE));
}

} // namespace
