#pragma once

#include "core/common/error.h"

// The names under which stored errors know the files of this folder.
inline constexpr Common::StoredSource kFileSystemSource{0x61F1883FE50B0979,
                                                        "core/file/filesys/filesys"};
inline constexpr Common::StoredSource kFileSystemHeaderSource{0x181386B5A339B4E1,
                                                              "core/file/filesys/filesys"};

namespace Common::inline Vantrel {

// Lets several steps run although one fails, and raises the first failure at the end.
class FirstFailure {
 public:
  void Add(const Error& error) {
    if (first_.Code() == 0) first_ = error;
  }
  template <class Step>
  void Try(Step&& step) {
    try {
      step();
    } catch (const Error& error) {
      Add(error);
    }
  }
  void Raise() const {
    if (first_.Code() != 0) throw first_;
  }

 private:
  Error first_;
};

}  // namespace Common::inline Vantrel
