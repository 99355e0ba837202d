// Raw pictures go to the encoder's image, and streams come back.
//
//   encoder-demo-host IMAGE [NAME]
//
// With a name the files get it, and the model's reconstructions are saved beside them for a judge.
// Each client then runs once more alone, and must get the same bytes.

#include "chip/files.h"
#include "chip/host/encoder/encoder_system.h"
#include "chip/monitor/core.h"
#include "encoder/board.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <list>
#include <utility>

namespace {

// More than the idr_period of 31 in showStreams, so the streams run past one period.
constexpr unsigned kPictures = 60;
constexpr MIREL_VIDEO_CODEC_TYPE kCodecs[] = {MIREL_CODEC_AVC, MIREL_CODEC_HEVC};

/// A session whose pictures are compared with their sources as they come back.
class Client {
  public:
    Client(chip::EncoderSystem& its_system, const chip::SessionSettings& settings)
        : session(its_system.host, settings), system(its_system) {
        // The callback keeps this object's address, so a Client must stay where it was built.
        // showStreams holds its clients in a std::list, which doesn't move them as it grows.
        session.on_frame = [this](const auto& frame, const auto&) { compare(frame); };
    }

    // The source is stored before encode is called, so compare finds it even if the frame comes
    // back within that call.
    bool send(unsigned number) { return session.encode(sources[number] = picture(number)); }
    // isWhole is read last, because frames that come back during finish can still clear it.
    bool close() { return session.finish() && session.stop() == MIREL_STATUS_SUCCESS && isWhole; }

    void report(const char* codec) const {
        std::printf("%s:    ", codec);
        for (const auto& frame : session.frames())
            std::putchar(frame.type == FRAME_TYPE_IDR ? 'I'
                         : frame.type == FRAME_TYPE_P ? 'P'
                                                      : 'B');
        const std::size_t bytes = session.stream().size();
        // The rate is for kPictures pictures, so this suits only a client that was sent them all.
        // At 30 pictures a second, 150000 bytes for 60 pictures make 600 kbit/s.
        std::printf("\n          %zu bytes, %zu kbit/s; the worst picture is %.1f levels off\n",
                    bytes, 8 * bytes * session.settings().frame_rate / kPictures / 1000,
                    worstError);
    }

    bool save(const std::string& path, bool withPictures) const {
        const chip::HeldTime held(system.host.coprocessor());
        bool saved = chip::write_file(path.c_str(), std::as_bytes(std::span(session.stream())));
        std::printf("          saved as build/%s\n", path.c_str());
        if (!withPictures) return saved;
        const std::string pictures = path + ".yuv";
        // Written empty first, since the loop only appends. The map is sorted by number, so
        // pictures are saved in the order they were sent, not in coding order.
        saved &= chip::write_file(pictures.c_str(), {});
        for (const auto& [number, coded] : reconstructions)
            saved &= chip::append_file(pictures.c_str(), std::as_bytes(std::span(coded.samples)));
        return saved;
    }

    chip::EncoderSession session;
    double worstError = 0;

  private:
    // Size, number and client are all that go into a picture, so a second Client with the same
    // settings asks for the same ones. isTheSameAlone relies on that.
    chip::VideoPicture picture(unsigned number) const {
        const chip::HeldTime held(system.host.coprocessor());
        const chip::SessionSettings& settings = session.settings();
        return chip::numbered_picture(settings.width, settings.height, number, settings.client);
    }

    void compare(const chip::EncoderSession::Frame& frame) {
        const auto& coded = reconstructions[frame.number] =
            system.take_reconstruction(session, frame);
        // One failed frame or absent reconstruction clears this for good: later pictures are no
        // longer measured, and close returns false.
        isWhole &= frame.status == MIREL_STATUS_SUCCESS && !coded.samples.empty();
        if (isWhole) worstError = std::max(worstError, rms_error(coded, sources[frame.number]));
        // A source is dropped once it has been compared, but reconstructions stay for save.
        sources.erase(frame.number);
    }

    chip::EncoderSystem& system;
    std::map<unsigned, chip::VideoPicture> sources, reconstructions;
    bool isWhole = true;
};

/// Counts how often the pipe goes from one codec to the other, and how often the input stage's
/// sub-processor, which serves both, gets a program.
class Changes {
  public:
    explicit Changes(chip::EncoderHardware& its_hardware) : hardware(its_hardware) {
        hardware.watch([this](std::uint32_t address, std::uint32_t value) {
            using namespace encoder_reg;
            programs += address == mcpu::units[mcpu::mbInput].instructions;
            if (address != common::control) return;
            const std::uint32_t codec = common::format::hevc.of(value);
            // lastCodec starts as no codec's value, so the first control write counts too: AVC,
            // AVC, HEVC, AVC makes 3.
            codecs += std::exchange(lastCodec, codec) != codec;
        });
    }
    // The watcher holds this object's address and must be gone before the object is.
    ~Changes() { hardware.watch(nullptr); }

