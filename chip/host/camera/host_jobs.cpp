/*
 * Runs processing jobs on a channel and keeps track of the memory that they name. The pictures and
 * parameters live in memory that is allocated here and kept until the destructor. Sending gives
 * each piece of memory a fresh tag, and the camera calls back with that tag when the firmware has
 * finished with the memory. Waiting compares the tags of accepted jobs with those that have come
 * back.
 */
#include "chip/host/camera/host_jobs.h"

#include "arch/round_up.h"

namespace chip {

HostJobs::HostJobs(CameraHost& camera, std::uint16_t channel) : camera_(camera), channel_(channel) {
    // The camera has room for one such callback, so a second HostJobs on the same camera would
    // take the place of this one. Returns are counted and not just noted, so that a tag that comes
    // twice shows.
    camera_.on_named_memory = [this](std::uint64_t tag) { ++returned_[tag]; };
}

HostJobs::~HostJobs() {
    // The callback holds `this` and must be gone before the object is.
    camera_.on_named_memory = nullptr;
    for (const SharedMemory& it : memory_)
        camera_.host().coprocessor().take_back(it);
}

std::optional<std::uint16_t> HostJobs::start(eGeneralProcessingType type) {
    const auto answer = camera_.ask<CISP_CMD_CH_GENERAL_PROCESS_START>(
        channel_, {.type = static_cast<std::uint16_t>(type)});
    return answer ? std::optional(answer->sessionId) : std::nullopt;
}

bool HostJobs::stop(std::uint16_t session) {
    return bool(camera_.ask<CISP_CMD_CH_GENERAL_PROCESS_STOP>(channel_, {.value = session}));
}

// --- memory --------------------------------------------------------------------------------------

SharedMemory HostJobs::allocate(std::size_t size) {
    const SharedMemory memory = camera_.host().coprocessor().lend(size);
    if (!memory) std::abort(); // the pictures of a demonstration or a test always fit
    std::fill_n(memory.data, size, std::byte{});
    return memory_.emplace_back(memory);
}

sCIspHostData HostJobs::copy_of(const general_process::Bytes& bytes) {
    const SharedMemory memory = allocate(bytes.size());
    std::ranges::copy(bytes, memory.data);
    return {static_cast<std::uint32_t>(memory.address), static_cast<std::uint32_t>(bytes.size())};
}

HostJobs::Picture HostJobs::picture(std::uint16_t width, std::uint16_t height,
                                    std::uint16_t format) {
    const bool ycc = format == CISP_INPUT_FORMAT_YCC420;
    // A YCC sample takes one byte and a raw one two. At 100 x 50, raw has a stride of 256 and
    // 12,800 bytes. YCC has a stride of 128, 6,400 bytes for the first plane and half as many for
    // the second, which follows directly.
    const std::uint32_t stride = arch::round_up(width * (ycc ? 1u : 2u), 64),
                        size = stride * height;
    const SharedMemory memory = allocate(size + (ycc ? size / 2 : 0));
    const auto address = static_cast<std::uint32_t>(memory.address);
    Picture it = {{}, memory.data, ycc ? memory.data + size : nullptr, stride};
    it.image.picture = {.width = width, .height = height, .format = format};
    it.image.planes.first = {address, size, stride};
    if (ycc) it.image.planes.second = {address + size, size / 2, stride};
    return it;
}

// --- requests ------------------------------------------------------------------------------------

sCIspCmdChGeneralProcess HostJobs::request(std::uint16_t session, const Picture& input,
                                           const general_process::Bytes& parameters,
                                           const Picture& output) {
    return {.sessionId = session,
            .inputImage = input.image,
            .inputParameter = copy_of(parameters),
            .outputTot = 1,
            .outputData = {output.image}};
}

sCIspCmdChGeneralProcessGeneric HostJobs::request(const general_process::Bytes& operations,
                                                  const general_process::Bytes& actions,
                                                  std::initializer_list<Picture> buffers) {
    sCIspCmdChGeneralProcessGeneric it = {.operationList = copy_of(operations),
                                          .actionList = copy_of(actions)};
    for (const Picture& buffer : buffers)
        it.buffers[it.bufferTot++] = {.type = GENERAL_PROCESS_OUTPUT_RAW,
                                      .planes = buffer.image.planes};
    return it;
}

// Gives 0 for an accepted job, the firmware's error flags for a refused one, and nothing if the
// command failed without flags.
template <eCIspCmdID id>
std::optional<std::uint16_t> HostJobs::ask(const CameraHost::Record<id>& request,
                                           std::uint64_t first_tag) {
    const auto answer = camera_.ask<id>(channel_, request);
    // Looked at before the status, or the flags of a refused job would be lost.
    if (answer->errorFlags != 0) return answer->errorFlags;
    if (!answer) return std::nullopt;
    // Only an accepted job's tags are expected back. Those of a refused one are skipped for good,
    // as the counter has moved past them, and wait does not hang on them.
    for (std::uint64_t tag = first_tag; tag != next_tag_; ++tag)
        taken_.push_back(tag);
    return 0;
}

// The request is a copy, so the caller's stays untagged and can be sent again under new tags. From
// 10 on, a job with one output and no metadata has 10 for its input, 11 for its parameters and 12
// for its output.
std::optional<std::uint16_t> HostJobs::send(sCIspCmdChGeneralProcess it) {
    const std::uint64_t first = next_tag_;
    it.inputImage.planes.first.tag = next_tag_++;
    it.inputParameter.tag = next_tag_++;
    if (it.outputMetaData.buffer != 0) it.outputMetaData.tag = next_tag_++;
    // Only the first plane has a tag, so a picture of two planes comes back as one.
    for (std::size_t i = 0; i < it.outputTot && i < std::size(it.outputData); ++i)
        it.outputData[i].planes.first.tag = next_tag_++;
    return ask<CISP_CMD_CH_GENERAL_PROCESS>(it, first);
}

std::optional<std::uint16_t> HostJobs::send(sCIspCmdChGeneralProcessGeneric it) {
    const std::uint64_t first = next_tag_;
    it.operationList.tag = next_tag_++;
    it.actionList.tag = next_tag_++;
    if (it.outputMetaData.buffer != 0) it.outputMetaData.tag = next_tag_++;
    for (std::size_t i = 0; i < it.bufferTot && i < std::size(it.buffers); ++i)
        it.buffers[i].planes.first.tag = next_tag_++;
    return ask<CISP_CMD_CH_GENERAL_PROCESS_GENERIC_REQUEST>(it, first);
}

bool HostJobs::wait() {
    return camera_.host().wait([this] {
        // Covers all jobs accepted so far. A return that came in before its job's answer counts
        // too, because returned_ is filled independently of taken_.
        return std::ranges::all_of(taken_, [this](auto tag) { return returned_.contains(tag); });
    });
}

std::map<std::uint64_t, unsigned> HostJobs::returns() const {
    std::map<std::uint64_t, unsigned> counts;
    // Accepted tags that are still out appear with 0. One that came back once has 1.
    for (const std::uint64_t tag : taken_)
        counts[tag] = returned_.contains(tag) ? returned_.find(tag)->second : 0;
    return counts;
}

} // namespace chip
