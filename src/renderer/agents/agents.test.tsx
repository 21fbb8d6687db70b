/*
 * Tests the agents and digital employees pages through what a user sees and does, along with a few
 * plain functions for routes, times, runtimes and loading. Most page tests call `open`, which
 * renders DesktopAgentsPage at a route with a fake bridge, and then check the text on screen or
 * the arguments that a fake received. Where somebody else's change matters, the test keeps the
 * stored record in a variable and replaces it midway, so that the next load returns the new state.
 */
import type { KnowledgeSource, KnowledgeUploadPolicy } from "@corvane/client-sdk/agents/knowledge.ts";
import type { AgentsData } from "@corvane/client-sdk/agents/pageData.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import type { SkillDetailModel } from "@corvane/client-sdk/skills/pageModels.ts";
import { runtimeChoices, selectRuntimeChoice } from "@corvane/product-ui/agents/runtime/choices.ts";
import { lastActiveText } from "@corvane/product-ui/agents/status.tsx";
import { createTranslator } from "@corvane/localization";
import { fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { field, pageText, press, screen, show, type, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopAgentsPage } from "./DesktopAgentsPage.tsx";
import { readAgentsRoute } from "./routes.ts";
import { createWorkerLoader } from "./workerLoader.ts";

/**
 * The parameter of fakeBridge and its `agents` key are both optional, hence the two NonNullable.
 */
type Fakes = NonNullable<NonNullable<Parameters<typeof fakeBridge>[0]>["agents"]>;

/**
 * Shared by the editor's options and the page data. The actor "ann" also owns the computers made
 * below and appears in the key of the draft.
 */
const CHOICES = {
  actorId: "ann",
  runtimeDevices: [],
  modelProviders: [],
  categories: [],
  mcpServers: [],
  organizations: [],
};

/**
 * An active employee with full rights, of which a test changes what it needs. The cast allows
 * fields to be left out, so code that starts to read another field may need it added here.
 */
const employee = (change?: Partial<Agent>) =>
  ({
    id: "ming",
    name: "Ming",
    workerKind: "DIGITAL_EMPLOYEE",
    lifecycle: "ACTIVE",
    version: 1,
    provider: "CV_AGENT",
    roleTitle: "Buyer",
    description: "",
    responsibilities: "",
    instructions: "Be brief.",
    concurrencyLimit: 4,
    environmentReferences: {},
    parameters: {},
    toolServerReferences: ["crm"],
    allowedActions: ["VIEW", "USE", "UPDATE", "MANAGE_PERMISSIONS", "ARCHIVE"],
    ...change,
  }) as Agent;

/**
 * The path is what matters: it decides whether adding the skill asks for a confirmation.
 */
const skillWith = (path: string) => ({ files: [{ path }] }) as unknown as SkillDetailModel;

/**
 * `more` is spread last, so it can replace the empty lists of CHOICES, such as the runtime
 * devices.
 */
const pageOf = (selectedAgent: Agent, more?: object) => ({ ...CHOICES, selectedAgent, skills: [], ...more });

/**
 * A test's own fakes come after the default loadEditorOptions and can replace it. `more` is for
 * other parts of the bridge; an `agents` key in it would replace the whole group. The navigate
 * function is returned so that a test can check where the page wanted to go.
 */
async function open(route: string, agents: Fakes, more?: Parameters<typeof fakeBridge>[0]) {
  const { at, navigation } = fakeShell();
  const { bridge } = fakeBridge({
    agents: { loadEditorOptions: () => ({ ...CHOICES, workers: [] }), ...agents },
    ...more,
  });
  await show(at(route, <DesktopAgentsPage />), { bridge, toasts: true });
  return navigation.navigate;
}

// An escaped slash stays within the id: a%2Fb is the worker a/b. A lone % can't be decoded and is
// kept as it stands instead of throwing, and a segment other than `skills` selects no skill.
test.each([
  ["/agents/", undefined, undefined],
  ["/agents/a%2Fb/skills/s?tab=x", "a/b", "s"],
  ["/digital-employees/a/files/s", "a", undefined],
  ["/agents/%", "%", undefined],
])("%s selects the worker %s and the skill %s", (route, workerId, skillId) => {
  expect(readAgentsRoute(route)).toMatchObject({ workerId, skillId });
});

// Measured from noon on the last day of the month: an hour ahead still reads as today, 36 hours
// are one full day, 29 days are still counted, and at 30 days the date formatter takes over.
test.each([
  ["", "Never"],
  ["2026-03-31T13:00:00Z", "Today"],
  ["2026-03-30T00:00:00Z", "1 day ago"],
  ["2026-03-02T12:00:00Z", "29 days ago"],
  ["2026-03-01T12:00:00Z", "date"],
])("last active at %j reads %s", (time, expected) => {
  expect(
    lastActiveText(
      time,
      createTranslator("en-US"),
      { date: () => "date" },
      Date.parse("2026-03-31T12:00:00Z"),
    ),
  ).toBe(expected);
});

test("activity reloads less, unless a full load was asked for too or the role has changed", async () => {
  let currentRole = "MEMBER";
  const reads: boolean[] = [];
  // A partial read comes back without model providers, as the loader is expected to fill them in
  // from the last full read.
  const loader = createWorkerLoader("DIGITAL_EMPLOYEE", async (isPartial) => {
    reads.push(isPartial);
    return pageOf(employee(), {
      currentRole,
      modelProviders: isPartial ? [] : ["model"],
    }) as unknown as AgentsData;
  });
  // `fire` is a source that goes off as soon as it is subscribed to. Its callback does nothing,
  // because the test calls load itself where a query would do so.
  const loadAfter = (...extents: ("activity" | "full")[]) => {
    const fire = (invalidate: () => void) => {
      invalidate();
      return () => {};
    };
    for (const extent of extents) loader.asking(extent, fire)(() => {});
    return loader.load();
  };
  await loadAfter("activity");
  expect((await loadAfter("activity")).modelProviders).toEqual(["model"]);
  await loadAfter("full", "activity");
  currentRole = "ADMIN";
  await loadAfter("activity");
  // Four loads make five reads. The first is full although only activity was asked for, since
  // nothing had been read yet; the second is partial; "full" outweighs the "activity" after it.
  // The last starts partial, finds ADMIN in place of MEMBER and reads again in full.
  expect(reads).toEqual([false, true, false, true, false]);
});

test("a stale save shows the conflict and keeps the form, and saving again keeps the other change", async () => {
  let stored = employee();
  // Behaves like a service with optimistic locking: a save must name the version that is stored at
  // that moment.
  const update = vi.fn<NonNullable<Fakes["update"]>>((_workspace, _id, version) =>
    version === stored.version ? { version } : Promise.reject(new Error("RUDUZOROR_VERSION_CONFLICT")),
  );
  await open("/digital-employees/ming?tab=settings", { load: () => pageOf(stored), update });
  await user.type(await screen.findByLabelText("Instructions"), " Cite.");
  // Replaced only after the form has opened, so the form still holds version 1 and its first save
  // is rejected.
  stored = employee({ version: 2, name: "Ming Zhou", instructions: "Be polite." });
  await press("Save");
  // The name was not edited here and takes the new value. The instructions were, so the field
  // keeps the draft and the other text is shown beside it.
  await waitFor(() => expect(field("Name").value).toBe("Ming Zhou"));
  await screen.findByText(/Instructions is now: Be polite/);
  expect(field("Instructions").value).toBe("Be brief. Cite.");

  // The button is busy while the first save and the reload after it are under way; waiting for
  // `busy: false` keeps the second click from being lost.
  await user.click(await screen.findByRole("button", { name: "Save", busy: false }));
  await screen.findByText("Changes saved");
  // Without workspace and id, the arguments left are the version and the values. Version 2 shows
  // that the second save builds on the other person's change.
  expect(update.mock.lastCall?.slice(2)).toMatchObject([
    2,
    { name: "Ming Zhou", instructions: "Be brief. Cite.", toolServerReferences: ["crm"] },
  ]);
});

test("instructions that were being written outlive a crash, and are gone once the page is left", async () => {
  const key = "cvn.draft.v1:worker:ann:design:ming";
  await open("/digital-employees/ming?tab=settings", { load: () => pageOf(employee()) });
  await user.type(await screen.findByLabelText("Instructions"), " Cite.");
  // Leaving the page removes the draft, which a crash would not do. The test therefore copies it
  // first and puts it back afterwards.
  const kept = localStorage.getItem(key) ?? "";
  await show(null);
  expect(localStorage.getItem(key)).toBeNull();

  localStorage.setItem(key, kept);
  // Browsers send storage events only to other documents, so a write made here has to be announced
  // by hand.
  dispatchEvent(new StorageEvent("storage", { key }));
  await open("/digital-employees/ming?tab=settings", { load: () => pageOf(employee()) });
  await screen.findByText("Unsaved changes");
  expect(field("Instructions").value).toBe("Be brief. Cite.");
  // Cancel gives up the restored draft and brings back the stored text.
  await press("Cancel");
  await waitFor(() => expect(field("Instructions").value).toBe("Be brief."));
});

test("what was being written about an employee that somebody else archives can still be taken elsewhere", async () => {
  let stored = employee();
  await open("/digital-employees/ming?tab=settings", {
    load: () => pageOf(stored),
    update: () => Promise.reject(new Error("RUDUZOROR_VERSION_CONFLICT")),
  });
  await user.type(await screen.findByLabelText("Instructions"), " Cite.");
  // Without UPDATE among the allowed actions the form can't stay, so the conflict reloads a page
  // that has no Settings tab. The text typed before must still be readable there.
  stored = employee({ version: 2, lifecycle: "ARCHIVED", allowedActions: ["VIEW", "RESTORE"] });
  await press("Save");
  await screen.findByText("Be brief. Cite.");
  expect(screen.queryByRole("tab", { name: "Settings" })).toBeNull();
  await user.click(screen.getByRole("button", { name: "Delete" }));
  // The confirmation has a Delete button of its own, so the search is limited to the dialog.
  await user.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Delete" }));
  await waitFor(() => expect(screen.queryByText("Be brief. Cite.")).toBeNull());
});

// The fakes include no function for adding a skill to the agent, and the test relies on that step
// failing after `create` has succeeded.
test("a taken name keeps the form, and a skill that fails does not undo the new agent", async () => {
  const agents: Fakes = {
    loadDirectoryPage: () => ({ items: [], total: 0 }),
    loadPersonalSkillPage: () => ({ items: [{ id: "sum", name: "Sum", source: "PERSONAL" }], total: 1 }),
    create: (_workspace, { name }) =>
      name === "Taken" ? Promise.reject(new Error("WORKER_NAME_CONFLICT")) : "new",
  };
  const navigate = await open("/agents?create=1", agents, { skills: { get: () => skillWith("SKILL.md") } });
  await type("Name", "Taken");
  await press("More options");
  await press("Add from library");
  await user.click(await screen.findByRole("button", { name: "Add" }));
  // Closes the library, so that Create can be reached in the form beneath it.
  await user.keyboard("{Escape}");
  await press("Create");
  await screen.findByText("This name is taken.");

  await type("Name", "Free");
  await user.click(await screen.findByRole("button", { name: "Create", busy: false }));
  await screen.findByText(/some skills couldn't be added/);
  // "new" is the id that the fake `create` returned, so this is the page of the new agent.
  expect(navigate).toHaveBeenCalledWith("/agents/new");
});

test("a personal skill with a file of keys is added to an agent only if that is meant", async () => {
  const addPersonalSkillToDigitalEmployee = vi.fn();
  const agents: Fakes = {
    load: () => pageOf(employee()),
    loadPersonalSkillPage: () => ({ items: [{ id: "sum", name: "Sum", source: "PERSONAL" }], total: 1 }),
    addPersonalSkillToDigitalEmployee,
  };
  await open("/digital-employees/ming?tab=skills", agents, { skills: { get: () => skillWith(".env") } });
  await press("Add from library");
  await press("Add");
  // The end of the pattern makes sure that no other file is named after .env.
  await screen.findByText(/will be able to read: \.env$/);
  await press("Cancel");
  // Checked between the two attempts: the first Add must have led to the question alone, and
  // cancelling it must add nothing.
  expect(addPersonalSkillToDigitalEmployee).not.toHaveBeenCalled();
  await press("Add");
  await press("Add anyway");
  await waitFor(() => expect(addPersonalSkillToDigitalEmployee).toHaveBeenCalledOnce());
});

test("a batch goes on after a failure and leaves the failed candidate selected", async () => {
  const candidates = ["one", "two", "three"].map((id) => ({
    id,
    summary: id,
    memoryType: "CORE",
    riskLevel: "LOW",
  }));
  await open("/digital-employees/ming?tab=memory", {
    load: () => pageOf(employee(), { selectedMemory: { candidates, memories: [] } }),
    // The second of three fails, so the count of 2 shows that the third was still tried.
    promoteMemory: (_workspace, id) =>
      id === "two" ? Promise.reject(new Error("MEMORY_STATE_CONFLICT")) : undefined,
  });
  await user.click(await screen.findByRole("checkbox", { name: "Select all" }));
  await press("Remember");
  await screen.findByText(/2 of 3 memories were changed/);
  // The fake goes on returning all three candidates, so the rows of "one" and "three" remain in
  // the table. What tells the failed one apart is its ticked checkbox.
  const selected = screen
    .getAllByRole("row")
    .filter((row) => within(row).queryByRole("checkbox", { checked: true }));
  expect(selected.map(({ textContent }) => textContent)).toEqual([expect.stringContaining("two")]);
});

test("an administrator changes the limits of uploads, and the files to choose follow them", async () => {
  let policy: KnowledgeUploadPolicy = {
    allowedExtensions: ["md", "pdf"],
    maxFileBytes: 1024 * 1024,
    maxFiles: 3,
    version: 0,
  };
  await open("/digital-employees/ming?tab=knowledge", {
    load: () => pageOf(employee()),
    digitalEmployeeKnowledgeSources: () => ({ items: [], total: 0 }),
    knowledgeUploadPolicy: () => policy,
    // The assignment both stores the policy for later reads and returns it. Version 0 is expected,
    // so the saved one becomes 1.
    saveKnowledgeUploadPolicy: (_workspace, { expectedVersion, ...saved }) =>
      (policy = { ...policy, ...saved, version: expectedVersion + 1 }),
  });
  // There may be several Upload buttons on the page, and the first one is taken.
  await user.click((await screen.findAllByRole("button", { name: "Upload" }))[0] as Element);
  await press("Change limits");
  await type("Largest file (MB)", "2.5");
  await press("Save");
  await screen.findByText(/Up to 3 files at a time, 2.5 MB each/);
  // The field is in megabytes and the policy in bytes: 2.5 MB are 2,621,440 bytes.
  expect(policy).toMatchObject({ maxFileBytes: 2.5 * 1024 * 1024, version: 1 });
});

// Of the three models only "known" has a price. "other" has none either, but the employee doesn't
// use it, so the notice must name "odd" alone.
test("a limit in money leaves tasks a day, and names the model that it can't count", async () => {
  let stored = employee({ model: "odd" });
  // `void` lets the arrow function assign and still return nothing. The version goes up as it
  // would in storage, and the next load sees the new budget.
  const updateBudget = vi.fn<NonNullable<Fakes["updateBudget"]>>(
    (_workspace, _id, version, budget) => void (stored = { ...stored, version: version + 1, budget }),
  );
  const models = { provider: "DEEPSEEK", models: ["known", "odd", "other"], defaultModel: "known" } as const;
  await open(
    "/digital-employees/ming",
    { load: () => pageOf(stored), updateBudget },
    {
      modelProviders: {
        available: () => [{ ...models, isDefault: true }],
        prices: () => ({ DEEPSEEK: { known: { mode: "FREE" } } }),
      },
    },
  );
  await screen.findByText("Cost this month");
  // No limit in money is set yet, so there is nothing for the notice to warn about.
  expect(pageText()).not.toContain("don't count");
  await press("Set budget");
  await type("Limit per month", "1");
  await press("Save");
  await screen.findByText("Without a price, limits in money don't count odd.");
  // Only the monthly limit was typed. The cost per run stays at 0, and the time for a task is sent
  // as 86,400,000 ms, which is 24 hours.
  const budget = { monthlyCostBudget: 1, perRunCostBudget: 0, latencyBudgetMillis: 86_400_000 };
  expect(updateBudget.mock.lastCall?.[3]).toMatchObject(budget);
});

// The first case fails by its name in small letters, the second by a plain value where a reference
// is needed, and the third by a mask that belongs to no stored variable.
test.each([
  ["api_key", "env-ref://KEY"],
  ["API_KEY", "the secret itself"],
  // Only a stored variable has a reference to keep.
  ["NEW_KEY", "••••••••"],
])("the variable %s with the value %s is explained and not sent", async (name, value) => {
  const update = vi.fn<NonNullable<Fakes["update"]>>(() => ({ version: 2 }));
  const stored = { environmentReferences: { OLD_KEY: "••••••••" } };
  await open("/digital-employees/ming?tab=settings", { load: () => pageOf(employee(stored)), update });
  const variables = within(await screen.findByRole("group", { name: "Environment variables" }));
  await user.click(variables.getByRole("button", { name: "Add" }));
  // The stored OLD_KEY already has a row, so the fields of the one just added are the last.
  await user.type(variables.getAllByLabelText("Name").at(-1) as Element, name);
  await user.type(variables.getAllByLabelText("Value").at(-1) as Element, value);
  await press("Save");
  await screen.findByText(/needs a name in capitals/);
  expect(update).not.toHaveBeenCalled();
});

// The impact carries versions of its own: 3 for the employee and 7 for the report. They differ
// from the 1 in the page data, so the last check shows that the archive call takes them from the
// impact.
test("archiving an employee waits for a decision on its reports", async () => {
  const archive = vi.fn<NonNullable<Fakes["archive"]>>();
  const navigate = await open("/digital-employees/ming?tab=skills", {
    load: () => pageOf(employee()),
    loadArchiveImpact: () => ({
      version: 3,
      canResolve: true,
      reports: [employee({ id: "ada", name: "Ada", version: 7 })],
      supervisorCandidates: [employee({ id: "lee", name: "Lee" })],
    }),
    archive,
  });
  await user.click(await screen.findByRole("button", { name: "More actions" }));
  await user.click(screen.getByRole("menuitem", { name: "Archive" }));
  const successor = await screen.findByLabelText("New supervisor");
  await press("Archive");
  // A report without a new supervisor holds the call back, although Archive has been pressed.
  expect(archive).not.toHaveBeenCalled();
  await user.click(successor);
  await user.click(screen.getByRole("option", { name: /Lee/ }));
  await press("Archive");
  expect(archive.mock.lastCall?.slice(1)).toEqual([
    "ming",
    3,
    "DIGITAL_EMPLOYEE",
    { action: "REASSIGN", reports: [{ id: "ada", version: 7 }], supervisorWorkerId: "lee" },
  ]);
  expect(navigate).toHaveBeenCalledWith("/digital-employees");
});

test.each([
  ["/agents/ming", "It doesn't exist"],
  ["/digital-employees/ming/skills/sum", "You don't have access to this skill"],
])("%s shows nothing of an employee that the member may only use", async (route, notice) => {
  await open(route, { load: () => pageOf(employee({ allowedActions: ["VIEW", "USE"] })) });
  // Waiting for the notice comes first. While the page is still loading, the name would be missing
  // anyway and the next check would prove nothing.
  await waitFor(() => expect(pageText()).toContain(notice));
  expect(pageText()).not.toContain("Ming");
});

/**
 * By default an online computer of the current user with a healthy tool for the employee's
 * provider. Each change then takes away one reason for offering it.
 */
const computer = (id: string, change?: object) => ({
  id,
  deviceName: id,
  ownerActorId: "ann",
  status: "ONLINE",
  detectedTools: [{ protocol: "CV_AGENT", health: "HEALTHY" }],
  ...change,
});

// The page data holds no execution policy here, and that counts as requester-only. The computer is
// online, owned by the user and set for the worker, so nothing but the policy can keep it hidden.
test("under the requester-only policy a worker's computer is neither shown nor asked for models", async () => {
  const startRuntimeModelDiscovery = vi.fn<NonNullable<Fakes["startRuntimeModelDiscovery"]>>();
  await open("/digital-employees/ming?tab=settings", {
    load: () => pageOf(employee({ runtimeId: "office" }), { runtimeDevices: [computer("office")] }),
    startRuntimeModelDiscovery,
  });
  const card = await screen.findByRole("group", { name: "Runs on" });
  expect(card.textContent).toContain("Corvane Agent on the requester's computer");
  expect(pageText()).not.toContain("office");
  expect(startRuntimeModelDiscovery).not.toHaveBeenCalled();
});

// Computer a has CV_AGENT, b has CODEX and PI. The order of preference shows case by case: the
// exact pair; the first tool of the chosen computer if it lacks the provider; another computer
// with the provider if the chosen one is gone; a tool that has the model; and last the first
// choice of all.
test.each([
  [{ runtimeId: "b", provider: "PI" }, "b:PI"],
  [{ runtimeId: "b", provider: "KIMI" }, "b:CODEX"],
  [{ runtimeId: "gone", provider: "PI" }, "b:PI"],
  [{ provider: "KIMI", model: "CODEX-model" }, "b:CODEX"],
  [{ provider: "KIMI" }, "a:CV_AGENT"],
])("the settings %j select the runtime %s", (settings, expected) => {
  // Models are named after their tool, so CODEX-model is found on b alone.
  const tools = (...protocols: string[]) => ({
    detectedTools: protocols.map((protocol) => ({ protocol, models: [`${protocol}-model`] })),
  });
  const runtimeDevices = [computer("a", tools("CV_AGENT")), computer("b", tools("CODEX", "PI"))] as never;
  expect(selectRuntimeChoice(runtimeChoices({ actorId: "ann", runtimeDevices }), settings)?.value).toBe(
    expected,
  );
});

test("where members may choose, the picker offers their own computers, and follows the discovery of their models", async () => {
  const update = vi.fn<NonNullable<Fakes["update"]>>(() => ({ version: 2 }));
  // Two of the five can be chosen: office and attic. A deregistered computer, one of somebody else
  // and one whose tool is unavailable are left out, whereas an offline one is offered with a
  // warning.
  const runtimeDevices = [
    computer("office"),
    computer("attic", { status: "OFFLINE" }),
    computer("sold", { status: "DEREGISTERED" }),
    computer("bob's", { ownerActorId: "bob" }),
    computer("broken", { detectedTools: [{ protocol: "CV_AGENT", health: "UNAVAILABLE" }] }),
  ];
  await open("/digital-employees/ming?tab=settings", {
    load: () =>
      pageOf(employee(), { runtimeDevices, executionLocationPolicy: { allowCrossComputerExecution: true } }),
    // The start answers without models, so the count of 2 appears only if the page goes on to ask
    // for the result of the request.
    startRuntimeModelDiscovery: () => ({ ok: true, requestId: "r", status: "PENDING", models: [] }),
    getRuntimeModelDiscovery: () => ({ ok: true, requestId: "r", status: "COMPLETED", models: ["a", "b"] }),
    update,
  });
  await user.click(await screen.findByLabelText("Runs on"));
  expect(screen.getAllByRole("option")).toHaveLength(2);
  await user.click(screen.getByRole("option", { name: /attic/ }));
  await screen.findByText(/The chosen computer is offline/);
  await user.click(screen.getByLabelText("Runs on"));
  await user.click(screen.getByRole("option", { name: /office/ }));
  await screen.findByText("2 models available");
  await press("Save");
  await waitFor(() => expect(update.mock.lastCall?.[3]).toMatchObject({ runtimeId: "office" }));
});

test("the directory's filters, columns and position travel with the link to a squad", async () => {
  const loadDirectoryPage = vi.fn<NonNullable<Fakes["loadDirectoryPage"]>>(() => ({
    items: [employee({ workerKind: "AGENT", runCount: 0 })],
    itemSquads: [{ id: "buyers", name: "Buyers", leaderId: "ming" }],
    total: 99,
  }));
  // Two entries are deliberately unusable: a runtime filter that is a number, and `name` among the
  // hidden columns. The link at the end has an empty filter and no `name`, while the valid entries
  // survive.
  const saved = {
    groupBySquad: true,
    page: 2,
    pageSize: 20,
    modelFilter: "m",
    runtimeFilter: 7,
    hiddenColumns: ["runs", "name"],
  };
  const navigate = await open(`/agents?agentDirectory=${encodeURIComponent(JSON.stringify(saved))}`, {
    loadDirectoryPage,
  });
  await screen.findByText("Ming");
  expect(loadDirectoryPage.mock.lastCall?.[1]).toMatchObject({ model: "m", page: 2 });
  expect(screen.queryByRole("columnheader", { name: "Runs" })).toBeNull();
  await user.click(screen.getByRole("button", { name: "Columns" }));
  await user.click(screen.getByRole("menuitemcheckbox", { name: "Model" }));
  await user.keyboard("{Escape}");
  // The test environment has no layout to scroll, so the position is set along with the event. The
  // table's parent is the element that scrolls.
  fireEvent.scroll(screen.getByRole("table").parentElement as Element, { target: { scrollTop: 120 } });
  await press("Buyers");
  // The page navigates to a path, which URL can parse only with a base. The host has no meaning
  // here.
  const link = new URL(String(vi.mocked(navigate).mock.lastCall?.[0]), "http://app");
  // `runs` was hidden from the start and `model` has been hidden by the click. Arrays are compared
  // in full, so a leftover `name` would fail.
  expect(JSON.parse(link.searchParams.get("agentDirectory") ?? "")).toMatchObject({
    ...saved,
    runtimeFilter: "",
    hiddenColumns: ["runs", "model"],
    scrollTop: 120,
  });
});

test("all files that a search in a folder finds are linked, but for those left out", async () => {
  const associate = vi.fn<NonNullable<Fakes["associateDigitalEmployeeKnowledgeDocuments"]>>();
  // Names serve as ids too, which makes the expected arguments below readable.
  const pageOfEntries = (...names: string[]) => ({
    items: names.map((name) => ({ id: name, name, bound: false })),
    total: names.length,
    page: 1,
    pageSize: 50,
    totalPages: 1,
  });
  await open("/digital-employees/ming?tab=knowledge", {
    load: () => pageOf(employee()),
    digitalEmployeeKnowledgeSources: () => ({ items: [], total: 0 }),
    // Nothing is linked yet, so the "bound" scope is empty and other scopes find the one library.
    digitalEmployeeLibraries: (_workspace, _employee, { scope }) =>
      scope === "bound" ? pageOfEntries() : pageOfEntries("Handbook"),
    // With a parent there are no further folders, so the way down ends in Contracts.
    digitalEmployeeKnowledgeFolders: (_workspace, _employee, _library, { parentId }) =>
      parentId ? pageOfEntries() : pageOfEntries("Contracts"),
    digitalEmployeeKnowledgeDocuments: () => pageOfEntries("East", "West"),
    associateDigitalEmployeeKnowledgeDocuments: associate,
  });
  await press("Link library documents");
  const dialog = within(await screen.findByRole("dialog"));
  // The first Open leads into the library Handbook, the second into its folder Contracts.
  await user.click(await dialog.findByRole("button", { name: "Open" }));
  await user.click(await dialog.findByRole("button", { name: "Open" }));
  await user.type(dialog.getByRole("searchbox"), "e");
  await user.click(await dialog.findByRole("checkbox", { name: "Select all files found" }));
  // Asking for a ticked box waits until the selection has reached the row. The click then takes
  // West out again.
  await user.click(await dialog.findByRole("checkbox", { name: "West", checked: true }));
  await user.click(dialog.getByRole("button", { name: "Save" }));
  await waitFor(() => expect(associate).toHaveBeenCalled());
  // The selection is sent as a search with its exceptions, not as a list of files. It therefore
  // has to name library, folder and query, and the lists of single ids stay empty.
  const found = { libraryId: "Handbook", folderId: "Contracts", query: "e", excluded: ["West"] };
  expect(associate.mock.lastCall?.slice(2)).toEqual([[], [], [], [], [], found, []]);
});

test("who may use several sources is shown before it replaces what somebody else has set", async () => {
  const source = (id: string) =>
    ({
      id,
      displayName: id,
      status: "READY",
      version: 1,
      access: { visibility: "WORKSPACE", actorIds: [] },
    }) as never;
  let items: readonly KnowledgeSource[] = [source("Prices"), source("Terms")];
  // Raises the version with each change, which makes an update based on the earlier version fail.
  const set = (id: string, visibility: "WORKSPACE" | "OWNER" | "CUSTOM", actorIds: readonly string[] = []) =>
    (items = items.map((each) =>
      each.id === id ? { ...each, version: each.version + 1, access: { visibility, actorIds } } : each,
    ));
  await open("/digital-employees/ming?tab=knowledge", {
    load: () => pageOf(employee()),
    digitalEmployeeKnowledgeSources: () => ({ items, total: 2 }),
    updateKnowledgeSourceAccess(_workspace, id, version, visibility, actorIds) {
      if (items.find((each) => each.id === id)?.version !== version)
        throw new Error("KNOWLEDGE_SOURCE_VERSION_CONFLICT");
      set(id, visibility, actorIds);
    },
  });
  await screen.findByText("Terms");
  await user.click(await screen.findByRole("checkbox", { name: "Select all" }));
  await user.click(await screen.findByRole("button", { name: "Actions" }));
  await user.click(await screen.findByRole("menuitem", { name: "Change who it is used for" }));
  // Somebody else's change, made while the dialog is open: Terms is now at version 2, but the
  // dialog was opened at version 1.
  set("Terms", "CUSTOM", ["ann"]);
  await user.click(await screen.findByRole("combobox"));
  await user.click(await screen.findByRole("option", { name: /uploader/i }));
  await press("Save");
  await screen.findByText(/Terms is now:/);
  // Prices is unchanged as well, though its version was still right: the first save writes nothing
  // until the user has seen what would be replaced.
  expect(items.map(({ access }) => access.visibility)).toEqual(["WORKSPACE", "CUSTOM"]);
  await user.click(await screen.findByRole("button", { name: "Save", busy: false }));
  // The second save is the user's consent, and it replaces the custom access of Terms too.
  await waitFor(() => expect(items.map(({ access }) => access.visibility)).toEqual(["OWNER", "OWNER"]));
});
