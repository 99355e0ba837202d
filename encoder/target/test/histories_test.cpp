// Whatever sessions there have been, a clip gives the same bytes. ENCODER_STORIES and ENCODER_SEED
// choose the stories, ENCODER_STORY tells one again, as a failure has printed it: "open 2 hevc b2,
// encode 2 7, flush 2".

#include <map>
#include <memory>
#include <set>
#include <sstream>

#include "chip/native/histories.h"
#include "encoder/target/test/firmware.h"

namespace {

struct Option {
    const char* name;
    void (*choose)(chip::SessionSettings&);
};
const Option options[] = {
    {"hevc", [](auto& it) { it.codec = MIREL_CODEC_HEVC; }},
    {"b1", [](auto& it) { it.b_frames = 1; }},
    {"b2", [](auto& it) { it.b_frames = 2; }},
    {"b3", [](auto& it) { it.b_frames = 3; }},
    {"rate", [](auto& it) { it.rate_control = MIREL_RC_ON, it.bitrate = 100'000; }},
    {"unmanaged", [](auto& it) { it.rate_control = MIREL_RC_OFF; }},
    {"search", [](auto& it) { it.search = true; }},
    {"runs", [](auto& it) { it.context_rows = 8, it.height = 240; }},
    {"slices", [](auto& it) { it.slices = 3; }},
    {"two", [](auto& it) { it.references = 2; }},
    {"intra", [](auto& it) { it.idr_period = 1; }},
    {"plain", [](auto& it) { it.cabac = it.deblocking = false; }},
    {"layers", [](auto& it) { it.temporal_layers = 2; }},
    {"weighted", [](auto& it) { it.weighted_prediction = true; }},
    {"scaled", [](auto& it) { it.own_scaling = true; }},
    {"kept", [](auto& it) { it.long_term_period = 3; }},
    {"alone", [](auto& it) { it.mcpu_controller = false; }},
    {"still",
     [](auto& it) {
         it.adjust_init = [](uCMirelCmd& init) {
             chip::video_of(init).rc.bEnableQPMod = 1;
             chip::video_of(init).rc.eStaticAreasLowQpSel = 2;
         };
     }},
    {"drops",
     [](auto& it) {
         it.rate_control = MIREL_RC_ON, it.bitrate = 20'000;
         it.adjust_init = [](uCMirelCmd& init) {
             chip::video_of(init).bDataRateLimit = chip::video_of(init).rc.bUseFrameDrop = 1;
         };
     }},
    {"tiny", [](auto& it) { it.output_size = 64; }}, // its frames fail
};

class Encoder : public EncoderFirmware {
  public:
    Encoder() { SetUp(); }
    void TestBody() override {}

    void tell(const std::string& step) {
        std::istringstream words(step);
        std::string act, word;
        std::uint32_t client = 0;
        unsigned pictures = 0;
        words >> act >> client;
        std::unique_ptr<Recording>& session = sessions[client];
        if (act == "open") {
            if (session) session->stop();
            chip::SessionSettings settings = small(client);
            while (words >> word)
                std::ranges::find(options, word, &Option::name)->choose(settings);
            session = std::make_unique<Recording>(system, settings);
            session->open();
        } else if (!session) {
            return;
        } else if (act == "encode" && words >> pictures) {
            session->encodeNext(pictures);
        } else if (act == "again") {
            session->initialise();
        } else if (act == "finish") {
            session->finish();
        } else if (act == "flush") {
            session->flush();
        } else if (act == "stop") {
            session->stop();
            session.reset();
        }
    }

    void look(chip::Sight& sight) {
        for (auto& [client, session] : sessions)
            if (session) session->stop();
        for (const bool is_hevc : {false, true}) {
            chip::SessionSettings settings = small(100);
            settings.codec = is_hevc ? MIREL_CODEC_HEVC : MIREL_CODEC_AVC;
            settings.rate_control = MIREL_RC_ON;
            settings.bitrate = 100'000;
            settings.b_frames = 1;
            settings.search = is_hevc;
            Recording clip(system, settings);
            const std::string name = is_hevc ? "H.265 " : "H.264 ";
            sight.note(name + "finishes", std::to_string(clip.record(12)));
            for (const auto& frame : clip.frames())
                sight.note(name + "frame " + std::to_string(frame.number),
                           std::to_string(frame.type) + " of " + std::to_string(frame.bytes) +
                               " bytes, status " + std::to_string(frame.status));
            const auto& stream = clip.stream();
            sight.note(name + "bytes",
                       std::to_string(std::hash<std::string_view>()(
                           {reinterpret_cast<const char*>(stream.data()), stream.size()})));
            clip.stop();
        }
        if (machine.stopped()) sight.note("last words", machine.stop_text());
    }

  private:
    std::map<std::uint32_t, std::unique_ptr<Recording>> sessions; // by client
};

chip::Story invent(std::mt19937& random) {
    constexpr const char* acts[] = {"encode", "encode", "encode", "again",
                                    "finish", "flush",  "stop"};
    chip::Story story;
    std::set<unsigned> opened;
    for (std::size_t length = 4 + random() % 9; story.size() < length;) {
        const unsigned client = 1 + random() % 3;
        std::ostringstream step;
        if (opened.insert(client).second || random() % 6 == 0) {
            step << "open " << client;
            for (std::size_t chosen = random() % 5; chosen > 0; --chosen)
                step << " " << options[random() % std::size(options)].name;
        } else {
            step << acts[random() % std::size(acts)] << " " << client << " " << 1 + random() % 9;
        }
        story.push_back(step.str());
    }
    return story;
}

void live(const chip::Story& story, chip::Sight& sight) {
    Encoder encoder;
    for (const std::string& step : story)
        encoder.tell(step);
    encoder.look(sight);
}

TEST(EncoderHistories, LeavesNoTrace) {
    EXPECT_EQ((chip::Histories{"ENCODER", invent, live}.judge(4)), 0u);
}

} // namespace
