// Reads files that say how many cycles instructions take; firmware/cycles.cpi is an example. Use Z32 as the
// instruction set, with masks and values from the manual. A compressed instruction counts as the full one
// that it stands for. If an instruction belongs to a class and to another one inside it, the inner class
// counts. If two classes only share some of their instructions, exclude these from one of them with
// ProhibitedMask and ProhibitedValue: otherwise, you get an error, or a warning that first names the class
// that counts. Each line is one directive:
//
//   Defaults            ISet= Cpi= [CpuType=]      for instructions that belong to no class
//   DefineCpi NAME      ISet= Cpi= [CpuType=]      for a class or a group
//   DefineClass NAME    Mask= Value= ISet= [CpuType=] [ProhibitedMask= ProhibitedValue=]...
//   DefineGroup NAME    ISet= Classes=A,B [CpuType=] [Mix=M,N]
//   DefineMixIn NAME    Mask= Value= Suffix=       makes CLASS_SUFFIX of each CLASS in a group
//   DefineCpuType NAME  ISets=A,B
//   MapCpu INSTANCE     ToCpuType=                 where * stands for any part of the instance's name
//   Include             FilePath=                  relative to the current folder, this file or TQLIB_HOME
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "plugins/cpi/class_database.h"
#include "plugins/cpi/cpi_line.h"

namespace CPIPerClass {

class CPIPerClassParser {
 public:
  /// `including` reads the file that includes this one.
  explicit CPIPerClassParser(const CPIPerClassParser* including = nullptr) : including_(including) {}

  /// Stops at the first error, reports it and returns false.
  bool ReadFile(const std::string& name);

  CPIPerClassDatabase database;

 private:
  void readLine(std::string_view text, const Place& place);
  void include(const Line& line);
  bool isReading(const std::filesystem::path& file) const;

  std::string name_;
  const CPIPerClassParser* const including_;
};

}  // namespace CPIPerClass
