/*
 * Publishes orchestrations as numbered snapshots, chooses which one is active, and tells callers
 * what starting or calling it requires. Publishing copies the edited graph under the new version's
 * id, so later edits leave it untouched; the orchestration record keeps a small description of the
 * active version, whose snapshotId leads to the graph. Publishing and activating both change tool
 * servers, the record and the audit trail inside a transaction. The reading functions start from
 * the record and load the snapshot's graph, not the edited one.
 */
import type {
  OrchestrationCallContract,
  PublishResult,
  PublishedOrchestrationVersion,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { withMaskedSecrets } from "@corvane/client-sdk/orchestrations/configurationSecrets.ts";
import { callInputs } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import type {
  OrchestrationEntryForm,
  OrchestrationSteps,
} from "@corvane/client-sdk/orchestrations/entryForm.ts";
import { declaredOutputSchema } from "@corvane/client-sdk/orchestrations/ports.ts";
import {
  isFilledText,
  isString,
  recordsIn,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { foldText } from "../agents/services.ts";
import { requireAllowed } from "../governance/services.ts";
import { keepOwnPlaced, keepPlaced } from "../mcpServers/services.ts";
import { ApiError, requireVersion, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { fragment, joinFragments } from "../storage/fragments.ts";
import { field } from "../storage/records.ts";
import { requireEditor, requirePresent } from "./access.ts";
import { announceVersion, confirmedVersion, keptVersionNumber } from "./confirmations.ts";
import { requireUsable } from "./governance/access.ts";
import { isAdministrator, maySeeOrchestrations, workspacePolicy } from "./governance/policy.ts";
import { ensureWebhookTrigger } from "./governance/triggers/triggers.ts";
import { pruneVersionsOf } from "./governance/versionRetention.ts";
import { audit, searchTextOf } from "./definitions.ts";
import { readableConfig, resourceNames } from "./resources.ts";
import {
  loadGraph,
  orchestrationTable,
  saveGraph,
  VERSION_CONFLICT,
  versionTable,
  type StoredOrchestration,
} from "./store.ts";
import { modelsIn } from "./modelUse.ts";
import { toolServersIn, toolServersOf } from "./toolSteps.ts";
import { graphErrors } from "./validation.ts";
import { masked } from "./views.ts";

type StoredVersion = ReturnType<typeof versionTable.get>;

/**
 * The shape in which the record keeps its active version. The snapshot id is also the key of the
 * stored graph, and the version's creation time counts as its publication time.
 */
const toActive = ({ id, number, definitionVersion, createdAt }: StoredVersion) => ({
  snapshotId: id,
  number,
  definitionVersion,
  publishedAt: createdAt,
});

const presentVersion = (
  version: StoredVersion,
  { activeVersion }: StoredOrchestration,
): PublishedOrchestrationVersion => ({
  ...toActive(version),
  name: version.name,
  publishedBy: version.publishedBy,
  nodeCount: version.nodeCount,
  active: activeVersion?.snapshotId === version.id,
});

/** What neither the version in use nor a later one has was taken out, and no earlier one brings it back. */
function removeFormerServers(plane: ControlPlane, caller: WorkspaceCaller, id: string, inUse: number): void {
  // The version in use is included. With versions 3 to 7 and 5 in use, the servers of 5, 6, 7 and
  // of the graph being edited are kept, and those found just in 3 or 4 are not.
  const filter = fragment`${field("number")} >= ${inUse}`;
  const versions = versionTable.list(plane, caller, { where: { orchestrationId: id }, filter });
  // The orchestration's own id stands for the graph as it is edited.
  const graphIds = [id, ...versions.map((version) => version.id)];
  keepPlaced(
    plane,
    id,
    graphIds.flatMap((graphId) => toolServersOf(plane, graphId)),
  );
}

export function publish(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
): PublishResult {
  return plane.transaction(() => {
    // Rights, policy, tag and governance are checked before the first write, and the graph's
    // errors after them, so a caller without the right to publish learns nothing about those
    // errors.
    requireEditor(plane, caller);
    const policy = workspacePolicy(plane, caller);
    if (policy.publishManagersOnly && !isAdministrator(caller))
      throw new ApiError(403, "ORCHESTRATION_PUBLISH_DENIED");
    const record = requirePresent(plane, caller, id);
    // Refuses to publish if the record has changed since the caller read the version in the tag.
    requireVersion(tag, record.version, VERSION_CONFLICT);
    requireAllowed(plane, caller, {
      capability: "orchestration.publish",
      resourceType: "orchestration",
      resourceId: id,
    });
    const graph = loadGraph(plane, id);
    if (graphErrors(plane, caller, graph).length > 0)
      throw new ApiError(422, "ORCHESTRATION_VALIDATION_FAILED");
    const { name, nodeCount, graphVersion, version: definitionVersion } = record;
    // Counts publications, not stored versions, so pruning old ones doesn't free a number for
    // reuse. After four publications the next is 5, however many remain.
    const number = record.publications + 1;
    // Created before its graph is saved, because the graph is stored under the id that this
    // returns.
    const version = versionTable.create(plane, caller, "OrchestrationVersionPublished", {
      orchestrationId: id,
      number,
      definitionVersion,
      graphVersion,
      name,
      nodeCount,
      searchText: searchTextOf(name, String(number)),
      publishedBy: caller.actorId,
      models: record.models ?? modelsIn(graph),
    });
    // Has to precede the call to removeFormerServers, which loads the graph of each listed
    // version, this one included. The selection belongs to editing and is dropped.
    saveGraph(plane, caller, version.id, { ...graph, selectedNodeIds: [] });
    // Until it is in use, somebody else's version stops nothing.
    if (policy.autoActivatePublishedVersion) removeFormerServers(plane, caller, id, number);
    else keepOwnPlaced(plane, caller, id, toolServersIn(graph.nodes));
    // Stores the new count and the graph version that was published; a summary compares the latter
    // with the current one to tell whether there are unpublished changes. The active version
    // changes here just when the policy says so, otherwise the previous one stays in use.
    const published = orchestrationTable.update(
      plane,
      caller,
      { id, tag, eventType: "OrchestrationPublished" },
      {
        publications: number,
        publishedGraphVersion: graphVersion,
        ...(policy.autoActivatePublishedVersion && { activeVersion: toActive(version) }),
        updatedBy: caller.actorId,
      },
    );
    audit(plane, caller, "published", published);
    if (policy.autoActivatePublishedVersion) announceVersion(plane, caller, published);
    // Runs on the updated record, which already has the new count and, if the policy activates it,
    // the new active version.
    pruneVersionsOf(plane, caller, published, policy);
    const webhook = ensureWebhookTrigger(plane, caller, published);
    return webhook ? { webhook } : {};
  });
}

function getVersion(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  snapshotId: string,
): StoredVersion {
  const version = versionTable.get(plane, caller, snapshotId);
  // The snapshot id comes from the caller and could belong to another orchestration, which is
  // answered as if the version didn't exist.
  if (version.orchestrationId !== id) throw new ApiError(404, "ORCHESTRATION_VERSION_NOT_FOUND");
  return version;
}

export function activateVersion(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  snapshotId: string,
): void {
  plane.transaction(() => {
    requireEditor(plane, caller);
    requirePresent(plane, caller, id);
    const version = getVersion(plane, caller, id, snapshotId);
    // The version may be older than the latest. Later ones then still count as candidates for use,
    // and their servers stay.
    removeFormerServers(plane, caller, id, version.number);
    const write = { id, tag: null, eventType: "OrchestrationVersionActivated" };
    const activated = orchestrationTable.update(plane, caller, write, {
      activeVersion: toActive(version),
      updatedBy: caller.actorId,
    });
    audit(plane, caller, "version-activated", activated);
    announceVersion(plane, caller, activated);
  });
}

interface VersionPageRequest {
  readonly query?: string;
  readonly page?: string;
  readonly pageSize?: string;
  readonly publishedFrom?: string;
  readonly publishedBefore?: string;
}

/**
 * Brings a time to one UTC form, so that 10:00+02:00 becomes 08:00Z with seconds and milliseconds.
 * Text that can't be read as a time is a 400.
 */
export function requireInstant(text: string): string {
  const time = Date.parse(text);
  if (!Number.isFinite(time)) throw new ApiError(400, "REQUEST_INVALID");
  return new Date(time).toISOString();
}

export function pageVersions(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  { query = "", page, pageSize, publishedFrom, publishedBefore }: VersionPageRequest,
) {
  const record = orchestrationTable.get(plane, caller, id);
  // The range includes its start and excludes its end, so two adjoining ranges don't both return a
  // version made exactly at the boundary.
  const conditions = [
    fragment`holds_words(${field("searchText")}, ${foldText(query)})`,
    ...(publishedFrom ? [fragment`${field("createdAt")} >= ${requireInstant(publishedFrom)}`] : []),
    ...(publishedBefore ? [fragment`${field("createdAt")} < ${requireInstant(publishedBefore)}`] : []),
  ];
  const found = versionTable.pageByNumber(
    plane,
    caller,
    { page, pageSize },
    { where: { orchestrationId: id }, filter: joinFragments(conditions, " AND "), descending: true },
  );
  // The record is needed to mark which of the versions is the active one.
  return { ...found, items: found.items.map((version) => presentVersion(version, record)) };
}

export function activeVersion(plane: ControlPlane, caller: WorkspaceCaller, id: string) {
  const record = requirePresent(plane, caller, id);
  const { snapshotId } = record.activeVersion ?? {};
  // Nothing published or nothing activated is a normal state here, not an error.
  if (snapshotId === undefined) return undefined;
  const kept = keptVersionNumber(plane, caller, record);
  return {
    ...presentVersion(getVersion(plane, caller, id, snapshotId), record),
    ...(kept !== undefined && { keepsTo: kept }),
  };
}

/**
 * Accepts real booleans and nothing else: the text "false" gives the default, not false.
 */
const isOn = (config: ValueRecord, key: string, otherwise = false) =>
  typeof config[key] === "boolean" ? config[key] : otherwise;

/** What may run now, unless somebody has chosen another of its versions. */
export function requireStartable(plane: ControlPlane, caller: WorkspaceCaller, id: string) {
  // The order decides which error a caller sees: a disabled orchestration reports that first, even
  // if it also has no active version.
  const orchestration = requirePresent(plane, caller, id);
  requireUsable(plane, caller, orchestration);
  const { activeVersion: active, enabled } = orchestration;
  if (!enabled) throw new ApiError(409, "ORCHESTRATION_DISABLED");
  if (!active) throw new ApiError(409, "ORCHESTRATION_NOT_PUBLISHED");
  return { orchestration, active };
}

/** What a published version, usually the active one, asks of whoever starts it. */
export function entryForm(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  snapshotId?: string,
): OrchestrationEntryForm {
  // Applies even when a snapshot is given, so an orchestration without an active version can't be
  // started through a chosen one.
  const { orchestration, active } = requireStartable(plane, caller, id);
  const version = snapshotId === undefined ? active : toActive(getVersion(plane, caller, id, snapshotId));
  const { nodes } = loadGraph(plane, version.snapshotId);
  // The first such step decides the form. Without one, the flags are false and there are no
  // fields.
  const config = nodes.find(({ componentKey }) => componentKey === "native.user-input")?.config;
  const { input_value: defaultInput } = config ?? {};
  // A step that leaves the settings out shows the input and requires it, but neither accepts nor
  // requires files. Fields without a name are dropped, names are trimmed, and a type that isn't
  // text becomes "string".
  return {
    snapshotId: version.snapshotId,
    definitionVersion: version.definitionVersion,
    orchestrationName: orchestration.name,
    collectInput: config !== undefined,
    showInput: config !== undefined && isOn(config, "showInput", true),
    inputRequired: config !== undefined && isOn(config, "inputRequired", true),
    defaultInput: isString(defaultInput) ? defaultInput : "",
    acceptFiles: config !== undefined && isOn(config, "acceptFiles"),
    filesRequired: config !== undefined && isOn(config, "filesRequired"),
    fields: (config ? listIn(config, "fields") : []).flatMap(({ name, type, ...field }) =>
      isFilledText(name) ? [{ ...field, name: name.trim(), type: isString(type) ? type : "string" }] : [],
    ),
  };
}

/** What a start would run now. Who may not look at it learns only which kinds of steps it has. */
export function describeSteps(plane: ControlPlane, caller: WorkspaceCaller, id: string): OrchestrationSteps {
  const { orchestration, active } = requireStartable(plane, caller, id);
  // Decides for the whole answer: without this right, each step keeps its component key but gets
  // an empty configuration. With it, secrets are still masked.
  const isOpen = maySeeOrchestrations(plane, caller);
  const namesOf = resourceNames(plane, caller);
  return {
    name: orchestration.name,
    snapshotId: active.snapshotId,
    steps: loadGraph(plane, active.snapshotId).nodes.map((node) => ({
      componentKey: node.componentKey,
      config: isOpen ? readableConfig(withMaskedSecrets(node), namesOf) : {},
    })),
  };
}

export function unattendedForm(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
): OrchestrationEntryForm {
  const { orchestration } = requireStartable(plane, caller, id);
  // The form is that of the confirmed version, which may differ from the active one; without a
  // confirmed version, the request ends in a conflict.
  const snapshotId = confirmedVersion(plane, caller, orchestration);
  if (snapshotId === undefined) throw new ApiError(409, "ORCHESTRATION_VERSION_UNCONFIRMED");
  return entryForm(plane, caller, id, snapshotId);
}

/**
 * A constant declared after entryForm, which works because it is read when that function is called
 * and not while the module loads.
 */
const listIn = (config: ValueRecord, key: string) => recordsIn(config[key]);

export function callContract(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
): OrchestrationCallContract {
  const { activeVersion: active, name } = requirePresent(plane, caller, id);
  if (!active) throw new ApiError(409, "ORCHESTRATION_NOT_PUBLISHED");
  const graph = loadGraph(plane, active.snapshotId);
  // Each output step offers "text" and, beside it, its named output variables with the type "any".
  // Variables without a name are left out.
  const outputs = graph.nodes
    .filter(({ componentKey }) => componentKey === "native.output")
    .flatMap((node) => [
      { name: "text", schema: { ...declaredOutputSchema(node, "text") } },
      ...listIn(node.config, "output_variables").flatMap(({ name: key }) =>
        isFilledText(key) ? [{ name: key.trim(), schema: { type: "any" } }] : [],
      ),
    ]);
  // Just the returned graph is masked; inputs and outputs are derived from the graph as stored.
  const { nodes, edges, viewport } = masked(graph);
  // Outputs are unique by name, and the last one wins at the place of the first. Two output steps
  // give one "text", with the schema of the second.
  return {
    orchestrationId: id,
    name,
    snapshotId: active.snapshotId,
    definitionVersion: active.definitionVersion,
    inputs: callInputs(graph.nodes),
    outputs: [...new Map(outputs.map((output) => [output.name, output])).values()],
    graph: { nodes, edges, viewport },
  };
}
