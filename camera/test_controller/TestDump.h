#pragma once
// The test controller's bundle, "TestDump": "Counting/Bytes" and "Counting/Empty" with binary data,
// "Texts/Note" with two printed lines.

#include <cstdint>

class CBundle;

namespace camera {

class TestDump {
  public:
    /// What "Counting/Bytes" has at an offset.
    static constexpr std::uint8_t byte_at(std::uint32_t offset) { return offset % 251; }

    /// A new bundle in the place of the last, with so many bytes. 0: none.
    void Write(std::uint32_t bytes);

  private:
    CBundle* bundle_ = nullptr;
};

} // namespace camera
