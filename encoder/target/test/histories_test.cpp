// Whatever sessions there have been, a clip gives the same bytes. ENCODER_STORIES and ENCODER_SEED
// choose the stories, ENCODER_STORY tells one again, as a failure has printed it: "open 2 hevc b2,
// encode 2 7, flush 2".

#include "chip/native/histories.h"
#include "encoder/target/test/firmware.h"

#include <map>
#include <memory>
#include <set>
#include <sstream>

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
    {"ahead", [](auto& it) { it.look_ahead = 1; }},
    {"tiny", [](auto& it) { it.output_size = 64; }}, // its frames fail
};

chip::SessionSettings settings_of(std::uint32_t client, const std::string& chosen) {
    chip::SessionSettings settings{.client = client, .width = 48, .height = 48};
    std::istringstream words(chosen);
    for (std::string word; words >> word;)
        std::ranges::find(options, word, &Option::name)->choose(settings);
    if (settings.look_ahead) settings.b_frames = 0; // they would wait for the second pass
    return settings;
}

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
            std::getline(words, word);
            session = std::make_unique<Recording>(system, settings_of(client, word));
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
        sessions.clear();
        for (const char* const chosen :
             {"rate b1", "search two still", "hevc rate b2 search weighted", "hevc layers drops"})
            look(chosen, sight);
        if (machine.stopped()) sight.note("last words", machine.stop_text());
    }

  private:
    /// A clip of twelve pictures, for a client that others may have been.
    void look(const std::string& chosen, chip::Sight& sight) {
        Recording clip(system, settings_of(1, chosen));
        sight.note(chosen + ": finishes", std::to_string(clip.record(12)));
        for (const auto& frame : clip.frames())
            sight.note(chosen + ": frame " + std::to_string(frame.number),
                       std::to_string(frame.type) + " of " + std::to_string(frame.bytes) +
                           " bytes, status " + std::to_string(frame.status));
        const auto& stream = clip.stream();
        const std::string_view bytes(reinterpret_cast<const char*>(stream.data()), stream.size());
        sight.note(chosen + ": bytes", std::to_string(std::hash<std::string_view>()(bytes)));
        clip.stop();
    }

    std::map<std::uint32_t, std::unique_ptr<Recording>> sessions; ///< by client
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
            for (std::size_t chosen = random() % 6; chosen > 0; --chosen)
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
