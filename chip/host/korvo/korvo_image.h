#pragma once
// A Korvo image in a coprocessor's memory, as its loader sees it before the start: who it is, and
// the values that the loader may patch.

#include "arch/tag.h"
#include "chip/coprocessor.h"

#include <array>
#include <optional>
#include <string_view>
#include <type_traits>

namespace chip {

/// The four characters that name a patch.
struct PatchTag {
    consteval PatchTag(const char (&text)[5]) : value(arch::tag(text)) {}
    std::uint32_t value;
};

class KorvoImage {
  public:
    /// Nothing when there is no such image at `address`, or one of another format.
    static std::optional<KorvoImage> find(Coprocessor& coprocessor, std::uint64_t address);

    std::string_view kernel_version() const { return text(header_.kernel_version); }
    std::string_view client_version() const { return text(header_.client_version); }
    std::span<const std::uint8_t, 16> uuid() const { return header_.uuid; }

    /// The patch's value, zero-extended when the image holds fewer bytes; nothing when it isn't
    /// there.
    template <typename T>
    requires std::is_integral_v<T> std::optional<T> patch(PatchTag tag)
    const {
        const auto place = find(tag);
        return place.empty() ? std::nullopt : std::optional(static_cast<T>(load(place)));
    }
    /// False when the image has no such patch, or fewer bytes for it than the value needs.
    bool set_patch(PatchTag tag, std::uint64_t value) const;
    bool set_patch(PatchTag tag, std::span<const std::byte> value) const;

    /// Lets the data segment run at another physical address, where `size` bytes are free. The
    /// firmware fetches its contents from the image at every cold start.
    bool place_data(std::uint64_t address, std::uint64_t size);

    /// The host's view of a part of the image; empty when the coprocessor has no memory there.
    std::span<std::byte> memory(std::uint64_t offset, std::size_t size) const;

  private:
    struct [[gnu::packed]] Header {
        std::array<char, 4> mark;
        std::uint32_t version;
        std::uint32_t kernel_version; ///< like all places: counted from the image's start
        std::uint32_t client_version;
        std::array<std::uint8_t, 16> uuid;
        std::uint32_t patches;
        std::uint32_t patches_size;
        std::uint64_t unused;
        std::uint32_t data;
        std::uint32_t unused_2;
        std::uint64_t data_address; ///< 0: the data follow the text
    };
    static_assert(sizeof(Header) == 0x40);

    KorvoImage(Coprocessor& coprocessor, std::uint64_t address, std::uint64_t place,
               const Header& header)
        : coprocessor_(&coprocessor), address_(address), place_(place), header_(header) {}

    std::string_view text(std::uint32_t offset) const;
    std::span<std::byte> find(PatchTag tag) const;
    static std::uint64_t load(std::span<const std::byte> place);

    Coprocessor* coprocessor_;
    std::uint64_t address_;
    std::uint64_t place_; ///< the header's
    Header header_;
};

} // namespace chip
