// What is bound where, as the filters describe it, against tables written down apart from wires.h.

#include "camera/imageflow/test/flow_rig.h"

#include <sstream>

namespace camera::test {
namespace {

/// From "AE0 in 1" to the name of what is bound there; the digit is the channel.
using Wiring = std::map<std::string, std::string>;

std::size_t number_behind(const std::string& text, const std::string& words,
                          std::size_t otherwise) {
    const std::size_t at = text.find(words);
    return at == text.npos ? otherwise : std::stoul(text.substr(at + words.size()));
}

void read_pins(Wiring& wiring, const std::string& label, CObject* filter,
               std::size_t first_channel) {
    if (filter == nullptr) return;
    const std::string info = info_of(*filter);
    const std::size_t channels = number_behind(info, "IN Channels = ", 1);
    std::istringstream lines(info);
    std::string side;
    std::size_t width = 1;
    for (std::string line; std::getline(lines, line);) {
        for (const auto& [title, word] : {std::pair("  inputs = ", "in"),
                                          {"  outputs = ", "out"},
                                          {"  buffer pools = ", "pool"}})
            if (line.starts_with(title)) {
                side = word;
                width = number_behind(line, "max = ", 0) / channels;
            }
        if (!line.starts_with("    pin [")) continue;
        const std::size_t pin = number_behind(line, "[", 0), name = line.rfind('(') + 1;
        wiring[label + std::to_string(first_channel + pin / width) + " " + side + " " +
               std::to_string(pin % width)] = line.substr(name, line.size() - name - 1);
    }
}

Wiring wiring_of(Flow& flow) {
    Wiring wiring;
    const sImageFlowBackEnd& b = flow.BackEnd();
    const std::pair<const char*, CObject*> shared[] = {
        {"TM", b.hTimeMachine},
        {"PDAF", b.hPDAF},
        {"VF", b.mpVideoFlow},
        {"SF", b.mpStillFlow},
        {"ALGO", b.mpAlgoControl},
        {"UA", b.hUserAgent},
        {"KEY", b.hKeypoint},
        {"FDDCN", b.hFDDcnProc},
        {"ADDCN", b.hADDcnProc},
        {"AICAM", b.hAICamProc},
        {"VIO", b.hVioProc},
        {"PDE", b.hPDEProc},
        {"FOD", b.hFOD},
        {"SINK", b.hSink},
        {"LC", flow.LensControllerGet()},
        {"IC", CObject::GetByName("ICWrapperDualPrime")}};
    for (const auto& [label, filter] : shared)
        read_pins(wiring, label, filter, 0);
    read_pins(wiring, "IC", CObject::GetByName("ICWrapperDualFront"), 2);
    for (std::size_t ch = 0; ch < 4; ++ch) {
        const sImageFlowChDescr& c = flow.ChannelGet(ch);
        const sImageFlowChDescrFiske& f = flow.FiskeChannelGet(ch);
        read_pins(wiring, "AE", c.hAE, 0);
        read_pins(wiring, "AF", c.hAF, 0);
        read_pins(wiring, "AWB", c.hAWB, 0);
        const std::pair<const char*, CObject*> own[] = {
            {"IC", c.hIC},   {"LSC", c.hLSC},     {"LTM", c.hLTM},       {"TONE", c.hGammaCurve},
            {"DPC", c.hDpc}, {"STAT", f.hFEStat}, {"VIS", f.hVisionRes}, {"BLUR", f.hBlurM}};
        for (const auto& [label, filter] : own)
            read_pins(wiring, label, filter, ch);
    }
    return wiring;
}

/// Lines are a filter, then sides, each with its `pin=name`. A name is a pipe of the channel, `-`
/// nothing, or with `:` in front a whole name, in which # stands for the channel and @ for the
/// name of its capture filter.
void expect_also(Wiring& wiring, Flow& flow, std::size_t ch, const std::string& table) {
    std::istringstream lines(table);
    std::string filter, side;
    for (std::string word; lines >> word;) {
        const std::size_t equals = word.find('=');
        if (equals == word.npos) {
            (std::islower(word[0]) ? side : filter) = word;
            continue;
        }
        const std::string key =
            filter + std::to_string(ch) + " " + side + " " + word.substr(0, equals);
        const std::string pattern = word[equals + 1] == ':'
                                        ? word.substr(equals + 2)
                                        : "Flow" + word.substr(equals + 1) + "0#";
        std::string name;
        for (const char c : pattern)
            name += c == '#'   ? std::to_string(ch)
                    : c == '@' ? flow.ICGet(ch)->NameGet()
                               : std::string(1, c);
        if (word.ends_with("=-"))
            wiring.erase(key);
        else
            wiring[key] = name.substr(0, 31);
    }
}

constexpr const char* before_any_channel = "LC in 1=:FlowMotion2LensController#\n"
                                           "UA out 1=:UserAgentBESPipe 2=:UserAgentVISIONPipe";

/// Where networks' answers come in, which is the detectors' own affair.
constexpr const char* infrared_channel = "FDDCN in 3=:PostProcPipe\n"
                                         "ADDCN in 3=:PostProcPipe";

constexpr const char* after_bind = R"(
IC    in 0=AE2IC 1=AF2IC 2=AWB2IC 4=LSCOut 7=:FlowMotionOut# 9=PDE2IC 11=DHPOut
      out 0=ICOut 1=ICStatOut0 2=ICStatOut1 4=ICLSCOut 5=ICLTMOut 6=ICFESOut 7=ICPDAFFPCAFE
          8=ICVisionRes 9=IC2LC 10=ICDHPOut
      pool 1=:@LocalRaw 3=:@StillLocalRaw 4=:@ICMeta 8=:@FEPThumb
LSC   in 0=ICLSCOut 1=Stat2LSC  out 0=LSCOut  pool 0=:FlowLSC20#00LSCPool
PDAF  in 0=AlgoOutFPCAFE  out 0=ICPDAFToCAF  pool 0=:FlowPDAF00PDAFMetadata
AE    in 0=Stat2AE 1=hdrOut  out 0=AE2IC  pool 0=:FlowAE0000AEFLASHDATA
AF    in 0=Stat2AF 2=ICPDAFToCAF  out 0=AF2IC  pool 0=:FlowAFDualPrime00AFMETADATA
AWB   in 0=Stat2AWB  out 0=AWB2IC 1=AWB2Algo  pool 0=:FlowAWB0000AWBMETADATA1
STAT  in 0=ICStatOut0  pool 0=:FlowFEStat0#0#FEStatsAll
      out 0=Stat2AE 1=Stat2AF 2=Stat2AWB 3=Stat2HDR 5=Stat2LSC 6=Stat2FOD
TM    in 0=ICOut 2=ltmOut 4=VISRES 5=VISRES1  pool 1=:FlowTMMeta 2=:FlowTimeMachineHueMap
      out 0=TimeMachineOut 1=TimeMachineSink 2=TimeMachineLTM 4=TimeMachineStripProcess
          5=TimeMachinePDE 6=TimeMachine2FDDcn
PDE   in 0=VFlowTMRscl 1=VFlowSyncBufOut 3=SFlowTMRscl  out 0=PDE2Sink 1=PDE2IC 4=PDE2AEIR
      pool 5=:PDE0#KVZ 11=:FlowPCEGMS
ALGO  in 0=TimeMachineLTM 1=AWB2Algo 2=dpcSettingsOut 3=gammaOut 4=VFlowAlgDataOut
         5=SFlowAlgDataOut 6=TimeMachineOut 11=FOD2Algo 12=Key2Algo
      out 0=AlgoOutLTM 1=AlgoOutVFlow 2=AlgoOutDPCStat 3=AlgoOutFPCAFE 4=AlgoOutRGBHist
          5=AlgoOutSFlow 6=Algo2AE 7=Algo2AF 9=Algo2AWB 10=Algo2LSC 11=Algo2TME 12=Algo2PDE
          13=Algo2DPM 14=Algo2FDSink 15=Algo2FOD 16=Algo2FDDCN 17=Algo2KEY
      pool 0=:FlowrgbHist2Tone 1=:FlowstaticDPC 3=:FlowHPPGainGrid
VF    in 0=AlgoOutVFlow 1=ISPEngeVFlowACK 2=SFlowSyncBufOut
      out 0=VFlowFrameOut 1=VFlowAlgDataOut 2=VFlowSyncBufOut 3=VFlowTMRscl 4=VFlowPYROut
      pool 6=:FlowalgoBuf 8=:FlowVFlow0#VFlowhithStat 9=:FPCCommonPool 10=:AFECommonPool
           11=:FlowVFlowDPCStat 12=:FlowVFlow0#CTFRef 14=:FlowFDMapPool00 16=:FlowVFlowPDE
           17=:FlowDownScaleRaw 18=:FlowVFlowVisSDetKey 21=:FlowSBSLow 22=:FlowSBSHigh
           23=:FlowAuxsclPyrY 24=:FlowAuxsclPyrUV
SF    in 0=AlgoOutSFlow 1=ISPEngeSFlowACK
      out 0=SFlowFrameOut 1=SFlowAlgDataOut 2=SFlowSyncBufOut 3=SFlowTMRscl
      pool 6=:FlowalgoBuf 8=:FlowVFlow0#SFlowhithStat 11=:FlowVFlowDPCStat 16=:FlowVFlowPDE
           18=:FlowVFlowVisSDetKey 21=:FlowSBSLow 22=:FlowSBSHigh 23=:FlowAuxsclPyrY
           24=:FlowAuxsclPyrUV
UA    in 0=TimeMachineStripProcess  out 0=UserAgent2Sink
VIS   in 0=ICVisionRes  out 0=VISRES 1=VISRES1  pool 0=:FlowDownScaleRaw
TONE  in 0=AlgoOutRGBHist  out 0=gammaOut 1=hdrOut  pool 0=:FlowToneCurve0#0#ToneCurvePool
LTM   in 1=AlgoOutLTM  out 0=ltmOut  pool 0=:FlowLTM0#0#ltmPool
DPC   in 0=AlgoOutDPCStat  out 0=dpcSettingsOut  pool 0=:FlowDPC0#0#DpcPool
FOD   in 0=Stat2FOD  out 0=FOD2Algo
KEY   in 0=Algo2KEY  out 0=Key2Algo  pool 0=:FlowKey0#keyPool
SINK  in 0=VFlowFrameOut 1=Algo2FDSink 2=PDE2Sink 3=TimeMachineSink 4=SFlowFrameOut
         5=UserAgent2Sink 6=Vio2Sink
)";

constexpr const char* after_any_connection = R"(
FDDCN in 0=TimeMachine2FDDcn 1=PDEDepth  out 0=FDDCN 1=FDDCN_D
ADDCN in 0=FDDCN 1=FDDCN_D  out 1=ADDCN-AE
AE in 3=ADDCN-AE   PDE in 2=KVZDCN   LC in 0=IC2LC
)";

