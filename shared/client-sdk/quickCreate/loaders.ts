/*
 * Loads what the quick-create pickers offer. One function fetches a searched page of a single
 * actor type and looks up recently used actors beside it; the other calls it for the first page of
 * several types, adds the projects and puts all categories under one deadline. There, a failure
 * ends in the state of its category and leaves the others alone. Most types are searched and paged
 * by the control plane, while orchestrations are listed whole and then filtered and cut here.
 */
import { loadDigitalEmployeeDirectoryValues } from "../agents/loaders.ts";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import type { MemberRecord } from "../controlPlane/operations/workspaces.ts";
import { failureField } from "../errors/failures.ts";
import { inlineContentUrl } from "../files/fileAddresses.ts";
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import { isOneOf, isUuid, present } from "../validation/values.ts";
import { collectWorkItemPages } from "../workItems/relations.ts";
import { WORK_ACTOR_TYPES } from "../workItems/vocabulary.ts";
import type { ActorOption, ActorPage, ActorPageRequest } from "./actorPage.ts";
import {
  EMPTY_QUICK_CREATE_DATA,
  quickCreateCategories,
  type CategoryState,
  type QuickCreateCandidates,
  type QuickCreateCategory,
} from "./candidates.ts";

export const QUICK_CREATE_TIMEOUT_MS = 10_000;
const MAX_PAGE_SIZE = 100;
const MAX_QUERY_LENGTH = 100;
const MAX_RECENT = 10;
/**
 * Must not exceed `MAX_PAGE_SIZE`, or the page check would fail every actor category.
 */
const CANDIDATE_PAGE_SIZE = 50;

/**
 * The first three serve the calls. `scope` is only copied into the result, where
 * `mergeQuickCreateCandidates` compares it.
 */
export type CandidateContext = Readonly<Record<"tenantId" | "workspaceId" | "bearer" | "scope", string>>;

/** What agents, digital employees and squads have in common. */
interface Worker {
  readonly id: string;
  readonly name: string;
  readonly roleTitle?: string | null | undefined;
  readonly avatarObjectId?: string | null | undefined;
  readonly lifecycle: string;
  readonly allowedActions?: readonly string[] | undefined;
}

export async function loadQuickCreateActorPage(
  client: ControlPlaneClient,
  { tenantId, workspaceId, bearer }: CandidateContext,
  request: ActorPageRequest,
): Promise<ActorPage> {
  const { category: type, page, pageSize, locale, organizationId, includeDescendants } = request;
  if (!isOneOf(type, WORK_ACTOR_TYPES)) throw new Error("QUICK_CREATE_CATEGORY_INVALID");
  // Page numbers out of range are refused, whereas a long query or too many recent ids are merely
  // cut.
  if (page < 1 || pageSize < 1 || pageSize > MAX_PAGE_SIZE) throw new Error("QUICK_CREATE_PAGE_INVALID");
  const query = request.query.trim().slice(0, MAX_QUERY_LENGTH);
  // Filtering comes before the cut, so malformed ids don't use up the ten places.
  const recentIds = (request.recentIds ?? []).filter(isUuid).slice(0, MAX_RECENT);
  const avatarUrl = (id: string | null | undefined) => (id ? inlineContentUrl(workspaceId, id) : undefined);

  // Runs the listing and the recent lookup side by side, and fails if either does. `loadRecent` is
  // a function so that nothing is requested when there are no recent ids.
  async function toPage<Item>(
    listed: Promise<{ readonly items: readonly Item[]; readonly total: number }>,
    loadRecent: () => Promise<readonly Item[]>,
    toOption: (item: Item) => ActorOption,
  ): Promise<ActorPage> {
    const [{ items, total }, known] = await Promise.all([listed, recentIds.length > 0 ? loadRecent() : []]);
    // Disabled actors are dropped here, while `items` keeps them with their mark.
    const options = known.map(toOption).filter(({ disabled }) => !disabled);
    // Goes through the ids and not the options, which keeps the caller's order and picks the few
    // wanted ones out of a whole list. An id without a match disappears, as `flatMap` flattens the
    // empty array.
    const recent = recentIds.flatMap((id) => options.find((option) => option.id === id) ?? []);
    return { items: items.map(toOption), total, page, pageSize, recent };
  }

  const members = (
    limit: number,
    text: string,
    organization: string,
    number: number,
    ids: readonly string[],
  ) =>
    client.listWorkspaceMemberDirectoryV1(
      workspaceId,
      "",
      limit,
      text,
      "",
      organization,
      String(includeDescendants ?? true),
      "false",
      number,
      locale,
      ids.join(","),
      "false",
      "",
      "",
      bearer,
    );
  // Members are not marked as disabled, so viewers pass the filters on `disabled` and can be told
  // only by `isViewer`.
  const toMember = ({ actorId, displayName, email, avatarObjectId, role }: MemberRecord): ActorOption =>
    present({
      type,
      id: actorId,
      name: displayName,
      description: email || undefined,
      avatarUrl: avatarUrl(avatarObjectId),
      isViewer: role === "VIEWER" || undefined,
    });
  const toWorker = ({
    id,
    name,
    roleTitle,
    avatarObjectId,
    lifecycle,
    allowedActions,
  }: Worker): ActorOption => {
    // A worker without `allowedActions` counts as not usable. With the default action, an active
    // worker that allows only "VIEW" comes out disabled.
    const isUsable =
      lifecycle === "ACTIVE" &&
      id !== request.excludedWorkerId &&
      allowedActions?.includes(request.action ?? "USE");
    return present({
      type,
      id,
      name,
      description: roleTitle || undefined,
      avatarUrl: avatarUrl(avatarObjectId),
      disabled: !isUsable || undefined,
    });
  };
  const directory = [
    tenantId,
    workspaceId,
    {
      page,
      pageSize,
      query,
      locale,
      organizationId,
      includeDescendants,
      segment: request.createdByMe ? "MINE" : "ALL",
    },
    bearer,
  ] as const;

  switch (type) {
    case "MEMBER":
      // The recent lookup leaves out the query and the organization, which could otherwise hide
      // recent members, and passes the ids instead.
      return toPage(
        members(pageSize, query, organizationId ?? "", page, []),
        async () => (await members(MAX_RECENT, "", "", 1, recentIds)).items,
        toMember,
      );
    // The lookup for recent agents isn't narrowed to their ids; `toPage` picks them from the list.
    // Digital employees and squads work the same way.
    case "AGENT":
      return toPage<Worker>(
        client.queryAgentDirectoryV1(...directory),
        () => client.listAgentsV1(tenantId, workspaceId, "false", bearer),
        toWorker,
      );
    case "DIGITAL_EMPLOYEE":
      return toPage<Worker>(
        client.queryDigitalEmployeeDirectoryV1(...directory),
        () => loadDigitalEmployeeDirectoryValues(client, bearer, tenantId, workspaceId),
        toWorker,
      );
    case "SQUAD":
      return toPage<Worker>(
        client.querySquadDirectoryV1(...directory),
        () => client.listSquadsV1(tenantId, workspaceId, bearer),
        toWorker,
      );
    case "ORCHESTRATION": {
      const all = await client.listExecutableOrchestrationsV1(tenantId, workspaceId, bearer);
      const found = all.filter(({ name }) => nameMatchesQuery(name.toLowerCase(), query.toLowerCase()));
      // Page 3 of size 20 starts at index 40. A page past the end is empty, but `total` still
      // counts all matches.
      const first = (page - 1) * pageSize;
      return {
        items: found.slice(first, first + pageSize).map(({ id, name }) => ({ type, id, name })),
        total: found.length,
        page,
        pageSize,
      };
    }
  }
}

