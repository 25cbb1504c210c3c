// SDL2 is loaded while the program runs, so that the program also starts on machines without it.
#pragma once

#include <SDL2/SDL.h>

#include "foundations/dynamic_library.h"

/// The library's functions that the window calls, under their own names.
class SDLFunctions {
  kt::DynamicLibrary library_;
  bool complete_ = true;

  template <class Signature>
  class Function {
   public:
    Function(SDLFunctions* functions, const char* name)
        : function_(reinterpret_cast<Signature*>(functions->resolveEntry(name))) {}
    operator Signature*() const { return function_; }

   private:
    Signature* const function_;
  };

 public:
  /// Prints what can't be loaded to the standard error stream.
  SDLFunctions();
  /// Frees SDL's data for this thread, which SDL_Quit no longer does.
  ~SDLFunctions() {
    if (complete_) SDL_TLSCleanup();
  }
  /// Whether all functions have been found. Otherwise, none may be called.
  bool isComplete() const { return complete_; }

  Function<decltype(::SDL_SetHint)> SDL_SetHint{this, "SDL_SetHint"};
  Function<decltype(::SDL_Init)> SDL_Init{this, "SDL_Init"};
  Function<decltype(::SDL_Quit)> SDL_Quit{this, "SDL_Quit"};
  Function<decltype(::SDL_GetError)> SDL_GetError{this, "SDL_GetError"};
  Function<decltype(::SDL_GetCurrentVideoDriver)> SDL_GetCurrentVideoDriver{this,
                                                                            "SDL_GetCurrentVideoDriver"};
  Function<decltype(::SDL_GetCurrentDisplayMode)> SDL_GetCurrentDisplayMode{this,
                                                                            "SDL_GetCurrentDisplayMode"};
  Function<decltype(::SDL_GetDisplayUsableBounds)> SDL_GetDisplayUsableBounds{this,
                                                                              "SDL_GetDisplayUsableBounds"};
  Function<decltype(::SDL_CreateWindow)> SDL_CreateWindow{this, "SDL_CreateWindow"};
  Function<decltype(::SDL_SetWindowIcon)> SDL_SetWindowIcon{this, "SDL_SetWindowIcon"};
  Function<decltype(::SDL_GetWindowSurface)> SDL_GetWindowSurface{this, "SDL_GetWindowSurface"};
  Function<decltype(::SDL_UpdateWindowSurfaceRects)> SDL_UpdateWindowSurfaceRects{
      this, "SDL_UpdateWindowSurfaceRects"};
  Function<decltype(::SDL_CreateRGBSurfaceWithFormatFrom)> SDL_CreateRGBSurfaceWithFormatFrom{
      this, "SDL_CreateRGBSurfaceWithFormatFrom"};
  Function<decltype(::SDL_FreeSurface)> SDL_FreeSurface{this, "SDL_FreeSurface"};
  Function<decltype(::SDL_FillRect)> SDL_FillRect{this, "SDL_FillRect"};
  Function<decltype(::SDL_UpperBlit)> SDL_UpperBlit{this, "SDL_UpperBlit"};
  Function<decltype(::SDL_PollEvent)> SDL_PollEvent{this, "SDL_PollEvent"};
  Function<decltype(::SDL_TLSCleanup)> SDL_TLSCleanup{this, "SDL_TLSCleanup"};

 private:
  void* resolveEntry(const char* name);
};
