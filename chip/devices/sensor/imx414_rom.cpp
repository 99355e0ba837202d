// The boot of the IMX414 and the IMX514: clock, certificate, patch. Two writes close each stage.

#include "chip/devices/sensor/boot_rom.h"

#include <algorithm>

namespace chip {

namespace {

struct Imx414Kind {
    std::uint16_t usual_revision; ///< in two registers
    /// Entries of its vendor's certificate. 0: without keys it needs none, but a patch.
    std::size_t certificate;
};
constexpr Imx414Kind imx414_kind = {0x1A01, 0}, imx514_kind = {0x0000, 1453};

constexpr std::uint16_t certificate_start = 0x6000, patch_window = 0x8000, windows_end = 0xE000;
constexpr std::uint16_t clock_at = 0x1210, host_key_at = 0x1240, host_key_size = 64;
constexpr std::uint16_t unique_id_at = 0x1310, sensor_key_at = 0x1380, sensor_key_size = 128;
// A stage closes only when these are the last two recorded writes, in this order.
constexpr RegisterWrite go[] = {{0x1103, 1}, {0x1113, 1}};

/// Patches of silicon that isn't provisioned, by the type of its fuses.
constexpr std::uint8_t usual_fuses = 8;
constexpr std::size_t first_silicon_patch = 424, usual_patch = 2161, other_patch = 2090;

// In the last two registers of the state.
constexpr std::uint16_t certified = 0x0200, patched = 0x0010, authenticated = 0x0003;

class Imx414Rom final : public BootRom {
  public:
    Imx414Rom(BootFuses& fuses, const Imx414Kind& kind) : BootRom(fuses), kind_(kind) {}

    void restart() override {
        BootRom::restart();
        is_clocked_ = false;
        state_ = 0;
    }

    void take(std::uint16_t address, std::uint8_t value) override {
        const bool is_list = address >= certificate_start && address < windows_end;
        // Runs from the first of the closing writes to the end of the host's key, 0x127F, and so
        // takes in the clock too. Writes outside both ranges aren't recorded and may come in
        // between without harm.
        const bool is_control = address >= go[0].address && address < host_key_at + host_key_size;
        if (booted_ || (!is_list && !is_control)) return;
        writes_.push_back({address, value});
        // Here the patch needs no closing writes: the boot ends with the write that fills the
        // window to the expected size.
        if (needs_only_patch() && fills(writes_, patch_window, patch_size())) {
            end_patch(true);
        } else if (writes_.size() >= std::size(go) &&
                   std::equal(std::begin(go), std::end(go), writes_.end() - std::size(go))) {
            // Reads `writes_`, so the list is cleared after it. A refused stage leaves the state
            // as it was, and the host can send it again.
            end_stage();
            writes_.clear();
        }
    }

    std::optional<std::uint8_t> answer(std::uint16_t address, bool) const override {
        const std::uint16_t revision =
            fuses_.revision != 0 ? fuses_.revision : kind_.usual_revision;
        const auto lies_in = [address](std::uint16_t first, std::uint16_t size) {
            return address >= first && address < first + size;
        };
        if (address == 0xFFC9) return revision >> 8;
        if (address == 0xFFCE) return revision & 0xFF;
        if (address == 0x1303) return fuse_type();
        if (address == 0x1307) return booted_ ? 2 : 0;
        if (address == 0x130B) return halted_;
        if (address == 0x1332) return state_ >> 8;
        if (address == 0x1333) return state_ & 0xFF;
        // Each byte of the identity is the low byte of its own address, 0x10 to 0x1F, and reads 0
        // until the clock stage has passed.
        if (lies_in(unique_id_at, 16))
            return is_clocked_ && fuses_.is_provisioned ? address & 0xFF : 0;
        // The key shows only after a good patch on provisioned fuses, since end_patch() sets these
        // bits for no others.
        if (lies_in(sensor_key_at, sensor_key_size))
            return state_ & authenticated ? fuses_.key[address - sensor_key_at] : 0;
        return std::nullopt;
    }

  private:
    std::uint8_t fuse_type() const { return fuses_.variant != 0 ? fuses_.variant : usual_fuses; }
    bool needs_only_patch() const { return !fuses_.is_provisioned && kind_.certificate == 0; }
    std::size_t patch_size() const {
        // A low byte of 0, as in 0x1A00, marks the first silicon; a revision of 0 means the usual
        // one and doesn't count.
        const bool is_first = fuses_.revision != 0 && (fuses_.revision & 0xFF) == 0;
        return is_first                     ? first_silicon_patch
               : fuse_type() == usual_fuses ? usual_patch
                                            : other_patch;
    }

    /// What was signed: neither the host's key nor the end.
    WriteList signed_part() const {
        WriteList list = writes_;
        std::erase_if(list, [](const RegisterWrite& it) { return it.address < certificate_start; });
        return list;
    }

    void end_stage() {
        const WriteList list = signed_part();
        if (list.empty()) {
            // A stage without list entries can only be the clock's. `writes_` holds at least the
            // two closing writes, so it has a front, and that first write must go to the clock's
            // register. Once clocked, the chip stays so.
            is_clocked_ |= writes_.front().address == clock_at && passes(BootStep::clock);
        } else if (!is_clocked_) {
            return;
        } else if ((state_ & certified) == 0) {
            // Provisioned fuses want their own certificate, entry by entry. Others also accept a
            // list that fills() finds to have the right size.
            const bool is_known =
                list == fuses_.certificate ||
                (!fuses_.is_provisioned && fills(list, certificate_start, kind_.certificate));
            if (!passes(BootStep::certificate) || !is_known) return;
            state_ |= certified;
            // Without provisioning no patch follows, so the certificate ends the boot.
            if (!fuses_.is_provisioned) end_patch(true);
        } else {
            // Kept whole, with the host's key and the closing writes, and even if the patch is
            // then refused; only the signed part is compared.
            patch_ = writes_;
            end_patch(passes(BootStep::patch) && list == fuses_.patch);
        }
    }

    void end_patch(bool is_good) {
        if (!is_good) return;
        booted_ = true;
        // Provisioned fuses give 0x0213, read as 0x02 at 0x1332 and 0x13 at 0x1333; others give
        // 0x0210. From here on take() ignores all writes until a restart.
        state_ = certified | patched | (fuses_.is_provisioned ? authenticated : 0);
        writes_.clear();
    }

    const Imx414Kind& kind_;
    bool is_clocked_ = false;
    std::uint16_t state_ = 0;
};

} // namespace

std::unique_ptr<BootRom> imx414_rom(BootFuses& fuses) {
    return std::make_unique<Imx414Rom>(fuses, imx414_kind);
}
std::unique_ptr<BootRom> imx514_rom(BootFuses& fuses) {
    return std::make_unique<Imx414Rom>(fuses, imx514_kind);
}

} // namespace chip