constexpr const char* statistics_from_memory = R"(
STAT in 0=- pool 0=-   VF pool 13=:FlowFEStat0#0#FEStatsAll
AE in 0=Algo2AE   AF in 0=Algo2AF   AWB in 0=Algo2AWB   LSC in 1=Algo2LSC   FOD in 0=Algo2FOD
)";

struct GraphWiring : FlowRig {
    /// Channels 0 and 1 are bound when the body runs.
    void with_pair(const Body& body) {
        with_flow([&](Flow& flow) {
            flow_ = &flow;
            for (std::size_t ch = 0; ch < 4; ++ch)
                also(ch, before_any_channel);
            also(3, infrared_channel);
            check("before any channel");
            for (const std::size_t ch : {0, 1}) {
                flow.Open(ch);
                also(ch, after_bind);
            }
            check("after Bind");
            body(flow);
        });
    }
    void also(std::size_t ch, const std::string& table) {
        expect_also(expected, *flow_, ch, table);
    }
    void check(const std::string& when) {
        const Wiring found = wiring_of(*flow_);
        std::vector<std::pair<std::string, std::string>> missing, extra;
        std::ranges::set_difference(expected, found, std::back_inserter(missing));
        std::ranges::set_difference(found, expected, std::back_inserter(extra));
        EXPECT_THAT(missing, testing::IsEmpty()) << when;
        EXPECT_THAT(extra, testing::IsEmpty()) << when;
    }
    void forget(char ch) {
        std::erase_if(expected,
                      [&](const auto& pin) { return pin.first[pin.first.find(' ') - 1] == ch; });
    }

