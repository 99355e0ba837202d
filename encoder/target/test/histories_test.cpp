// Whatever sessions there have been, and are beside it, a clip gives the same bytes.
// ENCODER_STORIES and ENCODER_SEED choose the stories, ENCODER_STORY tells one again, as a failure
// has printed it: "open 2 hevc b2, encode 2 7, flush 2".

#include "chip/native/histories.h"
#include "encoder/target/test/firmware.h"

#include <map>
#include <memory>
#include <set>
#include <sstream>

namespace {

// Plays a random story of up to three clients on one firmware, then encodes five fixed clips as
// client 1 and notes their frames and a hash of their bytes, which must not depend on the story. A
// story is a list of text steps: invent writes them, Encoder::tell carries them out, and
// settings_of turns the words after "open 2" into settings by way of the options. live joins
// these: it makes a new Encoder, tells it the story, and calls look, which tells the steps once
// more between the pictures of each clip.
struct Option {
    const char* name;
    void (*choose)(chip::SessionSettings&);
};
// The names are words of a step, so they can't contain spaces. invent picks them by index: adding
// or moving an entry changes the stories that a seed gives, while a printed story stays the same.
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
         // Options apply in the order of their words. After "rate drops" the bitrate is 20'000,
         // after "drops rate" it is 100'000 with the hook still there.
         it.rate_control = MIREL_RC_ON, it.bitrate = 20'000;
         it.adjust_init = [](uCMirelCmd& init) {
             chip::video_of(init).bDataRateLimit = chip::video_of(init).rc.bUseFrameDrop = 1;
         };
     }},
    {"ahead", [](auto& it) { it.look_ahead = 1; }},
    {"tiny", [](auto& it) { it.output_size = 64; }}, // its frames fail
    {"refused",
     [](auto& it) {
         it.adjust_init = [](uCMirelCmd& init) { chip::video_of(init).HeaderBufferSize = 8; };
     }},
    {"damaged",
     [](auto& it) {
         it.adjust_encode = [](uCMirelCmd& encode) {
             MIREL_PICMGMT_PARAMS& picture = chip::picture_of(encode);
             // Pictures 1, 4, 7 and so on get this output index; those between them are left
             // alone.
             if (picture.sFrameInfo.frameNumber % 3 == 1) picture.sOutput.index = 5;
         };
     }},
};

// Every word of `chosen` must be a name from the options, since the result of the search is used
// as it is. The limit on B frames comes after the loop, so "ahead b3" and "b3 ahead" both end with
// two.
chip::SessionSettings settings_of(std::uint32_t client, const std::string& chosen) {
    chip::SessionSettings settings{.client = client, .width = 48, .height = 48};
    std::istringstream words(chosen);
    for (std::string word; words >> word;)
        std::ranges::find(options, word, &Option::name)->choose(settings);
    // Of five frames on their way no more than four may wait, in both passes.
    if (settings.look_ahead) settings.b_frames = std::min(settings.b_frames, 2u);
    return settings;
}

// The fixture serves as an ordinary object here, one for each life, so the constructor calls SetUp
// itself where GoogleTest would have done it.
class Encoder : public EncoderFirmware {
  public:
    Encoder() { SetUp(); }
    // testing::Test leaves this pure virtual; without a body no Encoder could be made.
    void TestBody() override {}

