#include "camera/test_controller/TestDump.h"

#include "pellum/bundle/CBundle.h"
#include "pellum/bundle/CFile.h"
#include "pellum/make.h"

#include <algorithm>
#include <string_view>

namespace camera {

namespace {

constexpr std::uint32_t most_bytes = 1 << 20, note_size = 100, empty_size = 7;

std::uint32_t add_directory(CBundle& bundle, std::string_view name) {
    return bundle.CreateDir(name.data(), static_cast<std::uint32_t>(name.size()), 0);
}
std::uint32_t add_file(CBundle& bundle, std::uint32_t directory, std::string_view name,
                       std::uint32_t size) {
    return bundle.CreateFile(name.data(), static_cast<std::uint32_t>(name.size()), size, directory,
                             0);
}

void write_bytes(CBundle& bundle, std::uint32_t file, std::uint32_t bytes) {
    std::uint8_t part[256];
    for (std::uint32_t offset = 0; offset < bytes; offset += sizeof(part)) {
        const std::uint32_t size = std::min<std::uint32_t>(sizeof(part), bytes - offset);
        for (std::uint32_t i = 0; i < size; ++i)
            part[i] = TestDump::byte_at(offset + i);
        bundle.WriteFile(file, size, part, offset, 0);
    }
    bundle.SetTag(file, 0, bytes);
}

void write_note(CBundle& bundle, std::uint32_t file, std::uint32_t bytes) {
    char text[note_size];
    CFile note(text, sizeof(text));
    note.Print("written by %s\n", "camera-fw");
    note.Print("%u bytes\n", bytes);
    bundle.WriteFile(file, note.Size(), text, 0, 1);
}

} // namespace

void TestDump::Write(std::uint32_t bytes) {
    delete bundle_;
    bundle_ = nullptr;
    if (bytes == 0 || bytes > most_bytes) return;
    constexpr std::string_view name = "TestDump";
    bundle_ = pellum::create<CBundle>("bundle_ != 0", 2, 3, bytes + empty_size + note_size,
                                      name.data(), name.size());
    CBundle& bundle = *bundle_;
    const std::uint32_t counting = add_directory(bundle, "Counting");
    write_bytes(bundle, add_file(bundle, counting, "Bytes", bytes), bytes);
    add_file(bundle, counting, "Empty", empty_size);
    write_note(bundle, add_file(bundle, add_directory(bundle, "Texts"), "Note", note_size), bytes);
    bundle.FlushAll();
}

} // namespace camera
