import * as z from "zod/mini";
import { count } from "../validation/schemas.ts";

/** Of each library, the first by name. */
export const MAX_LISTED_SKILLS = 100;

/** The skill requests that an agent runtime sends to its host, and their results. */

export const CORVANE_SEARCH_SKILL_HUB_METHOD = "corvane/session/search_skill_hub";
export const CORVANE_PREVIEW_SKILL_METHOD = "corvane/session/preview_skill";
export const CORVANE_INSTALL_PERSONAL_SKILL_METHOD = "corvane/session/install_personal_skill";
export const CORVANE_APPROVE_PERSONAL_SKILL_METHOD = "corvane/session/approve_personal_skill";
export const CORVANE_LIST_PERSONAL_SKILLS_METHOD = "corvane/session/list_personal_skills";
export const CORVANE_READ_PERSONAL_SKILL_METHOD = "corvane/session/read_personal_skill";
export const CORVANE_LIST_WORKSPACE_SKILLS_METHOD = "corvane/session/list_workspace_skills";
export const CORVANE_READ_WORKSPACE_SKILL_METHOD = "corvane/session/read_workspace_skill";
export const CORVANE_READ_ASSIGNED_SKILL_METHOD = "corvane/session/read_assigned_skill";
export const CORVANE_MATERIALIZE_PERSONAL_SKILL_METHOD = "corvane/session/materialize_personal_skill";
export const CORVANE_UNINSTALL_PERSONAL_SKILL_METHOD = "corvane/session/uninstall_personal_skill";
export const CORVANE_SET_PERSONAL_SKILL_ENABLED_METHOD = "corvane/session/set_personal_skill_enabled";

export const workbenchSkillSummarySchema = z.lazy(() =>
  z.object({
    id: z.string(),
    layer: z.enum(["personal", "workspace"]),
    name: z.string(),
    description: z.string(),
    version: count,
    enabled: z.optional(z.boolean()),
    /** The workspace's skill that a personal one was copied from. */
    sourceMarketSkillId: z.optional(z.string()),
    /** That skill's name, if it has changed since. */
    newerSource: z.optional(z.string()),
  }),
);

export type WorkbenchSkillSummary = z.infer<typeof workbenchSkillSummarySchema>;

export const workbenchSkillChunkSchema = z.lazy(() =>
  z.object({
    id: z.string(),
    layer: z.enum(["personal", "workspace", "assigned"]),
    name: z.string(),
    version: count,
    resource: z.string(),
    content: z.string(),
    offset: count,
    returnedChars: count,
    totalChars: count,
    hasMore: z.boolean(),
    nextOffset: z.optional(count),
    /** The paths of all files of the skill. */
    files: z.optional(z.array(z.string())),
    localSkillDirectory: z.optional(z.string()),
    cloudSkillDirectory: z.optional(z.string()),
    runtimePreparation: z.optional(z.string()),
  }),
);

export type WorkbenchSkillResourceChunk = z.infer<typeof workbenchSkillChunkSchema>;

/** The text of each file, or its size if that can't be shown. */
const contentsSchema = z.lazy(() => z.record(z.string(), z.union([z.string(), count])));
export type SkillContents = z.infer<typeof contentsSchema>;

/** All of a skill that may be installed. The installation names the `preview`, and takes exactly that. */
export const workbenchSkillPreviewSchema = z.lazy(() =>
  z.object({
    preview: z.string(),
    name: z.string(),
    contents: contentsSchema,
    /** Files that may hold keys, and won't be installed. */
    leftOut: z.optional(z.array(z.string())),
  }),
);

export const workbenchHubSkillSchema = z.lazy(() =>
  z.object({ source: z.string(), name: z.string(), description: z.string(), installed: z.boolean() }),
);

export type WorkbenchHubSkill = z.infer<typeof workbenchHubSkillSchema>;
