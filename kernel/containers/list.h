#pragma once

/// Where an object hangs in a list: the next object, and the pointer that leads here. The latter is
/// null while the object is in no list that cares (see kor_list::contains).
template <typename T>
struct kor_link {
    T* next;
    T** previous;
};

/// A list that objects hang themselves into, through the link member named. Knows its end, so it
/// can't be copied.
template <typename T, kor_link<T> T::*Link>
class kor_list {
  public:
    constexpr kor_list() = default;
    kor_list(const kor_list&) = delete;
    kor_list& operator=(const kor_list&) = delete;

    T* first() const { return first_; }
    static T* next(const T* item) { return (item->*Link).next; }
    bool empty() const { return first_ == nullptr; }

    void push_back(T* item) {
        item->*Link = {nullptr, last_};
        *last_ = item;
        last_ = &(item->*Link).next;
    }

    void insert_before(T* item, T* position) {
        item->*Link = {position, (position->*Link).previous};
        *(position->*Link).previous = item;
        (position->*Link).previous = &(item->*Link).next;
    }

    void remove(T* item) {
        const kor_link<T> link = item->*Link;
        (link.next ? (link.next->*Link).previous : last_) = link.previous;
        *link.previous = link.next;
    }

  private:
    T* first_ = nullptr;
    T** last_ = &first_;
};
