// The stages through their registers, with the test in the firmware's place.

#include "chip/devices/encoder/encoder_hardware.h"

#include "chip/alarms.h"

#include <gtest/gtest.h>

#include <map>
#include <numeric>

namespace chip::video {
namespace {

// A coprocessor that has only memory, time and interrupt lines.
class Bench final : public Coprocessor {
  public:
    // The sixteen buffers lie 128 KiB apart from 16 MiB on. Lower addresses, such as the 0x500 of
    // some cases, are outside memory.
    static constexpr std::uint32_t base = 0x1000000, buffer_size = 0x20000;
    static constexpr std::uint32_t buffer(unsigned n) { return base + n * buffer_size; }

    std::uint32_t read(std::uint32_t address) { return hardware.read(address, 4); }
    void write(std::uint32_t address, std::uint32_t value) { hardware.write(address, 4, value); }
    // Enables a channel and writes its address and the word behind that: the size of the buffer
    // for a stream, the bytes of a line or row for a picture. `address_word` tells where the pair
    // begins in channels that are laid out differently.
    void channel(std::uint32_t at, std::uint32_t address, std::uint32_t size,
                 std::uint32_t address_word = reg::dma::address) {
        write(at, reg::dma::enabled);
        write(at + address_word, address);
        write(at + address_word + 4, size);
    }
    std::uint8_t* bytes(std::uint32_t address) { return &ram_[address - base]; }
    bool is_raised(std::uint32_t source) { return lines_[source].level; }
    /// Until the line is up, or nothing is left to happen.
    bool run_to(std::uint32_t source) {
        while (!is_raised(source) && alarms_.next() != never)
            pause();
        return is_raised(source);
    }
    bool is_idle() const { return alarms_.next() == never; }

    // An empty span is how an access outside RAM fails; the cases with bad addresses rest on it.
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) override {
        if (address < base || address + size > base + ram_.size()) return {};
        return std::as_writable_bytes(std::span(bytes(address), size));
    }
    std::uint64_t now() override { return now_; }
    void set_alarm(Alarm& alarm, std::uint64_t time) override { alarms_.set(alarm, time); }
    // Time jumps from one alarm to the next and stands still otherwise, so that a test always sees
    // the same order of events.
    void pause() override {
        if (!is_idle()) alarms_.ring(now_ = alarms_.next());
    }
    void attach(std::uint64_t, std::uint64_t, Device&) override {}
    Line& irq() override { return lines_[0]; }
    Line& fiq() override { return lines_[0]; }
    void connect_timer(unsigned, Line&) override {}
    SharedMemory lend(std::size_t) override { return {}; }
    void take_back(const SharedMemory&) override {}
    SharedMemory share(const SharedMemory&) override { return {}; }
    void start(std::uint64_t) override {}
    bool stopped() override { return false; }

  private:
    struct Level final : Line {
        void set(bool to) override { level = to; }
        bool level = false;
    };
    std::vector<std::uint8_t> ram_ = std::vector<std::uint8_t>(16 * buffer_size);
    std::map<std::uint32_t, Level> lines_;
    Alarms alarms_;
    std::uint64_t now_ = 0;

