/*
 * Connects the editor's selection with the system clipboard, for keyboard events and for a copy
 * started by other means. Copying widens the selection to what stands in it and turns it into
 * text; pasting reads such text back and hands the graph to `land`. The selection and definition
 * are read when the action happens, so the handlers don't work on an old state. Text fields keep
 * the browser's own behaviour.
 */
import {
  clipboardRefusal,
  copyNodes,
  originalsOf,
} from "@corvane/client-sdk/orchestrations/clipboard/copies.ts";
import { readOrchestrationClipboardPayload } from "@corvane/client-sdk/orchestrations/clipboard/payload.ts";
import type { ClipboardEvent } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { copyTextToClipboard } from "../../components/text/copyText.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useClipboardScope } from "../clipboard/scope.ts";
import { selectNodesForCopy } from "./canvas/placement.ts";
import { useEditor } from "./context.ts";
import { isTextField } from "./keyboard.ts";
import type { Landing } from "./landing.ts";

/** Copies and pastes nodes. Secrets never reach the system's clipboard. */
export function useGraphClipboard({ land }: Pick<Landing, "land">) {
  const scope = useClipboardScope();
  const t = useTranslate();
  const { session, canvas, isEditable } = useEditor();

  const copied = (): string | undefined => {
    const { nodes, edges } = session.definition;
    // Just the nodes are used here, to settle the ids; a loop's last step selected without its
    // loop drops out, which can leave nothing to copy.
    const chosen = selectNodesForCopy(nodes, edges, canvas.store.get().selectedNodeIds).nodes;
    if (chosen.length === 0) return undefined;
    return copyNodes(
      session.definition,
      chosen.map(({ id }) => id),
      scope,
    );
  };

  const read = (text: string) => {
    const payload = readOrchestrationClipboardPayload(text);
    if (!payload) return undefined;
    // Text that isn't a payload is passed over silently, while a payload that is refused tells the
    // user why.
    const refusal = clipboardRefusal(payload, scope);
    if (!refusal) return originalsOf(payload, text, scope);
    productToast.error(t(`orchestration.clipboard.${refusal}`));
    return undefined;
  };

  const paste = (text: string): boolean => {
    const graph = read(text);
    if (!graph || !isEditable || graph.nodes.length === 0) return false;
    land(graph);
    return true;
  };

  const onCopy = (event: ClipboardEvent, isCut: boolean) => {
    // An uncollapsed selection means that text is marked on the page, and the browser then copies
    // that instead.
    if (isTextField(event.target) || getSelection()?.isCollapsed === false) return;
    const text = copied();
    if (text === undefined) return;
    // Without this the browser would put its own content on the clipboard in place of the data set
    // here.
    event.preventDefault();
    event.clipboardData.setData("text/plain", text);
    // Where the editor is read-only, a cut copies and deletes nothing.
    if (isCut && isEditable)
      session.edit({ type: "DELETE_NODES", nodeIds: [...canvas.store.get().selectedNodeIds] });
  };

  return {
    events: {
      onCopy: (event: ClipboardEvent) => onCopy(event, false),
      onCut: (event: ClipboardEvent) => onCopy(event, true),
      onPaste: (event: ClipboardEvent) => {
        // The default is prevented only after something has landed; other text goes on to the
        // browser.
        if (!isTextField(event.target) && paste(event.clipboardData.getData("text/plain")))
          event.preventDefault();
      },
    },
    copy: async () => {
      const text = copied();
      if (text !== undefined)
        await copyTextToClipboard(text).catch(() => productToast.error(t("common.copyFailed")));
    },
  };
}

export type GraphClipboard = ReturnType<typeof useGraphClipboard>;
