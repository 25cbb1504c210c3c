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

  /// Loads a file, or a bare name from where the system looks. Without success the result is empty and
  /// `error` says why.
  static DynamicLibrary load(const std::string& path, std::string& error);
  /// Looks beside the module that holds `address` (a function of the caller), then beside the program, then
  /// where the system looks. `errors` receives one line for each failure, when all fail.
  static DynamicLibrary loadBesideModule(const void* address, const std::string& name, std::string& errors);

  explicit operator bool() const { return handle_ != nullptr; }
  /// Never unloads the library: its threads may run, and its exceptions be in use, until the program ends.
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
