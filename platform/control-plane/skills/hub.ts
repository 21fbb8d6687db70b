/*
 * Lets members publish personal skills to their workspace and take personal copies of published
 * ones. Both kinds are skills in one store, told apart by their layer. A copy records the id and
 * version of its source, and comparing that version with the source's present one shows whether an
 * update is available. Categories and listings are records of their own, joined to the skills when
 * entries are built. Lists and the directory page share one set of visibility conditions, and
 * skills are written through the store that skillLibrary supplies.
 */
import { skillHubOperations } from "@corvane/client-sdk/controlPlane/operations/skills.ts";
import type {
  SkillDirectoryPage,
  SkillDirectoryQuery,
  SkillHubCategory,
  SkillHubEntry,
} from "@corvane/client-sdk/skills/records.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { fragment, joinFragments, type Fragment } from "../storage/fragments.ts";
import { parseCount } from "../storage/paging.ts";
import { field, recordTable } from "../storage/records.ts";
import { isReadableBy, managesHub, requireWritableLayer, skillLibrary } from "./library.ts";
import { isSameName, skillRecords, type StoredSkill } from "./store.ts";

export const hubCategories = recordTable<Omit<SkillHubCategory, "id" | "version">>({
  name: "skill_hub_categories",
  aggregateType: "skill_hub_category",
  notFoundCode: "KNOWLEDGE_SKILL_HUB_CATEGORY_NOT_FOUND",
  conflictCode: "KNOWLEDGE_VERSION_CONFLICT",
});

/** One for each workspace skill, with its id. Apart from it, so that a new category is no update to install. */
export const hubListings = recordTable<{ categoryId?: string | undefined }>({
  name: "skill_hub_listings",
  aggregateType: "skill_hub_listing",
  notFoundCode: "KNOWLEDGE_SKILL_HUB_NOT_FOUND",
  conflictCode: "KNOWLEDGE_VERSION_CONFLICT",
});

/** What a member needs to know of their own skills to tell which of the hub's they have. */
const ownSkills = (plane: ControlPlane, { workspaceId, actorId }: WorkspaceCaller) =>
  plane.sql.all`SELECT id, data ->> '$.name' AS name, data ->> '$.sourceSkillId' AS source_id,
      data ->> '$.sourceVersion' AS source_version
    FROM skills WHERE workspace_id = ${workspaceId} AND data ->> '$.ownerWorkerId' IS NULL
      AND data ->> '$.layer' = 'PERSONAL' AND data ->> '$.ownerActorId' = ${actorId}
    ORDER BY position` as unknown as readonly {
    readonly id: string;
    readonly name: string;
    /**
     * Null for a skill that was not copied from the hub.
     */
    readonly source_id: string | null;
    readonly source_version: number | null;
  }[];

/** How the hub lists these workspace skills to a member. */
function entriesOf(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  skills: readonly StoredSkill[],
): SkillHubEntry[] {
  // Spares the queries below when there is nothing to list.
  if (skills.length === 0) return [];
  const where = { id: skills.map(({ id }) => id) };
  const listings = new Map(
    hubListings.list(plane, caller, { where }).map((listing) => [listing.id, listing]),
  );
  const categoryNames = new Map(hubCategories.list(plane, caller).map(({ id, name }) => [id, name]));
  const personal = ownSkills(plane, caller);
  // Skills that are not copies share the key null, which no lookup by skill id meets. If two
  // copies had the same source, the one with the later position would win.
  const copies = new Map(personal.map((copy) => [copy.source_id, copy]));
  const names = new Set(personal.map(({ name }) => name.toLowerCase()));
  return skills.map(({ id, ownerActorId, name, description, enabled, version, updatedAt, avatarDataUrl }) => {
    // A skill without a listing is shown with control version 0 and no category.
    const { categoryId, version: controlVersion = 0 } = listings.get(id) ?? {};
    // A copy taken at version 3 of an enabled skill that is now at version 5 gives
    // installedMarketVersion 3 and updateAvailable true. A disabled skill offers no update,
    // whatever the versions.
    const copy = copies.get(id);
    return {
      id,
      ownerActorId,
      name,
      description,
      enabled,
      version,
      updatedAt,
      avatarDataUrl,
      status: enabled ? "PUBLISHED" : "DISABLED",
      controlVersion,
      categoryId,
      categoryName: categoryNames.get(categoryId ?? ""),
      // A skill of the same name, such as the one that its author published, can't be added again either.
      addedByCurrentUser: copy !== undefined || names.has(name.toLowerCase()),
      personalSkillId: copy?.id,
      installedMarketVersion: copy?.source_version ?? undefined,
      updateAvailable: enabled && copy !== undefined && copy.source_version !== version,
    };
  });
}

