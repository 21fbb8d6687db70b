/*
 * Lists, creates, changes and copies orchestration templates. Built-in ones are computed on
 * demand, while a workspace's are records that point by templateVersionId to a graph snapshot of
 * their own, so later edits of the source orchestration reach them only through a refresh. A
 * workspace can also keep its own form of a built-in template: a record with systemTemplateId set,
 * which takes that template's place in the list. Whoever replaces a snapshot or removes its record
 * must delete the old graph too, within the same transaction.
 */
import type {
  OrchestrationTemplate,
  OrchestrationTemplateInput,
  OrchestrationTemplatePage,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { copyOfGraph } from "@corvane/client-sdk/orchestrations/graphCopies.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales, type Locale } from "@corvane/localization/locales.ts";
import { holdsWords } from "@corvane/localization/nameSearch.ts";
import { foldText } from "../agents/services.ts";
import { recordAudit } from "../governance/services.ts";
import { newId } from "../ids.ts";
import { placeServers } from "../mcpServers/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { parseCount, parsePageSize } from "../storage/paging.ts";
import type { StoredRecord } from "../storage/records.ts";
import { requireEditor, requirePresent } from "./access.ts";
import { createOrchestration, searchTextOf, type Basics } from "./definitions.ts";
import { graphFacts } from "./graphEdits.ts";
import {
  deleteGraph,
  loadGraph,
  orchestrationTable,
  saveGraph,
  templateTable,
  VERSION_CONFLICT,
  type StoredOrchestration,
  type TemplateFields,
} from "./store.ts";
import { toolServersIn } from "./toolSteps.ts";
import { systemTemplates, type SystemTemplate } from "./systemTemplates.ts";
import { masked } from "./views.ts";

type StoredTemplate = StoredRecord<TemplateFields>;

const NOT_FOUND = "ORCHESTRATION_TEMPLATE_NOT_FOUND";

const isAdministrator = ({ role }: WorkspaceCaller) => role === "OWNER" || role === "ADMIN";
/**
 * Administrators get no exception, so another member's private template stays hidden from them as
 * well.
 */
const isVisible = (caller: WorkspaceCaller, { visibleToWorkspace, createdBy }: StoredTemplate) =>
  visibleToWorkspace || createdBy === caller.actorId;

/**
 * No record lies behind a built-in template, so version and updatedAt are constants, which keeps
 * repeated reads equal.
 */
function presentSystemTemplate({ graph, ...template }: SystemTemplate): OrchestrationTemplate {
  return {
    ...template,
    version: 0,
    scope: "SYSTEM",
    graph,
    nodeCount: graph.nodes.length,
    visibleToWorkspace: true,
    ownedByCurrentActor: false,
    customized: false,
    updatedAt: "2026-01-01T00:00:00.000Z",
  };
}

/**
 * For a workspace's form of a system template, the id given out is the system's, so clients use
 * one id before and after the change.
 */
function presentTemplate(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  template: StoredTemplate,
): OrchestrationTemplate {
  const { id, version, name, description, category, visibleToWorkspace, templateVersionId, nodeCount } =
    template;
  const { definitionId, definitionVersion, createdBy, publishedBy, updatedAt, systemTemplateId } = template;
  // May find nothing. The template is still shown from its snapshot then, but without definitionId
  // and sourceChanged. With a source, a template taken at version 5 counts as changed once
  // graphVersion is 6 or more.
  const source = orchestrationTable.find(plane, caller, definitionId);
  const { nodes, edges, viewport } = masked(loadGraph(plane, templateVersionId));
  return {
    version,
    name,
    description,
    category,
    visibleToWorkspace,
    templateVersionId,
    nodeCount,
    id: systemTemplateId ?? id,
    scope: systemTemplateId === null ? "WORKSPACE" : "SYSTEM",
    graph: {
      nodes,
      edges,
      viewport,
    },
    ownedByCurrentActor: createdBy === caller.actorId,
    ...(source && {
      definitionId,
      sourceChanged: source.graphVersion > definitionVersion,
    }),
    definitionVersion,
    createdBy,
    publishedBy,
    updatedAt,
    ...(systemTemplateId !== null && { customized: true }),
  };
}

/**
 * The values arrive as text and may be absent; pageTemplates parses them and sets the defaults.
 */
interface TemplatePageRequest {
  readonly page?: string | undefined;
  readonly pageSize?: string | undefined;
  readonly query?: string | undefined;
  readonly category?: string | undefined;
  readonly scope?: string | undefined;
}

/** The system's templates first, each in the workspace's own form if there is one. */
export function pageTemplates(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  locale: string,
  { query = "", category, scope, ...paging }: TemplatePageRequest,
): OrchestrationTemplatePage {
  // A count of 0 becomes the first page.
  const page = parseCount(paging.page, "page") || 1;
  const pageSize = parsePageSize(paging.pageSize);
  const stored = templateTable.list(plane, caller, { orderBy: "updatedAt", descending: true });
  // Templates that aren't a form of a system template all share the key null. That does no harm,
  // as the map is only asked for system ids.
  const own = new Map(stored.map((template) => [template.systemTemplateId, template]));
  // The locale is free text from the request, so an unsupported one falls back to the caller's
  // own.
  const language: Locale = isOneOf(locale, supportedLocales) ? locale : caller.locale;
  // A workspace's form stands where its system template would, and the second part leaves it out
  // so that it isn't listed twice. The rest keep the order of the list, latest change first.
  const offered = [
    ...systemTemplates(language).map((template) => own.get(template.id) ?? template),
    ...stored.filter((template) => template.systemTemplateId === null && isVisible(caller, template)),
  ];
  const text = foldText(query);
  const found = offered.filter((template) => {
    // Only stored records have this key, and null marks those made from a workspace's
    // orchestration. A form of a system template therefore counts as the system's, and any scope
    // other than WORKSPACE selects that group.
    const isOwn = "systemTemplateId" in template && template.systemTemplateId === null;
    return (
      (!scope || (scope === "WORKSPACE") === isOwn) &&
      (!category || template.category === category) &&
      holdsWords(searchTextOf(template.name, template.description), text)
    );
  });
  // The total counts all matches, not just the page. Page 2 with a size of 10 takes indexes 10 to
  // 19, and a page past the end is empty.
  return {
    // Graphs are read for the shown ones only.
    items: found
      .slice((page - 1) * pageSize, page * pageSize)
      .map((template) =>
        "systemTemplateId" in template
          ? presentTemplate(plane, caller, template)
          : presentSystemTemplate(template),
      ),
    total: found.length,
    page,
    pageSize,
  };
}

/** A workspace's template can be changed by whoever made it and by administrators. */
function requireOwn(plane: ControlPlane, caller: WorkspaceCaller, id: string): StoredTemplate {
  requireEditor(plane, caller);
  // The id may be a system template's, which here means the workspace's form of it; otherwise it
  // is the record's own.
  const [custom] = templateTable.list(plane, caller, { where: { systemTemplateId: id } });
  const template = custom ?? templateTable.get(plane, caller, id);
  // Comes before the check of rights, so somebody else's private template answers 404 and not 403,
  // even to an administrator.
  if (!isVisible(caller, template)) throw new ApiError(404, NOT_FOUND);
  // Having made the form of a system template isn't enough to change it, because it replaces the
  // built-in one for the whole workspace.
  const isOwn = template.systemTemplateId === null && template.createdBy === caller.actorId;
  if (!isOwn && !isAdministrator(caller)) throw new ApiError(403, "ORCHESTRATION_TEMPLATE_ACCESS_DENIED");
  return template;
}

/**
 * Records the record's own id, which for a form of a system template isn't the one that clients
 * see.
 */
function audit(plane: ControlPlane, caller: WorkspaceCaller, action: string, template: StoredTemplate): void {
  recordAudit(plane, caller, {
    action: `orchestration-template.${action}`,
    targetType: "orchestration-template",
    targetId: template.id,
    targetDisplayName: template.name,
  });
}

/** The source's graph, if the caller has seen its latest version. */
function takeSource(plane: ControlPlane, caller: WorkspaceCaller, id: string, version: number) {
  const source = requirePresent(plane, caller, id);
  // If the caller saw version 4 and the source is at 5, nothing is saved, and the error carries
  // the 5.
  if (source.version !== version) throw new ApiError(409, VERSION_CONFLICT, { version: source.version });
  const graph = loadGraph(plane, id);
  const templateVersionId = newId();
  // Saves a separate copy under a new id, so a former snapshot stays in place until the calling
  // function deletes it. The selection is emptied, as it is no part of the template.
  saveGraph(plane, caller, templateVersionId, { ...graph, selectedNodeIds: [] });
  return {
    templateVersionId,
    nodeCount: graphFacts(graph).nodeCount,
    definitionVersion: version,
    publishedBy: caller.actorId,
  };
}

export function createTemplate(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  {
    orchestrationId: definitionId,
    definitionVersion,
    ...input
  }: OrchestrationTemplateInput & {
    readonly orchestrationId: string;
    readonly definitionVersion: number;
  },
): void {
  plane.transaction(() => {
    requireEditor(plane, caller);
    // The values worked out here come after the input, so a field of the same name in the input
    // can't replace them.
    const template = templateTable.create(plane, caller, "OrchestrationTemplateCreated", {
      ...input,
      ...takeSource(plane, caller, definitionId, definitionVersion),
      searchText: searchTextOf(input.name, input.description),
      definitionId,
      createdBy: caller.actorId,
      systemTemplateId: null,
    });
    audit(plane, caller, "created", template);
  });
}

export function updateTemplate(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
  input: OrchestrationTemplateInput,
): void {
  plane.transaction(() => {
    const template = requireOwn(plane, caller, id);
    const write = { id: template.id, tag, eventType: "OrchestrationTemplateUpdated" };
    // The snapshot and its version id stay as they are. The search text must be worked out again,
    // or searches would go on matching the old name.
    const change = { ...input, searchText: searchTextOf(input.name, input.description) };
    audit(plane, caller, "updated", templateTable.update(plane, caller, write, change));
  });
}

export function refreshTemplate(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
  sourceVersion: number,
): void {
  plane.transaction(() => {
    const template = requireOwn(plane, caller, id);
    const write = { id: template.id, tag, eventType: "OrchestrationTemplateRefreshed" };
    // For a form of a system template, the source is the orchestration that editSystemTemplate
    // made, so this is how edits to it get into the template.
    const source = takeSource(plane, caller, template.definitionId, sourceVersion);
    audit(plane, caller, "refreshed", templateTable.update(plane, caller, write, source));
    // The template was read before the update and so names the former snapshot, which its record
    // no longer uses.
    deleteGraph(plane, template.templateVersionId);
  });
}

/**
 * Needs an open transaction, so that the record and its snapshot go together. The tag is null when
 * a system template is restored, since the client names no version there. The source orchestration
 * isn't touched.
 */
function remove(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  template: StoredTemplate,
  tag: string | null,
): void {
  templateTable.remove(plane, caller, { id: template.id, tag, eventType: "OrchestrationTemplateDeleted" });
  deleteGraph(plane, template.templateVersionId);
  audit(plane, caller, "deleted", template);
}

/**
 * Given a system template's id, this removes the workspace's form, and the built-in template shows
 * again.
 */
export const deleteTemplate = (plane: ControlPlane, caller: WorkspaceCaller, id: string, tag: string): void =>
  plane.transaction(() => remove(plane, caller, requireOwn(plane, caller, id), tag));

function templateGraph(plane: ControlPlane, caller: WorkspaceCaller, templateVersionId: string) {
  // Version ids differ by language, so all languages are searched, not just the caller's. A
  // built-in version id still gives the built-in graph where the workspace has its own form.
  const system = supportedLocales
    .flatMap(systemTemplates)
    .find((template) => template.templateVersionId === templateVersionId);
  if (system) return system.graph;
  const [template] = templateTable.list(plane, caller, { where: { templateVersionId } });
  if (!template || !isVisible(caller, template)) throw new ApiError(404, NOT_FOUND);
  return loadGraph(plane, templateVersionId);
}

/**
 * Passes newId so that the copy gets ids of its own, keeps the view and starts with nothing
 * selected.
 */
const copied = (graph: ReturnType<typeof templateGraph>) => ({
  ...copyOfGraph(graph, newId),
  viewport: graph.viewport,
  selectedNodeIds: [],
});

export const createFromTemplate = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  templateVersionId: string,
  basics: Basics,
): StoredOrchestration => {
  requireEditor(plane, caller);
  return plane.transaction(() => {
    const graph = copied(templateGraph(plane, caller, templateVersionId));
    const created = createOrchestration(plane, caller, basics, graph);
    // Matches only a snapshot that this caller published. A built-in template has no record, so it
    // counts 0 and places no servers.
    const where = { templateVersionId, publishedBy: caller.actorId };
    // In somebody else's template the caller hasn't put their connectors.
    if (templateTable.count(plane, caller, { where }) > 0)
      placeServers(plane, caller, created.id, toolServersIn(graph.nodes));
    return created;
  });
};

