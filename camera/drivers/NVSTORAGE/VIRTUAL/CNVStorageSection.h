#pragma once
// A section of an older module's EEPROM, copied into memory. It ends with a checksum and a code
// that can repair one wrong bit. The EEPROM has several copies of it; each gets a bank here when it
// is first selected. The getters of the subclasses read the current bank, and answer -1 for what
// isn't there.

#include "camera/common/HeapArray.h"
#include "camera/drivers/NVSTORAGE/VIRTUAL/CNVStorage.h"

#include <span>

class CNVStorageSection : public CNVStorage {
  public:
    enum eProtectionType : std::uint32_t {
        PROTECTION_NONE,
        PROTECTION_CRC8_ECC8,
        PROTECTION_CRC32_ECC16
    };

    /// `data` goes into the first bank. Without it the section waits for Init.
    CNVStorageSection(const char* name, CObject* parent, const std::uint8_t* data,
                      std::uint32_t size, eProtectionType protection, std::uint32_t bankCount);

    using CObject::Info;
    int Info() const override;
    int Reset() override;

    std::uint32_t Read(int offset, std::uint8_t* buffer, std::uint32_t length) override;
    std::uint32_t Write(int offset, const std::uint8_t* data, std::uint32_t length) override;
    std::uint32_t SetBank(std::uint32_t bank) override;
    std::uint32_t GetCurrentBank() const override { return current_; }
    /// Those that have been selected.
    std::uint32_t GetBankCount() const override { return allocated_; }

    /// Gives an empty section its size and its first bank.
    std::uint32_t Init(std::uint32_t size);
    std::uint32_t GetSize() const { return size_; }
    std::uint8_t* GetDataPointer() const {
        return capacity_ != 0 ? banks_[current_].get() : nullptr;
    }

    /// 1: the current bank is sound, if need be after a repair.
    virtual std::uint32_t Validate(eProtectionType protection);
    std::uint32_t Validate() { return Validate(protection_); }
    /// 1: the current bank has a format that the subclass knows.
    virtual std::uint32_t DetermineFormat() const { return 0; }
    /// Returns the previous one.
    eProtectionType SetProtection(eProtectionType protection) {
        return std::exchange(protection_, protection);
    }

  protected:
    std::span<std::uint8_t> Data() const {
        return {GetDataPointer(), GetDataPointer() ? size_ : 0};
    }
    /// So many bytes, the least significant first.
    std::int32_t Number(std::size_t offset, std::size_t bytes = 1) const;

  private:
    /// Empty unless the current bank has all of it.
    std::span<std::uint8_t> Part(int offset, std::uint32_t length) const;

    const std::uint32_t capacity_;
    HeapArray<HeapArray<std::uint8_t>> banks_;
    std::uint32_t size_ = 0, allocated_ = 0, current_ = 0;
    eProtectionType protection_;
};
