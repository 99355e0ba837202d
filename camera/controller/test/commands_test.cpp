// Channel commands as bytes: what they do to the board, and what comes back.

#include "camera/IspEngine/registers/blocks/statistics.h"
#include "camera/IspEngine/registers/blocks/statistics_fields.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/records/host/metadata.h"
#include "camera/system/CSystemConfigurator.h"
#include "chip/host/camera/depth_camera.h"
#include "pellum/buffers/CBufferPool.h"

namespace camera::test {

namespace {

using Bytes = std::vector<std::uint8_t>;

// Runs commands against a whole camera system and checks the status, the bytes of the answer, the
// printed log and the registers or parts that a command should reach. The wide and the tele camera
// are started before each test, and the wide one's stream is configured but not running, so a test
// that needs frames starts it. Commands go out either as raw bytes through send() and expect(), or
// as typed records through camera.ask. What one command sets stays for the next ones in the same
// test, so their order matters.
struct Commands : WholeCamera {
    void SetUp() override {
        // The base has to be set up first, because the steps below already talk to the camera. If
        // one of them fails, the test's body doesn't run.
        WholeCamera::SetUp();
        ASSERT_TRUE(camera.start(1 << wide | 1 << tele));
        ASSERT_TRUE(stream.configure(small_configuration));
        // Many tests look for a line in the log, which needs printing to be enabled.
        ASSERT_TRUE(camera.ask<CISP_CMD_PRINT_ENABLE>({.enable = 1}));
    }

    // The payload is everything behind the header, as long as the room that was given, whether or
    // not the command has filled it.
    struct Reply {
        chip::CameraHost::Status status;
        Bytes payload;
    };
    /// Without the records of camera/wire, so that a field in the wrong place shows.
    Reply send(std::uint16_t id, Bytes payload, std::size_t room = 64, std::uint32_t to = wide) {
        // Three words lead each command, and the second and third are its number and the channel
        // it is for.
        const std::uint32_t header[] = {0, id, to};
        // Counted before the buffer grows: the command is told how many bytes were sent, while the
        // span's length says how much room the answer has.
        const std::size_t sent = sizeof(header) + payload.size();
        // The larger of the two is taken, so that a payload longer than the room isn't cut.
        payload.resize(std::max(room, payload.size()));
        const auto* const first = reinterpret_cast<const std::uint8_t*>(header);
        payload.insert(payload.begin(), first, first + sizeof(header));
        // What is in the log afterwards belongs to this command and not to an earlier one.
        log.clear();
        // The answer is written over the request in the same buffer, so bytes that a command
        // leaves alone come back as they were sent.
        const auto status = camera.ask(std::as_writable_bytes(std::span(payload)), sent);
        pass(1);
        return {status, {payload.begin() + sizeof(header), payload.end()}};
    }
    // Copies the words as they lie in memory, low byte first on a little-endian host: 12 becomes
    // 0C 00 00 00.
    static Bytes words(std::initializer_list<std::uint32_t> list) {
        const auto* const first = reinterpret_cast<const std::uint8_t*>(list.begin());
        return {first, first + 4 * list.size()};
    }
    // Gives back the status alone, since the tests of refused values need nothing else.
    chip::CameraHost::Status write(std::uint32_t property, std::uint32_t value) {
        return camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {{}, property, value}).status;
    }
    // The value field goes out filled with `before`. If 0xBAD comes back, the command has put
    // nothing there, which is how a property that nobody keeps is told from one that is 0.
    std::uint32_t read(std::uint32_t property, std::uint32_t before = 0xBAD) {
        return camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {{}, property, before})->value;
    }

    // An exchange that names no more than its number and bytes expects success, and leaves the
    // answer and the log unchecked: an empty reply compares nothing, and the empty line is part of
    // any text.
    struct Exchange {
        std::uint16_t id;
        Bytes sent;
        eCIspCmdStatus status = done;
        Bytes reply = {}; ///< how it begins
        const char* line = "";
    };
    // Sends the exchanges one after the other to the wide camera, so a later one sees what an
    // earlier one has set.
    void expect(std::initializer_list<Exchange> exchanges) {
        for (const Exchange& it : exchanges) {
            // A failure names its command. The row is used without a check, so each number in a
            // list must be known to wire::find.
            SCOPED_TRACE(wire::find(it.id)->name);
            Reply reply = send(it.id, it.sent, 256);
            // Cut to the expected length, so that just the beginning of the answer is compared. An
            // expected reply longer than the 256 bytes of room would be filled up with zeros here.
            reply.payload.resize(it.reply.size());
            EXPECT_EQ(reply.status, it.status);
            EXPECT_EQ(reply.payload, it.reply);
            EXPECT_THAT(log, testing::HasSubstr(it.line));
        }
    }

    chip::CameraStream stream{camera, wide};
};

} // namespace

