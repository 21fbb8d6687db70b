import { isOneOf, isUuidShaped } from "../validation/values.ts";

const VISIBILITIES = ["WORKSPACE", "OWNER", "CUSTOM"] as const;
const MAX_ACTORS = 200;

export interface KnowledgeSourceAccess {
  readonly visibility: (typeof VISIBILITIES)[number];
  /** Not empty exactly when the visibility is "CUSTOM". */
  readonly actorIds: readonly string[];
}

/** Reads form data or query parameters. */
export function readKnowledgeSourceAccess(fields: {
  get(name: string): unknown;
  getAll(name: string): readonly unknown[];
}): KnowledgeSourceAccess {
  const visibility = fields.get("visibility") ?? "WORKSPACE";
  const actorIds = [...new Set(fields.getAll("actorId").map(String))];
  if (
    !isOneOf(visibility, VISIBILITIES) ||
    (visibility === "CUSTOM") !== actorIds.length > 0 ||
    actorIds.length > MAX_ACTORS ||
    !actorIds.every(isUuidShaped)
  ) {
    throw new Error("KNOWLEDGE_SOURCE_ACL_INVALID");
  }
  return { visibility, actorIds };
}
