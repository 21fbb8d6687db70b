/*
 * Builds the models behind the skills page and sends the user's hub, category, pin and cleanup
 * changes to the client. Each method resolves the workspace id to a scope, and that scope's bearer
 * goes into the client calls. skillRows merges personal records and hub entries into one list,
 * while loadSetup gathers what both page loads need besides rows. What is remembered between calls
 * sits in the activity object: load and loadCleanup feed it the catalog, and closeIdleSkills works
 * through it. Changes that replace stored state send along the version they were based on.
 */
import { BUILTIN_SKILL_CATALOG } from "@corvane/client-sdk/skills/builtinSkills.ts";
import {
  RECOMMENDED_ENABLED_SKILLS,
  type SkillCleanupQuery,
  type SkillCleanupSelection,
  type SkillGuidanceSummary,
  type SkillListModel,
  type SkillRow,
  type SkillsPageModel,
  type SkillsPageSetup,
} from "@corvane/client-sdk/skills/pageModels.ts";
import {
  MAX_CATEGORY_NAME_LENGTH,
  MAX_CATEGORY_SORT_ORDER,
  type SkillDirectoryQuery,
  type SkillHubEntry,
  type SkillRecord,
} from "@corvane/client-sdk/skills/records.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { loadOlderDirectory } from "./olderDirectory.ts";
import type { SkillActivity } from "./ports.ts";
import { requireSkillIds, skillTag, type SkillServiceContext, type SkillServiceScope } from "./scope.ts";
import { isHubManager, loadMemberNames, pageCategory, shortActorId, skillSummary } from "./summaries.ts";

/**
 * Preferences without a pin list are refused, not read as an empty list. savePinnedSkillKeys
 * relies on this both before it writes and on the reply.
 */
function requirePins({
  pinnedSkillKeys,
}: {
  readonly pinnedSkillKeys?: readonly string[];
}): readonly string[] {
  if (!Array.isArray(pinnedSkillKeys)) throw new Error("WORKBENCH_SKILL_PINS_UNSUPPORTED");
  return pinnedSkillKeys as readonly string[];
}

/** The personal skills with what the hub has of them, then the hub's own. */
function skillRows(
  scope: SkillServiceScope,
  catalog: readonly SkillRecord[],
  hub: readonly SkillHubEntry[],
  shown: readonly SkillHubEntry[],
  nameOf: (actorId: string) => string,
): SkillRow[] {
  // Keyed by the personal copy's id, so a catalog row finds its hub entry in one lookup. If two
  // entries name the same personal skill, the later one wins.
  const sources = new Map(hub.map((entry) => [entry.personalSkillId, entry]));
  // Both kinds of row go through here, so the owner's name is resolved in one way. usedBy stays
  // empty.
  const row = (skill: Parameters<typeof skillSummary>[1]): SkillRow => ({
    ...skillSummary(scope, skill),
    ownerDisplayName: nameOf(skill.ownerActorId),
    usedBy: [],
  });
  const catalogRows = catalog.map((skill): SkillRow => {
    const source = sources.get(skill.id);
    if (!source) return row(skill);
    // The hub's id and version get names of their own, because the spread row describes the
    // personal copy and must not be overwritten by its source.
    const {
      id: sourceMarketSkillId,
      version: marketVersion,
      installedMarketVersion,
      updateAvailable,
    } = source;
    return { ...row(skill), sourceMarketSkillId, installedMarketVersion, marketVersion, updateAvailable };
  });
  // status and controlVersion are taken out of the entry and return under market names. A hub
  // skill the user has also added gives two rows: the personal one with sourceMarketSkillId, and
  // this one.
  const hubRows = shown.map(({ status, controlVersion, ...entry }) => ({
    ...row({ ...entry, layer: "WORKSPACE" }),
    marketStatus: status,
    marketControlVersion: controlVersion,
  }));
  return [...catalogRows, ...hubRows];
}

