/*
 * Serves the settings, the administration and the questions of automatic approval, and runs the
 * members' scans in the background. What a member saves is due at once; each minute scanDue picks
 * up due settings, and runs.ts judges and acts. Administrators name the judging agent, of which a
 * copy is kept, so that later edits count only once they are confirmed. The background work has no
 * request behind it, so memberAt builds a caller from the stored owner. Actions with an unknown
 * outcome are settled before new scans begin.
 */
import { createHash } from "node:crypto";
import { autoApprovalOperations } from "@corvane/client-sdk/controlPlane/operations/externalTodos.ts";
import type {
  AutoApprovalAdminMutation,
  AutoApprovalAdminSettings,
  AutoApprovalEntry,
  AutoApprovalMutation,
  AutoApprovalSettings,
  AutoApprovalWorkflowPage,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { createFormatter, createTranslator } from "@corvane/localization";
import { changedItems, changedValues } from "@corvane/client-sdk/governance/auditChanges.ts";
import { unavailableMessage } from "@corvane/client-sdk/externalTodos/autoApprovalRules.ts";
import { ruleText } from "@corvane/client-sdk/externalTodos/ruleText.ts";
import { localeOf } from "../../account/profile.ts";
import { findWorker } from "../../agents/services.ts";
import { recordAudit } from "../../governance/services.ts";
import {
  ApiError,
  controlPlaneModule,
  requireVersion,
  unlessRefused,
  type ControlPlane,
  type WorkspaceCaller,
} from "../../module.ts";
import { notifier } from "../../notifications/services.ts";
import { runPeriodically } from "../../periodic.ts";
import { fragment } from "../../storage/fragments.ts";
import { field } from "../../storage/records.ts";
import { parseCount, parsePageSize } from "../../storage/paging.ts";
import { requireMembership } from "../../workspaces/membership.ts";
import {
  applicationTable,
  listServedApplications,
  requireKelt,
  requireKeltApplication,
  type TodoApplication,
} from "../applications.ts";
import { readKeltSession } from "../keltSessions.ts";
import { getTodo, sampleTodos, workflowTypes } from "../todos.ts";
import {
  answerQuestion,
  asMember,
  judgeFor,
  judgeTodo,
  readAgent,
  renewFormlessQuestions,
  scan,
  settleInterruptedRuns,
  settleUnknownRun,
} from "./runs.ts";
import {
  administrationTable,
  findAdministration,
  findSettings,
  runTable,
  settingsTable,
  toRun,
  type JudgingAgent,
  type StoredAdministration,
  type StoredRun,
  type StoredSettings,
} from "./store.ts";

const DEFAULT_INTERVAL_MINUTES = 30;
/**
 * How often the loop looks for due settings. A member's scan can start up to about a minute after
 * its planned time.
 */
const SCAN_CHECK_MS = 60_000;

/**
 * The stored states behind each filter. APPROVED and REJECTED share a state, and the handler tells
 * them apart by the run's action.
 */
const FILTERS = new Map<string, readonly string[]>([
  ["APPROVED", ["SUCCEEDED"]],
  ["REJECTED", ["SUCCEEDED"]],
  ["WAITING", ["AWAITING_INPUT"]],
  ["FAILED", ["FAILED", "UNKNOWN"]],
]);

function unavailableReason(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id }: TodoApplication,
): AutoApprovalSettings["unavailableReason"] {
  // The first cause that applies is returned, from the administration down to the member's own
  // login. A member without a login on a disabled application therefore reads APPLICATION_DISABLED
  // and isn't sent to log in for nothing.
  const administration = findAdministration(plane, caller, id);
  if (!administration) return "FEATURE_DISABLED";
  if (!administration.enabled) return "APPLICATION_DISABLED";
  if (!administration.agentId) return "AGENT_NOT_BOUND";
  try {
    // Called only to see whether it throws. Its result is dropped, and any failure counts as an
    // unavailable agent.
    judgeFor(plane, caller, id);
  } catch {
    return "AGENT_UNAVAILABLE";
  }
  // Checked last, since this is the one cause that the member can remove alone.
  return readKeltSession(plane, caller, id) === undefined ? "SESSION_MISSING" : undefined;
}

