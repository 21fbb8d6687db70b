/** Later than any recording ends; a browser takes no infinite position. */
const BEYOND_THE_END_S = 1e9;

/**
 * A film or sound that a browser has recorded doesn't say how long it is, and so can't be played from just any
 * point. Its length is known once the browser has been at its end. Whoever plays it meanwhile comes first.
 */
export function findLength(media: HTMLMediaElement): void {
  const { duration, paused, currentTime } = media;
  if (duration !== Infinity || !paused || currentTime === BEYOND_THE_END_S) return;
  const search = new AbortController();
  const { signal } = search;
  const goBack = () => {
    search.abort();
    media.currentTime = currentTime;
  };
  // Before all others hear of it, who would show the end as the place where it stands.
  media.addEventListener("durationchange", goBack, { signal, capture: true });
  media.addEventListener("play", goBack, { signal, capture: true });
  media.addEventListener("seeking", () => media.currentTime !== BEYOND_THE_END_S && search.abort(), {
    signal,
  });
  media.currentTime = BEYOND_THE_END_S;
}
