#include "pellum/objects/CObject.h"

#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CObjectTree.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace {

// Tells an object from other memory.
constexpr std::uint32_t object_magic = 0x08042006;

int show(CObject* object, const void* printer) {
    object->Info(*static_cast<const PellumPrinter*>(printer));
    return 1; // the walk goes on
}

int set_level(CObject* object, const void* level) {
    object->DbgLevelSet(*static_cast<const int*>(level));
    return 1;
}

/// Into a buffer for a name; what doesn't fit is cut.
[[gnu::format(printf, 2, 3)]] char* print_into(char* buffer, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(buffer, CObject::nameSize, format, arguments);
    va_end(arguments);
    return buffer;
}

int has_name(CObject* object, const void* name) {
    return std::strcmp(object->NameGet(), static_cast<const char*>(name));
}

} // namespace

PellumPrinter CObject::infoOutputterDefault = nullptr;

CObject::CObject(const char* name, CObject* parent) : outputter_(DefaultOutputter()) {
    PELLUM_CHECK(PRE, name != 0, name = "");
    tree_ = pellum::create<CObjectTree>("tree_ != 0", this,
                                        parent != nullptr ? parent->tree_ : nullptr);
    std::strncpy(name_, name, nameSize - 1);
    magic_ = object_magic;
    DbgLevelSet(pellum::profile.debug_level);
}

CObject::~CObject() { delete tree_; }

PellumPrinter CObject::DefaultOutputter() {
    return infoOutputterDefault != nullptr ? infoOutputterDefault : InfoOutputterNull;
}

int CObject::Info() const {
    const CObject* const parent = Parent();
    if (parent != nullptr)
        outputter_("OBJECT: %s child of %s\n", name_, parent->name_);
    else
        outputter_("OBJECT: %s\n", name_);
    return outputter_("  this = %p, children = %d, debug level = %d\n",
                      static_cast<const void*>(this), ChildTot(), debugLevel_);
}

int CObject::Info(PellumPrinter printer) {
    outputter_ = printer != nullptr ? printer : DefaultOutputter();
    const int result = Info();
    outputter_ = DefaultOutputter();
    return result;
}

int CObject::InfoRecursive(PellumPrinter printer) {
    const int result = Info(printer);
    tree_->Match(show, &printer);
    return result;
}

int CObject::DbgRecursiveSet(int level) {
    tree_->Match(set_level, &level);
    return DbgLevelSet(level);
}

char* CObject::NameAppend(char* buffer, const char* suffix) const {
    return print_into(buffer, "%s%s", name_, suffix);
}
char* CObject::NameAppend(char* buffer, const char* suffix, int number) const {
    return print_into(buffer, "%s%s%02d", name_, suffix, number);
}
char* CObject::NameAppend(char* buffer, int number, const char* suffix) const {
    return print_into(buffer, "%s%02d%s", name_, number, suffix);
}

CObject* CObject::Parent() const {
    return tree_->Parent() != nullptr ? tree_->Parent()->Owner() : nullptr;
}
int CObject::ChildTot() const { return static_cast<int>(tree_->Children()); }

CObject* CObject::Child(int index) const {
    if (index < 0 || index >= ChildTot()) return nullptr;
    const CObjectTree* const node = tree_->Child(index);
    return node != nullptr ? node->Owner() : nullptr;
}

CObject* CObject::GetByName(const char* wanted) {
    if (wanted == nullptr) return nullptr;
    const CObjectTree* const node = CObjectTree::Base()->Match(has_name, wanted);
    return node != nullptr ? node->Owner() : nullptr;
}

bool CObject::IsObject(const void* pointer) {
    return pointer != nullptr && static_cast<const CObject*>(pointer)->magic_ == object_magic;
}

int CObject::StringDelimiter(PellumPrinter printer, const char* title) {
    if (printer == nullptr) return 0;
    constexpr int width = 79;
    char line[width + 2];
    int length = title != nullptr ? std::snprintf(line, width + 1, "- %s ", title) : 0;
    for (length = length < width ? length : width; length < width; ++length)
        line[length] = '-';
    std::strcpy(line + width, "\n");
    return printer("\n") + printer("%s", line) + printer("\n");
}

int CObject::InfoOutputterNull(const char*, ...) { return 0; }