/** The skills page: the catalog, the hub, the preferences and the cleanup of idle skills. */
export function skillCatalog(context: SkillServiceContext, activity: SkillActivity) {
  const { client, scope: scopeOf } = context;

  async function loadSetup(scope: SkillServiceScope): Promise<SkillsPageSetup> {
    const { tenantId, workspaceId, bearer } = scope;
    // A failure to list devices only empties that list. If any of the other three reads fails, the
    // whole page load fails.
    const [categories, builtinSkillPreferences, avatars, runnerDevices] = await Promise.all([
      client.listSkillHubCategoriesV1(tenantId, workspaceId, bearer),
      client.getBuiltinSkillPreferencesV1(workspaceId, bearer),
      client.listBuiltinSkillAvatarsV1(tenantId, workspaceId, bearer),
      client.listRunnerDevicesV1(tenantId, workspaceId, bearer).catch(() => []),
    ]);
    // canCreate is wider than canUploadToSkillHub: a plain MEMBER may create skills, but uploading
    // to the hub takes a hub manager.
    return {
      builtinSkillAvatarUrls: Object.fromEntries(
        avatars.map((avatar) => [avatar.catalogSkillId, avatar.avatarDataUrl]),
      ),
      builtinSkillPreferences,
      canCreate: isHubManager(scope) || scope.role === "MEMBER",
      canUploadToSkillHub: isHubManager(scope),
      runnerDevices,
      skillHubCategories: categories.map(pageCategory),
    };
  }

  return {
    async load(workspaceId: string): Promise<SkillsPageModel> {
      const scope = await scopeOf(workspaceId);
      const { tenantId, bearer } = scope;
      const [catalog, hub, setup, nameOf] = await Promise.all([
        client.listSkillsV1(tenantId, workspaceId, bearer),
        client.listSkillHubV1(tenantId, workspaceId, "", bearer),
        loadSetup(scope),
        loadMemberNames(client, scope),
      ]);
      // Runs after all the reads have succeeded, so a failed load leaves the activity record as it
      // was. loadPage doesn't feed the record.
      activity.observeCatalog(scope, catalog);
      // hub is passed twice: once to find the sources of personal skills, once as the rows to
      // show.
      return { ...setup, agents: [], vaziSkills: [], skills: skillRows(scope, catalog, hub, hub, nameOf) };
    },

    /** Without the owners' names, which the pages know. */
    async loadPage(workspaceId: string, query: SkillDirectoryQuery): Promise<SkillListModel> {
      const scope = await scopeOf(workspaceId);
      const { tenantId, bearer } = scope;
      // Only a 404 from the directory query leads to the older way of loading, which must give the
      // same shape. Other failures are rethrown, and a 404 from the guidance or setup reads still
      // rejects, since the catch hangs on the first call alone.
      const [directory, { enabledPersonalCount }, setup] = await Promise.all([
        client.querySkillDirectoryV1(tenantId, workspaceId, query, bearer).catch((failure: unknown) => {
          if (failureField(failure, "status") !== 404) throw failure;
          return loadOlderDirectory(context, scope, query);
        }),
        client.getSkillHubGuidanceSummaryV1(tenantId, workspaceId, bearer),
        loadSetup(scope),
      ]);
      const { layer, personal, hub, page, total, counts, hasCopies } = directory;
      // On the personal layer the hub entries still serve to link copies to their sources, but get
      // no rows themselves.
      const shown = layer === "WORKSPACE" ? hub : [];
      return {
        ...setup,
        layer: layer === "WORKSPACE" ? "workspace" : "personal",
        skills: skillRows(scope, personal, hub, shown, shortActorId),
        page,
        total,
        counts: { personal: counts.PERSONAL, workspace: counts.WORKSPACE },
        hasCopies,
        enabledPersonalCount,
      };
    },

    async addSkillHubSkillToPersonal(workspaceId: string, marketSkillId: string): Promise<void> {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      requireSkillIds(marketSkillId);
      await client.addSkillHubSkillToPersonalV1(tenantId, workspaceId, marketSkillId, bearer);
    },

    async publishPersonalSkill(
      workspaceId: string,
      skillId: string,
      replaces: boolean,
      leftOut: readonly string[] = [],
    ): Promise<void> {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      requireSkillIds(skillId);
      const skill = [tenantId, workspaceId, skillId] as const;
      // Leaving out nothing and omitting the argument are the same case, and both use the plain
      // publish call. Otherwise the read-only list is copied for the request.
      if (leftOut.length === 0) await client.publishSkillV1(...skill, { replaces }, bearer);
      else await client.publishSkillPartlyV1(...skill, { replaces, leftOut: [...leftOut] }, bearer);
    },

    async updatePersonalSkillFromHub(workspaceId: string, skillId: string, version: number): Promise<void> {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      // The tag ties the request to the version the caller saw, here that of the personal copy,
      // not of the hub entry.
      await client.updatePersonalSkillFromSkillHubV1(
        tenantId,
        workspaceId,
        skillId,
        skillTag(skillId, version),
        bearer,
      );
    },

    async createSkillHubCategory(workspaceId: string, given: string, sortOrder: number) {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      const name = given.trim();
      // Negative orders are allowed, down to the same distance from zero as positive ones.
      // isSafeInteger also turns away NaN, infinities and fractions: -3 passes, 2.5 doesn't.
      const isOrder = Number.isSafeInteger(sortOrder) && Math.abs(sortOrder) <= MAX_CATEGORY_SORT_ORDER;
      // The length is measured after trimming, so surrounding spaces don't count and a name of
      // spaces alone is empty.
      if (name === "" || name.length > MAX_CATEGORY_NAME_LENGTH || !isOrder) {
        throw new Error("DESKTOP_SKILL_HUB_CATEGORY_INVALID");
      }
      return pageCategory(
        await client.createSkillHubCategoryV1(
          tenantId,
          workspaceId,
          { name, sortOrder, enabled: true },
          bearer,
        ),
      );
    },

    async deleteSkillHubCategory(workspaceId: string, categoryId: string, version: number): Promise<void> {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      await client.deleteSkillHubCategoryV1(
        tenantId,
        workspaceId,
        categoryId,
        skillTag(categoryId, version),
        bearer,
      );
    },

    async assignSkillHubCategory(
      workspaceId: string,
      entryId: string,
      controlVersion: number,
      categoryId: string,
    ): Promise<void> {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      requireSkillIds(categoryId);
      // Built from the entry's controlVersion, which the rows carry as marketControlVersion, and
      // not from the version of its content.
      const tag = skillTag(entryId, controlVersion);
      await client.assignSkillHubCategoryV1(tenantId, workspaceId, entryId, tag, { categoryId }, bearer);
    },

    async loadPinnedSkillKeys(workspaceId: string): Promise<readonly string[]> {
      const { bearer } = await scopeOf(workspaceId);
      // Reading tolerates preferences without pins and gives an empty list, whereas
      // savePinnedSkillKeys throws for them.
      return (await client.getBuiltinSkillPreferencesV1(workspaceId, bearer)).pinnedSkillKeys ?? [];
    },

    async savePinnedSkillKeys(
      workspaceId: string,
      pinnedSkillKeys: readonly string[],
    ): Promise<readonly string[]> {
      const { bearer } = await scopeOf(workspaceId);
      // The current preferences are read first for two reasons: the disabled names must be sent
      // back unchanged with the new pins, and the version goes along in double quotes, 7 as "7".
      // requirePins stops here, before anything is written, if the reply has no pin list.
      const current = await client.getBuiltinSkillPreferencesV1(workspaceId, bearer);
      requirePins(current);
      const change = { disabledRuntimeNames: current.disabledRuntimeNames, pinnedSkillKeys };
      return requirePins(
        await client.updateBuiltinSkillPreferencesV1(workspaceId, `"${current.version}"`, change, bearer),
      );
    },

    async updateBuiltinSkillAutoInvocation(workspaceId: string, given: string, enabled: boolean) {
      // Names are compared trimmed and in lower case, so " Foo " is looked up as "foo". Unknown
      // names and skills that aren't active are refused before any request.
      const name = given.trim().toLowerCase();
      if (
        !BUILTIN_SKILL_CATALOG.some(
          ({ runtimeName, lifecycle }) => runtimeName === name && lifecycle === "active",
        )
      ) {
        throw new Error("DESKTOP_BUILTIN_SKILL_UNKNOWN");
      }
      const { bearer } = await scopeOf(workspaceId);
      const current = await client.getBuiltinSkillPreferencesV1(workspaceId, bearer);
      // A set makes repeated calls harmless: disabling a name twice keeps one entry, and enabling
      // one that isn't disabled changes nothing. The update is sent even then.
      const disabled = new Set(current.disabledRuntimeNames);
      if (enabled) disabled.delete(name);
      else disabled.add(name);
      // Sorted, so the same set of names gives the same list whatever the order of the clicks.
      const change = { disabledRuntimeNames: [...disabled].toSorted() };
      return client.updateBuiltinSkillPreferencesV1(workspaceId, `"${current.version}"`, change, bearer);
    },

    async loadGuidance(workspaceId: string): Promise<SkillGuidanceSummary> {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      const { enabledPersonalCount } = await client.getSkillHubGuidanceSummaryV1(
        tenantId,
        workspaceId,
        bearer,
      );
      // Reaching the limit exactly is still within it; only one more exceeds it.
      const exceedsLimit = enabledPersonalCount > RECOMMENDED_ENABLED_SKILLS;
      return { enabledPersonalCount, recommendedLimit: RECOMMENDED_ENABLED_SKILLS, exceedsLimit };
    },

    /** Reads the catalog only when the local record can't be current. */
    async loadCleanup(workspaceId: string, query: SkillCleanupQuery) {
      const scope = await scopeOf(workspaceId);
      const { tenantId, bearer } = scope;
      const { enabledPersonalCount } = await client.getSkillHubGuidanceSummaryV1(
        tenantId,
        workspaceId,
        bearer,
      );
      // The two counts are compared to spare the full listing: with 12 skills on record and 13
      // reported by the server, the catalog is read again. The server's count also goes to the
      // page below.
      if (query.refreshCatalog || activity.catalogSize(scope) !== enabledPersonalCount) {
        activity.observe(scope, await client.listSkillsV1(tenantId, workspaceId, bearer));
      }
      return activity.page(scope, query, enabledPersonalCount);
    },

    async closeIdleSkills(workspaceId: string, request: SkillCleanupSelection) {
      const scope = await scopeOf(workspaceId);
      // The request is handed over as a callback, so activity settles which skills it names and
      // whether it is sent at all.
      return activity.close(scope, request, (skills) =>
        client.closeIdleDesktopSkillsV1(scope.tenantId, workspaceId, { skills }, scope.bearer),
      );
    },
  };
}
