#pragma once
// Reading a program's sections. They lie in the host's memory, which it can change at any time, so
// everything is read by copy and within bounds.

#include "neural/nexoEngine/program/wire.h"
#include "pellum/board.h"

#include <cstring>
#include <optional>
#include <span>

namespace neural {

/// The memory that a descriptor names, which has to be wired; nothing at address 0.
class Section {
  public:
    explicit Section(std::span<std::byte> bytes) : bytes_(bytes) {}
    explicit Section(const sCQelBufferDescriptor& it) {
        if (it.buffer != 0)
            bytes_ = {static_cast<std::byte*>(pellum::board.pointer_to(it.buffer)), it.size};
    }

    std::span<std::byte> bytes() const { return bytes_; }
    bool holds(std::uint64_t offset, std::uint64_t size) const {
        return offset + size <= bytes_.size();
    }
    template <typename T>
    std::optional<T> read(std::uint64_t offset) const {
        if (!holds(offset, sizeof(T))) return std::nullopt;
        T value;
        std::memcpy(&value, &bytes_[offset], sizeof(T));
        return value;
    }

  private:
    std::span<std::byte> bytes_;
};

/// A section that starts with a header whose last word counts the entries behind it.
template <typename Header>
class Table {
  public:
    using Entry = typename Header::Entry;

    /// Nothing when there are more than `max` entries, or more than the section holds.
    static std::optional<Table> in(Section section, std::uint32_t max = UINT32_MAX) {
        const auto count = section.read<std::uint32_t>(sizeof(Header) - sizeof(std::uint32_t));
        if (!count || *count > max || !section.holds(sizeof(Header), *count * sizeof(Entry)))
            return std::nullopt;
        return Table(section, *count);
    }

    std::uint32_t size() const { return count_; }
    Entry operator[](std::uint32_t index) const {
        return *section_.read<Entry>(sizeof(Header) + index * sizeof(Entry));
    }
    template <typename Rule>
    bool all(Rule rule) const {
        for (std::uint32_t index = 0; index < count_; ++index)
            if (!rule((*this)[index])) return false;
        return true;
    }

  private:
    Table(Section section, std::uint32_t count) : section_(section), count_(count) {}

    Section section_;
    std::uint32_t count_;
};

using GenericTable = Table<sCQelCmdProgramGenericSection>;
using KernelTable = Table<sCQelCmdProgramKernelSectionListHeader>;
using TDTable = Table<sCQelCmdProgramTDSectionListHeader>;
using OperationTable = Table<sCQelCmdProgramOperationSectionListHeader>;
using ProcedureTable = Table<sCQelCmdProgramProcedureSectionListHeader>;

} // namespace neural