function settingsOf(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  application: TodoApplication,
): AutoApprovalSettings {
  // Settings that were never saved are shown with defaults and version 0, the version that
  // updateAutoApprovalV1 expects from a first save.
  const { id: applicationId, systemName } = application;
  const stored = findSettings(plane, caller, { actorId: caller.actorId, applicationId });
  const reason = unavailableReason(plane, caller, application);
  return {
    applicationId,
    systemName,
    version: stored?.settingsVersion ?? 0,
    enabled: stored?.enabled ?? false,
    scanIntervalMinutes: stored?.scanIntervalMinutes ?? DEFAULT_INTERVAL_MINUTES,
    entries: stored?.entries ?? [],
    sourceEntries: findAdministration(plane, caller, applicationId)?.entries ?? [],
    ...(reason && { unavailableReason: reason }),
    questionCount: runTable.count(plane, caller, {
      where: { actorId: caller.actorId, status: "AWAITING_INPUT", applicationId },
    }),
    ...(stored?.lastScan && { lastScan: stored.lastScan }),
  };
}

/**
 * Covers only what shapes a judgment, so renaming the agent asks for no confirmation. The values
 * are joined as a JSON array, which keeps their borders distinct; an agent without a model has
 * null in both places.
 */
const fingerprintOf = (agent: JudgingAgent): string =>
  createHash("sha256")
    .update(JSON.stringify([agent.instructions, agent.model?.provider, agent.model?.model]))
    .digest("hex");

function changedAgent(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { agentId, agent }: Pick<StoredAdministration, "agentId" | "agent">,
): AutoApprovalAdminSettings["changedAgent"] {
  // Without a named agent or a kept copy there is nothing to compare with.
  if (!agentId || !agent) return undefined;
  // An agent that can't be read shows no change here. unavailableReason is where members learn of
  // such an agent.
  const current = unlessRefused(() => readAgent(plane, caller, agentId));
  if (!current) return undefined;
  const fingerprint = fingerprintOf(current);
  // Compares the agent as it is now with the copy that judges. Equal fingerprints mean that
  // nothing waits for confirmation.
  if (fingerprint === fingerprintOf(agent)) return undefined;
  const { instructions, model } = current;
  return { fingerprint, instructions, ...(model && { model: model.model }) };
}

/** The agent by which is judged from now on: another one as it is, the same one as it was unless confirmed. */
function agentFor(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  stored: StoredAdministration | undefined,
  { enabled, agentId, confirmedAgent }: AutoApprovalAdminMutation,
): JudgingAgent | undefined {
  // Naming no agent gives no copy.
  if (agentId === undefined) return undefined;
  // A copy counts only for the agent it was taken from. Naming another agent is itself the
  // administrator's choice, so that one is read fresh without a confirmation.
  const isSame = stored?.agentId === agentId;
  const known = isSame ? stored.agent : undefined;
  // It can be switched off although its agent is gone.
  if (isSame && confirmedAgent === undefined && (known || !enabled)) return known;
  // Reached for another agent, for a confirmation, or when no copy exists although the feature is
  // to be on. This throws if the agent is gone, which keeps a missing agent from being switched
  // on.
  const current = readAgent(plane, caller, agentId);
  // It has changed again since it was shown.
  if (known && fingerprintOf(current) !== confirmedAgent) throw new ApiError(409, "VERSION_CONFLICT");
  return current;
}

/** Agents that were named before copies were kept go on as they are. */
export function copyNamedAgents(plane: ControlPlane): void {
  // Rows that already have a copy are not selected, so running this at each start doesn't replace
  // a copy with a later edit.
  const named = plane.sql.all`SELECT data FROM auto_approval_administration
    WHERE ifnull(data ->> '$.agentId', '') <> '' AND data -> '$.agent' IS NULL`;
  for (const { data } of named) {
    const { id, workspaceId, agentId = "" } = JSON.parse(data as string) as StoredAdministration;
    // Reading an agent needs a member to read it as, and no one has made a request here. Any
    // active owner or administrator of the workspace will do.
    const row = plane.sql
      .get`SELECT actor_id AS actorId FROM memberships JOIN accounts ON accounts.id = actor_id
      WHERE workspace_id = ${workspaceId} AND role IN ('OWNER', 'ADMIN') AND disabled = 0 LIMIT 1`;
    // Without such a member the row stays as it is, and the next start tries it again.
    if (!row) continue;
    const actorId = row["actorId"] as string;
    // Caught for each row, so one agent that is gone doesn't keep the others from being copied or
    // the module from starting.
    try {
      const { tenantId, role } = requireMembership(plane, { actorId }, workspaceId);
      const member = { tenantId, workspaceId, actorId, role };
      const write = { id, tag: null, eventType: "AutoApprovalAdministrationChanged" };
      administrationTable.update(plane, member, write, { agent: readAgent(plane, member, agentId) });
    } catch (failure) {
      report("An agent that judges to-dos is gone.", failure);
    }
  }
}