// Where a setting can be read back, the reading command follows the setting one. A refused value
// stands beside an accepted one where a limit is tested: 1152 is 18 times 64 and passes as a
// line's length, 1104 is no multiple of 64 and fails.
TEST_F(Commands, WhatIsSetComesBackAndWhatIsOutOfRangeIsRefused) {
    // Bytes in braces are often 16-bit numbers, low byte first: 0x2C, 1 is 300 and 0x58, 2 is 600,
    // as the log confirms. The first 0x050F doesn't carry 0x343, the number that 0x015A reports,
    // so 0x0519 answers 0. The second carries it, and 0x0519 answers 1 and the ten words.
    expect({
        {0x011C, words({12, 100, 25})},
        {0x011D, words({12}), done, words({12, 100, 25})},
        {0x011C, words({13, 100, 25}), failed},
        {0x8104, words({3, 1, 2, 3, 4})},
        {0x8105, words({3}), done, words({3, 1, 2, 3, 4})},
        {0x015A, {}, done, words({1, 0x343})},
        {0x0106, words({99}), failed, words({99, 0, 0, 0, 0, 1})}, // its pools are there
        {0x0121, {8, 0}, failed},
        {0x0141, words({4, 1})},
        {0x0148, {}, done, words({1, 0}), "Validate:1 (Projector=0 Sensor=0 PowerSupply=0)"},
        {0x0149, words({1, 0, 4}), failed, {}, "CMD = 0x149: UNKNOWN COMMAND"},
        {0x014A, words({9 << 16, 0}), failed, {}, "UNKNOWN SysCfgKey 9"},
        {0x014A, words({3 << 16, 5, 0}), failed},
        {0x0153, words({0})},
        {0x0153, words({2, 1, 0, 0}), failed},
        {0x0155, words({1}), failed},
        {0x015B, words({10})}, // it has no such pool
        {0x020C, words({0}), failed},
        {0x020E, words({0}), failed},
        {0x050D, {5, 0}},
        {0x050D, {10, 0}, failed},
        {0x050F, words({1, 2, 3, 4, 5, 6, 7, 8, 9, 10})},
        {0x0519, {}, done, words({0})}, // that was for another module
        {0x050F, words({0, 0, 0x343, 0, 5, 6, 7, 8, 9, 10})},
        {0x0519, {}, done, words({1, 0, 0, 0x343, 0, 5, 6, 7, 8, 9, 10})},
        {0x0606, {4, 0, 0, 0}, failed},
        {0x0609, {1, 0, 7, 0}, done, {}, "Projector Sel  [Type 1, Param 7]"},
        {0x0700, {10, 0, 200, 0}, done, {}, "Focus Limit Set [10, 200]"},
        {0x0701, {}, done, {10, 0, 200, 0}},
        {0x0704, {6}},
        {0x0705, {}, done, {6}},
        {0x070C, {0x2C, 1, 0x58, 2}},
        {0x070D, {}, done, {0x2C, 1, 0x58, 2}, "Native Focus Limit Get [300, 600"},
        {0x080E, {3}, failed},
        {0x0814, {1, 0}, done, {0, 4}},
        {0x0815, {0xE8, 3, 0, 0, 1, 0, 1, 0}, failed},
        {0x0F02, words({5, 0, 0})},
        {0x0F02, words({6, 0, 0}), failed, {}, "Unknown NVStorage device 6."},
        {0x1002, {}},
        {0x1004, {}, failed},
        {0x5009, words({0, 64 | 64 << 16, 0xFFC0})},
        {0x5009, words({0, 64 | 64 << 16, 0x10000}), failed},
        {0x6002, words({4 | 552 << 16, 656 | 1152 << 16, 0})},
        {0x6002, words({4 | 552 << 16, 656 | 1104 << 16, 0}), failed}, // lines of 64 bytes
        {0x6002, words({2 | 3000 << 16, 1 | 24'040 << 16, 0})},        // points are one line
        {0x8106, {5, 0}, failed},
    });
}

TEST_F(Commands, AModulesMemoryIsReadAsFarAsTheAnswerHasRoom) {
    const Bytes& nvm = system.cameras[wide].module.nvm;
    // The request is an offset and a length, and both stay in front of the answer's data. Room for
    // 48 bytes therefore holds 8 + 40, bytes 16 to 55 of the memory, and the 41st byte below no
    // longer fits.
    const Reply piece = send(0x0501, words({16, 40}), 48);
    ASSERT_EQ(piece.status, done);
    EXPECT_EQ(Bytes(piece.payload.begin() + 8, piece.payload.end()), Bytes(&nvm[16], &nvm[56]));
    EXPECT_EQ(send(0x0501, words({16, 41}), 48).status, failed);

    const sCIspShadingInfo grid =
        camera.ask<CISP_CMD_CH_SENSOR_PERMODULE_LSC_INFO_GET>(wide)->value;
    // Four values for each point of the grid, one byte each. The size also sets the room for the
    // next command, so a wrong one has to end the test here.
    ASSERT_EQ(grid.bytes, 4 * grid.columns * grid.rows);
    // One byte comes before the table. With room for the table alone, the same command is refused
    // below.
    const Reply shading = send(0x0508, {}, 1 + grid.bytes);
    EXPECT_EQ(shading.payload[0], 1);
    EXPECT_EQ(std::ranges::max(shading.payload), 255); // the centre's light
    EXPECT_EQ(send(0x0508, {}, grid.bytes).status, failed);
}

TEST_F(Commands, SectionsOfTheMetadataAreAddedWhileTheHostHasLentNoBuffers) {
    const auto add = [&](std::uint16_t section) {
        return camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(wide, {.section = section, .enable = 1});
    };
    // The section is added first and the stream configured after it, so the size that the command
    // has answered can be compared with the one the stream now reports.
    const auto answer = add(CISP_META_DATA_CBAF_DEBUG);
    ASSERT_TRUE(answer && stream.configure(small_configuration));
    EXPECT_EQ(answer->size, stream.info().metaData.size);

    // Stays true once a frame has brought the section, whatever later frames hold. The callback is
    // set before the start so that the first frame isn't missed.
    bool arrives = false;
    stream.on_delivery = [&](const chip::CameraHost::Delivery& delivery) {
        const auto block = delivery.of(CISP_POOL_META);
        arrives |= !HostBlock(block.data(), block.size()).bytes(CISP_META_DATA_CBAF_DEBUG).empty();
    };
    ASSERT_TRUE(stream.start() && stream.wait_for_frames(1));
    EXPECT_TRUE(arrives);
    // The stream has its buffers by now, and their size can't grow any more.
    EXPECT_FALSE(add(CISP_META_DATA_BLUR_AF_DEBUG));
}

TEST_F(Commands, AResetOfTheMetadatasSectionsBringsBackThoseThatWereOff) {
    // The record's enable is left at 0, so asking for the size also switches the section off.
    const auto size_without = [&](std::uint16_t section) {
        return camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(wide, {.section = section})->size;
    };
    // This is already the size without the TOT section. The next line takes AE away as well, so
    // the size must shrink.
    const std::uint32_t usual = size_without(CISP_META_DATA_TOT);
    EXPECT_LT(size_without(CISP_META_DATA_AE), usual);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_META_DATA_SECTION_RESET>(wide));
    // TOT is switched off once more, to compare like with like. If the reset had left AE off, the
    // size would still be smaller than before.
    EXPECT_EQ(size_without(CISP_META_DATA_TOT), usual);
}

TEST_F(Commands, WhereALensStandsIsPrintedAsItIs) {
    log.clear();
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_DISTORTION_DATA_GET>(wide));
    pass(1);
    // The text goes as far as the first number of the matrix, so it is the value that is checked
    // and not merely the heading.
    EXPECT_THAT(log, testing::HasSubstr("extrinsicMatrix =\n1.000000, "));
}

TEST_F(Commands, TheBusesAreOpenToTheHost) {
    ASSERT_TRUE(stream.start() && stream.wait_for_frames(1));
    const std::uint32_t sensor = system.cameras[wide].chip().bus_address;
    // What is read stands at the upper end of the word: two bytes give 0xABCD0000, and one byte
    // from the next address gives 0xCD000000, so the write has put its high byte first. An address
    // at which nothing answers is refused, and so are 5 bytes, more than the word holds. The
    // module's memory, readable in the test above without a stream, must wait while one runs.
    expect({
        {0x010C, words({sensor, 0x1234, 2, 0xABCD, 2})},
        {0x010B, words({sensor, 0x1234, 2, 0, 2}), done, words({sensor, 0x1234, 2, 0xABCD0000})},
        {0x010B, words({sensor, 0x1235, 2, 0, 1}), done, words({sensor, 0x1235, 2, 0xCD000000})},
        {0x010B, words({0x7E, 0x1234, 2, 0, 2}), failed},
        {0x010B, words({sensor, 0x1234, 2, 0, 5}), failed},
        {0x0501, words({0, 4}), not_now},
    });
    // Channel 4 is one beyond the last, as the range in the log shows.
    EXPECT_EQ(send(0x010B, words({sensor, 0, 2, 0, 2}), 64, 4).status, failed);
    EXPECT_THAT(log, testing::HasSubstr("invalid I2C: [0, 3]"));
    EXPECT_EQ(send(0x0005, words({1, 0xDEAD}), 8, 0x10000).status, failed) << "the firmware's code";
}

TEST_F(Commands, ALinksRateIsChosenByItsPlaceOrByItsCode) {
    ASSERT_TRUE(stream.start() && stream.wait_for_frames(1));
    // It isn't enough that the command is accepted: four more frames must arrive at the new rate.
    // After a refusal nothing is waited for.
    const auto chosen = [&](std::uint32_t rate) {
        return bool(camera.ask<CISP_CMD_CH_CAMERA_MIPI_FREQ_SELECT>(wide, {.value = rate})) &&
               stream.wait_for_frames(4);
    };
    // Taken from the signal that the sensor sends, not from what the controller believes it has
    // set.
    const auto rate = [&] { return system.cameras[wide].frame().signal.bits_a_second; };
    EXPECT_TRUE(chosen(1));
    EXPECT_EQ(rate(), 6'100'000'000u);
    EXPECT_TRUE(chosen(32000));
    EXPECT_EQ(rate(), 6'400'000'000u);
    // 5 is neither a place in the list nor a code. The stream must go on after the refusal, which
    // the next line checks.
    EXPECT_FALSE(chosen(5));
    EXPECT_TRUE(stream.wait_for_frames(2) && stream.stop());
}

TEST_F(Commands, TheTorchShinesAndTheLensMoves) {
    ASSERT_TRUE(stream.start() && stream.wait_for_frames(1));
    // The torch has two lights, and either of them counts.
    const auto lit = [&] {
        const auto torch = system.cameras.flash(0).torch();
        return torch.cool + torch.warm > 0;
    };
    EXPECT_EQ(send(0x0603, words({1})).status, done);
    EXPECT_TRUE(lit());
    EXPECT_EQ(send(0x060C, {}).status, done);
    EXPECT_FALSE(lit());

    const auto before = system.cameras.actuator(wide).code();
    ASSERT_EQ(write(0x710, 1), done);
    EXPECT_EQ(send(0x0702, words({200, 0})).status, done);
    // The lens moves with the frames, so its position is read after a few of them. A larger code
    // than before shows that it has really moved.
    ASSERT_TRUE(stream.wait_for_frames(3));
    EXPECT_GT(system.cameras.actuator(wide).code(), before);
    EXPECT_EQ(send(0x0703, {}).payload[0], 200);

    // The torch belongs to the wide camera here, so the tele camera's stream may come and go
    // without putting it out. Property 0x749 of the wide camera must follow the light, because its
    // focus depends on it.
    EXPECT_EQ(send(0x0603, words({1})).status, done);
    chip::CameraStream other{camera, tele};
    ASSERT_TRUE(other.configure(small_configuration) && other.start() && other.stop());
    EXPECT_TRUE(lit());
    EXPECT_EQ(read(0x749), 1);
    ASSERT_TRUE(stream.stop());
    EXPECT_FALSE(lit());
    EXPECT_EQ(read(0x749), 0) << "focus goes on as if the torch shone";

    // A flashlight needs no stream, and its client may leave without a word.
    EXPECT_EQ(send(0x0603, words({1})).status, done);
    EXPECT_TRUE(lit());
    EXPECT_EQ(read(0x749), 1);
    EXPECT_EQ(send(0x0609, words({3})).status, failed) << "it is no projector";
    constexpr std::uint16_t given_channels = 1;
    // Stops the wide camera alone. The tele camera stays on and keeps the supply up, so the light
    // must be put out by the stop itself and not by a loss of power.
    ASSERT_TRUE(camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = 1 << wide}));
    EXPECT_FALSE(lit()) << "the other camera keeps the supply on";
    // The camera has to be there again before its property can be asked for, and it must not
    // remember the torch.
    ASSERT_TRUE(camera.start(1 << wide));
    EXPECT_EQ(read(0x749), 0);

    EXPECT_EQ(send(0x0603, words({1})).status, done);
    EXPECT_TRUE(lit());
    // A sleep takes the light away without any command for the torch, and the property has to
    // follow here too.
    ASSERT_TRUE(system.sleep());
    EXPECT_EQ(read(0x749), 0) << "it is dark after a sleep";
}

/// The rear cameras share it. A film goes over from one to the other.
TEST_F(Commands, TheTorchIsOfTheCameraThatHasLitItLast) {
    chip::CameraStream other{camera, tele};
    ASSERT_TRUE(other.configure(small_configuration) && other.start() && stream.start());
    // The order counts: the wide camera lights the torch first and the tele camera takes it over.
    for (const std::uint32_t each : {wide, tele})
        ASSERT_EQ(send(0x0603, words({1}), 64, each).status, done);
    // The wide camera no longer owns the light, so its stop must leave it on. Property 0x749 stays
    // 1 as well, although read() asks the wide camera.
    ASSERT_TRUE(stream.stop());
    const auto torch = system.cameras.flash(0).torch();
    EXPECT_GT(torch.cool + torch.warm, 0);
    EXPECT_EQ(read(0x749), 1) << "focus goes on as if it were dark";
    ASSERT_TRUE(camera.start(1 << front));
    // The command is accepted by the front camera, but it must not touch the rear cameras' light
    // or their property.
    EXPECT_EQ(send(0x0602, {}, 64, front).status, done);
    EXPECT_EQ(read(0x749), 1) << "that one has no torch";
    // The tele camera has lit it last, so its stop puts the light out for both.
    ASSERT_TRUE(other.stop());
    EXPECT_EQ(read(0x749), 0);

    EXPECT_EQ(send(0x0603, words({1})).status, done);
    EXPECT_EQ(read(0x749), 1);
    // The same command with 0 instead of 1 is accepted, but it counts as dark.
    EXPECT_EQ(send(0x0603, words({0})).status, done);
    EXPECT_EQ(read(0x749), 0) << "no current, no light";
}

TEST_F(Commands, RegistersThatTheHostForcesUponASensorStaySoInTheNextSession) {
    // Goes through a complete stream, from configuration to stop, and looks for the line that is
    // printed when a forced register is written over the sensor's own settings. The log is cleared
    // first, so a line from the stream before can't count.
    const auto are_forced = [&] {
        log.clear();
        EXPECT_TRUE(stream.configure(small_configuration) && stream.start() &&
                    stream.wait_for_frames(1) && stream.stop());
        return log.find("sensor setting overwritten!") != std::string::npos;
    };
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_SENSOR_CUSTOM_SETTING_CONFIG>(wide, {{}, 1, {0x3001}, {1}}));
    EXPECT_TRUE(are_forced());
    // All cameras go off and the wide one comes back. The registers aren't sent again, so they
    // must have been kept.
    ASSERT_TRUE(camera.stop() && camera.start(1 << wide));
    EXPECT_TRUE(are_forced());
}

