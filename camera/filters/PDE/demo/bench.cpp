// ./bench depth: the same frame over and over, and a reference for each. The host counts.

#include "camera/drivers/PDE/reference_container.h"
#include "camera/filters/IC/demo/script.h"
#include "camera/filters/PDE/demo/bench_marks.h"
#include "camera/filters/PDE/demo/depth_maps.h"
#include "camera/filters/PDE/demo/rear_pairs.h"

#include "arch/mmio.h"

namespace {

// A false starts the count and a true ends it. Each operation has 4 bytes of its own, so
// decoded_reference, which is 2, writes 8 bytes past the start.
void mark(DepthOperation operation, bool ends) {
    arch::write32(depth_marks_address + 4 * operation, ends);
}

} // namespace

bool raw_script(CImageCaptureWrapper&) {
    // A row of 1104 pixels at two bytes takes 2208 bytes, and the next multiple of 64 is 2240.
    constexpr std::size_t alignment = 64, stride = 2240, image_size = stride * infrared_height;
    constexpr std::size_t metadata_size = sizeof(sMetaData), unpacked_size = 797'696;
    auto& images = *new (std::nothrow)
                       CBufferPoolStatic("Images", nullptr, 1, 1, &image_size, &alignment, &stride);
    auto& records =
        *new (std::nothrow) CBufferPoolStatic("Records", nullptr, 1, 1, &metadata_size, &alignment);
    // Both buffers are held until the function returns, so every round posts the same frame.
    const HeldBuffer image = HeldBuffer::From(&images), record = HeldBuffer::From(&records);
    auto& meta = *record.as<sMetaData>() = {};
    meta.format.pixelFormat = FE_PIXEL_FORMAT_RAW10;
    meta.format.packType = FE_PIXEL_UNPACKED;
    meta.ae.irMarker = -1;
    meta.ae.bracketMode = 255;
    meta.projector.evaluation = 1;
    meta.projector.temperature = 25;

    auto& maps = *new (std::nothrow) DepthMaps;
    if (!maps.load({chip::calibration::sparse_references})) return false;
    constexpr int first = 3; // they make the registers
    // With 3 rounds ahead and 20 to count, i runs to 22. The mark at i == 3 has to come before
    // that round's work, since the host divides by exactly 20.
    for (int i = 0; i < first + depth_rounds; ++i) {
        if (i == first) mark(measured_frame, false);
        if (!maps.measure(image.get(), record.get(), {})) return false;
    }
    mark(measured_frame, true);

    auto& pairs = *new (std::nothrow) RearPairs(maps.filter);
    if (!pairs.request()) return false;
    for (int i = 0; i < first + depth_rounds; ++i) {
        if (i == first) mark(measured_pair, false);
        if (!pairs.measure()) return false;
    }
    mark(measured_pair, true);

    // The file is asked for anew and has to be there before the mark; otherwise the wait for the
    // host would count as unpacking.
    const sCIspDataFile file = DepthMaps::from_factory(chip::calibration::sparse_references);
    const auto* const packed =
        static_cast<const std::byte*>(pellum::board.pointer_to(file.address));
    void* const target = CSharedMemory::Malloc(unpacked_size, arch::tag("FILE"));
    mark(decoded_reference, false);
    const int size = DecodeLZ4(packed, file.size - 20, target, unpacked_size);
    mark(decoded_reference, true);
    // A size of zero fails just as a negative one does.
    return size > 0;
}