function administrationOf(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  applicationId: string,
): AutoApprovalAdminSettings {
  const stored = findAdministration(plane, caller, applicationId);
  // Compared at each read and not stored, so the hint disappears by itself once the agent is
  // confirmed or edited back.
  const changed = stored && changedAgent(plane, caller, stored);
  return {
    applicationId,
    version: stored?.version ?? 0,
    enabled: stored?.enabled ?? false,
    ...(changed && { changedAgent: changed }),
    ...(stored?.agentId && { agentId: stored.agentId }),
    allowedActions: stored?.allowedActions ?? ["SUBMIT", "REJECT"],
    entries: stored?.entries ?? [],
  };
}

/**
 * Fills in the same defaults that settingsOf shows, so a first save is compared with what the
 * member saw and not with nothing.
 */
const valuesOf = (settings: Partial<AutoApprovalMutation> | undefined) => ({
  enabled: settings?.enabled ?? false,
  scanIntervalMinutes: settings?.scanIntervalMinutes ?? DEFAULT_INTERVAL_MINUTES,
});

/** Each rule as a sentence. */
function changedEntries(
  { locale }: WorkspaceCaller,
  before: readonly AutoApprovalEntry[] = [],
  after: readonly AutoApprovalEntry[],
) {
  // Entries are paired by id, so a renamed rule is a change and not a removal with an addition. A
  // rule without a name is called by its workflows, and the sentences are in the language of
  // whoever saves.
  const [t, format] = [createTranslator(locale), createFormatter(locale)];
  return changedItems(
    before,
    after,
    ({ id }) => id,
    (entry) => ({
      what: entry.name || format.list(entry.workflows.map(({ name }) => name)),
      value: ruleText(entry, t, format),
    }),
  );
}

function requireSettings(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  applicationId: string,
): StoredSettings {
  // Settings that don't exist and settings that are off give the same 409. scanDue doesn't come
  // through here, as its query already leaves out what is off.
  const stored = findSettings(plane, caller, { actorId: caller.actorId, applicationId });
  if (!stored?.enabled) throw new ApiError(409, "AUTO_APPROVAL_DISABLED");
  return stored;
}

function memberAt(
  plane: ControlPlane,
  { actorId, workspaceId }: Pick<StoredSettings, "actorId" | "workspaceId">,
  signal: AbortSignal,
): WorkspaceCaller {
  // Membership and role are looked up at each run and not taken from the stored settings. For
  // someone who has left the workspace this is the step that refuses, and the caller reports it.
  const { tenantId, role } = requireMembership(plane, { actorId }, workspaceId);
  const locale = localeOf(plane, actorId);
  return { actorId, workspaceId, tenantId, role, locale, sessionId: "", signal };
}

/** An expected refusal, such as a missing login, is none of the log's business. */
function report(what: string, failure: unknown): void {
  // What was thrown without being an Error is logged as false, since only an Error has a message
  // to show.
  if (!(failure instanceof ApiError))
    console.error(`[control-plane] ${what}`, failure instanceof Error && failure.message);
}

/** Asks for the outcome of each action whose response was lost. */
export async function settleUnknownRuns(plane: ControlPlane, signal: AbortSignal): Promise<void> {
  // The index serves this very condition.
  const unknown = plane.sql.all`SELECT data FROM auto_approval_runs WHERE data ->> '$.status' = 'UNKNOWN'`;
  for (const { data } of unknown) {
    // Checked between runs, so a shutdown waits for the one at hand and starts no other.
    if (signal.aborted) return;
    const run = JSON.parse(data as string) as StoredRun;
    // A failure ends only this run's turn. The next round selects again whatever is still UNKNOWN.
    try {
      await settleUnknownRun(plane, memberAt(plane, run, signal), run);
    } catch (failure) {
      report("The outcome of an automatic approval could not be learnt.", failure);
    }
  }
}

