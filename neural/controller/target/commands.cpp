// The table of the host's commands, and the way of each through the controller: copied, checked,
// carried out, answered.

#include "neural/controller/target/CNEXOController.h"

#include <algorithm>
#include <utility>

// One row of the command table: the method that serves an id, and the sizes it takes. A row with
// only an id and a name goes to CmdNothing and asks for no more than a header.
struct CNEXOController::Command {
    /// What the sizes of the ring's slot must be. The buffer is as large as the larger of the two.
    enum Sizes : std::uint8_t {
        holds,  ///< the buffer holds the record; the answer has the out-size
        filled, ///< the same, and the answer is the record
        exact,  ///< the in-size is the record's
        both,   ///< so is the answer's, for which the out-size has room
    };

    eCQelCmdID id;
    const char* name;
    Status (CNEXOController::*handler)() = &CNEXOController::CmdNothing;
    // Also the number of bytes that Reply copies back. For a command with a variable tail it
    // covers the fixed front alone.
    std::size_t record = sizeof(sCQelCmdHeader); ///< bytes
    Sizes sizes = holds;

    // Acceptance guarantees that the larger size, and so the buffer, covers the record. For a
    // record of 64 bytes, an in-size of 16 and an out-size of 64 pass as `holds` but fail as
    // `both`; `exact` ignores the out-size.
    bool accepts(std::uint32_t insize, std::uint32_t outsize) const {
        if (sizes == exact) return insize == record;
        if (sizes == both) return insize == record && outsize >= record;
        return std::max(insize, outsize) >= record;
    }
    bool answers_with_record() const { return sizes == filled || sizes == both; }
    // A range test: a new id between these two would count as a program command as well.
    bool is_for_programs() const {
        return id >= CQEL_CMD_LOAD_PROGRAM && id <= CQEL_CMD_PROCEDURE_CALL;
    }
};

