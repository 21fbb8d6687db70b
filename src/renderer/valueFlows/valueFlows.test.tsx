/*
 * Renders `ValueFlowsPage` at a given route and drives it through roles, names and labels. `setUp`
 * makes fresh mocks for each test; the bridge's functions answer with fixtures built from one
 * sales template, and the tests check what the page sends back through them. Where it goes next is
 * read from the shell's `navigation`. The version numbers in the fixtures differ (1 after
 * creating, 3 for the draft, 5 and then 6 for the instance), so an expected call shows which state
 * the page acted on.
 */
import {
  buildValueFlowTemplateDocument,
  findValueFlowTemplate,
} from "@corvane/client-sdk/valueFlows/templates.ts";
import type { ValueFlowDefinition } from "@corvane/client-sdk/valueFlows/records.ts";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, type, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { ValueFlowsPage } from "./ValueFlowsPage.tsx";

/**
 * One id stands for the definition, the published flow, the instance and the actor alike, so
 * routes and expected calls can be built from it.
 */
const ID = "3b241101-e2bb-4255-8caf-4136c566a962";
const now = "2026-05-04T08:00:00Z";
const template = findValueFlowTemplate("sales", "en-US");
// Stops the module before a test begins, and narrows the type, so the lines below can use the
// template without further checks.
if (!template) throw new Error("TEMPLATE_MISSING");
const document = buildValueFlowTemplateDocument(template);
const [firstStage] = document.stages;

const draft: ValueFlowDefinition = {
  ...document,
  id: ID,
  status: "DRAFT",
  version: 3,
  createdBy: ID,
  createdAt: now,
  updatedAt: now,
};
const flow = { ...document, id: ID, definitionId: ID, definitionVersion: 3, publishedAt: now };
const instance = {
  id: ID,
  publishedId: ID,
  ownerActorId: ID,
  status: "ACTIVE",
  currentStageIndex: 0,
  version: 5,
  inputs: { businessObjectTitle: "Order 7", Customer: "Acme" },
  startedAt: now,
  updatedAt: now,
  events: [],
  operationLog: [],
  completionEvidence: [],
} as const;

function setUp() {
  // `load` has one flow in each of its forms: as a draft, published and running. `create` answers
  // with version 1 although the draft has 3, which makes the update after a creation
  // distinguishable from one of the draft.
  const valueFlows = {
    load: vi.fn<() => object>(() => ({
      actorId: ID,
      canManage: true,
      definitions: [draft],
      published: [flow],
      instances: [instance],
    })),
    getInstance: vi.fn<() => object>(() => instance),
    create: vi.fn<(...values: unknown[]) => object>(() => ({ ...draft, version: 1 })),
    update: vi.fn<(...values: unknown[]) => object>(() => draft),
    launch: vi.fn<(...values: unknown[]) => object>(() => instance),
    advance: vi.fn<(...values: unknown[]) => object>(() => instance),
    completeOperation: vi.fn<(...values: unknown[]) => void>(),
  };
  const { bridge } = fakeBridge({ valueFlows });
  return { bridge, valueFlows, ...fakeShell() };
}

/**
 * Takes a button that is already there. One that appears later has to be awaited with `findByRole`
 * first.
 */
const press = (name: string | RegExp) => user.click(screen.getByRole("button", { name }));

test("a flow is created with the stages of a template, once it has a name", async () => {
  const { bridge, valueFlows, at, navigation } = setUp();
  await show(at("/value-streams?view=settings", <ValueFlowsPage />), { bridge });
  await press("New value flow");
  await press("Create");
  expect(await screen.findByText("Enter a name or choose a template.")).toBeTruthy();
  // The message alone wouldn't show that nothing was sent.
  expect(valueFlows.create).not.toHaveBeenCalled();
  await user.click(screen.getByRole("combobox", { name: "Template" }));
  await user.click(await screen.findByRole("option", { name: "Sales opportunity" }));
  await press("Create");
  // Going to the new flow is awaited first, and the calls are then checked without waiting, so the
  // page has to create and update before it navigates.
  await waitFor(() => expect(navigation.navigate).toHaveBeenCalled());
  expect(navigation.navigate).toHaveBeenCalledWith(`/value-streams?view=settings&flow=${ID}&step=stages`);
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
  expect(valueFlows.create).toHaveBeenCalledWith("design", expect.objectContaining({ timeZone }));
  // The 1 comes from the answer of `create`. The template's name and its three stages arrive with
  // this second call.
  expect(valueFlows.update).toHaveBeenCalledWith(
    "design",
    ID,
    1,
    expect.objectContaining({ name: "Sales opportunity", stages: expect.objectContaining({ length: 3 }) }),
  );
});

