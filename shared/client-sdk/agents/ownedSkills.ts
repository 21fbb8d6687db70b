/** A skill that belongs to one worker alone. */
export interface OwnedSkill {
  readonly id: string;
  readonly agentId: string;
  readonly name: string;
  readonly description: string;
  readonly version: number;
  readonly enabled: boolean;
  /** A linked skill shows its personal skill's files, which can't be edited here. */
  readonly source: "UPLOAD" | LibrarySource | "PERSONAL_LINK";
  readonly sourceSkillId?: string | undefined;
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
}
