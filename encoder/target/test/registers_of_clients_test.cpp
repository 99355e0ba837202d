// Clients in turn: what one's frame leaves in the registers mustn't reach the next one's.

#include "encoder/target/test/firmware.h"

#include <set>

namespace {

namespace reg = encoder_reg;
using chip::video_of;
using Settings = chip::SessionSettings;

/// Words that a frame may leave: only the other codec reads them, or a frame whose own client has
/// written them.
struct Left {
    enum Reader { h264, h265, whoeverWritesThem } reader;
    std::uint32_t first, last;
};
constexpr Left left[] = {
    // Stages and transcode units.
    {Left::h264, 0x1200000, 0x130FFFF},
    {Left::h265, 0x1310000, 0x13FFFFF},
    // Channels of symbols and of the transcode units.
    {Left::h264, 0x11208C0, 0x11209BF},
    {Left::h265, 0x11209C0, 0x1120A3F},
    {Left::h264, 0x1120B40, 0x1120B7F},
    {Left::h265, 0x1120B80, 0x1120BBF},
    {Left::h264, 0x11303C0, 0x11304BF},
    {Left::h265, 0x11304C0, 0x113053F},
    {Left::h264, 0x1130540, 0x113057F},
    {Left::h265, 0x1130580, 0x11305FF},
    {Left::h264, 0x1130680, 0x11306BF},
    {Left::h265, 0x11306C0, 0x11306FF},
    {Left::h264, reg::common::avcTranscodeStart, reg::common::avcTranscodeStart},
    {Left::h265, reg::common::hevcTranscodeStart, reg::common::hevcTranscodeStart},
    {Left::h264, 0x1190000, 0x1190000},
    // Where planes are compressed: the pipe's reset ends that. Nobody places that buffer otherwise.
    {Left::whoeverWritesThem, 0x1120184, 0x1120184},
    {Left::whoeverWritesThem, 0x1120190, 0x1120194},
    {Left::whoeverWritesThem, 0x11201D0, 0x11201D4},
    {Left::whoeverWritesThem, 0x113024C, 0x1130258},
    // Details of what another word switches on: range conversion, QP modulation, the wide search in
    // each lane.
    {Left::whoeverWritesThem, 0x117012C, 0x1170130},
    {Left::whoeverWritesThem, 0x117013C, 0x117019C},
    {Left::whoeverWritesThem, 0x11903D8, 0x11903D8},
    // The second motion unit, which works for those with global motion only.
    {Left::whoeverWritesThem, 0x11F0000, 0x11FFFFF},
    // These start something when they are written.
    {Left::whoeverWritesThem, 0x1050000, 0x106FFFF},
    {Left::whoeverWritesThem, reg::avc::headerFifo, reg::avc::headerFifo},
    {Left::whoeverWritesThem, reg::mcpu::inputGo, reg::mcpu::inputGo},
    {Left::whoeverWritesThem, reg::motion::sourceGo, reg::motion::sourceGo},
    {Left::whoeverWritesThem, 0x1330200, 0x1330200},
    {Left::whoeverWritesThem, 0x1370200, 0x1370200},
    {Left::whoeverWritesThem, 0x1390200, 0x1390200},
    {Left::whoeverWritesThem, 0x13D0200, 0x13D0200},
};

/// Whether a frame of this codec goes by the word even if it hasn't written it. Sub-processors get
/// whole records, and their words aren't looked at.
bool isRead(MIREL_VIDEO_CODEC_TYPE codec, std::uint32_t address) {
    constexpr reg::Array lanes = reg::motion::lanes;
    if (address - lanes.first < lanes.count * lanes.stride)
        address = lanes.first + address % lanes.stride;
    const auto own = codec == MIREL_CODEC_HEVC ? Left::h265 : Left::h264;
    return std::ranges::none_of(left,
                                [&](const Left& it) {
                                    return it.reader != own && it.first <= address &&
                                           address <= it.last;
                                }) &&
           std::ranges::none_of(reg::mcpu::units, [&](const reg::mcpu::Unit& unit) {
               return unit.instructions <= address && address < unit.registers + 0x100;
           });
}

using Registers = std::map<std::uint32_t, std::uint32_t>;

/// Whether the word's DMA channel is on, or the reference that it is a weight of is there. Other
/// words always are.
bool isOn(Registers& registers, std::uint32_t address) {
    const auto isThere = [&](std::uint32_t reference) {
        return reg::reference::active.of(registers[reference]) != 0;
    };
    for (std::uint32_t slot = 0; slot < reg::referenceSlots; ++slot) {
        if (address == reg::lrme::inverseWeights[slot]) return isThere(reg::lrme::references[slot]);
        if (address == reg::motion::inverseWeights[slot] || address == 0x126A070 + 4 * slot ||
            address == reg::decision::satdScaling + 4 * slot)
            return isThere(reg::common::references[slot]);
        if (address - reg::hevc::weights[slot] < reg::hevc::weights.stride)
            return isThere(reg::hevc::references[slot]);
    }
    if (address < reg::dma::sourceLuma || address >= 0x1140000) return true;
    const std::uint32_t size = address < reg::dma::referenceLuma[0] ? 0x80 : 0x40;
    return address % size == 0 || reg::dma::on.of(registers[address / size * size]);
}

class RegistersOfClients : public EncoderFirmware {
  protected:
    /// What an IDR frame and a P frame of the subject find, each behind a frame of the neighbour.
    std::array<Registers, 2> behind(const Settings& neighbour, const Settings& settings) {
        Recording subject(system, settings), other(system, neighbour);
        std::array<Registers, 2> found;
        EXPECT_TRUE(subject.open() && other.open());
        for (Registers& registers : found) {
            EXPECT_TRUE(other.encodeNext() && other.finish());
            EXPECT_TRUE(subject.encodeNext() && subject.finish());
            for (const std::uint32_t address : written)
                if (isRead(settings.codec, address)) registers[address] = hardware.peek(address);
        }
        EXPECT_TRUE(subject.stop() && other.stop());
        return found;
    }

