#include "camera/filters/DCN/test_values.h"

#include "arch/tag.h"
#include "camera/common/CDebugUtility.h"
#include "pellum/check.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::size_t longest_file = 1024, longest_line = 255, most_lines = 15;

enum class Section { FD, ATTENTION, GLASS, ANGLE, LANDMARK, OCCLUSION, other, none };
constexpr const char* keywords[] = {"FD", "ATTENTION", "GLASS", "ANGLE", "LANDMARK", "OCCLUSION"};

/// Up to the first line that is too long.
class Lines {
  public:
    explicit Lines(std::string_view text) : rest_(text) {}

    /// False: there are no more.
    bool Next() {
        do {
            if (rest_.empty() || !isSound) return false;
            const std::size_t end = std::min(rest_.find('\n'), rest_.size());
            line = rest_.substr(0, end);
            rest_.remove_prefix(std::min(end + 1, rest_.size()));
            isSound = line.size() <= longest_line;
        } while (line.empty());
        return isSound;
    }
    bool IsHeader() const { return line.starts_with("//"); }
    Section Header() const {
        const std::string_view keyword = line.substr(std::min<std::size_t>(3, line.size()));
        const auto found =
            std::ranges::find_if(keywords, [&](const char* it) { return keyword.starts_with(it); });
        return Section(found - std::begin(keywords));
    }

    std::string_view line;
    bool isSound = true;

  private:
    std::string_view rest_;
};

/// What is no number is 0.
float number_in(std::string_view word) {
    const bool isNegative = word.starts_with('-');
    if (isNegative) word.remove_prefix(1);
    double value = 0, unit = 0; // of the next digit behind the point
    for (const char it : word) {
        if (it == '.' && unit == 0) {
            unit = 0.1;
        } else if (it < '0' || it > '9') {
            break;
        } else if (unit == 0) {
            value = 10 * value + (it - '0');
        } else {
            value += unit * (it - '0');
            unit /= 10;
        }
    }
    return static_cast<float>(isNegative ? -value : value);
}

/// Fewer than are wanted: false, and nothing has changed.
template <std::size_t count>
bool read_numbers(std::string_view line, float (&to)[count]) {
    float values[count] = {};
    for (float& value : values) {
        if (line.empty()) {
            CLogger::Debug("MSG: ", "parse", 0, "ERROR\n");
            return false;
        }
        const std::size_t end = std::min(line.find(' '), line.size());
        value = number_in(line.substr(0, end));
        CLogger::Debug("MSG: ", "parse", 0, " %f", double{value});
        line.remove_prefix(std::min(end + 1, line.size()));
    }
    std::ranges::copy(values, to);
    return true;
}

bool parse_fd(std::string_view line, sCIspFwDetectorBoundingBox& box,
              eCIspFwDetectorFaceOrientation& orientation) {
    float values[5];
    if (!read_numbers(line, values)) return false;
    const auto whole = [&](int i) { return std::trunc(values[i]); };
    box = {1, whole(0), whole(1), whole(2), whole(3), values[4]};
    orientation = CISP_FW_DETECTOR_FACE_ORIENTATION_UP;
    return true;
}

bool parse_score(std::string_view line, std::uint8_t& has, float& score) {
    float values[1];
    if (!read_numbers(line, values)) return false;
    has = 1;
    score = values[0];
    return true;
}

/// `lines` has at least one.
bool parse(Section section, std::span<const std::string_view> lines, sCIspFwDetectorADResult& to) {
    if (section < Section::other)
        CLogger::Debug("MSG: ", "parse", 0, "%s", keywords[static_cast<std::size_t>(section)]);
    switch (section) {
    case Section::ATTENTION:
        return parse_score(lines[0], to.hasAttn, to.attnScore);
    case Section::GLASS:
        return parse_score(lines[0], to.hasGlasses, to.glassesScore);
    case Section::ANGLE:
        return read_numbers(lines[0], to.angles);
    case Section::LANDMARK:
        if (lines.size() < std::size(to.landmarks.points)) return false;
        for (std::size_t i = 0; auto& point : to.landmarks.points) {
            float values[3];
            if (!read_numbers(lines[i++], values)) return false;
            point = {values[0], values[1], values[2]};
        }
        return true;
    case Section::OCCLUSION:
        if (!read_numbers(lines[0], to.occlusionValues)) return false;
        to.hasOcclusion = 1;
        return true;
    default: // a face isn't among them
        return true;
    }
}

/// The file's text goes to `read`. False: there is none that fits.
template <typename Results>
bool read_file(bool (*read)(std::string_view, Results&), Results& results) {
    constexpr char name[] = "fdad_test_values.txt";
    CDebugUtility* const pDbg = CDebugUtility::instance;
    unsigned long size = 0;
    if (pDbg == nullptr || !pDbg->getFileSize(name, sizeof(name), size) || size == 0) return false;
    if (size > longest_file) {
        PELLUM_ERROR(pDbg->DbgLevelGet(), "%s is longer than %zu bytes", name, longest_file);
        return false;
    }
    void* const text = CSharedMemory::Malloc(longest_file, arch::tag("MISC"));
    if (text == nullptr) return false;
    const bool found = pDbg->loadDataFile(name, sizeof(name), text, size) &&
                       read({static_cast<const char*>(text), size}, results);
    CSharedMemory::Free(text);
    return found;
}

} // namespace

bool test_values::read_face(std::string_view text, sCIspFwDetectorFace& face) {
    bool isOpen = false;
    for (Lines it(text); it.Next();) {
        if (!it.IsHeader()) {
            if (isOpen) return parse_fd(it.line, face.boundingBox, face.orientation);
        } else if (isOpen) {
            return false;
        } else {
            isOpen = it.Header() == Section::FD;
        }
    }
    return false;
}

bool test_values::read_attention(std::string_view text, sCIspFwDetectorADResults& results) {
    std::string_view lines[most_lines];
    std::size_t count = 0;
    Section section = Section::none;
    const auto close = [&] {
        return count == 0 || parse(section, {lines, count}, results.results[0]);
    };
    Lines it(text);
    while (it.Next()) {
        if (it.IsHeader()) {
            if (!close()) return false;
            section = it.Header();
            count = 0;
        } else if (section == Section::none || count == most_lines) {
            return false;
        } else if (section != Section::other) {
            lines[count++] = it.line;
        }
    }
    return it.isSound && close();
}

bool getDummyFDResult(sCIspFwDetectorFace& face) { return read_file(test_values::read_face, face); }
bool getDummyADResult(sCIspFwDetectorADResults& results) {
    return read_file(test_values::read_attention, results);
}
