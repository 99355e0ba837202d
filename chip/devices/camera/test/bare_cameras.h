/*
 * Brings board 194's cameras to the point where frames can arrive, with the sensor and the
 * receiving side set up separately. A test loads a mode, which also powers the sensor, brings up
 * the link for a rear camera or the CSI receiver for the front one, and then starts the stream.
 * Width and height are given to both halves, so a test that changes them must pass the same values
 * to each.
 */
#pragma once
// Board 194 without firmware, and the few register writes that make its cameras stream.

#include "chip/devices/camera/cameras.h"
#include "chip/devices/camera/test/bare_board.h"

struct BareCameras : BareBoard {
    struct Setting {
        std::uint16_t address;
        std::uint32_t value;
        unsigned bytes = 1;
    };
    // In ticks of the 24 MHz clock, as advance() takes them.
    static constexpr std::uint64_t millisecond = 24'000;

    chip::Smbus& bus_of(unsigned camera) { return board.bus(camera); }
    void set(unsigned camera, std::initializer_list<Setting> settings) {
        // Written in the order given. The first one that isn't acknowledged ends this function,
        // but not the test that called it.
        for (const Setting& it : settings)
            ASSERT_TRUE(write_number(bus_of(camera), cameras[camera].chip().bus_address, it.address,
                                     it.value, it.bytes));
    }
    Bytes get(unsigned camera, std::uint16_t address, std::size_t bytes = 1) {
        return read_bytes(bus_of(camera), cameras[camera].chip().bus_address, address, bytes);
    }
    void open(unsigned camera) {
        supply(board.wiring().cameras[camera].needs);
        set(camera, {{0x30eb, 5}, {0x30eb, 0xc}, {0x300a, 0xffff, 2}});
    }

    /// 792 MHz, lines of 4,128 clocks, 3,198 of them a frame; three lanes at 6.216 Gbit/s.
    void load_rear_mode(unsigned camera, std::uint32_t width = 4224, std::uint32_t height = 3024) {
        // The clock is 24 MHz * 198 / (1 * 6) = 792 MHz. A frame takes 4,128 * 3,198 clocks, which
        // makes about 60 frames a second.
        open(camera);
        set(camera, {{0x0301, 6},
                     {0x0304, 1},
                     {0x0306, 198, 2},
                     {0x015a, 2 * 4128, 2},
                     {0x0155, 3198, 3},
                     {0x014d, 1918, 3},
                     {0x0178, width, 2},
                     {0x017a, height, 2},
                     {0x0511, 0x83},
                     {0x0528, 31080, 2},
                     {0x0500, 1},
                     {0x0510, 1}});
    }
    /// 349.7 MHz, 4,616 by 2,528; two lanes at 1,555 Mbit/s.
    void load_front_mode(std::uint32_t width = 3856, std::uint32_t height = 2340) {
        // Here 24 MHz * 102 / (1 * 7) = 349.7 MHz, and 4,616 * 2,528 clocks a frame make about 30
        // frames a second.
        open(2);
        set(2, {{0x0301, 7},
                {0x0304, 1},
                {0x0306, 102, 2},
                {0x016a, 4616, 2},
                {0x0166, 2528, 2},
                {0x015e, 500, 2},
                {0x0174, width, 2},
                {0x0176, height, 2},
                {0x0114, 1},
                {0x0305, 12},
                {0x030c, 1555, 2}});
    }
    void stream(unsigned camera, bool on = true) { set(camera, {{0x0100, on}}); }