const CNEXOController::Command* CNEXOController::Find(std::uint32_t id) {
    using enum Command::Sizes;
    using C = CNEXOController;
    constexpr std::size_t header = sizeof(sCQelCmdHeader), word = sizeof(sCQelCmdWord);
    constexpr std::size_t property = sizeof(sCQelCmdProperty), process = sizeof(sCQelCmdProcess);
#define NAMED(id) id, #id
    static constexpr Command table[] = {
        {NAMED(CQEL_CMD_START), &C::CmdStart},
        {NAMED(CQEL_CMD_STOP), &C::CmdStop},
        {NAMED(CQEL_CMD_RESET), &C::CmdReset, header, exact},
        {NAMED(CQEL_CMD_CONFIG_GET), &C::CmdConfigGet, sizeof(sCQelCmdConfigGet), both},
        {NAMED(CQEL_CMD_PRINT_ENABLE), &C::CmdPrintEnable, word, both},
        {NAMED(CQEL_CMD_REG_FILE_LOAD)},
        {NAMED(CQEL_CMD_BUILDINFO), &C::CmdBuildInfo, sizeof(sCQelCmdBuildInfo), filled},
        {NAMED(CQEL_CMD_TIMEPROFILE_START), &C::CmdTimeProfile, header, exact},
        {NAMED(CQEL_CMD_TIMEPROFILE_STOP), &C::CmdTimeProfile, header, exact},
        {NAMED(CQEL_CMD_TIMEPROFILE_SHOW), &C::CmdTimeProfile, header, exact},
        {NAMED(CQEL_CMD_FW_RUN_MODE), &C::CmdRunMode, sizeof(sCQelCmdRunMode)},
        {NAMED(CQEL_CMD_POWER_DOWN), &C::CmdPowerDown, header, exact},
        {NAMED(CQEL_CMD_SET_QEL_PMU_BASE), &C::CmdPmuBase, word},
        {NAMED(CQEL_CMD_SET_QEL_RPC_CHECK_CMD), &C::CmdRpcCheck, word},
        {NAMED(CQEL_CMD_RPC_ENABLE), &C::CmdRpcEnable, word},
        {NAMED(CQEL_CMD_PLATFORM_INFO), &C::CmdPlatformInfo, sizeof(sCQelCmdPlatformInfo), both},
        {NAMED(CQEL_CMD_BOOT)},
        {NAMED(CQEL_CMD_PING)},
        {NAMED(CQEL_CMD_CONFIG_GET_EXT)},
        {NAMED(CQEL_CMD_POWER_DEVICE_ON), &C::CmdDevicePower, word, both},
        {NAMED(CQEL_CMD_POWER_DEVICE_OFF), &C::CmdDevicePower, word, both},
        {NAMED(CQEL_CMD_IPC_ENDPOINT_SET), &C::CmdEndpointSet, sizeof(sCQelCmdIpcEndpoint)},
        {NAMED(CQEL_CMD_IPC_ENDPOINT_UNSET), &C::CmdEndpointUnset, sizeof(sCQelCmdIpcEndpoint)},
        {NAMED(CQEL_CMD_CH_INFO_GET)},
        {NAMED(CQEL_CMD_CH_BUFFER_RECYCLE_MODE_SET)},
        {NAMED(CQEL_CMD_CH_BUFFER_RECYCLE_START)},
        {NAMED(CQEL_CMD_CH_BUFFER_RECYCLE_STOP)},
        {NAMED(CQEL_CMD_CH_BUFFER_RETURN)},
        {NAMED(CQEL_CMD_CH_BUFFER_POOL_CONFIG_GET)},
        {NAMED(CQEL_CMD_CH_BUFFER_POOL_CONFIG_SET), &C::CmdPropertyWrite, property},
        {NAMED(CQEL_CMD_CH_DATA_FILE_LOAD)},
        {NAMED(CQEL_CMD_CH_PROPERTY_WRITE), &C::CmdPropertyWrite, property},
        {NAMED(CQEL_CMD_CH_PROPERTY_READ), &C::CmdPropertyRead, property},
        {NAMED(CQEL_CMD_TRACE_ENABLE), &C::CmdTraceEnable, word, both},
        {NAMED(CQEL_CMD_RESOURCE_INFO_GET), &C::CmdResourceInfo, sizeof(sCQelCmdResourceInfo)},
        // It has a longer form, too.
        {NAMED(CQEL_CMD_STATS_BUFFER_SIZE_GET), &C::CmdStatsBufferSize,
         sizeof(sCQelCmdStatsBufferSizeV0)},
        {NAMED(CQEL_CMD_SUSPEND), &C::CmdSuspend, header, exact},
        {NAMED(CQEL_CMD_DSID_SET), &C::CmdDsidSet, word},
        {NAMED(CQEL_CMD_MCACHE_SIZE_GET), &C::CmdMCacheSize, word},
        {NAMED(CQEL_CMD_CH_ERROR_NOTIFICATION)},
        {NAMED(CQEL_CMD_CH_POWER_CONTROL)},
        {NAMED(CQEL_CMD_CH_SIGNPOST_NOTIFICATION)},
        {NAMED(CQEL_CMD_CH_SIGNPOST_NOTIFICATION_GROUP)},
        {NAMED(CQEL_CMD_CH_RESET_NOTIFICATION)},
        {NAMED(CQEL_CMD_LOAD_PROGRAM), &C::CmdLoadProgram, sizeof(sCQelCmdProgramLoad)},
        {NAMED(CQEL_CMD_UNLOAD_PROGRAM), &C::CmdUnloadProgram, word},
        {NAMED(CQEL_CMD_CREATE_PROCESS), &C::CmdCreateProcess, process},
        {NAMED(CQEL_CMD_TERMINATE_PROCESS), &C::CmdTerminateProcess, process},
        // Its buffers follow.
        {NAMED(CQEL_CMD_PROCEDURE_CALL), &C::CmdProcedureCall,
         offsetof(sCQelCmdProcedureCall, buffers)},
        {NAMED(CQEL_CMD_PROGRAM_EVENT)},
        {NAMED(CQEL_CMD_USER_EVENT)},
        {NAMED(CQEL_CMD_DBG_EVENT)},
        {NAMED(CQEL_CMD_BACK_CHANNEL_RPC)},
    };
#undef NAMED
    // The binary search needs this order, so a new row goes in by its id, and the count is raised
    // with it.
    static_assert(std::size(table) == 53 && std::ranges::is_sorted(table, {}, &Command::id));
    // Finds the first row whose id isn't below the one sought. That may be another command's or
    // the end, hence both tests.
    const Command* const row = std::ranges::lower_bound(table, id, {}, &Command::id);
    return row != std::end(table) && row->id == id ? row : nullptr;
}

