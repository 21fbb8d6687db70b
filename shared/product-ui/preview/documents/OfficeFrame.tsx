/*
 * Shows an office document in a sandboxed frame and exchanges annotation messages with the page
 * inside. The frame element is held in state, so both effects start once it is mounted and start
 * over when it or the source changes. One effect watches for a denial or a failed load and
 * switches to the fallback. The other sends the current marks into the frame and hands marks made
 * there to the marking context.
 */
import {
  ANNOTATION_MARK,
  ANNOTATION_READY,
  ANNOTATION_STATE,
} from "@corvane/client-sdk/documents/annotationScripts.ts";
import { officePreviewAppearance } from "@corvane/client-sdk/documents/officeUrls.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { use, useEffect, useState, type ReactNode } from "react";
import * as z from "zod/mini";
import { useLocale } from "../../i18n/useTranslate.ts";
import { MarkingContext, quoteOf, share } from "../annotations/marks.ts";
import { SandboxedFrame } from "../SandboxedFrame.tsx";
import { watchFrameFailure, watchFrameMessages, watchPreviewDenied } from "./frameMessages.ts";

/**
 * Data from the frame has to pass this before it becomes a mark: a page is a whole number from 1,
 * and bounds and text go through `share` and `quoteOf`.
 */
const targetSchema = z.lazy(() => {
  const part = z.pipe(z.number(), z.transform(share));
  return z.object({
    page: z.optional(z.int().check(z.gte(1))),
    bounds: z.optional(z.object({ x: part, y: part, width: part, height: part })),
    elementType: z.optional(z.literal("text")),
    text: z.optional(z.pipe(z.string(), z.transform(quoteOf))),
    viewport: z.optional(z.object({ width: z.number(), height: z.number() })),
  });
});

interface OfficeFrameProps {
  /** As the host issued it. */
  readonly url: string;
  readonly title: string;
  /** A text of the document to open at, without white space. */
  readonly passage?: string | undefined;
  /** Shown when the viewer is refused, fails to load or denies access. */
  readonly fallback: ReactNode;
}

/** The platform's office viewer, in the user's language and theme. */
export function OfficeFrame({ url, title, passage, fallback }: OfficeFrameProps) {
  const marking = use(MarkingContext);
  // Read once at mount, so a later theme change doesn't alter the source and load the document
  // anew.
  const [isDark] = useState(() => document.documentElement.dataset["theme"] === "dark");
  const source = officePreviewAppearance(url, useLocale(), isDark);
  const [frame, setFrame] = useState<HTMLIFrameElement | null>(null);
  // Holds the source that failed, not a flag: another source is tried without a reset.
  const [failed, setFailed] = useState<string>();
  useEffect(() => {
    if (!frame) return;
    const fail = () => setFailed(source);
    const stops = [watchPreviewDenied(frame, source, fail), watchFrameFailure(source, fail)];
    return () => stops.forEach((stop) => stop());
  }, [frame, source]);
  useEffect(() => {
    if (!frame) return;
    const marks = marking?.marks.map(({ target: { page, bounds } }) => ({ page, bounds })) ?? [];
    // To any origin: the frame may still be blank, and this holds nothing of the document.
    const sendState = () =>
      frame.contentWindow?.postMessage({ type: ANNOTATION_STATE, active: marking !== undefined, marks }, "*");
    // Reaches a page that already listens, as when the marks change. One that loads later asks
    // with `ANNOTATION_READY`.
    sendState();
    return watchFrameMessages(frame, source, (message) => {
      if (message["type"] === ANNOTATION_READY) {
        sendState();
        // The passage is text of the document, so unlike the state above it goes to the source's
        // origin only.
        if (passage)
          frame.contentWindow?.postMessage(
            { type: ANNOTATION_STATE, active: marking !== undefined, marks, passage },
            new URL(source).origin,
          );
      }
      const target =
        message["type"] === ANNOTATION_MARK ? tryParse(targetSchema, message["target"]) : undefined;
      if (target) marking?.add({ target });
    });
  }, [frame, source, marking, passage]);
  return failed === source ? (
    fallback
  ) : (
    <SandboxedFrame ref={setFrame} title={title} url={source} followsTheme />
  );
}
