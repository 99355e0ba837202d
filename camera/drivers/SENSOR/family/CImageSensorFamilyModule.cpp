// The module's memory, and what all modules keep in it: serial number, lens shading and defects.

#include "camera/common/SysUtil.h"
#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"

#include <algorithm>
#include <numeric>

using imx::nvm_page_size;

// True if the range has to be read from the sensor, because data loaded from outside does not
// cover it. The sum is taken in 64 bits, so a large offset cannot wrap round to a small end and
// pass the check.
bool CImageSensorFamily::NvmIsInSensor(unsigned int offset, unsigned int size) const {
    PELLUM_CHECK_TEXT(PRE, "(offset + size) <= nvmDataSize",
                      std::uint64_t{offset} + size <= nvmDataSize_);
    return !IsExternalNVMDataLoaded(offset, size);
}

// The page number must be in place before the start register is set. With plain paging that one
// write is enough; otherwise the page is started and the status register polled for 1, so that
// NvmRead fetches no bytes before then.
bool CImageSensorFamily::NvmPageSelect(unsigned int page, Paging paging) {
    const unsigned start = chip_.nvmBase, status = start + 1, number = start + 2;
    if (Send({{number, page}}) != SMB_OK) return false;
    return paging == Paging::plain ||
           (Send({{start, 1}}) == SMB_OK && Poll({static_cast<std::uint16_t>(status)}, 1));
}

bool CImageSensorFamily::NvmRead(unsigned int offset, unsigned int size, Paging paging) {
    // Only whole pages from offset 0 are read a page at a time, the rest in pieces of up to 4
    // bytes. Offset 2 with size 10 gives pieces of 4, 4 and 2 if no page ends between them. Size 0
    // reads nothing and succeeds.
    const unsigned longest = offset == 0 && size % nvm_page_size == 0 ? nvm_page_size : 4;
    const unsigned end = offset + size;
    for (unsigned at = offset, length = 0; at < end; at += length) {
        const unsigned within = at % nvm_page_size;
        length = std::min({longest, nvm_page_size - within, end - at});
        // The first piece selects its page, and so does each later one that begins a page. The
        // pieces between rely on the page still being selected, which holds because no piece
        // crosses the end of a page.
        const bool selected =
            (at != offset && within != 0) || NvmPageSelect(at / nvm_page_size, paging);
        // What was read before stays if this read fails.
        std::uint8_t bytes[nvm_page_size];
        // Read fills its target with zeros when it fails, so it gets a local buffer and not
        // nvmData_ itself. Pieces copied in earlier rounds stay in nvmData_.
        if (!selected || !Read(chip_.nvmBase + 4 + within, {bytes, length})) {
            PELLUM_ERROR(debugLevel_, "%s: bad NVM", NameGet());
            return false;
        }
        std::copy_n(bytes, length, nvmData_ + at);
    }
    return true;
}

int CImageSensorFamily::SerialNumberRead(std::size_t at) {
    auto& text = moduleInfo_->SerialNumberString;
    return Base34SNString(nvmData_ + at, text, sizeof(text)) ? 0 : 1;
}

/// The plant has three characters; then come the year, two for the week, and the day.
void CImageSensorFamily::BuildDateFromSerialNumber() {
    sCImageSensorModuleInfo& info = *moduleInfo_;
    // The low four bits of an ASCII digit are its value, so "XYZ4127" gives year 4, week 12 and
    // day 7. The serial number must have been read before.
    const auto digit = [&](int place) { return info.SerialNumberString[place] & 0x0F; };
    info.BuildYear = digit(3);
    info.BuildWeek = 10 * digit(4) + digit(5);
    info.BuildDay = digit(6);
}

// --- lens shading --------------------------------------------------------------------------------

void CImageSensorFamily::PerModuleLSCInfoGet(unsigned char* numXGrid, unsigned char* numYGrid,
                                             unsigned short* numBytes) {
    CImageSensor::PerModuleLSCInfoGet(numXGrid, numYGrid, numBytes);
    *numXGrid = Shading().columns;
    *numYGrid = Shading().rows;
    *numBytes = Shading().bytes();
}

void CImageSensorFamily::PerModuleLSCGet(unsigned char* valid, unsigned char* lsc, float* xs,
                                         float* ys) {
    CImageSensor::PerModuleLSCGet(valid, lsc, xs, ys);
    // ShadingRead comes first in the condition below, so it is called even if the memory was not
    // read; the table then just counts as not valid.
    const imx::ShadingGrid& grid = Shading();
    *valid = ShadingRead({lsc, grid.bytes()}) && nvmWasRead_;
    if (grid.xs.empty()) {
        PerModuleComputeUniformLSCGridPos(grid.columns, grid.rows, 0.01f, 0.99f, 0.01f, 0.99f, xs,
                                          ys);
    } else if (xs != nullptr && ys != nullptr) {
        std::ranges::copy(grid.xs, xs);
        std::ranges::copy(grid.ys, ys);
    }
}

bool CImageSensorFamily::ShadingBlockRead(std::size_t at, bool headerCounts,
                                          std::span<std::uint8_t> grid) const {
    // A block is three header bytes, the grid and one checksum byte, and must lie wholly within
    // the memory. The grid is copied out even if the block turns out invalid, so callers must heed
    // the result.
    constexpr std::size_t header = 3;
    constexpr unsigned present = 0b11;
    const auto block = Nvm().span().subspan(at, header + grid.size() + 1);
    std::ranges::copy(block.subspan(header, grid.size()), grid.begin());
    // The checksum byte is part of the sum and brings it to a multiple of 256: contents that add
    // up to 0x1F0 need 0x10. Some modules count the header in, others do not.
    const auto summed = block.subspan(headerCounts ? 0 : header);
    return (block[0] & present) == present &&
           std::accumulate(summed.begin(), summed.end(), 0) % 256 == 0;
}

// --- defects -------------------------------------------------------------------------------------

void CImageSensorFamily::StaticDefectTableGet(unsigned int configNum,
                                              sCImageSensorStaticDefecTableInfo* table,
                                              unsigned int* count,
                                              sCIspStaticDPCData* defects) const {
    PELLUM_CHECK_TEXT(PRE, "configNum < configTot", configNum < configTot_);
    const auto rows = Modes().readout;
    if (table != nullptr) *table = {};
    // A mode without a readout row cannot have its defects mapped; it reports 0 of them and leaves
    // the table cleared.
    const unsigned int found =
        configNum < rows.size()
            ? defects_.MapTo(*ConfigGet(configNum), rows[configNum], table, defects)
            : 0;
    if (count != nullptr) *count = found;
    if (table != nullptr)
        PELLUM_MESSAGE(debugLevel_, "%s: defect table %p, count %d, size %zu\n", NameGet(),
                       table->table, table->count, table->size);
}
