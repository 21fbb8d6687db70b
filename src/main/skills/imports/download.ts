/*
 * Turns a link into a prepared skill bundle by choosing an importer from the parsed address and
 * handing it the shared remote. ZIP links are downloaded here, while the other kinds go to
 * importers that fetch single files through the remote. Whatever importer runs, its failures pass
 * through one handler, which gives timeouts and lost connections their own codes and lets other
 * errors through unchanged.
 */
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import { SKILL_UPLOAD_MAX_ZIP_BYTES } from "@corvane/client-sdk/skills/files.ts";
import {
  DIRECT_ZIP_SKILL_HOSTS,
  skillImporterOf,
  type SkillImporter,
} from "@corvane/client-sdk/skills/importSources.ts";
import { ZIP_TOO_LARGE } from "../bundles/archive.ts";
import type { PreparedSkillBundle, SkillBundles } from "../ports.ts";
import { downloadClawHubSkill } from "./clawHub.ts";
import { bundleFromSingleFile, downloadGitHubSkill, downloadSkillsShSkill } from "./github.ts";
import {
  discard,
  pathSegments,
  REMOTE_TIMEOUT_MS,
  requireSuccess,
  USER_AGENT,
  validateImportUrl,
  type Remote,
} from "./remote.ts";

/**
 * Parameters may follow the type: "application/zip; x=1" passes, "application/zipper" doesn't.
 */
const ZIP_TYPE = /^\s*application\/(?:zip|x-zip-compressed|octet-stream)\s*(?:;|$)/i;

const lastSegment = (url: URL) => pathSegments(url).at(-1) ?? "";

async function downloadDirectZipSkill(
  { fetchImpl }: Remote,
  url: URL,
  bundles: SkillBundles,
): Promise<PreparedSkillBundle> {
  // Uses the bare fetch because the remote's own reader stops at 1 MiB. No token is added, and a
  // redirect makes the request fail instead of leading to a host that wasn't checked.
  const response = await fetchImpl(validateImportUrl(url.href, DIRECT_ZIP_SKILL_HOSTS).href, {
    headers: { Accept: "application/zip,application/octet-stream;q=0.8", "User-Agent": USER_AGENT },
    redirect: "error",
    signal: AbortSignal.timeout(REMOTE_TIMEOUT_MS),
  });
  requireSuccess(response);
  if (!ZIP_TYPE.test(response.headers.get("content-type") ?? "")) {
    discard(response);
    throw new Error("DESKTOP_SKILL_REMOTE_ZIP_MEDIA_INVALID");
  }
  const archive = await readResponseLimited(response, SKILL_UPLOAD_MAX_ZIP_BYTES, ZIP_TOO_LARGE);
  return bundles.fromArchive(archive, lastSegment(url));
}

const IMPORTERS: Readonly<Record<SkillImporter, typeof downloadDirectZipSkill>> = {
  archive: downloadDirectZipSkill,
  clawHub: downloadClawHubSkill,
  directory: downloadSkillsShSkill,
  github: downloadGitHubSkill,
  // One raw file becomes the whole bundle, with the file's name in the address as the fallback
  // name.
  githubRaw: (remote, url) => bundleFromSingleFile(remote, url.href, lastSegment(url)),
};

export async function downloadSkillBundle(
  remote: Remote,
  link: string,
  bundles: SkillBundles,
): Promise<PreparedSkillBundle> {
  const url = new URL(link);
  const importer = skillImporterOf(url);
  if (!importer) throw new Error("DESKTOP_SKILL_URL_HOST_DENIED");
  return IMPORTERS[importer](remote, url, bundles).catch((cause: unknown) => {
    // The timeout signal may fire during the request or while the body is read; both reach this
    // point.
    const name = failureField(cause, "name");
    if (name === "AbortError" || name === "TimeoutError")
      throw new Error("DESKTOP_SKILL_DOWNLOAD_TIMEOUT", { cause });
    // How `fetch` reports a lost connection; pages would take its text for the control plane's.
    throw cause instanceof TypeError ? new Error("DESKTOP_SKILL_DOWNLOAD_FAILED", { cause }) : cause;
  });
}
