#include <algorithm>
#include <optional>
#include <stdexcept>
#include <utility>

#include "plugins/cpi/class_database.h"

namespace CPIPerClass {

/// Creates the variants of groups, and of everything in them, for one mix-in.
class CPIPerClassDatabase::Mixer {
 public:
  Mixer(CPIPerClassDatabase& database, const CPIPerClassDatabase* outer, const MixIn& mixIn)
      : database_(database), outer_(outer), mixIn_(mixIn) {}

  void MixGroup(const ClassGroup& group);

 private:
  void MixClass(const InstructionClass& original);
  std::string variantOf(const std::string& name) const { return name + "_" + mixIn_.suffix; }

  /// Returns a copy, since both lists grow.
  template <class T>
  std::optional<T> find(const T* (CPIPerClassDatabase::*lookUp)(std::string_view, const Scope&) const,
                        const std::string& name, const Scope& scope) const {
    for (const CPIPerClassDatabase* database : {&std::as_const(database_), outer_})
      if (const T* found = database ? (database->*lookUp)(name, scope) : nullptr) return *found;
    return {};
  }

  /// Adds a variant to the database. If that fails, the error also says what should have been mixed.
  template <class Add>
  void add(const std::string& original, Add add) {
    try {
      add();
    } catch (const std::runtime_error& error) {
      throw std::runtime_error(std::string(error.what()) + "\nUnable to Mix \"" + mixIn_.name +
                               "\" with the " + original + " (See above in the error log)");
    }
  }

  CPIPerClassDatabase& database_;
  const CPIPerClassDatabase* const outer_;
  const MixIn& mixIn_;
  GroupChain chain_;
};

void CPIPerClassDatabase::Mixer::MixGroup(const ClassGroup& group) {
  if (database_.FindClassGroup(variantOf(group.name), group.scope)) return;
  chain_.enter(group.name);
  ClassGroup variant{variantOf(group.name), group.scope, {}};
  for (const std::string& member : group.members) {
    if (const auto one = find(&CPIPerClassDatabase::FindInstructionClass, member, group.scope))
      MixClass(*one);
    else if (const auto inner = find(&CPIPerClassDatabase::FindClassGroup, member, group.scope))
      MixGroup(*inner);
    else
      throw std::runtime_error("No definition for the group named:\"" + member + "\"");
    variant.members.push_back(variantOf(member));
  }
  chain_.leave();
  add("Group \"" + group.name + "\"", [&] { database_.AddClassGroup(std::move(variant)); });
}

void CPIPerClassDatabase::Mixer::MixClass(const InstructionClass& original) {
  const auto& [bits, values] = mixIn_.pattern;
  if (original.encoding.pattern.mask & bits)
    throw std::runtime_error("Unable to Mix \"" + mixIn_.name + "\" with the Class \"" + original.name +
                             "\" as their Mask|Value conflicit.");
  InstructionClass variant = original;
  variant.name = variantOf(original.name);
  variant.encoding.pattern.mask |= bits;
  variant.encoding.pattern.value |= values;
  for (ProhibitedPair& pair : variant.encoding.prohibited) {
    pair.mask &= ~bits;
    pair.value &= ~bits;
  }
  // Removes the pairs that only excluded values of the mixed bits.
  std::erase_if(variant.encoding.prohibited, [](const ProhibitedPair& pair) { return pair.mask == 0; });
  if (const auto* present = database_.FindInstructionClass(variant.name, variant.scope)) {
    if (present->encoding.isSame(variant.encoding)) return;
    throw std::runtime_error("There already exists an Instruction Class \"" + variant.name +
                             "\" which conflicts with the Mixed Class formed from Instruction Class \"" +
                             original.name + "\" and MixInType \"" + mixIn_.name + "\"");
  }
  add("Class \"" + original.name + "\"", [&] { database_.AddInstructionClass(std::move(variant)); });
}

void CPIPerClassDatabase::ResolveMixes(const CPIPerClassDatabase* outer) {
  const std::vector<ClassGroup> groups = groups_;  // without the variants that are added now
  for (const ClassGroup& group : groups) {
    for (const std::string& name : group.mixIns) {
      const auto mixIn = std::ranges::find(mixIns_, name, &MixIn::name);
      if (mixIn == mixIns_.end())
        throw std::runtime_error("ERROR: Unable to find a definition for the Mix type:" + name);
      Mixer(*this, outer, *mixIn).MixGroup(group);
    }
  }
}

}  // namespace CPIPerClass