    chip::EncoderHardware& hardware = system.board.hardware();
    std::set<std::uint32_t> written; ///< by any client
};

struct Kind {
    const char* name;
    void (*choose)(Settings&);
};

/// All that may be on.
void beLoud(Settings& it) {
    it.width = it.height = 96;
    it.own_scaling = true;
    it.rate_control = MIREL_RC_OFF; // goes on with P frames where the model can't code
    it.adjust_init = [](uCMirelCmd& init) {
        MIREL_VIDEO_PARAMS& video = video_of(init);
        video.bGlobalMotionEn = 1;
        video.rc.bEnableQPMod = video.rc.eStaticAreasLowQpSel = 1;
        video.search_range = 4;
        video.LrmeFlags[1] = 5, video.LrmeFlags[2] = 7;
        video.PipeFlags.compressedReferences = 1;
        if (init.header.id != CMIREL_CMD_HEVC_INIT) return;
        video.FormatWord = 3 << 2 | 2 << 5; // 4:4:4, from video to full range
        auto& [header, parameters, vps, sps, pps, rps, priority] = init.hevcInit;
        sps.bit_depth_luma_minus8 = sps.bit_depth_chroma_minus8 = 2;
        pps.transquant_bypass_enabled_flag = pps.weighted_pred_flag = 1;
    };
    it.adjust_encode = [](uCMirelCmd& encode) {
        auto& wp = encode.header.id == CMIREL_CMD_HEVC_ENCODE ? encode.hevcEncode.slice.wp
                                                              : encode.avcEncode.slice.wp;
        wp.luma_weight_l0_flag[0] = 1;
        wp.LumaWeightL0[0] = 40;
        chip::picture_of(encode).codingMode = 3;
    };
}

TEST_F(RegistersOfClients, AreTheSameWhoeverWentBefore) {
    constexpr Kind options[] = {
        {"plain", [](Settings&) {}},
        {"search", [](Settings& it) { it.search = true; }},
        {"global motion",
         [](Settings& it) {
             it.search = true;
             it.adjust_init = [](uCMirelCmd& init) { video_of(init).bGlobalMotionEn = 1; };
         }},
        {"two references", [](Settings& it) { it.references = 2; }},
        {"QP modulation",
         [](Settings& it) {
             it.adjust_init = [](uCMirelCmd& init) {
                 video_of(init).rc.bEnableQPMod = video_of(init).rc.eStaticAreasLowQpSel = 1;
             };
         }},
        {"weights and scaling lists",
         [](Settings& it) { it.weighted_prediction = it.own_scaling = it.search = true; }},
        {"scaling weights as they are",
         [](Settings& it) {
             it.adjust_init = [](uCMirelCmd& init) {
                 if (init.header.id != CMIREL_CMD_HEVC_INIT) return;
                 init.hevcInit.sps.scaling_list_enabled_flag =
                     init.hevcInit.sps.sps_scaling_list_data_present_flag = 1;
             };
             it.adjust_encode = [](uCMirelCmd& encode) {
                 chip::picture_of(encode).scalingWeightMode = 3;
             };
         }},
        {"10 bits",
         [](Settings& it) {
             it.rate_control = MIREL_RC_OFF;
             it.adjust_init = [](uCMirelCmd& init) {
                 if (init.header.id == CMIREL_CMD_HEVC_INIT)
                     init.hevcInit.sps.bit_depth_luma_minus8 =
                         init.hevcInit.sps.bit_depth_chroma_minus8 = 2;
                 else
                     init.avcInit.sps.bit_depth_luma_minus8 =
                         init.avcInit.sps.bit_depth_chroma_minus8 = 2;
             };
         }},
        {"without sub-processors",
         [](Settings& it) { it.no_mcpu_mode = true, it.mcpu_controller = false; }},
    };
    constexpr Kind neighbours[] = {
        {"loud H.264", beLoud},
        {"loud H.265", [](Settings& it) { it.codec = MIREL_CODEC_HEVC, beLoud(it); }},
        {"large H.264", [](Settings& it) { it.width = 4112, it.height = 16, it.idr_period = 1; }},
        {"H.265 without sub-processors",
         [](Settings& it) {
             it.codec = MIREL_CODEC_HEVC;
             it.no_mcpu_mode = true, it.mcpu_controller = false;
         }},
    };
    const auto client = [](std::uint32_t number, MIREL_VIDEO_CODEC_TYPE codec, const Kind& option) {
        Settings settings = {.client = number, .codec = codec, .width = 64, .height = 64};
        option.choose(settings);
        return settings;
    };
    hardware.watch([&](std::uint32_t address, std::uint32_t) { written.insert(address); });
    constexpr MIREL_VIDEO_CODEC_TYPE codecs[] = {MIREL_CODEC_HEVC, MIREL_CODEC_AVC};
    // First as if there were no others. Both codecs place the channels in their own way once.
    const Settings quiet = client(2, MIREL_CODEC_AVC, options[0]);
    behind(quiet, client(1, MIREL_CODEC_HEVC, options[0]));
    std::map<std::pair<const Kind*, MIREL_VIDEO_CODEC_TYPE>, std::array<Registers, 2>> expected;
    for (const Kind& option : options)
        for (const MIREL_VIDEO_CODEC_TYPE codec : codecs)
            expected[{&option, codec}] = behind(quiet, client(1, codec, option));

    for (const Kind& neighbour : neighbours)
        for (auto& [subject, registers] : expected) {
            const auto& [option, codec] = subject;
            const auto found =
                behind(client(2, MIREL_CODEC_AVC, neighbour), client(1, codec, *option));
            for (const std::size_t frame : {0, 1})
                for (const auto& [address, value] : found[frame]) {
                    EXPECT_TRUE(value == registers[frame][address] ||
                                !isOn(registers[frame], address))
                        << option->name << (codec == MIREL_CODEC_HEVC ? ", H.265" : ", H.264")
                        << ", frame " << frame << " behind " << neighbour.name << ": " << std::hex
                        << address << " is " << value << " instead of "
                        << registers[frame][address];
                }
        }
    hardware.watch({});
}

} // namespace
