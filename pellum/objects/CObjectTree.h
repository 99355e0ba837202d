#pragma once
// The tree behind CObject: one node for each object, and one that stands above all objects without
// a parent. Siblings stand newest first.

#include "pellum/objects/CObjectBase.h"
#include "pellum/types.h"

class CObject;

class CObjectTree final : public CObjectBase {
  public:
    using Lock = void (*)(long handle);

    CObjectTree(CObject* owner, CObjectTree* parent); ///< null: under the base node
    ~CObjectTree() override;                          ///< with all objects below

    static CObjectTree* Base();
    /// From now on this lock guards the tree. Its owner must be able to take it again.
    static CObjectTree* Initialize(Lock get, Lock give, long handle);

    CObjectTree* Child(int index) const;
    /// The first node below this one for whose object the function answers 0, each node before what
    /// is below it.
    using Test = int (*)(CObject* object, const void* argument);
    CObjectTree* Match(Test test, const void* argument) const;

    CObject* Owner() const { return owner_; }
    CObjectTree* Parent() const { return parent_; }
    std::size_t Children() const { return childCount_; }

    /// While one lives, other tasks neither add objects nor finish deleting them. The lock may be
    /// installed, changed or removed meanwhile.
    class Guard {
      public:
        Guard();
        ~Guard();
        Guard(const Guard&) = delete;
        Guard& operator=(const Guard&) = delete;

      private:
        const Lock give_;
        const long handle_;
    };

    static CObjectTree* base;
    static Lock MutexGet, MutexGive;
    static long mutexHandle;

  private:
    struct Link {
        CObjectTree* node;
        Link* next;
    };
    explicit CObjectTree() = default; ///< the base node
    CObjectTree* MatchInternal(Test test, const void* argument) const;
    void Unlink(const CObjectTree* child);

    CObjectTree* parent_ = nullptr;
    CObject* owner_ = nullptr;
    Link* children_ = nullptr;
    std::size_t childCount_ = 0;
};