  public:
    // Must stay behind the private members: members are constructed in the order of their
    // declaration, and this one is given `*this` and a function that reaches into lines_.
    EncoderHardware hardware{*this,
                             [this](std::uint32_t source) -> Line& { return lines_[source]; }};
};

// Numbers for Bench::buffer(). `entropy` must stay last, because the entropy channels take the
// buffers from it onwards.
enum Buffer : unsigned { luma, chroma, recon, recon_chroma, earlier, output, output1, entropy };
constexpr std::uint32_t wide = 6, high = 7; // macroblocks
constexpr std::uint32_t size_word = reg::size::width(wide) | reg::size::height(high);
using Writes = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

void paint(Bench& bench, int shift_x = 0, int shift_y = 0) {
    for (unsigned i = 0; i < 256 * wide * high; ++i) {
        // With shifts that are multiples of 4 the level is constant over each 4 by 4 block, so
        // scaling by 4 keeps it exactly. Levels run from 1 to 251, which leaves bin 0 of the
        // histogram to the padding.
        const unsigned x = (i % (16 * wide) + shift_x) / 4, y = (i / (16 * wide) + shift_y) / 4;
        bench.bytes(Bench::buffer(luma))[i] = 1 + (x * 73 + y * 151 + x * x * y * 29) % 251;
    }
}

// An intra frame up to the start of its pipe and transcode, which `changes` precede.
void program_frame(Bench& bench, bool hevc, const Writes& changes = {}) {
    using namespace reg;
    paint(bench);
    bench.write(reset::control, reset::pipe | reset::avcTranscode | reset::hevcTranscode);
    bench.write(common::interruptEnable, ~0u);
    bench.write(common::control, common::format::hevc(hevc) | common::format::chromaFormat(1));
    bench.write(common::pictureSize, size_word);
    // One row more than the picture has, which makes whole pairs of rows for H.265.
    bench.write(common::rows, 8);
    bench.channel(dma::sourceLuma, Bench::buffer(luma), 16 * wide, dma::source::address);
    bench.channel(dma::sourceChroma, Bench::buffer(chroma), 16 * wide, dma::source::address);
    bench.write(dma::sourceLuma + dma::source::format, dma::source::pixelFormat(20));
    bench.channel(dma::reconLuma, Bench::buffer(recon), 256 * wide, dma::recon_luma::address);
    bench.channel(dma::reconChroma, Bench::buffer(recon_chroma), 128 * wide);
    for (const Array& all :
         {dma::avcEntropyOut, dma::avcEntropyIn, dma::hevcEntropyOut, dma::hevcEntropyIn})
        for (unsigned i = 0; i < all.count; ++i)
            bench.channel(all[i], Bench::buffer(entropy + i), Bench::buffer_size);

    for (const std::uint32_t words : {avc::pipe, avc::transcodeCopy}) {
        bench.write(words + avc::PicSizeInMbs, size_word);
        bench.write(words + avc::SliceHeader, avc::slice::type(2) | avc::slice::qp(20));
    }
    bench.write(avc::intraModes[2], 1);
    bench.write(avc::DeblockControl, 1);
    // Header bits are taken from the lowest up: 0xA6, or 10100110, is read backwards as 01100101,
    // the NAL header 0x65 of an IDR slice, and 0x155 gives nine alternating bits.
    bench.write(avc::nalHeader, 0xA6);
    bench.write(avc::headerBits, 9);
    bench.write(avc::headerBytes[0], 0x155);
    bench.channel(dma::avcBitstream, Bench::buffer(output), Bench::buffer_size);
    bench.write(avc_transcode::control, transcode::positionsReady);

    // The registers of both codecs are written for either kind of frame; the format and the start
    // register choose between them.
    constexpr std::uint32_t sequence = 0x1C81, picture = hevc::pps::wavefronts(1);
    for (const auto& [address, value] : Writes{{hevc::PicSizeInMbs, size_word},
                                               {hevc::SPS, sequence},
                                               {hevc::PPS, picture},
                                               {hevc::SliceHeader, hevc::slice::type(2)},
                                               {hevc::qp, 20},
                                               {hevc::deblocking, 1}})
        bench.write(address, value);
    // The two units take turns at pairs of macroblock rows: unit 0 begins at row 0, unit 1 at row
    // 2.
    for (const unsigned unit : {0, 1}) {
        namespace xc = hevc_transcode;
        for (const auto& [offset, value] :
             Writes{{xc::pictureSize, size_word},
                    {xc::sequence, sequence},
                    {xc::picture, picture},
                    {xc::firstRow, 2 * unit},
                    {xc::control, transcode::positionsReady | transcode::sizesReady},
                    {xc::sliceWord, xc::slice::type(2) | xc::slice::qp(20)}})
            bench.write(xc::units[unit] + offset, value);
        bench.channel(dma::hevcBitstream[unit], Bench::buffer(output + unit), Bench::buffer_size);
    }
    // These come after the defaults, so that a change overrides them, and before the start, so
    // that the frame runs with them.
    for (const auto& [address, value] : changes)
        bench.write(address, value);

    bench.write(common::pipeStart, 1);
    bench.write(mcpu::units[mcpu::mbInput].registers + mcpu::control, mcpu::run);
    bench.write(hevc ? common::hevcTranscodeStart : common::avcTranscodeStart, 1);
    if (!hevc) return bench.write(avc_transcode::sourceGo, go);
    for (const unsigned unit : {0, 1})
        bench.write(hevc_transcode::units[unit] + hevc_transcode::sourceGo, go);
}

struct Reports {
    bool is_done = false;
    std::uint32_t blamed = 0;
    std::vector<std::uint32_t> positions;
    std::array<std::vector<std::uint32_t>, 2> sizes;
};

// As the firmware's handlers collect them.
Reports serve(Bench& bench, bool hevc) {
    namespace xc = reg::hevc_transcode;
    namespace avc = reg::avc_transcode;
    Reports reports;
    const auto collect = [&](auto& list, std::uint32_t count, std::uint32_t first) {
        for (std::uint32_t i = 0; i < bench.read(count); ++i)
            list.push_back(bench.read(first + 4 * i));
    };
    // Runs until no alarm is left, and after each one answers the transcoder lines that are up.
    // H.265 has two units with a line each, H.264 has one.
    while (!bench.is_idle()) {
        bench.pause();
        for (unsigned unit = 0; unit < (hevc ? 2 : 1); ++unit) {
            if (!bench.is_raised(hevc ? reg::source::hevcTranscode[unit]
                                      : reg::source::avcTranscode))
                continue;
            const std::uint32_t base = xc::units[unit],
                                word = hevc ? base + xc::status : avc::status;
            const std::uint32_t status = bench.read(word);
            if (status & reg::transcode::error)
                reports.blamed = bench.read(hevc ? base + xc::errorValue : avc::errorValue);
            // For H.265 the count comes from the unit that reports, but the positions from the
            // registers of unit 0.
            if (status & reg::transcode::positionsReady)
                collect(reports.positions, hevc ? base + xc::positionCount : avc::positionCount,
                        hevc ? xc::units[0] + xc::positions.first : avc::positions.first);
            if (status & reg::transcode::sizesReady)
                collect(reports.sizes[unit], base + xc::sizeCount, base + xc::sizes.first);
            // Writing back the value that was read acknowledges just the events handled above. It
            // comes after the lists are read, because the unit may then fill them anew.
            bench.write(word, status);
        }
    }
    reports.is_done =
        bench.is_raised(hevc ? reg::source::hevcPipeDone : reg::source::avcPipeDone) &&
        bench.is_raised(hevc ? reg::source::hevcTranscodeDone : reg::source::avcTranscodeDone);
    return reports;
}

TEST(EncoderHardware, WhatItCannotCodeIsATranscodeError) {
    using namespace reg;
    // Each row changes one register of a good frame. The first two write the value that is there
    // already and expect no blame, which shows that the frame itself can be coded. For a bad
    // address, size or stride of a channel the blame falls on the channel's first register, for a
    // bad compression word on that word. A P slice without a reference blames the reference.
    const struct {
        bool hevc;
        std::uint32_t address, value;
        std::uint32_t blamed = address;
    } cases[] = {
        {false, common::rows, 8, 0},
        {true, common::rows, 8, 0},
        {false, avc::DeblockControl, avc::deblockIdc(3)},
        {false, common::control, common::format::chromaFormat(2)},
        {false, common::control, common::format::chromaFormat(1) | common::format::deepLuma(1)},
        {false, dma::sourceChroma + dma::source::compression, dma::source::compressed(1)},
        {false, dma::reconLuma + dma::recon_luma::compression, 0x503},
        {false, dma::sourceLuma + dma::source::stride, 1 << 20, dma::sourceLuma},
        {false, dma::reconChroma + dma::address, 0x500, dma::reconChroma},
        {false, dma::avcEntropyOut[3] + dma::size, 100, dma::avcEntropyOut[3]},
        {false, dma::avcEntropyIn[1] + dma::address, 0, dma::avcEntropyIn[1]},
        {false, dma::avcBitstream + dma::address, 0x500, dma::avcBitstream},
        {false, avc::pipe + avc::SliceHeader, avc::slice::qp(20), avc::pipe + avc::references[0]},
        {false, avc::pipe + avc::SliceHeader, avc::slice::type(2) | avc::slice::qp(52)},
        {false, avc::chromaScaling[3], 0},
        {true, hevc::PPS, 0},
        {true, hevc::SPS, 0x1CC1},
        {true, hevc::SliceHeader, hevc::slice::type(2) | hevc::slice::signHiding(1)},
        {true, mcpu::blocksPerSlice, 4},
        {true, hevc_transcode::units[1] + hevc_transcode::firstRow, 0},
        {true, dma::hevcBitstream[1] + dma::address, 0x500, dma::hevcBitstream[1]},
    };
    for (const auto& [hevc, address, value, blamed] : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << address << " = " << value);
        Bench bench;
        program_frame(bench, hevc, {{address, value}});
        const Reports reports = serve(bench, hevc);
        EXPECT_TRUE(reports.is_done);
        EXPECT_EQ(reports.blamed, blamed);
        // The frame counts as whole, so that nobody waits for more.
        EXPECT_EQ(dma::source::lastRow.of(bench.read(dma::pipeProgress)), high - 1);
        if (hevc) {
            // Seven rows of macroblocks make four rows of blocks, and the size of each is reported
            // even after an error.
            EXPECT_EQ(reports.sizes[0].size() + reports.sizes[1].size(), 4u);
        }
        if (!hevc) {
            EXPECT_EQ(bench.read(avc_transcode::progress), high);
        }
    }
}

