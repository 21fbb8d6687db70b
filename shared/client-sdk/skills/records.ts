import type { DecodedContent, SkillFileInput } from "./files.ts";

/** Skills as the control plane returns them. */

export const WRITABLE_SKILL_LAYERS = ["PERSONAL", "WORKSPACE"] as const;
export type WritableSkillLayer = (typeof WRITABLE_SKILL_LAYERS)[number];
export type SkillLayer = WritableSkillLayer | "BUILTIN";

/** What an import does when the name is taken. */
export const SKILL_RESOLUTIONS = ["FAIL", "REPLACE", "RENAME", "SKIP"] as const;
export type SkillResolution = (typeof SKILL_RESOLUTIONS)[number];

export const MAX_SKILL_AVATAR_LENGTH = 180_000;
export const MAX_SKILL_READ_CHARS = 200_000;
export const MAX_CATEGORY_NAME_LENGTH = 80;
export const MAX_CATEGORY_SORT_ORDER = 10_000;

export const isSkillAvatar = (value: unknown): value is string =>
  typeof value === "string" &&
  value.length <= MAX_SKILL_AVATAR_LENGTH &&
  /^data:image\/(?:png|jpeg|webp);base64,/.test(value);

export interface SkillRecord {
  readonly id: string;
  readonly layer: SkillLayer;
  readonly ownerActorId: string;
  /** Set for the private skill of an agent or digital employee. */
  readonly ownerWorkerId?: string | undefined;
  readonly name: string;
  readonly description: string;
  readonly enabled: boolean;
  readonly avatarDataUrl?: string | undefined;
  /** The skill that this one was copied from, and the version that it had then. */
  readonly sourceSkillId?: string | undefined;
  readonly sourceVersion?: number | undefined;
  /** The recording that it was made from. */
  readonly recordingId?: string | undefined;
  readonly version: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface CatalogSkillRecord extends SkillRecord {
  /** How many members and agents have a copy. */
  readonly usageCount: number;
}

export interface SkillFileRecord extends SkillFileInput {
  readonly decoded?: DecodedContent;
  readonly sha256: string;
  readonly size: number;
  readonly skillVersion: number;
  readonly approved: boolean;
}

export type SkillChange =
  | "CREATED"
  | "UPDATED"
  | "REPLACED"
  | "FILE_SAVED"
  | "FILE_DELETED"
  | "ENABLED"
  | "DISABLED";

export interface SkillRevisionRecord {
  readonly version: number;
  readonly change: SkillChange;
  readonly path?: string | undefined;
  readonly changedBy: string;
  readonly changedAt: string;
}

/** Counts and offsets are in UTF-16 code units. */
export interface SkillTextWindow {
  readonly content: string;
  readonly offset: number;
  readonly returnedChars: number;
  readonly totalChars: number;
  readonly hasMore: boolean;
  readonly nextOffset?: number | undefined;
}

export interface SkillTextChunk extends SkillTextWindow {
  readonly path: string;
  readonly skillVersion: number;
  readonly mediaType: string;
  readonly sha256: string;
  /** The paths of all files of the skill. Older servers don't name them. */
  readonly files?: readonly string[] | undefined;
}

/** A workspace skill as the hub lists it to one member. It has its skill's id and version. */
export interface SkillHubEntry {
  readonly id: string;
  readonly ownerActorId: string;
  readonly name: string;
  readonly runtimeName?: string | undefined;
  readonly description: string;
  readonly enabled: boolean;
  readonly version: number;
  readonly updatedAt: string;
  readonly avatarDataUrl?: string | undefined;
  readonly status: "PUBLISHED" | "DISABLED";
  /** The version of the listing, which a new category changes. */
  readonly controlVersion: number;
  readonly categoryId?: string | undefined;
  readonly categoryName?: string | undefined;
  readonly addedByCurrentUser: boolean;
  readonly personalSkillId?: string | undefined;
  readonly installedMarketVersion?: number | undefined;
  readonly updateAvailable: boolean;
}

/** Without a layer, that of the skill to focus, or the personal one. */
export interface SkillDirectoryQuery {
  readonly layer?: WritableSkillLayer | undefined;
  /** Every word occurs in the name or the description. */
  readonly query?: string | undefined;
  readonly categoryId?: string | undefined;
  /** From 1. One past the end gives the last page. */
  readonly page?: number | undefined;
  readonly pageSize?: number | undefined;
  /** Without a page: the one that shows this skill. */
  readonly focusId?: string | undefined;
}

/** A page of a layer, newest first. */
export interface SkillDirectoryPage {
  readonly layer: WritableSkillLayer;
  /** The personal skills of the page; none for the workspace's. */
  readonly personal: readonly SkillRecord[];
  /** The workspace's skills of the page, or those that the personal ones are copies of. */
  readonly hub: readonly SkillHubEntry[];
  readonly page: number;
  readonly total: number;
  /** Of all that the caller sees, whatever the query. */
  readonly counts: Readonly<Record<WritableSkillLayer, number>>;
  /** Whether the caller has copies of the hub's skills. */
  readonly hasCopies: boolean;
}

export interface SkillHubCategory {
  readonly id: string;
  readonly name: string;
  readonly sortOrder: number;
  readonly enabled: boolean;
  readonly version: number;
}

/** A skill in a folder of a runner device. */
export interface RuntimeLocalSkill {
  readonly key: string;
  readonly name: string;
  readonly description: string;
  readonly sourcePath: string;
}
