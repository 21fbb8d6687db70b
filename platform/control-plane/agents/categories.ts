/*
 * Keeps a workspace's tree of agent categories: who sees a category, who may change it and where
 * it may stand. Reads test visibility first and then shape the record for the asking member.
 * Changes to an existing category share one path that checks sight, then ownership, and then runs
 * the specific checks in the update's callback, against the current record. Name clashes are
 * sought among all active siblings, including those the member can't see.
 */
import type { AgentCategory, AgentCategoryInput } from "@corvane/client-sdk/agents/workers.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { recordTable, type StoredRecord } from "../storage/records.ts";
import { ownsOrAdministers } from "./permissions.ts";
import type { Member } from "./services.ts";
import { foldText, VERSION_CONFLICT } from "./store.ts";

interface CategoryFields extends Omit<AgentCategoryInput, "parentId"> {
  readonly parentId: string | null;
  readonly ownerId: string;
  readonly lifecycle: AgentCategory["lifecycle"];
}

type Category = StoredRecord<CategoryFields>;

const refusal = (reason: string, status = 409) => new ApiError(status, `RUDUZOROR_CATEGORY_${reason}`);

export const categories = recordTable<CategoryFields>({
  name: "agent_categories",
  aggregateType: "agent_category",
  notFoundCode: "RUDUZOROR_CATEGORY_NOT_FOUND",
  conflictCode: VERSION_CONFLICT,
});

/**
 * Any one of the three is enough. workerViewerIds plays no part here and is only passed on in the
 * view.
 */
const isVisibleTo = (member: Member, { visibility, memberViewerIds, ownerId }: Category) =>
  visibility === "WORKSPACE" ||
  memberViewerIds.includes(member.actorId) ||
  ownsOrAdministers(member, ownerId);

function viewOf(member: Member, category: Category): AgentCategory {
  const { id, version, name, parentId, visibility, memberViewerIds, workerViewerIds, lifecycle } = category;
  const canManage = ownsOrAdministers(member, category.ownerId);
  const fields = { id, version, name, visibility, memberViewerIds, workerViewerIds, lifecycle, canManage };
  return { ...fields, parentId: parentId ?? undefined };
}

export const listCategories = (plane: ControlPlane, member: Member): AgentCategory[] =>
  categories
    .list(plane, member)
    .filter((category) => isVisibleTo(member, category))
    .map((category) => viewOf(member, category));

/**
 * Returns the id itself first and then everything below it, depth first: A with children B and C,
 * and D under B, gives A, B, D, C. No lifecycle is asked for, and an id without children gives
 * just itself. The walk keeps no record of where it has been, so it ends only if the parent links
 * form a tree.
 */
export function categoryAndDescendants(plane: ControlPlane, member: Member, id: string): string[] {
  const children = Map.groupBy(categories.list(plane, member), ({ parentId }) => parentId);
  const walk = (parentId: string): string[] => [
    parentId,
    ...(children.get(parentId) ?? []).flatMap((child) => walk(child.id)),
  ];
  return walk(id.toLowerCase());
}

function requireVisible(plane: ControlPlane, member: Member, id: string): Category {
  const category = categories.get(plane, member, id.toLowerCase());
  // Uses the same code as the table's own missing record, so the code doesn't reveal that a hidden
  // category exists.
  if (!isVisibleTo(member, category)) throw refusal("NOT_FOUND", 404);
  return category;
}

export function requireAssignableCategory(plane: ControlPlane, member: Member, id: string): void {
  if (requireVisible(plane, member, id).lifecycle === "ARCHIVED") throw refusal("ARCHIVED");
}

function requireFreePlace(
  plane: ControlPlane,
  member: Member,
  { id, name, parentId }: Pick<Category, "name" | "parentId"> & { readonly id?: string },
): void {
  if (parentId !== null) {
    if (requireVisible(plane, member, parentId).lifecycle === "ARCHIVED") throw refusal("PARENT_ARCHIVED");
    // A category being created has no id and nothing below it, so it skips this. The list holds
    // the category itself too, which also refuses making it its own parent.
    if (id !== undefined && categoryAndDescendants(plane, member, id).includes(parentId))
      throw refusal("CYCLE");
  }
  // Archived siblings don't hold on to their names, which is why a restore has to pass here again.
  const siblings = categories.list(plane, member, { where: { parentId, lifecycle: "ACTIVE" } });
  // Leaving out the own id lets an update keep its name.
  if (siblings.some((each) => each.id !== id && foldText(each.name) === foldText(name))) {
    throw refusal("NAME_CONFLICT");
  }
}

export function categoryWrites(plane: ControlPlane) {
  function change(
    member: Member,
    id: string,
    tag: string,
    eventType: string,
    fieldsOf: (current: Category) => Partial<CategoryFields>,
  ): AgentCategory {
    const category = requireVisible(plane, member, id);
    // Comes after the visibility check, so a 403 goes only to those who can see the category.
    if (!ownsOrAdministers(member, category.ownerId)) throw refusal("ACCESS_DENIED", 403);
    return viewOf(member, categories.update(plane, member, { id: category.id, tag, eventType }, fieldsOf));
  }

  return {
    create(member: Member, input: AgentCategoryInput): AgentCategory {
      const fields = { ...input, parentId: input.parentId ?? null, ownerId: member.actorId };
      requireFreePlace(plane, member, fields);
      return viewOf(
        member,
        categories.create(plane, member, "CategoryCreated", { ...fields, lifecycle: "ACTIVE" }),
      );
    },

    update: (member: Member, id: string, tag: string, input: AgentCategoryInput) =>
      change(member, id, tag, "CategoryUpdated", (current) => {
        // A missing parentId means the top level, not "unchanged", so an update without one moves
        // the category there.
        const fields = { ...input, parentId: input.parentId ?? null };
        requireFreePlace(plane, member, { ...fields, id: current.id });
        return fields;
      }),

    archive: (member: Member, id: string, tag: string) =>
      change(member, id, tag, "CategoryArchived", (current) => {
        // Archived children don't block this, only active ones.
        const where = { parentId: current.id, lifecycle: "ACTIVE" };
        if (categories.count(plane, member, { where }) > 0) throw refusal("HAS_CHILDREN");
        const isInUse = plane.sql.get`SELECT 1 FROM worker_tallies
          WHERE workspace_id = ${member.workspaceId} AND category_id = ${current.id} AND lifecycle = 'ACTIVE'`;
        if (isInUse) throw refusal("IN_USE");
        return { lifecycle: "ARCHIVED" };
      }),

    restore: (member: Member, id: string, tag: string) =>
      change(member, id, tag, "CategoryRestored", (current) => {
        // While this category was archived its parent may have been archived as well, or an active
        // sibling may have taken its name.
        requireFreePlace(plane, member, current);
        return { lifecycle: "ACTIVE" };
      }),
  };
}
