// The bytes of every command, against a table that was written down apart from the commands.

#include "camera/bases/test/command_table.h"
#include "camera/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"

namespace camera::test {
namespace {

using Algo = CAlgoControlCommands;

/// Commands without a method.
template <const auto& command>
struct Sender {
    static Sent& filter() { return *probe<Algo>; }
    static std::int64_t call(Parameters& parameters) { return send(command, parameters); }
    // Takes the argument types from the command itself. Parameter 1 is the channel, so the first
    // argument is parameter 2.
    template <typename... Arguments>
    static int send(const Command<ChannelHead, Arguments...>&, Parameters& parameters) {
        return [&]<std::size_t... i>(std::index_sequence<i...>) {
            return command.send(*probe<Algo>, {parameters.get<std::uint64_t>(1), true},
                                parameters.get<detail::Sent<Arguments>>(i + 2)...);
        }
        (std::index_sequence_for<Arguments...>());
    }
};

/// What a channel's statistics are told reaches the filter with the channel and the pipe, which are
/// the first two parameters.
CAlgoControlFEStat* statistics;
// Only declared: a method that isn't an int method of CFEStat matches no specialisation and
// doesn't compile.
template <auto method>
struct StatCaller;
template <typename... Types, int (CFEStat::*method)(Types...)>
struct StatCaller<method> {
    static Sent& filter() { return *probe<Algo>; }
    static std::int64_t call(Parameters& parameters) {
        // Set up anew for each call, since the channel and the pipe are parameters 1 and 2 of the
        // row under test. The method's own begin at 3.
        statistics->InitHandle(probe<Algo>, nullptr, nullptr, parameters.get<std::uint32_t>(1),
                               parameters.get<std::uint8_t>(2));
        return [&]<std::size_t... i>(std::index_sequence<i...>) {
            return (statistics->*method)(parameters.get<Types>(i + 3)...);
        }
        (std::index_sequence_for<Types...>());
    }
};

// Both macros give a row its first three entries: the name, where to find the filter, and how to
// call the command. The table supplies what follows.
#define SEND(name) #name, Sender < algo_command::name> ::filter, Sender < algo_command::name> ::call
#define STAT(name) #name, StatCaller < &CFEStat::name> ::filter, StatCaller < &CFEStat::name> ::call
const Row rows[] = {
#include "camera/filters/AlgoControl/test/commands.inc"
};

TEST_F(AlgoBench, CommandsHaveTheBytesThatTheTableSays) {
    powered([](Configurator&) {
        Probe<Algo> algo("ALGO", nullptr, 64, 2);
        CAlgoControlFEStat stat("STAT", nullptr, 64, 1, 0);
        // The callers in the rows reach their objects through these globals, so both are set
        // before the first check.
        probe<Algo> = &algo;
        statistics = &stat;
        std::vector<std::uint32_t> opcodes;
        for (const Row& row : rows) {
            opcodes.push_back(row.opcode);
            for (const bool odd : {false, true})
                check(row, odd);
        }
        // Commands sent by hand are noted like those of the table, or the count at the end would
        // miss them.
        const auto sends = [&](std::uint32_t opcode, std::size_t size,
                               std::initializer_list<Part> parts) {
            opcodes.push_back(opcode);
            expect_sent(algo, opcode, size, parts);
        };

        // Three concern all channels.
        std::uint32_t count = 0;
        algo_command::StripProcessingFrameCntGet.send(algo, {true}, &count);
        sends(92, 12, {});
        // The count fills the last four of the twelve bytes, from offset 8, so its lowest byte is
        // the probe's answer there.
        EXPECT_EQ(count & 0xFF, Sent::answer(8));
        algo.FDSuspend(true);
        sends(184, 6, {{5, 1, 1}});
        algo.MSControlEnable(0x12345678);
        sends(190, 12, {{8, 4, 0x12345678}});

        // The low byte of 0x100 is zero, yet a 1 is expected at offset 20: the argument is sent as
        // whether it is set, not cut down to a byte.
        algo.InterleaveSet(0x100, 3);
        sends(94, 28, {{4, 8, 3}, {12, 1, 1}, {20, 1, 1}});
        algo.Reset(3);
        sends(216, 28, {{4, 8, 3}, {12, 1, 1}, {20, 1, 1}});
        sPyrVioOutputConfigInfo info = {};
        // The result is the 16 bit word at offset 34, put together from its two bytes. It goes out
        // as zero and is filled by the answer.
        EXPECT_EQ(algo.PYRVIOOutputConfig(3, &info, 0x400), Sent::answer(34) | Sent::answer(35)
                                                                                   << 8);
        sends(96, 36, {{4, 8, 3}, {32, 2, 0x400}, {34, 2, 0}});
        EXPECT_EQ(info.height & 0xFF, Sent::answer(24));

        std::ranges::sort(opcodes);
        // Opcodes from 0 to 217 must each turn up exactly once, so a forgotten command fails as
        // well as one that is listed twice.
        for (std::uint32_t opcode = 0; opcode < 218; ++opcode)
            EXPECT_EQ(std::ranges::count(opcodes, opcode), 1) << opcode;
    });
}

} // namespace
} // namespace camera::test
