/*
 * Assembles the devices around the camera's coprocessor and puts the buses and a few plain
 * register blocks at their addresses. The constructor wires the board as number 0, and `wire_as`
 * can change that later. `peek`, `poke` and `writes` look at registers from outside: they try the
 * ISP's banks first, then the plain blocks, and refuse an address that belongs to neither.
 */
#include "chip/devices/camera/camera_board.h"

namespace chip {

namespace {

constexpr std::uint64_t first_bus = 0x22bab0000, bus_stride = 0x1000;
constexpr unsigned back_end_domain = 5;
// Interrupt lines here count from `external`: the buses have 0 to 3, the depth engine 14 and the
// CSI receivers 18 and 19. The camera wrapper uses 4 to 11 for doorbells and timers.
constexpr std::uint32_t depth_line = InterruptController::external + 14;

constexpr struct {
    const char* name;
    std::uint64_t address;
    std::uint64_t size;
} plain_blocks[] = {
    {"fabric bridge", 0x22a000000, 0x1000},
    {"MIPI receiver 2", 0x22babc000, 0x100},
    {"performance manager", CameraBoard::performance_manager, 0x10},
};

Smbus make_bus(Coprocessor& coprocessor, CameraWrapper& wrapper, std::uint32_t number) {
    return {coprocessor, wrapper.core().interrupt(InterruptController::external + number)};
}

CsiReceiver make_csi_receiver(Coprocessor& coprocessor, CameraWrapper& wrapper, unsigned number) {
    constexpr std::uint32_t first_line = InterruptController::external + 18;
    return {coprocessor, number, wrapper.core().interrupt(first_line + number)};
}

} // namespace

// Members are built in the order of their declaration, not of this list. So `isp_` and `scene_`,
// which isn't named here, exist before the front end and the statistics that take references to
// them.
CameraBoard::CameraBoard(Coprocessor& coprocessor, CameraWrapper& wrapper)
    : power_manager_(coprocessor), clock_(coprocessor), buses_{make_bus(coprocessor, wrapper, 0),
                                                               make_bus(coprocessor, wrapper, 1),
                                                               make_bus(coprocessor, wrapper, 2),
                                                               make_bus(coprocessor, wrapper, 3)},
      supplies_(wrapper.pins()), csi_receivers_{make_csi_receiver(coprocessor, wrapper, 0),
                                                make_csi_receiver(coprocessor, wrapper, 1)},
      link_receiver_(coprocessor), isp_(coprocessor, wrapper.isp_config(), wrapper.core()),
      front_end_(coprocessor, wrapper.isp_config(), isp_, scene_, csi_receivers_, link_receiver_),
      statistics_(coprocessor, wrapper.isp_config(), isp_, front_end_, scene_),
      depth_engine_(coprocessor, power_manager_, wrapper.core().interrupt(depth_line)) {
    for (std::size_t number = 0; number < buses_.size(); ++number)
        coprocessor.attach(first_bus + number * bus_stride, Smbus::size, buses_[number]);
    // Until this call `wiring_` is null, and `wiring()` dereferences it without a test.
    wire_as(0);
    power_manager_.connect(back_end_domain, isp_.back_end_power());

    for (const auto& it : plain_blocks)
        blocks_.push_back({it.address, it.size, {it.name, it.size}});
    // A loop of its own, because `push_back` may move the blocks and would invalidate references
    // to their registers. For the same reason `blocks_` mustn't grow afterwards.
    for (Block& block : blocks_)
        coprocessor.attach(block.address, block.size, block.registers);
}

// Can be called again: connecting null takes the power chip off bus 0 when the new board has none.
void CameraBoard::wire_as(std::uint32_t board_id) {
    wiring_ = &wiring_of(board_id);
    buses_[0].connect(power_chip_address, wiring_->has_power_chip ? &power_chip() : nullptr);
}

// One unsigned comparison checks both ends, as an address below the block wraps round to a huge
// number. For the performance manager, 0xfb700008 gives 8 and is inside its 0x10 bytes, while
// 0xfb6ffffc gives 2^64 - 4.
CameraBoard::Block& CameraBoard::block_at(std::uint64_t address) {
    for (Block& block : blocks_)
        if (address - block.address < block.size) return block;
    refuse("camera board", address, "no block is there");
}

isp::Bank* CameraBoard::bank_at(std::uint64_t address) {
    for (unsigned number = 0; number < isp::bank_count; ++number)
        if (address - QISP_BASE_ADDR(number) < isp::register_space) return &isp_.bank(number);
    return nullptr;
}

std::size_t CameraBoard::writes(std::uint64_t address) {
    const isp::Bank* const bank = bank_at(address);
    return bank != nullptr ? bank->stores() : block_at(address).registers.writes();
}

std::uint64_t CameraBoard::peek(std::uint64_t address, unsigned bytes) {
    if (const isp::Bank* const bank = bank_at(address)) {
        const std::uint32_t offset = address % isp::register_space;
        // A bank is read in words of 32 bits, so eight bytes are joined from two of them, the
        // lower address in the low half. Other sizes get one whole word.
        return bank->read(offset) | (bytes == 8 ? std::uint64_t{bank->read(offset + 4)} << 32 : 0);
    }
    Block& block = block_at(address);
    return block.registers.read(address - block.address, bytes);
}

void CameraBoard::poke(std::uint64_t address, std::uint32_t value) {
    if (isp::Bank* const bank = bank_at(address))
        return bank->write(address % isp::register_space, value);
    Block& block = block_at(address);
    block.registers.write(address - block.address, sizeof(value), value);
}

} // namespace chip