test("removing a stage removes what belongs to it, at the version on screen", async () => {
  const { bridge, valueFlows, at } = setUp();
  await show(at(`/value-streams?view=settings&flow=${ID}&step=stages`, <ValueFlowsPage />), { bridge });
  await press(`More actions ${firstStage?.name}`);
  await user.click(await screen.findByRole("menuitem", { name: "Delete" }));
  // The menu's entry and the confirmation share the name "Delete", so the button is looked up
  // within the dialog.
  await user.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Delete" }));
  await waitFor(() => expect(valueFlows.update).toHaveBeenCalled());
  const [, , version, saved] = valueFlows.update.mock.calls[0] as [string, string, number, typeof document];
  expect(version).toBe(3);
  // The remaining stages are numbered anew from 0: without that, the two would still stand at 1
  // and 2.
  expect(saved.stages.map(({ position }) => position)).toEqual([0, 1]);
  expect(saved.operations.some(({ stageId }) => stageId === firstStage?.id)).toBe(false);
});

test("a launch refuses JSON that is no object; its own fields win over the JSON", async () => {
  const { bridge, valueFlows, at, navigation } = setUp();
  await show(at(`/value-streams?launch=${ID}`, <ValueFlowsPage />), { bridge });
  const dialog = within(await screen.findByRole("dialog"));
  await user.click(dialog.getByRole("button", { name: "More options" }));
  await type("What it is about", "Order 8");
  // An array is valid JSON, so this reaches the check for an object and not the one for syntax.
  await type("JSON data", "[1]");
  await user.click(dialog.getByRole("button", { name: "Start" }));
  expect(await screen.findByText("The JSON has to be an object in braces.")).toBeTruthy();
  await type("JSON data", '{"businessObjectTitle": "Old", "rush": true}');
  await user.click(dialog.getByRole("button", { name: "Start" }));
  // `businessObjectTitle` is in both places: "Order 8" from the field replaces "Old", while
  // `rush`, which has no field, is passed on from the JSON.
  await waitFor(() =>
    expect(valueFlows.launch).toHaveBeenCalledWith("design", ID, {
      businessObjectTitle: "Order 8",
      rush: true,
    }),
  );
  await waitFor(() => expect(navigation.navigate).toHaveBeenCalledWith(`/value-streams?instance=${ID}`));
});

test("a stage goes on once its tasks are done, with a name for what is entered", async () => {
  const { bridge, valueFlows, at } = setUp();
  await show(at(`/value-streams?instance=${ID}`, <ValueFlowsPage />), { bridge, toasts: true });
  // Looks the button up anew at each use, so one that has been drawn again is found as well.
  const next = () => screen.findByRole("button", { name: "Next stage" });
  expect(await next()).toHaveProperty("disabled", true);
  // Throws if the text is missing, and so checks that the instance's inputs are shown.
  screen.getByText("Acme");
  await press(/^Complete: /);
  await type("Note", "Done");
  const [operation] = document.operations;
  const operationLog = [
    { id: ID, operationId: operation?.id, note: "Done", instanceVersion: 6, completedAt: now },
  ];
  // `completeOperation` itself returns nothing. The button can become enabled only when the page
  // asks `getInstance` again and finds the operation in the log.
  valueFlows.completeOperation.mockImplementation(() => {
    valueFlows.getInstance.mockReturnValue({ ...instance, version: 6, operationLog });
  });
  await press("Complete");
  await waitFor(async () => expect(await next()).toHaveProperty("disabled", false));
  // Completing is sent with version 5, which was on screen then; the later `advance` has to carry
  // the 6 that was loaded after it.
  expect(valueFlows.completeOperation).toHaveBeenCalledWith("design", ID, 5, operation?.id, "Done");
  // The tab is expected as a space in what `advance` gets: "12 EUR".
  await type("Content", "12\tEUR");
  await user.click(await next());
  expect(await screen.findByText("Enter both the name and the content of the evidence.")).toBeTruthy();
  expect(valueFlows.advance).not.toHaveBeenCalled();
  await type("Name", "Contract amount");
  await user.click(await next());
  await waitFor(() =>
    expect(valueFlows.advance).toHaveBeenCalledWith("design", ID, 6, { "Contract amount": "12 EUR" }),
  );
});
