#include "pellum/objects/CObjectTree.h"

#include "pellum/check.h"
#include "pellum/objects/CObject.h"

#include <new>

CObjectTree* CObjectTree::base = nullptr;
CObjectTree::Lock CObjectTree::MutexGet = nullptr;
CObjectTree::Lock CObjectTree::MutexGive = nullptr;
long CObjectTree::mutexHandle = 0;

CObjectTree::Guard::Guard() : give_(MutexGive), handle_(mutexHandle) {
    if (MutexGet != nullptr) MutexGet(handle_);
}
CObjectTree::Guard::~Guard() {
    if (give_ != nullptr) give_(handle_);
}

CObjectTree::CObjectTree(CObject* owner, CObjectTree* parent) : parent_(parent), owner_(owner) {
    const Guard guard;
    if (parent_ == nullptr) parent_ = Base();
    Link* const link = new (std::nothrow) Link{this, parent_->children_};
    if (link == nullptr) return; // its parent doesn't know it
    parent_->children_ = link;
    ++parent_->childCount_;
}

CObjectTree::~CObjectTree() {
    {
        const Guard guard;
        if (parent_ != nullptr) parent_->Unlink(this);
        while (children_ != nullptr) {
            CObjectTree* const child = children_->node;
            Unlink(child);
            child->parent_ = nullptr; // nothing left to unlink there
            delete child->owner_;
        }
    }
    if (base == nullptr || base == this || base->children_ != nullptr) return;
    CObjectTree* const old = base;
    base = nullptr;
    delete old;
}

void CObjectTree::Unlink(const CObjectTree* child) {
    for (Link** at = &children_; *at != nullptr; at = &(*at)->next) {
        Link* const link = *at;
        if (link->node != child) continue;
        *at = link->next;
        --childCount_;
        delete link;
        return;
    }
}

CObjectTree* CObjectTree::Base() {
    if (base == nullptr) base = new (std::nothrow) CObjectTree;
    PELLUM_CHECK(ASSERT, base != 0);
    return base;
}

CObjectTree* CObjectTree::Initialize(Lock get, Lock give, long handle) {
    CObjectTree* const node = Base();
    MutexGet = get;
    MutexGive = give;
    mutexHandle = handle;
    return node;
}

CObjectTree* CObjectTree::Child(int index) const {
    PELLUM_CHECK(PRE, index >= 0, return nullptr);
    const Guard guard;
    const Link* link = children_;
    for (; link != nullptr && index > 0; --index)
        link = link->next;
    return link != nullptr ? link->node : nullptr;
}

CObjectTree* CObjectTree::Match(Test test, const void* argument) const {
    PELLUM_CHECK_TEXT(PRE, "func != 0", test != nullptr, return nullptr);
    const Guard guard;
    return MatchInternal(test, argument);
}

CObjectTree* CObjectTree::MatchInternal(Test test, const void* argument) const {
    for (const Link* link = children_; link != nullptr; link = link->next) {
        CObjectTree* const node = link->node;
        if (node->owner_ != nullptr && test(node->owner_, argument) == 0) return node;
        if (CObjectTree* const found = node->MatchInternal(test, argument)) return found;
    }
    return nullptr;
}