/** Whoever counts on it doesn't look at the page that says so. They hear of it once, until it has gone on. */
function tellOfStandstill(plane: ControlPlane, caller: WorkspaceCaller, settings: StoredSettings): void {
  const { id, workspaceId, actorId, applicationId, lastScan } = settings;
  const application = applicationTable.find(plane, caller, applicationId);
  // What has never begun is being set up.
  if (!application || !lastScan) return;
  // Without a login no scan takes place, so finishedAt stands still and each later round comes to
  // the same key. That keeps the notice to one per standstill; after a further scan a new
  // standstill has a new key.
  const key = `auto-approval-stopped:${id}:${lastScan.finishedAt}`;
  const reason = unavailableReason(plane, caller, application);
  // Approval can go on, so the notice under this key is closed. This runs on ordinary rounds too,
  // when there may be none.
  if (!reason) return plane.service(notifier).complete(workspaceId, key);
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [actorId],
    kind: "INTEGRATION",
    source: "INTEGRATION",
    always: true,
    title: (translate) => translate("autoApproval.standsStill", { name: application.systemName }),
    body: (translate) => translate(unavailableMessage(reason)),
    target: { type: "EXTERNAL_TODO", id: applicationId },
    key,
  });
}

/** Members' scans that are due, one after another. */
export async function scanDue(plane: ControlPlane, signal: AbortSignal): Promise<void> {
  // Settings without a planned time count as 0 and are due at once, as are those just saved. A
  // JSON true reads as 1 here.
  const due = plane.sql.all`SELECT data FROM auto_approval_settings
    WHERE data ->> '$.enabled' = 1 AND ifnull(data ->> '$.nextScanAt', 0) <= ${plane.now()}`;
  for (const { data } of due) {
    if (signal.aborted) return;
    const settings = JSON.parse(data as string) as StoredSettings;
    const { applicationId, id } = settings;
    // Planned before the scan and counted from now. With 30 minutes that is 1,800,000 ms ahead, so
    // a scan that fails waits for its next turn and isn't repeated each minute.
    const nextScanAt = plane.now() + settings.scanIntervalMinutes * 60_000;
    settingsTable.update(
      plane,
      settings,
      { id, tag: null, eventType: "AutoApprovalScanPlanned" },
      { nextScanAt },
    );
    try {
      const caller = memberAt(plane, settings, signal);
      // Comes before the scan, because a finished scan changes lastScan and with it the key under
      // which an open notice has to be closed.
      plane.transaction(() => tellOfStandstill(plane, caller, settings));
      // Without a login the round ends quietly. The member has been told just above, and the next
      // round tries again.
      if (readKeltSession(plane, caller, applicationId) !== undefined) await scan(plane, caller, settings);
    } catch (failure) {
      report("A member's to-dos were not scanned.", failure);
    }
  }
}