    Wiring expected;
    Flow* flow_ = nullptr;
};

TEST_F(GraphWiring, PlainConnectionsInBothStatisticsModes) {
    with_pair([&](Flow& flow) {
        const Wiring bound = expected;
        for (const unsigned type : {0, 3, 4})
            for (const unsigned mode : {1, 2, 3, 0}) {
                const bool sif2memory = mode & 1, m2m = mode & 2;
                flow.MakeFlowConnection(1, eImageFlowConnectionType{type}, sif2memory, m2m);
                const bool second_stream = expected.contains("IC1 out 2");
                expected = bound;
                also(1, after_any_connection);
                if (mode != 0) also(1, statistics_from_memory);
                if (m2m) also(1, "FDDCN in 0=Algo2FDDCN");
                if (mode == 0 || !second_stream) also(1, "IC out 2=-");
                check("type " + std::to_string(type) + ", mode " + std::to_string(mode));
            }
    });
}

TEST_F(GraphWiring, ThePartnersStatisticsFilterIsBorrowedAndGivenBack) {
    with_pair([&](Flow& flow) {
        const std::size_t size = 0, alignment = 8;
        CBufferPoolStatic pixels("Pixels", nullptr, 1, 1, &size, &alignment);
        flow.BindDynamicBufferPool(1, CIMAGEFLOW_POOL_ID_STAT_PIXELOUTPUT, &pixels);
        flow.BindFEStatPrimary(1);
        flow.BindFEStatSecondary(0, true, true);
        also(0, "IC pool 7=:Pixels");
        also(1, "IC out 1=-  STAT in 0=:FlowICStatOut100 out 0=- 1=- 3=-  AWB in 0=-");
        check("dual pipe");

        flow.MakeFlowConnection(0, IMAGEFLOW_CONNECTION_PARTNER_HDR, false, false);
        also(0, after_any_connection);
        also(0, "STAT out 3=-");
        also(1, "STAT out 3=:FlowStat2HDR00");
        check("the partner's HDR statistics");
        flow.RestoreDefautFlowConnection(0, IMAGEFLOW_CONNECTION_PARTNER_HDR);
        also(0, "STAT out 3=Stat2HDR");
        also(1, "STAT out 3=-");
        check("restored");

        flow.MakeFlowConnection(0, IMAGEFLOW_CONNECTION_PARTNER_AWB, false, false);
        also(0, "AWB in 1=:FlowStat2AWB01");
        check("the partner's white balance");
        flow.RestoreDefautFlowConnection(0, IMAGEFLOW_CONNECTION_PARTNER_AWB);
        also(0, "AWB in 1=-");
        also(1, "AWB in 0=Stat2AWB");
        check("restored");
        EXPECT_THAT(info_of(*CObject::GetByName("FlowStat2AWB01")), HasSubstr("[FlowAWB00]"));

        flow.BindFEStatSecondary(0, false, false);
        flow.BindFEStatPrimary(1);
        also(0, "IC out 2=- pool 7=-");
        also(1, after_bind);
        also(1, "IC pool 6=:Pixels");
        check("single pipes again");
        flow.Close(1);
    });
}

