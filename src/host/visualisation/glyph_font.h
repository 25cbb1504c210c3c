// The window's letters: a font of 5 x 7 dots for the printable characters of ASCII.
#pragma once

#include <memory>
#include <string_view>

#include "host/visualisation/sdl_functions.h"

/// The font in one pair of colours, painted once and copied from then on.
class SDLGlyphFont {
 public:
  static constexpr int kAdvance = 6;  // from one character to the next
  static constexpr int kGlyphWidth = 7;
  static constexpr int kGlyphHeight = 8;

  SDLGlyphFont(const SDLFunctions& sdl, uint32_t foreground, uint32_t background);

  /// Draws the text with its top left corner at (x, y), and answers where it ends.
  int drawText(SDL_Surface* target, std::string_view text, int x, int y) const;

 private:
  static constexpr int kColumns = 4;

  static SDL_Rect cellOf(int glyph) {
    return {glyph % kColumns * kGlyphWidth, glyph / kColumns * kGlyphHeight, kGlyphWidth, kGlyphHeight};
  }

  const SDLFunctions& sdl_;
  const std::shared_ptr<SDL_Surface> glyphs_;
};