export const autoApprovals = controlPlaneModule({
  name: "auto approvals",
  dependsOn: ["external to-dos", "agents"],
  operations: autoApprovalOperations,
  migrations: {
    "create-administration": administrationTable.createTable(),
    "create-settings": settingsTable.createTable(),
    "create-runs": runTable.createTable(),
    "index-runs": runTable.createIndex("todoId"),
    "index-runs-of-member": runTable.createIndex("actorId", "status"),
    "index-unknown-runs": `CREATE INDEX auto_approval_runs_unknown ON auto_approval_runs (id)
      WHERE data ->> '$.status' = 'UNKNOWN'`,
    "renew-formless-questions": renewFormlessQuestions,
  },
  handlers: (plane) => ({
    // Other provider types are left out, because the settings can be saved for this type alone.
    listAutoApprovalsV1: (caller) => ({
      applications: listServedApplications(plane, caller)
        .filter(({ providerType }) => providerType === "OSTREL_KELT")
        .map((application) => settingsOf(plane, caller, application)),
    }),

    // There is no cloud desktop here that a run could wait for.
    getAutoApprovalDesktopPendingV1: () => ({ available: false }),
    connectAutoApprovalDesktopV1: () => {
      throw new ApiError(404, "AUTO_APPROVAL_DESKTOP_NOT_FOUND");
    },

    listAutoApprovalActivityV1(caller, _tenantId, _workspaceId, applicationId, query) {
      const { section, keyword = "", workflowTypeId, runId, itemId, nodeId } = query;
      // The questions section shows waiting runs whatever filter the query names.
      const filter = section === "QUESTIONS" ? "WAITING" : (query.filter ?? "");
      // With APPROVED, the state is SUCCEEDED and the action APPROVE; with FAILED, the state is
      // FAILED or UNKNOWN and the action is left open. The member's own id is part of the
      // condition, so a runId of someone else finds nothing.
      const { items, ...page } = runTable.pageByNumber(plane, caller, query, {
        where: {
          actorId: caller.actorId,
          applicationId,
          workflowTypeId,
          id: runId,
          todoId: itemId,
          nodeId,
          status: FILTERS.get(filter),
          action: filter === "APPROVED" ? "APPROVE" : filter === "REJECTED" ? "REJECT" : undefined,
        },
        ...(keyword && { filter: fragment`instr(lower(${field("title")}), ${keyword.toLowerCase()}) > 0` }),
        descending: true,
      });
      return { ...page, items: items.map(toRun) };
    },

    listAutoApprovalWorkflowsV1(
      caller,
      _tenantId,
      _workspaceId,
      applicationId,
      query,
    ): AutoApprovalWorkflowPage {
      const entries = findSettings(plane, caller, { actorId: caller.actorId, applicationId })?.entries ?? [];
      // A workflow counts as enabled as soon as one enabled entry names it, even if another entry
      // for it is switched off.
      const enabled = new Set(
        entries
          .filter((entry) => entry.workflowEnabled)
          .flatMap(({ workflows }) => workflows.map(({ id }) => id)),
      );
      // A missing search text becomes an empty one, which each name includes, so nothing is
      // filtered out.
      const text = (query.query ?? "").toLowerCase();
      const all = workflowTypes(plane, caller, applicationId)
        .map((type) => ({ ...type, enabled: enabled.has(type.id) }))
        .filter(({ name }) => name.toLowerCase().includes(text))
        .filter(
          (type) => query.status === "ALL" || !query.status || type.enabled === (query.status === "ENABLED"),
        );
      // Page 0 is taken as page 1, because the slice below starts at (page - 1) * pageSize. Page 2
      // of 10 gives positions 10 to 19, and a page past the end is empty while the total stays.
      const page = parseCount(query.page, "page") || 1;
      const pageSize = parsePageSize(query.pageSize);
      return { items: all.slice((page - 1) * pageSize, page * pageSize), total: all.length, page, pageSize };
    },

    getAutoApprovalWorkflowSampleV1(
      caller,
      _tenantId,
      _workspaceId,
      applicationId,
      workflowTypeId,
      includesPending,
    ) {
      const { latest, pending } = sampleTodos(plane, caller, applicationId, workflowTypeId);
      if (latest === undefined) throw new ApiError(404, "UNIFIED_TODO_NOT_FOUND");
      // The value arrives as text, so only the word "true" asks for the pending to-do as well.
      if (includesPending !== "true") return { todoId: latest };
      return { todoId: latest, nodes: [], ...(pending && { pendingTodoId: pending }) };
    },

    async trialAutoApprovalV1(caller, _tenantId, _workspaceId, applicationId, { todoId, entry, locale }) {
      const todo = getTodo(plane, caller, todoId);
      // A to-do of another application is answered like a missing one, so the path and the to-do
      // can't disagree.
      if (todo.applicationId !== applicationId) throw new ApiError(404, "UNIFIED_TODO_NOT_FOUND");
      // Judges by the entry in the request, which may not be saved yet, and in the language asked
      // for. The handler returns the judgment and takes no action on it.
      const { judgment, judgments } = await asMember(plane, caller, applicationId, (member) =>
        judgeTodo(plane, { ...caller, locale }, member, [entry], todo),
      );
      return { judgment, judgments };
    },

    updateAutoApprovalV1: (caller, _tenantId, _workspaceId, applicationId, tag, mutation) =>
      plane.transaction(() => {
        // The version check, the audit record and the settings share one transaction, so a refused
        // or failed save leaves no record of a change.
        const application = requireKeltApplication(plane, caller, applicationId);
        const owner = { actorId: caller.actorId, applicationId };
        const stored = findSettings(plane, caller, owner);
        // Counted here and raised only by the member's saves. The scan times that scanDue writes
        // to the same row thus don't outdate the tag that a member holds.
        const version = stored?.settingsVersion ?? 0;
        requireVersion(tag, version);
        // The new rules are tried at once.
        const fields = { ...mutation, ...owner, nextScanAt: 0, settingsVersion: version + 1 };
        recordAudit(plane, caller, {
          action: "auto-approval.updated",
          targetType: "auto-approval",
          targetId: applicationId,
          targetDisplayName: application.systemName,
          riskLevel: "HIGH",
          changes: [
            ...changedValues(valuesOf(stored), valuesOf(mutation)),
            ...changedEntries(caller, stored?.entries, mutation.entries),
          ],
        });
        if (!stored) settingsTable.create(plane, caller, "AutoApprovalSettingsChanged", fields);
        else
          settingsTable.update(
            plane,
            caller,
            { id: stored.id, tag: null, eventType: "AutoApprovalSettingsChanged" },
            fields,
          );
        return settingsOf(plane, caller, application);
      }),

    // Doesn't look at nextScanAt: a member who asks for a scan gets it now, as long as their
    // settings are enabled.
    scanAutoApprovalV1: (caller, _tenantId, _workspaceId, applicationId) =>
      scan(plane, caller, requireSettings(plane, caller, applicationId)),

    listAutoApprovalHumanRequestsV1(caller, _tenantId, _workspaceId, page, pageSize) {
      // Limits the questions to applications that are switched on. With the centre off the list is
      // empty, and so is the result.
      const applicationId = listServedApplications(plane, caller).map(({ id }) => id);
      const where = { actorId: caller.actorId, applicationId, status: "AWAITING_INPUT" };
      const found = runTable.pageByNumber(plane, caller, { page, pageSize }, { where, descending: true });
      // A run without a question is dropped from the items, while the total still counts it.
      return { ...found, items: found.items.flatMap((run) => toRun(run).question ?? []) };
    },

    resolveAutoApprovalHumanRequestV1: (caller, _tenantId, _workspaceId, requestId, { response }) =>
      answerQuestion(plane, caller, requestId, response),

    // Reads the table directly instead of using requireApplication, so administrators can open the
    // settings of a disabled application. A missing one still gives 404.
    getAutoApprovalAdminV1: (caller, _tenantId, _workspaceId, applicationId) =>
      administrationOf(plane, caller, applicationTable.get(plane, caller, applicationId).id),

    updateAutoApprovalAdminV1: (caller, _tenantId, _workspaceId, id, tag, mutation) =>
      plane.transaction(() => {
        const { id: applicationId, systemName } = requireKelt(applicationTable.get(plane, caller, id));
        const stored = findAdministration(plane, caller, applicationId);
        requireVersion(tag, stored?.version ?? 0);
        const eventType = "AutoApprovalAdministrationChanged";
        // An update keeps what is undefined.
        const { confirmedAgent: _confirmed, ...settings } = mutation;
        // Comes before anything is written, so a confirmation that no longer fits stops the save
        // without an audit record.
        const agent = agentFor(plane, caller, stored, mutation);
        // An agent left out of the mutation is cleared by the empty id. A copy of the former agent
        // can stay in the row, but naming that agent again reads it afresh, because the stored id
        // no longer matches.
        const fields = {
          ...settings,
          agentId: mutation.agentId ?? "",
          applicationId,
          ...(agent && { agent }),
        };
        // Puts the old and the new state into one shape for comparison. The judge is shown by
        // name, or by id if it can't be found, and the instructions are those of the copy that
        // judges, not of the agent as edited since.
        const shown = (settings: typeof stored | typeof mutation, judging: JudgingAgent | undefined) => ({
          enabled: settings?.enabled ?? false,
          judge: settings?.agentId
            ? (findWorker(plane, caller, settings.agentId)?.name ?? settings.agentId)
            : null,
          instructions: judging?.instructions ?? null,
          allowedActions: (settings?.allowedActions ?? []).join(", "),
        });
        recordAudit(plane, caller, {
          action: "auto-approval.configured",
          targetType: "auto-approval",
          targetId: applicationId,
          targetDisplayName: systemName,
          riskLevel: "HIGH",
          changes: [
            ...changedValues(shown(stored, stored?.agent), shown(mutation, agent)),
            ...changedEntries(caller, stored?.entries, mutation.entries),
          ],
        });
        // Creating and updating both depend on the row read in this transaction, so the first save
        // makes the row and later ones change it.
        if (stored) administrationTable.update(plane, caller, { id: stored.id, tag, eventType }, fields);
        else administrationTable.create(plane, caller, eventType, fields);
        return administrationOf(plane, caller, applicationId);
      }),
  }),
  // Both steps come before the timer. The first scan needs the copies of the agents, and runs that
  // were cut off have to be marked UNKNOWN before settleUnknownRuns looks for them.
  start(plane) {
    copyNamedAgents(plane);
    settleInterruptedRuns(plane);
    const stop = new AbortController();
    const stopScans = runPeriodically(SCAN_CHECK_MS, async () => {
      // Outcomes are asked for before scanning, so a scan in the same round already knows what
      // became of earlier actions.
      await settleUnknownRuns(plane, stop.signal);
      await scanDue(plane, stop.signal);
    });
    return () => {
      // Aborting first makes the loops stop after the item at hand. Then the timer is stopped, and
      // its result is passed on to whoever ends the module.
      stop.abort();
      return stopScans();
    };
  },
});
