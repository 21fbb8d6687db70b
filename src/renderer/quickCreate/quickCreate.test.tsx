/*
 * Drives the quick-create dialog through its visible controls and checks which calls reach the
 * bridge, in what order and with what input. The open helper renders the launcher on a fake
 * bridge, requests a dialog and returns the spies, which a test can then make fail or answer
 * differently. The cases cover retries, orchestration questions, a missing agent, kept drafts, a
 * damaged identity and cloud sandboxes. Assertions such as { 1: ..., 7: ... } pick out call
 * arguments by position.
 */
import { EMPTY_QUICK_CREATE_DATA } from "@corvane/client-sdk/quickCreate/candidates.ts";
import type { QuickCreateInput, QuickCreateResult } from "@corvane/client-sdk/quickCreate/records.ts";
import {
  entryQuestion,
  type EntryQuestion,
} from "@corvane/product-ui/orchestrations/runs/entry/entryInputs.ts";
import {
  requestProductQuickCreate,
  type QuickCreatePreset,
} from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { DesktopRuntimeIdentitySnapshot } from "../../shared/runtimeIdentity/snapshot.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { press, show, user } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopQuickCreate } from "./DesktopQuickCreate.tsx";
import "./DesktopQuickCreateDialog.tsx";

const agent = { type: "AGENT", id: "agent-1", name: "Analyst" } as const;
const created = { kind: "created", id: "item-1", identifier: "TEAM-1", version: 0 } as const;
const snapshot = (state: string, failureCode?: string) =>
  ({ state, failureCode }) as DesktopRuntimeIdentitySnapshot;

/**
 * Passing undefined as identity selects the READY default, so a test can set the agents alone.
 */
async function open(preset?: QuickCreatePreset, identity = snapshot("READY"), agents = [agent]) {
  // An object, not a plain function, because the fake looks up loads.agents at each load and a
  // test can replace it after opening.
  const loads = { agents: async () => agents };
  const calls = {
    loads,
    create: vi.fn<(workspaceId: string, input: QuickCreateInput) => Promise<QuickCreateResult>>(
      async () => created,
    ),
    finalizeAssignment: vi.fn<() => Promise<void>>(async () => {}),
    upload: vi.fn<(name: string) => Promise<never>>(async () => ({}) as never),
    sandbox: vi.fn<(operation: string, id: string) => Promise<never>>(async () => ({}) as never),
    repair: vi.fn<() => Promise<DesktopRuntimeIdentitySnapshot>>(async () => snapshot("READY")),
  };
  const { bridge } = fakeBridge({
    quickCreate: {
      // Reports just the requested category as ready, and returns agents only when that category
      // is "agents".
      load: async (_workspaceId, category = "agents") => ({
        ...EMPTY_QUICK_CREATE_DATA,
        ...(category === "agents" && { agents: await loads.agents() }),
        categoryStates: { [category]: { status: "ready" } },
      }),
      loadActorPage: async () => ({ items: [], total: 0, page: 1, pageSize: 6 }),
      create: calls.create,
      finalizeAssignment: calls.finalizeAssignment,
    },
    agents: {
      loadEditorOptions: async () => ({ runtimes: [], providers: [] }) as never,
      create: async () => agent.id,
    },
    workItems: {
      uploadAttachment: (_workspaceId, _id, { fileName }) => calls.upload(fileName),
      loadExecutionActivity: async () => [],
    },
    workbench: {
      // Makes the cloud option available. Preparing and releasing are logged by one spy as
      // operation and id, so their order can be checked in a single list.
      cloudSandboxAvailable: async () => true,
      prepareTaskEnvironment: (_workspaceId, id, operation) => calls.sandbox(operation, id),
      releaseTaskEnvironment: (_workspaceId, id) => calls.sandbox("release", id),
    },
    runtimeIdentity: { snapshot: async () => identity, repair: calls.repair },
    productSettings: { getPersonalPreferences: () => new Promise(() => {}), desensitization: {} as never },
  });
  const { at, navigation } = fakeShell();
  await show(at("/inbox", <DesktopQuickCreate />), { bridge, isOutsideTabs: true });
  // Requested only after rendering, because the launcher subscribes in an effect and would miss an
  // earlier request.
  act(() => requestProductQuickCreate(preset));
  const assignee = preset?.worker?.name ?? agents[0]?.name ?? "Select";
  // The button shows the default assignee, so finding it means that the dialog is open and its
  // candidates are loaded.
  await screen.findByRole("button", { name: `Assignee: ${assignee}` });
  return { ...calls, navigation };
}

async function addFiles(...names: string[]) {
  await user.click(screen.getByRole("button", { name: "Add files" }));
  // Sets the files on the hidden input directly, since a test has no system file chooser.
  fireEvent.change(document.querySelector("input[type=file]") as Element, {
    target: { files: names.map((name) => new File(["x"], name)) },
  });
  await screen.findByText(names[0] ?? "");
}

/**
 * Waits, because the dialog closes only after the asynchronous submission has finished.
 */
