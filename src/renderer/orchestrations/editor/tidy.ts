/*
 * Lays out the session's graph, one run at a time. A run waits until the canvas measurements have
 * settled, computes layout commands from that request, checks that the graph is still the one it
 * started from, and only then changes the session. Leaving the page aborts the run through its
 * controller, which ends it silently; other failures end in a toast.
 */
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useShowAll } from "@corvane/product-ui/components/graphs/GraphCanvas.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useRef, useState } from "react";
import { OrchestrationLayoutError, tidyGraph } from "../layout/tidyGraph.ts";
import { waitForStableLayoutMeasurements } from "./canvas/measurements.ts";
import { useEditor } from "./context.ts";
import { flowDirection } from "./edits.ts";

const nextFrame = () => new Promise<void>((resolve) => requestAnimationFrame(() => resolve()));

/** Lays the graph out, or only the selected nodes. One undo brings the old picture back. */
export function useTidy() {
  const t = useTranslate();
  const { session, canvas, isEditable } = useEditor();
  const showAll = useShowAll();
  // A ref, because a second call in the same render must already see the run; `isTidying` only
  // changes with the next render and is there for display.
  const running = useRef<AbortController>(undefined);
  const [isTidying, setTidying] = useState(false);
  useEffect(() => () => running.current?.abort(), []);

  async function tidy() {
    if (!isEditable || running.current) return;
    const controller = new AbortController();
    running.current = controller;
    setTidying(true);
    try {
      const direction = flowDirection(session.definition);
      const { selectedNodeIds } = canvas.store.get();
      // A function, so that each call reads the definition and the node sizes anew while
      // measurements still come in. The selection is taken once, before the wait. With none or one
      // node selected, `nodeIds` is left out and the whole graph is laid out.
      const buildRequest = () => ({
        definition: session.definition,
        options: {
          direction,
          measurements: Object.fromEntries(
            // What is off screen may not have been drawn yet.
            canvas.store.get().nodes.map(
              ({ id, measured, width, height, initialWidth = 0, initialHeight = 0, data }) =>
                [
                  id,
                  {
                    width: width ?? measured?.width ?? initialWidth,
                    height: height ?? measured?.height ?? initialHeight,
                    direction: data.direction,
                  },
                ] as const,
            ),
          ),
          ...(selectedNodeIds.length > 1 && { nodeIds: selectedNodeIds }),
        },
      });
      const request = await waitForStableLayoutMeasurements(
        buildRequest,
        () => session.definition,
        nextFrame,
        controller.signal,
      );
      // Taken after the wait and compared by identity below: if either array was replaced during
      // the computation, the commands belong to an outdated graph and are dropped.
      const { nodes, edges } = session.definition;
      const commands = await tidyGraph(request.definition, request.options, controller.signal);
      if (session.definition.nodes !== nodes || session.definition.edges !== edges)
        throw new Error("ORCHESTRATION_LAYOUT_STALE");
      session.applyLayout(commands);
      // The canvas draws the new places in the first frame, and knows them from the second on.
      await nextFrame();
      await nextFrame();
      // After a partial layout the view stays where the user was working.
      if (selectedNodeIds.length <= 1) showAll();
    } catch (failure) {
      if (controller.signal.aborted) return;
      if (failure instanceof OrchestrationLayoutError) {
        productToast.error(t(`orchestration.layout.${failure.code}`));
        canvas.select(failure.nodeIds);
      } else productToast.error(t("orchestration.canvas.tidyFailed"));
    } finally {
      // Runs after an abort or error too; otherwise the check at the top would block every later
      // run.
      running.current = undefined;
      setTidying(false);
    }
  }
  return { isTidying, tidy: () => void tidy() };
}
