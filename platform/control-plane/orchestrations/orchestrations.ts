/*
 * Binds the orchestration operations of the control plane to the functions that carry them out. A
 * handler checks access where the called function isn't left to do so, passes on the caller, ids
 * and tag, and shapes the stored record into a definition or a summary. Paging, the streamed list
 * and the port check are worked out here; the rest is delegated. The module also brings its
 * migrations and offers its use of models to the model module through a provided service.
 */
import { setImmediate } from "node:timers/promises";
import { orchestrationOperations } from "@corvane/client-sdk/controlPlane/operations/orchestrations.ts";
import { applyGraphCommand } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { validateOrchestrationGraph } from "@corvane/client-sdk/orchestrations/graphValidation.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { foldText } from "../agents/services.ts";
import { modelReferences } from "../models/references.ts";
import {
  ApiError,
  controlPlaneModule,
  StreamedResponse,
  type ControlPlane,
  type WorkspaceCaller,
} from "../module.ts";
import { provide } from "../services.ts";
import { fragment, joinFragments } from "../storage/fragments.ts";
import { field } from "../storage/records.ts";
import { canEdit, requirePresent, requireReader } from "./access.ts";
import { componentCatalog, setComponentPolicy } from "./catalog.ts";
import { confirmVersion, CREATE_CONFIRMATIONS } from "./confirmations.ts";
import {
  applyLifecycle,
  createOrchestration,
  moveOrchestration,
  purgeOrchestration,
  renameOrchestration,
} from "./definitions.ts";
import { requireUsable } from "./governance/access.ts";
import { isAdministrator, workspacePolicy } from "./governance/policy.ts";
import { listVariables } from "./governance/variables.ts";
import { applyBatch, applyCommand } from "./graphEdits.ts";
import { previewInstruction } from "./instructionPreview.ts";
import { orchestrationModelReferences } from "./modelUse.ts";
import { optimizePrompt } from "./promptOptimization.ts";
import { listRuns } from "./runs/views.ts";
import { loadGraph, orchestrationMigrations, orchestrationTable, type StoredOrchestration } from "./store.ts";
import {
  createFromTemplate,
  createTemplate,
  deleteTemplate,
  editSystemTemplate,
  pageTemplates,
  refreshTemplate,
  restoreSystemTemplate,
  updateTemplate,
} from "./templates.ts";
import { transfer } from "./transfer.ts";
import { validateGraph } from "./validation.ts";
import {
  activateVersion,
  activeVersion,
  callContract,
  describeSteps,
  entryForm,
  pageVersions,
  publish,
  requireInstant,
} from "./versions.ts";
import { presentDefinition, presentSummary } from "./views.ts";

/** Clients refuse a longer list whole. */
const MAX_LISTED = 500;
/**
 * Size of the one page of templates that comes with the list; the rest is reached through
 * loadOrchestrationTemplatePage.
 */
const LISTED_TEMPLATES = 20;

type Page = Parameters<typeof orchestrationTable.pageByNumber>[2];
/**
 * Filters arrive as text, deleted included: only the exact text "true" selects deleted records.
 */
interface PageRequest extends Page {
  readonly query?: string | undefined;
  readonly status?: string | undefined;
  readonly deleted?: string | undefined;
  readonly actorId?: string | undefined;
  readonly definitionId?: string | undefined;
  readonly from?: string | undefined;
  readonly to?: string | undefined;
}

/**
 * Builds one query from the optional filters and returns the page with its records cut down to
 * summaries. Filters that are left out don't narrow the result, but deleted records stay out
 * unless asked for.
 */
