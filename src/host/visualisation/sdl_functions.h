// SDL2 is loaded while the program runs, so that the program starts on machines without it.
#pragma once

#include <SDL2/SDL.h>

#include "framework/dynamic_library.h"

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
  /// Says on the standard error stream what can't be loaded.
  SDLFunctions();
  /// Whether all functions are there. Otherwise none may be called.
  bool isComplete() const { return complete_; }

  Function<decltype(::SDL_Init)> SDL_Init{this, "SDL_Init"};
  Function<decltype(::SDL_SetHint)> SDL_SetHint{this, "SDL_SetHint"};
  Function<decltype(::SDL_Quit)> SDL_Quit{this, "SDL_Quit"};
  Function<decltype(::SDL_GetError)> SDL_GetError{this, "SDL_GetError"};
  Function<decltype(::SDL_CreateWindow)> SDL_CreateWindow{this, "SDL_CreateWindow"};
  Function<decltype(::SDL_CreateRenderer)> SDL_CreateRenderer{this, "SDL_CreateRenderer"};
  Function<decltype(::SDL_CreateTexture)> SDL_CreateTexture{this, "SDL_CreateTexture"};
  Function<decltype(::SDL_SetWindowIcon)> SDL_SetWindowIcon{this, "SDL_SetWindowIcon"};
  Function<decltype(::SDL_DestroyWindow)> SDL_DestroyWindow{this, "SDL_DestroyWindow"};
  Function<decltype(::SDL_DestroyRenderer)> SDL_DestroyRenderer{this, "SDL_DestroyRenderer"};
  Function<decltype(::SDL_DestroyTexture)> SDL_DestroyTexture{this, "SDL_DestroyTexture"};
  Function<decltype(::SDL_UpdateTexture)> SDL_UpdateTexture{this, "SDL_UpdateTexture"};
  Function<decltype(::SDL_RenderCopy)> SDL_RenderCopy{this, "SDL_RenderCopy"};
  Function<decltype(::SDL_RenderPresent)> SDL_RenderPresent{this, "SDL_RenderPresent"};
  Function<decltype(::SDL_CreateRGBSurfaceWithFormat)> SDL_CreateRGBSurfaceWithFormat{
      this, "SDL_CreateRGBSurfaceWithFormat"};
  Function<decltype(::SDL_ConvertSurfaceFormat)> SDL_ConvertSurfaceFormat{this, "SDL_ConvertSurfaceFormat"};
  Function<decltype(::SDL_FreeSurface)> SDL_FreeSurface{this, "SDL_FreeSurface"};
  Function<decltype(::SDL_RWFromFile)> SDL_RWFromFile{this, "SDL_RWFromFile"};
  Function<decltype(::SDL_LoadBMP_RW)> SDL_LoadBMP_RW{this, "SDL_LoadBMP_RW"};
  Function<decltype(::SDL_SetColorKey)> SDL_SetColorKey{this, "SDL_SetColorKey"};
  Function<decltype(::SDL_FillRect)> SDL_FillRect{this, "SDL_FillRect"};
  Function<decltype(::SDL_UpperBlit)> SDL_UpperBlit{this, "SDL_UpperBlit"};
  Function<decltype(::SDL_PollEvent)> SDL_PollEvent{this, "SDL_PollEvent"};
  Function<decltype(::SDL_ShowCursor)> SDL_ShowCursor{this, "SDL_ShowCursor"};
  Function<decltype(::SDL_SetRelativeMouseMode)> SDL_SetRelativeMouseMode{this, "SDL_SetRelativeMouseMode"};

 private:
  void* resolveEntry(const char* name);
};
