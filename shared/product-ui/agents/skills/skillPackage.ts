/*
 * Turns chosen files into a skill package and sends it to the API. Selections are merged first,
 * then the manifest text is found and searched for a name and description to suggest, and on
 * submit the files are serialized for upload. The two sending functions choose the API call by the
 * owner's workerKind. No state is kept between calls.
 */
import type { OwnedSkillUploadFile, SelectableSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import {
  isSkillManifestPath,
  importMediaType,
  isZipName,
  normalizeStandaloneSkillMarkdown,
  skillFileName,
  skillUploadFallbackName,
} from "@corvane/client-sdk/skills/files.ts";
import {
  MAX_SKILL_DESCRIPTION_LENGTH,
  MAX_SKILL_NAME_LENGTH,
  readSkillManifest,
  splitSkillFrontMatter,
} from "@corvane/client-sdk/skills/manifest.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { serializeSkillUploadFiles, uploadPathOf } from "../../skills/upload/serialize.ts";
import type { AgentsApi } from "../api.ts";

const MAX_MANIFEST_BYTES = 1024 * 1024;

export interface SkillPackage {
  readonly name: string;
  readonly description: string;
  readonly files: readonly OwnedSkillUploadFile[];
}

type Owner = Pick<Agent, "id" | "workerKind">;

/**
 * The chosen method is called detached from api, so it must not rely on this. The same holds for
 * addLibrarySkill.
 */
export const uploadSkill = (
  api: AgentsApi,
  { id, workerKind }: Owner,
  { name, description, files }: SkillPackage,
) =>
  (workerKind === "AGENT" ? api.uploadOwnedSkill : api.uploadDigitalEmployeeSkill)(
    id,
    name,
    description,
    files,
  );

export const addLibrarySkill = (api: AgentsApi, { id, workerKind }: Owner, skill: SelectableSkill) =>
  (workerKind === "AGENT" ? api.importAgentLibrarySkill : api.addPersonalSkillToDigitalEmployee)(
    id,
    skill.id,
    skill.version,
    skill.source,
  );

/**
 * An archive keeps the media type it was serialized with; for other files importMediaType settles
 * it from path and type.
 */
export const serializePackage = async (files: readonly File[]): Promise<OwnedSkillUploadFile[]> =>
  normalizeStandaloneSkillMarkdown(
    (await serializeSkillUploadFiles(files)).map(({ path, mediaType, content }) => ({
      path,
      content,
      mediaType: isZipName(path) ? mediaType : importMediaType(path, mediaType),
    })),
  );

const isLoose = (file: File) => !isZipName(file.name) && !uploadPathOf(file).includes("/");

/** Single files join a manifest that was chosen by itself. Anything else is another package. */
export function mergePackageFiles(current: readonly File[], added: readonly File[]) {
  const all = [...current, ...added];
  // The manifest may be in either selection. SKILL.md and then b.zip is a switch, as an archive
  // isn't loose. A first selection is never one, since current is empty.
  if (!all.every(isLoose) || !all.some(({ name }) => isSkillManifestPath(name)))
    return { files: added, isSwitched: current.length > 0, replaced: 0 };
  // A new file wins over an old one of the same name: SKILL.md and a.md, then a.md, keeps SKILL.md
  // and reports 2 - 1 = 1 replaced.
  const kept = current.filter((file) => !added.some(({ name }) => name === file.name));
  return { files: [...kept, ...added], isSwitched: false, replaced: current.length - kept.length };
}

/**
 * The shortest path wins, so SKILL.md comes before a/SKILL.md. Without a manifest the result is
 * undefined.
 */
const outermostManifest = <Entry>(entries: readonly Entry[], pathOf: (entry: Entry) => string) =>
  entries
    .filter((entry) => isSkillManifestPath(skillFileName(pathOf(entry))))
    .toSorted((one, other) => pathOf(one).length - pathOf(other).length)[0];

async function manifestText(files: readonly File[]): Promise<string | undefined> {
  const only = files.length === 1 ? files[0] : undefined;
  if (only && isZipName(only.name)) {
    const entry = outermostManifest(
      [...openZip(new Uint8Array(await only.arrayBuffer()))],
      ({ name }) => name,
    );
    return entry && decodeText(await entry.read(MAX_MANIFEST_BYTES));
  }
  // A lone Markdown file counts as the manifest whatever its name.
  const file = only && /\.(?:md|markdown)$/i.test(only.name) ? only : outermostManifest(files, uploadPathOf);
  // Slicing first keeps all but the first 1 MiB of a huge file out of memory.
  return file && decodeText(new Uint8Array(await file.slice(0, MAX_MANIFEST_BYTES).arrayBuffer()));
}

/** What the form suggests: the front matter, else the first heading and paragraph, else the package's name. */
export async function readSkillMetadata(files: readonly File[]) {
  // The host says what is wrong with an unreadable package.
  const text = (await manifestText(files).catch(() => ""))?.replace(/\r\n?/g, "\n");
  const { name, description } = readSkillManifest(text ?? "");
  const { body } = splitSkillFrontMatter(text ?? "");
  const fallbackName = skillUploadFallbackName(files.map(uploadPathOf)).replace(
    /\.(?:zip|md|markdown)$/i,
    "",
  );
  // A failed read still gives a text, so only a readable package without a manifest gets
  // manifestPresent false. For a body with the heading "# Totals" and then "Adds figures.", the
  // name is Totals and the description is the first line that starts with neither # nor white
  // space.
  return {
    manifestPresent: text !== undefined,
    name: (name || /^# +(.+)/m.exec(body)?.[1] || fallbackName).trim().slice(0, MAX_SKILL_NAME_LENGTH),
    description: (description || /^[^#\s].*/m.exec(body)?.[0] || "").slice(0, MAX_SKILL_DESCRIPTION_LENGTH),
  };
}
