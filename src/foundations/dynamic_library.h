// Libraries that are loaded while the program runs: the processor model, plug-ins and optional host
// libraries.
#pragma once

#include <memory>
#include <string>

namespace kt {

/// A loaded library; the last copy of the handle unloads it.
class DynamicLibrary {
 public:
  DynamicLibrary() = default;

  /// Loads a file. The system looks up names without a folder. On failure, the result is empty, and `error`
  /// says why.
  static DynamicLibrary load(const std::string& path, std::string& error);
  /// Looks next to the module that contains `address` (a function of the caller), then next to the program,
  /// then where the system looks. If all of these fail, `errors` gets a line for each.
  static DynamicLibrary loadBesideModule(const void* address, const std::string& name, std::string& errors);

  explicit operator bool() const { return handle_ != nullptr; }
  /// Keeps the library loaded until the program ends: its threads and exceptions may still be in use.
  void keep() const;

  /// A function or object of the library, or null: `getSymbol<int(const char*)>("run")`.
  template <class T>
  T* getSymbol(const char* name) const {
    return reinterpret_cast<T*>(find(name));
  }

 private:
  void* find(const char* name) const;
  std::shared_ptr<void> handle_;
};

}  // namespace kt