TEST_F(Commands, PropertiesGoWhereTheirNumberSays) {
    // These are switches: any 5 written comes back as 1.
    for (const std::uint32_t property : {0x0008, 0x0009, 0x0700, 0x0710, 0x0C04}) {
        EXPECT_EQ(write(property, 5), done);
        EXPECT_EQ(read(property), 1u) << property;
    }
    // These keep the number as it was written.
    for (const std::uint32_t property : {0x000C, 0x0500, 0x0C03, 0x1602}) {
        EXPECT_EQ(write(property, 77), done);
        EXPECT_EQ(read(property), 77u) << property;
    }
    // Writing one of these succeeds and changes nothing, and reading it leaves the 0xBAD of the
    // request in place.
    for (const std::uint32_t idle : {0x0005, 0x1290, 0x1302, 0x1777, 0x6700, 0x7777, 0x10500}) {
        EXPECT_EQ(write(idle, 1), done);
        EXPECT_EQ(read(idle), 0xBADu) << idle;
    }
    const std::pair<std::uint32_t, std::uint32_t> refused[] = {
        {0x0001, 2}, {0x000B, 0}, {0x000D, 3},       {0x000E, 4},
        {0x0010, 1}, {0x0508, 4}, {0x0C03, 0x12345}, {0x1412, 5 << 16}};
    for (const auto& [property, value] : refused)
        EXPECT_EQ(write(property, value), failed) << property;
    // The refused 0x12345 above must not have replaced, even in part, the 77 from before.
    EXPECT_EQ(read(0x0C03), 77u);

    // At an end of its range the clock has no room to move.
    constexpr struct {
        std::uint32_t clock, asked;
        int dither;
    } steps[] = {{300, 4000, 0}, {400, 4000, 4000}, {533, 8000, 4000}};
    for (const auto& it : steps) {
        // The clock in MHz stands above the low byte. It is set before the dither, which is
        // limited by it: 300 leaves none of 4000, 400 takes all of it, and 533 takes 4000 of the
        // 8000 asked for.
        EXPECT_EQ(write(0x000D, it.clock << 8 | 1), done);
        EXPECT_EQ(write(0x0010, it.asked), done);
        EXPECT_EQ(CSystemConfigurator::Instance()->FreqDitherModeGet(), it.dither) << it.clock;
    }
}

