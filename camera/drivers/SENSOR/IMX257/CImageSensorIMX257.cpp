/*
 * Brings up one image sensor over its control bus and trains the DisplayPort link that carries its
 * picture. IsAttached checks the chip's identity before it builds the object; FullLinkTraining
 * then runs the whole sequence, from firmware upload through register tables and picture size to
 * the training patterns. Plain register writes go to the sensor itself, while the imx257v_aux
 * calls pass through its auxiliary window to the receiver at the far end, the first of them only
 * after the transmitter is set up. The training steps report to the log and do not branch on what
 * the receiver answers.
 */
#include "camera/drivers/SENSOR/IMX257/CImageSensorIMX257.h"

#include "camera/drivers/SENSOR/IMX257/IMX257RegSetting.h"

namespace {

// The lambda runs at compile time, so settleTime can be changed after make_modes has built the
// table and the result is still a constant. The table holds a single mode, and ConfigGet relies on
// entry 0 being there.
constexpr auto IMX257_Configs = [] {
    constexpr imx::Shape shape[] = {{1920, 1080, 0, 0}};
    auto modes =
        imx::make_modes({0x257, 14'112'000, 16, 0, 0x12}, shape, {{0x600, 0x100, 840, 2800}});
    modes[0].settleTime = 3;
    return modes;
}();
constexpr auto imx257_modes = IMX_MODE_TABLE(IMX257_Configs, {});

// The window starts at 0x6180 and moves at most 16 bytes in one transfer. The status bytes that
// the failure messages print as 0x6184-0x6186 lie at offsets 4 to 6 from this base.
constexpr imx::AuxWindow imx257_aux = {0x6180, 16};
// In the receiver's configuration.
constexpr unsigned dpcd_capabilities = 0x000, dpcd_link_rate = 0x100, dpcd_training = 0x102;
constexpr unsigned dpcd_lane_status = 0x202;

/// Brackets a step in the log.
class Imx257Step {
  public:
    // Only the pointer is kept, so the name must outlive the object; string literals and __func__
    // do. The object has to be a named local, since a temporary would log the end of the step at
    // once.
    explicit Imx257Step(const char* name) : name_(name) { CLogger::Print("    ->%s:\n", name); }
    ~Imx257Step() { CLogger::Print("    <-%s end\n", name_); }

  private:
    const char* name_;
};

} // namespace

CImageSensor* CImageSensorIMX257::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long) {
    // The module data is asked first, so a module that rules this chip out costs no bus read. Only
    // the low 12 bits of the identity count: 0x1257 and 0x0257 would both match 0x257.
    if (!imx::may_be(module, chip.id) || (imx::chip_id(bus, chip.address) & 0x0FFF) != chip.id)
        return nullptr;
    CImageSensor* const sensor = imx::create<CImageSensorIMX257>(name, parent, bus, module);
    CLogger::Print("CImageSensorIMX257:is attached successfully.\n");
    return sensor;
}

CImageSensorIMX257::CImageSensorIMX257(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module)
    : CImageSensorFamily(chip, name, parent, bus, module, false) {
    CLogger::Print("CImageSensorIMX257:start of constructor.\n");
    configTot_ = IMX257_Configs.size();
    CLogger::Print("CImageSensorIMX257:end of constructor.\n");
}

const imx::ModeTable& CImageSensorIMX257::Modes() const { return imx257_modes; }

const sSensorModeConfig* CImageSensorIMX257::ConfigGet(unsigned long number) const {
    CLogger::Print("CImageSensorIMX257::config get %zu \n", number);
    // The number is logged but does not select anything, so an out-of-range number still gets a
    // valid pointer.
    return &IMX257_Configs[0];
}

int CImageSensorIMX257::Reset() {
    // Nothing is sent to the sensor here; only the driver's own streaming state is cleared.
    isStreaming_ = false;
    return 0;
}

int CImageSensorIMX257::TestPatternSet(unsigned int index, bool) {
    PELLUM_CHECK_TEXT(PRE, "index < numTestPatterns", index < numTestPatterns_);
    return Burst({});
}

// --- the auxiliary channel -----------------------------------------------------------------------

int CImageSensorIMX257::AuxReport(const imx::AuxResult& result) {
    // There are three cases to tell apart: the channel was not ready, the transfer was done, or it
    // was ready and the transfer failed. Only the second gives 0; the other two both give -1, so
    // callers look at the outcome again when they need to know which it was.
    const bool ready = result.outcome != imx::AuxResult::not_ready;
    CLogger::Print("    ->imx257v_is_aux_ready end\n");
    CLogger::Print("    <-imx257v_is_aux_ready end with %d\n", ready);
    if (!ready) CLogger::Print("imx257v: aux is not ready!\n");
    return result.outcome == imx::AuxResult::done ? 0 : -1;
}