const closed = () => waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());

test("what comes from a message doesn't count as its creator's own words, has its files, and shows who will read it", async () => {
  const files = [new File(["x"], "offer.txt")];
  const { create, upload } = await open({ mode: "agent", description: "Open bob.example", files });
  screen.getByText(/^Everybody in the workspace can read this task/);
  await press("Create and start");
  await closed();
  // The description arrives as the prompt, and isQuoted marks it as text the creator didn't write.
  expect(create.mock.lastCall?.[1]).toMatchObject({ prompt: "Open bob.example", isQuoted: true });
  expect(upload.mock.calls).toEqual([["offer.txt"]]);
});

test("each retry goes on where the last try stopped, and the agent starts after the last file", async () => {
  const onCreated = vi.fn<() => void>();
  const { create, upload, finalizeAssignment } = await open({ prompt: "Sum the sales", onCreated });
  await addFiles("a.txt", "b.txt");
  // Fails the first create only; the second press falls back to the default answer.
  create.mockRejectedValueOnce(new Error("CONTROL_PLANE_UNREACHABLE"));
  // The first file goes through and the second fails once, which leaves the item created but
  // incomplete.
  upload
    .mockResolvedValueOnce({} as never)
    .mockRejectedValueOnce(new Error("DESKTOP_WORK_FILE_UPLOAD_FAILED"));
  await press("Create and start");
  await screen.findByText(/connect/i);
  await press("Create and start");
  await screen.findByText(/not all its files/);
  // The agent must not start while a file is missing.
  expect(finalizeAssignment).not.toHaveBeenCalled();
  await press("Try again");
  await closed();

  const [first, second] = create.mock.calls.map(([, input]) => input);
  // The repeated create has the same input, idempotency key included, so both tries stand for one
  // request.
  expect([create.mock.calls.length, second]).toEqual([2, first]);
  expect(first).toMatchObject({
    prompt: "Sum the sales",
    deferAssignee: true,
    assignees: [{ id: agent.id }],
  });
  // The last try sends only b.txt again; a.txt was already uploaded.
  expect(upload.mock.calls.flat()).toEqual(["a.txt", "b.txt", "b.txt"]);
  // Position 1 is the item's id and position 7 the idempotency key, the same one that create was
  // given.
  expect(finalizeAssignment.mock.calls).toMatchObject([{ 1: "item-1", 7: first?.idempotencyKey }]);
  expect(onCreated).toHaveBeenCalledOnce();
});

test("an orchestration gets what it asks for, also after the files; without an answer nothing is created", async () => {
  const worker = { type: "ORCHESTRATION", id: "flow-1", name: "Close the month" } as const;
  const { create, finalizeAssignment } = await open({ prompt: "Sum the sales", worker });
  await addFiles("a.txt");
  // Submits, waits for the question and answers it; calling it without inputs means the user gives
  // up.
  const answer = async (inputs?: NonNullable<Parameters<EntryQuestion["answer"]>[0]>) => {
    await press("Create and start");
    // The rejection makes waitFor try again until a question is there.
    const question = await waitFor(
      () => entryQuestion.get().current ?? Promise.reject(new Error("not asked")),
    );
    expect(question).toMatchObject({ orchestrationIds: [worker.id], text: "Sum the sales" });
    await act(async () => question.answer(inputs));
  };
  await answer();
  expect(create).not.toHaveBeenCalled();
  const entry = { snapshotId: "s1", input: "Sum the sales", fields: { month: "May" } };
  await answer({ inputs: { [worker.id]: entry }, fieldFiles: {} });
  await closed();
  // The attached file defers the assignee, so the answer is missing from create and arrives with
  // finalizeAssignment, at position 4.
  expect(create.mock.calls).toMatchObject([
    { 1: { deferAssignee: true, orchestrationEntryInput: undefined } },
  ]);
  expect(finalizeAssignment.mock.calls).toMatchObject([{ 4: { orchestrationId: worker.id, ...entry } }]);
});

test("the files of an orchestration's form become the item's, and its fields name them", async () => {
  const worker = { type: "ORCHESTRATION", id: "flow-1", name: "Close the month" } as const;
  const { create, upload, finalizeAssignment } = await open({ prompt: "Sum the sales", worker });
  // Gives each upload an id that can be recognised in the field later.
  upload.mockImplementation(async (name) => ({ id: `id of ${name}` }) as never);
  await press("Create and start");
  const question = await waitFor(() => entryQuestion.get().current ?? Promise.reject(new Error("not asked")));
  const entry = { snapshotId: "s1", input: "Sum the sales", fields: {} };
  const fieldFiles = { [worker.id]: { ledger: [new File(["x"], "ledger.csv")] } };
  await act(async () => question.answer({ inputs: { [worker.id]: entry }, fieldFiles }));
  await closed();
  // Nothing was attached in the dialog itself; the file from the form is enough to defer the
  // assignee.
  expect(create.mock.calls).toMatchObject([
    { 1: { deferAssignee: true, orchestrationEntryInput: undefined } },
  ]);
  // The field holds a JSON list of ids in a string, here with the one file's id.
  expect(finalizeAssignment.mock.calls).toMatchObject([
    { 4: { fields: { ledger: '["id of ledger.csv"]' } } },
  ]);
});

