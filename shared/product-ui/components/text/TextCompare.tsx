/*
 * Shows two texts in a read-only CodeMirror merge view under a header with their labels. React
 * renders only the frame and an empty host element; an effect builds the view inside it, and
 * builds it anew when a text, a label or the translation function changes. A resize observer on
 * the host has the two sides aligned again after a change of width.
 */
import { MergeView } from "@codemirror/merge";
import { EditorState } from "@codemirror/state";
import { EditorView, lineNumbers } from "@codemirror/view";
import { useEffect, useRef } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { markdownStyle } from "./editor/markdownStyle.ts";

interface TextCompareProps {
  readonly before: { readonly label: string; readonly text: string };
  readonly after: { readonly label: string; readonly text: string };
}

const theme = EditorView.theme({
  "&": { fontSize: "0.8125rem" },
  ".cm-content": { maxWidth: "none", padding: "0.5rem 0.75rem" },
  ".cm-gutters": { backgroundColor: "transparent", border: "none", color: "var(--color-muted)" },
  ".cm-changedLine": { backgroundColor: "var(--color-accent-soft) !important" },
  ".cm-changedText": {
    background: "color-mix(in srgb, var(--color-accent-ink) 28%, transparent) !important",
  },
  ".cm-collapsedLines": {
    background: "var(--color-fill)",
    color: "var(--color-muted)",
    padding: "0.25rem 0.75rem",
    // Signs that many fonts lack.
    "&:before, &:after": { content: "none" },
  },
});

/** By then both sides have found out how high their lines are at a new width. */
const REALIGN_AFTER_MS = 150;

/** Two versions of a text side by side; long stretches without a difference are folded. */
export function TextCompare({ before, after }: TextCompareProps) {
  const t = useTranslate();
  const host = useRef<HTMLDivElement>(null);
  // Taken out of the props so that the effect can depend on plain strings. A parent that passes
  // new objects with equal contents then keeps its view, with its scroll position and unfolded
  // lines.
  const [beforeLabel, afterLabel] = [before.label, after.label];
  const [beforeText, afterText] = [before.text, after.text];
  useEffect(() => {
    if (!host.current) return;
    // Both sides get the same setup apart from text and label. CodeMirror puts the number of
    // folded lines where a phrase has "$", so the translation receives "$" as its count.
    const side = (doc: string, label: string) => ({
      doc,
      extensions: [
        markdownStyle,
        theme,
        lineNumbers(),
        EditorView.lineWrapping,
        EditorState.readOnly.of(true),
        EditorView.contentAttributes.of({ "aria-label": label }),
        EditorState.phrases.of({ "$ unchanged lines": t("markdownEditor.unchangedLines", { count: "$" }) }),
      ],
    });
    // Three equal lines stay visible beside a change, and at least six must remain to be folded:
    // of 20 equal lines between two changes 14 are folded, of 11 none.
    const view = new MergeView({
      a: side(beforeText, beforeLabel),
      b: side(afterText, afterLabel),
      parent: host.current,
      collapseUnchanged: { margin: 3, minSize: 6 },
      // Texts that have little in common are compared roughly rather than for seconds.
      diffConfig: { scanLimit: 2000, timeout: 500 },
    });
    // Restarted on each change of size, so that dragging a window's edge realigns once, after the
    // last change.
    let timer: ReturnType<typeof setTimeout>;
    const observer = new ResizeObserver(() => {
      clearTimeout(timer);
      // Changes nothing, but aligns equal lines again.
      timer = setTimeout(() => view.reconfigure({}), REALIGN_AFTER_MS);
    });
    observer.observe(host.current);
    // The pending timer has to go along with the view, or it would reconfigure one that is already
    // destroyed.
    return () => {
      observer.disconnect();
      clearTimeout(timer);
      view.destroy();
    };
  }, [beforeText, afterText, beforeLabel, afterLabel, t]);
  return (
    <div className="flex min-h-0 grow flex-col overflow-hidden rounded-lg border border-line">
      <div className="grid shrink-0 grid-cols-2 border-b border-line bg-canvas text-sm font-medium">
        <span className="px-3 py-1.5">{beforeLabel}</span>
        <span className="border-l border-line px-3 py-1.5">{afterLabel}</span>
      </div>
      <div ref={host} data-slot="text-compare" className="min-h-0 grow overflow-y-auto" />
    </div>
  );
}
