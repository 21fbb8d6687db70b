/*
 * Answers the control plane's desensitization requests: settings, rule lists, rule changes, sample
 * redaction and rule synchronization. A request body is read against the schema of its operation
 * before anything acts on it, then passed to the policy, rule, job or engine functions. Rules live
 * in layers, one for the workspace and one for each member, and the request's scope picks the
 * layer. Rule changes go through `changeRules` with the version the caller expects, and rules that
 * hold regular expressions must first pass the engine.
 */
import { desensitizationOperations } from "@corvane/client-sdk/controlPlane/operations/desensitization.ts";
import { governanceSchemas } from "@corvane/client-sdk/desensitization/governanceSchemas.ts";
import { ruleMutationSchemas } from "@corvane/client-sdk/desensitization/ruleMutations.ts";
import type {
  DesensitizationRule,
  DesensitizationRuleResult,
} from "@corvane/client-sdk/desensitization/rules.ts";
import { tryParse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import { newId } from "../ids.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { provide } from "../services.ts";
import { redactSample, validateExpressions } from "./engine.ts";
import {
  configuration,
  effectivePreference,
  enabledContexts,
  findContext,
  isWorkspaceRedacting,
  preference,
  requireManager,
  resolveContext,
  saveContext,
  saveMemberSettings,
  saveWorkspaceSettings,
} from "./policy.ts";
import {
  cancelJob,
  conflictArchive,
  describeJob,
  previewOf,
  requireJob,
  ruleJobs,
  startRuleJob,
} from "./ruleJobs.ts";
import { RELEASE_PATH, sendRelease } from "./release.ts";
import { changeRules, currentRules, latestVersion, pageRules, readRule, ruleKey, sameRule } from "./rules.ts";
import { redactionVersion, workspaceRedaction } from "./services.ts";
import { createServerEngine, serverEngine } from "./serverEngine.ts";
import { desensitizationMigrations, memberLayer, workspaceLayer, type Layer } from "./store.ts";
import { renewLease, ruleVersions, synchronizeRules } from "./synchronization.ts";

/**
 * A mismatch shows up as undefined from `tryParse` and becomes a 400, so callers get a typed value
 * and need no check of their own.
 */
function read<Value>(schema: Schema<Value>, value: unknown): Value {
  const parsed = tryParse(schema, value);
  if (parsed === undefined) throw new ApiError(400, "DESENSITIZATION_INPUT_INVALID");
  return parsed;
}

/**
 * Only the operation's name is relied on here. Each case that needs more fields reads the whole
 * request again with its own schema, so a new case must do the same before it uses them.
 */
async function govern(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: { readonly operation: string },
): Promise<unknown> {
  switch (request.operation) {
    case "configuration":
      return configuration(plane, caller);
    case "tenant":
      return saveWorkspaceSettings(plane, caller, read(governanceSchemas.tenant, request));
    case "common":
      return saveMemberSettings(plane, caller, read(governanceSchemas.common, request));
    case "context":
      return findContext(plane, caller, read(governanceSchemas.context, request).contextId);
    case "sessionStates":
      return enabledContexts(plane, caller, read(governanceSchemas.sessionStates, request).contextIds);
    case "saveContext":
      return saveContext(plane, caller, read(governanceSchemas.saveContext, request).context);
    case "resolve":
      return resolveContext(plane, caller, read(governanceSchemas.resolve, request).contextId);
    case "test": {
      const { text, settings, rules } = read(governanceSchemas.test, request);
      // The settings on trial are laid over the stored ones for this run and aren't saved. Giving
      // any list of rules, even an empty one, sets `rulesOnly` and takes the place of the stored
      // rules below.
      const policy = {
        ...effectivePreference(plane, caller, settings),
        rulesOnly: rules !== undefined,
      };
      // Workspace rules come before the member's own in the list handed to the engine.
      const inForce = [workspaceLayer(caller), memberLayer(caller)].flatMap((layer) =>
        currentRules(plane, layer),
      );
      return redactSample(plane, caller, text, policy, rules ?? inForce);
    }
    default:
      // No page asks for the others.
      throw new ApiError(409, "DESENSITIZATION_ASSIST_UNAVAILABLE");
  }
}

/** Whose rules a request is about, and whether the caller may change them. */
function layerOf(caller: WorkspaceCaller, scope = "tenant"): Layer {
  // A request without a scope means the workspace's layer through the default. Any scope but these
  // two is refused, not mapped to a layer.
  if (scope === "personal") return memberLayer(caller);
  if (scope === "tenant") return workspaceLayer(caller);
  throw new ApiError(400, "DESENSITIZATION_INPUT_INVALID");
}

/**
 * Rules of other kinds skip the engine, and a list without a regex rule starts no process at all.
 */
async function requireValid(
  plane: ControlPlane,
  { signal }: WorkspaceCaller,
  rules: readonly DesensitizationRule[],
): Promise<void> {
  const refused = await validateExpressions(
    plane,
    rules.filter(({ kind }) => kind === "regex"),
    signal,
  );
  // The request fails with one code, that of the first refused rule in list order, even when
  // several are refused.
  const [code] = refused.values();
  if (code !== undefined) throw new ApiError(422, code);
}

/**
 * Each action returns the layer's version along with its result, so the caller can send it as
 * `expectedVersion` next time. The callbacks given to `changeRules` read the layer through
 * `ofLayer` when they run, after the wait for the engine. Rules that changed during that wait are
 * therefore seen.
 */
async function mutateRules(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  layer: Layer,
  mutation: { readonly action: string },
): Promise<DesensitizationRuleResult> {
  const changed = (version: number) => ({ version });
  const ofLayer = (): DesensitizationRule[] => currentRules(plane, layer);
  switch (mutation.action) {
    case "create":
    case "update": {
      const isNew = mutation.action === "create";
      const { expectedVersion, rule: given } = read(ruleMutationSchemas.create, mutation);
      // Create and update share a schema. A new rule gets a fresh id whatever id was sent, while
      // an update keeps the given one to find the rule it replaces.
      const rule = isNew ? { ...given, id: newId() } : given;
      await requireValid(plane, caller, [rule]);
      const change = () => {
        // A rule doesn't clash with itself: an update that leaves the key as it was passes, and
        // one that takes over another rule's key gets a 409.
        const isTaken = ofLayer().some((other) => other.id !== rule.id && ruleKey(other) === ruleKey(rule));
        if (isTaken) throw new ApiError(409, "DESENSITIZATION_RULE_EXISTS");
        return isNew ? { added: [rule] } : { replaced: [rule] };
      };
      return changed(changeRules(plane, caller, layer, expectedVersion, change));
    }
    case "delete": {
      const { expectedVersion, ids } = read(ruleMutationSchemas.delete, mutation);
      // An id sent twice is removed once.
      const removedIds = [...new Set(ids)];
      return changed(changeRules(plane, caller, layer, expectedVersion, () => ({ removedIds })));
    }
    case "setEnabled": {
      const { expectedVersion, ids, enabled } = read(ruleMutationSchemas.setEnabled, mutation);
      const chosen = new Set(ids);
      // Rules already in the wanted state are left out, as are ids that the layer doesn't have.
      // Enabling a and b when a is already enabled replaces only b.
      const change = () => ({
        replaced: ofLayer()
          .filter((rule) => chosen.has(rule.id) && rule.enabled !== enabled)
          .map((rule) => ({ ...rule, enabled })),
      });
      return changed(changeRules(plane, caller, layer, expectedVersion, change));
    }
    case "import": {
      // Rules that an earlier version of the application kept on the desktop.
      const { expectedVersion, rules } = read(ruleMutationSchemas.import, mutation);
      const given = rules.map((rule) => readRule(rule as object));
      // One unreadable rule refuses the whole import, so nothing is stored from a list that is
      // partly valid.
      if (given.includes(undefined)) throw new ApiError(400, "DESENSITIZATION_RULES_INVALID");
      // When several imported rules share a key, the last one wins, since a later entry overwrites
      // the value in the map.
      const unique = new Map((given as DesensitizationRule[]).map((rule) => [ruleKey(rule), rule]));
      await requireValid(plane, caller, [...unique.values()]);
      const change = () => {
        // Splits the import by key. If the layer has A and B, and the import brings an identical
        // A, a different B and a new C, then C is added, B is replaced and A is left alone.
        const known = new Map(ofLayer().map((rule) => [ruleKey(rule), rule]));
        const added = [...unique].flatMap(([key, rule]) => (known.has(key) ? [] : [rule]));
        const replaced = [...unique].flatMap(([key, rule]) => {
          const present = known.get(key);
          // The present rule's id is kept, so the import changes that rule in place and doesn't
          // make a second one.
          return present && !sameRule(present, rule) ? [{ ...rule, id: present.id }] : [];
        });
        return { added, replaced };
      };
      return changed(changeRules(plane, caller, layer, expectedVersion, change));
    }
    case "export":
      return { version: latestVersion(plane, layer).version, rules: ofLayer() };
    case "jobStart": {
      const job = startRuleJob(plane, caller, layer, read(ruleMutationSchemas.jobStart, mutation));
      return { version: latestVersion(plane, layer).version, job };
    }
    case "jobStatus": {
      const { jobId, previewQuery, downloadErrors } = read(ruleMutationSchemas.jobStatus, mutation);
      const job = requireJob(plane, caller, layer, jobId);
      // A preview is included only once the job is completed. The conflict archive depends only on
      // the caller asking for it. A false condition spreads to nothing, so the field is then
      // absent.
      return {
        version: latestVersion(plane, layer).version,
        job: describeJob(job),
        ...(job.state === "completed" && { preview: previewOf(job, previewQuery) }),
        ...(downloadErrors && { archive: conflictArchive(job) }),
      };
    }
    case "jobCancel": {
      const job = requireJob(plane, caller, layer, read(ruleMutationSchemas.jobCancel, mutation).jobId);
      cancelJob(job);
      // Described after `cancelJob`, so the answer shows the job as cancelling left it.
      return { version: latestVersion(plane, layer).version, job: describeJob(job) };
    }
    default:
      throw new ApiError(400, "DESENSITIZATION_INPUT_INVALID");
  }
}

/**
 * Ties the operations to their handlers and offers services to other modules. `ruleJobs` starts as
 * an empty map in memory, so what is put there doesn't outlive the process.
 */
export const desensitization = controlPlaneModule({
  name: "desensitization",
  operations: desensitizationOperations,
  migrations: desensitizationMigrations,
  provides: [
    provide(redactionVersion, (plane) => (caller) => configuration(plane, caller).tenant.version),
    provide(workspaceRedaction, (plane) => (caller) => isWorkspaceRedacting(plane, caller)),
    provide(ruleJobs, () => new Map()),
    provide(serverEngine, createServerEngine),
  ],
  rawRoutes: (plane) => ({ [`GET ${RELEASE_PATH}`]: sendRelease(plane) }),
  handlers: (plane) => ({
    getDesensitizationPreferenceV1: (caller) => preference(plane, caller),

    /** Older desktops keep a switch for everything there, which can only be cleared. */
    updateDesensitizationPreferenceV1(caller, _workspaceId, given) {
      // Only a truthy `enabled` is refused. A missing body or a false value gets the current
      // preference back, and nothing is written.
      if ((given as { enabled?: unknown } | undefined)?.enabled) {
        throw new ApiError(409, "DESENSITIZATION_CONTEXT_REQUIRED");
      }
      return preference(plane, caller);
    },

    manageFileDesensitizationGovernanceV1: (caller, _workspaceId, request) => govern(plane, caller, request),

    listDesensitizationRulesV1: (caller, _workspaceId, { scope, ...query }) =>
      pageRules(plane, layerOf(caller, scope), query),

    mutateDesensitizationRulesV1(caller, _workspaceId, { scope }, mutation) {
      const layer = layerOf(caller, scope);
      // A layer without an actor is the workspace's, and changing it takes a manager. The check
      // stands before the dispatch, so it covers every action on that layer, including export and
      // job status.
      if (layer.actorId === null) requireManager(caller);
      return mutateRules(plane, caller, layer, mutation);
    },

    getDesensitizationRuleVersionsV1: (caller) => ruleVersions(plane, caller),

    synchronizeDesensitizationRulesV1: (caller, _workspaceId, request) =>
      synchronizeRules(plane, caller, request),

    renewDesensitizationRuleLeaseV1: (caller, _workspaceId, selection) =>
      renewLease(plane, caller, selection),
  }),
});