TEST_F(GraphWiring, UnbindLeavesNoPointerToTheChannel) {
    with_pair([&](Flow& flow) {
        flow.BackEnd().hVioProc->SetEnable(0, 1);
        flow.BindVio(0);
        flow.BindVFlowOutputVio(0);
        flow.BindVFlowOutputVio(1); // not enabled
        flow.ConfigKesto(1, 0);
        flow.FDEnable(0, FD_OPTION_DEPTH);
        also(0,
             "VIO in 0=VFlowVIOOut out 0=Vio2Sink  VF out 5=VFlowVIOOut  ALGO in 7=FDProc2Algo "
             "AICAM in 0=VFlowPYROut out 0=FDProc2Algo  PDE out 2=PDEDepth 3=PDENormalizedDepth");
        check("with all that the host can add");

        flow.BindFEStatSecondary(0, true, false);
        flow.MakeFlowConnection(0, IMAGEFLOW_CONNECTION_PARTNER_HDR, false, false);
        flow.Unbind(0);
        forget('0');
        also(0, "UA out 1=:UserAgentBESPipe 2=:UserAgentVISIONPipe");
        also(1, "IC out 1=-  STAT in 0=- out 0=- 1=- 3=-  AWB in 0=-");
        check("after Unbind");

        flow.Close(0);
        flow.Open(0);
        also(0, before_any_channel);
        also(0, after_bind);
        check("set up again");
    });
}

