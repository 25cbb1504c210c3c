#include "host/visualisation/glyph_font.h"

namespace {

constexpr char kFirst = ' ', kLast = '~';
constexpr int kGlyphsInRow = 14;

// clang-format off
constexpr const char* kGlyphs[][SDLGlyphFont::kGlyphHeight] = {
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

SDLGlyphFont::SDLGlyphFont(const SDLFunctions& sdl, uint32_t foreground, uint32_t background)
    : sdl_(sdl),
      glyphs_(sdl.SDL_CreateRGBSurfaceWithFormat(0, kColumns * kGlyphWidth, 24 * kGlyphHeight, 32,
                                                 SDL_PIXELFORMAT_RGB888),
              sdl.SDL_FreeSurface) {
  for (int glyph = 0; glyph <= kLast - kFirst; ++glyph) {
    const SDL_Rect cell = cellOf(glyph);
    for (int y = 0; y < kGlyphHeight; ++y) {
      const char* dots = kGlyphs[glyph / kGlyphsInRow][y] + glyph % kGlyphsInRow * kGlyphWidth;
      for (int x = 0; x < kGlyphWidth; ++x) {
        const SDL_Rect dot{cell.x + x, cell.y + y, 1, 1};
        sdl.SDL_FillRect(glyphs_.get(), &dot, dots[x] == '#' ? foreground : background);
      }
    }
  }
}

int SDLGlyphFont::drawText(SDL_Surface* target, std::string_view text, int x, int y) const {
  for (const char character : text) {
    if (character > kFirst && character <= kLast) {
      SDL_Rect from = cellOf(character - kFirst), to{x, y, 0, 0};
      sdl_.SDL_UpperBlit(glyphs_.get(), &from, target, &to);
    }
    x += kAdvance;
  }
  return x;
}
