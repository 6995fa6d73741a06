#include "core/resizer/progress.h"

#include <bit>

namespace resizer {

Progress::~Progress() {
  if (accumulator_) *accumulator_ += current_ * unit_bytes_;
}

void Progress::SetReceiver(ProgressReceiver* receiver, uint64_t* accumulator, uint32_t range_start,
                           uint32_t range_end) {
  receiver_ = receiver;
  accumulator_ = accumulator;
  range_start_ = range_start;
  range_end_ = range_end;
  next_threshold_ = UINT64_MAX;
  current_ = 0;
}

void Progress::Start(uint64_t total_units, uint32_t unit_bytes) {
  if (!receiver_ || range_start_ >= range_end_) return;
  next_threshold_ = UINT64_MAX;
  if (total_units == 0) return;
  last_ = total_units - 1;
  base_ = accumulator_ ? *accumulator_ : 0;
  unit_bytes_ = unit_bytes;
  shift_ = uint32_t(std::countl_zero(total_units));
  const uint64_t whole = ((total_units << shift_) - 1) / (range_end_ - range_start_);
  step_ = whole + 1;
  next_threshold_ = whole >> shift_;
  if (range_start_ == 0) Notify(0, 0);
}

uint32_t Progress::GetPerMille() const {
  return current_ > last_ ? range_end_ : range_start_ + Step();
}

void Progress::Report() {
  if (current_ > last_) {
    next_threshold_ = UINT64_MAX;
  } else {
    const uint32_t step = Step();
    next_threshold_ =
        step < range_end_ - 1 - range_start_ ? (step_ * (step + 1) - 1) >> shift_ : last_;
  }
  Notify(GetPerMille(), current_);
}

void Progress::Notify(uint32_t value, uint64_t units) {
  receiver_->Notify(value, 1000, base_ + unit_bytes_ * units, GetExtra());
}

uint32_t MapToRange(uint32_t low, uint32_t high, uint64_t done, uint64_t remaining) {
  if (done + remaining == 0) return uint32_t((uint64_t(low) + high) / 2);
  return low + uint32_t((2 * done * (high - low) + 1) / (done + remaining) / 2);
}

}  // namespace resizer
