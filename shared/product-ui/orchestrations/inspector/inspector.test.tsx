/*
 * Drives the inspector panel as a user would and checks the graph that results. `open` renders the
 * panel in a small editor that applies the commands it sends, so `config()` and `edges()` read the
 * graph after those commands, not what a field displays. `node` and `edge` build the graph, whose
 * last node is the inspected one, and `catalogue` supplies the workspace's choices. Fields with
 * editable content are filled through `typeInto`, plain inputs through `user` or `fireEvent`.
 */
import {
  findComponentSchema,
  newNodeConfiguration,
  orchestrationComponents,
} from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationEdge, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { sealedText } from "@corvane/client-sdk/orchestrations/stepSecrets.ts";
import { isVariableText } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { act, fireEvent } from "@testing-library/react";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { screen, show, user, waitFor, within } from "../../../../src/renderer/testing/page.tsx";
import type { InspectorCatalogue } from "./catalogue.ts";
import type { InspectorCommand } from "./context.ts";
import { NodeInspector, type NodeInspectorProps } from "./NodeInspector.tsx";

// This document knows no editing commands.
Object.assign(document, { execCommand: () => false });

/**
 * Takes a single digit: with the eleven zeros before it, that makes the twelve characters of a
 * UUID's last group.
 */
const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;

/**
 * The component's settings for a new node come first and `config` overrides them one by one, so a
 * test names just what matters to it.
 */
const node = (digit: number, component: string, config: ValueRecord = {}): OrchestrationNode => ({
  id: id(digit),
  componentKey: component,
  position: { x: 0, y: 0 },
  config: { ...newNodeConfiguration(component), ...config },
  frozen: false,
  minimized: false,
});
/**
 * Ids count down from 9, away from the low digits of the nodes: an edge from node 2 gets id(7).
 * Two edges from the same node would share an id, so one of them needs another.
 */
const edge = (from: number, to: number, sourcePort = "out"): OrchestrationEdge => ({
  id: id(9 - from),
  sourceNodeId: id(from),
  sourcePort,
  targetNodeId: id(to),
  targetPort: "in",
});

/**
 * The prefix lets a test tell the preview's answer from the prompt that was sent.
 */
const previewInstruction = vi.fn<NonNullable<InspectorCatalogue["previewInstruction"]>>(
  async (prompt) => `Whole: ${prompt}`,
);
const catalogue: InspectorCatalogue = {
  scope: "test",
  // The resource's name runs through the choice, so "agent" gives the value "agent-1" with the
  // label "First agent".
  loadChoices: async (resource) => [{ value: `${resource}-1`, label: `First ${resource}` }],
  loadTools: async () => [
    { name: "read", inputSchema: { properties: { path: { type: "string" } }, required: ["path"] } },
  ],
  loadTables: async () => [{ name: "orders", columns: ["total", "status"] }],
  previewInstruction,
};

