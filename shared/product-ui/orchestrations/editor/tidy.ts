/*
 * Arranges the nodes of the open graph on request and tells whether a run is under way. A run
 * waits until the measured sizes settle, passes definition and sizes to the layout, and applies
 * the returned commands to the session, unless the nodes or edges were replaced meanwhile. One
 * controller in a ref marks the current run, so a second call does nothing and the effect's
 * cleanup can abort it.
 */
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { useReactFlow, useReactFlowStoreApi } from "@xyflow/react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { OrchestrationLayoutError, tidyGraph } from "../layout/tidyGraph.ts";
import { NODE_SIZE } from "./canvas/geometry.ts";
import { waitForStableLayoutMeasurements } from "./canvas/measurements.ts";
import { useEditor } from "./context.ts";
import { flowDirection } from "./edits.ts";

const nextFrame = () => new Promise<void>((resolve) => requestAnimationFrame(() => resolve()));

/** Lays the graph out, or only the selected nodes. One undo brings the old picture back. */
export function useTidy() {
  const t = useTranslate();
  const { session, canvas, isEditable } = useEditor();
  const flow = useReactFlow();
  const { viewportStore } = useReactFlowStoreApi();
  // Both the lock against a second run and the handle that stops the first. It is a ref because
  // `tidy` must see the change at once, before any render.
  const running = useRef<AbortController>(undefined);
  const [isTidying, setTidying] = useState(false);
  const isCutOff = useRef(false);
  const goOn = useEffectEvent(() => void tidy());
  // Nothing can be measured on a hidden page, which is laid out once it is shown again.
  useEffect(() => {
    if (isCutOff.current) goOn();
    return () => {
      // Must be read before the controller is cleared below, or an interrupted run would not be
      // taken up again when the effect is next set up.
      isCutOff.current = running.current !== undefined;
      running.current?.abort();
      running.current = undefined;
    };
  }, []);

  /** Call it before the nodes move, and the result afterwards: what is in the middle stays there. */
  function holdMiddle(): () => void {
    const { x, y, zoom } = flow.getViewport();
    const { width, height } = viewportStore.getState();
    const { sizes } = canvas;
    // Distance on screen between a node's centre and the viewport's. With x 100, width 200, zoom
    // 0.5 and a viewport offset of 50, the centre is at (100 + 100) * 0.5 + 50 = 150, which is 250
    // from the middle of a viewport 800 wide.
    const distance = ({ id, position }: OrchestrationNode) => {
      const size = sizes[id] ?? NODE_SIZE;
      return Math.hypot(
        (position.x + size.width / 2) * zoom + x - width / 2,
        (position.y + size.height / 2) * zoom + y - height / 2,
      );
    };
    const [middle] = session.definition.nodes.toSorted((one, other) => distance(one) - distance(other));
    return () => {
      const { position } = session.definition.nodes.find(({ id }) => id === middle?.id) ?? {};
      if (!middle || !position) return;
      // Shifts the viewport against the node's own move: from x 100 to 300 at zoom 0.5, the offset
      // drops by 100.
      void flow.setViewport({
        x: x - (position.x - middle.position.x) * zoom,
        y: y - (position.y - middle.position.y) * zoom,
        zoom,
      });
    };
  }

  async function tidy() {
    if (!isEditable || running.current) return;
    const controller = new AbortController();
    running.current = controller;
    setTidying(true);
    try {
      const direction = flowDirection(session.definition);
      const { selectedNodeIds } = canvas.store.get();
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
      const { nodes, edges } = session.definition;
      const commands = await tidyGraph(request.definition, request.options, controller.signal);
      // Compared by identity, so any replaced array counts as a change, and commands computed for
      // the older graph are dropped.
      if (session.definition.nodes !== nodes || session.definition.edges !== edges)
        throw new Error("ORCHESTRATION_LAYOUT_STALE");
      const keepMiddle = holdMiddle();
      session.applyLayout(commands);
      // With two or more nodes selected only those were laid out, so the viewport is left alone. A
      // single selected node counts as none.
      if (selectedNodeIds.length <= 1) keepMiddle();
    } catch (failure) {
      if (controller.signal.aborted) return;
      if (failure instanceof OrchestrationLayoutError) {
        productToast.error(t(`orchestration.layout.${failure.code}`));
        canvas.select(failure.nodeIds);
      } else productToast.error(t("orchestration.canvas.tidyFailed"));
    } finally {
      // An aborted run finds the ref empty or held by its successor, whose state it must not
      // reset.
      if (running.current === controller) {
        running.current = undefined;
        setTidying(false);
      }
    }
  }
  return { isTidying, tidy: () => void tidy() };
}