/**
 * `mergeQuickCreateCandidates` drops the old list for these two codes. Any other failure, a
 * timeout included, becomes LOAD_FAILED, which keeps it.
 */
const ERROR_CODES = new Map<unknown, string>([
  [401, "AUTH_REQUIRED"],
  [403, "ACCESS_DENIED"],
]);

/** Never rejects: a category that fails or is late says so in its state. */
export async function loadQuickCreateCandidates(
  client: ControlPlaneClient,
  context: CandidateContext,
  {
    timeoutMs,
    category,
  }: { readonly timeoutMs: number; readonly category?: QuickCreateCategory | undefined },
): Promise<QuickCreateCandidates> {
  // Joins the types in the order given, so agents come before digital employees, and fails as a
  // whole if one of them fails. Disabled actors are removed after paging, so a type can yield
  // fewer than 50 although more exist.
  const actors = async (...types: ActorPageRequest["category"][]) => {
    const first = { query: "", locale: "zh-CN", page: 1, pageSize: CANDIDATE_PAGE_SIZE };
    const pages = await Promise.all(
      types.map((type) => loadQuickCreateActorPage(client, context, { ...first, category: type })),
    );
    return pages.flatMap(({ items }) => items).filter(({ disabled }) => !disabled);
  };
  const loaders = {
    agents: () => actors("AGENT", "DIGITAL_EMPLOYEE"),
    members: () => actors("MEMBER"),
    squads: () => actors("SQUAD"),
    orchestrations: () => actors("ORCHESTRATION"),
    projects: async () =>
      (await collectWorkItemPages((cursor) => client.listProjectsV1("", cursor ?? "", 100, context.bearer)))
        .filter(({ status }) => status !== "ARCHIVED")
        .map(({ id, name }) => ({ id, name })),
  };
  // Every category races against this one promise, so they share a deadline that starts here. A
  // request that loses the race isn't cancelled; its result is ignored.
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error("QUICK_CREATE_TIMEOUT")), timeoutMs);
  const categoryStates: Partial<Record<QuickCreateCategory, CategoryState>> = {};
  // Each callback catches its own failure, so `Promise.all` doesn't reject and finished categories
  // keep their lists when another is late.
  const lists = await Promise.all(
    (category ? [category] : quickCreateCategories).map(async (name) => {
      try {
        const list = await Promise.race([loaders[name](), late.promise]);
        categoryStates[name] = { status: "ready" };
        return [name, list] as const;
      } catch (failure) {
        categoryStates[name] = {
          status: "error",
          errorCode: ERROR_CODES.get(failureField(failure, "status")) ?? "LOAD_FAILED",
        };
        return [name, []] as const;
      }
    }),
  );
  // Otherwise the timer would keep running until the deadline after everything has finished.
  clearTimeout(timer);
  // A category that wasn't asked for stays empty and has no state, which is how a merge knows to
  // keep the list it has.
  return {
    ...EMPTY_QUICK_CREATE_DATA,
    ...Object.fromEntries(lists),
    categoryStates,
    scope: context.scope,
    loadIncomplete: Object.values(categoryStates).some(({ status }) => status === "error"),
  };
}
