// The way back to the host. Groups of traces, a stalled host and a suspend are tested on the image.

#include "arch/cache.h"
#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/common/test/client.h"
#include "pellum/board.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <gmock/gmock.h>

namespace {

namespace port = pellum::port;
using camera::test::Client;
using testing::ElementsAre;
using testing::HasSubstr;

// Checks what the client sends to the host, and how it takes the answers. Tests that look at the
// raw messages call listen(), which takes the server's place on the channel and can change an
// answer; the others use the server's own records of traces, errors and files. The client works
// partly in a task of its own, so tests sleep or call Suspend() before they look. Where the
// firmware is expected to stop, the text of the failed check is compared.
struct Rpc : camera::test::Served {
    using Words = std::vector<std::uint32_t>;

    /// In the server's place: keeps each message as words, and lets `change` answer it.
    void listen(std::function<void(std::uint32_t* words, chip::RingMessage&)> change = nullptr) {
        // The words are the firmware's own memory, not a copy, so `change` writes straight into
        // the answer that the client will read. The message holds only address and size, and what
        // is returned here goes back to the client.
        host.serve("IO_T2H", [this, change](chip::RingMessage message) {
            auto* const words = reinterpret_cast<std::uint32_t*>(
                machine.memory(message.address, message.size).data());
            EXPECT_EQ(message.address % 64, 0u);
            // Copied before the change, so that heard holds what the firmware sent.
            heard.emplace_back(words, words + message.size / 4);
            if (change) change(words, message);
            return message;
        });
    }
    std::string text_of(std::string_view name) {
        // Looking up a name that isn't there adds an empty file, which counts in files.size().
        const auto& file = server.files[std::string(name)];
        return {reinterpret_cast<const char*>(file.data()), file.size()};
    }
    std::vector<Words> heard;
};

// Fills the array by its own size, whatever `buffers` says, so a count of 9 can be tried without
// writing past its end. isRO alternates, so buffer 7 has a 1.
_sRPCUserRequestCmd request_with(std::uint32_t buffers, _sRPCUserRequestCmd::Callback callback) {
    _sRPCUserRequestCmd request = {};
    request.useCallback = 1;
    request.pCb = callback;
    request.id = 77;
    request.nbrOfBuf = buffers;
    for (std::uint32_t i = 0; i < std::size(request.buf); ++i)
        request.buf[i] = {0x1000 + i, 0x20 + i, i % 2};
    return request;
}
// For requests whose outcome doesn't matter: useCallback is set, so there must be something to
// call.
void ignore(_sRPCUserRequestCmd*, rpc::Status) {}

TEST_F(Rpc, NotificationsHaveTheirBytesInCacheLinesOfTheirOwn) {
    listen();
    run([] {
        Client client;
        std::uint32_t power = 0;
        client.PropertyRead(CRPCClient::powerProperty, &power);
        // Before the first notification about power the property reads as all ones.
        EXPECT_EQ(power, ~0u);
        EXPECT_EQ(client.ErrorNotification(3, 0xabc, 2), 0);
        port::sleep(1);
        // Any value but zero counts as on: the 3 is sent and read back as 1.
        client.PropertyWrite(CRPCClient::powerProperty, 3);
        client.PropertyRead(CRPCClient::powerProperty, &power);
        EXPECT_EQ(power, 1u);
        client.PowerControl(false);
    });
    // The last argument of ErrorNotification comes first in the message: (3, 0xabc, 2) is sent as
    // 2, 3, 0xabc.
    EXPECT_THAT(heard, ElementsAre(Words{0, 0xe02, 2, 3, 0xabc}, Words{0, 0xe03, 0, 1},
                                   Words{0, 0xe03, 0, 0}));
}

TEST_F(Rpc, ACallCarriesEightBuffersAndNoMore) {
    // Word 6 is the status of the answer. It goes out as 0, and the 4 set here is what the
    // callback gets as its status.
    listen([](std::uint32_t* words, chip::RingMessage&) { words[6] = 4; });
    // Static, because the callback is a plain function pointer and can't capture.
    static std::vector<std::uint64_t> told;
    run([] {
        Client client(0);
        auto request = request_with(9, [](_sRPCUserRequestCmd* copy, rpc::Status status) {
            told = {copy->context[1], status};
        });
        request.context[1] = 1234;
        // Refused before anything is sent: only the second call is heard.
        EXPECT_EQ(client.SendUserRequest(&request), -1);
        request.nbrOfBuf = 8;
        EXPECT_EQ(client.SendUserRequest(&request), 0);
        // The client has to work on its own copy by now; the callback still finds 1234 in the
        // context.
        request = {};
        port::sleep(1);
    });
    // 17 words come first, the last of them the number of buffers. Each buffer then takes four:
    // address, a zero, size and isRO. That makes 17 + 8 * 4 = 49.
    Words call = {0, 0x7000, 1, 77, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 8};
    for (std::uint32_t i = 0; i < 8; ++i)
        call.insert(call.end(), {0x1000 + i, 0, 0x20 + i, i % 2});
    EXPECT_THAT(heard, ElementsAre(call));
    EXPECT_THAT(told, ElementsAre(1234, EXE_STATUS_RUN_ERROR_FILE_ACCESS));
}

// One way for the host to break the rules of an answer, and the check that must catch it.
struct Breach {
    const char* text;
    void (*commit)(std::uint32_t* words, chip::RingMessage& answer);
    // Shows the broken check in the test's output instead of the bytes of the two pointers.
    friend void PrintTo(const Breach& it, std::ostream* out) { *out << it.text; }
};
struct RpcBreach : Rpc, testing::WithParamInterface<Breach> {};

TEST_P(RpcBreach, StopsTheFirmware) {
    listen(GetParam().commit);
    EXPECT_EQ(stop_of([] {
                  Client client;
                  auto request = request_with(8, ignore);
                  client.SendUserRequest(&request);
                  // Keeps the client alive until the altered answer has come in.
                  port::sleep(1);
              }),
              GetParam().text);
}
// The first answer is a byte longer than the message, the second points to other memory. The third
// clears word 48, which is isRO of buffer 7: 17 + 7 * 4 + 3.
const Breach breaches[] = {
    {"*outsize <= maxOutsize", [](std::uint32_t*, chip::RingMessage& it) { ++it.size; }},
    {"pointer == message", [](std::uint32_t*, chip::RingMessage& it) { it.address += 64; }},
    {"pRpc->rpcList[0].bufferList[i].isRO == pRequest->buf[i].isRO",
     [](std::uint32_t* words, chip::RingMessage&) { words[48] = 0; }},
};
// Numbers serve as names, since the texts hold characters that a test name may not have.
INSTANTIATE_TEST_SUITE_P(Rpc, RpcBreach, testing::ValuesIn(breaches),
                         [](const auto& it) { return std::to_string(it.index); });

TEST_F(Rpc, ADisabledClientSendsNothing) {
    listen();
    run([] {
        // Disabled, these calls report success though nothing goes out. User requests aren't held
        // back by this: the test with eight buffers sends one from a disabled client.
        Client client(0);
        char data[4] = {};
        // Opens the mask fully, so that it can't be what stops the trace.
        client.PropertyWrite(CRPCClient::traceMaskProperty, ~0u);
        client.TracePost2Host(0, 1, 0, 0, 0, 0);
        EXPECT_EQ(client.FileRead("a", 1, data, sizeof(data), 0), 0);
        EXPECT_EQ(client.ErrorNotification(1, 2, 3), 0);
        client.Suspend();
    });
    EXPECT_THAT(heard, testing::IsEmpty());
}

TEST_F(Rpc, GivesBackAllThatItHad) {
    run([&] {
        const std::size_t blocks = host.memory().blocks().size();
        const std::size_t semaphores = CSemaphorePool::Instance()->Available();
        for (int life = 0; life < 50; ++life) { // there are fewer timers
            Client client;
            client.PropertyWrite(CRPCClient::traceMaskProperty, 1);
            // Leaves a trace waiting, so that each client ends with its flush still to come.
            client.TracePost2Host(0, 0, 0, 0, 0, 0);
            client.PowerControl(true);
        }
        // Twice the usual flush time, enough for a late timer to show itself before the counting.
        port::sleep(20);
        EXPECT_EQ(CRPCClient::instance, nullptr);
        EXPECT_EQ(host.memory().blocks().size(), blocks);
        EXPECT_EQ(CSemaphorePool::Instance()->Available(), semaphores);
    });
}

// --- traces ---

TEST_F(Rpc, TheMaskChoosesTraces) {
    run([&] {
        Client client;
        const auto with_mask = [&](std::uint32_t mask, std::size_t channel, std::uint32_t type) {
            // Counts dropped traces too, so the numbers that arrive tell which calls got through.
            static std::uint32_t number = 0;
            client.PropertyWrite(CRPCClient::traceMaskProperty, mask);
            client.TracePost2Host(channel, type, ++number, 20, 30, 40);
        };
        // On channel 1 the type matters: 0x104 has bits 2 and 8 and lets type 2 through, but not
        // type 3. Bit 28 passes type 3 on channel 9 and not on channel 6, which goes by bit 6.
        with_mask(0x104, 1, 2);
        const std::uint64_t code = IspTimeCodeGet(), time = IspCounterMicrosecondsGet();
        with_mask(0x104, 1, 3);
        with_mask(1 << 28, 9, 3);
        with_mask(1 << 28, 6, 3);
        with_mask(1 << 6, 6, 3);
        // A shift by 64 that wraps around would hit bit 0 and let this through.
        with_mask(1, 0, 64);
        client.Suspend();
        ASSERT_THAT(traced(), ElementsAre(1, 3, 5));
        const rpc::TraceRecord& first = server.traces[0][0];
        const auto* const words = reinterpret_cast<const std::uint32_t*>(&first);
        // The fourth word holds the channel above the type: channel 1 and type 2 make 0x102.
        EXPECT_EQ(Words(words, words + 8), (Words{0, 0xe04, 0, 0x102, 1, 20, 30, 40}));
        // Both clocks were read after the post, so the differences are small. Were a record later
        // than the reading, the unsigned difference would be huge and fail. 600 ticks are 100 us.
        EXPECT_LT(code - first.timeCode, 600u);
        EXPECT_LT(time - first.microseconds, 100u);
    });
}

TEST_F(Rpc, TracesLeaveAFlushTimeAfterTheLast) {
    run([&] {
        Client client;
        client.PropertyWrite(CRPCClient::traceMaskProperty, 1);
        // Posts one trace and counts the ticks until the host has another group. Nothing else may
        // be waiting, or the group would come early.
        const auto flush_time = [&] {
            const std::size_t groups = server.traces.size();
            client.TracePost2Host(0, 0, 0, 0, 0, 0);
            int ticks = 0;
            for (; server.traces.size() == groups; ++ticks)
                port::sleep(1);
            return ticks;
        };
        EXPECT_NEAR(flush_time(), 10, 1);
        // 30 is too much and leaves the flush time at 10.
        client.PropertyWrite(CRPCClient::flushTimeProperty, 30);
        EXPECT_NEAR(flush_time(), 10, 1);
        std::uint32_t value = 29;
        // For this property the call takes up what the pointer holds: the flush time is 29 from
        // here on.
        client.PropertyRead(CRPCClient::flushTimeProperty, &value);
        EXPECT_NEAR(flush_time(), 29, 1);
        client.PropertyWrite(CRPCClient::flushTimeProperty, 0);
        EXPECT_LE(flush_time(), 2);
    });
}

TEST_F(Rpc, TracingGoesOnWhenNoPostHadRoom) {
    run([&] {
        Client client;
        std::uint32_t number = 0;
        const auto trace = [&](int count) {
            while (count-- > 0)
                client.TracePost2Host(0, 0, ++number, 0, 0, 0);
        };
        client.PropertyWrite(CRPCClient::traceMaskProperty, 1);
        server.stall(true);
        // Fills the queue until a notification is refused, so that no trace can be posted either.
        while (client.ErrorNotification(0, 0, 0) == 0) {
        }
        // The two buffers take 64 each, so traces 1 to 128 are kept and the other 72 are lost.
        trace(200);
        server.stall(false);
        port::sleep(50);
        EXPECT_EQ(server.errors.size(), 64u);
        EXPECT_THAT(traced(), testing::IsEmpty()); // both are full, and nothing is on its way

        trace(1); // is lost, and asks again
        // Lets the client send the full buffers before more traces come.
        port::sleep(1);
        trace(2);
        port::sleep(20);
        const Words got = traced();
        // The 128 kept, plus 202 and 203. Number 201 found no room, but it set the sending going
        // again.
        ASSERT_EQ(got.size(), 130u);
        EXPECT_TRUE(std::ranges::is_sorted(got));
        EXPECT_EQ(got.back(), 203u);
    });
    EXPECT_THAT(log, HasSubstr("RPCDaemon: Error notification dropped"));
    EXPECT_THAT(log, HasSubstr("RPCDaemon: KTrace lost"));
}

TEST_F(Rpc, ASuspendOvertakesNoOlderTraces) {
    run([&] {
        Client client;
        client.PropertyWrite(CRPCClient::traceMaskProperty, 1);
        // 64 fill a group, which is posted at once, and 2 are left in the next. Suspend has to
        // send the full group before the rest, or the order would be wrong.
        for (std::uint32_t number = 0; number < 66; ++number)
            client.TracePost2Host(0, 0, number, 0, 0, 0);
        client.Suspend(); // the client's task hasn't seen the post yet
        EXPECT_EQ(traced().size(), 66u);
        EXPECT_TRUE(std::ranges::is_sorted(traced()));
    });
}

// --- files ---

TEST_F(Rpc, FilesHaveNamesOfUpTo192Bytes) {
    static const std::string name(193, 'n');
    const std::string stop = stop_of([&] {
        Client client;
        char data[] = "abcdef";
        auto& lines = arch::native::cache_work.lines;
        const auto settled = lines[std::size_t(arch::CacheOperation::clean_invalidate)];
        EXPECT_EQ(client.FileWrite(name.data(), 192, data, 4, false), 0);
        // The write has cleaned cache lines, so that the host can read the data from memory.
        EXPECT_GT(lines[std::size_t(arch::CacheOperation::clean_invalidate)], settled);
        // Appends "ef" to the "abcd" written before. The name has no terminator at 192, so the
        // length alone decides where it ends.
        EXPECT_EQ(client.FileWrite(name.data(), 192, data + 4, 2, true), 0);
        EXPECT_EQ(text_of(name.substr(1)), "abcdef");
        // Two bytes from offset 3 are "de", and they replace only the start of data.
        EXPECT_EQ(client.FileRead(name.data(), 192, data, 2, 3), 0);
        EXPECT_STREQ(data, "decdef");
        // One byte less is another name, and there is no such file.
        EXPECT_EQ(client.FileRead(name.data(), 191, data, 2, 0), EXE_STATUS_RUN_ERROR_FILE_ACCESS);
        // One byte too many stops the firmware instead of returning an error.
        client.FileRead(name.data(), 193, data, 2, 0);
    });
    EXPECT_EQ(stop, "nameLen <= maxNameLen");
}

TEST_F(Rpc, TheDebugUtilityNamesItsFiles) {
    run([&] {
        char data[] = "data";
        const std::string long_name(200, 'x');
        unsigned long size = 1;
        EXPECT_EQ(CDebugUtility::InstanceDbgLevel(), 10);
        EXPECT_EQ(CDebugUtility::saveDebugFile(data, 4, "a"), -1);
        CDebugUtility debug("DebugUtil", nullptr);
        // With an instance but no client this returns 0 all the same, and no file "a" reaches the
        // host. fileWrite reports the missing client with -1.
        EXPECT_EQ(CDebugUtility::saveDebugFile(data, 4, "a"), 0);
        EXPECT_EQ(debug.fileWrite(data, 4, "early"), -1);
        EXPECT_FALSE(debug.loadDataFile("a", 1, data, 4));

        Client client;
        // A size of zero is refused before the name is formatted: the log shows it with its %d.
        EXPECT_EQ(debug.fileWrite(data, 0, "empty%d", 1), -1);
        EXPECT_EQ(debug.fileWrite(data, 4, "frame%03d.raw", 7), 0);
        EXPECT_EQ(debug.fileInfo(size, "frame%03d.raw", 7), 0);
        EXPECT_EQ(size, 4u);
        // A failed query also sets the size to 0, so the 4 from before doesn't survive.
        EXPECT_EQ(debug.fileInfo(size, "none"), -1);
        EXPECT_EQ(size, 0u);
        EXPECT_EQ(debug.fileRead(data + 2, 2, "frame%03d.raw", 7), 0);
        EXPECT_STREQ(data, "dada");
        // Names are cut to 126 characters here and to 127 in saveDebugFile, so the same long name
        // ends up in two files.
        debug.fileWrite(data, 1, "%s", long_name.c_str());
        CDebugUtility::saveDebugFile(data, 2, "%s", long_name.c_str());
        EXPECT_EQ(text_of(long_name.substr(0, 126)), "d");
        EXPECT_EQ(text_of(long_name.substr(0, 127)), "da");
        // frame007.raw and the two cut names. A wrong guess in text_of above would have added a
        // file and shown up here.
        EXPECT_EQ(server.files.size(), 3u);
    });
    for (const char* line : {"Filewrite to early Fail", "FileWrite invalid file empty%d",
                             "FileInfo frame007.raw Success 4", "FileInfo none Fail 0",
                             "Fileread to frame007.raw Success"})
        EXPECT_THAT(log, HasSubstr(line));
}

} // namespace