TEST(EncoderHardware, AGateHoldsThePipeUntilItsUnitRunsTheCodecsProgram) {
    using namespace reg::mcpu;
    const Unit& unit = units[motionEst];
    Bench bench;
    // The frame is H.264, which needs label 0, so label 1 keeps the gate shut although the unit
    // runs.
    program_frame(bench, false, {{unit.gate, 1}, {unit.instructions, programLabel(motionEst, 1)}});
    bench.write(unit.registers + control, run);
    // False means that no alarm is left: the pipe waits for the unit and isn't merely late. Below,
    // the right label and another run of the unit are enough to let the same frame go on.
    EXPECT_FALSE(bench.run_to(reg::source::avcPipeDone));
    bench.write(unit.instructions, programLabel(motionEst, 0));
    bench.write(unit.registers + control, run);
    EXPECT_TRUE(serve(bench, false).is_done);
}

TEST(EncoderHardware, H264SlicesAreReportedCountedAndKeptWithinTheBuffer) {
    using namespace reg;
    Bench bench;
    program_frame(bench, false, {{mcpu::blocksPerSlice, 2}});
    const Reports reports = serve(bench, false);
    ASSERT_EQ(reports.positions.size(), wide * high / 2); // more than one report holds
    const std::uint8_t* const stream = bench.bytes(Bench::buffer(output));
    for (const std::uint32_t position : reports.positions)
        EXPECT_EQ(Bytes(stream + position, stream + position + 5), (Bytes{0, 0, 0, 1, 0x65}));
    const std::uint32_t bytes = bench.read(avc_transcode::bytes);
    const auto counter = [&](avc::Counter which) { return bench.read(avc::counters[which]); };
    // Header and residual bits together account for the whole stream, start codes included.
    EXPECT_EQ(counter(avc::cavlcHeaderBits) + counter(avc::cavlcResidualBits), 8 * bytes);
    EXPECT_EQ(counter(avc::intraCount), wide * high);
    EXPECT_EQ(counter(avc::intraQpSum), 20 * wide * high);

    // A buffer of 101 bytes cuts the stream without a fault, while the byte count still tells the
    // full length. Behind the limit the fresh RAM must still be zero, which is what resize() fills
    // in below.
    Bench tight;
    program_frame(tight, false, {{mcpu::blocksPerSlice, 2}, {dma::avcBitstream + dma::size, 101}});
    EXPECT_EQ(serve(tight, false).blamed, 0u);
    EXPECT_EQ(tight.read(avc_transcode::bytes), bytes);
    Bytes expected(stream, stream + 101);
    expected.resize(bytes);
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), tight.bytes(Bench::buffer(output))));
}