/** The skills that a member sees, apart from their workers'. */
const visibleIn = (caller: WorkspaceCaller) =>
  ({
    PERSONAL: { ownerWorkerId: null, layer: "PERSONAL", ownerActorId: caller.actorId },
    WORKSPACE: { ownerWorkerId: null, layer: "WORKSPACE", enabled: managesHub(caller) ? undefined : true },
  }) as const;

/**
 * The query "PDF  report" becomes the words "pdf" and "report", which must both occur in the name
 * or the description, in whatever order. A blank query yields no conditions.
 */
const containsAll = (query: string): Fragment[] =>
  query
    .toLowerCase()
    .split(/\s+/)
    .filter(Boolean)
    .map((word) => fragment`instr(lower(${field("name")} || ' ' || ${field("description")}), ${word}) > 0`);

/**
 * A skill without a listing, or whose listing has no category, is in none of them.
 */
const isInCategory = ({ workspaceId }: WorkspaceCaller, categoryId: string) =>
  fragment`id IN (SELECT id FROM skill_hub_listings
    WHERE workspace_id = ${workspaceId} AND ${field("categoryId")} = ${categoryId})`;

function directoryPage(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  query: { readonly [Name in keyof SkillDirectoryQuery]?: string },
): SkillDirectoryPage {
  const visible = visibleIn(caller);
  // The skill that the page should open at, if the query names one that exists.
  const focused = query.focusId ? skillRecords.find(plane, caller, query.focusId.toLowerCase()) : undefined;
  // A layer given in the query wins over that of the focused skill, which counts only if the
  // caller may read it. Any value other than WORKSPACE ends up as PERSONAL.
  const given = query.layer || (focused && isReadableBy(caller, focused) && focused.layer);
  const layer = given === "WORKSPACE" ? "WORKSPACE" : "PERSONAL";
  // The link to a list can outlive its category.
  const category = query.categoryId ? hubCategories.find(plane, caller, query.categoryId) : undefined;
  const conditions = [
    ...containsAll(query.query ?? ""),
    ...(category ? [isInCategory(caller, category.id)] : []),
  ];
  // TRUE keeps the filter valid when there are no conditions to join. The order is descending,
  // which the search for the focused skill's page below depends on.
  const select = (...more: readonly Fragment[]) => ({
    where: visible[layer],
    filter: joinFragments([fragment`TRUE`, ...conditions, ...more], " AND "),
    descending: true,
  });
  const read = (page: number) =>
    skillRecords.pageByNumber(plane, caller, { page, pageSize: query.pageSize }, select());

  let found = read(parseCount(query.page, "page"));
  // An explicit page number takes precedence over the focused skill.
  if (!query.page && focused) {
    // In descending order, the rows at or before the focused skill are those with at least its
    // position.
    const upTo = fragment`position >= (SELECT position FROM skills
      WHERE workspace_id = ${caller.workspaceId} AND id = ${focused.id})`;
    // Counting with the same conditions gives the skill's rank in the list. Rank 45 with 20 to a
    // page is page 3, as 45 / 20 rounds up to 3. The page size comes from the first read, because
    // the one in the query is optional text.
    found = read(Math.ceil(skillRecords.count(plane, caller, select(upTo)) / found.pageSize));
  }
  // An empty list still has a page 1. With 41 skills and 20 to a page the last page is 3, so a
  // request for page 5, perhaps made before skills were removed, gets page 3.
  const lastPage = Math.max(1, Math.ceil(found.total / found.pageSize));
  if (found.page > lastPage) found = read(lastPage);

  // Skills that were not copied from the hub drop out here.
  const sources = found.items.flatMap(({ sourceSkillId }) => sourceSkillId ?? []);
  // A function, so that the query runs only for the personal layer. There the hub entries describe
  // the sources of the copies on the page, which tells the client of their updates.
  const sourceSkills = () =>
    sources.length === 0
      ? []
      : skillRecords.list(plane, caller, { where: { ...visible.WORKSPACE, id: sources } });
  // Counts the whole layer, without the search and the category, so it can exceed the total of the
  // page.
  const count = (of: keyof typeof visible) => skillRecords.count(plane, caller, { where: visible[of] });
  return {
    layer,
    personal: layer === "PERSONAL" ? found.items : [],
    hub: entriesOf(plane, caller, layer === "WORKSPACE" ? found.items : sourceSkills()),
    page: found.page,
    total: found.total,
    counts: { PERSONAL: count("PERSONAL"), WORKSPACE: count("WORKSPACE") },
    hasCopies:
      skillRecords.list(
        plane,
        caller,
        { where: visible.PERSONAL, filter: fragment`${field("sourceSkillId")} IS NOT NULL` },
        1,
      ).length > 0,
  };
}

