#pragma once

#include <boost/intrusive/list.hpp>

// Base of objects that stand in a list by their last use, newest first. The list owns nothing, and
// an object leaves it when it's destroyed.
//
//     class ExtfsInode : public LRUList<ExtfsInode> { ... };
//     LRUList<ExtfsInode>::Head inodes_;     // inodes_.front() was used last
//     inode.MoveToFront(inodes_);
template <class T>
class LRUList : public boost::intrusive::list_base_hook<
                    boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {
 public:
  using Head = boost::intrusive::list<T, boost::intrusive::base_hook<LRUList<T>>,
                                      boost::intrusive::constant_time_size<false>>;

  void MoveToFront(Head& list) {
    this->unlink();
    list.push_front(static_cast<T&>(*this));
  }
};