    void change(std::uint64_t address, std::uint32_t field, std::uint32_t value) {
        // Bits outside the field are kept. The value must already be shifted into place, as it
        // isn't cut to the field.
        core.write(address, (core.read(address) & ~field) | value);
    }
    static std::uint64_t lane_control(int lane) {
        // The registers aren't evenly spaced: lanes 0 to 4 are at 0x0 to 0x10, lane 5 at 0x60,
        // lane 6 at 0x90 and lane 7 at 0x9c.
        return 0x22bd54000 + (lane < 5 ? 4 * lane : lane == 5 ? 0x60 : 0x90 + 12 * (lane - 6));
    }
    static std::uint64_t phy(int lane) { return 0x22bd59000 + 0x800 * lane; }
    /// To the front end and the decoder of the camera's own number.
    void bring_link_up(unsigned camera, std::uint32_t width = 4224, std::uint32_t height = 3024) {
        const auto route = [&](std::uint64_t address, int place, std::uint32_t value) {
            // A routing register has a three-bit field in every four bits: value 7 at place 2
            // clears 0x700 and then sets 0x700.
            change(address, 7u << 4 * place, value << 4 * place);
        };
        const chip::CameraWiring& wiring = board.wiring().cameras[camera];
        core.write(0x22bd54028, 0x101);
        // Needs a camera with three lanes, as the rear ones have on this board; an absent lane is
        // -1 and would give a negative shift.
        for (int place = 0; place < 3; ++place) {
            const int lane = wiring.lanes[place];
            // Routed in both directions, from the camera to its lanes and from each lane to its
            // camera. Camera 1 has lanes 4, 5 and 7, so its own register ends in 0x754, and fields
            // 4, 5 and 7 of the shared one hold 1.
            route(0x22bd50000 + 4 * camera, place, lane);
            route(0x22bd50018, lane, camera);
            core.write(phy(lane) + 4, 1);
            core.write(lane_control(lane), 0x20800001);
        }
        route(0x22bd50014, wiring.auxiliary_lane, camera);
        core.write(phy(wiring.auxiliary_lane) + 0xc, 0x40001);
        route(0x22bd50010, camera, camera);
        core.write(0x22bc40180 + 0x40000 * camera, 1u << camera);
        const std::uint64_t decoder = 0x22bd30000 + 0x4000 * camera;
        core.write(decoder + 0x34, 0x10f);
        // Each register takes one byte, the high one first: a width of 4224 is written as 0x10,
        // 0x80.
        std::uint64_t address = decoder + 0xd0;
        for (const std::uint32_t byte : {width >> 8, width & 0xff, height >> 8, height & 0xff})
            core.write(std::exchange(address, address + 4), byte);
    }

    static constexpr std::uint64_t csi_core = 0x22bab4400, csi_wrapper = 0x22baba000;
    void write_phy(std::uint32_t address, std::uint32_t data) {
        // An address goes in two parts: code 0 takes its high byte, then the low byte is itself
        // the code for the data. For address 2 and data 0x3d the pairs are 0, 0 and 2, 0x3d.
        const std::uint32_t pairs[][2] = {{0, address >> 8}, {address & 0xff, data}};
        for (const auto& [code, value] : pairs) {
            // Bit 16 marks a code, and the value follows without it. Each is put in place before
            // register 0x30 is raised and lowered to pass it on.
            core.write(csi_core + 0x34, 0x10000 | code);
            core.write(csi_core + 0x30, 2);
            core.write(csi_core + 0x30, 0);
            core.write(csi_core + 0x34, value);
            core.write(csi_core + 0x30, 2);
            core.write(csi_core + 0x30, 0);
        }
    }
    /// Receiver 1, for the front camera.
    void bring_csi_up(std::uint32_t width = 3856, std::uint32_t height = 2340) {
        core.write(csi_core + 0x04, 1);
        write_phy(2, 0x3d);
        for (const std::uint64_t release : {0x08, 0x0c, 0x10})
            core.write(csi_core + release, 1);
        core.write(csi_wrapper + 0x28, 1);
        // Both sizes share a word: 2340 lines of 3856 give 0x09240f10.
        core.write(csi_wrapper + 0x30, height << 16 | width);
        core.write(csi_wrapper, 1);
    }

    // The base class has built the board by the time this member takes a reference to it.
    chip::Cameras cameras{board, 194};
};
