import { useEffect, useRef, type SyntheticEvent } from "react";
import { findLength } from "./findLength.ts";

interface MediaProps {
  readonly kind: "audio" | "video";
  /** May change, as when the page has been hidden: it goes on where it was. Give it another key for another file. */
  readonly url: string | undefined;
  readonly "aria-label": string;
  readonly width?: number | undefined;
  readonly className?: string;
  readonly onError?: () => void;
}

/** Sound or a film with the browser's own controls. It stops while its page is hidden. */
export function Media({ kind: Element, url, ...props }: MediaProps) {
  const element = useRef<HTMLVideoElement>(null);
  const timeS = useRef(0);
  useEffect(() => {
    const media = element.current;
    return () => media?.pause();
  }, []);
  function remember({ currentTarget: { readyState, currentTime } }: SyntheticEvent<HTMLMediaElement>): void {
    // Another address begins at 0 until its first data are there.
    if (readyState > 0) timeS.current = currentTime;
  }
  return (
    <Element
      {...props}
      ref={element}
      src={url}
      controls
      onTimeUpdate={remember}
      onSeeked={remember}
      onLoadedMetadata={({ currentTarget }) => {
        if (timeS.current > 0) currentTarget.currentTime = timeS.current;
        findLength(currentTarget);
      }}
      onPause={({ currentTarget }) => findLength(currentTarget)}
    />
  );
}