/// The tele and the front camera have one engine.
TEST_F(Commands, AFocusFilterIsItsCamerasOwn) {
    // Reads the register in the engine's bank for live frames, so it shows what the hardware works
    // with and not what a command has stored.
    const auto threshold = [this] {
        using namespace isp::statistics;
        constexpr std::uint32_t live_bank = 1;
        return system.board.isp().bank(live_bank).read(bases[1] +
                                                       focus::horizontal_threshold.offset);
    };
    // All four thresholds get the same value, so that looking at one register is enough.
    const auto set = [this](std::uint16_t channel, std::uint16_t value) {
        return bool(camera.ask<CISP_CMD_VEMRA_CH_AFHORZFILT_THD_SET>(
            channel, {.value = {value, value, value, value}}));
    };
    ASSERT_TRUE(camera.start(1 << front));
    chip::CameraStream one(camera, tele), other(camera, front);
    // Set before the start, the tele camera's 100 must be in the register as soon as its stream
    // runs.
    ASSERT_TRUE(one.configure(0) && other.configure(0) && set(tele, 100) && one.start());
    EXPECT_EQ(threshold(), 100u);
    // The front camera's value is accepted and kept, but the engine is the tele camera's now. It
    // reaches the register when the front stream starts, and the tele camera's 100 comes back with
    // the tele stream.
    EXPECT_TRUE(set(front, 200));
    EXPECT_EQ(threshold(), 100u);
    ASSERT_TRUE(one.stop() && other.start());
    EXPECT_EQ(threshold(), 200u);
    ASSERT_TRUE(other.stop() && one.start());
    EXPECT_EQ(threshold(), 100u);

    // No frame takes the settings out of the filter's queue meanwhile.
    ASSERT_TRUE(one.standby(true));
    // 31 values and four switches pile up while no frame comes. None of them may be refused for
    // want of room, and the last value, 330, has to win.
    for (std::uint16_t value = 300; value <= 330; ++value)
        EXPECT_TRUE(set(tele, value));
    for (const std::uint8_t on : {1, 0, 1, 0})
        EXPECT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_LOCAL_HISTOGRAM_ENABLE>(tele, {.value = on}));
    ASSERT_TRUE(one.standby(false) && one.wait_for_frames(2));
    EXPECT_EQ(threshold(), 330u);

    // The 350 is set while the tele camera rests, and the front camera then takes the engine.
    // Neither that start nor the tele camera's stop may bring the waiting 350 into the register.
    ASSERT_TRUE(one.standby(true));
    pass(200);
    ASSERT_TRUE(set(tele, 350) && other.start() && one.stop());
    EXPECT_EQ(threshold(), 200u) << "what waited for the resting camera's next frame";

    // The host's own raw pictures are measured elsewhere.
    ASSERT_TRUE(other.stop() && camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(tele) &&
                camera.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STOP>(tele) && set(tele, 400) &&
                one.start());
    EXPECT_EQ(threshold(), 400u);
}

TEST_F(Commands, LocalHistogramsCoverTheViewAlsoWhereItsStatisticsAreHalved) {
    using namespace isp::statistics;
    // A binned stream is measured in bank 0, unlike the live bank that the other tests read.
    const auto end_of = [this](const isp::Region& region) {
        return get(system.board.isp().bank(0), region.end.in(bases[0]).x);
    };
    ASSERT_TRUE(camera.start(1 << wide));
    chip::CameraStream stream(camera, wide);
    ASSERT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_LOCAL_HISTOGRAM_ENABLE>(wide, {.value = 1}) &&
                stream.configure(binned) && stream.start() && stream.wait_for_frames(2));
    const std::uint32_t whole = end_of(histogram.region);
    // The local histograms may end less than 64 short of the whole view's end. Were they laid out
    // for the wrong scale, they would miss by far more. If the whole end were 0, the unsigned
    // subtraction would wrap and the check would fail, so an idle engine can't pass.
    EXPECT_GT(end_of(local::histogram_region), whole - 64) << whole;
}

TEST_F(Commands, StatisticsGoOnWhenTheirHostWantsMoreOfThemMeanwhile) {
    constexpr sCIspRectNormalized everywhere = {0, 0, 1000, 1000};
    // Divides the whole view, 0 to 1000 in thousandths, into the given number of tiles.
    const auto tiles = [&](std::uint16_t across, std::uint16_t down) {
        return bool(camera.ask<CISP_CMD_VEMRA_CH_TILE_REGION_SET>(
            wide, {.value = {across, down, everywhere}}));
    };
    // Frames alone don't prove that the statistics still come, so a capture of the colour
    // histogram must succeed too.
    const auto measures = [this] {
        return stream.wait_for_frames(3) &&
               camera.ask<CISP_CMD_VEMRA_CH_COLOR_HIST_CAPTURE>(wide).status == done;
    };
    ASSERT_TRUE(stream.configure(0) && tiles(8, 4) && stream.start() && measures());
    // From 8 by 4 to 16 by 16 is a step from 32 tiles to 256, made while the stream runs.
    EXPECT_TRUE(tiles(16, 16) && measures());
    // The second addition comes while the camera rests, and must be in force without harm when it
    // wakes.
    EXPECT_TRUE(stream.standby(true) &&
                camera.ask<CISP_CMD_VEMRA_CH_LOCAL_HISTOGRAM_ENABLE>(wide, {.value = 1}) &&
                stream.standby(false) && measures());
}