function pageOrchestrations(plane: ControlPlane, caller: WorkspaceCaller, request: PageRequest) {
  // What is left after taking out the filters is the paging alone, which the table gets separately
  // from the conditions.
  const { query = "", status, deleted, actorId, definitionId, from, to, ...paging } = request;
  // The time range includes its start and excludes its end, so adjoining ranges neither overlap
  // nor leave a gap: a record updated exactly at noon falls into the range from noon, not into the
  // one up to noon.
  const conditions = [
    fragment`holds_words(${field("searchText")}, ${foldText(query)})`,
    deleted === "true"
      ? fragment`${field("deletedAt")} IS NOT NULL`
      : fragment`${field("deletedAt")} IS NULL`,
    ...(from ? [fragment`${field("updatedAt")} >= ${requireInstant(from)}`] : []),
    ...(to ? [fragment`${field("updatedAt")} < ${requireInstant(to)}`] : []),
    ...(status === "PUBLISHED" ? [fragment`${field("activeVersion")} IS NOT NULL`] : []),
    ...(status === "DRAFT" ? [fragment`${field("activeVersion")} IS NULL`] : []),
  ];
  // Any status also decides on enabled. DISABLED finds disabled records, published or not;
  // PUBLISHED and DRAFT find enabled ones with or without an active version, so a disabled draft
  // is listed under DISABLED and not under DRAFT. Without a status, enabled isn't looked at.
  const found = orchestrationTable.pageByNumber(plane, caller, paging, {
    where: {
      id: definitionId || undefined,
      createdBy: actorId || undefined,
      enabled: status ? status !== "DISABLED" : undefined,
    },
    filter: joinFragments(conditions, " AND "),
    orderBy: "updatedAt",
    descending: true,
  });
  return { ...found, items: found.items.map(presentSummary) };
}

/**
 * The right to read is checked before the record is looked up, so a caller without it is refused
 * in the same way whether or not the id exists.
 */
function requireReadable(plane: ControlPlane, caller: WorkspaceCaller, id: string): StoredOrchestration {
  requireReader(plane, caller);
  return requirePresent(plane, caller, id);
}

/**
 * Takes the quotes off an entity tag: "7" in quotes becomes the number 7. Text that is no number,
 * such as a tag with the prefix W/, becomes NaN, which equals no version.
 */
const definitionVersionOf = (tag: string) => Number(tag.replaceAll('"', ""));

/** One by one, since all graphs together may be huge. */
async function* listDefinitions(plane: ControlPlane, caller: WorkspaceCaller) {
  const query = { where: { deletedAt: null }, orderBy: "updatedAt", descending: true } as const;
  // The separator doubles as a sign of whether anything was sent. Two records give "[" with the
  // first, "," with the second and then "]"; with none it is still "[" at the end, and the whole
  // body is "[]".
  let separator = "[";
  for (const record of orchestrationTable.list(plane, caller, query, MAX_LISTED)) {
    yield separator + JSON.stringify(presentDefinition(plane, caller, record));
    separator = ",";
    // Gives the event loop a turn after each record, so that a long list doesn't hold up other
    // requests.
    await setImmediate();
  }
  yield separator === "[" ? "[]" : "]";
}

/** The editor offers fitting ports only; other callers learn what doesn't fit. */
function requireFittingPorts(
  plane: ControlPlane,
  { id }: StoredOrchestration,
  command: OrchestrationGraphCommand,
): void {
  // Only these commands make or change an edge, so the others skip loading and validating the
  // graph.
  const connects =
    command.type === "ADD_EDGE" || command.type === "ADD_CONNECTED_NODE" || command.type === "UPDATE_EDGE";
  if (!connects) return;
  // An update names an existing edge, while the other two bring the new edge with its own id.
  const connected = command.type === "UPDATE_EDGE" ? command.edgeId : command.edge.id;
  // Tries the command on the loaded graph without saving, then looks for a port issue on the
  // touched edge alone. A misfit that was already elsewhere in the graph doesn't block the edit.
  const issue = validateOrchestrationGraph(applyGraphCommand(loadGraph(plane, id), command)).find(
    ({ code, edgeId }) => code === "PORT_INCOMPATIBLE" && edgeId === connected,
  );
  if (issue) throw new ApiError(422, "ORCHESTRATION_PORT_INCOMPATIBLE", issue.details);
}

/**
 * The registration of this module: operations, handlers, migrations and the service by which
 * models learn who refers to them.
 */
