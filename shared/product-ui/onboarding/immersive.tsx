/*
 * Has the shared parts of the immersive onboarding: a decorative background, the copy of a stage,
 * and looping background music. The first two are plain markup; the music hook keeps one audio
 * element and starts or pauses it as its arguments change.
 */
import { useEffect, useRef, type ReactNode, type Ref } from "react";

const VOLUME = 0.42;

export const ProductImmersiveBackground = ({ step }: { readonly step: number }) => (
  <div aria-hidden="true" className={`cvn-immersive-background cvn-immersive-background-step-${step}`}>
    <div className="cvn-immersive-ambient-a" />
    <div className="cvn-immersive-ambient-b" />
    <div className="cvn-immersive-grain" />
  </div>
);

interface StageCopyProps {
  readonly title: string;
  readonly titleRef?: Ref<HTMLHeadingElement>;
  readonly eyebrow?: string;
  readonly body?: string;
  readonly children?: ReactNode;
}

export function ProductImmersiveStageCopy({ title, titleRef, eyebrow, body, children }: StageCopyProps) {
  return (
    <div className="cvn-immersive-stage-copy">
      {eyebrow && <p className="cvn-immersive-stage-eyebrow mb-1 text-sm text-muted">{eyebrow}</p>}
      <h1
        ref={titleRef}
        tabIndex={-1}
        id="immersive-onboarding-title"
        className="text-2xl font-semibold tracking-tight outline-none"
      >
        {title}
      </h1>
      {body && <p className="mt-1.5 max-w-104 text-muted">{body}</p>}
      {children}
    </div>
  );
}

/** Loops a track while enabled. A start that the browser refuses is tried again on the next input. */
export function useImmersiveAmbientAudio(enabled: boolean, source: string): void {
  // Kept between runs of the effect, so a new track or a restart reuses the same element.
  const player = useRef<HTMLAudioElement>(undefined);
  useEffect(() => {
    if (!enabled) {
      // The cleanup of the previous run has already paused it; this makes the next start begin at
      // the beginning.
      if (player.current) player.current.currentTime = 0;
      return undefined;
    }
    player.current ??= Object.assign(new Audio(), { loop: true, volume: VOLUME });
    const audio = player.current;
    // Compares the attribute, because the `src` property returns the resolved address, which would
    // differ from a relative `source`.
    if (audio.getAttribute("src") !== source) audio.setAttribute("src", source);
    const retrying = new AbortController();
    const start = () =>
      void audio.play().then(
        () => retrying.abort(),
        () => undefined,
      );
    for (const event of ["pointerdown", "keydown"])
      addEventListener(event, start, { signal: retrying.signal });
    start();
    return () => {
      // Removes the listeners, so that a later input can't start the paused track again.
      retrying.abort();
      audio.pause();
    };
  }, [enabled, source]);
}