TEST(EncoderHardware, StillMacroblocksAreSkippedAndMarked) {
    using namespace reg;
    Bench bench;
    program_frame(bench, false);
    serve(bench, false);
    const std::uint32_t variance_sum = bench.read(mcpu::varianceSum);
    // Levels spread evenly over 251 values have a variance of about 251 * 251 / 12 = 5250.
    EXPECT_NEAR(variance_sum / (wide * high), 251 * 251 / 12, 600);
    std::copy_n(bench.bytes(Bench::buffer(recon)), 256 * wide * high,
                bench.bytes(Bench::buffer(earlier)));
    // The reconstruction lies macroblock after macroblock, 256 bytes each, so this moves the first
    // sample of row 2, column 3 by 128.
    bench.bytes(Bench::buffer(earlier))[256 * (2 * wide + 3)] ^= 0x80;

    // The same picture is painted again, so apart from that macroblock it differs from the
    // reference by coding loss alone. QP 30 has a step of about 20, against 6.5 at QP 20, so that
    // loss is too small to be coded again.
    constexpr std::uint32_t p_slice = avc::slice::type(0) | avc::slice::qp(30);
    bench.channel(dma::referenceLuma[2], Bench::buffer(earlier), 256 * wide,
                  dma::reference_luma::address);
    bench.channel(dma::referenceChroma[2], Bench::buffer(recon_chroma), 128 * wide);
    program_frame(bench, false,
                  {{avc::pipe + avc::SliceHeader, p_slice},
                   {avc::transcodeCopy + avc::SliceHeader, p_slice},
                   {avc::pipe + avc::SkipDirectEnable, avc::pSkip(1)},
                   {avc::pipe + avc::references[2], reference::valid}});
    EXPECT_EQ(serve(bench, false).blamed, 0u);
    EXPECT_EQ(bench.read(avc::counters[avc::skippedCount]), wide * high - 1);
    // Bit 3 of row 2, counted from the lowest, is the changed macroblock, the one that has
    // coefficients.
    for (unsigned row = 0; row < high; ++row)
        EXPECT_EQ(bench.read(avc::zeroCbpMap[row]), row == 2 ? 0b110111u : 0b111111u);
}

