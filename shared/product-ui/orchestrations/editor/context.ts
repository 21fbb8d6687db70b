import type { OrchestrationEdge, OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import { createContext, use } from "react";
import type { Store } from "../../data/store.ts";
import type { CanvasModel } from "./canvas/model.ts";
import type { OpenEnd } from "./connections.ts";
import type { GraphSession } from "./session/session.ts";

/** Where a component is being chosen for. */
export interface PaletteRequest {
  /** On screen, where the palette opens. */
  readonly anchor: OrchestrationPoint;
  /** On the canvas; otherwise the nearest free place after the node. */
  readonly position?: OrchestrationPoint;
  readonly end?: OpenEnd;
  /** The new node comes between its two. */
  readonly edge?: OrchestrationEdge;
  readonly groupId?: string | undefined;
}

/** What the editor shows beside the graph. */
export interface EditorView {
  readonly palette: PaletteRequest | undefined;
  /** The settings of the selected node are open. */
  readonly isInspecting: boolean;
  /** Counts the times that the focus has to go to these settings. */
  readonly focusRequest: number;
  /** The setting that the next request is about; otherwise the first that is wrong, or the first. */
  readonly focusField?: string | undefined;
  /** The node that the user has been sent to, to fill in what it lacks. */
  readonly incompleteNodeId?: string | undefined;
  /** Called orchestrations that are being looked into, by their preview's id. */
  readonly openSubflows: readonly string[];
}

export interface EditorTools {
  readonly session: GraphSession;
  readonly canvas: CanvasModel;
  readonly view: Store<EditorView>;
  readonly isEditable: boolean;
  readonly openPalette: (request: PaletteRequest) => void;
  /** Adds a node where the request asks for it, and shows its settings. */
  readonly addComponent: (componentKey: string, request: Omit<PaletteRequest, "anchor">) => void;
}

/** Its members keep their identity while nothing but the graph changes. */
export const EditorContext = createContext<EditorTools | undefined>(undefined);

/**
 * Of what configurations refer to by its id. They load after the graph, and only what shows them is then drawn again.
 */
export const ResourceNamesContext = createContext<ReadonlyMap<string, string>>(new Map());

export function useEditor(): EditorTools {
  const editor = use(EditorContext);
  if (!editor) throw new Error("ORCHESTRATION_EDITOR_MISSING");
  return editor;
}
