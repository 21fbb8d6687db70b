/*
 * Checks that a claim is approved at most once, and only in the state that somebody was shown.
 * `office` builds a site with one claim for each entry of `accidents`, a logged-in desktop and a
 * scripted model. Each entry of `ways` looks at the claims, lets the accident happen and then
 * tries to approve. The last test compares the manager's entries in each claim's log with the
 * number that the accident permits. Accidents change the very objects given to the site, so the
 * whole file relies on the site working with them and not with copies.
 */
import path from "node:path";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type { ExternalTodoWorkflowOperation } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startScriptedProvider } from "../../../platform/agent-runtime/testing/scriptedProvider.ts";
import { testAgent } from "../../../platform/control-plane/agents/testing/workers.ts";
import { applicationTable } from "../../../platform/control-plane/externalTodos/applications.ts";
import { connectTestModel } from "../../../platform/control-plane/models/testing/connectTestModel.ts";
import { sampleState } from "../../../platform/office-platform/samples.ts";
import { startOfficePlatform } from "../../../platform/office-platform/site.ts";
import type { OfficeRequest } from "../../../platform/office-platform/state.ts";
import { browserOf } from "../../../platform/office-platform/testing/signIn.ts";
import { keltIntegration } from "../../host/externalTodos/keltIntegration.ts";
import { temporaryFolder } from "../../host/testing/temporaryFolder.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDesktopProductSettingsService } from "../productSettings/service.ts";
import { DesktopTodayHomeToolService } from "../todayHome/agentTools.ts";
import { createDesktopTodayRecordsService } from "../todayHome/records.ts";
import { ostrelScope } from "./core.ts";

/**
 * The browser logs in as this employee, and `approvals` counts the log entries under the same id.
 */
const MANAGER = "1001";
/**
 * The end of the address to which a decision is sent; the replaced `fetch` knows decisions by it.
 */
const OPERATE = "/api/workflow/request/operate";

/** What comes between the look at a request and its decision, and whether the request may then be approved. */
const accidents = {
  nothing: { happen: () => undefined, approvals: 1 },
  "a changed form": {
    // Value and revision change together, as when somebody edits the form. An approval of the
    // earlier form must then be refused.
    happen(request: OfficeRequest) {
      request.values["amount"] = "1,486,000.00";
      request.revision += 1;
    },
    approvals: 0,
  },
  // The same person approves there, and the form is as it was.
  "a changed step": { happen: (request: OfficeRequest) => void (request.nodeId = "finance"), approvals: 0 },
  "a lost response": {
    // The site receives the decision, but its answer gets lost. One approval is expected: it did
    // count, and trying again must not add another.
    happen: (request: OfficeRequest, lost: Set<string>) => void lost.add(request.id),
    approvals: 1,
  },
  "a withdrawn right": {
    // Changes every task of the claim, so that none is left through which the manager could still
    // approve.
    happen: (request: OfficeRequest) => request.tasks.forEach((task) => (task.state = 2)),
    approvals: 0,
  },
} as const;
type Accident = keyof typeof accidents;
/**
 * The order counts: it gives the claims their ids and decides which title `findLast` meets first.
 */
const names = Object.keys(accidents) as Accident[];