/** The workspace's skills, from which members take personal copies. */
export const skillHub = controlPlaneModule({
  name: "skill hub",
  dependsOn: ["skills"],
  operations: skillHubOperations,
  migrations: {
    "create-skill-hub-categories": hubCategories.createTable(),
    "create-skill-hub-listings": hubListings.createTable(),
  },
  audits: {
    publishSkillV1: { action: "skill.published", targetType: "skill" },
    publishSkillPartlyV1: { action: "skill.published", targetType: "skill" },
  },
  handlers: (plane) => {
    const { store, ofLayer, writable } = skillLibrary(plane);

    // A skill that is missing, not in the workspace layer or disabled gives the same 404, so the
    // answer doesn't tell which of these it is.
    function published(caller: WorkspaceCaller, id = ""): StoredSkill {
      const skill = store.find(caller, id);
      if (skill?.layer !== "WORKSPACE" || !skill.enabled)
        throw new ApiError(404, "KNOWLEDGE_SKILL_HUB_NOT_FOUND");
      return skill;
    }

    // The name is left out: adding a skill sets it separately, and updating a copy must not touch
    // it. Setting sourceVersion together with the contents is what makes updateAvailable turn
    // false again.
    const copiedFields = ({ id, version, description, avatarDataUrl }: StoredSkill) => ({
      description,
      avatarDataUrl,
      sourceSkillId: id,
      sourceVersion: version,
    });

    function publish(
      caller: WorkspaceCaller,
      skillId: string,
      replaces: boolean,
      leftOut: readonly string[] = [],
    ): StoredSkill {
      // The caller needs the right to write to the workspace layer as well as to the personal
      // skill.
      requireWritableLayer(caller, "WORKSPACE");
      const skill = writable(caller, skillId);
      if (skill.layer !== "PERSONAL") throw new ApiError(409, "KNOWLEDGE_SKILL_ALREADY_PUBLISHED");
      const { name, description, avatarDataUrl } = skill;
      const source = { id: skill.id, leftOut };
      // The published skill is found by name, not by a link to the personal one, so publishing
      // after a rename creates a second skill.
      const existing = ofLayer(caller, "WORKSPACE").find((each) => isSameName(each.name, name));
      if (existing && !replaces) throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_NAME_TAKEN");
      // Updating in place keeps the id, and with it the listing, its category and the links from
      // members' copies. The owner and the name are not among the fields changed.
      if (existing) return store.update(caller, existing.id, null, { description, avatarDataUrl }, source);
      // The skill and its listing are written together, so that a failure can't leave a new skill
      // without the listing that assigning a category updates.
      return plane.transaction(() => {
        const fields = { layer: "WORKSPACE", ownerActorId: caller.actorId, name } as const;
        const published = store.create(caller, { ...fields, description, avatarDataUrl }, source);
        // The listing takes the skill's id, by which entriesOf joins the two, and starts without a
        // category.
        hubListings.create(plane, caller, "SkillPublished", {}, published.id);
        return published;
      });
    }

    return {
      listSkillHubV1: (caller, _tenantId, _workspaceId, query) =>
        entriesOf(
          plane,
          caller,
          skillRecords.list(plane, caller, {
            where: visibleIn(caller).WORKSPACE,
            filter: joinFragments([fragment`TRUE`, ...containsAll(query)], " AND "),
          }),
        ),

      querySkillDirectoryV1: (caller, _tenantId, _workspaceId, query) => directoryPage(plane, caller, query),

      getSkillHubGuidanceSummaryV1: (caller) => ({
        // Every page asks for it.
        enabledPersonalCount: skillRecords.count(plane, caller, {
          where: { ...visibleIn(caller).PERSONAL, enabled: true },
        }),
      }),

      addSkillHubSkillToPersonalV1(caller, _tenantId, _workspaceId, skillId) {
        const source = published(caller, skillId);
        const personal = ofLayer(caller, "PERSONAL");
        // Compared by source, so a copy that has been renamed still counts as added. This comes
        // before the comparison of names, since a copy with its original name would otherwise be
        // reported as a name conflict.
        if (personal.some(({ sourceSkillId }) => sourceSkillId === source.id)) {
          throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_ALREADY_ADDED");
        }
        if (personal.some(({ name }) => isSameName(name, source.name))) {
          throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_PERSONAL_CONFLICT");
        }
        // The copy belongs to the caller, not to the owner of the published skill.
        const fields = { layer: "PERSONAL", ownerActorId: caller.actorId, name: source.name } as const;
        return store.create(caller, { ...fields, ...copiedFields(source) }, source);
      },

      publishSkillV1: (caller, _tenantId, _workspaceId, skillId, { replaces }) =>
        publish(caller, skillId, replaces),
      publishSkillPartlyV1: (caller, _tenantId, _workspaceId, skillId, { replaces, leftOut }) =>
        publish(caller, skillId, replaces, leftOut),

      /** The copy keeps its own name. */
      updatePersonalSkillFromSkillHubV1(caller, _tenantId, _workspaceId, skillId, tag) {
        const copy = writable(caller, skillId);
        // A copy whose source has since been disabled or removed can't be updated and gets the 404
        // of published.
        const source = published(caller, copy.sourceSkillId);
        // The tag is the one the caller holds for the copy, not for the source. Updating a copy
        // from version 3 to a source at 5 records 5 as its sourceVersion.
        return store.update(caller, copy.id, tag, copiedFields(source), source);
      },

      listSkillHubCategoriesV1: (caller) =>
        hubCategories.list(plane, caller, { orderBy: "sortOrder" }).map((category) => ({
          ...category,
          isUsed: hubListings.count(plane, caller, { where: { categoryId: category.id } }) > 0,
        })),

      createSkillHubCategoryV1(caller, _tenantId, _workspaceId, category) {
        if (hubCategories.list(plane, caller).some(({ name }) => isSameName(name, category.name))) {
          throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_CATEGORY_CONFLICT");
        }
        return hubCategories.create(plane, caller, "SkillHubCategoryCreated", category);
      },

      deleteSkillHubCategoryV1(caller, _tenantId, _workspaceId, id, tag) {
        // Refused while a listing still refers to the category, so that no listing is left with
        // the id of a deleted one.
        if (hubListings.count(plane, caller, { where: { categoryId: id } }) > 0) {
          throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_CATEGORY_IN_USE");
        }
        hubCategories.remove(plane, caller, { id, tag, eventType: "SkillHubCategoryDeleted" });
      },

      assignSkillHubCategoryV1(caller, _tenantId, _workspaceId, id, tag, { categoryId }) {
        // The result isn't used. The call is there to fail on an unknown category before the
        // listing is changed.
        hubCategories.get(plane, caller, categoryId);
        // The id is the skill's, but the tag belongs to the listing, whose version the entries
        // show as controlVersion. The skill's own version stays as it is, so members' copies see
        // no update.
        hubListings.update(plane, caller, { id, tag, eventType: "SkillHubCategoryAssigned" }, { categoryId });
      },
    };
  },
});