/** The panel beside a graph that takes its commands, as the editor does. */
async function open(
  nodes: readonly OrchestrationNode[],
  edges: readonly OrchestrationEdge[] = [],
  props: Partial<NodeInspectorProps> = {},
) {
  // Holds one entry for each call of `onChange`, so commands that were sent together stay
  // together.
  const sent: InspectorCommand[][] = [];
  // Set again on each render of the editor, which lets the functions returned below read its state
  // from outside React.
  let current = { nodes, edges };
  // Changes the graph without a command, as an update from elsewhere would. It merges the settings
  // into each node of the graph, not just the inspected one.
  let receive = (_config: ValueRecord) => {};
  function Editor() {
    const [graph, setGraph] = useState(current);
    current = graph;
    receive = (config) =>
      setGraph((known) => ({
        ...known,
        nodes: known.nodes.map((each) => ({ ...each, config: { ...each.config, ...config } })),
      }));
    return (
      <NodeInspector
        graph={graph}
        nodeId={nodes.at(-1)?.id ?? ""}
        catalogue={catalogue}
        {...props}
        onChange={(commands) => {
          sent.push([...commands]);
          // A command's configuration replaces the node's old one whole, so a setting that it
          // leaves out is gone afterwards. Commands of types not handled here are recorded in
          // `sent` but leave the graph alone.
          const configs = new Map(
            commands.flatMap((each) => (each.type === "UPDATE_NODE" ? [[each.nodeId, each.config]] : [])),
          );
          const moved = new Map(
            commands.flatMap((each) => (each.type === "UPDATE_EDGE" ? [[each.edgeId, each.sourcePort]] : [])),
          );
          const deleted = commands.flatMap((each) => (each.type === "DELETE_EDGES" ? each.edgeIds : []));
          // Deleted edges go and moved ones change their port in the same update as the
          // configurations, so no render shows a node with the edges of its former settings.
          setGraph((known) => ({
            nodes: known.nodes.map((each) => ({ ...each, config: configs.get(each.id) ?? each.config })),
            edges: known.edges
              .filter((each) => !deleted.includes(each.id))
              .map((each) => ({ ...each, sourcePort: moved.get(each.id) ?? each.sourcePort })),
          }));
        }}
      />
    );
  }
  // The new key, like the new Editor function, makes each call mount afresh, so a test can open
  // several panels in turn without state passing between them.
  await show(<Editor key={crypto.randomUUID()} />, { toasts: true });
  return {
    sent,
    config: () => current.nodes.at(-1)?.config ?? {},
    edges: () => current.edges,
    receive: (config: ValueRecord) => act(() => receive(config)),
  };
}

/** What the browser does with typed text; the test's document has no editing of its own. */
function typeInto(field: HTMLElement, text: string) {
  // Text is added at the end, so a test that wants to replace it has to empty the field first. The
  // caret must already stand behind the text when the input event arrives, as it would in a
  // browser.
  act(() => {
    field.focus();
    field.append(text);
    const selection = document.getSelection();
    selection?.selectAllChildren(field);
    selection?.collapseToEnd();
  });
  fireEvent.input(field);
}

// The cases come from the registry, so a component added there is tested without a change here.
test.each(orchestrationComponents.map(({ key }) => key))(
  "%s has a panel that damage doesn't break",
  async (key) => {
    const fields = Object.keys(findComponentSchema(key)?.fields ?? {});
    await open([node(1, key, { errorMode: "branch" })]);
    const panel = screen.getByRole("region", { name: "Step settings" });
    // Folded parts are opened so that their contents take part in the check that follows.
    for (const fold of panel.querySelectorAll("details")) act(() => void (fold.open = true));
    // Passes once loading is over and no raw message key or component key is left in the text.
    await waitFor(() => expect(panel.textContent).not.toMatch(/Loading|orchestration\.|native\./));

    // Values of the wrong kind, a list of mixed members, a row that is its own parent and a
    // reference without its end.
    const garbage = [
      null,
      7,
      "x",
      [null, 3, {}],
      { a: { b: null } },
      [{ id: "a", parentId: "a", name: 4 }],
      "{{a",
    ];
    // Each value goes into all of the component's fields at once. Renaming the step afterwards
    // shows that the panel still sends commands and hasn't merely rendered.
    for (const value of garbage) {
      const { config } = await open([
        node(1, key, Object.fromEntries(fields.map((field) => [field, value]))),
      ]);
      expect(screen.queryByText("This step's settings can't be shown.")).toBeNull();
      // Rows of a setting can have name fields too; the step's own comes first.
      const name = screen.getAllByRole("textbox", { name: "Name" })[0] as HTMLElement;
      fireEvent.change(name, { target: { value: "Mine" } });
      expect(config()["label"]).toBe("Mine");
    }
  },
);

test("a step of an unknown component can still be named and keeps its settings", async () => {
  // The configuration is set after `node` has built its own, so it holds exactly this and the last
  // check can prove that renaming adds nothing but the label.
  const { config } = await open([{ ...node(1, "native.future"), config: { anything: [1] } }]);
  expect(screen.getByRole("status")).toHaveProperty("textContent", expect.stringContaining("native.future"));
  fireEvent.change(screen.getByRole("textbox", { name: "Name" }), { target: { value: "New" } });
  expect(config()).toEqual({ anything: [1], label: "New" });
});

