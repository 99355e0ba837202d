// Set files: channel commands that the host has recorded for a camera module, and hands over in one
// piece (SetFileHeader).

#include "camera/bases/CICBase.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/host_memory.h"

#include <optional>

namespace {

using Bytes = std::span<const std::byte>;

/// Takes the first record's command from `rest`. Nothing when it isn't whole.
std::optional<Bytes> take_record(Bytes& rest) {
    std::uint32_t length;
    if (rest.size() < sizeof(length)) return std::nullopt;
    std::memcpy(&length, rest.data(), sizeof(length));
    rest = rest.subspan(sizeof(length));
    if (length < sizeof(sCIspControllerCmdHdrCh) || length > rest.size()) return std::nullopt;
    const Bytes command = rest.first(length);
    rest = rest.subspan(length);
    return command;
}

/// Exactly `count` records. Nothing when they aren't all there, or one would load another file.
std::optional<Bytes> checked_records(Bytes records, std::uint32_t count) {
    Bytes rest = records;
    for (; count > 0; --count) {
        const std::optional<Bytes> command = take_record(rest);
        if (!command ||
            camera::load<sCIspControllerCmdHdr>(command->data()).id == CISP_CMD_CH_SET_FILE_LOAD)
            return std::nullopt;
    }
    return records.first(records.size() - rest.size());
}

} // namespace

int CDSControllerBase::SetFileLoad(Channel& chDescr, std::uint32_t address, std::uint32_t size) {
    constexpr std::uint32_t largest = 4 << 20; // many times what a module needs
    if (size < sizeof(SetFileHeader) || size > largest || !camera::is_host_memory(address, size))
        return Refuse(chDescr, "that is no set file");
    if (chDescr.hwInfo16 == 0) return 0;

    const HeapArray<std::byte> file(size, std::nothrow);
    if (!file) return Refuse(chDescr, "no memory for the set file");
    std::memcpy(file.get(), camera::WiredHostMemory(address, size).bytes().data(), size);
    const auto header = camera::load<SetFileHeader>(file.get());
    const auto records =
        checked_records(Bytes(file.get(), size).subspan(sizeof(header)), header.count);
    if (!records) return Refuse(chDescr, "the set file's records are not whole, or load another");

    if (chDescr.hIC->SetfileInfoSet(chDescr.id, header.mainVersion, header.subVersion) != 0)
        return Refuse(chDescr, "its capture takes no commands now");
    for (Channel& each : Channels()) {
        each.mainSetfileVersion[chDescr.id] = header.mainVersion;
        each.subSetfileVersion[chDescr.id] = header.subVersion;
    }
    return SetFileReplay(chDescr, *records);
}

/// What the records before a failed one have changed stays.
int CDSControllerBase::SetFileReplay(Channel& chDescr, Bytes records) {
    while (const std::optional<Bytes> record = take_record(records)) {
        auto length = static_cast<std::uint32_t>(record->size());
        setFileGate_.Load(record->data(), length, length);
        uCIspCmd& command = setFileGate_.command();
        const std::uint16_t id = command.hdr.id;
        std::uint32_t status = 0;
        const bool admitted =
            !setFileGate_.row().is(camera::wire::system) && setFileGate_.Admit(*this);
        if (admitted) command.chHdr.dest = {static_cast<std::uint16_t>(chDescr.id)};
        if (!admitted || ChannelCommand(&command, length, &length, &status, true) != 0 ||
            status != 0) {
            PELLUM_ERROR(debugLevel_, "Cmd %#x failed", id);
            return -1;
        }
    }
    return 0;
}