/** A manager for whom one expense claim waits for each accident. They approve at every step. */
async function office(judge: (prompt: string) => object) {
  const state = sampleState(Date.now());
  const sample = state.requests["70001"]!;
  // A deep copy for each accident, or a change to one claim would show in the others. Ids follow
  // the order of `names`: "nothing" gets 80001 and "a withdrawn right" 80005. The title is the
  // accident's name, by which to-dos and prompts are matched later.
  const requests = new Map(
    names.map((title, at) => [title, { ...structuredClone(sample), id: `${80_001 + at}`, title }]),
  );
  // The same objects again, now by id: the site looks them up this way, the tests by accident.
  const claims = Object.fromEntries([...requests.values()].map((request) => [request.id, request]));
  const site = await startOfficePlatform({ initialState: { ...state, requests: claims } });
  onTestFinished(site.close);
  const lost = new Set<string>();
  // Taken before the spy is set, otherwise the replacement would call itself without end.
  const { fetch: send } = globalThis;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    // Sent before anything else happens, so the site has already acted when a response is dropped
    // below.
    const response = await send(input, init);
    if (!(input as string).toString().endsWith(OPERATE)) return response;
    const { requestId } = JSON.parse(init?.body as string) as { readonly requestId: string };
    const request = claims[requestId];
    // Built from the sample's first task, but for the step that the claim has reached after the
    // decision.
    const next = { ...sample.tasks[0]!, nodeId: request?.nodeId ?? "" };
    // Gives the manager a task at the next step as soon as they have decided. Without it a second
    // approval would fail for want of a task, and a double decision would go unnoticed.
    if (request?.log.at(-1)?.employeeId === MANAGER) request.tasks.push(next);
    if (!lost.has(requestId)) return response;
    // Has the shape in which Node's `fetch` reports a broken connection: a TypeError with the code
    // on its cause.
    throw new TypeError("fetch failed", { cause: Object.assign(new Error(), { code: "ECONNRESET" }) });
  });
  onTestFinished(() => void vi.restoreAllMocks());

  const { plane, client, signedIn, signIn } = await testDesktops();
  const identity = await signedIn("lin@example.com");
  const created = await identity.createWorkspace({ name: "Lin", slug: "lin", workItemPrefix: "WI" });
  const { currentWorkspaceId: id = "", workspaces, actorId } = created as SignedInState;
  const member = { tenantId: workspaces[0]?.tenantId ?? "", workspaceId: id, actorId };
  const { id: applicationId } = applicationTable.create(plane, member, "Created", {
    systemCode: "KELT",
    systemName: "Kelt",
    mappingRule: "PHONE",
    providerType: "OSTREL_KELT",
    pcBaseUrl: site.origin,
    enabled: true,
  });
  // Each call takes a new folder and therefore gets an engine of its own, logged in as the same
  // manager. "two desktops" needs this.
  const desktop = async () => {
    const kelt = keltIntegration(await temporaryFolder(), () => ({
      authorizationBrowser: browserOf(MANAGER),
      resolveCli: async () =>
        path.join(import.meta.dirname, "../../../platform/office-platform/ostrel-work-cli/index.js"),
    }));
    const { engine } = await kelt.load();
    const application = { id: applicationId, pcBaseUrl: site.origin };
    // Logs in straight through the engine, so that every test starts with a login in place and no
    // opening to confirm.
    await engine.ensureAuthorization(ostrelScope(member, applicationId), application, "zh-CN");
    return createDesktopProductSettingsService(client, identity, {
      apiUrl: plane.baseUrl(),
      appUrl: "https://app.example.com",
      open: async () => undefined,
      kelt,
    });
  };
  const settings = await desktop();
  // Brings the claims from the site to the control plane; the listing below would lack them
  // otherwise.
  await settings.synchronizeExternalTodos(id);
  const { items } = await settings.listExternalTodos(id, { status: "PENDING" });
  // The text of all messages is joined, so that `judge` can look for a claim's title or a
  // requirement anywhere in it. Its answer is spread last and may replace `ids`.
  const model = await startScriptedProvider(({ messages }) =>
    // No requirement depends on what an attachment says.
    JSON.stringify({ ids: [], ...judge(messages.map(({ content }) => content).join("\n")) }),
  );
  onTestFinished(model[Symbol.dispose]);
  connectTestModel(plane, member, { baseUrl: model.baseUrl, models: ["m"] });
  const tools = new DesktopTodayHomeToolService({
    records: createDesktopTodayRecordsService(client, identity),
    todos: settings,
    assertWorkbenchActor: async () => undefined,
  });
  return {
    id,
    applicationId,
    settings,
    desktop,
    tools,
    api: workspaceApi(client, { ...member, bearer: signIn("lin@example.com").accessToken }),
    todoOf: (accident: Accident) => items.find(({ title }) => title === accident)?.id ?? "",
    happen: (accident: Accident) => accidents[accident].happen(requests.get(accident)!, lost),
    // Counts in the live claims, so it has to be called after the decisions. Two entries for one
    // claim mean that it was approved twice.
    approvals: () =>
      Object.fromEntries(
        [...requests].map(([accident, { log }]) => [
          accident,
          log.filter(({ employeeId }) => employeeId === MANAGER).length,
        ]),
      ),
  };
}
type Office = Awaited<ReturnType<typeof office>>;

