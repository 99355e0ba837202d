/*
 * Runs ffmpeg as a child process to check, dissect or make H.264 and H.265 streams, and converts
 * between streams, NAL units and texts of bits. Each call that needs ffmpeg gets a temporary
 * folder: the stream goes in as a file, and results and messages come back as files for the
 * parsers. A nonzero exit status throws a Complaint; the functions that decode search the messages
 * too.
 */
#include "encoder/test/judge.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>

namespace judge {
namespace {

namespace fs = std::filesystem;

/// A folder for one run's files.
class Scratch {
  public:
    // mkdtemp overwrites the six X in place, so it needs a string that can be changed.
    Scratch() {
        std::string name = (fs::temp_directory_path() / "judge.XXXXXX").string();
        if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
        folder = name;
    }
    // Runs during a throw as well, so a Complaint carries the messages as text: their file is gone
    // by then.
    ~Scratch() { fs::remove_all(folder); }
    Scratch(const Scratch&) = delete;
    Scratch& operator=(const Scratch&) = delete;

    std::string path(const char* name) const { return (folder / name).string(); }

    void write(const char* name, const Bytes& bytes) const {
        std::ofstream file(path(name), std::ios::binary);
        file.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    }

    std::string read(const char* name) const {
        std::ifstream file(path(name), std::ios::binary);
        std::ostringstream contents;
        contents << file.rdbuf();
        return contents.str();
    }

    /// What ffmpeg said beyond information, which is long.
    std::string complaints() const {
        std::string text;
        std::istringstream messages(read("messages"));
        for (std::string line; std::getline(messages, line);)
            if (line.find("[info] ") == std::string::npos) text += line + "\n";
        return text;
    }

    /// Runs ffmpeg with its messages in the file "messages".
    void ffmpeg(const std::string& arguments) const {
        // A shell splits this line, so arguments must come quoted where needed. Later options
        // override these, as -threads 2 does in samples.
        const std::string command =
            "ffmpeg -nostdin -hide_banner -nostats -threads 1 -filter_threads 1 " + arguments +
            " 2>" + path("messages");
        if (std::system(command.c_str()) == 0) return;
        throw Complaint("ffmpeg " + arguments + "\n" + complaints());
    }

  private:
    fs::path folder;
};

const char* format(Codec codec) { return codec == Codec::H264 ? "h264" : "hevc"; }

/// "158         vps_max_layer_id                 000000 = 0"
bool parse(const std::string& line, Element& element) {
    std::istringstream words(line);
    std::string equals;
    // A title such as "Slice Header" fails at its first word, which isn't a number. Bits stay text
    // because their length counts, leading zeros included.
    return bool(words >> element.position >> element.name >> element.bits >> equals >>
                element.value) &&
           equals == "=";
}

std::vector<Unit> readTrace(const std::string& text) {
    std::vector<Unit> units;
    std::istringstream messages(text);
    std::string title;
    bool inPacket = false; // what comes before repeats the parameter sets
    for (std::string line; std::getline(messages, line);) {
        if (!line.starts_with("[trace_headers")) continue;
        line.erase(0, line.find("[info] ") + 7);
        Element element;
        if (line.starts_with("Packet:"))
            inPacket = true;
        else if (!inPacket)
            continue;
        else if (!parse(line, element))
            title = line;
        else {
            // Parts of a unit have titles too; a unit begins with its header.
            if (element.position == 0) units.push_back({title, {}});
            // Relies on the first element in a packet being at position 0, which has just opened a
            // unit.
            units.back().elements.push_back(element);
        }
    }
    return units;
}

// The hash is the last column: "0, 0, 0, 1, 6144, 5d41" gives "5d41".
std::vector<std::string> readHashes(const std::string& text) {
    std::vector<std::string> hashes;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);)
        if (!line.starts_with('#')) hashes.push_back(line.substr(line.rfind(' ') + 1));
    return hashes;
}

} // namespace

bool Unit::has(std::string_view name) const {
    return std::ranges::find(elements, name, &Element::name) != elements.end();
}

// The first element of that name counts. By default an absent one looks like a 0; has tells them
// apart.
std::int64_t Unit::value(std::string_view name, std::int64_t otherwise) const {
    const auto found = std::ranges::find(elements, name, &Element::name);
    return found == elements.end() ? otherwise : found->value;
}

std::size_t Unit::bits() const {
    return elements.empty() ? 0 : elements.back().position + elements.back().bits.size();
}

Report inspect(Codec codec, const Bytes& stream) {
    const Scratch scratch;
    scratch.write("stream", stream);
    // One run, two outputs: the copied stream is traced and discarded, the decoded pictures are
    // hashed. The trace is logged as information, and readTrace needs the tag that level+ adds.
    scratch.ffmpeg("-loglevel level+info -xerror -err_detect explode -f " +
                   std::string(format(codec)) + " -i " + scratch.path("stream") +
                   " -c copy -bsf:v trace_headers -f null - -f framemd5 " + scratch.path("hashes"));
    const std::string messages = scratch.read("messages");
    // The trace itself fills the messages, so the error tag decides here, not emptiness as in
    // pictures.
    if (messages.find("[error] ") != std::string::npos) throw Complaint(scratch.complaints());
    return {readTrace(messages), readHashes(scratch.read("hashes"))};
}

