#include "platform/runtime/format.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>

#include "platform/runtime/runtime.h"

namespace Platform {
namespace {

constexpr int kMostDecimals = 1074;  // that a double can have; what follows are zeros
constexpr int kMostDigits = 309 + kMostDecimals;

// A natural number of any size that a double's digits need.
class BigNumber {
 public:
  explicit BigNumber(uint64_t number) : words_{uint32_t(number), uint32_t(number >> 32)} {}

  bool IsOdd() const { return words_[0] & 1; }
  bool IsZero() const {
    return std::all_of(words_, words_ + size_, [](uint32_t word) { return word == 0; });
  }

  void Multiply(uint32_t factor, uint32_t carry = 0) {
    for (size_t i = 0; i < size_; i++) {
      const uint64_t product = uint64_t(words_[i]) * factor + carry;
      words_[i] = uint32_t(product);
      carry = uint32_t(product >> 32);
    }
    if (carry) words_[size_++] = carry;
  }

  // Gives the remainder.
  uint32_t Divide(uint32_t divisor) {
    uint64_t rest = 0;
    for (size_t i = size_; i-- > 0;) {
      rest = rest << 32 | words_[i];
      words_[i] = uint32_t(rest / divisor);
      rest %= divisor;
    }
    if (size_ > 1 && words_[size_ - 1] == 0) size_--;
    return uint32_t(rest);
  }