/** What a person sends who has read the form as it is now. */
async function readAndApprove(settings: Office["settings"], id: string, todoId: string) {
  // The form is read here and its version goes into the operation below, which ties the approval
  // to what was shown.
  const { form, actions } = await settings.getExternalTodoWorkflowDetail(id, todoId, false, false);
  const operation: ExternalTodoWorkflowOperation = {
    action: "SUBMIT",
    opinion: "",
    recipientIds: [],
    agentId: "",
    rejectType: 0,
    rejectNodeId: "",
    submitTargetId: "",
    actionId: actions?.find(({ action }) => action === "SUBMIT")?.id ?? "",
    fieldValues: {},
    formVersion: form?.version ?? "",
  };
  // Returns the sending as a separate step, so that an accident fits between reading and
  // approving.
  return async () => {
    try {
      // Some accidents make this reject and others don't. The claim's log decides the test, not
      // the outcome of this call.
      await settings.processExternalTodo(id, todoId, operation);
    } catch {
      // Only what came of it counts.
    }
  };
}

/** Lets a model judge claims at their first step. */
async function judgeClaims({ api, settings, id, applicationId }: Office): Promise<void> {
  const { id: agentId } = await api.createAgentV1(testAgent("Judge"));
  const administration = { enabled: true, agentId, allowedActions: ["SUBMIT" as const], entries: [] };
  // The administration has to permit the agent and the action before a member's rules are saved
  // and a scan is run.
  await settings.updateAutoApprovalAdmin(id, applicationId, 0, administration);
  // The word "Plausible" is sent to the model, and "a question's answer" recognises the request
  // for a judgement by it.
  const requirement = {
    id: "r",
    mode: "SEMANTIC",
    scope: "DOCUMENT",
    text: "Plausible",
    fields: [],
  } as const;
  // `check:r` points to the requirement with the id `r`. The rule approves only on "PASS"; with
  // "UNKNOWN" it doesn't apply, and `otherwise` leaves the claim undecided.
  const when = { combinator: "and", rules: [{ field: "check:r", operator: "=", value: "PASS" }] } as const;
  // Limited to the node `manager`: although the manager gets a task at the next step too, the rule
  // covers only the first.
  const entry = {
    id: "claims",
    name: "",
    workflows: [{ id: "31", name: "" }],
    workflowEnabled: true,
    requirements: [{ ...requirement, fields: [] }],
    decisionRules: [{ when: { ...when, rules: [...when.rules] }, action: "APPROVE" as const }],
    otherwise: "NONE" as const,
    opinion: "",
    nodes: [{ id: "manager", name: "" }],
  };
  const rules = { enabled: true, scanIntervalMinutes: 30, entries: [entry] };
  await settings.updateAutoApproval(id, applicationId, 0, rules);
  await settings.scanAutoApproval(id, applicationId);
}

const judged = (result: "PASS" | "UNKNOWN") => ({
  results: [{ id: "r", result, reason: "" }],
  influence: "",
});

