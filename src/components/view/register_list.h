// The registers that a component shows to debuggers.
#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "components/view/access.h"
#include "components/view/interface.h"

namespace kt {

/// A register as debuggers see it.
struct RegisterInfo {
  std::string name;
  std::string description = {};
  uint32_t id = 0;  // the component's own number, such as the register's offset
  uint32_t bits = 32;
  std::string groups = "Default";    // separated by commas
  uint32_t fieldOf = eslapi::kNone;  // the id of the register that this is a field of
  uint32_t lsbOffset = 0;            // the position of its lowest bit in the value that is accessed
  eslapi::KUMORegDisplay_t display = eslapi::KUMO_REGTYPE_HEX;
  eslapi::KUMORegAccess_t attribute = eslapi::KUMO_REG_READ_WRITE;
  std::vector<const char*> symbols = {};  // the texts of the values 0, 1, …, for KUMO_REGTYPE_SYMBOL
  std::string fpFormat = {};              // for KUMO_REGTYPE_FLOAT
  bool hasSideEffects = false;
  bool isPipeStageField = false;
  bool inPseudoGroup = false;
  uint32_t dwarfIndex = eslapi::kNone;
  uint32_t watchable = 0;  // the KUMOBptTrigger_t bits that a breakpoint may ask for
};

/// A register's number is its index, in the order in which the registers were added. Any thread may read the
/// lists, but only the simulation thread the values.
class RegisterList {
 public:
  using Status = eslapi::KUMOReturn_t;

  /// False for a field of a register that doesn't exist. A field without an access uses its register's.
  bool add(RegisterInfo info, DebugAccess access);
  void describeGroup(const std::string& name, const std::string& description);

  size_t size() const { return registers_.size(); }
  const RegisterInfo& operator[](uint32_t number) const { return registers_[number].info; }
  /// The number of the register with this id, or kNone. Fields can't be found by an id.
  uint32_t find(uint32_t id) const;
  size_t groupCount() const { return groups_.size(); }

  Status getGroups(uint32_t start, uint32_t desired, uint32_t* actual, eslapi::KUMORegGroup_t* out) const;
  /// Lists the registers of one group, or of all for kNone: each register once for each of its groups.
  Status getMap(uint32_t group, uint32_t start, uint32_t desired, uint32_t* actual,
                eslapi::KUMORegDesc_t* out) const;
  /// The numbers of a register's fields.
  Status getCompound(uint32_t number, uint32_t start, uint32_t desired, uint32_t* actual,
                     uint32_t* out) const;

  Status read(uint32_t count, eslapi::KUMORegValue_t* values, uint32_t* actual);
  Status write(uint32_t count, eslapi::KUMORegValue_t* values, uint32_t* actual);

 private:
  struct Entry {
    RegisterInfo info;
    DebugAccess access;
    std::vector<uint32_t> fields;  // register numbers
    std::string text;              // of a text register, while it is read or written in pieces
  };
  struct Group {
    std::string name;
    std::string description;
    bool isPseudo;
    std::vector<uint32_t> members;  // register numbers
  };

  eslapi::KUMORegDesc_t describe(uint32_t number) const;
  const DebugAccess& accessOf(const Entry& entry) const;
  template <class Serve>
  Status serve(uint32_t count, eslapi::KUMORegValue_t* values, uint32_t* actual, Serve serveOne);
  Status readOne(Entry& entry, eslapi::KUMORegValue_t& value);
  Status writeOne(Entry& entry, const eslapi::KUMORegValue_t& value);

  std::vector<Entry> registers_;
  std::unordered_map<uint32_t, uint32_t> numbers_;  // by id
  std::vector<Group> groups_;
  std::map<std::string, size_t, std::less<>> groupsByName_;
};

}  // namespace kt