test("an earlier step's result is put where the caret stands, as a chip", async () => {
  const form = node(1, "native.user-input", {
    label: "Order",
    fields: [{ name: "supplier", type: "string" }],
  });
  const { config } = await open([form, node(2, "native.llm")], [edge(1, 2)]);
  const prompt = screen.getByRole("textbox", { name: "Prompt" });
  // The two braces open the picker, and the choice takes their place: "Check {{" ends up with one
  // reference and no stray braces.
  typeInto(prompt, "Check {{");
  const picker = await screen.findByRole("dialog", { name: "Variables" });
  await user.click(within(picker).getByText("Form fields › supplier"));
  expect(config()["system_prompt"]).toBe(`Check {{${id(1)}.fields.supplier}}`);
  expect(within(prompt).getByLabelText("Order › supplier")).toBeTruthy();
  // Typing on behind the chip must leave the reference whole in the stored text.
  typeInto(prompt, " now");
  expect(config()["system_prompt"]).toBe(`Check {{${id(1)}.fields.supplier}} now`);
});

// Plain objects have a `constructor` through their prototype, so a lookup by that name finds
// something even where no header was set.
test("a header named constructor is kept, and no command carries it as a key", async () => {
  const { config, sent } = await open([node(1, "native.http-request", { headers: {} })]);
  await user.click(screen.getByRole("radio", { name: "Headers" }));
  await user.click(screen.getAllByRole("button", { name: "Add" })[0] as HTMLElement);
  const names = screen.getAllByRole("textbox", { name: "Name" });
  // The first name field is the step's own, the second that of the new row.
  await user.type(names[1] as HTMLElement, "constructor");
  expect(names[1]).toHaveProperty("value", "constructor");
  expect(config()).toMatchObject({ requestParameters: [{ name: "constructor" }], headers: {} });
  // The word has eleven letters, and a send for each of them gives more than ten.
  expect(sent.length).toBeGreaterThan(10);
});

test("a key that comes back sealed stays in its field until its user has left that", async () => {
  const { config, receive } = await open([node(1, "native.http-request", { authType: "bearer" })]);
  const field = screen.getByLabelText("Secret");
  await user.type(field, "half");
  // The sealed key arrives in the middle of typing. The field has to go on from "half"; had it
  // been emptied, the stored key would end up as "whole".
  receive({ authReference: sealedText("host", "c2s=") });
  await user.type(field, "whole");
  expect(config()).toMatchObject({ authReference: "halfwhole" });
  receive({ authReference: sealedText("host", "c2s=") });
  expect(field).toHaveProperty("value", "halfwhole");
  // Leaving the field ends the typing, and from then on the sealed value shows as an empty input.
  await user.tab();
  expect(field).toHaveProperty("value", "");
});

test("a parameter table that differs from what is sent is said to, and rebuilt from that", async () => {
  // The table says "text/html" and the headers say "text/plain". The headers are what counts, so
  // rebuilding changes the table and leaves them as they are.
  const requestParameters = [{ id: "a", location: "header", name: "Accept", value: "text/html" }];
  const sent = { headers: { Accept: "text/plain" } };
  const { config } = await open([node(1, "native.http-request", { ...sent, requestParameters })]);
  screen.getByText("The parameter table and the step's settings differ.");
  await user.click(screen.getByRole("button", { name: "Rebuild from the settings" }));
  expect(screen.queryByText("The parameter table and the step's settings differ.")).toBeNull();
  expect(config()).toMatchObject(sent);
  await user.click(screen.getByRole("radio", { name: /^Header/ }));
  screen.getByText("text/plain");
});

