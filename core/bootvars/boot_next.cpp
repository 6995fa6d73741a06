#include "core/bootvars/boot_next.h"

#include <boost/endian/arithmetic.hpp>
#include <boost/endian/conversion.hpp>
#include <boost/make_shared.hpp>

#include "core/bootvars/boot_order.h"
#include "core/bootvars/entry_search.h"

namespace Uefi {
namespace {

constexpr Common::SourceFile kHere{"core/bootvars/boot_next"};

Common::Error ReadEntry(Variable& variable, boost::shared_ptr<BootEntry>& entry) {
  const Common::Error error = variable.Load();
  if (error.Code() != 0) return error;
  if (variable.GetValue().size() < 2) return Common::Error(kHere.At(), kInvalidEntry);
  entry = CreateBootEntry(boost::endian::load_little_u16(variable.GetValue().data()));
  return Common::NoError;
}

class BootNextImpl : public BootNext {
 public:
  Common::Error Remove() override { return Common::NoError; }
  Common::Error Write(const boost::shared_ptr<BootEntry>& entry) override {
    Bytes number;
    Append(number, boost::endian::little_uint16_t(entry->GetNumber()));
    return variable_.Write(number);
  }
  Common::Error Read(boost::shared_ptr<BootEntry>& entry) override {
    return ReadEntry(variable_, entry);
  }

 private:
  Variable variable_{u"BootNext"};
};

class BootNextFakeImpl : public BootNext {
 public:
  Common::Error Remove() override {
    boost::shared_ptr<BootEntry> entry;
    const Common::Error error = Read(entry);
    if (error.Code() == kNotFound.code) return Common::NoError;
    return error.Code() != 0 ? error : RemoveBootEntry(*entry);
  }

  Common::Error Write(const boost::shared_ptr<BootEntry>& entry) override {
    // Whatever can be known beforehand is checked while the earlier temporary entry still stands.
    Bytes info;
    boost::shared_ptr<LoadOptions> options;
    boost::shared_ptr<BootOrder> order;
    Common::Error error = entry->GetAdditionalInfo(info);
    if (error.Code() == 0) error = entry->GetLoadOptions(options);
    if (error.Code() == 0) error = options->Verify();
    if (error.Code() == 0) error = CreateBootOrder(order);
    if (error.Code() != 0) return error;

    boost::shared_ptr<BootEntry> earlier;
    error = Read(earlier);
    if (error.Code() == kNotFound.code) {
      error = Common::NoError;
    } else if (error.Code() == 0 && *earlier != *entry) {
      order->Remove(*earlier);
      error = earlier->Remove();
    }
    if (!Contains(info, mark_)) info.insert(info.end(), mark_.begin(), mark_.end());
    if (error.Code() == 0) error = entry->SetAdditionalInfo(info);
    if (error.Code() == 0) error = entry->Commit();
    if (error.Code() == 0) error = order->Insert(order->Begin(), entry);
    // The order alone makes the firmware start the entry as well, so a failure doesn't matter.
    if (error.Code() == 0) BootNextImpl().Write(entry);
    return error;
  }

  Common::Error Read(boost::shared_ptr<BootEntry>& entry) override {
    return FindBootEntryByAdditionalInfo(mark_, entry);
  }

 private:
  const Bytes mark_{'F', 'a', 'k', 'e', '_', 't', 'a', 'g'};
};

}  // namespace

boost::shared_ptr<BootNext> CreateBootNext(bool firmware) {
  if (firmware) return boost::make_shared<BootNextImpl>();
  return boost::make_shared<BootNextFakeImpl>();
}

Common::Error BootCurrent::Read(boost::shared_ptr<BootEntry>& entry) {
  return ReadEntry(variable_, entry);
}

}  // namespace Uefi
