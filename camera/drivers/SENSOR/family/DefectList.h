#pragma once
// The pixels that the factory has found defective, and the ISP's table of them for a mode.

#include "camera/common/HeapArray.h"
#include "camera/drivers/SENSOR/family/Nvm.h"
#include "camera/drivers/SENSOR/family/modes.h"

#include <compare>

namespace imx {

/// Which pixels an entry stands for. The flag of a pair is the direction of its second pixel; that
/// of a straight one lies beside or below.
enum class Cluster : std::uint8_t {
    single,
    pair_2_apart,
    pair_4_apart,
    straight_4_apart,
    straight_6_apart,
    block_2x4
};

/// A count, and that many entries: unused bits, the column, 12 bits of row, the flag.
struct DefectSection {
    static constexpr std::uint16_t follows = 0;

    std::uint16_t countAt;
    std::uint16_t maximum;
    std::uint16_t entriesAt; ///< or `follows`: from the byte behind the previous section's entries
    std::uint8_t entryBits;
    std::uint8_t flagBits = 0;
    Cluster cluster = Cluster::single;
    std::uint8_t firstBit = 7;
    std::uint16_t enabledAt = 0; ///< if not 0: only when bit 0 of this byte is set
    bool wideCount = false;      ///< 16 bits
};

/// On the low-power link; some modules have the whole of it further on.
// clang-format off
inline constexpr DefectSection linked_defects[] = {
//   count   most    entries  bits
    {0x0B00,    255, 0x0B0B,  25, 0, Cluster::block_2x4},
    {0x0B01,    255, DefectSection::follows, 27},
    {0x0B02,    255, DefectSection::follows, 27},
    {0x0B03,    255, DefectSection::follows, 26},
    {0x0B04,    255, DefectSection::follows, 25},
    {.countAt = 0x0B05, .maximum = 0xFFFF, .entriesAt = DefectSection::follows, .entryBits = 25, .wideCount = true},
    {0x0B07,    255, DefectSection::follows, 25},
    {0x0B08,    255, DefectSection::follows, 25},
    {0x0B09,    255, DefectSection::follows, 25},
    {0x0B0A,    255, DefectSection::follows, 25},
};
// clang-format on

/// How the factory counts pixels.
struct DefectOrigin {
    std::uint8_t columnBits;
    int column, row;                     ///< of the array's first pixel
    bool rotated = false;                ///< backwards from there
    int windowColumn = 0, windowRow = 0; ///< of that pixel, as the readout's windows count
};

class DefectList {
  public:
    struct Pixel {
        std::uint16_t row, column;
        auto operator<=>(const Pixel&) const = default;
    };

    /// Empties it. Pixels beyond the capacity are dropped.
    void Reset(std::size_t capacity);
    /// The sections' places count from `base`. What lies beyond the memory's end isn't read.
    void Load(Nvm nvm, std::span<const DefectSection> sections, const DefectOrigin& origin,
              std::size_t base = 0);

    /// Those that a mode shows, in its coordinates and by rows, as the ISP's packed table or as
    /// records; either may be null. The table is valid until the next one is made. Returns how many
    /// records there are or, without records, how many words: a table may have one more.
    unsigned MapTo(const sSensorModeConfig& mode, const Readout& readout,
                   sCImageSensorStaticDefecTableInfo* table, sCIspStaticDPCData* records) const;

  private:
    /// In order, and each once.
    struct Set {
        HeapArray<Pixel> pixels;
        std::size_t capacity = 0, count = 0;

        void Add(int column, int row);
        std::span<const Pixel> All() const { return {pixels.get(), count}; }
    };

    sCImageSensorStaticDefecTableInfo Pack(std::span<const Pixel> pixels) const;

    Set list_;
    HeapArray<std::uint8_t> tableMemory_;
};

} // namespace imx