    unsigned codecs = 0, programs = 0;

  private:
    chip::EncoderHardware& hardware;
    std::uint32_t lastCodec = ~0u;
};

// Encodes the same pictures with the same settings, but with no other client's pictures in
// between. A difference in the bytes means that state leaked from one client to another.
bool isTheSameAlone(chip::EncoderSystem& system, const Client& client) {
    Client alone(system, client.session.settings());
    if (!alone.session.open()) return false;
    for (unsigned number = 0; number < kPictures; ++number)
        if (!alone.send(number)) return false;
    return alone.close() && alone.session.stream() == client.session.stream();
}

/// The clients take turns, picture by picture.
bool showStreams(chip::EncoderSystem& system, const std::string& name, bool isJudged) {
    constexpr int qp = 28;
    std::list<Client> clients;
    for (const MIREL_VIDEO_CODEC_TYPE codec : kCodecs) {
        // The codec's value makes the client numbers differ, and with them what is asked of
        // numbered_picture.
        const chip::SessionSettings settings{.client = 1 + codec,
                                             .codec = codec,
                                             .qp = qp,
                                             .idr_period = 31,
                                             .b_frames = 2,
                                             .search = true};
        if (!clients.emplace_back(system, settings).session.open()) return false;
    }
    const chip::SessionSettings& first = clients.front().session.settings();
    std::printf("host:     %u pictures of %ux%u at QP %d; the frames in coding order\n", kPictures,
                first.width, first.height, qp);
    // Made after the sessions are open, so that register writes from opening them aren't counted.
    const Changes changes(system.board.hardware());
    for (unsigned number = 0; number < kPictures; ++number)
        for (Client& client : clients)
            if (!client.send(number)) return false;

    // The quantiser's step doubles with every 6 QP; at 28 it is 2^4 = 16. The worst picture's RMS
    // error must stay below one step.
    const double step = std::exp2((qp - 4) / 6.0);
    const bool areRight = std::ranges::all_of(clients, [&](Client& client) {
        if (!client.close()) return false;
        const std::string standard = client.session.settings().is_hevc() ? "265" : "264";
        client.report(("H." + standard).c_str());
        // Saved before the error is judged, so a stream that is too far off can still be looked
        // at.
        return client.save(name + "." + standard, isJudged) && client.worstError < step;
    });
    std::printf(
        "pipe:     took up another codec %u times, and loaded its shared programs %u times\n",
        changes.codecs, changes.programs);
    // Each change of codec must bring exactly one program load. The counts are compared before the
    // clients run alone, as those runs go on counting.
    return areRight && changes.programs == changes.codecs &&
           (!isJudged || std::ranges::all_of(clients, [&](const Client& client) {
               return isTheSameAlone(system, client);
           }));
}

// I_PCM carries samples uncoded, so the reconstruction must equal the source exactly, where
// showStreams allows an error of up to a step.
bool showPcm(chip::EncoderSystem& system, const std::string& name, bool isJudged) {
    Client pcm(system, {.idr_period = 1, .adjust_init = [](uCMirelCmd& init) {
                            chip::video_of(init).enable_IPCM_in_IntraSlice = 1;
                        }});
    if (!pcm.session.open() || !pcm.send(0) || !pcm.send(1) || !pcm.close()) return false;
    // Printed here because report would work out the rate for kPictures pictures, not for 2.
    std::printf("I_PCM:    %zu bytes for 2 pictures, %.1f levels off\n",
                pcm.session.stream().size(), pcm.worstError);
    return pcm.worstError == 0 && (!isJudged || pcm.save(name + "-pcm.264", true));
}

} // namespace

// Returns 2 without a loadable image, 1 if a step fails, and 0 if all succeed.
int main(int argc, char** argv) {
    chip::monitor::Core core(
        {.name = "encoder-fw", .memory_size = encoder_board::ram_size, .lent_memory = 0x10000000});
    if (argc < 2 || !core.load(argv[1])) return 2;
    const bool isJudged = argc > 2;
    const std::string name = isJudged ? argv[2] : "encoder";

    chip::EncoderSystem system(core);
    // compare counts a frame without a reconstruction as a failure, so this comes before the first
    // session.
    system.keep_reconstructions();
    // The first failure skips the remaining steps, power_down included; the core is switched off
    // either way.
    const bool isShown = system.boot() && showStreams(system, name, isJudged) &&
                         showPcm(system, name, isJudged) && system.host.power_down();
    core.switch_off();
    if (isShown) return 0;
    std::printf("%sThe firmware hasn't done that.\n", system.log.c_str());
    return 1;
}
