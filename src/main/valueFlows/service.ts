/*
 * Carries out a workspace's value flow requests against the control plane API. Public methods
 * resolve a scope for the workspace, which supplies the API, tenant, actor and role, and records
 * that come back are parsed against it before a caller sees them. Changes to a draft or an
 * instance read the record first, compare its version with the one the caller saw and send that
 * version's tag along. The service keeps no records between calls, only the scope resolver and an
 * optional port for saving evidence. Refusals raised here are errors whose message is a code.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isCount, isUuid } from "@corvane/client-sdk/validation/values.ts";
import {
  buildValueFlowEvidenceBundle,
  serializeValueFlowEvidenceBundle,
  valueFlowEvidenceFileName,
} from "@corvane/client-sdk/valueFlows/evidenceBundle.ts";
import {
  RESPONSE_INVALID,
  safeLaunchInputs,
  stringMap,
  type JsonRecord,
} from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import {
  definitionInput,
  parseDefinition,
  parseInstance,
  parseMetricSnapshot,
  parsePublished,
  parseRecords,
  valueFlowBasicsSchema,
  valueFlowNote,
  type PublishedValueFlow,
  type ValueFlowBasics,
  type ValueFlowDefinition,
  type ValueFlowDefinitionInput,
  type ValueFlowInstance,
  type ValueFlowMetricSnapshot,
} from "@corvane/client-sdk/valueFlows/records.ts";
import type { ValueFlowSnapshot } from "../../shared/valueFlows/requests.ts";
import {
  requireWorkspaceAdmin,
  workspaceScope,
  type ScopeIdentity,
  type WorkspaceApiScope,
} from "../identity/workspaceScope.ts";

/**
 * 10 MiB, or 10,485,760 bytes. It is compared with the encoded length of the export, not with its
 * number of characters.
 */
const MAX_EVIDENCE_BYTES = 10 * 1024 * 1024;

/**
 * Where an export ends up. The boolean is handed on unchanged as the result of exportEvidence, so
 * an implementation must resolve to false on a cancelled save and reject only on a failure.
 */
interface EvidencePort {
  save(file: { readonly content: string; readonly suggestedFileName: string }): Promise<boolean>;
}

/**
 * Orders names as Chinese readers expect. It only breaks ties in load; ids and times go through
 * compareTexts instead, which doesn't depend on a locale.
 */
const names = new Intl.Collator("zh-CN");
/**
 * Compares by code units and gives -1, 0 or 1. For times this is chronological as long as they
 * share one format, as "2025-01-31" and "2025-02-01" do.
 */
const compareTexts = (one: string, other: string) => (one < other ? -1 : Number(one > other));

/**
 * Swaps the two records to get a descending order: "2025-02-01" comes before "2025-01-31". Equal
 * values give 0, which lets a caller append a second criterion with ||.
 */
const newestFirst = <Field extends string>(field: Field) => {
  return (one: Readonly<Record<Field, string>>, other: Readonly<Record<Field, string>>) =>
    compareTexts(other[field], one[field]);
};

/**
 * After a call the type checker takes the condition as true. The default code blames the API's
 * answer, so a check of something the caller passed in needs a code of its own.
 */
function require(condition: boolean, code = RESPONSE_INVALID): asserts condition {
  if (!condition) throw new Error(code);
}

const requireId = (id: string, code: string) => require(isUuid(id), code);
const requireFlowId = (id: string) => requireId(id, "DESKTOP_VALUE_FLOW_ID_INVALID");
const requireInstanceId = (id: string) => requireId(id, "DESKTOP_VALUE_FLOW_INSTANCE_ID_INVALID");

/** The tag of the version just read, which must be the one that the page showed. */
function tagOf({ version }: { readonly version: number }, expectedVersion: number): string {
  // If the page showed version 3 and the record is now at 4, this throws before any change is
  // sent. The returned tag goes with the change, because the record can still move on between this
  // read and that request.
  require(isCount(expectedVersion) && expectedVersion === version, "VERSION_CONFLICT");
  return strongVersion(version, RESPONSE_INVALID);
}

