/*
 * Lays out one block of coprocessor memory for an encoder session and moves pictures in and
 * streams out of it. The constructor first adds up all buffers as offsets and borrows the block at
 * the end. After that `describe()` tells the firmware the lasting addresses, `prepare()` fills a
 * slot and its command for each frame, and `join_slices()` puts the stream together from what was
 * written to the slot.
 */
#include "chip/host/encoder/session_memory.h"

#include "arch/round_up.h"
#include "encoder/registers.h"

#include <algorithm>

namespace chip {

SessionMemory::SessionMemory(Coprocessor& coprocessor, const SessionSettings& settings)
    : coprocessor_(coprocessor), settings_(settings) {
    // The hardware rounds sizes up to blocks of 32 samples, and of 64 for scaled pictures.
    const std::size_t columns = arch::round_up(settings.columns(), 4),
                      rows = arch::round_up(settings.rows(), 4);
    const std::size_t macroblocks = columns * rows;
    // Without a given size, 1024 bytes for each macroblock are set aside, well above the 384 of
    // its raw 4:2:0 samples.
    const std::size_t output = settings.output_size ? settings.output_size : 1024 * macroblocks;
    // A macroblock row takes 24 lines: 16 of luma and 8 of interleaved chroma. H.265 gets room for
    // one slice header per two macroblock rows, the height of a tree block. For H.264 that buffer
    // has size 0.
    for (Slot& slot : slots_)
        slot = {reserve(stride() * 24 * settings.rows()), reserve(output),
                reserve(sizeof(CODED_DATA_HDR)),
                reserve(settings.is_hevc() ? slice_header_size * rows / 2 : 0)};
    // Chroma of ten bits has a second plane for the low two.
    constexpr std::size_t chroma = 128 + 32;
    // One buffer more than the held pictures, because the new reconstruction needs a place while
    // all of them are still in use. The second pass has its own pictures, and none exist without
    // look-ahead.
    for (unsigned pass = 0; pass < (settings.look_ahead ? 2 : 1); ++pass)
        for (unsigned i = 0; i <= settings.held_pictures(); ++i)
            passes_[pass].push_back({reserve(256 * macroblocks), reserve(chroma * macroblocks),
                                     reserve(16 * macroblocks), reserve(64 * macroblocks)});

    // The total is the same for both codecs, divided among two channels or four.
    const std::size_t channels = settings.is_hevc() ? 2 : 4;
    for (std::size_t channel = 0; channel < channels; ++channel)
        for (Buffer& buffer : entropy_[channel])
            buffer = reserve(encoder_reg::dma::entropyBytesPerMacroblock * macroblocks / channels);
    for (auto& set : search_results_)
        for (Buffer& buffer : set)
            buffer = reserve(16 * macroblocks + 256);
    for (Buffer& buffer : neighbours_)
        buffer = reserve(std::max<std::size_t>({64 * macroblocks, 1024 * columns, 0x4000}));
    for (Buffer& buffer : halves_)
        buffer = reserve(settings.is_hevc() ? output : 0);
    parameter_sets_ = reserve(8192);
    // Must follow the last `reserve()`, since `size_` is final only then.
    whole_ = coprocessor.lend(size_);
}

SessionMemory::~SessionMemory() {
    // The loan may have failed, and then there is nothing to give back.
    if (whole_) coprocessor_.take_back(whole_);
}

SessionMemory::Buffer SessionMemory::reserve(std::size_t size) {
    constexpr std::size_t alignment = 512;
    const Buffer buffer{size_, size};
    // The next buffer starts on a multiple of 512, but the buffer keeps the size asked for: 700
    // bytes take up 1024 and still report 700. A size of 0 takes no room.
    size_ += arch::round_up(size, alignment);
    return buffer;
}

void SessionMemory::describe(MIREL_VIDEO_PARAMS& video) const {
    for (unsigned i = 0; i < slots; ++i) {
        video.p_apsCoded[i] = address(slots_[i].output);
        video.p_apsCodedSize[i] = slots_[i].output.size;
        video.p_apscoded_dataHeader[i] = address(slots_[i].coded_data);
    }
    // Without look-ahead the second list is empty, so its addresses are left untouched.
    for (unsigned pass = 0; pass < 2; ++pass) {
        for (unsigned i = 0; const Reconstruction& picture : passes_[pass]) {
            video.p_apsReconPictures[pass][i][0] = address(picture.luma);
            video.p_apsReconPictures[pass][i][1] = address(picture.chroma);
            video.lowResolutionPictures[pass][i] = address(picture.scaled);
            video.coLocatedBuffers[pass][i++] = address(picture.motion);
        }
    }
    for (unsigned turn = 0; turn < 2; ++turn) {
        for (unsigned i = 0; i < 8; ++i)
            video.auxiliaryBuffers[turn][i] = address(search_results_[turn][i]);
        for (unsigned channel = 0; channel < 4; ++channel) {
            video.p_apsCavlc[channel][turn] = address(entropy_[channel][turn]);
            video.p_apsCavlcSize[channel][turn] = entropy_[channel][turn].size;
        }
        video.CodedBufferAux[turn] = address(halves_[turn]);
    }
    // The third entry carries the size of the halves, not an address.
    video.CodedBufferAux[2] = halves_[0].size;
    video.p_apsSrcNbrInfo = address(neighbours_[0]);
    video.p_apsSrcNbrPixels = address(neighbours_[1]);
    video.p_apsSrcNbrData = address(neighbours_[2]);
    video.HeaderBufferAddr = address(parameter_sets_);
    video.HeaderBufferSize = parameter_sets_.size;
}

void SessionMemory::prepare(unsigned index, const VideoPicture& source, const PlannedFrame& frame,
                            uCMirelCmd& encode) const {
    const Slot& slot = slots_[index];
    write_source(slot.source, source);
    // Clears what the slot's previous frame left. `join_slices()` stops at the first slice of size
    // 0, so old entries would otherwise be read as slices of this frame.
    std::ranges::fill(bytes(slot.coded_data), 0);

    MIREL_PICMGMT_PARAMS& picture = picture_of(encode);
    picture.sourceLuma = address(slot.source);
    // Chroma begins right behind the padded luma lines, exactly where `write_source()` goes on
    // writing.
    picture.sourceChroma = picture.sourceLuma + stride() * 16 * settings_.rows();
    picture.sourceLumaStride = picture.sourceChromaStride = stride();
    picture.sOutput.index = index;
    picture.sOutput.Coded = address(slot.output);
    picture.sOutput.CodedDataHeader = address(slot.coded_data);
    // Frames with even and odd numbers use different sets, so neighbours don't overwrite each
    // other's results.
    for (unsigned i = 0; i < 8; ++i)
        picture.lowResolutionResults[i] = address(search_results_[frame.number % 2][i]);
    if (settings_.rate_control == MIREL_RC_OFF) name_references(frame, picture);

    // H.264 slots have no header buffer, so the count is 0 and the H.265 part of the command isn't
    // touched.
    const std::size_t headers = slot.slice_headers.size / slice_header_size;
    for (std::size_t i = 0; i < std::min<std::size_t>(headers, CODED_DATA_HDR::kMaxSlices); ++i)
        encode.hevcEncode.slice.header_addresses[i] =
            address(slot.slice_headers) + i * slice_header_size;
}

// The last column and line are repeated up to whole macroblocks.
void SessionMemory::write_source(const Buffer& source, const VideoPicture& picture) const {
    std::uint8_t* out = bytes(source).data();
    // `out` runs on through both loops, so after 16 lines for each row it stands at the start of
    // chroma.
    for (unsigned y = 0; y < 16 * settings_.rows(); ++y, out += stride()) {
        const auto line = picture.line(0, std::min(y, picture.height - 1));
        std::fill(std::ranges::copy(line, out).out, out + stride(), line.back());
    }
    for (unsigned y = 0; y < 8 * settings_.rows(); ++y, out += stride())
        for (const unsigned plane : {1, 2}) {
            const auto line = picture.line(plane, std::min(y, picture.height / 2 - 1));
            // Cb goes to the even bytes and Cr to the odd ones: for x = 5 these are bytes 10 and
            // 11.
            for (std::size_t x = 0; x < stride() / 2; ++x)
                out[2 * x + plane - 1] = line[std::min(x, line.size() - 1)];
        }
}

void SessionMemory::name_references(const PlannedFrame& frame,
                                    MIREL_PICMGMT_PARAMS& picture) const {
    // Without rate control frames have a single pass, so the first list serves. `FrameOrder` picks
    // buffer numbers from 0 to `held_pictures()`, which this list covers.
    const std::vector<Reconstruction>& buffers = passes_[0];
    picture.reconstructedLumaMsb = address(buffers[frame.buffer].luma);
    picture.reconstructedChromaMsb = address(buffers[frame.buffer].chroma);
    picture.reconstructedLowResolution = address(buffers[frame.buffer].scaled);
    picture.coLocatedBuffer = address(buffers[frame.buffer].motion);
    for (const unsigned list : {0, 1}) {
        PICMGMT_REFERENCE_LIST& named = list == 0 ? picture.l0 : picture.l1;
        for (unsigned i = 0;
             const PlannedFrame::Reference& reference : list == 0 ? frame.l0 : frame.l1) {
            named.lumaMsb[i] = address(buffers[reference.buffer].luma);
            named.chromaMsb[i] = address(buffers[reference.buffer].chroma);
            named.lowResolution[i] = address(buffers[reference.buffer].scaled);
            // Keeps the order count modulo 16, so 18 becomes 2. The index moves on in this last
            // use, after the three addresses have used it.
            picture.referencePositions[list][i++] = reference.order % 16;
        }
    }
}

const CODED_DATA_HDR& SessionMemory::coded_data(unsigned slot) const {
    // A view into the lent memory, not a copy: the next `prepare()` for this slot clears it.
    return *reinterpret_cast<const CODED_DATA_HDR*>(bytes(slots_[slot].coded_data).data());
}

// Copies the slices of a slot into one stream, for H.265 each behind its separately stored header.
// An empty result means that the table didn't fit the buffers.
std::vector<std::uint8_t> SessionMemory::join_slices(unsigned slot) const {
    const CODED_DATA_HDR& table = coded_data(slot);
    const std::span<const std::uint8_t> headers = bytes(slots_[slot].slice_headers);
    std::span<const std::uint8_t> data = bytes(slots_[slot].output);
    std::vector<std::uint8_t> joined;
    const auto append = [&](std::span<const std::uint8_t> part) {
        joined.insert(joined.end(), part.begin(), part.end());
    };
    for (const CODED_DATA_SLICE& slice : table.slices) {
        if (slice.size == 0) break;
        // The sizes come from the coprocessor's memory, so they are compared with what is left
        // before `first()` and `subspan()` rely on them.
        if (slice.size > data.size() || slice.bytesToRemove > slice.size) return {};
        if (settings_.is_hevc()) {
            const std::size_t at = slice.headerAddress - address(slots_[slot].slice_headers);
            if (at + slice.headerSize > headers.size()) return {};
            append(headers.subspan(at, slice.headerSize));
        }
        // The bytes to remove lie at the slice's end and still take up room in the output. With a
        // size of 1000 and 3 to remove, 997 are copied and the next slice starts at 1000.
        append(data.first(slice.size - slice.bytesToRemove));
        data = data.subspan(slice.size);
    }
    // Two zero bytes pad a CABAC stream, and the 3 keeps them from being mistaken for a start
    // code.
    constexpr std::uint8_t zero_word[] = {0, 0, 3};
    // The rest of the output buffer bounds the count, so a wild value can't make the stream grow
    // without end.
    for (std::size_t i = 0; i < std::min<std::size_t>(table.cabacZeroWords, data.size()); ++i)
        append(zero_word);
    return joined;
}

} // namespace chip
