import { useEffect, useState } from "react";
import { createStore, type Store } from "../../data/store.ts";
import { findLength } from "./findLength.ts";

export interface PlaybackState {
  readonly timeMs: number;
  /** 0 until it is known. */
  readonly durationMs: number;
  readonly isPlaying: boolean;
  readonly rate: number;
  readonly hasFailed: boolean;
}

export const PLAYBACK_RATES = [0.75, 1, 1.25, 1.5, 2] as const;

/** A sound that a `Player` steers, and that other parts of a screen follow through `store`. */
export interface Playback {
  readonly store: Store<PlaybackState>;
  readonly play: (atMs?: number) => void;
  readonly pause: () => void;
  readonly toggle: () => void;
  readonly seek: (atMs: number) => void;
  readonly skip: (byMs: number) => void;
  readonly setRate: (rate: number) => void;
}

function createPlayback(
  url: string,
  sound: HTMLMediaElement,
  knownDurationMs: number,
): Playback & { readonly open: () => () => void } {
  sound.preload = "metadata";
  const store = createStore<PlaybackState>({
    timeMs: 0,
    durationMs: knownDurationMs,
    isPlaying: false,
    rate: 1,
    hasFailed: false,
  });
  function update(): void {
    const { currentTime, duration, paused, playbackRate, error } = sound;
    store.set({
      timeMs: Math.round(currentTime * 1000),
      durationMs: Number.isFinite(duration) ? Math.round(duration * 1000) : knownDurationMs,
      isPlaying: !paused,
      rate: playbackRate,
      hasFailed: error !== null,
    });
  }
  function seek(atMs: number): void {
    sound.currentTime = Math.max(0, Math.min(atMs / 1000, sound.duration || Infinity));
    update();
  }
  function play(atMs?: number): void {
    // What failed for want of a connection can be had again.
    if (sound.error) sound.load();
    if (atMs !== undefined) seek(atMs);
    sound.play().catch(update);
  }
  return {
    store,
    play,
    seek,
    pause: () => sound.pause(),
    toggle: () => (sound.paused ? play() : sound.pause()),
    skip: (byMs) => seek(sound.currentTime * 1000 + byMs),
    setRate(rate) {
      sound.defaultPlaybackRate = rate;
      sound.playbackRate = rate;
    },
    open() {
      const end = new AbortController();
      for (const event of [
        "timeupdate",
        "durationchange",
        "play",
        "pause",
        "ended",
        "ratechange",
        "error",
        "seeked",
      ])
        sound.addEventListener(event, update, { signal: end.signal });
      for (const event of knownDurationMs > 0 ? [] : ["loadedmetadata", "pause"])
        sound.addEventListener(event, () => findLength(sound), { signal: end.signal });
      sound.src = url;
      // A hidden page comes back where it was.
      sound.currentTime = store.get().timeMs / 1000;
      return () => {
        end.abort();
        sound.pause();
        // Ends the download too.
        sound.removeAttribute("src");
        sound.load();
      };
    },
  };
}

/**
 * Stops when the component goes. Give the component another key for another sound. A film brings its element.
 * A length that is known already needn't be found out, for which the browser may have to read all of it.
 */
export function usePlayback(url: string, durationMs = 0, media?: HTMLMediaElement): Playback {
  const [playback] = useState(() => createPlayback(url, media ?? new Audio(), durationMs));
  useEffect(() => playback.open(), [playback]);
  return playback;
}