test("without an agent nothing is created until one exists or nobody is chosen", async () => {
  const { create, loads } = await open({ prompt: "Sum the sales" }, undefined, []);
  await screen.findByText(/no agent yet/);
  // The keyboard shortcut has to be held back just as the button is.
  await user.keyboard("{Control>}{Enter}{/Control}");
  expect(create).not.toHaveBeenCalled();

  await user.click(screen.getByRole("button", { name: "Assignee: Select" }));
  await user.click(await screen.findByRole("button", { name: "New agent" }));
  const dialog = await screen.findByRole("dialog", { name: "New agent" });
  await user.type(within(dialog).getByRole("textbox", { name: "Name" }), agent.name);
  // Swapped before the agent is created, because the dialog then loads the agents again and looks
  // for the new id among them.
  loads.agents = async () => [agent];
  await user.click(within(dialog).getByRole("button", { name: "Create" }));
  await screen.findByRole("button", { name: `Assignee: ${agent.name}` });

  await user.click(screen.getByRole("button", { name: `Assignee: ${agent.name}` }));
  await user.click(await screen.findByRole("option", { name: "Unassigned" }));
  await press("Create");
  await closed();
  // Choosing nobody is a valid answer: the item is created in agent mode with an empty list.
  expect(create.mock.calls).toMatchObject([{ 1: { mode: "agent", assignees: [] } }]);
});

test("a blank request is not sent, a duplicate is offered, and Escape keeps the draft", async () => {
  const { create, navigation } = await open();
  await press("Create and start");
  await screen.findByText("Say what needs doing first.");
  await user.click(screen.getByRole("radio", { name: "Manual" }));
  await user.type(screen.getByRole("textbox", { name: "Title" }), "Plan");
  await user.click(screen.getByRole("radio", { name: "Agent" }));
  // What was typed as a title is carried over to the request when the mode changes.
  expect(screen.getByRole("textbox", { name: "Request" }).textContent).toBe("Plan");
  await user.click(screen.getByRole("radio", { name: "Manual" }));
  await user.keyboard("{Escape}");
  await closed();

  // Another way to open the dialog has another draft.
  act(() => requestProductQuickCreate({ mode: "manual", parent: { id: "parent" } }));
  await user.type(await screen.findByRole("textbox", { name: "Title" }), "Part");
  await user.keyboard("{Escape}");
  await closed();

  // Without a preset, as in the first opening, so the draft key is the same and "Plan" comes back
  // in manual mode.
  act(() => requestProductQuickCreate());
  create.mockResolvedValueOnce({ kind: "duplicate", id: "old", identifier: "TEAM-7", title: "Plan" });
  await user.click(await screen.findByRole("button", { name: "Create" }));
  await screen.findByText(/already open as TEAM-7/);
  expect(create.mock.calls).toMatchObject([{ 1: { mode: "manual", title: "Plan", assignees: [] } }]);
  await press("Open the task");
  // The duplicate's own id is opened, not that of a new item.
  expect(navigation.navigate).toHaveBeenCalledWith(expect.stringContaining("workItem=old"));
});

test("no agent is started on a damaged identity, and a failed repair stays offered", async () => {
  const { repair } = await open({ prompt: "Sum" }, snapshot("FAILED", "RUNTIME_REGISTRATION_STATE_INVALID"));
  const submit = screen.getByRole<HTMLButtonElement>("button", { name: "Create and start" });
  expect(submit.disabled).toBe(true);
  // Only the first repair fails. The second press works because the button is still there, and it
  // returns a READY identity.
  repair.mockRejectedValueOnce(new Error("RUNTIME_IDENTITY_REPAIR_ACTIVE_LEASES"));
  await press("Repair");
  await press("Repair");
  await waitFor(() => expect(submit.disabled).toBe(false));
});

test("a sandbox is prepared while the cloud is chosen, and kept for the item that is created", async () => {
  const { create, sandbox } = await open({ prompt: "Sum" });
  await user.click(screen.getByRole("button", { name: "More" }));
  const inCloud = await screen.findByRole("checkbox", { name: /cloud/i });
  // Checking the box prepares a sandbox and unchecking it releases that one again.
  await user.click(inCloud);
  await user.click(inCloud);
  // Both calls must have arrived before the box is checked a third time.
  await waitFor(() => expect(sandbox).toHaveBeenCalledTimes(2));
  await user.click(inCloud);
  await press("Create and start");
  await closed();
  const key = create.mock.calls[0]?.[1].idempotencyKey;
  // Three calls and no release after the last, so the sandbox outlives the closed dialog. They
  // share the idempotency key of create, which ties the sandbox to the item.
  expect(sandbox.mock.calls).toEqual(["prepare", "release", "prepare"].map((operation) => [operation, key]));
});
