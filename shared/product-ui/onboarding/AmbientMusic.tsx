import Music from "lucide-react/icons/music";
import { useEffect, useRef, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";

const TRACKS = 3;
const VOLUME = 0.4;

/** A switch for quiet music, one piece after the other. It is off until somebody wants it. */
export function AmbientMusic({ basePath, label }: { readonly basePath: string; readonly label: string }) {
  const audio = useRef<HTMLAudioElement>(null);
  const [on, setOn] = useState(false);
  const [track, setTrack] = useState(0);

  useEffect(() => {
    const player = audio.current;
    if (!player) return;
    if (!on) return player.pause();
    player.volume = VOLUME;
    player.play().catch((failure: unknown) => {
      // Only whoever switches it off again aborts it.
      if (!(failure instanceof DOMException && failure.name === "AbortError")) setOn(false);
    });
  }, [on, track]);

  return (
    <>
      <audio
        ref={audio}
        preload="none"
        src={`${basePath}/ambient-classical-${track + 1}.mp3`}
        onEnded={() => setTrack((track + 1) % TRACKS)}
      />
      <Button
        tone="ghost"
        aria-pressed={on}
        className="text-muted aria-pressed:text-accent-ink"
        onClick={() => setOn(!on)}
      >
        <Music aria-hidden="true" className="size-4" />
        {label}
      </Button>
    </>
  );
}
