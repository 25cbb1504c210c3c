#include <gtest/gtest.h>

#include <fstream>
#include <sstream>
#include <string>

#include "foundations/test_folder.h"
#include "foundations/text.h"
#include "plugins/cpi/cpi_file.h"
#include "plugins/cpi/profile_set.h"

namespace CPIPerClass {
namespace {

struct CpiFile : testing::Test {
  /// Reads a file and builds its profiles. Returns what was reported.
  std::string load(const std::string& text) {
    write("main.cpi", text);
    testing::internal::CaptureStderr();
    CPIPerClassParser parser;
    isGood = parser.ReadFile(folder / "main.cpi") && profiles.Build(parser.database);
    return kt::replaceAll(testing::internal::GetCapturedStderr(), folder.path.string() + "/", "");
  }
  void write(const std::string& name, const std::string& text) { std::ofstream(folder / name) << text; }

  const kt::TestFolder folder;
  ProfileSet profiles;
  bool isGood = false;
};

TEST_F(CpiFile, SaysWhatIsWrongWithALine) {
  const std::string bit = "DefineClass A Mask=1 Value=1 ISet=Z32\n";
  const std::pair<std::string, std::string> cases[] = {
      {"Nothing", "] \"Nothing\" Line Contains Errors\n"},
      {"defaults ISet=* Cpi=1", "Line Contains Errors\n"},
      {"DefineCpi  ", "ERROR [main.cpi, Line:1] Missing Instruction Class Name property\n"},
      {"DefineCpi A",
       "\"DefineCpi A\" Should have attributes ISet and Cpi with optional attribute CpuType.\n"},
      {"DefineCpi A ISet=* Cpi=1 # one", "Syntax Error: Unexpected token\nERROR"},
      {"Defaults ISet=* Cpi==1", "Syntax Error: '=' missing Left Hand Side\n"},
      {"DefineCpuType X ISets=Z32,=Z64", "Syntax Error: '=' missing Left Hand Side\n"},
      {"Defaults ISet=\"* Cpi=1", "Contians un-matched '\"'\n"},
      {"Defaults ISet=* Cpi=0", "Cpi needs to be a positive non-zero number\n"},
      {"Defaults ISet=* Cpi=inf", "Cpi needs to be a positive non-zero number\n"},
      {"Defaults ISet=* Cpi=1,5", "Cpi needs to be a positive non-zero number\n"},
      {"Defaults ISet=* Cpi=1 Cpi=1", "Unknown attribute present. Accepts ISet, Cpi and CpuType\n"},
      {"Defaults ISet=z32 Cpi=1", "Unknown Instruction Set : 'z32'\n"},
      {"Defaults ISet=* Cpi=1 CpuType=X", "Unknown Cpu Type: 'X' (Any user"},
      {"DefineClass A.B Mask=1 Value=1 ISet=Z32", "Invalid Instruction class name. "},
      {"DefineClass A Mask=one Value=1 ISet=Z32", "Missing Mask attribute\n"},
      {"DefineClass A Mask=\"1\" Value=1 ISet=Z32", "Missing Mask attribute\n"},
      {"DefineClass A Mask=0X0 Value=1 ISet=Z32", "Missing Mask attribute\n"},
      {"DefineClass A Mask=0xfe00_707f Value=0x0200_0033 ISet=Z32", "Missing Mask attribute\n"},
      {"DefineClass A Mask=1 Value=2 ISet=Z32", "ERROR: The Value isn't masked by the Mask\n"},
      {"DefineClass A Mask=1 Value=1 ISet=Z32 ProhibitedMask=a ProhibitedValue=b",
       "Unknown attribute present."},
      {"DefineGroup G ISet=Z32 Classes=A Mix=M,,N", "Unknown attribute present. Accepts ISet and Classes"},
      {"DefineClass A Mask=1 Value=1 ISet=Z32 ProhibitedMask=2", "must be present as matched pairs"},
      {"DefineClass A Mask=1 Value=1 ISet=Z32 ProhibitedMask=1 ProhibitedValue=1", "have bits in common."},
      {"DefineClass A Mask=1 Value=1 ISet=Z32 Size=4",
       "Unknown attribute present. Accepts Mask, Value, ISet"},
      {bit + "DefineClass A Mask=2 Value=2 ISet=*", "ERROR: The same name \"A\" is used within the same"},
      {bit + "DefineClass B Mask=1 Value=1 ISet=*", "\"B\" has the same encoding as \"A\" for the same"},
      {"DefineGroup G ISet=Z32 Classes=A,B,", "Ill Formed Comma-separated list\n"},
      {bit + "DefineMixIn A Mask=1 Value=1 Suffix=a", "is used for a Mix-In as already exists.\n"},
      {"DefineMixIn M Mask=1 Value=1 Suffix=a.b", "Invalid Mix-In Suffix. "},
      {"MapCpu cpu0 ToCpuType=*", "ERROR: Nonsense to MapCPU to * (any) CPU\n"},
      {"Include FilePath=no.cpi", "The File \"no.cpi\" included in \"main.cpi\" could not be read.\n"},
      {"Include FilePath=.", "could not be read.\n"},
      {"Include FilePath=\"main.cpi\"", "The File \"main.cpi\" includes itself.\n"},
  };
  for (const auto& [text, report] : cases) {
    const std::string found = load(text);
    EXPECT_NE(found.find(report), found.npos) << text << "\n" << found;
    EXPECT_TRUE(found.ends_with("Line Contains Errors\n")) << found;
    EXPECT_FALSE(isGood);
  }
}

TEST_F(CpiFile, SaysWhatIsWrongWithTheWhole) {
  const std::string a = "DefineClass A Mask=1 Value=1 ISet=Z32\n",
                    b = "DefineClass B Mask=2 Value=0 ISet=Z32\n";
  const std::pair<std::string, std::string> cases[] = {
      {"Defaults ISet=* Cpi=1\nDefaults ISet=* Cpi=2", "More than one default CPI"},
      {"Defaults ISet=* Cpi=1 CpuType=ZURN_Pexim-K7\nDefaults ISet=Z64 Cpi=2",
       "could apply for CPU \"ZURN_Pexim-K7\" with the instruction set as Z64\nERROR: Ambiguity found"},
      {"DefineCpi A ISet=Z32 Cpi=2", "'A' has no definition, when Instruction Set is 'Z32' and the CPU Type"},
      {a + "DefineCpi A ISet=* Cpi=2", "when Instruction Set is 'Z64'"},
      {a + b + "DefineCpi A ISet=Z32 Cpi=2\nDefineCpi B ISet=Z32 Cpi=2",
       "ERROR: Instruction with opcode:0x1 maps to multiple instruction classes in instruction set \"Z32\" (\"A\",\"B\")"},
      {"DefineClass A Mask=4 Value=4 ISet=Z32 ProhibitedMask=1 ProhibitedValue=0 ProhibitedMask=1 ProhibitedValue=1",
       "ERROR: Couldn't find an opcode which could match this instruction.\n"},
      {"DefineClass A Mask=0x80000000 Value=0 ISet=Z32 ProhibitedMask=1 ProhibitedValue=0 ProhibitedMask=1 ProhibitedValue=1"
       " ProhibitedMask=0x7fffffff ProhibitedValue=0 ProhibitedMask=0x7fffffff ProhibitedValue=2",
       "ERROR: Couldn't find an opcode which could match this instruction.\n"},
      {"DefineGroup G ISet=Z32 Classes=H\nDefineGroup H ISet=Z32 Classes=G\nDefineCpi G ISet=Z32 Cpi=2",
       "ERROR: Circular dependency detected: G contains H contains G\nERROR: Instruction Group 'G' could not"},
      {"DefineMixIn M Mask=1 Value=1 Suffix=m\nDefineGroup G ISet=Z32 Classes=G Mix=M",
       "ERROR: Circular dependency detected: G contains G\n"},
      {a + "DefineMixIn M Mask=1 Value=1 Suffix=m\nDefineGroup G ISet=Z32 Classes=A Mix=M",
       "Unable to Mix \"M\" with the Class \"A\" as their Mask|Value conflicit.\n"},
      {"DefineGroup G ISet=Z32 Classes=A Mix=M", "ERROR: Unable to find a definition for the Mix type:M\n"},
  };
  for (const auto& [text, report] : cases) {
    profiles = {};
    const std::string found = load(text);
    EXPECT_NE(found.find(report), found.npos) << text << "\n" << found;
    EXPECT_FALSE(isGood);
  }
}

TEST_F(CpiFile, EndsChainsOfGroupsThatAreTooLong) {
  const auto chain = [](int length) {
    std::string text = "DefineClass A Mask=1 Value=1 ISet=Z32\nDefineCpi G1 ISet=Z32 Cpi=2\n";
    for (int i = 1; i < length; ++i)
      text += kt::formatText("DefineGroup G%d ISet=Z32 Classes=G%d,G%d\n", i, i + 1, i + 1);
    return text + kt::formatText("DefineGroup G%d ISet=Z32 Classes=A\n", length);
  };
  EXPECT_EQ(load(chain(65)), "");
  EXPECT_EQ(profiles.FindProfile("").LookupCpi(1, EnumInstructSet::Z32), 2);
  EXPECT_NE(load(chain(66)).find("ERROR: Aparently endless group indirection detected: G1 contains G2"),
            std::string::npos);
}

TEST_F(CpiFile, GivesTheSmallestClassThatHasAnInstruction) {
  write("more.cpi",
        "DefineCpuType Own ISets=Z32\r\n"
        "  DefineCpi Narrow ISet=Z32 Cpi=7 CpuType=Own\n"
        "DefineClass Narrow Mask=0xff0f Value=0x1202 ISet=Z32");
  ASSERT_EQ(
      load("# Classes are found wherever they stand in the file\n"
           "\t \n"
           "Include FilePath=\"more.cpi\"\n"
           "DefineCpi Narrow ISet=Z32 Cpi=3\n"
           "DefineCpi All ISet=Z32 Cpi=2.5\n"
           "DefineGroup All ISet=Z32 Classes= Wide , Narrow,Half\n"
           "DefineClass Wide ISet=Z32 Mask=0170000 Value=4096 ProhibitedValue=0x11 ProhibitedMask=0xff\n"
           "DefineClass Half ISet=* Mask=0xf000 Value=0x2000\n"
           "DefineCpi Half ISet=Kelm Cpi=9\n"
           "Defaults ISet=K32 Cpi=4\n"
           "MapCpu *cluster*.cpu1 ToCpuType=Own\n"),
      "");
  const auto& generic = profiles.FindProfile("ZURN_Pexim-K7");
  const auto& own = profiles.FindProfile("Own");
  struct {
    const CorePerformanceProfile& profile;
    uint32_t opcode;
    EnumInstructSet set;
    double cpi;
  } const cases[] = {
      {generic, 0x1300, EnumInstructSet::Z32, 2.5}, {generic, 0x1311, EnumInstructSet::Z32, 1},
      {generic, 0x1202, EnumInstructSet::Z32, 3},   {own, 0x1202, EnumInstructSet::Z32, 7},
      {own, 0x1300, EnumInstructSet::Z32, 2.5},     {generic, 0x2000, EnumInstructSet::Kelm, 4},
      {generic, 0x1200, EnumInstructSet::Kelm, 4},  {generic, 0xf0002000, EnumInstructSet::Kelm, 9},
      {generic, 0x2000, EnumInstructSet::Z64, 1},
  };
  for (const auto& [profile, opcode, set, cpi] : cases)
    EXPECT_EQ(profile.LookupCpi(opcode, set), cpi) << profile.name() << std::hex << " " << opcode;

  const std::pair<const char*, bool> instances[] = {
      {"cluster0.cpu1", true}, {"top.cluster.cpu1", true}, {"cluster.cpu1.cpu1", false}, {"cpu1", false}};
  for (const auto& [name, isMapped] : instances)
    EXPECT_EQ(profiles.MatchCpuMapping(name) != nullptr, isMapped) << name;

  std::ostringstream printed;
  own.PrintProfile(printed);
  const std::string line(80, '-');
  EXPECT_EQ(printed.str(),
            line + "\nCore Performance Profile: Own\n" + line +
                "\nInstruction Set: Z32 Default Cpi:1\n"
                "    (0x0000f000|0x00001000) Prohibited(0x000000ff|0x00000011) Cpi:2.5 Name:Wide\n"
                "        (0x0000ff0f|0x00001202) Cpi:7 Name:Narrow\n"
                "    (0x0000f000|0x00002000) Cpi:2.5 Name:Half\n"
                "Instruction Set: Z64 Default Cpi:1\n"
                "Instruction Set: Kelm Default Cpi:4\n"
                "    (0x0000f000|0x00002000) Cpi:9 Name:Half\n"
                "Instruction Set: KMEX Default Cpi:1\n");
}

TEST_F(CpiFile, WarnsOfClassesThatShareInstructions) {
  EXPECT_EQ(
      load("DefineClass Shift Mask=0x305f Value=0x1013 ISet=Z32\n"
           "DefineClass Divide Mask=0xfe00407f Value=0x02004033 ISet=Z32\n"
           "DefineCpi Shift ISet=Z32 Cpi=2\n"
           "DefineCpi Divide ISet=Z32 Cpi=34\n"),
      "WARNING: Instruction with opcode:0x2005033 maps to multiple instruction classes in instruction set "
      "\"Z32\" (\"Shift\",\"Divide\")\n");
  EXPECT_EQ(profiles.FindProfile("").LookupCpi(0x2005033, EnumInstructSet::Z32), 2);
}

TEST_F(CpiFile, MixesBitsIntoAllThatAGroupContains) {
  ASSERT_EQ(load("DefineClass Add Mask=0xff00 Value=0x1200 ISet=Z32 ProhibitedMask=0xf ProhibitedValue=1\n"
                 "DefineMixIn Wide Mask=0xf Value=1 Suffix=w\n"
                 "DefineGroup Inner ISet=Z32 Classes=Add\n"
                 "DefineGroup Outer ISet=Z32 Classes=Inner Mix=Wide\n"
                 "DefineCpi Outer ISet=Z32 Cpi=2\n"
                 "DefineCpi Outer_w ISet=Z32 Cpi=3\n"),
            "");
  const auto cpi = [&](uint32_t opcode) {
    return profiles.FindProfile("").LookupCpi(opcode, EnumInstructSet::Z32);
  };
  EXPECT_EQ(cpi(0x1200), 2);
  EXPECT_EQ(cpi(0x1201), 3) << "though the original excludes it";
}

TEST(InstructionSet, KnowsTheSizesOfInstructions) {
  const auto size = [](uint32_t mask, uint32_t value) {
    return GetInstructionSize(Encoding{{mask, value}}, EnumInstructSet::Kelm);
  };
  EXPECT_EQ(size(0xff00, 0xbf00), 2);
  EXPECT_EQ(size(0xf8000000, 0xf0000000), 4);
  EXPECT_EQ(size(0xf0000000, 0xe0000000), 4);
  EXPECT_EQ(GetInstructionSize(0xe0000000, EnumInstructSet::Kelm), 2);
  EXPECT_EQ(GetInstructionSize(0xe8000000, EnumInstructSet::KMEX), 4);
  EXPECT_EQ(GetInstructionSize(0x1234, EnumInstructSet::Z64), 4);
}

}  // namespace
}  // namespace CPIPerClass
