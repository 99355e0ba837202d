/*
 * Writes the commands for vertex, render, compute and continued pixel work into drafts that
 * GpuChannel::begin has cleared. Writer fills the fields they share and builds the command's
 * stream: begin, kick, wait, finish and end are called in that order, and the last four append to
 * the stream, so their order is also the order in it. Commands lie in the draft's ring records,
 * and much of what they point to in its work records. Nothing is put into a ring here; that is
 * left to GpuChannel::append.
 */
#include "chip/host/gpu/commands.h"

#include "graphics/registers.h"

#include <cstring>

namespace chip {

namespace wire = graphics::wire;

namespace {

// Places in the lists of register values.
constexpr std::size_t vertex_job = 4, pixel_job = 7, compute_job = 1;
constexpr std::size_t render_frees_pages = 15;

/// Writes what the commands of all data masters have in common.
class Writer {
  public:
    Writer(GpuHost& host, const GpuChannel::Draft& work)
        : ring(work.ring), records(work.records), host_(host), work_(work) {}

    template <typename T>
    void point(wire::Pointer<T>& pointer, const void* target) const {
        // The target comes without its type, so the compiler can't tell when a record doesn't fit
        // the pointer's T.
        pointer.address = host_.memory.address_of(target);
    }

    template <typename Command>
    Command& begin(Command& command, wire::CommandType type) {
        command.type = static_cast<std::uint32_t>(type);
        command.context = work_.channel.space().context();
        command.submission = work_.stamp;
        point(command.stamp_item, &records.stamp_item);
        work_.channel.describe_stamp(work_, command.stamp);
        return command;
    }

    template <typename Kick>
    Kick& kick(wire::StreamCommand type, std::size_t job_place) {
        Kick& kick = about_slot<Kick>(type);
        kick.context.address_space = work_.channel.space().context();
        point(kick.long_words, &records.long_words);
        // The job's address is one in the GPU's address space, unlike those that point writes. Its
        // place differs by data master: 4 for vertex, 7 for pixel and 1 for compute work.
        records.long_words[job_place] = work_.job;
        return kick;
    }

    /// Until the data master's interrupt; `gpu_time` is where the command wants to know how long.
    void wait(unsigned interrupt, const wire::u32& gpu_time) {
        constexpr unsigned events_shift = 6;
        mark(true, gpu_time);
        // Interrupt n becomes bit n + 6 of the header, so the 0 of compute work gives 0x40.
        add<wire::u32>(wire::KQO_CMD_WAIT_EVENTS | 1u << interrupt << events_shift);
        mark(false, gpu_time);
    }

    template <typename Finish>
    Finish& finish(wire::StreamCommand type) {
        // Taken before the finish itself is added, which makes size_ grow: with 200 bytes in front
        // of it the branch is -200, from the finish back to the start of the stream.
        const auto to_start = -static_cast<std::int32_t>(size_);
        Finish& finish = about_slot<Finish>(type);
        finish.completion.target.address = work_.channel.completion_address(work_.stamp);
        finish.completion.value = work_.stamp;
        finish.branch = to_start;
        return finish;
    }

    template <typename Command>
    void end(Command& command) {
        // Added first, so that stream_size counts the end marker too.
        add<wire::u32>(wire::end_of_stream);
        command.stream = host_.memory.address_of(&ring.stream);
        command.stream_size = size_;
    }

    GpuRingRecords& ring;
    GpuWorkRecords& records;

  private:
    template <typename T>
    T& add(std::uint32_t header) {
        // Only the header is written here. Other fields stay zero unless the caller sets them,
        // since GpuChannel::begin has cleared the ring records. All that one command adds has to
        // fit into the 384 bytes of the stream.
        std::byte* const place = &ring.stream[size_];
        size_ += std::uint32_t{sizeof(T)};
        std::memcpy(place, &header, sizeof header);
        return *reinterpret_cast<T*>(place);
    }