 private:
  uint32_t words_[kMostDigits * 10 / 3 / 32 + 4];
  size_t size_ = 2;
};

// The magnitude times 10 to the power of `decimals`, rounded to the nearest, a tie to the even one.
BigNumber Scale(uint64_t double_bits, int decimals) {
  constexpr uint64_t kHiddenBit = uint64_t{1} << 52;
  int exponent = double_bits >> 52 & 0x7FF;
  BigNumber number((double_bits & (kHiddenBit - 1)) | (exponent ? kHiddenBit : 0));
  exponent = std::max(exponent, 1) - 1075;

  for (; decimals > 0; decimals--) number.Multiply(10);
  for (; exponent > 0; exponent--) number.Multiply(2);
  uint32_t half = 0;
  bool more = false;
  for (; exponent < 0; exponent++) {
    more |= half;
    half = number.Divide(2);
  }
  if (half && (more || number.IsOdd())) number.Multiply(1, 1);
  return number;
}

struct Arguments {
  va_list list;
};

// What stands between "%" and the letter.
struct Conversion {
  bool left = false;
  bool zeros = false;
  char positive = 0;  // the sign of what isn't negative
  int width = 0;
  int precision = -1;  // when there is none
  int bits = 32;       // of a number
  int text = 0;        // 1: 8-bit text, 2: 16-bit text, whatever the format is
};

void Repeat(TextOutput& output, char16_t unit, int count) {
  for (; count > 0; count--) output.Put(unit);
}

template <typename Unit>
void PutText(TextOutput& output, const Conversion& how, const Unit* text, int length) {
  if (!how.left) Repeat(output, u' ', how.width - length);
  for (int i = 0; i < length; i++) output.Put(std::make_unsigned_t<Unit>(text[i]));
  if (how.left) Repeat(output, u' ', how.width - length);
}

template <typename Unit>
void PutString(TextOutput& output, const Conversion& how, const Unit* text) {
  if (!text) return PutText(output, how, "(null)", 6);
  int length = 0;
  while (length != how.precision && text[length]) length++;
  PutText(output, how, text, length);
}

// The digits end with `zeros_behind` zeros that the text doesn't hold.
void PutNumber(TextOutput& output, const Conversion& how, std::string_view sign,
               std::string_view digits, int zeros_behind = 0) {
  const int padding = how.width - int(sign.size() + digits.size()) - zeros_behind;
  if (!how.left && !how.zeros) Repeat(output, u' ', padding);
  for (const char c : sign) output.Put(c);
  if (!how.left && how.zeros) Repeat(output, u'0', padding);
  for (const char c : digits) output.Put(c);
  Repeat(output, u'0', zeros_behind);
  if (how.left) Repeat(output, u' ', padding);
}

std::string_view SignOf(bool negative, const Conversion& how) {
  if (negative) return "-";
  return {&how.positive, size_t(how.positive != 0)};
}

void PutInteger(TextOutput& output, Conversion how, std::string_view sign, uint64_t number,
                uint32_t base, char ten = 'a') {
  char digits[128];
  char* const end = digits + sizeof digits;
  char* begin = end;
  for (; number; number /= base) {
    const char digit = char(number % base);
    *--begin = char(digit < 10 ? '0' + digit : ten + digit - 10);
  }
  if (how.precision >= 0) how.zeros = false;
  const int least = std::min(how.precision < 0 ? 1 : how.precision, int(sizeof digits));
  while (end - begin < least) *--begin = '0';
  PutNumber(output, how, sign, {begin, size_t(end - begin)});
}

void PutDouble(TextOutput& output, Conversion how, double number) {
  const uint64_t bits = std::bit_cast<uint64_t>(number);
  const std::string_view sign = SignOf(bits >> 63, how);
  if ((bits >> 52 & 0x7FF) == 0x7FF) {
    how.zeros = false;
    return PutNumber(output, how, sign, bits << 12 ? "nan" : "inf");
  }
  const int precision = how.precision < 0 ? 6 : how.precision;
  const int decimals = std::min(precision, kMostDecimals);
  BigNumber scaled = Scale(bits, decimals);
  char digits[kMostDigits + 2];
  char* const end = digits + sizeof digits;
  char* begin = end;
  for (int i = 0; i <= decimals || !scaled.IsZero(); i++) {
    if (i == decimals && precision > 0) *--begin = '.';
    *--begin = char('0' + scaled.Divide(10));
  }
  PutNumber(output, how, sign, {begin, size_t(end - begin)}, precision - decimals);
}

template <typename Unit>
int ReadNumber(const Unit*& format, Arguments& arguments) {
  if (*format == '*') {
    format++;
    return va_arg(arguments.list, int);
  }
  int number = 0;
  for (; *format >= '0' && *format <= '9'; format++) number = number * 10 + (*format - '0');
  return number;
}

template <typename Unit>
Conversion ReadConversion(const Unit*& format, Arguments& arguments) {
  Conversion how;
  for (;; format++) {
    if (*format == '-')
      how.left = true;
    else if (*format == '0')
      how.zeros = true;
    else if (*format == '+')
      how.positive = '+';
    else if (*format == ' ')
      how.positive = how.positive ? how.positive : ' ';
    else
      break;
  }
  how.width = ReadNumber(format, arguments);
  if (how.width < 0) {
    how.left = true;
    how.width = -how.width;
  }
  if (*format == '.') how.precision = ReadNumber(++format, arguments);
  for (;; format++) {
    if (*format == 'h') {
      how.bits /= 2;
      how.text = 1;
    } else if (*format == 'l') {
      how.bits = how.text == 2 ? 64 : sizeof(long) * 8;
      how.text = 2;
    } else if (*format == 'j') {
      how.bits = 64;
    } else if (*format == 'z' || *format == 't') {
      how.bits = sizeof(size_t) * 8;
    } else {
      return how;
    }
  }
}

template <typename Unit>
void FormatText(TextOutput& output, const Unit* format, Arguments arguments) {
  for (; *format; format++) {
    if (*format != '%') {
      output.Put(std::make_unsigned_t<Unit>(*format));
      continue;
    }
    const Conversion how = ReadConversion(++format, arguments);
    const auto integer = [&] {
      const uint64_t number =
          how.bits > 32 ? va_arg(arguments.list, uint64_t) : va_arg(arguments.list, uint32_t);
      return number << (64 - how.bits);  // its sign is the sign of the whole now
    };
    switch (*format) {
      case 'd':
      case 'i': {
        const int64_t number = int64_t(integer()) >> (64 - how.bits);
        const uint64_t magnitude = number < 0 ? -uint64_t(number) : uint64_t(number);
        PutInteger(output, how, SignOf(number < 0, how), magnitude, 10);
        break;
      }
      case 'u':
        PutInteger(output, how, "", integer() >> (64 - how.bits), 10);
        break;
      case 'x':
        PutInteger(output, how, "", integer() >> (64 - how.bits), 16);
        break;
      case 'X':
        PutInteger(output, how, "", integer() >> (64 - how.bits), 16, 'A');
        break;
      case 'p':
        PutInteger(output, how, "0x", uintptr_t(va_arg(arguments.list, void*)), 16);
        break;
      case 'f':
        PutDouble(output, how, va_arg(arguments.list, double));
        break;
      case 'c': {
        const Unit unit = Unit(va_arg(arguments.list, int));
        PutText(output, how, &unit, 1);
        break;
      }
      case 's':
        if (how.text ? how.text == 1 : sizeof(Unit) == 1)
          PutString(output, how, va_arg(arguments.list, const char*));
        else
          PutString(output, how, va_arg(arguments.list, const char16_t*));
        break;
      case '%':
        output.Put(u'%');
        break;
      default: {
        const char letter[] = {char(*format), 0};
        Stop("Text can't be formatted with %", letter);
      }
    }
  }
}

}  // namespace

void Format(TextOutput& output, const char* format, va_list arguments) {
  Arguments copy;
  va_copy(copy.list, arguments);
  FormatText(output, format, copy);
  va_end(copy.list);
}

void Format(TextOutput& output, const char16_t* format, va_list arguments) {
  Arguments copy;
  va_copy(copy.list, arguments);
  FormatText(output, format, copy);
  va_end(copy.list);
}

}  // namespace Platform
