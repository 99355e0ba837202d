// The VD56's boot: clock, certificate, patch, the two keys, start. Its status says what it has
// accepted, so that a driver can go on where another stopped.

#include "chip/devices/sensor/boot_rom.h"

#include <algorithm>
#include <span>

namespace chip {

namespace {

// Lets one class play both parts. The command numbers differ as well as the addresses: 4 says that
// the certificate is written on g0, but that the patch is written on g2.
struct Vd56Layout {
    std::uint16_t state, command, stream, nvm_ready, patch_window;
    std::uint8_t certificate_written, patch_written;
    /// The clock's registers, any of which may be written first.
    std::span<const std::uint16_t> clock;
    bool has_status; ///< and an exchange of keys
};

constexpr std::uint16_t g0_clock[] = {0x0303, 0x0308, 0x030A, 0x0301, 0x0302};
constexpr std::uint16_t g2_clock[] = {0x0240, 0x0248};
constexpr Vd56Layout g0 = {0x00AC, 0x0100, 0x0102, 0x00B2, 0x0C00, 4, 8, g0_clock, true};
constexpr Vd56Layout g2 = {0x0035, 0x0200, 0x0202, 0x003B, 0x0F00, 2, 4, g2_clock, false};

// Writes from here up are collected during boot, which takes in the patch windows at 0x0C00 and
// 0x0F00 too.
constexpr std::uint16_t certificate_window = 0x0900;
/// It has no ROM to boot from, and is ready once it has power.
constexpr std::uint8_t silicon_without_rom = 0x0A;

/// The vendor's lists, by silicon and ROM. A command follows each.
constexpr struct {
    std::uint16_t first, last;
    // Empty matches whatever ROM there is. The first match wins, so a row with a ROM has to stand
    // before the open row for the same revisions.
    std::optional<std::uint8_t> rom;
    std::size_t certificate, patch;
} vendor_lists[] = {
    {0x0B00, 0x0B0F, {}, 406, 1666}, {0x0B10, 0x0B9F, 0x0A, 405, 1330},
    {0x0B10, 0x0B9F, {}, 394, 354},  {0x0BA0, 0x0BAF, 0x0A, 412, 114},
    {0x0BA0, 0x0BAF, {}, 400, 114},
};
constexpr std::size_t g2_certificate = 1010, g2_patch = 2690;

// The values are what the state register reads. streaming and halt are not stored in state_;
// answer() puts them in its place.
enum State : std::uint8_t { waiting = 1, clocked = 4, standing_by = 7, streaming = 8, halt = 0xFF };
// patch_accepted contains the bits of the other two, so comparing with it also asks for the
// certificate and the epoch.
constexpr std::uint16_t certificate_accepted = 0x0006, patch_accepted = 0x7B7E, epoch_done = 0x0010;
constexpr std::uint8_t own_key_ready = 4, host_key_taken = 0x10;
constexpr std::uint16_t own_key_at = 0x0037, own_key_size = 56;

// Writes gather in writes_ until a command byte arrives; run() then judges the batch and moves
// state_ and status_ on. The way up is waiting, clocked, standing_by, with certificate and patch
// accepted in between while the state stays clocked.
class Vd56Rom final : public BootRom {
  public:
    Vd56Rom(BootFuses& fuses, const Vd56Layout& layout) : BootRom(fuses), layout_(layout) {}

    void restart() override {
        BootRom::restart();
        // Such silicon skips the whole boot and collects no writes.
        booted_ = revision() >> 8 == silicon_without_rom;
        state_ = booted_ ? standing_by : waiting;
        status_ = 0;
        key_status_ = stream_ = last_command_ = 0;
        secure_ = nonce_taken_ = false;
    }

    void take(std::uint16_t address, std::uint8_t value) override {
        if (address == layout_.command) {
            // run() needs the batch still whole and last_command_ still naming the command before
            // this one, so both change after it. The batch is dropped even when a step fails, and
            // a driver then has to send it again.
            run(value);
            last_command_ = value;
            writes_.clear();
        } else if (address == layout_.stream && has_booted()) {
            control_stream(value);
        } else if (!booted_ && (address >= certificate_window || is_clock(address))) {
            writes_.push_back({address, value});
        }
    }

    // An empty answer means that the ROM has nothing to say about the address.
    std::optional<std::uint8_t> answer(std::uint16_t address, bool is_sending) const override {
        if (address == 0x0002) return revision() >> 8;
        if (address == 0x0003) return revision() & 0xFF;
        if (address == 0x0026) return fuses_.variant;
        // The shift binds first: 9 for a provisioned part, 1 for a blank one.
        if (address == 0x00A7) return 1 | fuses_.is_provisioned << 3;
        if (address == layout_.state)
            return halted_ ? halt : state_ == standing_by && is_sending ? streaming : state_;
        if (address == layout_.nvm_ready) return booted_ ? 4 : 0;
        if (address == layout_.stream) return stream_;
        if (!layout_.has_status) return std::nullopt;
        if (address == 0x00A8) return status_ >> 8;
        if (address == 0x00A9) return status_ & 0xFF;
        if (address == 0x00B8) return key_status_;
        // Covers 0x0037 to 0x006E, which read zero until the key is ready.
        if (address >= own_key_at && address < own_key_at + own_key_size)
            return key_status_ & own_key_ready ? fuses_.key[address - own_key_at] : 0;
        if (address >= 0x07EC && address <= 0x07EE) return fuses_.is_provisioned ? 0x5A : 0;
        return std::nullopt;
    }

