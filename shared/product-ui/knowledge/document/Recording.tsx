/*
 * Plays a sound or film document beside the text of what is said in it. A single media element,
 * made outside JSX, is handed to `usePlayback`; the resulting `playback` object is what the film
 * area, the passages and the player bar all work with, so they act on the same position. The
 * passages appear once the speech is ready and nothing is processing, and until then a message
 * takes their place.
 */
import { SPEECH_FILE_MAX_MB } from "@corvane/client-sdk/files/uploadLimits.ts";
import type { KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { useEffect, useRef, useState } from "react";
import { Player } from "../../components/media/Player.tsx";
import { usePlayback } from "../../components/media/playback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { PassageText } from "./PassageText.tsx";
import { useOncePer } from "../../data/useOncePer.ts";

interface RecordingProps {
  readonly document: KnowledgeDocument;
  readonly url: string;
  readonly isFilm: boolean;
  readonly revision?: number | undefined;
  readonly passage?: number | undefined;
  readonly words?: string | undefined;
  /** Plays from there; another object plays again. */
  readonly start?: PlayStart | undefined;
}

export interface PlayStart {
  readonly atMs: number;
}

/**
 * Has no entry for "ready", because that status normally shows the passages. A document that is
 * "ready" while `processing` is set borrows the "pending" text.
 */
const SPEECH_TEXTS = {
  pending: "knowledgeCenter.mediaPending",
  failed: "knowledgeCenter.mediaFailed",
  noSpeech: "knowledgeCenter.mediaNoSpeech",
  unavailable: "knowledgeCenter.mediaTimingUnavailable",
} as const;

function createMedia(isFilm: boolean): HTMLMediaElement {
  const media = window.document.createElement(isFilm ? "video" : "audio");
  media.className = "mx-auto max-h-full max-w-full";
  return media;
}

/** Sound or a film with what is said in it. Give it another key for another one. */
export function Recording({ document, url, isFilm, revision, passage, words, start }: RecordingProps) {
  const t = useTranslate();
  // The state initializer runs once, so the element survives re-renders, but a later change of
  // `isFilm` would not swap a video for an audio element.
  const [media] = useState(() => createMedia(isFilm));
  const playback = usePlayback(url, document.durationMs, media);
  const screen = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Sound has no box to go into, so its element stays out of the page and is driven through
    // `playback` alone.
    if (!isFilm) return;
    screen.current?.append(media);
    return () => media.remove();
  }, [media, isFilm]);
  useOncePer(start, ({ atMs }) => playback.play(atMs));

  const { speechStatus = "ready", processing, byteSize } = document;
  // The limit is in units of 1024 * 1024 bytes and is itself still allowed: with a limit of 25, a
  // file of 26,214,400 bytes is not too large, and one byte more is.
  const isTooLarge = speechStatus === "unavailable" && byteSize > SPEECH_FILE_MAX_MB * 1024 * 1024;
  return (
    <>
      {isFilm && (
        <div
          ref={screen}
          className="flex h-2/5 min-h-40 shrink-0 items-center justify-center bg-canvas p-3"
          onClick={playback.toggle}
        />
      )}
      {speechStatus === "ready" && processing === undefined ? (
        <PassageText {...{ document, revision, passage, words, playback }} />
      ) : (
        <p className="m-auto max-w-96 px-6 text-center text-muted">
          {isTooLarge
            ? t("knowledgeCenter.mediaTooLarge", { max: SPEECH_FILE_MAX_MB })
            : t(SPEECH_TEXTS[speechStatus === "ready" ? "pending" : speechStatus])}
        </p>
      )}
      <Player playback={playback} />
    </>
  );
}
