import type { WithEncodedFiles } from "@corvane/client-sdk/controlPlane/operation.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  SKILL_MANIFEST,
  type SkillFileInput,
  type SkillUploadFile,
} from "@corvane/client-sdk/skills/files.ts";
import type {
  SkillCleanupPage,
  SkillCleanupQuery,
  SkillCleanupResult,
  SkillCleanupSelection,
} from "@corvane/client-sdk/skills/pageModels.ts";
import type { SkillRecord } from "@corvane/client-sdk/skills/records.ts";
import type { SkillResource } from "@corvane/client-sdk/skills/resourceBundle.ts";
import type { SkillBundle } from "./bundles/bundle.ts";
import { sha256Hex } from "./bundles/resources.ts";
import type { SkillServiceScope } from "./scope.ts";

export type SkillVersion = Pick<SkillRecord, "id" | "version">;
export type ObservedSkill = SkillVersion &
  Pick<SkillRecord, "layer" | "ownerActorId" | "ownerWorkerId" | "name" | "enabled">;
export type DisableSkills = (
  skills: readonly SkillVersion[],
) => Promise<{ readonly disabledIds: readonly string[] }>;

/** When each of the user's enabled personal skills was first seen and last used on this computer. */
export interface SkillActivity {
  /** Never fails: a disk error costs only the cleanup. */
  observeCatalog(scope: WorkbenchOwnerScope, skills: readonly ObservedSkill[]): void;
  observe(scope: WorkbenchOwnerScope, skills: readonly ObservedSkill[]): void;
  /** Nothing until the scope has been observed reliably. */
  catalogSize(scope: WorkbenchOwnerScope): number | undefined;
  /** Records a use, and keeps a cleanup from running at the same time. */
  run<Result extends { readonly name: string }>(
    scope: WorkbenchOwnerScope,
    skill: SkillVersion,
    action: () => Promise<Result>,
  ): Promise<Result>;
  page(scope: WorkbenchOwnerScope, query: SkillCleanupQuery, enabledCount: number): SkillCleanupPage;
  close(
    scope: WorkbenchOwnerScope,
    request: SkillCleanupSelection,
    disable: DisableSkills,
  ): Promise<SkillCleanupResult>;
}

export type PreparedSkillBundle = WithEncodedFiles<SkillBundle>;

/** Unpacks what is imported and packs what is exported, without holding up the event loop. */
export interface SkillBundles {
  fromUpload(
    files: readonly SkillUploadFile[],
  ): Promise<PreparedSkillBundle & { readonly source: string; readonly leftOut: readonly string[] }>;
  fromArchive(archive: Uint8Array, fallbackName: string): Promise<PreparedSkillBundle>;
  /** For a skill that belongs to an agent or a digital employee. */
  fromOwnedUpload(files: readonly SkillFileInput[]): Promise<WithEncodedFiles<{ files: SkillFileInput[] }>>;
  /** Parses a list of files, or a skill with its `files`. In a large one, `decoded` replaces the contents. */
  readonly parseJson: (body: Blob) => Promise<unknown>;
  toArchive(files: readonly { readonly name: string; readonly content: Uint8Array }[]): Promise<Blob>;
}

export interface SkillDirectory {
  readonly rootPath: string;
  readonly workDirectory: string;
  readonly manifestSha256: string;
  readonly files: readonly (Omit<SkillResource, "bytes"> & { readonly executable: boolean })[];
}

/** Copies of skills on disk. A scope is one agent session's, and goes with it. */
export interface SkillMaterializations {
  /** Read-only, and written once for each scope and version. */
  personal(
    scopeId: string,
    skill: SkillVersion,
    load: () => Promise<readonly SkillResource[]>,
  ): Promise<SkillDirectory>;
  /** Rewritten each time. */
  connected(scopeId: string, id: string, files: readonly SkillResource[]): Promise<SkillDirectory>;
  release(scopeId: string): Promise<void>;
}

/** A managed connector's skill, which sessions get as a personal skill of version 1. */
export interface LocalConnectedSkill {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  /** The text of its manifest. */
  readonly content: string;
  readonly files?: readonly Pick<SkillResource, "path" | "bytes" | "mediaType">[] | undefined;
}

export const CONNECTED_SKILL_VERSION = 1;

export type ConnectedSkills = (scope: SkillServiceScope) => Promise<readonly LocalConnectedSkill[]>;

export const connectedSkillFiles = ({ content, files = [] }: LocalConnectedSkill): SkillResource[] =>
  [
    { path: SKILL_MANIFEST, bytes: Buffer.from(content), mediaType: "text/markdown" },
    ...files.filter(({ path }) => path !== SKILL_MANIFEST),
  ].map((file) => ({ ...file, sha256: sha256Hex(file.bytes), size: file.bytes.length }));

/** Resolves to false when the user cancels. */
export interface SkillSavePort {
  save(filename: string, content: Response): Promise<boolean>;
}