    void tell(const std::string& step) {
        std::istringstream words(step);
        std::string act, word;
        std::uint32_t client = 0;
        unsigned pictures = 0;
        words >> act >> client;
        // `watched` is 0 while the story is first told, so client 1 takes part. Once look has set
        // it to 1, client 1's steps are passed over, as they would disturb the clip.
        if (client == watched) return;
        std::unique_ptr<Recording>& session = sessions[client];
        if (act == "open") {
            // The rest of the line is the list of options, its leading space included, which
            // settings_of skips. A bare "open 2" gives an empty list and so the plain settings.
            std::getline(words, word);
            // Whether the session opens doesn't matter here: some options are meant to make it
            // fail, and that too is part of a history.
            begin(settings_of(client, word)).open();
        } else if (!session) {
            // A stopped client, or one not yet opened, has no session; later steps may still name
            // it and then do nothing.
            return;
        } else if (act == "encode" && words >> pictures) {
            session->encodeNext(pictures);
        } else if (act == "again") {
            session->initialise();
        } else if (act == "renew") { // without waiting for the client to have gone
            // Both headers are made before either is sent, and START follows STOP at once, so the
            // firmware gets it while the client may still be on its way out.
            sCMirelCmdHeader stop = session->header(CMIREL_CMD_STOP),
                             start = session->header(CMIREL_CMD_START);
            host.send(stop), host.send(start);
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

    /// The other clients go on meanwhile.
    void look(const chip::Story& others, chip::Sight& sight) {
        watched = 1;
        // The first three clips have another codec than the last two, so begin sends a STOP
        // between the third and the fourth. The others replace a session of their own codec,
        // without one.
        for (const char* const chosen : {"rate b1", "search two still", "unmanaged b1",
                                         "hevc rate b2 search weighted", "hevc layers drops"})
            look(chosen, others, sight);
    }

  private:
    /// A client's session takes the place of its last one, without a STOP unless the codec changes.
    Recording& begin(const chip::SessionSettings& settings) {
        std::unique_ptr<Recording>& session = sessions[settings.client];
        if (session && session->settings().codec != settings.codec) session->stop();
        // The move leaves the map's entry empty for the new session. The old one stays alive until
        // the whole Encoder goes.
        if (session) former.push_back(std::move(session));
        session = std::make_unique<Recording>(system, settings);
        return *session;
    }

    /// A clip of twelve pictures.
    void look(const std::string& chosen, const chip::Story& others, chip::Sight& sight) {
        Recording& clip = begin(settings_of(watched, chosen));
        bool finishes = clip.open();
        for (std::size_t n = 0; n < 12; ++n) {
            // After a failure the clip sends no more pictures, but the loop goes on, so the
            // others' steps are still told.
            finishes = finishes && clip.encodeNext();
            // invent makes at most twelve steps, so twelve pictures are enough for all of them.
            if (n < others.size()) tell(others[n]);
        }
        finishes = finishes && clip.finish();
        sight.note(chosen + ": finishes", std::to_string(finishes));
        for (const auto& frame : clip.frames())
            sight.note(chosen + ": frame " + std::to_string(frame.number),
                       std::to_string(frame.type) + " of " + std::to_string(frame.bytes) +
                           " bytes, status " + std::to_string(frame.status));
        const auto& stream = clip.stream();
        const std::string_view bytes(reinterpret_cast<const char*>(stream.data()), stream.size());
        // std::hash need only agree with itself within one run of the program, so these values are
        // for comparing lives of one process, not for keeping.
        sight.note(chosen + ": bytes", std::to_string(std::hash<std::string_view>()(bytes)));
    }

    std::map<std::uint32_t, std::unique_ptr<Recording>> sessions; ///< by client
    std::vector<std::unique_ptr<Recording>> former; ///< the hardware may still have their buffers
    std::uint32_t watched = 0;                      ///< the client whose clips are compared
};

chip::Story invent(std::mt19937& random) {
    constexpr const char* acts[] = {"encode", "encode", "encode", "again",
                                    "renew",  "finish", "flush",  "stop"};
    chip::Story story;
    std::set<unsigned> opened;
    // 4 to 12 steps. The length is drawn once, before the first step.
    for (std::size_t length = 4 + random() % 9; story.size() < length;) {
        const unsigned client = 1 + random() % 3;
        std::ostringstream step;
        // A client's first step is always an "open", later ones are in one case of six. The second
        // draw happens only for a client already opened, so changing this condition changes the
        // story of every seed.
        if (opened.insert(client).second || random() % 6 == 0) {
            step << "open " << client;
            for (std::size_t chosen = random() % 6; chosen > 0; --chosen)
                step << " " << options[random() % std::size(options)].name;
        } else {
            // Three of the eight acts are "encode". The number at the end, 1 to 9, is written
            // after any act, and tell reads it for "encode" alone. The draws happen from left to
            // right, as C++17 orders them for <<, so a seed gives the same step with any compiler.
            step << acts[random() % std::size(acts)] << " " << client << " " << 1 + random() % 9;
        }
        story.push_back(step.str());
    }
    return story;
}

// An empty story works too: the clips then run on a firmware that has seen nothing else.
void live(const chip::Story& story, chip::Sight& sight) {
    Encoder encoder;
    for (const std::string& step : story)
        encoder.tell(step);
    encoder.look(story, sight);
}

TEST(EncoderHistories, LeavesNoTrace) {
    EXPECT_EQ((chip::Histories{"ENCODER", invent, live}.judge(4)), 0u);
}

} // namespace