/**
 * A set drops repeated ids, so two records that share one make it smaller than the list. An empty
 * list passes.
 */
const hasUniqueIds = (records: readonly { readonly id: string }[]) =>
  new Set(records.map(({ id }) => id)).size === records.length;

/** Whether an instance stands at a stage of its flow, and a completed one at the last. */
function standsIn(instance: ValueFlowInstance, flow: PublishedValueFlow | undefined): boolean {
  // An unknown flow gives 0 - 1 = -1, so an instance at stage 0 or later fails with it. With three
  // stages the last index is 2: a completed instance must be at exactly 2, any other at 2 or
  // below.
  const lastStage = (flow?.stages.length ?? 0) - 1;
  return instance.status === "COMPLETED"
    ? flow !== undefined && instance.currentStageIndex === lastStage
    : instance.currentStageIndex <= lastStage;
}

/** Staged business flows: administrators define them, and every member works with them. */
export class DesktopValueFlowService {
  /**
   * Called anew for each request, so a changed role takes effect without building the service
   * again.
   */
  readonly #scope: (workspaceId: string) => Promise<WorkspaceApiScope>;
  readonly #evidence: EvidencePort | undefined;

  constructor(client: ControlPlaneClient, identity: ScopeIdentity, evidence?: EvidencePort) {
    this.#evidence = evidence;
    this.#scope = workspaceScope(
      identity,
      {
        invalid: "DESKTOP_VALUE_FLOW_WORKSPACE_INVALID",
        denied: "DESKTOP_VALUE_FLOW_WORKSPACE_SCOPE_DENIED",
      },
      client,
    );
  }

  async load(workspaceId: string): Promise<ValueFlowSnapshot> {
    const scope = await this.#scope(workspaceId);
    const { api, tenantId, actorId, role } = scope;
    // The three lists are read at the same time, and a failure of one fails the whole snapshot.
    const [definitionAnswer, published, instances] = await Promise.all([
      api.listValueFlowsV1(),
      this.#published(scope),
      this.#ownInstances(scope),
    ]);
    const definitions = parseRecords(definitionAnswer, (each) =>
      parseDefinition(each, tenantId, workspaceId),
    );
    // Must come before the map below, which would silently keep only the last of two flows with
    // one id.
    require([definitions, published, instances].every(hasUniqueIds));
    const flows = new Map(published.map((flow) => [flow.id, flow]));
    // One instance whose published flow isn't in the list, or whose stage doesn't fit it, rejects
    // the snapshot as a whole instead of being left out.
    require(instances.every((instance) => standsIn(instance, flows.get(instance.publishedId))));
    return {
      actorId,
      canManage: role === "OWNER" || role === "ADMIN",
      definitions: definitions.toSorted(
        (one, other) => newestFirst("updatedAt")(one, other) || names.compare(one.name, other.name),
      ),
      published: published.toSorted(newestFirst("publishedAt")),
      instances: instances.toSorted(newestFirst("updatedAt")),
    };
  }

  async create(workspaceId: string, input: ValueFlowBasics): Promise<ValueFlowDefinition> {
    const { api, tenantId } = await this.#manageScope(workspaceId);
    // The role has been checked by now, so a plain member is told of the denial even if the input
    // is malformed too. What is sent is the parsed result, not the raw input.
    const basics = parse(valueFlowBasicsSchema, input, RESPONSE_INVALID);
    return parseDefinition(await api.createValueFlowV1(basics), tenantId, workspaceId);
  }

  async update(
    workspaceId: string,
    definitionId: string,
    expectedVersion: number,
    input: ValueFlowDefinitionInput,
  ): Promise<ValueFlowDefinition> {
    const { api, tenantId, tag } = await this.#draft(workspaceId, definitionId, expectedVersion);
    const updated = await api.updateValueFlowV1(definitionId, tag, definitionInput(input));
    return parseDefinition(updated, tenantId, workspaceId);
  }

  async publish(
    workspaceId: string,
    definitionId: string,
    expectedVersion: number,
  ): Promise<PublishedValueFlow> {
    const { api, tenantId, tag } = await this.#draft(workspaceId, definitionId, expectedVersion);
    const answer = await api.publishValueFlowV1(definitionId, tag);
    const published = parsePublished(answer, tenantId, workspaceId);
    // Publishing version 3 must yield a flow made from version 3 of that same definition. By the
    // time this throws, the request itself has already been carried out, so a caller should load
    // again.
    require(published.definitionId === definitionId && published.definitionVersion === expectedVersion);
    return published;
  }

  async launch(workspaceId: string, publishedId: string, inputs: JsonRecord): Promise<ValueFlowInstance> {
    requireFlowId(publishedId);
    const scope = await this.#scope(workspaceId);
    // Looks the flow up before launching, so that an unknown id gets a code of its own and starts
    // no instance.
    const published = await this.#published(scope);
    require(published.some(({ id }) => id === publishedId), "DESKTOP_VALUE_FLOW_PUBLISHED_NOT_FOUND");
    const body = { inputs: { values: safeLaunchInputs(inputs) } };
    const answer = await scope.api.launchValueFlowInstanceV1(publishedId, body);
    const instance = parseInstance(answer, scope.tenantId, workspaceId);
    // The new instance must belong to the flow that was asked for and to the actor who launched
    // it.
    require(instance.publishedId === publishedId && instance.ownerActorId === scope.actorId);
    return instance;
  }

  async getInstance(workspaceId: string, instanceId: string): Promise<ValueFlowInstance> {
    requireInstanceId(instanceId);
    return this.#instance(await this.#scope(workspaceId), instanceId);
  }

  async advance(
    workspaceId: string,
    instanceId: string,
    expectedVersion: number,
    evidence: Readonly<Record<string, string>>,
  ): Promise<ValueFlowInstance> {
    requireInstanceId(instanceId);
    const { api, tenantId, tag } = await this.#active(workspaceId, instanceId, expectedVersion);
    const values = stringMap(evidence, "DESKTOP_VALUE_FLOW_EVIDENCE_INVALID");
    const advanced = await api.advanceValueFlowInstanceV1(instanceId, tag, { evidence: { values } });
    return parseInstance(advanced, tenantId, workspaceId);
  }

  async completeOperation(
    workspaceId: string,
    instanceId: string,
    expectedVersion: number,
    operationId: string,
    note: string,
  ): Promise<void> {
    requireInstanceId(instanceId);
    requireId(operationId, "DESKTOP_VALUE_FLOW_OPERATION_ID_INVALID");
    const { api, tag } = await this.#active(workspaceId, instanceId, expectedVersion);
    // The note is parsed while the arguments are built, so a rejected one stops the request. The
    // answer is dropped: whoever needs the instance's new state has to read it again.
    await api.completeValueFlowOperationV1(instanceId, operationId, tag, {
      note: parse(valueFlowNote, note, RESPONSE_INVALID),
    });
  }

  /** Resolves to false when the user cancels. */
  async exportEvidence(workspaceId: string, instanceId: string): Promise<boolean> {
    requireInstanceId(instanceId);
    // Checked before any request, since without a port the collected evidence could go nowhere.
    const evidence = this.#evidence;
    if (!evidence) throw new Error("DESKTOP_VALUE_FLOW_EVIDENCE_EXPORT_UNAVAILABLE");
    const scope = await this.#scope(workspaceId);
    const [own, published] = await Promise.all([this.#ownInstances(scope), this.#published(scope)]);
    // The actor's own list decides whether the instance can be exported. It is then read once more
    // by its id, and the owner is compared again on that record.
    require(own.some(({ id }) => id === instanceId), "DESKTOP_VALUE_FLOW_INSTANCE_NOT_FOUND");
    const instance = await this.#instance(scope, instanceId);
    require(instance.id === instanceId && instance.ownerActorId === scope.actorId);
    const flow = published.find(({ id }) => id === instance.publishedId);
    const bundle = buildValueFlowEvidenceBundle(instance, flow, new Date().toISOString());
    const content = serializeValueFlowEvidenceBundle(bundle);
    // Counts UTF-8 bytes, because a Chinese character takes three of them but adds only one to the
    // string's length. Exactly 10 MiB still passes.
    require(Buffer.byteLength(content) <= MAX_EVIDENCE_BYTES, "DESKTOP_VALUE_FLOW_EVIDENCE_TOO_LARGE");
    return evidence.save({ content, suggestedFileName: valueFlowEvidenceFileName(instanceId) });
  }

  async metrics(workspaceId: string, publishedId: string): Promise<readonly ValueFlowMetricSnapshot[]> {
    requireFlowId(publishedId);
    const { api } = await this.#scope(workspaceId);
    const answer = await api.getValueFlowDashboardV1(publishedId);
    // The newest day comes first, and the metric's id settles the order within a day.
    return parseRecords(answer, (each) => parseMetricSnapshot(each, publishedId)).toSorted(
      (one, other) => newestFirst("localDate")(one, other) || compareTexts(one.metricId, other.metricId),
    );
  }

  async #manageScope(workspaceId: string): Promise<WorkspaceApiScope> {
    const scope = await this.#scope(workspaceId);
    requireWorkspaceAdmin(scope, "DESKTOP_VALUE_FLOW_MANAGE_DENIED");
    return scope;
  }

  async #published({ api, tenantId, workspaceId }: WorkspaceApiScope): Promise<PublishedValueFlow[]> {
    const answer = await api.listPublishedValueFlowsV1();
    return parseRecords(answer, (each) => parsePublished(each, tenantId, workspaceId));
  }

  async #ownInstances({ api, tenantId, workspaceId }: WorkspaceApiScope): Promise<ValueFlowInstance[]> {
    const answer = await api.listMyValueFlowInstancesV1();
    return parseRecords(answer, (each) => parseInstance(each, tenantId, workspaceId));
  }

  async #instance(
    { api, tenantId, workspaceId }: WorkspaceApiScope,
    instanceId: string,
  ): Promise<ValueFlowInstance> {
    return parseInstance(await api.getValueFlowInstanceV1(instanceId), tenantId, workspaceId);
  }

  /** The scope for a change of a draft, once it is known to be the version that the page showed. */
  async #draft(workspaceId: string, definitionId: string, expectedVersion: number) {
    // The checks run in the order id, role, version, status. A definition that was published after
    // the page read it is therefore reported as a version conflict if its version has changed, and
    // as immutable only if it hasn't.
    requireFlowId(definitionId);
    const scope = await this.#manageScope(workspaceId);
    const answer = await scope.api.getValueFlowV1(definitionId);
    const definition = parseDefinition(answer, scope.tenantId, workspaceId);
    const tag = tagOf(definition, expectedVersion);
    require(definition.status === "DRAFT", "DESKTOP_VALUE_FLOW_PUBLISHED_IMMUTABLE");
    return { ...scope, tag };
  }

  /** The same for a change of an instance. */
  async #active(workspaceId: string, instanceId: string, expectedVersion: number) {
    const scope = await this.#scope(workspaceId);
    const instance = await this.#instance(scope, instanceId);
    const tag = tagOf(instance, expectedVersion);
    require(instance.status === "ACTIVE", "DESKTOP_VALUE_FLOW_INSTANCE_COMPLETED");
    return { ...scope, tag };
  }
}
