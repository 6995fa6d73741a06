#pragma once

#include <cstdint>

// Every failure of the system is a `Common::Error`: thrown by value, returned, or kept by a stream.
//
// The inner namespace, which every header of `Common` needs, keeps the library apart from programs
// that use it and have a `Common` too: the linker merges classes of the same name without a word.
namespace Common::inline Vantrel {

// The place where an error was raised. The texts are static and outlive every record.
struct ErrorLocation {
  uint64_t id;  // the source file's constant plus the line: names the raise all by itself
  const char* file;
  const char* function;
  uint32_t line;
};

// A source of raises that readers of stored errors know by their number and function. These stay
// when the code moves, so each raise brings its own.
struct StoredSource {
  uint64_t constant;
  const char* name;

  constexpr StoredSource(uint64_t constant, const char* name) : constant(constant), name(name) {}
  constexpr explicit StoredSource(const char* name) : constant(Hash(name)), name(name) {}

  constexpr ErrorLocation Stored(uint32_t line, const char* function = __builtin_FUNCTION()) const {
    return {constant + line, name, function, line};
  }

 private:
  static constexpr uint64_t Hash(const char* text) {  // FNV-1a
    uint64_t hash = 0xCBF29CE484222325;
    while (*text) hash = (hash ^ uint8_t(*text++)) * 0x100000001B3;
    return hash;
  }
};

// The name of a source file, which has one constant object for it. `At` is for raises that nobody
// knows by a number: it takes today's line and function from the compiler.
struct SourceFile : StoredSource {
  using StoredSource::StoredSource;

  constexpr ErrorLocation At(const char* function = __builtin_FUNCTION(),
                             uint32_t line = __builtin_LINE()) const {
    return Stored(line, function);
  }
};

// A code with its text: a row of a shared table, see file_errors.h.
struct Failure {
  uint32_t code;
  const char16_t* message;
};

struct ErrorRecord;

// A handle to a shared record. No record, or one with code 0, means success. Copies share the
// record. Kinds of errors that are caught by type derive from this and add at most one number.
class Error {
 public:
  constexpr Error() : record_(nullptr) {}
  Error(const ErrorLocation& at, uint32_t code);  // without a message
  Error(const ErrorLocation& at, uint32_t code, const char* message);
  Error(const ErrorLocation& at, uint32_t code, const char16_t* message);
  Error(const ErrorLocation& at, const Failure& failure)
      : Error(at, failure.code, failure.message) {}
  Error(const ErrorLocation& at, const Failure& failure, const Error& cause) : Error(at, failure) {
    SetInner(cause);
  }
  explicit Error(ErrorRecord* record);  // shares the record, which may be null
  Error(const Error& other) : Error(other.record_) {}
  Error& operator=(const Error& other);
  ~Error() { ReleaseRecord(record_); }

  uint32_t Code() const;  // 0 is success
  Error Inner() const;
  // Other holders of the record keep seeing it without the new cause. On a success handle the cause
  // itself becomes the error.
  void SetInner(const Error& cause);
  // Gives the same chain in records of its own, which need nothing of the module that raised it.
  Error DeepCopy() const;

  // Readers of records need this, see error_record.h.
  const ErrorRecord* Record() const { return record_; }

  static void ReleaseRecord(ErrorRecord* record);

 private:
  ErrorRecord* record_;
};

// The shared handle without a record. It's ready before any constructor of a static object runs.
extern const Error NoError;

// Every message passes through here on its way into a record. All texts are fixed English.
constexpr const char16_t* LocalizeMessage(const char16_t* message) {
  return message;
}

// These errors have named properties. This one tells the path of the file that it's about.
Error CreatePathError(const ErrorLocation& at, const Failure& failure, const char16_t* path);
// Gives 0x40014 "Access to the file is denied." with the path. For an empty path it's a plain
// error, raised here instead of at the given place.
Error CreateFileAccessDeniedError(const ErrorLocation& at, const char16_t* path);
// Gives the frame in which the loader stores a fatal error.
Error CreateLoaderContextError(const ErrorLocation& at, const Failure& failure,
                               const char16_t* error_file, const char* error_guid,
                               const char* date_time);
Error CreateSectorSizeError(const ErrorLocation& at, const Failure& failure, uint32_t source_size,
                            uint32_t target_size, const char* file_system_type);

}  // namespace Common::inline Vantrel
