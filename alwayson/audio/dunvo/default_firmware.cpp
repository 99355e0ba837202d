#include "alwayson/audio/dunvo/default_firmware.h"

#include "alwayson/audio/registers.h"
#include "alwayson/audio/wire.h"

namespace audio {
namespace {

constexpr std::size_t v976aon_default_firmware_szBytes = 54'144;

struct FillerImage {
    DunvoRegisterPair regpre[587];
    std::uint32_t memory[(0xd210 - 0x1258) / 4];
    DunvoRegisterPair regpost{audio_registers::dunvo::run, 1};
    char padding[8] = {};
    DunvoSegmentRecord table[10] = {
        {0xe00000, 0x0000, 0x1258, 0, 0, "regpre"},  {0x140000, 0x1258, 0x0cec, 0, 0, "seg0012"},
        {0x150000, 0x1f44, 0x0cec, 0, 0, "seg0013"}, {0x160000, 0x2c30, 0x0cec, 0, 0, "seg0014"},
        {0x170000, 0x391c, 0x0cec, 0, 0, "seg0015"}, {0x110000, 0x4608, 0x0400, 0, 0, "seg0016"},
        {0x120000, 0x4a08, 0x03d8, 0, 0, "seg0017"}, {0x130000, 0x4de0, 0x0430, 0, 0, "seg0018"},
        {0x100000, 0x5210, 0x8000, 0, 0, "seg0019"}, {0x080000, 0xd210, 0x0008, 0, 0, "regpost"}};
    DunvoImageFooter footer{.tableOffset = 0xd220, .segments = 10};
};
static_assert(sizeof(FillerImage) == v976aon_default_firmware_szBytes &&
              offsetof(FillerImage, table) == 0xd220);

/// Each word tells where in the image it lies, and a hex dump reads "FILL" between them.
constexpr FillerImage filler_image = [] {
    FillerImage image{};
    for (std::uint32_t i = 0; i < std::size(image.regpre); ++i)
        image.regpre[i] = {0xe00000 + 4 * i, 0xf1110000 | i};
    for (std::uint32_t i = 0; i < std::size(image.memory); ++i)
        image.memory[i] = i % 2 ? sizeof image.regpre + 4 * i : code("LLIF");
    return image;
}();

} // namespace

OSPRYBytes v976aon_default_firmware() { return OSPRY_bytes_of(filler_image); }

} // namespace audio
