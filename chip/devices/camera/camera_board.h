#pragma once
// What the camera's firmware meets once the host has powered the camera on: buses, the lines to the
// sensors, the ISP's blocks, the performance manager. The power chip sits on bus 0; `Cameras` fits
// the sensors, and other chips are for the user to connect.

#include "chip/devices/camera/camera_wrapper.h"
#include "chip/devices/camera/wiring.h"
#include "chip/devices/core/register_memory.h"
#include "chip/devices/depth/depth_engine.h"
#include "chip/devices/front_end/front_end.h"
#include "chip/devices/i2c/smbus.h"
#include "chip/devices/isp/isp.h"
#include "chip/devices/power/power_manager.h"
#include "chip/devices/power/supplies.h"
#include "chip/devices/receivers/csi_receiver.h"
#include "chip/devices/receivers/link_receiver.h"
#include "chip/devices/statistics/statistics.h"

namespace chip {

class CameraBoard {
  public:
    static constexpr std::uint8_t power_chip_address = 0x40;
    /// Where the tuned registers begin, behind the page that tells of the chip.
    static constexpr std::uint64_t isp_bank[] = {0x22b801000, 0x22b901000};
    /// The performance manager's mailbox: a value and a trigger for the clock, then the same for
    /// the bandwidth. The host tells the firmware where it is.
    static constexpr std::uint64_t performance_manager = 0xfb700000;

    CameraBoard(Coprocessor& coprocessor, CameraWrapper& wrapper);

    Clock& clock() { return clock_; }
    Smbus& bus(std::size_t number) { return buses_.at(number); }
    PowerChip& power_chip() { return supplies_.chip(); }
    Supplies& supplies() { return supplies_; }
    IspPowerManager& power_manager() { return power_manager_; }
    Isp& isp() { return isp_; }
    CsiReceiver& csi_receiver(unsigned number) { return csi_receivers_.at(number); }
    LinkReceiver& link_receiver() { return link_receiver_; }
    FrontEnd& front_end() { return front_end_; }
    Statistics& statistics() { return statistics_; }
    DepthEngine& depth_engine() { return depth_engine_; }
    Scene& scene() { return scene_; }

    /// For those who look at phase detection: from now on the sensors' focus pixels are in their
    /// pictures, and the ISP corrects and collects them. That makes frames expensive; a part of
    /// their width and height, around the middle, is cheaper.
    void show_focus_pixels(float part = 1) {
        front_end_.show_focus_pixels(part);
        isp_.show_focus_pixels(part > 0);
    }

    /// Makes this the board with that identifier: some have no power chip.
    void wire_as(std::uint32_t board_id);
    const BoardWiring& wiring() const { return *wiring_; }

    /// A register of an ISP bank or of a block that only reads back, by its address.
    std::uint64_t peek(std::uint64_t address, unsigned bytes = 4);
    void poke(std::uint64_t address, std::uint32_t value);
    /// So far, to the block that has this address.
    std::size_t writes(std::uint64_t address);

  private:
    struct Block {
        std::uint64_t address;
        std::uint64_t size;
        RegisterMemory registers;
    };
    Block& block_at(std::uint64_t address);
    isp::Bank* bank_at(std::uint64_t address); ///< or null

    IspPowerManager power_manager_;
    Clock& clock_;
    std::array<Smbus, 4> buses_;
    Supplies supplies_;
    std::array<CsiReceiver, 2> csi_receivers_;
    LinkReceiver link_receiver_;
    Isp isp_;
    Scene scene_;
    FrontEnd front_end_;
    Statistics statistics_;
    DepthEngine depth_engine_;
    const BoardWiring* wiring_ = nullptr;
    std::vector<Block> blocks_;
};

} // namespace chip