test("an imported example says when a call has succeeded, if the user agrees", async () => {
  const { config } = await open([node(1, "native.http-request")]);
  // Several settings offer this button; the last one is meant here.
  await user.click(screen.getAllByRole("button", { name: "Import a JSON sample" }).at(-1)!);
  const dialog = within(screen.getByRole("dialog"));
  fireEvent.change(dialog.getByRole("textbox", { name: "JSON" }), {
    target: { value: '{"code":0,"data":1}' },
  });
  await user.click(dialog.getByRole("button", { name: "Add" }));
  await user.click(await screen.findByRole("button", { name: "Use this" }));
  // The sample's `code` is the number 0, which is stored as the text "0" next to its path. That
  // happens on "Use this", not on import.
  expect(config()).toMatchObject({ successBodyPath: "code", successBodyValue: "0" });
  expect(screen.queryByRole("button", { name: "Use this" })).toBeNull();
});

test("a branch takes its connections with it", async () => {
  const branches = [
    { id: "a", name: "First", conditions: [] },
    { id: "b", name: "Second", conditions: [] },
  ];
  // Both edges lead from the condition to the end, one from each branch. The second gets its own
  // id because `edge(2, 1)` gives id(7) both times.
  const { config, edges, sent } = await open(
    [node(1, "native.end"), node(2, "native.condition", { routingMode: "branches", branches })],
    [{ ...edge(2, 1, "a") }, { ...edge(2, 1, "b"), id: id(8) }],
  );
  await user.click(screen.getByRole("button", { name: "Add a branch" }));
  expect(config()["branches"]).toMatchObject([{}, {}, { name: "Branch 3" }]);
  await user.click(screen.getAllByRole("button", { name: "Remove" })[0] as HTMLElement);
  // Removing the first branch sends two commands in one call, so its edge goes together with it
  // and the edge of "b" stays.
  expect(sent.at(-1)).toHaveLength(2);
  expect(edges().map(({ sourcePort }) => sourcePort)).toEqual(["b"]);
});

test("a task that becomes an approval goes on when approved, and as before when changed back", async () => {
  const { edges } = await open([node(1, "native.end"), node(2, "native.member")], [edge(2, 1)]);
  // Goes there and back in the same panel: the one edge moves from "out" to "approved" and returns
  // to "out", without being dropped on the way.
  for (const [kind, port] of [
    ["Approve", "approved"],
    ["Do a task", "out"],
  ] as const) {
    await user.click(screen.getByRole("combobox", { name: "Kind of task" }));
    await user.click(await screen.findByRole("option", { name: kind }));
    expect(edges().map(({ sourcePort }) => sourcePort)).toEqual([port]);
  }
});

test("a number keeps what is typed, and clearing it brings its default back", async () => {
  const { config } = await open([node(1, "native.web-search", { limit: 5 })]);
  const field = screen.getByRole("textbox", { name: "Results" });
  // `typeInto` only appends, so the shown 5 has to go first.
  act(() => field.replaceChildren());
  typeInto(field, "12.");
  // The stored value is already the number 12 while the field still shows "12.", so the user can
  // go on with the decimals.
  expect([config()["limit"], field.textContent]).toEqual([12, "12."]);
  act(() => field.replaceChildren());
  fireEvent.input(field);
  // The key itself must be gone; an empty text or 0 would count as a value of its own.
  expect(config()).not.toHaveProperty("limit");
});

test("a text that no command can carry stays, and is said to be unsaved", async () => {
  const { config } = await open([node(1, "native.note")]);
  fireEvent.change(screen.getByRole("textbox", { name: "Text" }), { target: { value: "x".repeat(20_001) } });
  // This editor takes any command, so the whole text arrives in its graph. The alert is the
  // panel's own doing.
  expect(config()["content"]).toHaveLength(20_001);
  expect(screen.getByRole("alert").textContent).toContain("too long");
});

test("what is gone from the workspace is said at its field, and another can be picked", async () => {
  const { config } = await open([node(1, "native.ai-worker", { agent_id: "gone" })]);
  // The catalogue offers just "agent-1", so the stored "gone" matches no choice.
  await screen.findByText(/Agent: what was chosen is no longer available/);
  await user.click(screen.getByRole("combobox", { name: "Agent" }));
  await user.click(await screen.findByText("First agent"));
  expect(config()["agent_id"]).toBe("agent-1");
});

