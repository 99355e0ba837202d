#pragma once
// One section of an image, as an object in the tree below its module's parser. What it means
// stands in two rows: its kind's and its revision's. The functions that read each kind are in
// sections.h.

#include "camera/drivers/NVMParser/CNVMParserBase.h"

class CNVMSectionParser;

namespace nvm {

/// The header revisions under which a section revision exists.
enum Headers : std::uint8_t { H1 = 1 << 1, H2 = 1 << 2, H3 = 1 << 3, H2_H3 = H2 | H3 };

/// What a kind knows of one layout. Kinds derive from it; revisions may share one.
struct Body {
    std::size_t length;
    /// For sections whose first bytes say how much follows.
    std::size_t (*more)(Bytes section) = nullptr;
};

struct Revision {
    const char* name;
    std::uint8_t number;
    Headers headers;
    const Body& body;
    std::uint8_t extends = 0; ///< the number of the revision that it builds on
    /// What its log line says of that one. Null: it logs nothing.
    const char* note = ", NOTE extends on version 0x%x\n";
};

struct Kind {
    const char* tag;     ///< in log lines and object names
    const char* member;  ///< what "already created" calls its parser
    const char* pointer; ///< what log lines call its section
    const char* listing; ///< the line of Info, for the address and the first byte
    std::span<const Revision> revisions;

    // Where the revision lies in the first byte. The second mask holds under headers 2 and 3.
    std::uint8_t shift = 0, mask = 0xFF, later_mask = mask;
    std::uint8_t listing_shift = 0;

    // Any of these may be null.
    void (*created)(const CNVMSectionParser&) = nullptr;
    void (*info)(const CNVMSectionParser&) = nullptr;
    void (*print)(const CNVMSectionParser&) = nullptr; ///< SpecialFn's, under headers 2 and 3

    constexpr std::uint8_t revision_of(Bytes section, unsigned header) const {
        return section[0] >> shift & (header == 1 ? mask : later_mask);
    }
    /// Null for an unknown one.
    const Revision* find(std::uint8_t number, unsigned headers) const;
};

} // namespace nvm

class CNVMSectionParser final : public CObject {
  public:
    CNVMSectionParser(const char* name, CNVMParserBase& parent, const nvm::Kind& kind,
                      const nvm::Revision& revision, nvm::Bytes data);

    using CObject::Info;
    int Info() const override;
    /// (0, 0, 0, 0) prints help, (0, 0, 0, 1) the calibration.
    std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                            std::uint64_t d) override;
    void PrintData() const;

    template <typename KindsBody>
    const KindsBody& Body() const {
        return static_cast<const KindsBody&>(revision.body);
    }
    bool IsUnderHeader1() const { return revision.headers == nvm::H1; }
    nvm::Module Module() const { return parser.Module(); }
    PellumPrinter Printer() const { return Outputter(); }
    /// Logs that the operation doesn't know the module's project, and returns the status for it.
    CNVMParserBase::Status Unsupported(const char* operation) const;

    CNVMParserBase& parser;
    const nvm::Revision& revision;
    const nvm::Bytes data;
    std::uint8_t modelNumber = 0; ///< of a distortion section: its extrinsic section's

  private:
    void Announce(const nvm::Revision& level) const;

    const nvm::Kind& kind_;
};