/// In the second round the other camera starts while the last frame is still measured, from memory.
TEST_F(Commands, ACameraThatRestsFindsItsEngineAsItHasLeftIt) {
    using namespace isp::statistics;
    constexpr std::uint32_t floating_window = 0x070C;
    // One register for each kind of statistics, so that a block which isn't restored shows in the
    // comparison.
    constexpr std::uint32_t settings[] = {
        tiles::region.end.x.offset, focus::region(0).end.x.offset, window::region(0).end.x.offset,
        histogram.region.end.x.offset, local::thumbnail_step.x.offset};
    ASSERT_TRUE(camera.start(1 << front));
    chip::CameraStream one(camera, tele), other(camera, front);
    // The binned stream is measured in bank 0 and the plain one in bank 1, so each round has to
    // look at its own bank.
    for (const auto& [configuration, bank] : {std::pair{0u, 1}, {binned, 0}}) {
        const auto engine = [&] {
            std::vector<std::uint32_t> all;
            for (const std::uint32_t at : settings)
                all.push_back(system.board.isp().bank(bank).read(bases[1] + at));
            return all;
        };
        ASSERT_TRUE(one.configure(configuration) && other.configure(0) && one.start() &&
                    one.wait_for_frames(3));
        const auto before = engine();
        // The front camera's property is changed while the tele camera uses the engine they share.
        // Two more frames pass, so that a setting that had wrongly been queued would have reached
        // the registers.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(front, {{}, floating_window, 1}) &&
                    one.wait_for_frames(2));
        EXPECT_EQ(engine(), before) << "that is for the other's next stream";
        // The front camera runs a whole stream with settings of its own during the rest. Once the
        // tele camera has had three frames again, the registers must be the same as in the
        // snapshot.
        ASSERT_TRUE(one.standby(true) && other.start() && other.wait_for_frames(3) &&
                    other.stop() && one.standby(false) && one.wait_for_frames(3));
        EXPECT_EQ(engine(), before) << configuration;
        // The next round configures both streams anew, so this one has to end first.
        ASSERT_TRUE(one.stop());
    }
}

/// Somebody taps on what is grey.
TEST_F(Commands, WhiteBalanceLooksWhereItsHostHasSaidInEachStream) {
    // Where the first window of the white balance starts, read from the engine. Each result below
    // is compared with an earlier reading, so the test needs no number of pixels.
    const auto place = [this] {
        using namespace isp::statistics;
        return system.board.isp().bank(1).read(bases[1] + window::region(0).start.x.offset);
    };
    // A window of 200 by 200 thousandths whose corner is at the given place.
    const auto tap = [this](std::uint16_t channel, std::uint16_t at) {
        return bool(camera.ask<CISP_CMD_VEMRA_CH_AWB_WINDOW_PARAM_SET>(
            channel, {.winID = 0, .window = {at, at, 200, 200}}));
    };
    ASSERT_TRUE(camera.start(1 << front));
    chip::CameraStream one(camera, tele), other(camera, front);
    ASSERT_TRUE(one.configure(0) && other.configure(0) && one.start() && one.wait_for_frames(2));
    const std::uint32_t whole = place();
    ASSERT_TRUE(tap(tele, 400) && one.wait_for_frames(3));
    const std::uint32_t tapped = place();
    EXPECT_NE(tapped, whole);
    // Stopping and starting without a new configuration keeps the tapped window.
    ASSERT_TRUE(one.stop() && one.start() && one.wait_for_frames(2));
    EXPECT_EQ(place(), tapped);

    // The second tap is for the resting tele camera, so the front camera's stream must show the
    // whole view: neither the first tap nor the second belongs to it.
    ASSERT_TRUE(one.standby(true) && other.start() && tap(tele, 600) && other.wait_for_frames(2));
    EXPECT_EQ(place(), whole);
    ASSERT_TRUE(other.stop() && one.standby(false) && one.wait_for_frames(2));
    // The place is now that of the second tap. Were the tap at 600 lost, the first one or the
    // whole view would show instead.
    EXPECT_NE(place(), tapped);
    EXPECT_NE(place(), whole);
    // A new configuration, in contrast to a mere restart, gives up the tapped window.
    ASSERT_TRUE(one.stop() && one.configure(0) && one.start() && one.wait_for_frames(2));
    EXPECT_EQ(place(), whole);
}

TEST_F(Commands, AWindowOfTheWideCamerasIsLargerInTheTelesView) {
    // The top bit of the channel marks a command that is for the camera's group.
    constexpr std::uint32_t tele_of_group = tele | 1u << 31;
    // The payload is a word of 0 and four 16-bit numbers, low byte first, which makes the 12 bytes
    // that the commands below give as their room.
    const auto window = [](std::initializer_list<std::uint16_t> thousandths) {
        Bytes bytes = words({0});
        for (const std::uint16_t it : thousandths) {
            bytes.push_back(it & 0xFF);
            bytes.push_back(it >> 8);
        }
        return bytes;
    };
    // The tele camera sees the middle half of the wide view, so distances from the centre double:
    // a corner at 400 lies 100 before 500 and goes to 300, and a size of 200 becomes 400.
    EXPECT_EQ(send(0x8200, window({400, 400, 200, 200}), 12, tele_of_group).status, done);
    EXPECT_EQ(send(0x8204, words({0}), 12, tele).payload, window({300, 300, 400, 400}));

    // The front cameras' windows aren't mapped.
    ASSERT_TRUE(camera.start(1 << front));
    constexpr std::uint32_t front_of_group = front | 1u << 31;
    EXPECT_EQ(send(0x8200, window({400, 400, 200, 200}), 12, front_of_group).status, done);
    EXPECT_EQ(send(0x8204, words({0}), 12, front).payload, window({400, 400, 200, 200}));
}

TEST_F(Commands, ThePreviewLeavesFramesOutUntilItsRateIsTheStreamsAgain) {
    // The service answers through its parameters, and the last one is the period: 1 lets every
    // frame through to the preview, 3 lets one in three through.
    const auto period = [] {
        constexpr std::uint16_t preview_slot = 17;
        int index = -1, table = -1;
        std::uint32_t pattern = 0, every = 0;
        CPipelineDecimationService::instance->GetConfigSetting(preview_slot, index, table, pattern,
                                                               every);
        return every;
    };
    // At 30 frames a second, 15 makes a period of 2 and 10 one of 3. A rate of 0 must leave
    // nothing out, and must not end in a division by it.
    constexpr std::pair<int, unsigned> rates[] = {{30, 1}, {15, 2}, {10, 3}, {30, 1}, {0, 1}};
    for (const auto& [rate, expected] : rates) {
        // The rate travels in 256ths of a frame a second, so 15 is sent as 3840.
        const auto fps = static_cast<std::uint16_t>(rate << 8);
        ASSERT_TRUE(
            camera.ask<CISP_CMD_PREVIEW_FRAME_RATE_SET>({.frameRate = fps, .pool = CISP_POOL_YCC}));
        EXPECT_EQ(period(), expected) << rate;
    }

    constexpr std::uint32_t at_240 = 3;
    // Asked for while the slow configuration is still in force. The fast one that follows has to
    // work out its period from the same wish.
    ASSERT_TRUE(
        camera.ask<CISP_CMD_PREVIEW_FRAME_RATE_SET>({.frameRate = 10 << 8, .pool = CISP_POOL_YCC}));
    const auto fast = [&] { return bool(stream.configure(at_240)); };
    ASSERT_TRUE(fast());
    const std::uint32_t slowed = period();
    EXPECT_GT(slowed, 4u); // as often as it comes without being slowed down
    ASSERT_TRUE(camera.stop() && camera.start(1 << wide) && fast());
    EXPECT_EQ(period(), slowed) << "it holds until the host sets another";

    // Also for the slow streams, which have had one of their own.
    constexpr std::uint16_t none = 0xFFFF;
    // Each wish is made at the fast stream, and the period is read after the change to the slow
    // one. The value must therefore be worked out again for 30 frames a second, where a wish for
    // 15 gives 2, and `none` takes the wish back.
    for (const auto& [fps, expected] :
         {std::pair<std::uint16_t, unsigned>{15 << 8, 2}, {30 << 8, 1}, {15 << 8, 2}, {none, 1}}) {
        ASSERT_TRUE(fast() && camera.ask<CISP_CMD_PREVIEW_FRAME_RATE_SET>(
                                  {.frameRate = fps, .pool = CISP_POOL_YCC}));
        ASSERT_TRUE(stream.configure(small_configuration));
        EXPECT_EQ(period(), expected) << fps;
    }

    // Back to a fast stream's usual one, with and without a new configuration.
    ASSERT_TRUE(fast());
    // With no wish left, the fast stream's own period is 4, so 240 frames a second leave 60 for
    // the preview.
    EXPECT_EQ(period(), 4);
    // Three wishes in a row without a configuration between them. The last one withdraws the
    // others, so the usual period must return and not the 1 that 240 would give.
    for (const std::uint16_t fps : {10 << 8, 240 << 8, int{none}})
        ASSERT_TRUE(
            camera.ask<CISP_CMD_PREVIEW_FRAME_RATE_SET>({.frameRate = fps, .pool = CISP_POOL_YCC}));
    EXPECT_EQ(period(), 4);
    // A wish for the full rate differs from having none: it also lifts the period that the fast
    // stream has by itself.
    ASSERT_TRUE(camera.ask<CISP_CMD_PREVIEW_FRAME_RATE_SET>(
        {.frameRate = 240 << 8, .pool = CISP_POOL_YCC}));
    EXPECT_EQ(period(), 1) << "the host wants them all";
}

