/*
 * Lays out the orchestration editor: the canvas with its toolbar and finder, the side panel and
 * the palette. The graph is read from the session, the selection from the canvas store, and what
 * is open from the view store; handlers write to these, and the stores' subscribers render again.
 * One selected node together with isInspecting opens its settings, which take the place of any
 * other panel. Keys pressed on the canvas go through one table of actions, so focus has to return
 * to the canvas when something over or beside it closes.
 */
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { useReactFlow } from "@xyflow/react";
import X from "lucide-react/icons/x";
import { use, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { isComposing } from "../../components/forms/composition.ts";
import { useShowAll } from "../../components/graphs/GraphCanvas.tsx";
import { glide } from "../../components/motion.ts";
import { useStore } from "../../data/store.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { RunsContext } from "../runs/context.ts";
import { EditorCanvas } from "./canvas/EditorCanvas.tsx";
import { boundsOf, isContainer, NODE_SIZE } from "./canvas/geometry.ts";
import { nodeInDirection } from "./canvas/navigation.ts";
import { cachedPorts } from "./canvas/projection.ts";
import { fitViewportToContent, panIntoView } from "./canvas/viewport.ts";
import { useGraphClipboard } from "./clipboard.ts";
import { sourcePorts } from "./connections.ts";
import { useEditor, type PaletteRequest } from "./context.ts";
import { EmptyGraph } from "./EmptyGraph.tsx";
import { handleCanvasKey } from "./keyboard.ts";
import { useLanding } from "./landing.ts";
import { useNodeActions } from "./nodeActions.ts";
import { NodeFinder } from "./NodeFinder.tsx";
import { Notices } from "./Notices.tsx";
import type { OrchestrationEditorProps } from "./OrchestrationEditor.tsx";
import { Palette } from "./palette/Palette.tsx";
import { NodePanel } from "./panel/NodePanel.tsx";
import { ProblemsPanel } from "./panel/ProblemsPanel.tsx";
import { PanelHeader, SidePanel } from "./panel/SidePanel.tsx";
import { useTidy } from "./tidy.ts";
import { SelectionBar, Toolbar } from "./Toolbar.tsx";
import { useOncePer } from "../../data/useOncePer.ts";

const MOVE_MS = 200;
/** It lies over the canvas. */
const TOOLBAR_HEIGHT = 36;
/**
 * The :is() keeps the alternatives together, so that [aria-invalid=true] can be appended and
 * applies to each of them. Fields inside a header don't count.
 */
const FIRST_FIELD = ":is(input, textarea, [contenteditable=true], [role=combobox]):not(header *)";

/**
 * Compares by id, so a node that was moved or renamed, and is a new object for it, counts as still
 * there.
 */
const without = (nodes: readonly OrchestrationNode[], others: readonly OrchestrationNode[]) => {
  const ids = new Set(others.map(({ id }) => id));
  return nodes.filter(({ id }) => !ids.has(id));
};

/** Says which step the arrow keys have come to, and where it leads; otherwise what has gone or come back. */
function SelectedStep() {
  const t = useTranslate();
  const format = useFormat();
  const { session, canvas } = useEditor();
  const selected = useStore(canvas.store, (state) => state.selectedNodeIds);
  const nodes = useStore(session.store, ({ definition }) => definition.nodes);
  const { edges } = session.definition;
  const [told, setTold] = useState({ nodes, news: "" });
  // State is set while rendering, which makes React render again before anything is shown. The
  // condition ends this, since the next pass finds the stored list equal to the current one.
  if (told.nodes !== nodes) {
    const gone = without(told.nodes, nodes);
    // If one change both removes and adds nodes, only the removal is told.
    const changed = gone.length > 0 ? gone : without(nodes, told.nodes);
    const [first] = changed;
    const name =
      first &&
      (changed.length === 1
        ? nodeName(first, gone.length > 0 ? told.nodes : nodes, t)
        : t("orchestration.canvas.hidden", { count: changed.length }));
    // A deleted node is named from the old list, as the new one no longer has it. A change that
    // neither adds nor removes keeps the news but still stores the new list, so the next
    // comparison starts from there.
    const news = name
      ? t(`orchestration.canvas.${gone.length > 0 ? "deleted" : "added"}`, { name })
      : told.news;
    setTold({ nodes, news });
  } else if (told.news && nodes.some(({ id }) => id === selected[0])) {
    // As soon as the first selected node is one in the graph, the news gives way to the step. With
    // nothing selected the news stays.
    setTold({ nodes, news: "" });
  }
  const nameOf = (id: string | undefined) => {
    const node = nodes.find((each) => each.id === id);
    return node ? nodeName(node, nodes, t) : "";
  };
  // Targets are told by name through a Set, so three edges to "A", "A" and "B" are read as two
  // names.
  const next = edges.filter((edge) => edge.sourceNodeId === selected[0]);
  const name = nameOf(selected[0]);
  // The paragraph stays mounted even when it is empty, because screen readers announce changes
  // within a status region that is already there. With several nodes selected and no news it says
  // nothing.
  return (
    <p role="status" className="sr-only">
      {told.news ||
        (selected.length === 1 &&
          (next.length > 0
            ? t("orchestration.canvas.step", {
                name,
                next: format.list(new Set(next.map(({ targetNodeId }) => nameOf(targetNodeId)))),
              })
            : name))}
    </p>
  );
}

export function EditorWorkspace({
  viewportKey,
  catalog,
  inspector,
  memberName,
  problemText,
  panel,
  panelRequest,
  onPanelClose,
  onShowProblems,
  newNodeIds = [],
  templates,
  footer,
  overlay,
}: OrchestrationEditorProps) {
  const t = useTranslate();
  const flow = useReactFlow();
  const showAll = useShowAll();
  const { session, canvas, view, isEditable, openPalette, addComponent } = useEditor();
  const root = useRef<HTMLDivElement>(null);
  const panelContent = useRef<HTMLDivElement>(null);
  /** The user has asked for the settings, and so leaves the canvas even where there are none. */
  const isOpening = useRef(false);
  const [isFinding, setFinding] = useState(false);
  const palette = useStore(view, (state) => state.palette);
  const isInspecting = useStore(view, (state) => state.isInspecting);
  const focusRequest = useStore(view, (state) => state.focusRequest);
  // A new request for the other panel has to end the inspecting, since the settings of a node
  // would be shown in its place.
  useOncePer(panelRequest, () => view.set({ isInspecting: false }));
  const isWaiting = useStore(session.store, (state) => state.isHistoryPending);
  const isEmpty = useStore(session.store, (state) => state.definition.nodes.length === 0);
  const selected = useStore(canvas.store, (state) => state.selectedNodeIds);
  // With two nodes selected this is undefined, so the settings close and the actions for a single
  // node do nothing.
  const selectedId = selected.length === 1 ? selected[0] : undefined;
  const inspectedId = isInspecting ? selectedId : undefined;
  const hasPanel = inspectedId !== undefined || panel !== undefined;
  const runs = use(RunsContext);
  const { isTidying, tidy } = useTidy();

  const nodeById = (id: string | undefined) => session.definition.nodes.find((node) => node.id === id);
  // Key handling sits on this element, so the shortcuts work only while focus is inside it.
  // Without preventScroll the browser could scroll the page to it.
  const focusCanvas = () => root.current?.focus({ preventScroll: true });

  /** Pans as little as it takes. */
  const keepInSight = (nodeIds: readonly string[]) => {
    const { sizes } = canvas;
    const bounds = boundsOf(
      session.definition.nodes.flatMap(({ id, position }) =>
        nodeIds.includes(id) ? [{ ...position, ...(sizes[id] ?? NODE_SIZE) }] : [],
      ),
    );
    // Measuring takes long while a large graph is being drawn for the first time.
    const box = bounds && root.current?.getBoundingClientRect();
    // Without bounds, or before the canvas is mounted, the viewport stays as it is.
    if (!box) return;
    const viewport = flow.getViewport();
    // The toolbar is measured in screen pixels and the nodes in units of the graph. At zoom 0.5
    // its 36 pixels cover 72 units, at zoom 2 only 18.
    const covered = TOOLBAR_HEIGHT / viewport.zoom;
    // The content grows upwards by the covered strip and its lower edge stays. At zoom 0.5 a node
    // at y 100 with height 80 becomes y 28 with height 152, so it comes to rest below the toolbar.
    const content = { ...bounds, y: bounds.y - covered, height: bounds.height + covered };
    const next = panIntoView(viewport, content, box);
    if (next.x !== viewport.x || next.y !== viewport.y) void flow.setViewport(next, glide(MOVE_MS));
  };
  const landing = useLanding(keepInSight);
  const actions = useNodeActions(landing);
  const clipboard = useGraphClipboard(landing);

  const showNodes = (nodeIds: readonly string[]) => {
    // The selection changes even if the pan below is left out for want of bounds or a box.
    canvas.select(nodeIds);
    const { sizes } = canvas;
    const bounds = boundsOf(
      session.definition.nodes.flatMap(({ id, position }) =>
        nodeIds.includes(id) ? [{ ...position, ...(sizes[id] ?? NODE_SIZE) }] : [],
      ),
    );
    const box = root.current?.getBoundingClientRect();
    if (!bounds || !box) return;
    const fitted = fitViewportToContent(flow.getViewport(), bounds, box);
    void flow.setViewport(panIntoView(fitted, bounds, box), glide(MOVE_MS));
  };

  // The panel takes room from the canvas, perhaps where the node was.
  const keepSelectedInSight = useEffectEvent(() => keepInSight(selectedId === undefined ? [] : [selectedId]));
  const keptInSight = useRef<string>(undefined);
  // A layout effect runs once the panel is in the document and before the browser paints, so the
  // canvas is measured at its new width.
  useLayoutEffect(() => {
    // Opening the panel turns "a false" into "a true", and choosing another node turns "a true"
    // into "b true"; either one pans.
    const shown = `${selectedId} ${hasPanel}`;
    // Who comes back from another tab finds the canvas as it was.
    if (keptInSight.current !== shown) keepSelectedInSight();
    keptInSight.current = shown;
  }, [hasPanel, selectedId]);

  // The counter starts a new round with each request, so asking twice for the same node focuses
  // twice. Zero is passed as undefined, meaning no request.
  useOncePer(focusRequest || undefined, () => {
    const content = panelContent.current;
    const { focusField } = view.get();
    // The wish for a certain field is used up here, or the next request would land on it again.
    if (focusField !== undefined) view.set({ focusField: undefined });
    // The named field comes first, then the first invalid one, then the first of all. CSS.escape
    // lets a name with dots or quotes stand in the selector.
    const first =
      (focusField !== undefined &&
        content?.querySelector(`[data-name="${CSS.escape(focusField)}"]`)?.querySelector(FIRST_FIELD)) ||
      (content?.querySelector(`${FIRST_FIELD}[aria-invalid=true]`) ?? content?.querySelector(FIRST_FIELD));
    // Whoever types an address at once must not choose another method with it.
    const beside = first?.matches("[data-slot=select-trigger]")
      ? first.closest("[data-slot=field]")?.querySelector("[role=textbox]")
      : undefined;
    const field = beside ?? first ?? (isOpening.current && content?.querySelector("summary"));
    // Cleared whether or not a field was found, so that a later request from elsewhere doesn't
    // inherit it.
    isOpening.current = false;
    if (field instanceof HTMLElement) field.focus();
  });

  // Chooses where a new node will go. An open container takes it inside: one at (100, 200) gives
  // (124, 264). Any other node, a minimized container included, is continued from its first source
  // port. Without a node or a port the palette gets only its place on screen.
  const addFrom = ({ left, bottom }: Pick<DOMRect, "left" | "bottom">) => {
    const node = nodeById(selectedId);
    const port = node && sourcePorts(cachedPorts(node))[0]?.name;
    const request: PaletteRequest = { anchor: { x: left, y: bottom + 6 } };
    if (node && isContainer(node) && !node.minimized)
      openPalette({
        ...request,
        position: { x: node.position.x + 24, y: node.position.y + 64 },
        groupId: node.id,
      });
    else
      openPalette(node && port !== undefined ? { ...request, end: { node, port, side: "after" } } : request);
  };

  const keys = {
    ...actions,
    // Without runs around the editor, the three run actions do nothing.
    run: () => runs?.run(),
    runNode: () => selectedId !== undefined && runs?.runNode(selectedId),
    breakpoint: () => selectedId !== undefined && runs?.monitor.toggleBreakpoint(selectedId),
    tidy,
    // Opens the palette under the selected node if it is drawn, otherwise near the top left of the
    // canvas. A canvas whose top is at 100 gives 144 here and 150 after the 6 that addFrom adds.
    add: () => {
      const drawn = root.current?.querySelector(`.react-flow__node[data-id="${selectedId}"]`);
      const box = (drawn ?? root.current)?.getBoundingClientRect();
      if (box) addFrom({ left: box.left + 12, bottom: drawn ? box.bottom : box.top + 44 });
    },
    find: () => setFinding(true),
    // Undo, redo and nudging check isEditable here, while selecting, walking and finding also work
    // on a graph that can only be read.
    undo: () => isEditable && session.undo(),
    redo: () => isEditable && session.redo(),
    selectAll: () => canvas.select(session.definition.nodes.map(({ id }) => id)),
    showAll,
    open: () => {
      if (selectedId === undefined) return;
      // Set before the store changes, because the focus step that follows the request reads it.
      isOpening.current = true;
      view.set({ isInspecting: true, focusRequest: focusRequest + 1 });
    },
    // Goes back one stage at a time: the first press closes the settings, the next clears the
    // selection.
    escape: () => {
      if (inspectedId === undefined) canvas.select([]);
      else view.set({ isInspecting: false });
    },
    nudge: (x: number, y: number) => isEditable && canvas.moveBy(selected, { x, y }),
    // Without a single selected node the walk begins at the first node of the definition. Where
    // nothing lies in the direction, the selection stays.
    walk: (key: Parameters<typeof nodeInDirection>[2]) => {
      const from = nodeById(selectedId);
      const next = from ? nodeInDirection(session.definition, from, key) : session.definition.nodes[0];
      if (next) canvas.select([next.id]);
    },
  };

  return (
    <div className="flex min-h-0 min-w-0 grow">
      <div className="group/canvas relative flex min-w-0 grow flex-col">
        <Notices memberName={memberName} onShow={showNodes} problemText={problemText} />
        <div
          ref={root}
          // Screen readers leave it the arrow keys.
          role="application"
          data-slot="orchestration-canvas"
          tabIndex={0}
          aria-label={t("orchestration.canvas.label")}
          aria-description={t("orchestration.canvas.keys")}
          className="relative min-h-0 grow outline-none focus-visible:ring-2 focus-visible:ring-accent-ink focus-visible:ring-inset"
          onKeyDown={(event) => handleCanvasKey(event, keys)}
          {...clipboard.events}
          {...landing.pointerEvents}
        >
          <EditorCanvas
            viewportKey={viewportKey}
            onReady={() => keepInSight(newNodeIds)}
            isWaiting={isWaiting}
            onOpenNode={() => view.set({ isInspecting: true })}
          >
            <Toolbar
              onAdd={addFrom}
              onFind={() => setFinding(true)}
              onTidy={tidy}
              onShowProblems={onShowProblems}
              isTidying={isTidying}
            />
            <SelectionBar actions={actions} />
          </EditorCanvas>
          <SelectedStep />
          {isFinding && (
            <div className="absolute top-14 left-3 z-20">
              <NodeFinder
                onShow={showNodes}
                onClose={() => {
                  // The finder's field disappears with it, so focus is handed back for the
                  // shortcuts to go on working.
                  setFinding(false);
                  focusCanvas();
                }}
              />
            </div>
          )}
          {overlay}
          {isEmpty &&
            (isEditable ? (
              <EmptyGraph templates={templates} />
            ) : (
              <p className="pointer-events-none absolute inset-0 grid place-items-center text-muted">
                {t("orchestration.empty.readOnly")}
              </p>
            ))}
        </div>
        {footer}
      </div>
      {hasPanel && (
        <SidePanel label={t("orchestration.panel.title")}>
          <div
            ref={panelContent}
            className="flex min-h-0 grow flex-col *:min-h-0 *:grow"
            onKeyDown={(event) => {
              // React also passes up events from portals opened in the panel, such as a list,
              // although they lie elsewhere in the document; contains() leaves those out. An
              // Escape that ends a composition belongs to the input method.
              const isOwn = event.currentTarget.contains(event.target as Node) && !isComposing(event);
              // Only moves focus and leaves the panel open. A second Escape, now on the canvas,
              // closes the settings.
              if (event.key === "Escape" && isOwn && !event.defaultPrevented) focusCanvas();
            }}
          >
            {inspectedId === undefined ? (
              <section className="flex flex-col">
                <PanelHeader
                  title={typeof panel === "object" ? panel.title : t("orchestration.problems.title")}
                  actions={
                    <IconButton size="compact" icon={X} label={t("common.close")} onClick={onPanelClose} />
                  }
                />
                {typeof panel === "object" ? panel.content : <ProblemsPanel onShow={showNodes} />}
              </section>
            ) : (
              <NodePanel
                nodeId={inspectedId}
                inspector={inspector}
                actions={actions}
                clipboard={clipboard}
                onClose={() => {
                  view.set({ isInspecting: false });
                  focusCanvas();
                }}
              />
            )}
          </div>
        </SidePanel>
      )}
      {palette && (
        <Palette
          request={palette}
          catalog={catalog}
          onChoose={(key) => {
            // The palette of this render still holds the request after the store is cleared, so
            // the node gets its position or connection from it.
            view.set({ palette: undefined });
            addComponent(key, palette);
          }}
          onClose={() => {
            view.set({ palette: undefined });
            focusCanvas();
          }}
        />
      )}
    </div>
  );
}