int CImageSensorIMX257::imx257v_aux_read(unsigned int dpcdAddress, unsigned char count,
                                         unsigned char* out) {
    CLogger::Print("    ->imx257v_aux_read end\n");
    const imx::AuxResult result = AuxRead(imx257_aux, dpcdAddress, {out, count});
    const int failure = AuxReport(result);
    // A channel that was not ready has already been logged by AuxReport, so the method leaves
    // before it prints any status bytes.
    if (result.outcome == imx::AuxResult::not_ready) return failure;
    CLogger::Print("imx257v: val1[0] = 0x%02x.\n", result.status[0]);
    if (failure != 0)
        CLogger::Print("imx257v: AUX read starting at dpcd address 0x%05x failed,  status "
                       "(0x6184-0x6186) --- 0x%02x, 0x%02x, 0x%02x.\n",
                       dpcdAddress, result.status[0], result.status[1], result.status[2]);
    else
        CLogger::Print("    <-imx257v_aux_read end\n");
    return failure;
}

int CImageSensorIMX257::imx257v_aux_write(unsigned int dpcdAddress, unsigned char count,
                                          const unsigned char* data) {
    const imx::AuxResult result = AuxWrite(imx257_aux, dpcdAddress, {data, count});
    const int failure = AuxReport(result);
    // The status is printed only when a transfer was tried and failed, which keeps the not-ready
    // case to the one message from AuxReport.
    if (failure != 0 && result.outcome != imx::AuxResult::not_ready)
        CLogger::Print("imx257v: AUX write %d bytes to dpcd address 0x%05x failed, status "
                       "(0x6184-0x6186) --- 0x%02x, 0x%02x, 0x%02x.\n",
                       count, dpcdAddress, result.status[0], result.status[1], result.status[2]);
    return failure;
}

int CImageSensorIMX257::imx257v_aux_read_link_training_status(int print) {
    unsigned char status[6];
    // The read takes place even when print is 0. Six bytes from 0x202 reach up to 0x207, which in
    // DisplayPort covers the lane status, the alignment and sink status, and the adjustments the
    // receiver asks for. The array is uninitialised until the read succeeds, so it must not be
    // printed after a failure.
    const bool read = imx257v_aux_read(dpcd_lane_status, sizeof(status), status) == 0;
    if (print == 0) return 0;
    if (!read) {
        CLogger::Print("Failed in reading rx dpcd at addr (0x%05x)\n ", dpcd_lane_status);
        return 0;
    }
    CLogger::Print("Reading rx dpcd at addr(0x%05x):\t", dpcd_lane_status);
    for (const unsigned char byte : status)
        CLogger::Print("0x%02x \n", byte);
    return 0;
}

// --- bringing it up ------------------------------------------------------------------------------

