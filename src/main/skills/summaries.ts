/*
 * Works out what a viewer sees of skills and the people behind them: the actions a role and
 * ownership allow, page-ready copies of records, and readable names for actor ids.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { SkillAction, SkillSummary } from "@corvane/client-sdk/skills/pageModels.ts";
import type { SkillHubCategory, SkillRecord } from "@corvane/client-sdk/skills/records.ts";
import type { SkillServiceScope } from "./scope.ts";

type Viewer = Pick<SkillServiceScope, "role" | "actorId">;

export const isHubManager = ({ role }: Viewer): boolean => role === "OWNER" || role === "ADMIN";

/**
 * The layer is decided before the role, so even an OWNER gets just READ on another person's
 * PERSONAL skill. For their own PERSONAL skill, a MEMBER gets READ, UPDATE and DELETE, an ADMIN
 * also PUBLISH, and a VIEWER only READ.
 */
export function skillAllowedActions(
  viewer: Viewer,
  { layer, ownerActorId }: Pick<SkillRecord, "layer" | "ownerActorId">,
): SkillAction[] {
  if (layer === "BUILTIN") return ["READ", "EXECUTE"];
  const isOwn = ownerActorId === viewer.actorId;
  if (layer === "PERSONAL" && !isOwn) return ["READ"];
  const mayChange = isHubManager(viewer) || (layer !== "WORKSPACE" && viewer.role === "MEMBER" && isOwn);
  if (!mayChange) return ["READ"];
  const mayPublish = layer === "PERSONAL" && isHubManager(viewer);
  return ["READ", "UPDATE", "DELETE", ...(mayPublish ? (["PUBLISH"] as const) : [])];
}

export const skillSummary = (viewer: Viewer, skill: Omit<SkillRecord, "createdAt">): SkillSummary => ({
  ...skill,
  layer: skill.layer === "PERSONAL" ? "personal" : skill.layer === "BUILTIN" ? "builtin" : "workspace",
  usageCount: 0,
  unapprovedFileCount: 0,
  allowedActions: skillAllowedActions(viewer, skill),
});

/**
 * The rest pattern removes both fields at run time; a type cast alone would leave them in the
 * object.
 */
export const pageCategory = ({
  updatedAt: _updatedAt,
  isUsed: _isUsed,
  ...category
}: SkillHubCategory & { updatedAt: string; isUsed?: boolean }): SkillHubCategory => category;

export const shortActorId = (actorId: string): string => actorId.slice(0, 8);

/** Names an actor; by the start of the id when the members can't be read or don't include them. */
export async function loadMemberNames(
  client: ControlPlaneClient,
  { workspaceId, bearer }: SkillServiceScope,
) {
  const members = await client.listWorkspaceMembersV1(workspaceId, bearer).catch(() => []);
  // A display name that is missing or blank also falls back to the first eight characters of the
  // id.
  const names = new Map(members.map(({ actorId, displayName }) => [actorId, displayName]));
  return (actorId: string): string => names.get(actorId)?.trim() || shortActorId(actorId);
}