TEST_F(Commands, AConfigurationNamesThePoolsAndWhatTheyNeed) {
    // Copies the four bytes, since an offset into a byte vector promises no alignment. An offset
    // beyond the payload throws instead of reading past it.
    const auto word_at = [](const Bytes& payload, std::size_t offset) {
        std::uint32_t word;
        std::memcpy(&word, &payload.at(offset), sizeof(word));
        return word;
    };
    // The first command asks the wide camera for what it is configured to, the second asks the
    // tele camera about configuration 0 by its number.
    const Reply current = send(0x0105, {}, 0xA0), asked = send(0x0106, words({0}), 0xA0, tele);
    constexpr std::pair<std::size_t, std::uint32_t> pools[] = {
        {0x14, 1}, {0x30, 3}, {0x3C, 5}, {0x54, 6}, {0x58, 7}, {0x60, 9}, {0x74, 20}, {0x78, 21}};
    for (const auto& [offset, pool] : pools) {
        EXPECT_EQ(word_at(current.payload, offset), pool);
        // The tele camera's pools are numbered 31 higher than the wide one's: 1 becomes 32 and 21
        // becomes 52.
        EXPECT_EQ(word_at(asked.payload, offset), 31 + pool);
    }
    // These places hold 64 instead of a pool, which is beyond the highest number above, 52.
    for (std::size_t offset : {0x18, 0x1C, 0x20, 0x24, 0x28, 0x2C, 0x34, 0x38})
        EXPECT_EQ(word_at(current.payload, offset), 64u);
    EXPECT_EQ(word_at(current.payload, 0), small_configuration);

    // The shortest exposure is a line, to the nearest microsecond.
    const sCIspCmdChCameraConfigGet& it = stream.configuration();
    // The length of a line divided by the pixel clock gives seconds. A line of 4000 at 400 MHz,
    // for instance, would give 10 microseconds.
    EXPECT_EQ(word_at(current.payload, 0x68), std::lround(1e6 * it.lineLength / it.pixelClock));
}

TEST_F(Commands, WhileCamerasRunInStepACommandReachesThoseItIsFor) {
    constexpr std::uint32_t to_group = 1u << 31;
    // Sends a command and returns the channels on which the log says it ran, "01" for both. A
    // command for the group is printed with the top bit in its channel, so both forms of the
    // number are looked for.
    const auto ran_on = [&](std::uint16_t id, Bytes payload, std::uint32_t to) {
        EXPECT_EQ(send(id, payload, 16, to).status, done);
        const auto has = [&](const std::string& text) { return log.find(text) != log.npos; };
        std::string channels;
        for (const std::string each : {"0", "1"})
            if (has("CH = " + each + " CMD") || has("CH = 8000000" + each + " CMD"))
                channels += each;
        return channels;
    };
    // The cameras aren't in step yet, so even a command for the group stays with the tele camera.
    EXPECT_EQ(ran_on(0x0226, {}, tele | to_group), "1");
    ASSERT_EQ(send(0x0138, words({1})).status, done);
    EXPECT_EQ(ran_on(0x0226, {}, tele | to_group), "01"); // exposure rests on both
    // Without the group's bit the command stays with the camera it names, also while the two are
    // in step.
    EXPECT_EQ(ran_on(0x0227, {}, tele), "1");
    EXPECT_EQ(ran_on(0x8206, {1}, tele), "1");
    // From here on the wide camera is the one that measures, so a command about statistics that is
    // sent to the tele camera runs on the wide one.
    ASSERT_TRUE(camera.ask<CISP_CMD_STATS_MASTER_SET>({.channel = wide, .mode = 1}));
    EXPECT_EQ(ran_on(0x8206, {1}, tele), "0"); // the wide camera measures for both
    constexpr std::uint32_t focus_together = 0x0009;
    ASSERT_EQ(write(focus_together, 1), done);

    // Both hold until the host sets them anew.
    ASSERT_TRUE(camera.stop() && camera.start(1 << wide | 1 << tele));
    EXPECT_EQ(read(focus_together), 1u);
    ASSERT_EQ(send(0x0138, words({1})).status, done);
    EXPECT_EQ(ran_on(0x8206, {1}, tele), "0");

    // That ends when it leaves, whether a front pair is in step before or after.
    const auto front_in_step = [&] {
        return bool(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(front, {.value = 1}));
    };
    ASSERT_TRUE(camera.start(1 << front) && front_in_step());
    EXPECT_EQ(send(0x3406, words({front, 0, 0}), 12, front | to_group).status, done);
    EXPECT_EQ(ran_on(0x8206, {1}, tele), "0") << "the front pair's roles are its own";
    // Without the wide camera nobody measures for the tele one, which must get its own commands
    // again. Putting the front pair in step once more must not bring the old role back.
    ASSERT_TRUE(camera.ask<CISP_CMD_STOP>({.mode = 1, .channelMask = 1 << wide}));
    EXPECT_EQ(ran_on(0x8206, {1}, tele), "1");
    ASSERT_TRUE(front_in_step());
    EXPECT_EQ(ran_on(0x8206, {1}, tele), "1");

    // Or when the tele camera leaves alone.
    ASSERT_TRUE(camera.start(1 << wide));
    // The same ending from the other side: the tele camera joins and leaves by its own command
    // while the wide one stays on.
    ASSERT_EQ(send(0x0138, words({1}), 16, tele).status, done);
    EXPECT_EQ(ran_on(0x8206, {1}, tele), "0");
    ASSERT_EQ(send(0x0138, words({0}), 16, tele).status, done);
    ASSERT_TRUE(front_in_step());
    EXPECT_EQ(ran_on(0x8206, {1}, tele), "1");
}

