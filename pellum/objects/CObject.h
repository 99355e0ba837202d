#pragma once
// A named node of the one tree of framework objects. The tree lets the debug agent find an object,
// print it with everything below it, and change the debug level of a whole subtree. Deleting an
// object deletes its subtree.

#include "pellum/objects/CObjectBase.h"
#include "pellum/types.h"

class CObjectTree;

class CObject : public CObjectBase {
  public:
    static constexpr std::size_t nameSize = 32; ///< with the NUL; longer names are cut

    CObject(const char* name, CObject* parent);
    ~CObject() override;

    /// Prints the object's description through its outputter and returns what that answered last.
    virtual int Info() const;
    /// The same through another printer; null stands for the default one.
    int Info(PellumPrinter printer);
    int InfoRecursive(PellumPrinter printer);
    /// Returns the object's previous level.
    int DbgRecursiveSet(int level);
    int DbgLevelGet() const { return debugLevel_; }

    const char* NameGet() const { return name_; }
    /// The object's name with something behind it, in `buffer` of nameSize bytes.
    char* NameAppend(char* buffer, const char* suffix) const;
    char* NameAppend(char* buffer, const char* suffix, int number) const;
    char* NameAppend(char* buffer, int number, const char* suffix) const;

    CObject* Parent() const;
    int ChildTot() const;
    CObject* Child(int index) const; ///< 0 is the newest; null behind the last

    static CObject* GetByName(const char* name);
    static bool IsObject(const void* pointer);
    /// A line of 79 dashes, with a title at its start unless that is null, between empty lines.
    static int StringDelimiter(PellumPrinter printer, const char* title);
    static int InfoOutputterNull(const char* format, ...);
    static PellumPrinter infoOutputterDefault;

  protected:
    PellumPrinter Outputter() const { return outputter_; }

  private:
    static PellumPrinter DefaultOutputter();

    std::uint32_t magic_ = 0;
    CObjectTree* tree_ = nullptr;
    char name_[nameSize] = {};
    PellumPrinter outputter_;
};