TEST(EncoderHardware, H265RowsGoToBothUnitsAndARunGoesOnWhereTheLastEnded) {
    using namespace reg;
    namespace xc = hevc_transcode;
    const auto unit_bytes = [](Bench& bench, unsigned unit) {
        const std::uint8_t* first = bench.bytes(Bench::buffer(output + unit));
        return Bytes(first, first + bench.read(xc::units[unit] + xc::bytes));
    };
    Bench whole;
    program_frame(whole, true, {{hevc::segmentRows, 2}});
    const Reports reports = serve(whole, true);
    ASSERT_EQ(reports.sizes[0].size(), 2u);
    ASSERT_EQ(reports.sizes[1].size(), 2u);
    // Unit 0 has rows 0 and 2 of the blocks, unit 1 has rows 1 and 3. A segment is two rows long,
    // so the second one begins behind the first row of each unit.
    EXPECT_EQ(reports.positions,
              (std::vector<std::uint32_t>{0, reports.sizes[0][0] + reports.sizes[1][0]}));
    EXPECT_EQ(whole.read(xc::units[1] + xc::rowsDone), 4u);

    Bench parts;
    // Four macroblock rows are two rows of blocks, so this run ends where the first segment of
    // `whole` ends, and the streams can be compared.
    program_frame(parts, true, {{common::rows, 4}});
    serve(parts, true);
    std::array<Bytes, 2> joined = {unit_bytes(parts, 0), unit_bytes(parts, 1)};
    Writes resume = {
        {common::startRow, 4}, {xc::units[0] + xc::firstRow, 4}, {xc::units[1] + xc::firstRow, 6}};
    // Unit 1 coded the last row, so its state carries over to the next run. It must be read before
    // program_frame(), which resets the units.
    for (std::uint32_t i = 0; i < xc::state.count; ++i)
        resume.push_back({xc::units[1] + xc::state[i], parts.read(xc::units[1] + xc::state[i])});
    program_frame(parts, true, resume);
    EXPECT_EQ(serve(parts, true).blamed, 0u);
    for (const unsigned unit : {0, 1}) {
        std::ranges::copy(unit_bytes(parts, unit), std::back_inserter(joined[unit]));
        EXPECT_EQ(joined[unit], unit_bytes(whole, unit));
    }
}

