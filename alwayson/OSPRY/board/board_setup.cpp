// The pins at the start, the radio's motion lines, and the board's part of a crash log.

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/OSPRY/core/utilities.h"
#include "alwayson/OSPRY/power/DRAMAccess.h"
#include "alwayson/kernel/log.h"
#include "alwayson/kernel/patches.h"
#include "arch/change.h"
#include "arch/tag.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/sync/once.h"

namespace {

/// A section of text in a crash log.
class CrashText {
  public:
    // The section starts with the four bytes of kind, followed by the text. An empty string is
    // written at once, because add appends to whatever text is there.
    CrashText(std::byte* out, std::size_t room) : out_(out), room_(room) {
        if (!fits()) return;
        std::memcpy(out, &kind, sizeof kind);
        *text() = '\0';
    }
    template <typename... Values>
    void add(const char* format, Values... values) {
        if (fits()) OSPRY_string_append(text(), room_ - sizeof kind, format, values...);
    }
    /// The host may have written over the text, and its end, meanwhile.
    std::size_t size() const {
        // The search stops one byte short of the room, so the size can't exceed it even if the
        // terminator is gone. With 64 bytes of room, at most 59 characters are found, and 4 + 59 +
        // 1 makes 64. Without room for the kind and a terminator nothing was written, and the size
        // is 0.
        return fits() ? sizeof kind + strnlen(text(), room_ - sizeof kind - 1) + 1 : 0;
    }

  private:
    static constexpr std::uint32_t kind = 1;
    bool fits() const { return room_ > sizeof kind; }
    char* text() const { return reinterpret_cast<char*>(out_ + sizeof kind); }

    std::byte* out_;
    std::size_t room_;
};

std::size_t OSPRY_crashlog_gpio_dump(void* argument, std::byte* out, std::size_t room) {
    // The pin number travels in the pointer itself, so the argument must never be dereferenced.
    const auto pin = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(argument));
    const dev_gpio& controller = KOR_dev_gpio[0];
    const std::uint32_t word = controller.read(gpio_registers::pin(pin));
    const std::uint32_t group = (word & gpio_registers::group) >> gpio_registers::group_shift;
    CrashText text(out, room);
    text.add("GPIO%d [", static_cast<int>(pin));
    text.add("CONFIG:%x GRP:%x", word, group);
    // A group number outside the range has no status register to read, so the line then ends after
    // GRP.
    if (group < gpio_registers::groups)
        text.add(" GPIO_INT_GRP_REG:%x", controller.read(gpio_registers::status(
                                             group, pin / gpio_registers::pins_per_bank)));
    text.add("%s", "]\n");
    return text.size();
}

/// `argument` is a list of keys that ends with 0.
std::size_t OSPRY_crashlog_pmgr_dump(void* argument, std::byte* out, std::size_t room) {
    CrashText text(out, room);
    text.add("%s", "PMGR ");
    for (const auto* key = static_cast<const std::uint32_t*>(argument); *key != 0; ++key) {
        // A key for which get stores nothing shows up as PS:ffffffff, since its result isn't
        // looked at.
        std::uint32_t state = ~0u;
        KOR_dev_pmgr.get(*key, dev_pmgr::state_register, &state);
        text.add("dev%d PS:%x ", static_cast<int>(*key), state);
    }
    text.add("%s", "\n");
    return text.size();
}

/// This product has one list.
OSPRY_IN_DRAM void apply_pin_list(std::uint32_t list) {
    // Any other number changes nothing, so a variant from the patch leaves the pins as list 0 has
    // set them.
    if (list != 0) return;
    for (const OSPRYPin pin : {15, 17, 19})
        OSPRY_gpio_controller_for(pin).configure(OSPRY_gpio_pin_index(pin),
                                                 kor_gpio::function_1 | kor_gpio::keep_pull);
}

OSPRY_IN_DRAM void OSPRY_board_late_init() {
    OSPRYBoard& board = OSPRYBoard::get();
    board.startBuses(0);
    for (dev_gpio& controller : KOR_dev_gpio)
        controller.configuration |= kor_gpio::keep_pull;

    constexpr std::uint32_t tag = arch::tag("Cstr"), flags = 257, watched_pin = 8;
    // The handler gets a pointer to this list and reads it only when a log is written, so the list
    // must outlive this function. The 0 ends it.
    static std::uint32_t watched_blocks[] = {1, 2, 3, 8, 0};
    KOR_crashlog_register_handler(tag, flags, OSPRY_crashlog_gpio_dump,
                                  reinterpret_cast<void*>(watched_pin));
    KOR_crashlog_register_handler(tag, flags, OSPRY_crashlog_pmgr_dump, watched_blocks);
    board.scriptBus(1)->recovers = true;
}

} // namespace

OSPRY_IN_DRAM void OSPRY_board_pin_setup() {
    const std::uintptr_t multiplexer =
        _kor_vm_map_physical(zeph::board::pin_multiplexer, zeph::board::window_size);
    arch::write32(multiplexer + 0x104, 0x7dc3f020);
    arch::write32(multiplexer + 0x108, 0xe0002c00);

    apply_pin_list(0);
    if (const std::uint32_t variant = OSPRY_patch_board_variant.get()) apply_pin_list(variant);

    // Two bits for each pin, sixteen pins in a register.
    struct PinMode {
        std::uint32_t pin, mode;
    };
    for (const auto [pin, mode] : {PinMode{7, 1}, {8, 1}, {10, 1}, {19, 0}, {20, 0}}) {
        // For pin 19 the register is 0x200 + 19 / 16 * 4 = 0x204 and the shift is 19 % 16 * 2 = 6,
        // so bits 6 and 7 are replaced. Pin 7 lies in the register at 0x200, at bits 14 and 15.
        // The other pins in the register keep their modes.
        const std::uintptr_t address = multiplexer + 0x200 + pin / 16 * 4;
        const std::uint32_t shift = pin % 16 * 2;
        arch::change32(address, 3u << shift, mode << shift);
    }
    OSPRY_board_late_init();
}

OSPRYResult OSPRY_gpio_set_output(OSPRYPin pin, bool high) {
    static constinit kor_once once;
    // The first call configures both motion lines, whichever pin it is for. Any other pin must
    // have been made an output beforehand, because this function only sets its level.
    KOR_call_once(&once, [] {
        for (const OSPRYPin line : zeph::board::radio_motion_pins)
            KOR_dev_gpio[0].configure(line, kor_gpio::output_read_back | kor_gpio::keep_pull);
    });
    const kor_status status =
        OSPRY_gpio_controller_for(pin).set_output(OSPRY_gpio_pin_index(pin), high);
    return KOR_ST_IS_ERROR(status) ? OSPRY_ERR_GENERAL : OSPRY_OK;
}

OSPRYResult radio_set_motion_gpio(std::uint32_t lines) {
    const auto [first, second] = zeph::board::radio_motion_pins;
    // The lines change one after the other: going from 2 to 1 raises the first and passes through
    // 3 before the second falls. If the first fails, the second keeps its level.
    if (const OSPRYResult result = OSPRY_gpio_set_output(first, lines & 1))
        return OSPRY_fail("radio", 33, result);
    return OSPRY_logged("radio", 38, OSPRY_gpio_set_output(second, lines & 2));
}