TEST_F(Commands, ASessionBindsCamerasIntoAGroup) {
    constexpr std::uint32_t to_group = 1u << 31;
    // The mask 3 has the bits of channels 0 and 1, the wide and the tele camera.
    sCIspCmdMultiCamSessionCreate session = {.numCh = 2, .chMask = 3, .numGrps = 1};
    session.groups[0] = {2, 3, 1};
    ASSERT_TRUE(camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session));
    EXPECT_EQ(send(0x3405, {2, 0}, 4, to_group).status, done);
    EXPECT_THAT(log, testing::HasSubstr("maxNumActiveTM 2 totalChInGroup 2"));
    EXPECT_EQ(send(0x3404, {2, 0}, 4, to_group).status, failed);
    // Channel 4 doesn't exist, so it can't be given a role.
    EXPECT_EQ(send(0x3406, words({4, 0, 0}), 12, to_group).status, failed);
    // Nobody has asked for a camera that measures for both.
    EXPECT_EQ(send(0x3406, words({wide | front << 8, 0, 0}), 12, to_group).status, done);
    EXPECT_EQ(send(0x3406, words({wide | front << 8, 1, 0}), 12, to_group).status, failed);
    // The older command reports success while a session is active, but the log shows that it was
    // ignored.
    EXPECT_EQ(send(0x012C, {1}).status, done);
    EXPECT_THAT(log, testing::HasSubstr("MultiCamSession Active, ignore old API, Cnt 2"));

    // This command doesn't go through send(), which would have cleared the log, and an earlier
    // line could match.
    log.clear();
    ASSERT_TRUE(camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session));
    EXPECT_THAT(log, testing::HasSubstr("Destroy Session")); // a new one replaces it

    ASSERT_TRUE(camera.ask<CISP_CMD_MULTICAM_SESSION_DESTROY>());
    // The group went with its session, so a command that was accepted before must fail now.
    EXPECT_EQ(send(0x3405, {1, 0}, 4, to_group).status, failed);

    // Without a session the cameras that are enabled form one.
    for (const std::uint32_t each : {wide, tele})
        EXPECT_EQ(send(0x012C, {1}, 4, each).status, done);
    // Nothing but the two single commands has named the cameras, and the group still counts both
    // of them.
    EXPECT_EQ(send(0x3405, {1, 0}, 4, to_group).status, done);
    EXPECT_THAT(log, testing::HasSubstr("totalChInGroup 2"));
}

TEST_F(Commands, ACameraWaitsForNoLeaderOfAFormerGroup) {
    const auto in_step = [&](std::uint32_t mode) {
        return bool(camera.ask<CISP_CMD_CH_MS_SYNC_SET>(wide, {.value = mode}));
    };
    const auto destroy = [&] { return bool(camera.ask<CISP_CMD_MULTICAM_SESSION_DESTROY>()); };
    // Three ways in which a group led by the tele camera can end. Each must leave nothing behind
    // that a later stream waits for. The lambdas differ in type, so the array holds them as
    // std::function.
    const std::pair<const char*, std::function<bool()>> ends[] = {
        {"a session of its own", destroy},
        {"while the cameras are in step", [&] { return in_step(1) && destroy() && in_step(0); }},
        {"with a sleep", [&] { return system.sleep(); }},
    };
    sCIspCmdMultiCamSessionCreate led_by_tele = {.numCh = 1, .chMask = 1 << tele, .numGrps = 1};
    led_by_tele.groups[0] = {1, 1 << tele, 1};
    for (const auto& [how, end] : ends) {
        SCOPED_TRACE(how);
        ASSERT_TRUE(camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(led_by_tele) && end());
        // The wide camera starts in step while the tele camera has no stream. If it still took
        // that one for its leader, no frame would come and the wait below would fail.
        ASSERT_TRUE(in_step(1) && stream.configure(small_configuration) && stream.start());
        EXPECT_TRUE(stream.wait_for_frames(1));
        // Puts everything back, so that the next way begins from the same state.
        ASSERT_TRUE(stream.stop() && in_step(0));
    }
}

TEST_F(Commands, CaptureRefusesFramesForATimeOfFlightSensor) {
    // Goes through the numbers one by one, so each number between the two ends must have a row, as
    // the result is used unchecked.
    for (std::uint16_t id = CISP_CMD_CH_TOF_PRELOAD_FRAME_SET;
         id <= CISP_CMD_CH_TOF_PROJECTOR_COMPLIANCE_GET; ++id) {
        const wire::CommandRow& row = *wire::find(id);
        // The payload has exactly the size that the table gives, less the header, so the refusal
        // can't be put down to a wrong length.
        EXPECT_EQ(send(id, Bytes(row.size - sizeof(wire::Bare))).status, failed) << row.name;
        EXPECT_THAT(log, testing::HasSubstr("is not supported"));
    }
}

TEST_F(Commands, DetectionLensAndDepthAnswer) {
    EXPECT_EQ(write(0x1800, 1), done);
    EXPECT_EQ(write(0x1913, 2), failed);
    // The order matters again: 0x0D02 answers 2, 10, 10 after 0x0D03, and 0 once 0x0D0A has been
    // sent. Some numbers are signed 256ths: 0x80, 0xFE is 0xFE80, or -384, and -384 / 256 is the
    // -1.5 in the log.
    expect({
        {0x0681, {0x80, 0xFE}, done, {}, "Margin to  [-1.500000]"},
        {0x0740, words({256, 0}), failed}, // the module has no stabiliser
        {0x0791, words({7}), failed, {}, "Invalid APS clamping mode  0x00000007"},
        {0x061D, {}, done, {0x01, 0x10}},
        {0x0D05, {2}},
        {0x0D05, {1}, done, {}, "KESTO Toggle On"}, // beside what has been on
        {0x0D00, {}},
        {0x0D03, {99, 0, 0, 0, 0, 0, 0, 0, 0}, done, words({10})},
        {0x0D02, {}, done, words({2, 10, 10})},
        {0x0D04, {}, failed},
        {0x0D0A, {}},
        {0x0D02, {}, done, words({0})},
        {0x0D06, words({640, 482}), failed},
        {0x0D0C, {0xF4, 1, 0, 0, 0xF4, 1, 0xF4, 1}},
        {0x0D0D, {}, done, {0xF4, 1, 0, 0, 0xF4, 1, 0xF4, 1}},
        {0x3000, words({5, 0, 0, 0}), failed, {}, "KVZ (INVALID)"},
        {0x3009, words({0, 128}), failed},
        {0x014A, words({0, 16, 0x200, 0, 0, 0}), failed, {}, "SysCfgKey corrupted. 0 fe 200"},
    });
    // The memory is lent to the camera for as long as this object lives, so it has to outlast the
    // commands that name its address.
    const chip::SharedMemory file = machine.lend(9000);
    const auto address = static_cast<std::uint32_t>(file.address);
    for (const std::uint32_t type : {19, 255}) // spots and a calibration, which it doesn't hold
        EXPECT_EQ(
            camera.ask<CISP_CMD_CH_DATA_FILE_LOAD>(wide, {.value = {type, address, 9000}}).status,
            failed);
}