    template <typename T>
    T& about_slot(wire::StreamCommand type) {
        T& command = add<T>(type);
        // Kick and finish both come through here, and so name the same status and the same owner.
        point(command.status, slot_status());
        command.owner = host_.memory.address_of(&work_.channel.record());
        command.trace_value = work_.stamp;
        return command;
    }

    const void* slot_status() const {
        const wire::InitRecord& record = *host_.shared.record;
        switch (work_.channel.data_master()) {
        case GpuDataMaster::vertex:
            return &host_.memory.view(record.vertex)->slots;
        case GpuDataMaster::pixel:
            return &host_.memory.view(record.pixel)->slots;
        case GpuDataMaster::compute:
            break;
        }
        return &host_.memory.view(record.compute)->slots;
    }

    /// For the counter sampler, and for the times that the host gets back.
    void mark(bool begins, const wire::u32& gpu_time) {
        // Bit 31 is set in the marks before the wait and clear in those after it, which are
        // otherwise built alike. The data master stands from bit 27 up.
        const std::uint32_t side = begins ? 1u << 31 : 0;
        const std::uint32_t kind = static_cast<std::uint32_t>(work_.channel.data_master()) << 27;
        auto& mark = add<wire::WorkMark>(wire::KQO_CMD_WORK_MARK | side | kind);
        mark.value = work_.channel.row();
        mark.identifier = work_.stamp;
        point(mark.work, &ring.command);
        auto& times = add<wire::Timestamps>(wire::KQO_CMD_TIMESTAMPS | side);
        point(times.busy_time, &gpu_time);
        // GpuChannel::begin has pointed this span at started_at and ended_at in the same records.
        point(times.span, &records.span);
        times.trace_value = work_.stamp;
    }

