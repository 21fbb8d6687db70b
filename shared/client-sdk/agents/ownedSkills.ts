import type { DecodedContent } from "../skills/files.ts";

/** A skill that belongs to one worker alone. */
export interface OwnedSkill {
  readonly id: string;
  readonly agentId: string;
  readonly name: string;
  readonly description: string;
  readonly version: number;
  readonly enabled: boolean;
  /** A skill from a library is a copy, which later edits of the original leave alone. */
  readonly source: "UPLOAD" | "LIBRARY";
  readonly sourceSkillId?: string | undefined;
  readonly avatarDataUrl?: string | undefined;
  readonly fileCount: number;
  readonly totalBytes: number;
  readonly updatedAt: string;
}

export const LIBRARY_SOURCES = ["PERSONAL", "SKILLHUB"] as const;
export type LibrarySource = (typeof LIBRARY_SOURCES)[number];

export interface OwnedSkillUploadFile {
  readonly path: string;
  readonly mediaType: string;
  /** Base64. */
  readonly content: string;
}

export interface OwnedSkillFile extends OwnedSkillUploadFile {
  readonly decoded?: DecodedContent;
  readonly sha256: string;
  readonly skillVersion: number;
}

export interface OwnedSkillDetail extends OwnedSkill {
  readonly files: readonly OwnedSkillFile[];
}

export interface SkillSelectionQuery {
  readonly source?: LibrarySource;
  readonly query?: string;
  readonly page?: number;
  readonly pageSize?: number;
}

/** A library skill that can be given to a worker. */
export interface SelectableSkill {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly version: number;
  readonly source: LibrarySource;
  readonly avatarDataUrl?: string | undefined;
}
