#pragma once
// An image in a coprocessor's memory, as its loader sees it: the boot header and the patch bay.

#include "chip/monitor/core.h"

#include <cstdint>
#include <cstring>

class LoadedImage {
  public:
    LoadedImage(chip::monitor::Core& core, std::uint64_t base) : core_(core), base_(base) {
        for (const std::uint64_t page : {0x1000, 0x4000})
            if (std::memcmp(place(page + 0x204), "uuid", 4) == 0) header_ = page + 0x204;
    }
    bool valid() const { return header_ != 0; }

    /// Lets the data segment run at another physical address. The kernel fetches it; the patches
    /// are the loader's to bring.
    void move_data(std::uint64_t physical, std::uint64_t length) {
        const std::uint64_t bay = read<std::uint32_t>(header_ + 0x20);
        const std::uint64_t bay_size = read<std::uint32_t>(header_ + 0x24);
        std::memcpy(core_.memory(physical, bay_size).data(), place(bay), bay_size);
        std::memcpy(place(header_ + 0x38), &physical, sizeof physical);
        data_offset_ = read<std::uint32_t>(header_ + 0x30);
        data_physical_ = physical;
        set_patch("DSRL", std::uint8_t{1});
        set_patch("DSCL", length);
    }

    const char* text(std::uint64_t offset) const {
        return reinterpret_cast<const char*>(place(offset));
    }
    const char* kernel_version() const { return text(read<std::uint32_t>(header_ + 8)); }
    const char* client_version() const { return text(read<std::uint32_t>(header_ + 12)); }

    template <typename T>
    T read(std::uint64_t offset) const {
        T value;
        std::memcpy(&value, place(offset), sizeof value);
        return value;
    }
    /// The value of a patch, or null.
    template <typename T = std::uint32_t>
    T patch(const char* tag) const {
        return read<T>(find(tag));
    }
    template <typename T>
    void set_patch(const char* tag, T value) {
        std::memcpy(place(find(tag)), &value, sizeof value);
    }

  private:
    std::byte* place(std::uint64_t offset) const {
        const std::uint64_t physical =
            offset < data_offset_ ? base_ + offset : data_physical_ + (offset - data_offset_);
        return core_.memory(physical, 8).data();
    }

    /// Where the value of the patch lies.
    std::uint64_t find(const char* tag) const {
        const std::uint64_t bay = read<std::uint32_t>(header_ + 0x20);
        const std::uint64_t end = bay + read<std::uint32_t>(header_ + 0x24);
        const std::uint32_t wanted =
            static_cast<std::uint32_t>(tag[0]) << 24 | static_cast<std::uint32_t>(tag[1]) << 16 |
            static_cast<std::uint32_t>(tag[2]) << 8 | static_cast<std::uint32_t>(tag[3]);
        for (std::uint64_t at = bay; at < end; at += 8 + read<std::uint32_t>(at + 4))
            if (read<std::uint32_t>(at) == wanted) return at + 8;
        return 0;
    }

    chip::monitor::Core& core_;
    std::uint64_t base_;
    std::uint64_t header_ = 0;
    std::uint64_t data_offset_ =
        ~std::uint64_t{0}; ///< where the data segment starts, if it was moved
    std::uint64_t data_physical_ = 0;
};
