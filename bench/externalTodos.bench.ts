/**
 * External to-dos: a synchronisation with 5,000 that were finished on earlier days against one without them,
 * and the first page of the list against the control plane's bare response, and with 50,000 against 50.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { ExternalTodoContent } from "@corvane/client-sdk/externalTodos/records.ts";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { applicationTable } from "../platform/control-plane/externalTodos/applications.ts";
import { storeTodos } from "../platform/control-plane/externalTodos/todos.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { sampleState } from "../platform/office-platform/samples.ts";
import { startOfficePlatform } from "../platform/office-platform/site.ts";
import { browserOf } from "../platform/office-platform/testing/signIn.ts";
import { keltIntegration } from "../src/host/externalTodos/keltIntegration.ts";
import { createDesktopAuthSessionStore } from "../src/host/identity/sessionStore.ts";
import { ostrelScope } from "../src/main/externalTodos/core.ts";
import { createDesktopAuthService } from "../src/main/identity/auth/authService.ts";
import { createDesktopProductSettingsService } from "../src/main/productSettings/service.ts";
import type { SignedInState } from "../src/shared/identity/authState.ts";
import { median, report } from "./report.ts";

const CLI = path.join(import.meta.dirname, "../platform/office-platform/ostrel-work-cli/index.js");
const DAY_MS = 24 * 60 * 60_000;
const SYNC_ROUNDS = 40;
const PAGE_ROUNDS = 200;

const folder = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
const plane = await startControlPlane({});
const baseUrl = plane.baseUrl();
const client = createControlPlaneClient({ baseUrl, surface: "bench" });

/** A site whose manager has finished this many requests a week ago. */
function officeWith(finished: number) {
  const initialState = sampleState(Date.now());
  // The first sample request serves as the pattern for all the finished ones. The sample's own
  // requests stay in the state, so two sites differ only in the number of old ones.
  const [template] = Object.values(initialState.requests);
  if (!template) throw new Error("There is no request.");
  const time = new Date(Date.now() - 7 * DAY_MS).toISOString();
  for (let index = 0; index < finished; index += 1) {
    const id = `old-${index}`;
    // A copy of the pattern's first task, with its state and both times replaced. The cast to
    // never switches off type checking here, so the compiler won't point out a changed task shape.
    const task = { ...template.tasks[0], state: 1, operateTime: time, changeTime: time } as never;
    // Ids run from old-0 upwards. Each request gets a single task and an empty log, whatever the
    // pattern had.
    initialState.requests[id] = { ...template, id, tasks: [task], log: [] };
  }
  return startOfficePlatform({ initialState });
}

/**
 * Sets up everything one member needs: an own site, account, workspace, registered application and
 * authorization, then a first synchronisation. None of it is timed. The result carries what the
 * measurements need, both for going through the settings service and for calling the control plane
 * directly.
 */
async function memberWith(name: string, finished: number) {
  const site = await officeWith(finished);
  const userData = path.join(folder, name);
  const desktop = createDesktopAuthService({
    client,
    sessions: createDesktopAuthSessionStore(userData),
    fingerprint: async () => "bench",
    now: Date.now,
    baseUrl,
    fetchImpl: fetch,
  });
  // Account and session are made on the control plane itself, without going through a login. The
  // session has to be saved before the calls below that act for the member.
  await desktop.saveSession(openLoginSession(plane, createAccount(plane, `${name}@example.com`).id));
  const created = await desktop.createWorkspace({ name, slug: name, workItemPrefix: "WI" });
  const { currentWorkspaceId: workspaceId = "", workspaces, actorId } = created as SignedInState;
  const tenantId = workspaces[0]?.tenantId ?? "";
  // Registered on the control plane directly. It points to this member's own site, so the two
  // members never synchronise from the same one.
  const { id } = applicationTable.create(plane, { tenantId, workspaceId }, "Created", {
    systemCode: "KELT",
    systemName: "Kelt",
    mappingRule: "PHONE",
    providerType: "OSTREL_KELT",
    pcBaseUrl: site.origin,
    enabled: true,
  });
  const kelt = keltIntegration(userData, () => ({
    authorizationBrowser: browserOf("1001"),
    resolveCli: async () => CLI,
  }));
  const endpoints = { apiUrl: baseUrl, appUrl: baseUrl, open: async () => undefined };
  // The service gets the same kelt object whose engine is authorized below.
  const settings = createDesktopProductSettingsService(client, desktop, { ...endpoints, kelt });
  const owner = { tenantId, workspaceId, actorId };
  const { engine } = await kelt.load();
  // Comes before the first synchronisation and outside the timed rounds, so that signing in at the
  // site is not part of any figure.
  await engine.ensureAuthorization(ostrelScope(owner, id), { id, pcBaseUrl: site.origin }, "zh-CN");
  // The first one takes everything; from then on it resumes.
  await settings.synchronizeExternalTodos(workspaceId);
  // Read once and used for all the bare requests, so looking up the session is not part of their
  // time.
  const { accessToken } = await desktop.requireSession();
  return { site, settings, owner, applicationId: id, accessToken };
}

