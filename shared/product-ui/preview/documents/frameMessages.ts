import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** Accepts messages only from the frame's own window, and only while it shows the origin of `source`. */
export function watchFrameMessages(
  frame: HTMLIFrameElement,
  source: string,
  listener: (message: ValueRecord) => void,
): () => void {
  const origin = URL.parse(source)?.origin;
  const onMessage = (event: MessageEvent) => {
    if (event.source === frame.contentWindow && event.origin === origin && isRecord(event.data))
      listener(event.data);
  };
  window.addEventListener("message", onMessage);
  return () => window.removeEventListener("message", onMessage);
}

export const watchPreviewDenied = (frame: HTMLIFrameElement, source: string, onDenied: () => void) =>
  watchFrameMessages(frame, source, ({ type }) => type === "corvane-preview-denied" && onDenied());

/** The host has refused the frame, or it did not load. */
export function watchFrameFailure(source: string, onFailure: () => void): () => void {
  const onMessage = ({ source: sender, data }: MessageEvent) => {
    if (
      sender === window &&
      isRecord(data) &&
      data["type"] === "corvane:preview-frame-failure" &&
      data["url"] === source
    )
      onFailure();
  };
  window.addEventListener("message", onMessage);
  return () => window.removeEventListener("message", onMessage);
}
