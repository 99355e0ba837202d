/*
 * Test commands make the firmware turn to the host: it calls a procedure, writes and reads a file,
 * and sends traces. One RpcServer answers on the host's side and keeps the files and traces that
 * arrive, so the three steps share it. The firmware's calls have to be enabled before the first
 * step. Each step sends its command through io and judges the answer, and the first failure ends
 * the row.
 */
#include "camera/demo/services.h"

#include "camera/common/trace.h"
#include "camera/test_controller/test_commands.h"
#include "chip/host/camera/rpc_server.h"

#include <cstdio>

using camera::TestCommand;
using camera::TestOpcode;

namespace {

bool procedure(chip::RpcServer& server, chip::CommandSender& io) {
    std::printf("\nThe firmware calls procedures of the host's.\n");
    server.serve(camera::test_procedure, [](chip::RpcServer::Buffers buffers) {
        // The first buffer brings the argument and takes the result back in place: 41 comes in, 42
        // goes out, and the firmware's answer below must be 42.
        auto& value = *reinterpret_cast<std::uint32_t*>(buffers[0].data());
        std::printf("firmware: what comes after %u?\nhost:     %u\n", value, value + 1);
        ++value;
        return EXE_STATUS_OK;
    });
    const auto next = io.ask(TestCommand{TestOpcode::call_host, 41});
    return next && next->value == 42;
}

bool file(chip::RpcServer& server, chip::CommandSender& io) {
    constexpr std::uint32_t size = 100'000;
    std::printf("\nIt writes a file on the host and reads it back.\n");
    const auto same = io.ask(TestCommand{TestOpcode::write_file, size});
    // The files are listed before the answer is tested, so a failed round trip still shows what
    // reached the host. Each must have at least 8 bytes.
    for (const auto& [name, bytes] : server.files) {
        std::printf("host:     I have \"%s\", %zu bytes:", name.c_str(), bytes.size());
        for (const std::byte byte : std::span(bytes).first(8))
            std::printf(" %02x", static_cast<unsigned>(byte));
        std::printf(" ...\n");
    }
    if (!same) return false;
    std::printf("firmware: %u bytes have come back as I wrote them\n", same->value);
    return same->value == size;
}

bool traces(chip::PellumHost& host, chip::RpcServer& server, chip::CommandSender& io) {
    std::printf("\nTwo workers take 5 ms each, side by side, and the host traces them.\n");
    const auto time = io.ask(TestCommand{TestOpcode::work, 5});
    // The answer alone doesn't show that the traces have arrived, so the host waits until the
    // server has some.
    if (!time || !host.wait([&] { return !server.traces.empty(); })) return false;
    std::printf("firmware: both were done after %u us\n", time->value);
    for (const rpc::TraceRecord& record : server.traces.back())
        std::printf("trace:    %6u us, task %2u: %s\n", static_cast<unsigned>(record.microseconds),
                    record.arguments[1], GetString_eKTraceEventLog(record.arguments[0]));
    std::printf("\nWho has used the processor lately?\n");
    return io.ask(TestCommand{TestOpcode::profile_tasks, 50}).has_value();
}

} // namespace

bool show_services(chip::PellumHost& host, chip::CommandSender& io) {
    chip::RpcServer server(host);
    return io.ask(TestCommand{TestOpcode::enable_rpc, 1u << rpc::trace_point_type}) &&
           procedure(server, io) && file(server, io) && traces(host, server, io);
}
