// Reads files that say how many cycles instructions take; firmware/cycles.cpi is an example. Masks and values
// are those of the manual, in the instruction set Z32. A compressed instruction counts as the full one that
// it stands for. Of classes that contain each other, the smallest that has an instruction counts. Those that
// share only some of their instructions give a warning, and the first one that it names counts. Each line is
// one directive:
//
//   Defaults            ISet= Cpi= [CpuType=]      for instructions that belong to no class
//   DefineCpi NAME      ISet= Cpi= [CpuType=]      for a class or a group
//   DefineClass NAME    Mask= Value= ISet= [CpuType=] [ProhibitedMask= ProhibitedValue=]...
//   DefineGroup NAME    ISet= Classes=A,B [CpuType=] [Mix=M,N]
//   DefineMixIn NAME    Mask= Value= Suffix=       makes variants of the classes in a group
//   DefineCpuType NAME  ISets=A,B
//   MapCpu INSTANCE     ToCpuType=                 where * stands for any part of the instance's name
//   Include             FilePath=                  looked for here, beside this file and in TQLIB_HOME
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "plugins/cpi/class_database.h"
#include "plugins/cpi/cpi_line.h"

namespace CPIPerClass {

class CPIPerClassParser {
 public:
  /// `including` has a line that leads here.
  explicit CPIPerClassParser(const CPIPerClassParser* including = nullptr) : including_(including) {}

  /// The first fault ends it and is reported.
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