std::vector<Unit> trace(Codec codec, const Bytes& stream) {
    const Scratch scratch;
    scratch.write("stream", stream);
    scratch.ffmpeg("-loglevel level+info -xerror -f " + std::string(format(codec)) + " -i " +
                   scratch.path("stream") + " -c copy -bsf:v trace_headers -f null -");
    return readTrace(scratch.read("messages"));
}

std::vector<std::string> pictures(Codec codec, const Bytes& stream) {
    const Scratch scratch;
    scratch.write("stream", stream);
    scratch.ffmpeg("-loglevel error -xerror -err_detect explode -f " + std::string(format(codec)) +
                   " -i " + scratch.path("stream") + " -f framemd5 " + scratch.path("hashes"));
    if (const std::string messages = scratch.read("messages"); !messages.empty())
        throw Complaint(messages);
    return readHashes(scratch.read("hashes"));
}

Bytes samples(Codec codec, const Bytes& stream, bool inWavefronts) {
    const Scratch scratch;
    scratch.write("stream", stream);
    // Slice threads make the H.265 decoder use the entry points. Passthrough keeps frames from
    // being doubled or dropped to suit timestamps.
    scratch.ffmpeg(std::string(inWavefronts ? "-threads 2 -thread_type slice " : "") +
                   "-loglevel error -xerror -err_detect explode -f " + format(codec) + " -i " +
                   scratch.path("stream") + " -fps_mode passthrough -f rawvideo " +
                   scratch.path("samples"));
    if (const std::string messages = scratch.read("messages"); !messages.empty())
        throw Complaint(messages);
    const std::string decoded = scratch.read("samples");
    return {decoded.begin(), decoded.end()};
}

Bytes encode(Codec codec, std::string_view source, int frames, std::string_view options) {
    const Scratch scratch;
    const bool h264 = codec == Codec::H264;
    std::ostringstream arguments;
    // The options continue the encoder's list behind its last colon, as in keyint=1:bframes=0.
    // Fixed thread counts keep the stream from depending on the machine's cores.
    arguments
        << "-loglevel error -f lavfi -i '" << source << "' -frames:v " << frames
        << (h264 ? " -c:v libx264 -x264-params threads=1:"
                 : " -c:v libx265 -x265-params log-level=error:pools=1:frame-threads=1:info=0:")
        << options << " -f " << format(codec) << ' ' << scratch.path("stream");
    scratch.ffmpeg(arguments.str());
    const std::string stream = scratch.read("stream");
    return {stream.begin(), stream.end()};
}

std::vector<Bytes> split(const Bytes& stream) {
    std::vector<Bytes> units;
    // Counts the zeros that end the current unit so far. 00 00 00 01 67 00 00 03 01 gives the unit
    // 67 00 00 01.
    unsigned zeros = 0;
    for (const std::uint8_t byte : stream) {
        if (zeros >= 2 && byte == 1) {
            // The zeros belong to the start code.
            if (!units.empty()) units.back().resize(units.back().size() - zeros);
            units.emplace_back();
            zeros = 0;
            continue;
        }
        if (zeros >= 2 && byte == 3) {
            // Without the restart, a 1 behind the dropped 3 would pass for a start code.
            zeros = 0;
            continue;
        }
        zeros = byte == 0 ? zeros + 1 : 0;
        // Bytes ahead of the first start code belong to no unit and are dropped.
        if (!units.empty()) units.back().push_back(byte);
    }
    return units;
}

// The unit should end in a nonzero byte, as split counts zeros before a start code as part of it.
void append(Bytes& stream, const Bytes& unit) {
    stream.insert(stream.end(), {0, 0, 0, 1});
    unsigned zeros = 0;
    for (const std::uint8_t byte : unit) {
        // 00 00 01 becomes 00 00 03 01, and four zeros become 00 00 03 00 00.
        if (zeros >= 2 && byte <= 3) {
            stream.push_back(3);
            zeros = 0;
        }
        stream.push_back(byte);
        zeros = byte == 0 ? zeros + 1 : 0;
    }
}

std::string toBits(const Bytes& bytes) {
    std::string bits;
    bits.reserve(bytes.size() * 8);
    // Highest bit first, the order in which streams are read: 0x42 gives 01000010.
    for (const std::uint8_t byte : bytes)
        for (int bit = 7; bit >= 0; --bit)
            bits.push_back(byte >> bit & 1 ? '1' : '0');
    return bits;
}

Bytes toBytes(std::string_view bits) {
    // Rounds up: 10 bits take two bytes, and 101 gives the single byte 0xA0.
    Bytes bytes((bits.size() + 7) / 8);
    for (std::size_t i = 0; i < bits.size(); ++i)
        if (bits[i] == '1') bytes[i / 8] |= std::uint8_t(0x80 >> i % 8);
    return bytes;
}

} // namespace judge
