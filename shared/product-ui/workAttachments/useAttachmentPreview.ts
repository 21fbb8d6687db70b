/*
 * Runs a preview loader and turns its outcome into state for a viewer: a ready preview, an error
 * text or a conversion in progress. The state remembers the key it was loaded for, so that of
 * another file is ignored without a reset. A settled state stops the effect, and clearing it
 * through `retry` starts it again.
 */
import type { Translate } from "@corvane/localization";
import { useEffect, useEffectEvent, useState } from "react";
import { useReadOnReconnection } from "../data/reconnection.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { LoadPreview, ReadyAttachmentPreview } from "./types.ts";

export interface PreviewState {
  readonly preview?: ReadyAttachmentPreview;
  readonly errorText?: string;
  readonly isConverting?: boolean;
  readonly retry: () => void;
}

/** Loads once for each key, also when its tab was hidden in between, and polls while the file is converted. */
export function useAttachmentPreview(key: string, loadPreview: LoadPreview): PreviewState {
  const t = useTranslate();
  const [state, setState] = useState<
    Omit<PreviewState, "retry"> & { readonly key: string; readonly t: Translate }
  >();
  // The adapter has worded the failure, which only another try says in another language.
  const current = state?.key === key && (state.errorText === undefined || state.t === t) ? state : undefined;
  // Converting doesn't count as settled, so that state leaves the effect and its timer running.
  const isSettled = Boolean(current?.preview ?? current?.errorText);
  // Callers may pass a new function in each render without restarting the load.
  const load = useEffectEvent(loadPreview);
  useEffect(() => {
    if (isSettled) return;
    const controller = new AbortController();
    const { signal } = controller;
    let timer: ReturnType<typeof setTimeout> | undefined;
    async function attempt(): Promise<void> {
      try {
        const result = await load(signal);
        // A result that arrives after the abort never reaches the state, so its local HTML has to
        // be released here.
        if (result.status === "ready")
          return signal.aborted ? result.localHtml?.release() : setState({ key, t, preview: result });
        // Keeps an ended effect from setting a new timer; the catch below ignores the error.
        signal.throwIfAborted();
        setState({ key, t, isConverting: true });
        timer = setTimeout(() => void attempt(), result.retryAfterMs);
      } catch (failure) {
        if (!signal.aborted)
          setState({
            key,
            t,
            errorText: (failure instanceof Error && failure.message) || t("attachment.loadFailed"),
          });
      }
    }
    void attempt();
    return () => {
      controller.abort();
      clearTimeout(timer);
    };
  }, [key, isSettled, t]);
  // From here on the state owns the local HTML: it is released when another preview takes its
  // place or the component unmounts.
  const release = current?.preview?.localHtml?.release;
  useEffect(() => release, [release]);
  const retry = () => setState(undefined);
  useReadOnReconnection(current?.errorText !== undefined, retry);
  return { ...current, retry };
}