test("SQL is completed with the tables and columns of the connection", async () => {
  const { config } = await open([node(1, "native.sql-database")]);
  const query = screen.getByRole("textbox", { name: "SQL query" });
  // Tables load after the panel has opened, so the text is typed anew from an empty field until
  // completions appear.
  await vi.waitFor(() => {
    act(() => query.replaceChildren());
    typeInto(query, "SELECT * FROM orders WHERE st");
    expect(screen.queryByRole("listbox")).not.toBeNull();
  });
  // Enter takes the completion, which turns "st" into "status" and leaves the rest of the query
  // alone.
  fireEvent.keyDown(query, { key: "Enter" });
  expect(config()["query"]).toBe("SELECT * FROM orders WHERE status");
  expect(isVariableText(config()["query"])).toBe(false);
});

test("an agent's whole instruction is shown, with the names of what it refers to", async () => {
  const source = node(1, "native.llm", { label: "Research" });
  const task = `Answer {{upstream.${id(1)}.outputs.text}}`;
  await open(
    [source, node(2, "native.ai-worker", { agent_id: "agent-1", task_template: task })],
    [edge(1, 2)],
  );
  await user.click(screen.getByRole("button", { name: "Show the whole instruction" }));
  await screen.findByText(`Whole: ${task}`);
  // The prompt goes out with its reference unresolved, and `references` maps that path to the
  // earlier step's label, "Research".
  expect(previewInstruction).toHaveBeenCalledWith(task, "", {
    componentKey: "native.ai-worker",
    workerId: "agent-1",
    references: { [`upstream.${id(1)}.outputs.text`]: "Research" },
  });
});

test("a step that begins the flow lists what later steps can take from it", async () => {
  await open([node(1, "native.user-input", { fields: [{ name: "amount", type: "number" }] })]);
  const outputs = within(screen.getByRole("region", { name: "What it gives" }));
  // The type stands beside the name in the same parent element, so the row's text ends with it.
  expect(outputs.getByText(/› amount$/).parentElement?.textContent).toMatch(/Number$/);
});

test("a form with fields of its own no longer demands the text without a name", async () => {
  const { config } = await open([node(1, "native.user-input")]);
  await user.click(screen.getAllByRole("button", { name: "Add" })[0] as HTMLElement);
  // The requirement is dropped as soon as the row is added, while the new field's name is still
  // empty.
  expect(config()).toMatchObject({ fields: [{ name: "" }], inputRequired: false });
});

test("what a new step lacks is a hint until the user is sent to fill it in", async () => {
  const nodes = [node(1, "native.ai-worker")];
  // The same step is opened twice and only `isAskedFor` differs, so the missing agent turns from a
  // hint into an error through that alone.
  await open(nodes);
  expect(screen.getByRole("combobox", { name: "Agent" }).getAttribute("aria-invalid")).not.toBe("true");
  await open(nodes, [], { isAskedFor: true });
  expect(screen.getByRole("combobox", { name: "Agent" }).getAttribute("aria-invalid")).toBe("true");
});

test("the chosen worker can be looked at without leaving the editor", async () => {
  const openRoute = vi.fn<NonNullable<InspectorCatalogue["openRoute"]>>();
  const choices = [{ value: "b", label: "Writer", route: "/agents/b" }];
  // Hands out a copy each time. The worker pushed later can thus appear only if the panel loads
  // the choices again, not because it holds the same array.
  const loadChoices = async () => [...choices];
  await open([node(1, "native.ai-worker", { agent_id: "b" })], [], {
    catalogue: { ...catalogue, scope: "details", loadChoices, openRoute },
  });
  await user.click(await screen.findByRole("button", { name: "View details" }));
  expect(openRoute).toHaveBeenCalledExactlyOnceWith("/agents/b", "Writer");
  // A colleague adds one while the step is open.
  choices.push({ value: "a", label: "Reviewer", route: "/agents/a", isBusy: true } as never);
  // Opening the list has to fetch the choices anew, and the added worker's `isBusy` shows as
  // "Working" in its option.
  await user.click(screen.getByRole("combobox", { name: "Agent" }));
  await screen.findByRole("option", { name: /Reviewer.*Working/ });
});
