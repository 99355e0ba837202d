#pragma once
// One of the ISP's two banks: its registers and the tables behind their ports, laid out by the
// firmware's register description. Offsets that the description doesn't know keep what is written,
// except for holes that a bulk write runs across.

#include "camera/IspEngine/registers/map.h"
#include "camera/IspEngine/registers/routes.h"
#include "chip/device.h"

#include <vector>

namespace chip::isp {

using namespace ::isp;

class Bank;

/// A model that acts on the firmware's writes.
class Watcher {
  public:
    virtual ~Watcher() = default;
    /// The register has the value already.
    virtual void written(Bank& bank, std::uint32_t offset, std::uint32_t value) = 0;
};

class Bank {
  public:
    static constexpr std::uint32_t page = 0x1000;

    /// `first_page`, unless null, answers for the first page.
    Bank(unsigned number, Device* first_page);
    unsigned number() const { return number_; }

    // --- as the hardware sees it: no side effects; get() and set() of field.h work on this ---
    std::uint32_t read(std::uint32_t offset) const;
    void write(std::uint32_t offset, std::uint32_t value);
    /// Components count from 0.
    std::span<std::uint32_t> table(std::uint32_t id, std::uint32_t component = 0);

    // --- as the firmware and the register DMA see it ---
    std::uint32_t load(std::uint32_t offset);
    void store(std::uint32_t offset, std::uint32_t value);
    void watch(Range registers, Watcher& watcher);

    void reset();
    /// Without power the back end's registers read as 0 and ignore writes; they come back reset.
    void power_back_end(bool on);
    bool has_power(std::uint32_t section) const { return back_end_on_ || !is_back_end(section); }

    /// Stores so far, the first page's apart.
    std::size_t stores() const { return stores_; }
    /// How often the last entry of a table has been written.
    std::size_t loads_of(std::uint32_t table) const { return tables_[table].loads; }

  private:
    enum Trait : std::uint8_t { is_port = 1, is_hole = 2, in_back_end = 4, is_watched = 8 };
    struct Memory {
        std::vector<std::uint32_t> entries;
        std::size_t loads = 0;
    };
    struct Watch {
        Range registers;
        Watcher* watcher;
    };

    bool is_foreign(std::uint32_t offset) const { return offset < page && first_page_ != nullptr; }
    std::uint8_t traits_at(std::uint32_t offset) const;
    void mark(Range registers, Trait trait, bool on = true);
    void reset(const SectionInfo& section);
    std::uint32_t through_port(std::uint32_t id, const std::uint32_t* value);

    const unsigned number_;
    Device* const first_page_;
    std::vector<std::uint32_t> words_;
    std::vector<std::uint8_t> traits_;  ///< for each word
    std::vector<std::uint8_t> port_of_; ///< the table behind each word that is a port
    std::array<Memory, ISPHWFISKETableId_MaxNbr> tables_;
    std::vector<Watch> watches_;
    bool back_end_on_ = true;
    std::size_t stores_ = 0;
};

} // namespace chip::isp
