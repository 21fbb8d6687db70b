/** The editor, and as its yardstick a bare canvas with plain nodes, each alone on a page. */
import { defaultLocale } from "@corvane/localization";
import { loadMessages } from "@corvane/localization/messageTables.ts";
import { ReactFlow, useEdgesState, useNodesState, type Edge, type Node } from "@xyflow/react";
import { createRoot } from "react-dom/client";
import { PageProviders } from "../../../../../src/renderer/data/PageProviders.tsx";
import { fakeBridge } from "../../../../../src/renderer/testing/fakeBridge.ts";
import { testSignedInState } from "../../../../../src/shared/testing/authState.ts";
import { ProductToaster } from "../../../components/feedback/ProductToaster.tsx";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../../context.ts";
import { OrchestrationEditor } from "../../editor/OrchestrationEditor.tsx";
import { GraphSession } from "../../editor/session/session.ts";
import "./page.css";
import { sampleGraph } from "./sampleGraph.ts";

/**
 * Read from the address as kind, nodes, edges, view: "#bare,200,300,whole" draws 200 plain nodes
 * with 300 edges, all in view. Parts left off the end take their defaults, and any kind but "bare"
 * mounts the editor.
 */
const [kind, nodeCount = 500, edgeCount = 800, view] = location.hash.slice(1).split(",");
/** "whole" shows the whole graph; otherwise each opens as it does for anybody. */
const isWhole = view === "whole";
const sample = sampleGraph(Number(nodeCount), Number(edgeCount));
/**
 * A global "graph" replaces single fields of the sample. It has to be set before this module runs,
 * since it is read just once, here.
 */
const definition = { ...sample, ...(globalThis as { graph?: Partial<typeof sample> }).graph };

/**
 * Same ids, positions and labels as in the editor's graph, so that the two pages differ in how
 * they draw and not in what.
 */
const plainNodes = definition.nodes.map(({ id, position }, index): Node => ({
  id,
  position,
  data: { label: `Step ${index}` },
}));
const plainEdges = definition.edges.map(({ id, sourceNodeId: source, targetNodeId: target }): Edge => ({
  id,
  source,
  target,
}));

/**
 * Holds nodes and edges in React Flow's own state hooks, so dragging and selecting work without
 * any session behind them.
 */
function BareCanvas() {
  const [nodes, , onNodesChange] = useNodesState(plainNodes);
  const [edges, , onEdgesChange] = useEdgesState(plainEdges);
  return (
    <ReactFlow
      nodes={nodes}
      edges={edges}
      onNodesChange={onNodesChange}
      onEdgesChange={onEdgesChange}
      minZoom={0.05}
      {...(isWhole && { defaultViewport: { x: 10, y: 10, zoom: 0.2 } })}
      multiSelectionKeyCode="Control"
    />
  );
}

/**
 * The cast hides that only the three ids exist; any other member is undefined when read.
 */
const screen = { actorId: "sample", tenantId: "sample", workspaceId: "sample" } as OrchestrationsScreen;
/**
 * Stands in for the session's requests. They stay pending for good, so no answer or error changes
 * the graph during a measurement.
 */
const never = () => new Promise<never>(() => undefined);

function Editor() {
  return (
    <OrchestrationEditor
      session={new GraphSession(definition, { send: never, loadLatest: never })}
      viewportKey="sample"
      isEditable
      catalog={undefined}
      inspector={{
        scope: "sample",
        loadChoices: () => Promise.resolve([]),
        loadTools: () => Promise.resolve([]),
      }}
      validation={{}}
      memberName={() => undefined}
      problemText={String}
      panel={undefined}
      onPanelClose={() => undefined}
      onShowProblems={() => undefined}
    />
  );
}

// Awaited first, so that "mount" appears only once the texts are there and loading them isn't part
// of what is measured.
await loadMessages(defaultLocale);
// Gives the editor the viewport that the bare canvas gets as a property. The key ends in the
// editor's viewportKey, and the entry must be there before the editor mounts.
if (isWhole) sessionStorage.setItem("cvn.orchestration.viewport.v1:sample", '{"x":10,"y":10,"zoom":0.2}');
const root = createRoot(document.getElementById("root") as HTMLElement);
/**
 * Creating the element runs none of its components yet; that work begins with the render in
 * "mount".
 */
const editor = (
  <PageProviders bridge={fakeBridge().bridge} account={testSignedInState(["sample"])} locale={defaultLocale}>
    <OrchestrationsScreenContext value={screen}>
      <div className="flex h-full">
        <Editor />
      </div>
    </OrchestrationsScreenContext>
    <ProductToaster />
  </PageProviders>
);
/** Mounts the canvas; the benchmark starts its clock before. */
Object.assign(globalThis, { mount: () => root.render(kind === "bare" ? <BareCanvas /> : editor) });
