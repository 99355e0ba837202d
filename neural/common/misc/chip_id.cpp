#include "neural/common/misc/chip_id.h"

#include "arch/mmio.h"
#include "neural/drivers/registers.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

struct KnownChip {
    std::uint32_t code; ///< the upper half of the identity register
    std::uint32_t id, revision;
};
constexpr KnownChip known_chips[] = {{8, 9, 0}, {9, 11, 0}, {11, 10, 1}, {12, 12, 0}, {17, 10, 0}};

/// The whole register, by the engine's version.
constexpr std::uint32_t known_engines[] = {0x111001, 0xB12EB, 0xB2007, 0x94007, 0x94209, 0xC103D};

[[noreturn]] void unsupported_chip(const char* text) {
    PELLUM_ERROR(pellum::profile.debug_level, "%s", text);
    pellum::check_failed(pellum::Check::ASSERT, __FILE__, __LINE__, "0");
}

const KnownChip& this_chip() {
    const std::uint32_t code = arch::read32(neural::reg::chip_identity) >> 16;
    const auto* const chip = std::ranges::find(known_chips, code, &KnownChip::code);
    if (chip == std::end(known_chips)) unsupported_chip("Pre-Brune is not supported !!!");
    return *chip;
}

} // namespace

eChipId ChipIDGet() { return eChipId{this_chip().id}; }
eChipRevision ChipRevGet() { return eChipRevision{this_chip().revision}; }

eNexoVersionID NexoVersionGet() {
    const auto* const engine =
        std::ranges::find(known_engines, arch::read32(neural::reg::chip_identity));
    if (engine == std::end(known_engines)) unsupported_chip("Pre-Velmo is not supported !!!");
    return static_cast<eNexoVersionID>(engine - known_engines);
}