/**
 * Gives the elapsed milliseconds. A failure of the work passes through and ends the benchmark
 * instead of counting as a short time.
 */
const timed = async (work: () => Promise<unknown>) => {
  const start = performance.now();
  await work();
  return performance.now() - start;
};

/**
 * The elements are evaluated in order, so the second member is set up only after the first is
 * complete.
 */
const [fresh, seasoned] = [await memberWith("fresh", 0), await memberWith("seasoned", 5000)];
const [without, withMany]: [number[], number[]] = [[], []];
for (let round = 0; round < SYNC_ROUNDS; round += 1) {
  // In turns, so that whatever else the machine does slows both.
  without.push(await timed(() => fresh.settings.synchronizeExternalTodos(fresh.owner.workspaceId)));
  withMany.push(await timed(() => seasoned.settings.synchronizeExternalTodos(seasoned.owner.workspaceId)));
}
// A ratio of two medians: 1.5 means that the old to-dos may add half of the time that a
// synchronisation takes without them.
report(
  "a synchronisation with 5,000 finished to-dos, against one without",
  median(withMany) / median(without),
  "times",
  1.5,
);

/**
 * Received one minute apart going back from now, with index 0 the newest: number 60 arrived an
 * hour ago, and 50,000 of them reach back almost 35 days. The ids start differently from those of
 * the finished requests.
 */
const pushed = (index: number): ExternalTodoContent => ({
  flowId: `pushed-${index}`,
  workflowTypeId: "31",
  title: `Request ${index}`,
  isRemark: 0,
  receivedAt: new Date(Date.now() - index * 60_000).toISOString(),
  sourceVersion: 1,
});
/**
 * Writes straight into the control plane's store, past the site and the synchronisation, in a
 * single call for the whole set.
 */
const fill = ({ owner, applicationId }: typeof fresh, size: number) =>
  storeTodos(
    plane,
    owner,
    applicationId,
    Array.from({ length: size }, (_, index) => pushed(index)),
    new Date().toISOString(),
  );
// Filled only after the synchronisation rounds, so that these to-dos have no part in that
// comparison.
fill(fresh, 50);
fill(seasoned, 50_000);

/** What the service asks of the control plane, without the service. */
const bare = async ({ owner, applicationId, accessToken }: typeof fresh) => {
  // The requests run one after another, and the last two name the application. They have to stay
  // the same as what the service sends for a page, or the ratio below would compare different
  // work.
  const list = (excludes: string, ids: string) =>
    client.listExternalTodosV1(
      owner.tenantId,
      owner.workspaceId,
      "PENDING",
      "",
      "",
      1,
      10,
      excludes,
      ids,
      "",
      accessToken,
    );
  await list("true", "");
  await client.getKeltWebSessionV1(owner.tenantId, owner.workspaceId, applicationId, accessToken);
  await list("false", applicationId);
};
/**
 * Asks for the same status as the bare requests do.
 */
const page = ({ settings, owner }: typeof fresh) =>
  settings.listExternalTodos(owner.workspaceId, { status: "PENDING" });
const [small, large, direct]: [number[], number[], number[]] = [[], [], []];
for (let round = 0; round < PAGE_ROUNDS; round += 1) {
  small.push(await timed(() => page(fresh)));
  large.push(await timed(() => page(seasoned)));
  // Uses the member with 50,000 to-dos, as the line before does, so that the first ratio below
  // shows what the service adds and not what the size costs.
  direct.push(await timed(() => bare(seasoned)));
}
report(
  "a page of the list, against the same requests made bare",
  median(large) / median(direct),
  "times",
  1.5,
);
// Both sides go through the service here, so only the number of stored to-dos differs.
report("a page of the list with 50,000 to-dos, against 50", median(large) / median(small), "times", 2);

// The folder goes last, because the session stores of both members lie in it.
await Promise.all([fresh.site.close(), seasoned.site.close()]);
await plane.close();
rmSync(folder, { recursive: true, force: true });