const char* GetString_eCQelCmdID(std::uint32_t id) {
    const CNEXOController::Command* const command = CNEXOController::Find(id);
    return command != nullptr ? command->name : nullptr;
}

// The caller's out-size becomes 0 and the old one is kept, as the answer's size goes to Post in
// Reply. Assigning current_ afresh also clears the last command's row, so a refused command isn't
// answered by it.
int CNEXOController::CmdProcessor(void* message, std::uint32_t insize, std::uint32_t* outsize) {
    current_ = {.insize = insize, .outsize = std::exchange(*outsize, 0), .buffer = {}};
    current_.buffer = {static_cast<std::byte*>(message), std::max(insize, current_.outsize)};
    // Execute finishes before Reply is entered. If the handler has already replied, this call does
    // nothing. A buffer too small for a header isn't read at all.
    Reply(current_.buffer.size() >= sizeof(sCQelCmdHeader) ? Execute() : CQEL_STATUS_FAILURE);
    return 0;
}

eCQelCmdStatus CNEXOController::Execute() {
    const std::span copy = std::as_writable_bytes(std::span(&cmd_, 1));
    // A longer buffer is cut to the size of cmd_; a shorter one is padded with zeros, so nothing
    // of the previous command remains.
    const std::size_t size = std::min(current_.buffer.size(), copy.size());
    std::memcpy(copy.data(), current_.buffer.data(), size);
    std::memset(copy.data() + size, 0, copy.size() - size);
    current_.id = cmd_.header.id;
    current_.name = CmdStringGet(current_.id);
    // Logged before the checks, so refused commands show up too. The 17th command finds issued_ at
    // 16 and overwrites slot 0.
    cmdLog_[issued_++ % cmdLog_.size()] = current_.id;

    const Command* const command = Find(current_.id);
    // current_.command is still null here and in the two refusals below, which limits the copied
    // answer to the header.
    if (command == nullptr) return CmdNothing();
    if (command->is_for_programs() && dummyProgramCommands_) {
        Announce("[%s] CMD = %#04x [%s] : Dummy return success\n");
        return CQEL_STATUS_NOT_ACCEPTED;
    }
    if (!command->accepts(current_.insize, current_.outsize)) {
        Announce("[%s] CMD = %#04x [%s] : wrong sizes %u, %u\n", current_.insize, current_.outsize);
        return CQEL_STATUS_FAILURE;
    }
    // Set only once the sizes are accepted, since Reply then copies `record` bytes into the host's
    // buffer.
    current_.command = command;
    return (this->*command->handler)();
}

// The span is emptied first, so a second call for the same command returns at once. A handler that
// answers early has to leave the host's buffer alone from then on; cmd_ stays usable.
void CNEXOController::Reply(Status status) {
    const std::span buffer = std::exchange(current_.buffer, {});
    if (buffer.empty()) return;
    const Command* const command = current_.command;
    cmd_.header.status = status;
    // Handlers leave their results in cmd_, which goes back together with the status. A buffer
    // below the header's size is posted without being written.
    if (buffer.size() >= sizeof(sCQelCmdHeader))
        std::memcpy(buffer.data(), &cmd_,
                    command != nullptr ? command->record : sizeof(cmd_.header));
    // The posted length is the record's for `filled` and `both`. Otherwise it is the host's
    // out-size, even where that exceeds the bytes copied.
    const bool is_record = command != nullptr && command->answers_with_record();
    const int rcLocal = Post(buffer.data(), is_record ? static_cast<std::uint32_t>(command->record)
                                                      : current_.outsize);
    PELLUM_CHECK(ASSERT, rcLocal == 0);
}
