#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// ffmpeg as an independent judge of H.264 and H.265 streams. Whatever it complains about is thrown
// as a Complaint: a stream with a wrong reference decodes with exit code 0, so any word counts.
namespace judge {

enum class Codec { H264, H265 };
using Bytes = std::vector<std::uint8_t>;

struct Complaint : std::runtime_error {
    using runtime_error::runtime_error;
};

/// One syntax element as the judge read it. Positions count bits of the NAL unit from its header,
/// emulation prevention taken out.
struct Element {
    std::string name; // the standard's, with indices: "vps_max_num_reorder_pics[0]"
    std::size_t position;
    std::string bits;
    std::int64_t value;

    bool operator==(const Element&) const = default;
};

struct Unit {
    std::string title; // "Sequence Parameter Set", "Slice Header", ...
    std::vector<Element> elements;

    bool has(std::string_view name) const;
    std::int64_t value(std::string_view name, std::int64_t otherwise = 0) const;
    std::size_t bits() const; ///< up to the end of the last element
};

/// Every NAL unit's syntax elements up to the slice data. Needs at least one slice.
std::vector<Unit> trace(Codec codec, const Bytes& stream);

/// The MD5 of every decoded picture, in output order.
std::vector<std::string> pictures(Codec codec, const Bytes& stream);

/// The decoded pictures themselves, planar, one behind the other. Only with `inWavefronts` does the
/// judge go by the entry points of H.265.
Bytes samples(Codec codec, const Bytes& stream, bool inWavefronts = false);

/// Elements and hashes at once: starting the judge takes longer than a short stream.
struct Report {
    std::vector<Unit> units;
    std::vector<std::string> pictures;
};
Report inspect(Codec codec, const Bytes& stream);

/// A stream from libx264 or libx265. `source` is a lavfi graph, `options` the encoder's own.
Bytes encode(Codec codec, std::string_view source, int frames, std::string_view options = {});

/// NAL units without start code and without emulation prevention, and back.
std::vector<Bytes> split(const Bytes& stream);
void append(Bytes& stream, const Bytes& unit);

/// Bits as a text of 0 and 1. toBytes fills the last byte with zeros.
std::string toBits(const Bytes& bytes);
Bytes toBytes(std::string_view bits);

} // namespace judge