TEST_F(GraphWiring, TheHostsPoolsAndTheControllersPipesReachTheirFilters) {
    with_pair([&](Flow& flow) {
        const std::size_t size = 0, alignment = 8;
        std::vector<std::unique_ptr<CObject>> lent;
        for (unsigned id = 0; id < CIMAGEFLOW_POOL_ID_TOT; ++id) {
            auto* const pool = new CBufferPoolStatic(("L" + std::to_string(id)).c_str(), nullptr, 1,
                                                     1, &size, &alignment);
            lent.emplace_back(pool);
            flow.BindDynamicBufferPool(1, CImageFlowDynamicPooID{id}, pool);
        }
        check("before Bind");
        flow.Bind(1);
        flow.BindVio(1);
        flow.BindAiCam(1);
        for (const unsigned input : {0, 1, 3, 4, 5, 6}) {
            auto* const pipe = new CPipe(("P" + std::to_string(input)).c_str(), nullptr, 1);
            lent.emplace_back(pipe);
            input < 6 ? flow.BindInput(1, eCImageFlowInput{input}, pipe)
                      : flow.BindNotificationChannel(1, pipe);
        }
        also(
            1,
            R"(IC in 3=:P0 out 3=:P6 pool 0=:L3 5=:L0 6=:L4 10=:L8   TM in 1=:P3 pool 0=:L8   UA in 1=:P4
                   VF pool 0=:L1 1=:L9 3=:L6 19=:L5   SF pool 2=:L7 4=:L20 5=:L19 19=:L5 25=:L22 26=:L23
                   PDE pool 0=:L12 1=:L13 2=:L14 3=:L15 6=:L16 4=:L17 9=:L28   VIS pool 2=:L21
                   VIO in 0=VFlowVIOOut out 0=Vio2Sink pool 0=:L24   ALGO in 7=FDProc2Algo pool 2=:L2
                   AICAM in 0=VFlowPYROut out 0=FDProc2Algo pool 0=:L2)");
        check("bound");
        flow.Close(1);
    });
}

TEST_F(GraphWiring, AChannelHasItsOwnPipesAndPools) {
    offer.words.resize(19);
    offer.words[16] = 1 << 4;
    with_flow([&](Flow& flow) {
        const auto added_by = [&](std::size_t ch, bool can_focus) {
            flow.Prepare(ch);
            flow.Channel(ch).focusCapable = can_focus;
            const std::size_t pipes = flow.All<CPipe>().size(),
                              pools = flow.All<CBufferPool>().size();
            flow.ChannelSetup(ch, 3);
            flow.Bind(ch);
            return std::pair(flow.All<CPipe>().size() - pipes,
                             flow.All<CBufferPool>().size() - pools);
        };
        constexpr std::size_t shared_by_all = 3;
        EXPECT_THAT(added_by(0, false), testing::Pair(81, 20 + shared_by_all));
        EXPECT_THAT(added_by(3, false), testing::Pair(81, 19));
        EXPECT_THAT(added_by(1, true), testing::Pair(83, 20));
        const Wiring wiring = wiring_of(flow);
        EXPECT_THAT(wiring, testing::IsSupersetOf(Wiring{{"AF1 in 3", "FlowBlurM2CAF01"},
                                                         {"BLUR1 in 0", "FlowVFlowBlurMOut01"},
                                                         {"BLUR1 out 0", "FlowBlurM2CAF01"},
                                                         {"VF1 out 6", "FlowVFlowBlurMOut01"},
                                                         {"IC3 in 2", "FlowAWB2IC03"}}));
        EXPECT_THAT(said(), HasSubstr("CH1: ENABLING BLURM FILTER!"));
    });
}

} // namespace
} // namespace camera::test
