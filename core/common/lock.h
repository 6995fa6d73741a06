#pragma once

namespace Common::inline Vantrel {

// The system has one thread, so a mutex has nothing to do. Its users still say what they guard.
class Mutex {
 public:
  void Lock() {}
  void Unlock() {}
};

// Holds a mutex, which may be null, for the length of a block.
class ScopedLock {
 public:
  explicit ScopedLock(Mutex* mutex) : mutex_(mutex) {
    if (mutex_) mutex_->Lock();
  }
  explicit ScopedLock(Mutex& mutex) : ScopedLock(&mutex) {}
  ScopedLock(const ScopedLock&) = delete;
  ScopedLock& operator=(const ScopedLock&) = delete;
  ~ScopedLock() {
    if (mutex_) mutex_->Unlock();
  }

 private:
  Mutex* mutex_;
};

}  // namespace Common::inline Vantrel
