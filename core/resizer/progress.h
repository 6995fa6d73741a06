#pragma once

#include <cstdint>

namespace resizer {

// Hears how far a long operation has come. It's called before the step that tells it returns.
class ProgressReceiver {
 public:
  virtual ~ProgressReceiver() = default;
  // The operation has come to `value` of `scale`, which is always 1000.
  virtual void Notify(uint32_t value, uint32_t scale, uint64_t processed_bytes, uint64_t extra) = 0;
};

// Turns a count of units into notices, one for each thousandth that has passed. A job can be a part
// of a larger one: then it has a range of the thousandths, and adds its bytes to a common count.
class Progress {
 public:
  Progress() = default;
  Progress(const Progress&) = delete;
  Progress& operator=(const Progress&) = delete;
  virtual ~Progress();

  // This is called before a count starts. Nobody listens without a receiver.
  void SetReceiver(ProgressReceiver* receiver, uint64_t* accumulator, uint32_t range_start,
                   uint32_t range_end);
  void Start(uint64_t total_units, uint32_t unit_bytes);
  // Tells that so many units are done, of all.
  void Advance(uint64_t current) {
    current_ = current;
    if (current > next_threshold_) Report();
  }
  uint32_t GetPerMille() const;

 protected:
  virtual uint64_t GetExtra() { return 0; }  // sent along with each notice

 private:
  void Report();
  void Notify(uint32_t value, uint64_t units);
  uint32_t Step() const { return uint32_t((current_ << shift_) / step_); }

  ProgressReceiver* receiver_ = nullptr;
  uint64_t* accumulator_ = nullptr;
  uint32_t range_start_ = 0;
  uint32_t range_end_ = 1000;
  uint64_t base_ = 0;   // the accumulator's value at the start
  uint32_t shift_ = 0;  // counts are shifted up to bit 63, so that steps divide finely
  uint64_t step_ = 1;   // shifted units a thousandth
  uint64_t last_ = 0;   // the total minus 1
  uint64_t next_threshold_ = UINT64_MAX;
  uint32_t unit_bytes_ = 0;
  uint64_t current_ = 0;
};

// Answers where `done` lies between `low` and `high` when `remaining` is still to do, rounded.
uint32_t MapToRange(uint32_t low, uint32_t high, uint64_t done, uint64_t remaining);

}  // namespace resizer
