/*
 * Fetches a skill from the ClawHub service and turns it into a bundle for import. It reads the
 * skill's details, then the file list of its latest version, then each file in turn, and throws on
 * the first problem without returning a partial bundle.
 */
import { SKILL_IMPORT_HOSTS } from "@corvane/client-sdk/skills/importSources.ts";
import { MAX_SKILL_DESCRIPTION_LENGTH } from "@corvane/client-sdk/skills/manifest.ts";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import {
  bundleFile,
  cleanSkillName,
  completeBundle,
  safeImportPath,
  type SkillBundle,
} from "../bundles/bundle.ts";
import { pathSegments, type Remote } from "./remote.ts";

const MAX_FILES = 128;
/**
 * 8 MiB for all the files together.
 */
const MAX_TOTAL_BYTES = 8_388_608;

export async function downloadClawHubSkill(remote: Remote, url: URL): Promise<SkillBundle> {
  const slug = pathSegments(url).at(-1);
  if (!slug) throw new Error("DESKTOP_SKILL_CLAWHUB_SLUG_MISSING");
  const skillUrl = `https://${SKILL_IMPORT_HOSTS.clawHub}/api/v1/skills/${encodeURIComponent(slug)}`;
  const detail = await remote.fetchJson(skillUrl);
  const latest = valueAt(detail, "latestVersion");
  // The first string wins: the latest tag, then latestVersion itself, then the version inside it.
  // This covers replies where latestVersion is an object as well as a plain string.
  const version = [valueAt(detail, "skill", "tags", "latest"), latest, valueAt(latest, "version")].find(
    isString,
  );
  if (!version) throw new Error("DESKTOP_SKILL_CLAWHUB_VERSION_MISSING");

  const encodedVersion = encodeURIComponent(version);
  const listed = valueAt(
    await remote.fetchJson(`${skillUrl}/versions/${encodedVersion}`),
    "version",
    "files",
  );
  if (!Array.isArray(listed) || listed.length < 1 || listed.length > MAX_FILES) {
    throw new Error("DESKTOP_SKILL_REMOTE_FILE_COUNT_INVALID");
  }
  const files = [];
  let total = 0;
  for (const entry of listed) {
    const given = valueAt(entry, "path");
    const path = safeImportPath(isString(given) ? given : "");
    const bytes = await remote.fetchLimited(
      `${skillUrl}/file?path=${encodeURIComponent(path)}&version=${encodedVersion}`,
    );
    total += bytes.length;
    // Checked after each file, so the loop stops at the one that passes the limit and doesn't
    // fetch the rest.
    if (total > MAX_TOTAL_BYTES) throw new Error("DESKTOP_SKILL_REMOTE_BUNDLE_TOO_LARGE");
    files.push(bundleFile(path, bytes));
  }

  const bundle = completeBundle(files, slug);
  const displayName = valueAt(detail, "skill", "displayName");
  const summary = valueAt(detail, "skill", "summary");
  // The service's own name and summary take precedence. A summary that is missing or blank gives
  // way to the bundle's description.
  return {
    name: isString(displayName) ? cleanSkillName(displayName) : bundle.name,
    description:
      (isString(summary) && summary.trim().slice(0, MAX_SKILL_DESCRIPTION_LENGTH)) || bundle.description,
    files,
  };
}
