/*
 * Sets up what one graph's editor shares: a canvas model built on the session, a small store for
 * the view's state, and the tools that the components inside read from context. The outer
 * component creates the model and starts its upkeep, then wraps the workspace in React Flow's
 * provider. Inside that, a second provider can convert screen positions and so offers the adding
 * of components. A new node goes from a chosen place through a session edit to the selection and
 * the open settings.
 */
import type { OrchestrationComponentCatalog } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { ReactFlowProvider, useReactFlow } from "@xyflow/react";
import { useEffect, useImperativeHandle, useMemo, useState, type ReactNode, type Ref } from "react";
import { createStore } from "../../data/store.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { InspectorCatalogue } from "../inspector/catalogue.ts";
import { useGraphAnalysis } from "./canvas/analysis.ts";
import { defaultNodeSize, NODE_SIZE } from "./canvas/geometry.ts";
import { CanvasModel } from "./canvas/model.ts";
import { findFreePositionNear } from "./canvas/placement.ts";
import { onlyWayOn } from "./connections.ts";
import { EditorContext, ResourceNamesContext, type EditorTools, type EditorView } from "./context.ts";
import { EditorWorkspace } from "./EditorWorkspace.tsx";
import { addNode, addNodeAfter, insertNodeOnEdge } from "./edits.ts";
import type { GraphSession } from "./session/session.ts";
import type { NodeValidationContext } from "./validation/nodeIssues.ts";

/** Beside the canvas while no node's settings are open. */
export interface EditorPanel {
  readonly title: string;
  readonly content: ReactNode;
}

export interface OrchestrationEditorProps {
  readonly session: GraphSession;
  /** Remembers where the canvas was left. */
  readonly viewportKey: string;
  readonly isEditable: boolean;
  /** Undefined while it loads. */
  readonly catalog: OrchestrationComponentCatalog | undefined;
  readonly inspector: InspectorCatalogue;
  readonly validation: NodeValidationContext;
  /** Of what configurations refer to by its id. */
  readonly resourceNames?: ReadonlyMap<string, string>;
  readonly memberName: (actorId: string) => string | undefined;
  readonly problemText: (failure: unknown) => string;
  readonly panel: "problems" | EditorPanel | undefined;
  /** A new object each time that somebody opens the panel, which then shows in place of a node's settings. */
  readonly panelRequest?: object | undefined;
  readonly onPanelClose: () => void;
  readonly onShowProblems: () => void;
  /** In sight from the beginning, wherever the canvas was left. */
  readonly newNodeIds?: readonly string[] | undefined;
  /** In an empty graph, beside the ways to begin one. */
  readonly templates?: ReactNode;
  /** Below the canvas. */
  readonly footer?: ReactNode;
  /** Over the canvas. */
  readonly overlay?: ReactNode;
  /** For what stands beside the editor. */
  readonly tools?: Ref<EditorTools | undefined>;
}

/**
 * One shared map, so that the context value stays the same between renders when no names are
 * given.
 */
const NO_NAMES: ReadonlyMap<string, string> = new Map();

function EditorProvider({
  children,
  canvas,
  ...props
}: OrchestrationEditorProps & { readonly canvas: CanvasModel; readonly children: ReactNode }) {
  const { session, isEditable } = props;
  // Needs ReactFlowProvider above it, which is why this provider is a component of its own and not
  // part of OrchestrationEditor.
  const { screenToFlowPosition } = useReactFlow();
  // Created in the initialiser, so the store lasts as long as the mounted editor and later renders
  // don't reset it.
  const view = useState(() =>
    createStore<EditorView>({ palette: undefined, isInspecting: false, focusRequest: 0, openSubflows: [] }),
  )[0];

  const middle = () => {
    // Without the canvas element all measures are 0, and the place is derived from the window's
    // corner.
    const {
      left = 0,
      top = 0,
      width = 0,
      height = 0,
    } = document.querySelector("[data-slot=graph-canvas]")?.getBoundingClientRect() ?? {};
    // A third of the way down rather than half: with top 60 and height 900 the screen y is 360.
    // The x is centred by taking off half a node's width in flow units.
    const { x, y } = screenToFlowPosition({ x: left + width / 2, y: top + height / 3 });
    return { x: x - NODE_SIZE.width / 2, y };
  };
  const addComponent: EditorTools["addComponent"] = useStableCallback(
    (componentKey, { position, end, edge, groupId }) => {
      const { definition } = session;
      // Whoever wants another branch draws it.
      const between = edge ?? (end && !position ? onlyWayOn(definition, end) : undefined);
      // Tries three ways in order. With an edge, given or found as the only way on from the open
      // end, the node is inserted there. If that yields nothing and there is an end without a
      // position, the node is placed after that end. Otherwise it goes to a free spot near the
      // given position or the canvas's middle, with the end and group passed along. A given
      // position therefore rules out the search for an edge, but not an edge that was passed in.
      const added =
        (between && insertNodeOnEdge(definition, componentKey, between, canvas.sizes)) ??
        (end && !position
          ? addNodeAfter(definition, componentKey, end, canvas.sizes)
          : addNode(
              componentKey,
              findFreePositionNear(
                definition,
                position ?? middle(),
                defaultNodeSize({ componentKey, minimized: false }),
                canvas.sizes,
              ),
              end,
              groupId,
            ));
      // The edit comes first, so that the selected id belongs to a node in the graph.
      session.edit(...added.commands);
      canvas.select([added.nodeId]);
      // The counter changes even if the settings are already open: going from 3 to 4 is a new
      // request, where setting isInspecting to true again would change nothing.
      view.set({ isInspecting: true, focusRequest: view.get().focusRequest + 1 });
    },
  );
  // Keeps its identity until a dependency changes, so readers of the context aren't drawn again
  // with each render of the editor.
  const tools = useMemo(
    (): EditorTools => ({
      session,
      canvas,
      view,
      isEditable,
      // Does nothing in a graph that can't be edited, so callers needn't check for themselves.
      openPalette: (palette) => isEditable && view.set({ palette }),
      addComponent,
    }),
    [session, canvas, view, isEditable, addComponent],
  );
  useImperativeHandle(props.tools, () => tools, [tools]);
  return (
    <EditorContext value={tools}>
      <ResourceNamesContext value={props.resourceNames ?? NO_NAMES}>{children}</ResourceNamesContext>
    </EditorContext>
  );
}

/** Draws and configures one graph. */
export function OrchestrationEditor(props: OrchestrationEditorProps) {
  const { session, validation } = props;
  const t = useTranslate();
  // Built once for each mount from the first session. Another session in a later render would not
  // replace it, so the caller has to mount the editor anew for a different graph.
  const canvas = useState(() => new CanvasModel(session, t))[0];
  // What follow returns becomes the effect's cleanup, which React runs when the editor goes away.
  useEffect(() => canvas.follow(), [canvas]);
  useGraphAnalysis(session, canvas, validation);
  return (
    <ReactFlowProvider>
      <EditorProvider {...props} canvas={canvas}>
        <EditorWorkspace {...props} />
      </EditorProvider>
    </ReactFlowProvider>
  );
}