void CImageSensorIMX257::FWUpgrade() {
    Send({imx::pause(3)});
    const auto version = [this](std::uint16_t part) {
        // A version byte that cannot be read is shown as 0a, so a failed read does not stop the
        // update.
        return TryRead({static_cast<std::uint16_t>(0x61C0 + part)}).value_or(0x0A);
    };
    const unsigned parts[] = {version(0), version(1), version(2), version(3)};
    CLogger::Print("imx257v: updating sensor fw: %lu words\n", std::size(imx257::firmware));
    CLogger::Print("imx257v: current fw version: %02x-%02x-%02x-%02x\n", parts[0], parts[1],
                   parts[2], parts[3]);
    CLogger::Print("imx257v: polling for fw update ready ... \n");
    bool ready = false;
    // The loop ends at the first read with bit 0 set, or after 10,000 reads. There is no pause
    // between reads, so the longest wait depends on the speed of the bus.
    for (int reads = 0; reads < 10'000 && !ready; ++reads)
        ready = (Read({0x5A33}) & 1) != 0;
    CLogger::Print(ready ? " ready!\n" : " error!\n");

    Send({{0x7000, 0x00}, {0x7001, 0x01}, {0x7002, 0x00}});
    CLogger::Print("imx257v: updating Instruction RAM ...\n");
    for (unsigned address = 0; const std::uint32_t instruction : imx257::firmware) {
        // The index counts 32-bit words, not bytes: the first word goes out with 0, the second
        // with 1, the third with 2. It has to be written before the four bytes of the instruction
        // it belongs to.
        Send({{0x7003, address++}, {0x7100, instruction, 4}});
        CLogger::Print(".");
    }
}

int CImageSensorIMX257::imx257v_setup_video_dimension(videoMode_e mode) {
    // The rows are indexed by videoMode_e, so their order must follow the enum. VIDEO_1080P is 4
    // and picks the fifth row, 1920 by 1080 with 1620 lines to the frame. A new mode needs an
    // entry in both places, and the check below must come before the lookup.
    static constexpr struct {
        int width, height, lineLength, frameLength;
    } dimensions[] = {{640, 480, 13440, 1460},
                      {4032, 3024, 64512, 6048},
                      {3264, 2448, 39168, 2548},
                      {2752, 1936, 65535, 6132},
                      {1920, 1080, 65535, 1620}};
    CLogger::Print(" imx257v_setup_video_dimension:\n");
    PELLUM_CHECK_TEXT(ASSERT, "0", mode < std::size(dimensions));
    const auto& [width, height, lineLength, frameLength] = dimensions[mode];
    CLogger::Print(" H:%d V:%d  L:%d  F:%d \n ", width, height, lineLength, frameLength);
    Send({imx::word(0x5430, height), imx::word(0x5432, width), imx::word(0x016A, 0xFC00),
          imx::triple(0x0165, frameLength)});
    imx257v_set_frame_timing_0();
    CLogger::Print(" imx257v_setup_video_dimension end\n");
    return 0;
}

int CImageSensorIMX257::imx257v_set_frame_timing_0() {
    const Imx257Step step(__func__);
    Send(imx257::frame_timing_0);
    return 0;
}

void CImageSensorIMX257::imx257v_main_link_setup_sensor_streaming() {
    const Imx257Step step(__func__);
    Send(imx257::transmitter_setup);
}

void CImageSensorIMX257::TrainingPatternSend(unsigned char code) {
    // The same code goes to four registers spaced 0x10 apart, so they change pattern together.
    Send({{0x5543, code}, {0x5553, code}, {0x5563, code}, {0x5573, code}});
}

int CImageSensorIMX257::imx257v_setup_test_pattern(unsigned char pattern) {
    const Imx257Step step(__func__);
    CLogger::Print("imx257v: setup test pattern 0x%02x\n", pattern);
    if (pattern == 0x21 || pattern == 0x23) {
        // The five bytes fill 0x102 to 0x106: the pattern, then one drive setting for each of four
        // lanes. Pattern 0x21 sends 21 00 00 00 00, and 0x23 sends 23 01 01 01 01.
        const unsigned char swing = pattern == 0x23;
        const unsigned char settings[] = {pattern, swing, swing, swing, swing};
        imx257v_aux_write(dpcd_training, sizeof(settings), settings);
        Send({{0x5509, 0x00}, {0x5508, 0x0F}});
        // Bit 0x20 tells the receiver that scrambling is off and is not part of the pattern
        // number. The mask removes it, so the transmitter gets 1 for 0x21 and 3 for 0x23.
        TrainingPatternSend(pattern & 3);
        Send({{0x5544, 0x01}, {0x5703, 0x00}});
        imx257v_aux_read_link_training_status(1);
    } else if (pattern == 0) {
        // The order is the reverse of the branch above: here the transmitter leaves the training
        // pattern first, and the receiver is told afterwards. Any other pattern value matches
        // neither branch and is only logged.
        Send({{0x5307, 0x01}});
        TrainingPatternSend(0);
        Send({{0x5508, 0x00}, {0x5544, 0x01}});
        imx257v_aux_write(dpcd_training, 1, &pattern);
        imx257v_aux_read_link_training_status(1);
        Send({{0x61A0, 0x01}, {0x5A17, 0x80}});
    }
    return 0;
}

void CImageSensorIMX257::ReceiverCapabilitiesPrint() {
    unsigned char bytes[12];
    if (imx257v_aux_read(dpcd_capabilities, sizeof(bytes), bytes) != 0) {
        CLogger::Print("*****imx257v: Failed in reading dpcd at addr: 0x%05x ", dpcd_capabilities);
        return;
    }
    CLogger::Print("*****imx257v: Succeeded in reading dpcd %d bytes at addr 0x%05x:\t",
                   static_cast<int>(sizeof(bytes)), dpcd_capabilities);
    for (const unsigned char byte : bytes)
        CLogger::Print("0x%x \n", byte);
}

int CImageSensorIMX257::FullLinkTraining() {
    // The order matters from here on: the firmware goes in before the register tables, and the
    // receiver is first addressed once the size, transmitter and stream tables have been sent.
    Send({imx::pause(100), {0x6000, 0x00}, {0x6010, 0x00}, {0x9E10, 0x01}});
    FWUpgrade();
    Send({{0x031C, 0x01}});
    Send(imx::access_sequence);
    Send(imx::second_access_sequence);
    Send(imx257::sensor_setup);
    imx257v_setup_video_dimension(VIDEO_1080P);
    imx257v_main_link_setup_sensor_streaming();
    Send(imx257::stream_setup);
    ReceiverCapabilitiesPrint();
    {
        const Imx257Step step("imx257v_setup_link_rate");
        // The two bytes land at 0x100 and 0x101. DisplayPort counts the rate in steps of 0.27
        // Gbit/s, so 0x06 means 1.62 Gbit/s on each lane.
        constexpr unsigned char rate[] = {0x06, 0x82}; // two lanes, with enhanced framing
        imx257v_aux_write(dpcd_link_rate, sizeof(rate), rate);
        imx257v_aux_read_link_training_status(1);
    }
    for (const unsigned char pattern : {0x21, 0x23, 0x00})
        imx257v_setup_test_pattern(pattern);
    return 0;
}
