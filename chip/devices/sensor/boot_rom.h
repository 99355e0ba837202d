#pragma once
// The ROM from which a locked sensor starts. It takes lists of register writes, each closed by a
// command, and compares bytes where the chip checks signatures.

#include "camera/drivers/SENSOR/family/stand_ins.h"

#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace chip {

struct RegisterWrite {
    std::uint16_t address = 0;
    std::uint8_t value = 0;
    bool operator==(const RegisterWrite&) const = default;
};
using WriteList = std::vector<RegisterWrite>;

enum class BootStep : std::uint8_t {
    clock,
    certificate,
    patch,
    own_key,
    host_key,
    epoch,
    start,
    nonce
};

/// What is burnt into a sensor that boots.
struct BootFuses {
    std::uint16_t revision = 0; ///< of its silicon; 0: the usual one
    std::uint8_t variant = 0;   ///< of the VD56's ROM, or of the IMX414's fuses
    bool is_provisioned = false;
    /// The signed lists, without their commands: the only ones that a provisioned sensor takes.
    WriteList certificate = {}, patch = {};
    std::array<std::uint8_t, 128> key = imx::stand_in_key<128>(0x9000);
    /// What goes wrong once, at that step of the next boot.
    struct Fault {
        BootStep step = BootStep::clock;
        enum { refuses, halts, falls_silent } how = refuses;
    };
    std::optional<Fault> fault = {};
};

class BootRom {
  public:
    explicit BootRom(BootFuses& fuses) : fuses_(fuses) {}
    virtual ~BootRom() = default;

    /// Power has come or gone.
    virtual void restart() {
        booted_ = halted_ = silent_ = false;
        writes_.clear();
    }
    virtual void take(std::uint16_t address, std::uint8_t value) = 0;
    /// The registers that are the ROM's own.
    virtual std::optional<std::uint8_t> answer(std::uint16_t address, bool is_sending) const = 0;

    bool has_booted() const { return booted_ && !halted_; }
    bool is_silent() const { return silent_; }
    /// The stream that it has been told to send is protected.
    virtual bool is_secure() const { return false; }
    /// The latest patch that it was sent, taken or not.
    const WriteList& patch() const { return patch_; }

  protected:
    /// Whether the step succeeds. A fault strikes once.
    bool passes(BootStep step) {
        if (halted_) return false;
        if (!fuses_.fault || fuses_.fault->step != step) return true;
        halted_ = fuses_.fault->how == BootFuses::Fault::halts;
        silent_ = fuses_.fault->how == BootFuses::Fault::falls_silent;
        fuses_.fault.reset();
        return false;
    }
    /// The built-in lists fill a window from its start.
    static bool fills(const WriteList& writes, std::uint16_t window, std::size_t count) {
        if (writes.size() != count) return false;
        for (std::size_t i = 0; i < count; ++i) {
            const auto address = static_cast<std::uint16_t>(window + i);
            if (writes[i] != RegisterWrite{address, imx::stand_in(address)}) return false;
        }
        return true;
    }

    BootFuses& fuses_;
    bool booted_ = false, halted_ = false, silent_ = false;
    WriteList writes_; ///< since the latest command
    WriteList patch_;
};

using RomMaker = std::unique_ptr<BootRom>(BootFuses& fuses);
RomMaker vd56g0_rom, vd56g2_rom, imx414_rom, imx514_rom;

} // namespace chip