    GpuHost& host_;
    const GpuChannel::Draft& work_;
    std::uint32_t size_ = 0; ///< of the stream
};

namespace interrupt = graphics::gpu::interrupt;

/// Vertex work and its render name the same buffer and the same geometry.
template <typename Command>
void share_geometry(Writer& writer, Command& command, const GpuChannel::Draft& render,
                    GpuParameterBuffer& buffer) {
    writer.point(command.parameter_buffer, &buffer.record());
    // This is the render's geometry in the vertex command too, so the render's draft has to be
    // begun before the vertex command is written.
    writer.point(command.saved_context, &render.records.geometry);
}

// Register words and saved state are the writer's own, while the geometry is the render's for both
// kinds of work.
template <typename Kick>
void describe_geometry(Writer& writer, Kick& kick, const GpuChannel::Draft& render,
                       const GpuParameterBuffer& buffer) {
    writer.point(kick.words, &writer.records.words);
    writer.point(kick.work, &render.records.geometry);
    writer.point(kick.saved, &writer.records.saved);
    kick.parameter_buffer = buffer.index();
}

void write_vertex_command(Writer writer, const GpuChannel::Draft& render,
                          GpuParameterBuffer& buffer) {
    auto& command = writer.begin(writer.ring.command.vertex, wire::CommandType::vertex);
    share_geometry(writer, command, render, buffer);
    command.parameter_buffer_index = buffer.index();
    command.render_row = render.channel.row();
    // The same remainder that append gives the render's barriers as their entry, and that picks
    // the render's completion word. A change to one has to be made to all.
    command.render_entry = static_cast<std::uint16_t>(render.stamp % wire::stamp_entry_count);
    command.ask_host = buffer.can_grow();

    describe_geometry(writer, writer.kick<wire::KickVertex>(wire::KQO_CMD_KICK_VERTEX, vertex_job),
                      render, buffer);
    writer.wait(interrupt::vertex_done, command.gpu_time);
    auto& finish = writer.finish<wire::FinishVertex>(wire::KQO_CMD_FINISH_VERTEX);
    writer.point(finish.results, &render.records.geometry);
    writer.point(finish.parameter_buffer, &buffer.record());
    writer.point(finish.saved, &writer.records.saved);
    writer.end(command);
}

void write_render_command(Writer writer, const GpuChannel::Draft& render,
                          GpuParameterBuffer& buffer, const GpuDrawOptions& options) {
    GpuWorkRecords& records = writer.records;
    auto& command = writer.begin(writer.ring.command.render, wire::CommandType::render);
    share_geometry(writer, command, render, buffer);
    command.ask_host = options.reports_parts;
    writer.point(records.geometry.statistics, &buffer.statistics());
    records.words[render_frees_pages] = 1;
    // Set once and pointed to twice, by the kick as started_elsewhere and by the finish as
    // waits_for_save, so that both look at one word.
    records.flag = options.skips_render;

    auto& kick = writer.kick<wire::KickPixel>(wire::KQO_CMD_KICK_PIXEL, pixel_job);
    describe_geometry(writer, kick, render, buffer);
    writer.point(kick.is_partial, &command.started);
    writer.point(kick.partial_renders, &command.partial_renders);
    writer.point(kick.started_elsewhere, &records.flag);
    writer.point(kick.render, &command);
    writer.point(kick.range, &records.range);
    writer.wait(interrupt::pixel_done, command.gpu_time);
    auto& finish = writer.finish<wire::FinishPixel>(wire::KQO_CMD_FINISH_PIXEL);
    writer.point(finish.renders_done, &buffer.record().renders_done);
    writer.point(finish.waits_for_save, &records.flag);
    writer.point(finish.is_partial, &command.started);
    writer.point(finish.render, &command);
    writer.point(finish.saved, &records.saved);
    writer.end(command);
}

} // namespace

// Kick and finish share the flag in the work records as their resume word. It is 0 at first, as
// GpuChannel::begin cleared it.
void write_compute_command(GpuHost& host, const GpuChannel::Draft& work) {
    constexpr unsigned compute_done = 0;
    Writer writer(host, work);
    auto& command = writer.begin(work.ring.command.compute, wire::CommandType::compute);
    command.priority_class = static_cast<std::uint8_t>(work.channel.record().priority_class);
    writer.point(writer.kick<wire::KickCompute>(wire::KQO_CMD_KICK_COMPUTE, compute_job).resume,
                 &work.records.flag);
    writer.wait(compute_done, command.gpu_time);
    writer.point(writer.finish<wire::FinishCompute>(wire::KQO_CMD_FINISH_COMPUTE).resume,
                 &work.records.flag);
    writer.end(command);
}

// Takes the job place and the interrupt of a render, but names no parameter buffer and no
// geometry. Its kick and finish share the saved state in its own records.
void write_pixel_command(GpuHost& host, const GpuChannel::Draft& work) {
    Writer writer(host, work);
    auto& command = writer.begin(work.ring.command.continuation, wire::CommandType::continuation);
    auto& kick = writer.kick<wire::ContinuePixel>(wire::KQO_CMD_CONTINUE_PIXEL, pixel_job);
    writer.point(kick.words, &work.records.words);
    writer.point(kick.saved, &work.records.saved);
    writer.point(kick.range, &work.records.range);
    writer.wait(interrupt::pixel_done, command.gpu_time);
    writer.point(writer.finish<wire::FinishPixelDirect>(wire::KQO_CMD_FINISH_PIXEL_DIRECT).saved,
                 &work.records.saved);
    writer.end(command);
}

// Both drafts have to be begun by now, and by different channels, since one channel would hand out
// the same records twice. Each command gets a Writer of its own, so each stream starts at size 0.
void write_draw_commands(GpuHost& host, const GpuChannel::Draft& vertex,
                         const GpuChannel::Draft& render, GpuParameterBuffer& buffer,
                         const GpuDrawOptions& options) {
    write_vertex_command({host, vertex}, render, buffer);
    write_render_command({host, render}, render, buffer, options);
}

} // namespace chip
