/*
 * Drives algorithm control and its two flows on the test board, with pipes and pools of its own in
 * place of the neighbouring filters. A channel's constructor makes the pools, binds them, paints
 * one raw picture, sets up the outputs and starts the stream. A frame then goes from Send through
 * frames_ to algorithm control, on to the video or the still flow, and ends in sink_, where
 * Receive fetches it. Stop checks that the buffers and requests have come home, so pictures a test
 * still holds must be gone by then.
 */
#include "camera/filters/AlgoControl/test/algo_bench.h"

#include "camera/filters/AlgoControl/commands/handlers.h"

namespace camera::test {

// The filters run only while the body does, so a channel has to be made and destroyed inside it.
void Filters::Run(const std::function<void()>& body) {
    const std::initializer_list<CMultiFilter*> all = {&algo, &video, &still};
    for (CMultiFilter* const filter : all)
        filter->Start();
    body();
    for (CMultiFilter* const filter : all)
        filter->Stop();
}

// The order matters: pools and pipes must exist before Wire hands out their addresses, and the
// sizes and the crop are set before Start lets frames in.
AlgoChannel::AlgoChannel(Filters& filters, std::size_t channel)
    : algo(filters.algo), ch(channel), filters_(filters) {
    // 1152 * 864 = 995,328 bytes for a full plane and 1152 * 216 = 248,832 for a preview one. The
    // preview keeps the stride of 1,152 although it is 288 pixels wide, because Output::at reckons
    // with one stride for both.
    constexpr std::size_t picture = Output::stride * height, small = Output::stride * previewHeight;
    // Pools with 2 * picture bytes and a stride of 2 * width hold two bytes a pixel: 2,304 bytes a
    // row, 864 rows.
    const struct {
        std::size_t pin, count, planes, bytes, stride;
    } shapes[] = {{FLOWBASE_BUFFER_POOL_YUV0, 23, 2, small, Output::stride},
                  {FLOWBASE_BUFFER_POOL_YUV1, 2, 2, picture, Output::stride},
                  {FLOWBASE_BUFFER_POOL_STILL_YUV, 2, 2, picture, Output::stride},
                  {FLOWBASE_BUFFER_POOL_CLRPROC, 1, 2, picture, Output::stride},
                  {FLOWBASE_BUFFER_POOL_STILL_CLRPROC, 1, 2, picture, Output::stride},
                  {FLOWBASE_BUFFER_POOL_BAYERPROC, 1, 1, 2 * picture, 2 * width},
                  {VFLOWFISKE_BUFFER_POOL_HITH, 8, 1, sHITHStatBuffer::size, 0},
                  {VFLOWFISKE_BUFFER_POOL_DPC_STAT, 16, 1, 16444, 0},
                  {VFLOWFISKE_BUFFER_POOL_CTF, 2, 2, picture, 2 * width},
                  {VFLOWFISKE_BUFFER_POOL_STATS, 2, 1, 1400 << 10, 0},
                  {VFLOWFISKE_BUFFER_POOL_FDMAP, 2, 1, 128 << 10, 0},
                  {VFLOWFISKE_BUFFER_POOL_PDE, 2, 1, 896 * 512, 896},
                  {VFLOWFISKE_BUFFER_POOL_RAW_RES, 2, 1, 448 * 256, 448},
                  {VFLOWFISKE_BUFFER_POOL_VISSDET_KEY, 2, 1, 16'580, 0},
                  {VFLOWFISKE_BUFFER_POOL_PDC_RAW, 1, 1, 2 * picture, 2 * width},
                  {VFLOWFISKE_BUFFER_POOL_SBS_LOW, 1, 2, picture, 0},
                  {VFLOWFISKE_BUFFER_POOL_SBS_HIGH, 1, 4, picture, 0},
                  {VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_Y, 1, 4, picture / 2, Output::stride},
                  {VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_UV, 1, 4, picture / 4, Output::stride}};
    // Each pool is built in place inside its map node. A map's nodes never move, so the addresses
    // that Wire binds stay valid while more pins are added.
    for (const auto& it : shapes)
        flowPools_.try_emplace(it.pin, it.count, it.planes, it.bytes, it.stride);
    algoPools_.try_emplace(CALGOCONTROL_POOL_RGBHIST, 2, 1, 4096, 0);
    algoPools_.try_emplace(CALGOCONTROL_POOL_STATIC_DPC, 4, 1, 2400, 0);
    algoPools_.try_emplace(CALGOCONTROL_POOL_HPP, 10, 1, 9600, 1600);
    for (const auto pin :
         {CALGOCONTROL_INPUT_LTM, CALGOCONTROL_INPUT_AWB, CALGOCONTROL_INPUT_TONE_CURVE,
          CALGOCONTROL_INPUT_DPC, CALGOCONTROL_INPUT_FD_CONFIG, CALGOCONTROL_INPUT_KEY})
        results_.try_emplace(pin, "Result", nullptr, 2);
    for (const auto pin :
         {CALGOCONTROL_OUTPUT_LTM, CALGOCONTROL_OUTPUT_RGBHIST, CALGOCONTROL_OUTPUT_AE,
          CALGOCONTROL_OUTPUT_AWB, CALGOCONTROL_OUTPUT_DPC_STAT, CALGOCONTROL_OUTPUT_TME,
          CALGOCONTROL_OUTPUT_KEY})
        measurements_.try_emplace(pin, "Measured", nullptr, pin == CALGOCONTROL_OUTPUT_LTM ? 2 : 1);
    // Send writes this layout's directory into the host block of each frame it builds, so these
    // sections are there from the first frame on. A test that needs others enables them before it
    // sends.
    for (const auto section :
         {CISP_META_DATA_LTM_LUTS, CISP_META_DATA_SLAVE, CISP_META_DATA_KEYPOINTS})
        layout.enable(section, true);
    Wire(true);
    Paint();

    algo.DownstreamInit(ch, &filters.video, &filters.still, &client_);
    // The level given here, 64, is the one that Paint adds to the pixels, so the black column
    // comes out at zero once it is subtracted.
    for (const eColorChannel c :
         {COLOR_CHANNEL_GR, COLOR_CHANNEL_R, COLOR_CHANNEL_B, COLOR_CHANNEL_GB})
        algo.BLCConfig(ch, c, 4096, black, 0, 0x1FE00, 1023, 10);
    algo.SBSEnable(ch, true);
    for (std::uint16_t thumbnail = 0; thumbnail < 4; ++thumbnail)
        algo.ThumbnailConfigSet(ch, {thumbnail, true, 1, thumbnail + 2u});
    algo.OutputSizeSet(ch, previewWidth, previewHeight, 0, previewHeight, IMAGE_BE_OUTPUT_0);
    algo.OutputSizeSet(ch, width, height, 0, height, IMAGE_BE_OUTPUT_STILL);
    algo.Zoom1xCropSet(ch, whole, 0);
    Start();
}

// Undoes the constructor backwards. A test may have stopped the channel itself, hence the flag.
// Unbinding comes last but can't be left out: the pipes and pools die with this object, while the
// filters live on.
AlgoChannel::~AlgoChannel() {
    if (started_) Stop();
    algo.DownstreamExit(ch);
    algo.Reset(ch);
    Wire(false);
}

// Binds or unbinds with the same list of pins, so that whatever is bound here is also let go.
// Unbinding is binding null.
void AlgoChannel::Wire(bool on) {
    const auto or_none = [on](auto& it) { return on ? &it : nullptr; };
    algo.BindInput(ch, 0, CALGOCONTROL_INPUT_FRAME, or_none(frames_));
    // The first round is for the video flow with i = 0, the second for the still flow with i = 1.
    // Both take from the same pools and write to the same sink.
    for (std::size_t i = 0; CVideoFlowFiske* const flow : {&filters_.video, &filters_.still}) {
        CPipe& input = i == 0 ? toVideo : toStill_;
        algo.BindOutput(ch, 0, i == 0 ? CALGOCONTROL_OUTPUT_FLOW : CALGOCONTROL_OUTPUT_FLOW_STILL,
                        or_none(input));
        // The still flow's answers go to the pin right behind the video flow's, so the two pin
        // numbers must stay neighbours.
        algo.BindInput(ch, 0, CALGOCONTROL_INPUT_FLOW + i, or_none(answers_[i]));
        flow->BindInput(ch, 0, FLOWBASE_INPUT_FRAME, or_none(input));
        flow->BindInput(ch, 0, FLOWBASE_INPUT_JOB_DONE, or_none(jobsDone_[i]));
        // Here i moves on to the next flow; lines that need this flow's index belong above this
        // one.
        flow->BindOutput(ch, 0, FLOWBASE_OUTPUT_ALG_DATA, or_none(answers_[i++]));
        flow->BindOutput(ch, 0, FLOWBASE_OUTPUT_FRAME, or_none(sink_));
        flow->BindBufferPool(ch, 0, FLOWBASE_BUFFER_POOL_OUTPUT_ALGO_BUF, or_none(bundles_));
        for (auto& [pin, it] : flowPools_)
            flow->BindBufferPool(ch, 0, pin, or_none(it.pool));
    }
    for (auto& [pin, it] : algoPools_)
        algo.BindBufferPool(ch, 0, pin, or_none(it.pool));
    for (auto& [pin, pipe] : results_)
        algo.BindInput(ch, 0, pin, or_none(pipe));
    for (auto& [pin, pipe] : measurements_) {
        algo.BindOutput(ch, 0, pin, or_none(pipe));
        // No filter reads these pipes, the test does it in Sent. The client stands in as the
        // filter behind them.
        pipe.AttachFilter(or_none(client_));
    }
    sink_.AttachFilter(or_none(client_));
}

// Fills two rows pixel by pixel and repeats them down the picture, as the colour filter pattern
// repeats every two rows.
void AlgoChannel::Paint() {
    // Red, green and blue above the black level. White is 959 because 64 + 959 = 1023, the
    // greatest value of 10 bits.
    constexpr std::uint16_t columns[][3] = {{0, 0, 0},       {60, 60, 60},    {180, 180, 180},
                                            {480, 480, 480}, {959, 959, 959}, {400, 40, 40},
                                            {40, 400, 40},   {40, 40, 400}};
    // Which of the three colours a pixel sees, by row and column parity: green, red in even rows
    // and blue, green in odd ones. In the red column, which starts at x = 720, row 0 alternates
    // between 64 + 40 = 104 and 64 + 400 = 464.
    constexpr std::size_t colour_at[2][2] = {{1, 0}, {2, 1}};
    auto* const pixels = raw_.as<std::uint16_t>();
    for (std::size_t y = 0; y < 2; ++y)
        for (std::size_t x = 0; x < width; ++x)
            pixels[y * width + x] = black + columns[x * 8 / width][colour_at[y][x % 2]];
    // The count is in pixels, two rows at a time. It ends exactly at the picture's end because the
    // height is even.
    for (std::size_t y = 2; y < height; y += 2)
        std::copy_n(pixels, 2 * width, pixels + y * width);
}

// The flows start before algorithm control, which feeds them, and Stop goes the other way round.
// The outputs are enabled here rather than in the constructor because a stop forgets them.
void AlgoChannel::Start() {
    filters_.video.ChannelStart(ch);
    filters_.still.ChannelStart(ch);
    algo.ChannelStart(ch);
    algo.OutputStreamEnable(ch, IMAGE_BE_OUTPUT_0, true, 0);
    algo.OutputStreamEnable(ch, IMAGE_BE_OUTPUT_STILL, true, 0);
    started_ = true;
}

void AlgoChannel::Stop() {
    algo.ChannelStop(ch);
    filters_.video.ChannelStop(ch);
    filters_.still.ChannelStop(ch);
    started_ = false;
    // Messages left in these pipes still hold buffers and would make the counts below fail. Of the
    // answers only the video flow's can be left over, since HoldAnswers keeps back no others.
    for (CPipe* const pipe : {&sink_, &frames_, &answers_[0]})
        pipe->Drop();
    for (auto& [pin, pipe] : measurements_)
        pipe.Drop();

    for (const auto* const pools : {&flowPools_, &algoPools_})
        for (const auto& [pin, pool] : *pools)
            EXPECT_TRUE(pool.IsFull()) << "pool " << pin;
    EXPECT_TRUE(metas_.IsFull() && blocks_.IsFull() && largeBlocks_.IsFull() && tables_.IsFull());
    // The one reference left is raw_ itself; a higher count means that a frame still holds the
    // picture.
    EXPECT_EQ(raw_->GetRetain(), 1);
    // Twelve is the size that bundles_ was made with.
    EXPECT_EQ(bundles_.BufferInPoolGet(), 12);
    std::vector<unsigned> requests;
    CIspHWRegConfigFiske* image = nullptr;
    // Takes requests until none is left, which shows that no job kept one. They are handed back
    // below, or the next Start would find the client empty.
    for (unsigned id; (id = client_.ReqGet(&image)) != client_.invalid_id;)
        requests.push_back(id);
    EXPECT_EQ(requests.size(), client_.RequestsGet());
    for (const unsigned id : requests)
        client_.ReqReturn(id);
}

// Builds a plain frame of the painted picture, lets the caller change its metadata, and posts it
// with its host block. The frame number rises with each call, also if the edit writes another one
// into the metadata.
void AlgoChannel::Send(const Edit& edit, eFrameKind kind, std::span<const std::byte> recorded) {
    // Up to 131,072 bytes fit an ordinary block. There is just one large block, so with a larger
    // layout the previous frame must have returned it first.
    const bool large = layout.size() > 128 << 10;
    const HeldBuffer buffer = metas_.Take(), block = (large ? largeBlocks_ : blocks_).Take();
    ASSERT_TRUE(buffer && block);
    // Buffers come back from earlier frames with their old contents, so whatever isn't set below
    // has to be zero.
    std::memset(buffer->DataPointer(), 0, sizeof(sMetaData));
    sMetaData& meta = *buffer.as<sMetaData>();
    meta.frameCount = frameCount++;
    meta.channel = static_cast<std::uint8_t>(ch);
    meta.masterCam = meta.masterCamPreview = 1;
    meta.frameRate = 30 << 8;
    meta.blackLevel = black << 6;
    meta.format.pixelFormat = FE_PIXEL_FORMAT_RAW10;
    meta.format.packType = FE_PIXEL_UNPACKED;
    meta.format.path = STREAMING_MODE_DMA;
    meta.lsNormGain = meta.lsGainForWBG = meta.statGain = 8192;
    for (std::uint16_t* const gains :
         {meta.wbGains, meta.awb.wbGains, meta.awb.gains, meta.awb.normGains})
        std::fill_n(gains, 4, 4096);
    // Entries 0, 4 and 8 are the diagonal of a 3 by 3 matrix. With the rest zero, no colour is
    // mixed into another.
    meta.awb.ccm[0] = meta.awb.ccm[4] = meta.awb.ccm[8] = 4096;
    meta.ae.integrationTimeUs = 10'000;
    meta.ae.gainAnalog = meta.ae.gainSensor = meta.ae.gainDigi = meta.ae.ev0Ratio =
        meta.ae.hdrRatio = 256;
    meta.ae.gainFactor32 = 256;
    sZoomMeta& zoom = meta.zoom;
    zoom.binningRect = zoom.zoomRect = zoom.rawDMASrcCropRect = whole;
    zoom.windows.fes = {whole, {width, height}};
    std::ranges::fill(zoom.windows.outputCrop, whole);
    // Last, so that an edit can override every default above. An empty function would throw if it
    // were called.
    if (edit) edit(meta);

    std::memset(block->DataPointer(), 0, block->Size());
    layout.write_directory(*HostBlock(block.get()).header());
    // Copied from the block's first byte on, over what was written there before. The copy doesn't
    // check the length, so the recording must fit the block.
    std::ranges::copy(recorded, block.as<std::byte>());

    sFrameExtraInfo extra = {};
    extra.frameCount = meta.frameCount;
    extra.width = width;
    extra.height = height;
    extra.kind = kind;
    // Only stills refer to another frame's tones, and only if a test has set some.
    CBuffer* const reference = kind == FRAME_KIND_STILL ? tones : nullptr;
    extra.bUseRefFrame = reference != nullptr;
    const HeldBuffer hues = meta.hr.on ? tables_.Take() : HeldBuffer();
    // One too small for a table corrects nothing, but local tone mapping needs some shading.
    CBuffer* const lens = shading != nullptr ? shading : buffer.get();
    // A buffer's place in this list says what it is for, so an absent one is passed as null and
    // not left out.
    Send({raw_.get(), buffer.get(), block.get(), hues.get(), lens,
          output != nullptr ? output : raw_.get(), nullptr, meta.hr.on ? raw_.get() : nullptr,
          reference},
         extra);
}

// Gives the other tasks one tick to take the frame, but doesn't wait for its result. Send and Give
// share the counter sent_.
void AlgoChannel::Send(std::initializer_list<CBuffer*> buffers, const sFrameExtraInfo& extra) {
    EXPECT_TRUE(post_buffers(&frames_, sent_, buffers, extra));
    pellum::port::sleep(1);
}

namespace {

// Sleeps long enough for a few jobs and then empties the pipe without waiting. An empty result
// therefore means that nothing came within those ticks. The messages own their buffers until they
// are destroyed.
std::vector<Message> messages_in(CPipe& pipe) {
    constexpr int ticks_for_some_jobs = 12;
    pellum::port::sleep(ticks_for_some_jobs);
    std::vector<Message> all;
    // A timeout of 0 makes Pend return at once, and anything but 0 from it ends the loop.
    for (pellumMsg it; pipe.Pend(&it, 0) == 0;)
        all.push_back({{it.buffers().begin(), it.buffers().end()},
                       load<sFrameExtraInfo>(it.references.extra),
                       {}});
    return all;
}

} // namespace

std::vector<Output> AlgoChannel::Receive() {
    std::vector<Output> all;
    for (Message& message : messages_in(sink_))
        all.push_back({std::move(message)});
    return all;
}

// For one frame in and one picture out. A picture left over from an earlier Send counts, too, so a
// test has to Receive those first.
Output AlgoChannel::Process(const Edit& edit, eFrameKind kind) {
    Send(edit, kind);
    std::vector<Output> all = Receive();
    PELLUM_CHECK_TEXT(ASSERT, "one picture for one frame", all.size() == 1);
    return std::move(all[0]);
}

// A pin that the constructor made no measurement pipe for makes at() throw.
std::vector<Message> AlgoChannel::Sent(eCAlgoControlOutput pin) {
    return messages_in(measurements_.at(pin));
}

// Plays a filter that returns a result. Tone tables travel with the kind of frame they are for,
// and their frame number is inside the table that `fill` writes; on the other pins the number
// travels beside the buffer, and `kind` has no effect.
void AlgoChannel::Give(eCAlgoControlInput pin, const std::function<void(void*)>& fill,
                       std::uint32_t frame, eFrameKind kind) {
    const HeldBuffer buffer = tables_.Take();
    std::memset(buffer->DataPointer(), 0, buffer->Size());
    fill(buffer->DataPointer());
    const auto post = [&](const auto& extra) {
        EXPECT_TRUE(post_buffers(&results_.at(pin), sent_, {buffer.get()}, extra));
    };
    if (pin == CALGOCONTROL_INPUT_LTM) {
        sFrameExtraInfo extra = {};
        extra.kind = kind;
        return post(extra);
    }
    sToneCurveExtraInfo extra = {};
    extra.frameCount = frame;
    post(extra);
}

// The flow goes on writing to the pipe while algorithm control is cut off from it, with the client
// attached as the reader. Binding it again lets the answers through.
void AlgoChannel::HoldAnswers(bool hold) {
    algo.BindInput(ch, 0, CALGOCONTROL_INPUT_FLOW, hold ? nullptr : &answers_[0]);
    if (hold) answers_[0].AttachFilter(&client_);
}

// Runs as if it were a command's handler, since OnChannel passes a handler the channel's
// descriptor. It only carries the address out.
static void hand_out(sAlgoControlChDescr& d, sAlgoControlChDescr*& to) { to = &d; }

sAlgoControlChDescr& AlgoChannel::Descriptor() {
    sAlgoControlChDescr* descr = nullptr;
    algo.OnChannel<hand_out>({ch, true}, descr);
    return *descr;
}

/// A lens that is to be made darker from left to right.
void fill_shading(sLensShadingMeta& it) {
    constexpr std::uint16_t nodes = 32;
    it.config.intervalX = it.config.intervalY = 31;
    // The address is that of the table inside the same record, so a copy of the record would still
    // point at the original.
    it.config.tableAddress = reinterpret_cast<std::uintptr_t>(it.table[0]);
    // Two gains for each of 32 nodes, two bytes each: 128 bytes a row.
    it.config.tableSize = 2 * nodes * sizeof(std::uint16_t);
    auto* const gains = reinterpret_cast<std::uint16_t*>(it.table[0]);
    // Neighbouring pairs share a gain, which falls by 256 from node to node. Entry 62 is in node
    // 31 and gets the unit gain less 7,936; entry 64 begins the next row at the full gain.
    for (std::size_t i = 0; i < LSC_TABLE_SIZE / sizeof(std::uint16_t); ++i)
        gains[i] = static_cast<std::uint16_t>(LSC_UNIT_GAIN - 256 * (i % (2 * nodes) / 2));
}

// The engine exists before the filters start. Pipeline inherits the services ahead of the filters,
// so they are built first and destroyed last.
void AlgoBench::with_pipeline(const std::function<void(Pipeline&)>& body) {
    powered([&](Configurator& system) {
        system.CreateISPEngine(42);
        const auto pipeline = std::make_unique<Pipeline>();
        pipeline->Run([&] { body(*pipeline); });
    });
}

void AlgoBench::with_channel(const std::function<void(AlgoChannel&)>& body) {
    // The channel is a temporary that dies at the end of this statement, thus while the filters
    // still run, as its destructor needs.
    with_pipeline([&](Pipeline& pipeline) { body(*std::make_unique<AlgoChannel>(pipeline, 0)); });
}

} // namespace camera::test