export const orchestrations = controlPlaneModule({
  name: "orchestrations",
  operations: orchestrationOperations,
  migrations: { ...orchestrationMigrations, "create-orchestration-confirmations": CREATE_CONFIRMATIONS },
  provides: [provide(modelReferences, orchestrationModelReferences)],
  // Handlers receive the tenant and workspace as arguments but leave them unread; the scope comes
  // from the caller. Their order of parameters follows the operations, so the unused ones must
  // keep their places.
  handlers: (plane) => ({
    listOrchestrationsV1(caller) {
      // The check has to stand here and not in listDefinitions: a generator's body doesn't run
      // until it is read, and by then the response with status 200 has been made.
      requireReader(plane, caller);
      const headers = { "Content-Type": "application/json; charset=utf-8" };
      return new StreamedResponse(200, headers, listDefinitions(plane, caller));
    },
    getOrchestrationV1: (caller, _tenant, _workspace, id) =>
      presentDefinition(plane, caller, requireReadable(plane, caller, id)),
    createOrchestrationV1: (caller, _tenant, _workspace, basics) =>
      presentDefinition(plane, caller, createOrchestration(plane, caller, basics)),
    updateOrchestrationV1: (caller, _tenant, _workspace, id, tag, basics) =>
      presentDefinition(plane, caller, renameOrchestration(plane, caller, id, tag, basics)),
    applyOrchestrationGraphV1(caller, _tenant, _workspace, id, tag, { command }) {
      // Comes before applyCommand, which saves the change, so that a misfit is refused with
      // nothing written.
      requireFittingPorts(plane, requirePresent(plane, caller, id), command);
      // Unlike the other handlers, which hand on the tag as it is, this one needs the version as a
      // number. The graph that comes back is passed on to the presentation along with its record.
      const { record, graph } = applyCommand(plane, caller, id, definitionVersionOf(tag), command);
      return presentDefinition(plane, caller, record, graph);
    },
    applyOrchestrationGraphMutationBatch: (caller, _tenant, _workspace, id, batch) =>
      applyBatch(plane, caller, id, batch),
    validateOrchestrationGraphV1(caller, _tenant, _workspace, id) {
      // The version comes from the record and goes in with the graph, so that the result can be
      // matched to the state that was validated.
      const { version } = requireReadable(plane, caller, id);
      return validateGraph(plane, caller, { version, graph: loadGraph(plane, id), locale: caller.locale });
    },
    publishOrchestrationV1: (caller, _tenant, _workspace, id, tag) => publish(plane, caller, id, tag),
    listOrchestrationRunsV1(caller, _tenant, _workspace, id) {
      // Called for its refusals; the record itself isn't needed.
      requireReadable(plane, caller, id);
      return listRuns(plane, caller, id);
    },

    // Answers whether the caller can edit instead of refusing one who can't.
    loadOrchestrationWorkspaceAccess: (caller) => ({ canAccess: canEdit(plane, caller) }),
    optimizeOrchestrationPrompt: (caller, _tenant, _workspace, request) =>
      optimizePrompt(plane, caller, request),
    previewOrchestrationInstruction: (caller, _tenant, _workspace, request) =>
      previewInstruction(plane, caller, request),
    loadOrchestrationList(caller, _tenant, _workspace, locale) {
      requireReader(plane, caller);
      // An empty request gives the unfiltered first page. The workspace policy is added for
      // administrators only: for others the spread value is false, which adds no key.
      return {
        actorId: caller.actorId,
        currentRole: caller.role,
        canEdit: canEdit(plane, caller),
        definitions: pageOrchestrations(plane, caller, {}),
        templates: pageTemplates(plane, caller, locale, { pageSize: String(LISTED_TEMPLATES) }).items,
        ...(isAdministrator(caller) && { workspacePolicy: workspacePolicy(plane, caller) }),
      };
    },
    loadOrchestrationDefinitionPage(caller, _tenant, _workspace, request) {
      requireReader(plane, caller);
      return pageOrchestrations(plane, caller, request);
    },
    loadOrchestrationDetail(caller, _tenant, _workspace, id) {
      // Definition and summary are both made from this one record, so they can't describe
      // different states of it.
      const record = requireReadable(plane, caller, id);
      return {
        actorId: caller.actorId,
        currentRole: caller.role,
        canEdit: canEdit(plane, caller),
        definition: presentDefinition(plane, caller, record),
        summary: presentSummary(record),
        variables: listVariables(plane, caller),
      };
    },
    getOrchestrationEntryInputV1: (caller, _tenant, _workspace, id) => entryForm(plane, caller, id),
    describeOrchestrationStepsV1: (caller, _tenant, _workspace, id) => describeSteps(plane, caller, id),

    loadPublishedOrchestrationVersionPage(caller, _tenant, _workspace, id, request) {
      requireReader(plane, caller);
      return pageVersions(plane, caller, id, request);
    },
    loadActivePublishedOrchestrationVersion: (caller, _tenant, _workspace, id) =>
      activeVersion(plane, caller, id),
    activatePublishedOrchestrationVersion: (caller, _tenant, _workspace, id, snapshotId) =>
      activateVersion(plane, caller, id, snapshotId),
    confirmOrchestrationVersionV1(caller, _tenant, _workspace, id, snapshotId) {
      // Confirming takes the right to use the orchestration, not the reader's right that the
      // loading handlers ask for. It is checked before the transaction opens.
      requireUsable(plane, caller, requirePresent(plane, caller, id));
      plane.transaction(() => confirmVersion(plane, caller, id, snapshotId));
    },
    loadOrchestrationCallContract: (caller, _tenant, _workspace, id) => callContract(plane, caller, id),

    // Deleting, restoring and disabling share moveOrchestration and differ in the last argument.
    // With void the moved record is dropped, so the operation answers with nothing.
    deleteOrchestration: (caller, _tenant, _workspace, id, tag) =>
      void moveOrchestration(plane, caller, id, tag, "deleted"),
    restoreOrchestration: (caller, _tenant, _workspace, id, tag) =>
      void moveOrchestration(plane, caller, id, tag, "restored"),
    purgeOrchestration: (caller, _tenant, _workspace, id, tag) => purgeOrchestration(plane, caller, id, tag),
    disableOrchestration: (caller, _tenant, _workspace, id, tag) =>
      void moveOrchestration(plane, caller, id, tag, "disabled"),
    applyOrchestrationLifecycleBatch: (caller, _tenant, _workspace, { action, items }) =>
      applyLifecycle(plane, caller, action, items),
    transferOrchestrations(caller, _tenant, _workspace, request) {
      requireReader(plane, caller);
      return transfer(plane, caller, request);
    },

    loadOrchestrationComponentCatalog: (caller, _tenant, _workspace, locale) =>
      componentCatalog(plane, caller, locale),
    setOrchestrationComponentPolicy: (caller, _tenant, _workspace, key, policy) =>
      setComponentPolicy(plane, caller, key, policy),
    // Clearing is setting without a policy: the missing last argument makes the difference.
    clearOrchestrationComponentPolicy: (caller, _tenant, _workspace, key) =>
      setComponentPolicy(plane, caller, key),

    loadOrchestrationTemplatePage: (caller, _tenant, _workspace, locale, request) =>
      pageTemplates(plane, caller, locale, request),
    // The result is an orchestration, not a template, hence its summary.
    createOrchestrationFromTemplate: (caller, _tenant, _workspace, templateVersionId, basics) =>
      presentSummary(createFromTemplate(plane, caller, templateVersionId, basics)),
    createOrchestrationTemplate: (caller, _tenant, _workspace, input) => createTemplate(plane, caller, input),
    updateOrchestrationTemplate: (caller, _tenant, _workspace, id, tag, input) =>
      updateTemplate(plane, caller, id, tag, input),
    refreshOrchestrationTemplate: (caller, _tenant, _workspace, id, tag, { sourceDefinitionVersion }) =>
      refreshTemplate(plane, caller, id, tag, sourceDefinitionVersion),
    deleteOrchestrationTemplate: (caller, _tenant, _workspace, id, tag) =>
      deleteTemplate(plane, caller, id, tag),
    // Editing a system template also answers with the summary of an orchestration.
    editSystemOrchestrationTemplate: (caller, _tenant, _workspace, id, basics) =>
      presentSummary(editSystemTemplate(plane, caller, id, basics)),
    restoreSystemOrchestrationTemplate: (caller, _tenant, _workspace, id) =>
      restoreSystemTemplate(plane, caller, id),
  }),
});
