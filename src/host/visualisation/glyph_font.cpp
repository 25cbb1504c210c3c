// The window's letters: a font of 5 x 7 dots for the printable characters of ASCII.
#include "host/visualisation/picture.h"

namespace {

constexpr char kFirst = ' ', kLast = '~';
constexpr int kGlyphsInRow = 14, kGlyphWidth = 7, kGlyphHeight = 8;
constexpr int kAdvance = 6;  // from one character to the next

// clang-format off
constexpr const char* kGlyphs[][kGlyphHeight] = {
    //           !      "      #      $      %      &      '      (      )      *      +      ,      -
    {
        "          #     # #    # #     #    ##      ##      #       #    #                                ",
        "          #     # #    # #    ####  ##  #  #  #     #      #      #      #      #                 ",
        "          #     # #   #####  # #       #   # #     #      #        #   # # #    #                 ",
        "          #            # #    ###     #     #             #        #    ###   #####         ##### ",
        "          #           #####    # #   #     # # #          #        #   # # #    #                 ",
        "                       # #   ####   #  ##  #  #            #      #      #      #     ##          ",
        "          #            # #     #       ##   ## #            #    #                     #          ",
        "                                                                                      #           ",
    },
    //    .      /      0      1      2      3      4      5      6      7      8      9      :      ;
    {
        "            #   ###     #     ###   #####     #   #####    ##   #####   ###    ###                ",
        "           #   #   #   ##    #   #     #     ##   #       #         #  #   #  #   #   ##          ",
        "           #   #  ##    #        #    #     # #   ####   #         #   #   #  #   #   ##     ##   ",
        "          #    # # #    #       #      #   #  #       #  ####     #     ###    ####          ##   ",
        "          #    ##  #    #      #        #  #####      #  #   #   #     #   #      #   ##          ",
        "  ##     #     #   #    #     #     #   #     #   #   #  #   #   #     #   #     #    ##     ##   ",
        "  ##     #      ###    ###   #####   ###      #    ###    ###    #      ###    ##             #   ",
        "        #                                                                                    #    ",
    },
    //    <      =      >      ?      @      A      B      C      D      E      F      G      H      I
    {
        "                       ###    ###     #    ####    ###   ###    #####  #####   ###   #   #   ###  ",
        "    ##        ##      #   #  #   #   # #   #   #  #   #  #  #   #      #      #   #  #   #    #   ",
        "  ##    #####   ##        #      #  #   #  #   #  #      #   #  #      #      #      #   #    #   ",
        "##                ##     #    ## #  #   #  ####   #      #   #  ####   ####   # ###  #####    #   ",
        "  ##    #####   ##      #    # # #  #####  #   #  #      #   #  #      #      #   #  #   #    #   ",
        "    ##        ##             # # #  #   #  #   #  #   #  #  #   #      #      #   #  #   #    #   ",
        "                        #     ###   #   #  ####    ###   ###    #####  #       ####  #   #   ###  ",
        "                                                                                                  ",
    },
    //    J      K      L      M      N      O      P      Q      R      S      T      U      V      W
    {
        "   ###  #   #  #      #   #  #   #   ###   ####    ###   ####    ####  #####  #   #  #   #  #   # ",
        "    #   #  #   #      ## ##  #   #  #   #  #   #  #   #  #   #  #        #    #   #  #   #  #   # ",
        "    #   # #    #      # # #  ##  #  #   #  #   #  #   #  #   #  #        #    #   #  #   #  #   # ",
        "    #   ##     #      # # #  # # #  #   #  ####   #   #  ####    ###     #    #   #  #   #  # # # ",
        "    #   # #    #      #   #  #  ##  #   #  #      #   #  # #        #    #    #   #  #   #  # # # ",
        " #  #   #  #   #      #   #  #   #  #   #  #      # # #  #  #       #    #    #   #   # #   # # # ",
        "  ##    #   #  #####  #   #  #   #   ###   #       ###   #   #  ####     #     ###     #     # #  ",
        "                                                      #                                           ",
    },
    //    X      Y      Z      [      \      ]      ^      _      `      a      b      c      d      e
    {
        " #   #  #   #  #####   ###   #       ###     #            #            #                 #        ",
        " #   #  #   #      #   #      #        #    # #            #           #                 #        ",
        "  # #   #   #     #    #      #        #   #   #            #    ####  # ##    ###    ## #   ###  ",
        "   #     # #     #     #       #       #                        #   #  ##  #  #      #  ##  #   # ",
        "  # #     #     #      #       #       #                        #   #  #   #  #      #   #  ##### ",
        " #   #    #    #       #        #      #                        #  ##  #   #  #   #  #   #  #     ",
        " #   #    #    #####   ###      #    ###         ######          ## #  ####    ###    ####   ###  ",
        "                                 #                                                                ",
    },
    //    f      g      h      i      j      k      l      m      n      o      p      q      r      s
    {
        "   ##          #        #       #   #       ##                                                    ",
        "  #  #         #                    #        #                                                    ",
        "  #      ####  # ##    ##      ##   #  #     #    ## #   # ##    ###   ####    ####  # ##    #### ",
        " ###    #   #  ##  #    #       #   # #      #    # # #  ##  #  #   #  #   #  #   #  ##  #  #     ",
        "  #     #   #  #   #    #       #   ##       #    # # #  #   #  #   #  #   #  #   #  #       ###  ",
        "  #      ####  #   #    #       #   # #      #    #   #  #   #  #   #  ####    ####  #          # ",
        "  #         #  #   #   ###   #  #   #  #    ###   #   #  #   #   ###   #          #  #      ####  ",
        "         ###                  ##                                       #          #               ",
    },
    //    t      u      v      w      x      y      z      {      |      }      ~
    {
        "  #                                                  #     #     #                                ",
        "  #                                                 #      #      #                               ",
        " ###    #   #  #   #  #   #  #   #  #   #  #####    #      #      #     #                         ",
        "  #     #   #  #   #  #   #   # #   #   #     #    #       #       #   # # #                      ",
        "  #     #   #  #   #  # # #    #    #   #    #      #      #      #       #                       ",
        "  #  #  #  ##   # #   # # #   # #    ####   #       #      #      #                               ",
        "   ##    ## #    #     # #   #   #      #  #####     #     #     #                                ",
        "                                     ###                                                          ",
    },
};
// clang-format on

}  // namespace

void Picture::drawText(std::string_view text, int x, int y, uint32_t colour) {
  for (const char character : text) {
    const int glyph = character > kFirst && character <= kLast ? character - kFirst : 0;
    for (int row = 0; row < kGlyphHeight; ++row) {
      const char* const dots = kGlyphs[glyph / kGlyphsInRow][row] + glyph % kGlyphsInRow * kGlyphWidth;
      for (int column = 0; column < kGlyphWidth; ++column) {
        if (dots[column] == '#') fill({x + column, y + row, 1, 1}, colour);
      }
    }
    x += kAdvance;
  }
}
