import { skillHubOperations } from "@corvane/client-sdk/controlPlane/operations/skills.ts";
import type { SkillHubCategory, SkillHubEntry } from "@corvane/client-sdk/skills/records.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { recordTable } from "../storage/records.ts";
import { managesHub, requireWritableLayer, skillLibrary } from "./library.ts";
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

function listEntries(plane: ControlPlane, caller: WorkspaceCaller, query: string): SkillHubEntry[] {
  const { ofLayer } = skillLibrary(plane);
  const listings = new Map(hubListings.list(plane, caller).map((listing) => [listing.id, listing]));
  const categoryNames = new Map(hubCategories.list(plane, caller).map(({ id, name }) => [id, name]));
  const personal = ofLayer(caller, "PERSONAL");
  const copies = new Map(personal.map((copy) => [copy.sourceSkillId, copy]));
  const names = new Set(personal.map(({ name }) => name.toLowerCase()));
  const words = query.toLowerCase().split(/\s+/);
  const matches = ({ name, description }: StoredSkill) =>
    words.every((word) => `${name} ${description}`.toLowerCase().includes(word));

  return ofLayer(caller, "WORKSPACE")
    .filter((skill) => (skill.enabled || managesHub(caller)) && matches(skill))
    .map(({ id, ownerActorId, name, description, enabled, version, updatedAt, avatarDataUrl }) => {
      const { categoryId, version: controlVersion = 0 } = listings.get(id) ?? {};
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
        installedMarketVersion: copy?.sourceVersion,
        updateAvailable: enabled && copy !== undefined && copy.sourceVersion !== version,
      };
    });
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
  audits: { publishSkillV1: { action: "skill.published", targetType: "skill" } },
  handlers: (plane) => {
    const { store, ofLayer, writable } = skillLibrary(plane);

    function published(caller: WorkspaceCaller, id = ""): StoredSkill {
      const skill = store.find(caller, id);
      if (skill?.layer !== "WORKSPACE" || !skill.enabled)
        throw new ApiError(404, "KNOWLEDGE_SKILL_HUB_NOT_FOUND");
      return skill;
    }

    const copiedFields = ({ id, version, description, avatarDataUrl }: StoredSkill) => ({
      description,
      avatarDataUrl,
      sourceSkillId: id,
      sourceVersion: version,
    });

    return {
      listSkillHubV1: (caller, _tenantId, _workspaceId, query) => listEntries(plane, caller, query),

      getSkillHubGuidanceSummaryV1: (caller) => ({
        // Every page asks for it.
        enabledPersonalCount: skillRecords.count(plane, caller, {
          where: { ownerWorkerId: null, layer: "PERSONAL", ownerActorId: caller.actorId, enabled: true },
        }),
      }),

      addSkillHubSkillToPersonalV1(caller, _tenantId, _workspaceId, skillId) {
        const source = published(caller, skillId);
        const personal = ofLayer(caller, "PERSONAL");
        if (personal.some(({ sourceSkillId }) => sourceSkillId === source.id)) {
          throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_ALREADY_ADDED");
        }
        if (personal.some(({ name }) => isSameName(name, source.name))) {
          throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_PERSONAL_CONFLICT");
        }
        const fields = { layer: "PERSONAL", ownerActorId: caller.actorId, name: source.name } as const;
        return store.create(caller, { ...fields, ...copiedFields(source) }, source);
      },

      publishSkillV1(caller, _tenantId, _workspaceId, skillId, { replaces }) {
        requireWritableLayer(caller, "WORKSPACE");
        const source = writable(caller, skillId);
        if (source.layer !== "PERSONAL") throw new ApiError(409, "KNOWLEDGE_SKILL_ALREADY_PUBLISHED");
        const { name, description, avatarDataUrl } = source;
        const existing = ofLayer(caller, "WORKSPACE").find((each) => isSameName(each.name, name));
        if (existing && !replaces) throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_NAME_TAKEN");
        if (existing) return store.update(caller, existing.id, null, { description, avatarDataUrl }, source);
        return plane.transaction(() => {
          const fields = { layer: "WORKSPACE", ownerActorId: caller.actorId, name } as const;
          const skill = store.create(caller, { ...fields, description, avatarDataUrl }, source);
          hubListings.create(plane, caller, "SkillPublished", {}, skill.id);
          return skill;
        });
      },

      /** The copy keeps its own name. */
      updatePersonalSkillFromSkillHubV1(caller, _tenantId, _workspaceId, skillId, tag) {
        const copy = writable(caller, skillId);
        const source = published(caller, copy.sourceSkillId);
        return store.update(caller, copy.id, tag, copiedFields(source), source);
      },

      listSkillHubCategoriesV1: (caller) => hubCategories.list(plane, caller, { orderBy: "sortOrder" }),

      createSkillHubCategoryV1(caller, _tenantId, _workspaceId, category) {
        if (hubCategories.list(plane, caller).some(({ name }) => isSameName(name, category.name))) {
          throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_CATEGORY_CONFLICT");
        }
        return hubCategories.create(plane, caller, "SkillHubCategoryCreated", category);
      },

      deleteSkillHubCategoryV1(caller, _tenantId, _workspaceId, id, tag) {
        if (hubListings.count(plane, caller, { where: { categoryId: id } }) > 0) {
          throw new ApiError(409, "KNOWLEDGE_SKILL_HUB_CATEGORY_IN_USE");
        }
        hubCategories.remove(plane, caller, { id, tag, eventType: "SkillHubCategoryDeleted" });
      },

      assignSkillHubCategoryV1(caller, _tenantId, _workspaceId, id, tag, { categoryId }) {
        hubCategories.get(plane, caller, categoryId);
        hubListings.update(plane, caller, { id, tag, eventType: "SkillHubCategoryAssigned" }, { categoryId });
      },
    };
  },
});
