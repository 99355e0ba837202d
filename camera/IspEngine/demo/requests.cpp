// The demonstration's firmware: two clients send jobs. The host adds what the hardware sees.

#include "camera/IspEngine/demo/Developer.h"
#include "camera/IspEngine/demo/host_pictures.h"
#include "camera/IspEngine/demo/story.h"
#include "camera/IspEngine/demo/words.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>
#include <memory>

namespace {

constexpr unsigned int from_memory = DATA_SOURCE_VELMO_SENS0_DMA;
constexpr unsigned int raw_scaler = 0x240, colour = 0x247;
constexpr unsigned int raw_input = 20, raw_output = 33;
constexpr unsigned int linearisation_table = 24;

/// Waits until the host has shown the line, so that its own come in their right place.
template <typename... Arguments>
void say(const char* format, Arguments... arguments) {
    // Longer text is cut to 159 characters and the closing zero.
    char line[160];
    std::snprintf(line, sizeof(line), format, arguments...);
    // The finished text is passed as an argument, so a percent sign in it isn't taken for a format
    // again.
    CLogger::Print("%s%s\n", isp_demo::shown_mark, line);
    pellum::port::sleep(2);
}

void heading(const char* text) {
    say("%s", "");
    say("%s", text);
}

// Shows the completion as it came and judges nothing; callers that care compare the tag
// themselves.
void report(const EngineUser& user, EngineUser::Completion done) {
    say("  %s is told: status %#x, request %u, tag %u", user.client.NameGet(), done.status,
        done.reqId, done.tag);
}

// Writes a known pattern, has one job convert it, and compares each pixel of the output with the
// value worked out again from the same formula.
bool unpack_a_picture(EngineUser& user) {
    say("%s", "A packed picture of 10 bits goes through the raw scaler and comes out with 16");
    const RawPicture in(256, 64), out(256, 64);
    // The remainder keeps values within 10 bits. At x = 255, y = 63 the sum is 1083, which becomes
    // 59.
    const auto pattern = [](unsigned int x, unsigned int y) { return (4 * x + y) % 1024; };
    for (unsigned int y = 0; y < in.height; ++y)
        for (unsigned int x = 0; x < in.width; ++x)
            in.PutPacked10(x, y, pattern(x, y));

    const EngineUser::Job job = user.Take(from_memory, {raw_scaler});
    in.On(job.dma->GetDma(raw_input, false), DMA_PIXEL_FORMAT_RAW10);
    out.On(job.dma->GetDma(raw_output, false), DMA_PIXEL_FORMAT_RAW16);
    report(user, user.Run(job, 1));
    user.Return(job);

    unsigned int right = 0;
    // Ten bits move to the top of 16, hence the factor 64: 1023 becomes 65472. Each comparison
    // adds 0 or 1 to the count.
    for (unsigned int y = 0; y < in.height; ++y)
        for (unsigned int x = 0; x < in.width; ++x)
            right += out.Get16(x, y) == 64 * pattern(x, y);
    say("  %u of %u pixels are their input times 64", right, in.width * in.height);
    return right == std::uint32_t{in.width} * in.height;
}

// Runs one job three times without returning it in between, so that its image stays the same but
// for the entry changed before the last run. It gives no verdict; what was sent has to be seen in
// the log.
void repeat_a_request(EngineUser& user) {
    heading("Only tables that the bank lacks are sent; the back end loses its own between jobs");
    const EngineUser::Job job = user.Take(from_memory, {raw_scaler, colour});
    report(user, user.Run(job, 2));
    say("%s", "  the same again");
    report(user, user.Run(job, 3));
    say("%s", "  once more, with one entry of the linearisation changed");
    constexpr std::uint32_t entry = 100;
    job.image->WriteTable(linearisation_table, &entry, 1);
    report(user, user.Run(job, 4));
    user.Return(job);
}

// All three jobs are sent before the first is awaited, or they would never compete for the banks.
// They carry the tags 5, 6 and 7, and completions must come back to their clients with these in
// the order of sending.
bool share_the_banks(EngineUser& video, EngineUser& still) {
    heading("Two clients send three jobs of 12 megapixels at once: the banks take turns");
    const RawPicture in(4032, 3024);
    // The first client appears twice, so it holds two jobs at the same time.
    EngineUser* const users[] = {&video, &still, &video};
    EngineUser::Job jobs[std::size(users)];
    for (unsigned int i = 0; i < std::size(users); ++i) {
        jobs[i] = users[i]->Take(from_memory, {raw_scaler});
        in.On(jobs[i].dma->GetDma(raw_input, false), DMA_PIXEL_FORMAT_RAW10);
        users[i]->Go(jobs[i], 5 + i);
    }
    bool inOrder = true;
    for (unsigned int i = 0; i < std::size(users); ++i) {
        const EngineUser::Completion done = users[i]->Await();
        report(*users[i], done);
        // A wrong tag is remembered but doesn't end the loop, so the remaining jobs are still
        // awaited and returned.
        inOrder = inOrder && done.tag == 5 + i;
        users[i]->Return(jobs[i]);
    }
    return inOrder;
}

bool develop_a_chart(EngineUser& user) {
    heading("A raw chart of 4032 x 3024 is developed, first with blue taken for its first pixel");
    const RawPicture in(4032, 3024), luma(1008, 756), chroma(1008, 756);
    RawChart::draw(in);
    // Nothing names the sensor again, but it is constructed before the developer and, as locals go
    // in reverse order, destroyed after it.
    const std::unique_ptr<PlainSensor> sensor(new (std::nothrow) PlainSensor);
    const std::unique_ptr<Developer> developer(new (std::nothrow)
                                                   Developer(user, in, luma, chroma));
    // Both passes write to the same two planes. The host saves them on reading the picture line,
    // and the pause within `say` gives it time before the next pass overwrites them.
    const auto develop = [&](eFEFirstPixelType first, const char* name) {
        developer->Program({.firstPixel = first});
        developer->Run();
        CLogger::Print(isp_demo::picture_line, name, luma.width, luma.height, luma.stride,
                       developer->Dma(Developer::lumaOutput).addr,
                       developer->Dma(Developer::chromaOutput).addr);
        say("  it is in build/%s", name);
    };
    develop(FE_FIRST_PIXEL_B, "isp-wrong.png");
    develop(FE_FIRST_PIXEL_R, "isp.png");
    // Taken after both passes, so it covers the calculations as the second one left them.
    const bool same = developer->DigestOfCalculations() == Developer::knownDigest;
    say("  the filters' calculations give %s as on the build machine",
        same ? "the same" : "NOT the same");
    return same;
}

} // namespace

bool tell_story() {
    // The clients are never deleted, so they outlast this function.
    EngineUser& video = *new (std::nothrow) EngineUser("Video", 2);
    EngineUser& still = *new (std::nothrow) EngineUser("Still", 1);
    // Each result gets its own variable. Calls chained with `&&` would skip the later parts after
    // a first failure.
    const bool unpacked = unpack_a_picture(video);
    repeat_a_request(still);
    const bool inOrder = share_the_banks(video, still);
    const bool developed = develop_a_chart(still);
    heading("The host's chart is turned by 5 degrees, and the result searched for key points");
    // Nothing is timed here, so the mark does nothing.
    work_for_the_host([] {});
    return inOrder && unpacked && developed;
}