TEST(EncoderHardware, TheSearchCountsLevelsAndFindsAPan) {
    using namespace reg;
    Bench bench;
    const auto search = [&](Buffer scaled, std::uint32_t first, std::uint32_t rows) {
        // Acknowledges the run before; otherwise its line would still be up and run_to() would
        // return at once.
        bench.write(common::interruptStatus, common::done::lrme);
        bench.write(lrme::startRow, first);
        bench.write(lrme::rows, rows);
        // 512 bytes are a row of two 16 by 16 blocks, enough for 6 scaled macroblocks. The search
        // writes a run's rows from the channel's address on, so a run from row 4 needs an address
        // one such row further.
        bench.channel(dma::lrmeScaled, Bench::buffer(scaled) + first / 4 * 512, 512);
        bench.write(common::lrmeStart, 1);
        EXPECT_TRUE(bench.run_to(source::lrmeDone));
        return dma::source::lastRow.of(bench.read(dma::lrmeProgress));
    };
    bench.write(common::interruptEnable, common::done::lrme);
    bench.write(common::lrmePictureSize, size_word);
    bench.write(lrme::mode, lrme::hevc(1));
    bench.channel(dma::lrmeSource, Bench::buffer(luma), 16 * wide, dma::source::address);
    paint(bench, 40, 40);
    // The picture ends with row 6, but the scaled one is padded to two rows of blocks, or eight
    // rows of macroblocks, so 7 is reported.
    EXPECT_EQ(search(earlier, 0, 8), 7u);

    // The picture moves by 52 - 40 = 12 and 32 - 40 = -8 samples, so a scaled macroblock is found
    // 3 to the right and 2 up in `earlier`.
    paint(bench, 52, 32);
    bench.write(lrme::references[1], reference::valid);
    bench.channel(dma::lrmeReference[1], Bench::buffer(earlier), 512);
    // The run from row 0 clears what the search before has counted, and the run from row 4 adds to
    // it.
    EXPECT_EQ(search(recon, 0, 4), 3u);
    EXPECT_EQ(search(recon, 4, 4), 7u);

    // Bin 0 starts with the 1024 - 672 = 352 samples of padding, the other bins with 0.
    std::array<std::uint32_t, 256> levels{32 * 32 - 16 * wide * high};
    for (unsigned y = 0; y < 4 * high; ++y)
        for (unsigned x = 0; x < 4 * wide; ++x)
            ++levels[bench.bytes(Bench::buffer(luma))[4 * y * 16 * wide + 4 * x]];
    for (unsigned bin = 0; bin < levels.size(); ++bin)
        EXPECT_EQ(bench.read(lrme::histogram[bin]), levels[bin]) << bin;
    // The first row and the last column have come from outside.
    EXPECT_EQ(bench.read(lrme::candidates[1][0]),
              lrme::candidateX(3) | lrme::candidateY(-2) |
                  lrme::candidateCount((wide - 1) * (high - 1)));
    // The total takes in the 12 macroblocks at the edges that found no true match; slot 0 has no
    // valid reference and counts nothing.
    EXPECT_EQ(bench.read(lrme::vectors[1]), wide * high);
    EXPECT_EQ(bench.read(lrme::vectors[0]), 0u);
}

TEST(EncoderHardware, PioDmaCopiesUntilItFailsAndGoesOnAfterACancel) {
    namespace dma = reg::piodma;
    Bench bench;
    std::uint8_t* const from = bench.bytes(Bench::buffer(output));
    std::uint8_t* const to = bench.bytes(Bench::buffer(output1));
    std::iota(from, from + 16, 1);
    const auto copy = [&](std::uint32_t at, bool is_last = false) {
        bench.write(dma::source, Bench::buffer(output) + at);
        bench.write(dma::destination, Bench::buffer(output1) + at);
        bench.write(dma::command, dma::copy | dma::length(2) | dma::last(is_last));
    };
    const auto outcome = [&] {
        bench.run_to(reg::source::piodma);
        const std::uint32_t status = bench.read(dma::interruptStatus);
        bench.write(dma::interruptStatus, status);
        return status;
    };
    bench.write(dma::interruptEnable, 0x1F);
    // The first copy succeeds and the second fails, which also stops the third.
    bench.hardware.pio_dma().fail_after(1);
    for (const std::uint32_t at : {0, 2, 4})
        copy(at);
    EXPECT_EQ(bench.read(dma::status), dma::busy(1) | dma::freeSlots(1));
    EXPECT_EQ(outcome(), dma::busError);
    copy(6, true);
    // After an error a further command comes to nothing, even the interrupt of a last one, until
    // the cancel below.
    EXPECT_EQ(outcome(), 0u);
    bench.write(dma::command, dma::cancel);
    copy(8, true);
    EXPECT_EQ(outcome(), dma::done);
    // 1 and 2 are from the first copy, 9 and 10 from the one after the cancel; the zeros between
    // them are where copies failed or were dropped.
    EXPECT_EQ(Bytes(to, to + 11), (Bytes{1, 2, 0, 0, 0, 0, 0, 0, 9, 10, 0}));

    // One command more than there are slots, with no time in between to empty one.
    for (std::size_t i = 0; i <= PioDma::slots; ++i)
        copy(0);
    EXPECT_EQ(outcome(), dma::overrun);
}

} // namespace
} // namespace chip::video
