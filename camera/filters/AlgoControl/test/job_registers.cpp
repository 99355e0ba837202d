/*
 * Collects into a map, by offset, the registers, table sums and channel settings that an ISP job
 * reads. note_registers lets note_section add what belongs to each section of the job; the forget
 * functions then take out what a further switch leaves unread. They must run last, since noting a
 * section afterwards would put their entries back. Switches are read from the job's bank and not
 * from the map, so erasing one entry does not alter a later decision. The map is not cleared, so
 * calls for several jobs add up.
 */
#include "camera/filters/AlgoControl/test/job_registers.h"

#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/blocks/demosaic.h"
#include "camera/IspEngine/registers/blocks/noise.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/IspEngine/registers/channel.h"

namespace camera::test {
namespace {

/// A stage begins with the switch that bypasses it, and then none of its other registers is read.
bool is_bypassed(const chip::isp::Bank& bank, std::uint32_t stage) {
    const bool bit = bank.read(stage) & 1;
    // A stage that begins with a table has no switch and counts as running. Elsewhere a set bit
    // means bypassed, but the high pass begins with an on switch, so its sense is turned: bit 1
    // gives 1 != 1, not bypassed.
    return isp::map.table_at(stage) < 0 && bit != (stage == isp::colour::high_pass::on.offset);
}
bool is_read(const chip::isp::Bank& bank, int table) {
    namespace tone = isp::colour::tone;
    namespace contrast = isp::colour::contrast;
    namespace band_noise = isp::demosaic::band_noise;
    namespace highlights = isp::bayer::highlights;
    // These tables depend on the switch named here, besides the test of their stage in
    // note_section. The highlights are matched by a range, so their ids must stay next to each
    // other.
    return table == tone::global_curve_table              ? get(bank, tone::global_curve_on)
           : table == tone::compensation_table            ? get(bank, tone::local_curves_on)
           : table == contrast::table                     ? !get(bank, contrast::bypass)
           : table == band_noise::inverse_deviation_table ? !get(bank, band_noise::bypass)
           : table >= highlights::mix_clip_table && table <= highlights::band_pass_table
               ? !get(bank, highlights::bypass)
               : true;
}

// Takes out the entries from first up to, but not including, end. Neither needs to be in the map.
void forget(Registers& found, std::uint32_t first, std::uint32_t end) {
    found.erase(found.lower_bound(first), found.lower_bound(end));
}

/// Those of the references lie before the temporal filter's stage.
void forget_formats(const chip::isp::Bank& bank, Registers& found) {
    // The end is excluded, so 4 is added to take the last chroma reference's register along.
    if (get(bank, isp::noise::temporal::bypass))
        forget(found, isp::noise::luma_references[0].bits.offset,
               isp::noise::chroma_references[1].bits.offset + 4);
}

void forget_halves(const chip::isp::Bank& bank, Registers& found) {
    namespace scaler = isp::raw_scaler;
    if (get(bank, scaler::merge_control) == scaler::merge_off)
        forget(found, scaler::merge_columns.x.offset, scaler::critical_path.last);
}

/// Defects share a stage with the three parts of the focus pixels' correction.
void forget_pixel_corrections(const chip::isp::Bank& bank, Registers& found, int unit) {
    namespace scaler = isp::raw_scaler;
    namespace parts = scaler::focus_pixels;
    // Either of the two low bits keeps the collection: 1, 2 and 3 do, while 4 & 3 is 0 and drops
    // it.
    constexpr std::uint32_t collects = 3;
    const std::uint32_t base = scaler::bases[unit];
    // Clears one field and keeps the register's other bits, which may belong to a part that still
    // runs. It uses find because indexing would add a register that was never noted.
    const auto drop = [&](auto field) {
        const auto it = found.find(base + field.offset);
        if (it != found.end()) it->second &= ~field.mask();
    };
    const auto drop_rows = [&](isp::Field<> first, std::uint32_t end) {
        forget(found, base + first.offset, base + end);
    };
    if (!get(bank, scaler::defects::correction_on.in(base))) {
        drop(scaler::defects::modes), drop(scaler::defects::more_modes);
        drop(scaler::defects::output_bytes);
        drop_rows(scaler::defects::values, scaler::defects::counts.offset);
        // Relies on the unit's curve tables having consecutive ids that end just before its
        // crosstalk table.
        for (int table = scaler::defects::curve_table(unit, 0);
             table < parts::crosstalk_table(unit); ++table)
            found.erase(isp::map.tables[table].port);
    }
    if (!get(bank, parts::crosstalk_on.in(base))) {
        drop(parts::crosstalk_modes);
        drop_rows(parts::crosstalk_shift, parts::kernels.offset);
        drop_rows(parts::crosstalk_grid, parts::limit.offset);
        found.erase(isp::map.tables[parts::crosstalk_table(unit)].port);
    }
    if (!get(bank, parts::correction_on.in(base))) {
        for (const auto field : {parts::correction_modes, parts::neighbour_modes,
                                 parts::kernel_modes, parts::neighbour_mask, parts::binned_modes})
            drop(field);
        drop(parts::mix_mode), drop(parts::limit_mode);
        drop_rows(parts::kernels, parts::crosstalk_grid.offset);
        drop_rows(parts::limit, parts::collection_settings.offset);
        found.erase(isp::map.tables[parts::threshold_table(unit)].port);
    }
    if ((get(bank, parts::collection.in(base)) & collects) == 0) {
        drop(parts::collection);
        drop_rows(parts::collection_settings, scaler::horizontal::bypass.offset);
        found.erase(isp::map.tables[parts::noise_table(unit)].port);
    }
}

/// The mix of the merge has its registers and its tables behind those of the fine band's gain.
void forget_mix(const chip::isp::Bank& bank, Registers& found) {
    namespace merge = isp::colour::merge;
    if (!get(bank, merge::bypass)) return;
    forget(found, merge::first_offset.offset, isp::colour::sharpening::bypass.offset);
    found.erase(isp::map.tables[merge::window.table].port);
    found.erase(isp::map.tables[merge::mix_table].port);
}

/// Only frames with recovered highlights have these tables read.
void forget_fixed_tables(const chip::isp::Bank& bank, Registers& found) {
    namespace demosaic = isp::bayer::highlight_demosaic;
    constexpr std::uint32_t tables_on = 8;
    const auto stage = found.find(demosaic::bypass.offset);
    // The stage is missing if no section noted it, and then there is no entry to write through.
    // Options of 8 keep the tables, options of 7 drop them.
    if (stage == found.end() || get(bank, demosaic::options) & tables_on) return;
    stage->second &= ~demosaic::table_options.mask();
    forget(found, demosaic::fixed_tables.offset, demosaic::first_curve.offset);
}

/// All but where its memory lies.
void note_channel(const chip::isp::Job& job, const isp::Channel& channel, Registers& found) {
    const isp::dma::Layout* const layout = isp::dma::layout_of(channel);
    if (layout == nullptr && channel.bytes != isp::dma::linear_bytes) return;
    const std::uint32_t address = layout != nullptr ? layout->format + isp::dma::address.offset
                                                    : isp::dma::linear_address.offset;
    const bool on = job.is_enabled(channel.id);
    // The first word is noted as 1 or 0 for enabled or not, in place of its raw value. A channel
    // that is off adds no more than this 0.
    found[channel.offset] = on;
    for (std::uint32_t at = 4; on && at < channel.bytes; at += 4)
        if (at != address) found[channel.offset + at] = job.bank.read(channel.offset + at);
}

void note_section(const chip::isp::Job& job, const isp::SectionInfo& section, Registers& found) {
    for (const std::uint16_t id : section.segments) {
        const auto& [stage, owner, isDma] = isp::map.segments[id];
        const bool bypassed = is_bypassed(job.bank, stage.first);
        // A bypassed stage adds this single 1. For a running one the loop below starts at the same
        // offset and puts the real value over the 0, unless a table begins there.
        if (!isDma) found[stage.first] = bypassed;
        for (std::uint32_t at = stage.first; !isDma && !bypassed && at <= stage.last; at += 4)
            if (isp::map.table_at(at) < 0) found[at] = job.bank.read(at);
    }
    for (const isp::Range& results : section.results)
        std::erase_if(found, [&](const auto& it) { return results.contains(it.first); });
    for (const std::uint8_t id : section.tables) {
        const isp::TableInfo& table = isp::map.tables[id];
        if (table.isResult || !is_read(job.bank, id) ||
            is_bypassed(job.bank, isp::map.segments[table.segment].range.first))
            continue;
        // The factor makes the sum depend on the order of the entries: 1, 2 gives 33 and 2, 1
        // gives 63. It wraps modulo 2^32, and the components run on in one sum.
        std::uint32_t sum = 0;
        for (std::uint32_t component = 0; component < table.compNbr; ++component)
            for (const std::uint32_t value : job.bank.table(id, component))
                sum = 31 * sum + value;
        found[table.port] = sum;
    }
    for (const std::uint8_t id : section.channels)
        note_channel(job, isp::map.channels[id], found);
}

} // namespace

void note_registers(const chip::isp::Job& job, Registers& found) {
    for (std::size_t id = 0; id < job.sections.size(); ++id)
        if (job.sections[id]) note_section(job, isp::map.sections[id], found);
    for (const int unit : {0, 1})
        forget_pixel_corrections(job.bank, found, unit);
    forget_halves(job.bank, found);
    forget_formats(job.bank, found);
    forget_mix(job.bank, found);
    forget_fixed_tables(job.bank, found);
}

} // namespace camera::test