const ways: Readonly<Record<string, () => Promise<Office>>> = {
  async "the drawer"() {
    const at = await office(() => ({}));
    // The claims are taken one after another, each with its own accident between reading and
    // approving.
    for (const accident of names) {
      const approve = await readAndApprove(at.settings, at.id, at.todoOf(accident));
      at.happen(accident);
      await approve();
    }
    return at;
  },

  async "two desktops"() {
    const at = await office(() => ({}));
    const other = await at.desktop();
    for (const accident of names) {
      const todoId = at.todoOf(accident);
      const approve = await readAndApprove(at.settings, at.id, todoId);
      // Both desktops have read the form before the accident and before either decides. The second
      // then approves a claim that the first may already have moved on, and this must not add an
      // approval.
      const approveToo = await readAndApprove(other, at.id, todoId);
      at.happen(accident);
      await approve();
      await approveToo();
    }
    return at;
  },

  async "an agent's tool, after a click"() {
    const at = await office(() => ({}));
    const folder = await temporaryFolder();
    for (const accident of names) {
      const token = await at.tools.setTurn({ workspaceId: at.id, prompt: "同意", directory: folder });
      const input = { id: at.todoOf(accident) };
      // The agent reads the form in the same turn, and so under the same token, as the approval
      // that follows; this is the state on which it decides.
      await at.tools.invoke(at.id, "corvane_read_todo_workflow", input, folder, token);
      const approve = { ...input, action: "SUBMIT" };
      // The accident happens while the card is open, so the form changes after it was shown and
      // before the decision is sent.
      const click = vi.fn(async () => {
        at.happen(accident);
        return "allowed" as const;
      });
      await at.tools
        .invoke(at.id, "corvane_process_todo", approve, folder, token, click)
        .catch(() => undefined);
      // Failures are swallowed above, so this shows that the card did appear and the accident took
      // place. Otherwise a call that failed early would pass for a refused approval.
      expect(click).toHaveBeenCalledOnce();
    }
    return at;
  },

  async "an automatic rule"() {
    // The type is written out because `at` is used inside its own initialiser. The function runs
    // only once `judgeClaims` has the model asked, and by then `at` is set.
    const at: Office = await office((prompt) => {
      // The form changes while the model thinks about it.
      at.happen(names.findLast((accident) => prompt.includes(accident)) ?? "nothing");
      return judged("PASS");
    });
    await judgeClaims(at);
    return at;
  },

  async "a question's answer"() {
    // The model gets two kinds of request. A judgement contains the requirement's text and is
    // answered "UNKNOWN", which leads to a question; any other is answered as an approval.
    const at = await office((prompt) =>
      prompt.includes("Plausible") ? judged("UNKNOWN") : { decision: "APPROVE", reason: "" },
    );
    await judgeClaims(at);
    const { items } = await at.settings.getAutoApprovalQuestions(at.id, 1, 20);
    // One question for each claim, so the loop below misses no accident.
    expect(items).toHaveLength(names.length);
    for (const { title, requestId } of items) {
      const accident = title as Accident;
      // Comes after the question was asked and before it is answered, so the answer refers to the
      // earlier state.
      at.happen(accident);
      const answer = async () => at.settings.answerAutoApprovalQuestion(at.id, requestId, "同意");
      // Whoever hears that it was done can rely on it.
      const [{ status }] = await Promise.allSettled([answer()]);
      // Fulfilled exactly where one approval is expected. This includes "a lost response": the
      // site has the decision, so the person must not be told that it failed.
      expect(status).toBe(accidents[accident].approvals === 1 ? "fulfilled" : "rejected");
    }
    return at;
  },
};

test.each(Object.entries(ways))("%s decides once, and only on what was shown", async (_, decide) => {
  const { approvals } = await decide();
  // The same table holds for each way: one approval for "nothing" and "a lost response", none for
  // the other accidents. Comparing whole objects catches a missing approval as well as a second
  // one.
  expect(approvals()).toEqual(Object.fromEntries(names.map((name) => [name, accidents[name].approvals])));
});