// Starts from the bare camera system and not from Commands, so each test turns on the cameras and
// the printing that it needs.
struct Identification : WholeCamera {
    chip::DepthCamera depth{system};
};

TEST_F(Identification, SetsItsFrameRateWhenItBegins) {
    ASSERT_TRUE(camera.start(1 << infrared) && camera.ask<CISP_CMD_PRINT_ENABLE>({.enable = 1}));
    ASSERT_TRUE(depth.configure({}) && depth.start([](const auto&) {}));
    // Begins an identification at the given rate, in 256ths of a frame a second, and lets some
    // time pass so that its effects can show in the log.
    const auto start = [&](std::uint32_t rate) {
        log.clear();
        const auto begun = camera.ask<CISP_CMD_CH_KVZ_START>(
            infrared, {.mode = KVZ_FLOW_ENROLLMENT, .frameRate = rate << 8});
        pass(10);
        return begun.status;
    };
    EXPECT_EQ(start(15), done);
    EXPECT_THAT(log, testing::HasSubstr("fps=15, ")) << "the clock is asked for it";
    // The refused start must have no effect at all: neither does the log show a request for 10,
    // nor does the limit below leave 15.
    EXPECT_EQ(start(10), failed) << "one is under way";
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("fps=10")));
    EXPECT_EQ(camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_GET>(infrared)->value, 15u << 8);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_KVZ_STOP>(infrared) && depth.stop());
}

// The proximity sensor needs time between the frames of an identification, but not of later
// streams.
TEST_F(Identification, LeavesTheHostItsFrameRate) {
    constexpr std::uint8_t interleaved = 3, alone = 2;
    ASSERT_TRUE(camera.start(1 << infrared) && depth.configure({}));
    // The host's own limit of 25 is what must come back whenever the identification doesn't need a
    // lower one.
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(infrared, {.value = std::uint32_t{25} << 8}));
    // Rounds to the nearest whole rate, because a limit worked out by way of exposure times may
    // miss by a little: 5119 / 256 still counts as 20.
    const auto rate = [&] {
        return (camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_GET>(infrared)->value + 128) >> 8;
    };
    // Announces the proximity sensor's mode, starts a stream and returns the limit it begins with.
    // For the last stream the identification ends while the frames still run, and the host's 25
    // must be back at once. The times passed in grow from call to call, so each state is newer
    // than the one before.
    const auto rate_of_stream = [&](std::uint8_t mode, std::uint64_t time, bool isLast = false) {
        sQuentiState state = {};
        state.timestamp = time, state.type = QUENTI_MESSAGE_TYPE_DETECTION_MODE, state.mode = mode;
        EXPECT_EQ(CMotionService::instance->AddQuentiState(&state), 0);
        EXPECT_TRUE(depth.start([](const auto&) {}));
        const auto first = rate();
        if (isLast) {
            EXPECT_TRUE(camera.ask<CISP_CMD_CH_KVZ_STOP>(infrared));
            EXPECT_EQ(rate(), 25u);
        }
        EXPECT_TRUE(depth.stop());
        return first;
    };
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_KVZ_START>(infrared, {.mode = KVZ_FLOW_AUTHENTICATION}));
    // During the identification the limit is 20 while the sensor interleaves and 25 while the
    // camera is alone. The fourth stream is interleaved as well, but the identification is over,
    // so the host's rate holds.
    EXPECT_EQ(rate_of_stream(interleaved, 1), 20u);
    EXPECT_EQ(rate_of_stream(alone, 2), 25u);
    EXPECT_EQ(rate_of_stream(interleaved, 3, true), 20u);
    EXPECT_EQ(rate_of_stream(interleaved, 4), 25u);
}

TEST_F(Identification, ALockDoesntWaitForFramesOfACameraThatRests) {
    ASSERT_TRUE(camera.start(1 << infrared) && depth.configure({}) && depth.start([](const auto&) {
    }) && camera.ask<CISP_CMD_CH_KVZ_START>(infrared, {.mode = KVZ_FLOW_AUTHENTICATION}));
    pass(500);
    // No frame comes from here on. The next command would never return if it waited for one before
    // it suspended the exposure.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(infrared, {.enter = 1}));
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(infrared));
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_KVZ_STOP>(infrared) && depth.stop());
}

TEST_F(Identification, HasSmallPicturesBehindASessionOfTheFrontPair) {
    sCIspCmdMultiCamSessionCreate session = {.numCh = 2, .chMask = front_cameras, .numGrps = 1};
    session.groups[0] = {2, front_cameras, 0};
    // The session is made and then left behind by stopping the cameras, without being destroyed.
    // The infrared camera that starts next must not inherit its arrangement.
    ASSERT_TRUE(camera.start(1 << infrared) &&
                camera.ask<CISP_CMD_MULTICAM_SESSION_CREATE>(session) && camera.stop());
    ASSERT_TRUE(camera.start(1 << infrared) && depth.configure({}) &&
                depth.start([](const auto&) {}));
    const auto& controller = dynamic_cast<CDSControllerBase&>(*CObject::GetByName("MSC"));
    // The pool is found by its name, which begins with the name of the controller's flow. The
    // casts are to references, so an object of another type throws instead of being misread.
    const std::string pool = std::string(controller.hFlow->NameGet()) + "AuxsclPyrY";
    EXPECT_GT(dynamic_cast<const CBufferPool&>(*CObject::GetByName(pool.c_str())).BufferInPoolGet(),
              0);
    EXPECT_TRUE(depth.stop());
}

// At its third retry the projector may shine although something covers the camera.
TEST_F(Commands, WhatAnIdentificationPermitsBeginsAndEndsWithIt) {
    // All four channels are on, so that the stop sent to the wrong camera below is refused for its
    // channel and not because that camera is off.
    ASSERT_TRUE(camera.stop() && camera.start(0b1111));
    const auto& depth = dynamic_cast<const CPDEProc&>(*CObject::GetByName("PDE"));
    const auto start = [&](std::uint8_t mode, std::uint32_t retry) {
        return camera.ask<CISP_CMD_CH_KVZ_START>(infrared, {.mode = mode, .reTry = retry}).status;
    };
    ASSERT_EQ(start(KVZ_FLOW_ENROLLMENT, 0), done);
    log.clear();
    // An enrollment is under way, so this start is refused. Its retry count of 3 must not reach
    // the projector's filter, which still has 0.
    EXPECT_EQ(start(KVZ_FLOW_AUTHENTICATION, 3), failed);
    pass(1);
    EXPECT_EQ(depth.properties.attentionRetry, 0u);
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("FlowType")));

    ASSERT_TRUE(camera.ask<CISP_CMD_CH_KVZ_STOP>(infrared));
    ASSERT_EQ(start(KVZ_FLOW_AUTHENTICATION, 3), done);
    // A stop sent to the wide camera is refused and must leave the running identification's
    // permission, the 3, as it is.
    EXPECT_EQ(camera.ask<CISP_CMD_CH_KVZ_STOP>(wide).status, failed);
    EXPECT_EQ(depth.properties.attentionRetry, 3u);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_KVZ_STOP>(infrared));
    // The permission ends with the identification, so a later one can't profit from this count.
    EXPECT_EQ(depth.properties.attentionRetry, 0u);
}

} // namespace camera::test