    bool is_secure() const override { return secure_; }

  private:
    // Fuses without a revision count as 0x0B00, which selects the first row of vendor_lists.
    std::uint16_t revision() const { return fuses_.revision != 0 ? fuses_.revision : 0x0B00; }
    bool is_clock(std::uint16_t address) const {
        return std::ranges::find(layout_.clock, address) != layout_.clock.end();
    }
    bool has_clock() const {
        // The order is free and repeats do no harm, but each register has to be in the batch that
        // ends with the clock command.
        return std::ranges::all_of(layout_.clock, [this](std::uint16_t address) {
            return std::ranges::find(writes_, address, &RegisterWrite::address) != writes_.end();
        });
    }
    bool takes(const WriteList& signed_list, std::uint16_t window, std::size_t own) const {
        // A signed list has to match entry for entry. The test for empty keeps an absent list from
        // matching an empty batch.
        if (!signed_list.empty() && writes_ == signed_list) return true;
        // Just a part that is not provisioned accepts a list by its window and size.
        return !fuses_.is_provisioned && fills(writes_, window, own);
    }
    std::pair<std::size_t, std::size_t> vendor_sizes() const {
        if (!layout_.has_status) return {g2_certificate, g2_patch};
        for (const auto& it : vendor_lists)
            if (revision() >= it.first && revision() <= it.last &&
                (!it.rom || it.rom == (fuses_.variant & 0x7F)))
                return {it.certificate, it.patch};
        // No row fits the revision, so both sizes are 0.
        return {};
    }

    // A command that comes in the wrong state changes neither state_ nor status_ here, so steps
    // cannot be skipped. One that no step claims goes on to exchange_keys() on g0.
    void run(std::uint8_t command) {
        const auto [certificate, patch] = vendor_sizes();
        if (command == 1 && state_ == waiting) {
            if (passes(BootStep::clock) && has_clock()) state_ = clocked;
        } else if (state_ == clocked && command == layout_.certificate_written) {
            if (passes(BootStep::certificate) &&
                takes(fuses_.certificate, certificate_window, certificate))
                status_ |= certificate_accepted;
        } else if (state_ == clocked && command == layout_.patch_written) {
            // Kept whether or not the patch is accepted, and before take() empties the batch.
            patch_ = writes_;
            if (passes(BootStep::patch) && (status_ & certificate_accepted) != 0 &&
                takes(fuses_.patch, layout_.patch_window, patch))
                status_ |= patch_accepted;
        } else if (command == 0x80) {
            // Needs the exact value: a cleared epoch bit stops the start just as a refused patch
            // does.
            if (state_ == clocked && status_ == patch_accepted && passes(BootStep::start)) {
                state_ = standing_by;
                booted_ = true;
            }
        } else if (layout_.has_status) {
            exchange_keys(command);
        }
    }

    void exchange_keys(std::uint8_t command) {
        // Counts just when 0x10 was the command directly before.
        if (command == 0x20 && last_command_ == 0x10) {
            if (passes(BootStep::own_key)) key_status_ |= own_key_ready;
        } else if (command == 0x40 && fuses_.is_provisioned) {
            // Cleared first, so a failure at either step leaves it off: 0x7B7E becomes 0x7B6E. A
            // host key taken earlier stays taken.
            status_ &= ~epoch_done;
            if (!passes(BootStep::host_key)) return;
            key_status_ |= host_key_taken;
            if (passes(BootStep::epoch)) status_ |= epoch_done;
        }
    }

    /// A nonce is good for one start.
    void control_stream(std::uint8_t value) {
        constexpr std::uint8_t stop = 1, start_secure = 4, nonce_written = 0x10;
        if (value == nonce_written) {
            nonce_taken_ = passes(BootStep::nonce);
            // Reads 0 once the nonce is taken, while 0x10 stays to show a refusal.
            stream_ = nonce_taken_ ? 0 : nonce_written;
            return;
        }
        stream_ = 0;
        // If the host key or the nonce is lacking, the stream is simply not secure; no error is
        // reported.
        secure_ = value == start_secure && (key_status_ & host_key_taken) != 0 && nonce_taken_;
        // A stop keeps the nonce for the next start, but a plain start uses it up too.
        if (value != stop) nonce_taken_ = false;
    }

    // A reference, so the layout must outlive the ROM; g0 and g2 last as long as the program.
    const Vd56Layout& layout_;
    State state_ = waiting;
    std::uint16_t status_ = 0;
    std::uint8_t key_status_ = 0, stream_ = 0, last_command_ = 0;
    bool secure_ = false, nonce_taken_ = false;
};

} // namespace

// Matches the rom member of SensorLayout, which is how vd56g0_layout reaches this class.
std::unique_ptr<BootRom> vd56g0_rom(BootFuses& fuses) {
    return std::make_unique<Vd56Rom>(fuses, g0);
}
std::unique_ptr<BootRom> vd56g2_rom(BootFuses& fuses) {
    return std::make_unique<Vd56Rom>(fuses, g2);
}

} // namespace chip
