/*
 * Decides which links a skill may be imported from and brings them into one form.
 * `validateSkillImportSource` parses the text and lets `skillImporterOf` judge its host; the
 * result is the normalized link or an error, for which `skillImportSourceErrorCode` gives the
 * code. Hub skills are named by an id instead, which `parseSkillHubSource` extracts.
 */
import { isUuid } from "../validation/values.ts";

export const SKILL_IMPORT_HOSTS = {
  clawHub: "clawhub.ai",
  directory: "skills.sh",
  github: "github.com",
  githubApi: "api.github.com",
  githubRaw: "raw.githubusercontent.com",
  mirrorApi: "data.jsdelivr.com",
  mirror: "cdn.jsdelivr.net",
} as const;

export const DIRECT_ZIP_SKILL_HOSTS: readonly string[] = [SKILL_IMPORT_HOSTS.mirror];

/** The placeholder of the import form. */
export const SKILL_IMPORT_EXAMPLE = "https://github.com/owner/repository";

export type SkillImporter = "clawHub" | "directory" | "github" | "githubRaw" | "archive";
type SourceError = "REQUIRED" | "EXAMPLE" | "UNSUPPORTED" | "INVALID" | "FORMAT";

export function skillImporterOf({ hostname, pathname }: URL): SkillImporter | undefined {
  const host = hostname.replace(/^www\./, "");
  if (DIRECT_ZIP_SKILL_HOSTS.includes(host)) return /\.zip$/i.test(pathname) ? "archive" : undefined;
  const sites = ["clawHub", "directory", "github", "githubRaw"] as const;
  return sites.find((site) => SKILL_IMPORT_HOSTS[site] === host);
}

export type SkillImportSource =
  | { readonly valid: true; readonly normalizedSource: string }
  | { readonly valid: false; readonly error: SourceError };

/** A link is always fetched over HTTPS: what it brings will be run. */
export function validateSkillImportSource(text: string): SkillImportSource {
  const source = text.trim();
  if (source === "") return { valid: false, error: "REQUIRED" };
  const url = URL.parse(source.includes("://") ? source.replace(/^http:/i, "https:") : `https://${source}`);
  if (url?.protocol !== "https:") return { valid: false, error: "INVALID" };
  // The parser drops the default port, so ":443" passes and ":8443" doesn't.
  if (url.username || url.password || url.port) return { valid: false, error: "FORMAT" };
  // Before the comparison, so that the example with a fragment still counts as the example.
  url.hash = "";
  if (url.href === SKILL_IMPORT_EXAMPLE) return { valid: false, error: "EXAMPLE" };
  return skillImporterOf(url)
    ? { valid: true, normalizedSource: url.href }
    : { valid: false, error: "UNSUPPORTED" };
}

export const skillImportSourceErrorCode = (error: SourceError): string => `SKILL_IMPORT_URL_${error}`;

export const SKILL_HUB_SOURCE_PREFIX = "skillhub:";

/** The id of the hub skill that a search result's `source`, or a bare id, names. */
export function parseSkillHubSource(source: string): string {
  // Lower case comes first, so the prefix is also found when written in capitals.
  const id = source.trim().toLowerCase().replace(SKILL_HUB_SOURCE_PREFIX, "");
  if (!isUuid(id)) throw new Error("SKILL_HUB_SOURCE_INVALID");
  return id;
}