/**
 * The caller's locale decides in which language the graph and category go into a new form.
 */
const requireSystemTemplate = ({ locale }: WorkspaceCaller, id: string): SystemTemplate => {
  const template = systemTemplates(locale).find((each) => each.id === id);
  if (!template) throw new ApiError(404, NOT_FOUND);
  return template;
};

/** The orchestration holds the workspace's own form of the template; refreshing the template takes it over. */
export const editSystemTemplate = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  basics: Basics,
): StoredOrchestration =>
  plane.transaction(() => {
    const { category, graph } = requireSystemTemplate(caller, id);
    const [custom] = templateTable.list(plane, caller, { where: { systemTemplateId: id } });
    // A second edit goes on from the workspace's form and not from the built-in graph.
    const source = custom ? loadGraph(plane, custom.templateVersionId) : graph;
    const created = createOrchestration(plane, caller, basics, copied(source), { systemTemplateId: id });
    // The orchestration was made just above, so its version matches. The snapshot is a second
    // copy, which keeps later edits out of the template until a refresh.
    const fields = {
      ...basics,
      ...takeSource(plane, caller, created.id, created.version),
      searchText: searchTextOf(basics.name, basics.description),
      definitionId: created.id,
    };
    const eventType = "OrchestrationTemplateCustomized";
    // There is one record for a system template in a workspace. A further edit replaces its words,
    // snapshot and source, while category, visibility and createdBy stay as first saved.
    if (custom) {
      templateTable.update(plane, caller, { id: custom.id, tag: null, eventType }, fields);
      deleteGraph(plane, custom.templateVersionId);
    } else {
      templateTable.create(plane, caller, eventType, {
        ...fields,
        category,
        visibleToWorkspace: true,
        createdBy: caller.actorId,
        systemTemplateId: id,
      });
    }
    return created;
  });

export const restoreSystemTemplate = (plane: ControlPlane, caller: WorkspaceCaller, id: string): void =>
  plane.transaction(() => {
    // An unknown id is turned down with 404. A known one without a form in the workspace passes,
    // and nothing changes.
    requireSystemTemplate(caller, id);
    const [custom] = templateTable.list(plane, caller, { where: { systemTemplateId: id } });
    // Orchestrations that were made for editing the form stay; only the record and its snapshot
    // go.
    if (custom) remove(plane, caller, custom, null);
  });
