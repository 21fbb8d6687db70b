/*
 * Serves file previews and saves single files or whole skills as downloads. A whole skill is read
 * inside saveExport, which packs the files into a zip archive and passes it to the save port.
 * Stored skills pass through exportOf on the way, which checks the version and the bundle;
 * connected skills bring their own files. The office frames are the state shared between calls:
 * loadFilePreview admits an address, and isOfficeFrameUrl later answers from the same object.
 */
import {
  isOfficePreview,
  parseFilePreviewGrant,
  readDocumentPreview,
} from "@corvane/client-sdk/files/previewGrant.ts";
import { isSkillManifestPath, skillFileName } from "@corvane/client-sdk/skills/files.ts";
import { toSkillName, withSkillTexts } from "@corvane/client-sdk/skills/manifest.ts";
import type { SkillRecord } from "@corvane/client-sdk/skills/records.ts";
import type { SkillResource } from "@corvane/client-sdk/skills/resourceBundle.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import { DesktopDocumentOfficeFrames } from "../documents/officeFrames.ts";
import { blobInParts } from "../files/blobInParts.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import { safeImportPath } from "./bundles/bundle.ts";
import { readSkillResources } from "./bundles/resources.ts";
import {
  CONNECTED_SKILL_VERSION,
  connectedSkillFiles,
  type ConnectedSkills,
  type SkillBundles,
  type SkillSavePort,
} from "./ports.ts";
import { requireSkillIds, skillTag, type SkillServiceContext, type SkillServiceScope } from "./scope.ts";

/**
 * One code for stored and connected skills, so callers can treat a version mismatch alike in both.
 */
const VERSION_CHANGED = "SKILL_DOWNLOAD_VERSION_CHANGED";

export interface SkillDownloadPorts {
  readonly identity: Pick<DesktopAuthService, "readWithAccessToken">;
  readonly bundles: SkillBundles;
  readonly baseUrl: string;
  readonly fetchImpl: typeof fetch;
  readonly connectedSkills: ConnectedSkills;
  /**
   * May be missing. Previews work without it, while downloads throw.
   */
  readonly savePort?: SkillSavePort | undefined;
}

interface SkillExport {
  readonly name: string;
  readonly files: readonly SkillResource[];
}

/**
 * Turns a stored skill into an export. The version is compared before the files are decoded, so a
 * skill changed since the caller saw it is refused: asked for 4 and given 5, it throws. The
 * manifest is then rewritten with the record's current name, and the other files pass through
 * untouched.
 */
function exportOf({ name, version }: SkillRecord, files: unknown, expectedVersion: number): SkillExport {
  if (version !== expectedVersion) throw new Error(VERSION_CHANGED);
  const resources = readSkillResources(files, { expectedVersion, errorPrefix: "SKILL_DOWNLOAD" });
  // A skill that was renamed elsewhere must be recognised when its export is uploaded.
  const renamed = (file: SkillResource) =>
    isSkillManifestPath(file.path)
      ? { ...file, bytes: Buffer.from(withSkillTexts(decodeText(file.bytes), { name })) }
      : file;
  return { name, files: resources.map(renamed) };
}

/** Previews of a skill's files, and saving one of them or the whole skill. */
export function skillDownloads({ client, scope: scopeOf }: SkillServiceContext, ports: SkillDownloadPorts) {
  const { savePort, bundles } = ports;
  const { parseJson } = bundles;
  // Must be one instance for both methods below, or a frame admitted by a preview wouldn't be
  // recognised afterwards.
  const officeFrames = new DesktopDocumentOfficeFrames();

  async function saveExport(workspaceId: string, read: (scope: SkillServiceScope) => Promise<SkillExport>) {
    // Checked first, so nothing is fetched when there is nowhere to save it.
    if (!savePort) throw new Error("SKILL_DOWNLOAD_SAVE_UNAVAILABLE");
    // The scope is made from the token handed to the callback, so the reads belong inside it.
    // Packing and saving stay outside: if the callback runs again, nothing is saved twice.
    const { name, files } = await ports.identity.readWithAccessToken(async (bearer) =>
      read(await scopeOf(workspaceId, bearer)),
    );
    // Dots at either end are cut off, so the folder can be neither hidden nor a step upwards. If
    // toSkillName gives "..", nothing is left and "skill" is used.
    const folder = toSkillName(name).replace(/^\.+|\.+$/g, "") || "skill";
    const archive = await bundles.toArchive(
      files.map(({ path, bytes }) => ({ name: `${folder}/${path}`, content: bytes })),
    );
    return savePort.save(
      `${folder}.zip`,
      new Response(archive, { headers: { "Content-Type": "application/zip" } }),
    );
  }

  return {
    isOfficeFrameUrl: (url: string): boolean => officeFrames.allows(url),

    async loadFilePreview(workspaceId: string, skillId: string, path: string) {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      requireSkillIds(skillId);
      const state = parseFilePreviewGrant(
        await client.getSkillFilePreviewV1(tenantId, workspaceId, skillId, safeImportPath(path), bearer),
      );
      if (state.status !== "ready") throw new Error("DESKTOP_SKILL_FILE_PREVIEW_UNAVAILABLE");
      const preview = await readDocumentPreview(ports.baseUrl, state.grant, ports.fetchImpl);
      // The content of an office preview is an address to be framed. It has to be admitted before
      // it is returned, because isOfficeFrameUrl is asked about it later.
      if (
        isOfficePreview(preview) &&
        !(await officeFrames.admit(String(preview.content), undefined, ports.fetchImpl))
      ) {
        throw new Error("DESKTOP_SKILL_FILE_PREVIEW_URI_INVALID");
      }
      return { status: "ready" as const, ...preview };
    },

    async downloadFile(workspaceId: string, skillId: string, given: string): Promise<boolean> {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      requireSkillIds(skillId);
      // Normalised before the search, as the listed paths are compared with it exactly.
      const path = safeImportPath(given);
      const file = (
        await client.listSkillFilesV1(tenantId, workspaceId, skillId, bearer, { parseJson })
      ).find((each) => each.path === path);
      if (!file || !savePort) throw new Error("DESKTOP_SKILL_FILE_DOWNLOAD_UNAVAILABLE");
      const headers = { "Content-Type": "application/octet-stream" };
      // Bytes already decoded by parseJson are preferred; base64 is decoded only when they are
      // absent.
      return savePort.save(
        skillFileName(path),
        new Response(await blobInParts(file.decoded?.bytes ?? Buffer.from(file.content, "base64")), {
          headers,
        }),
      );
    },

    async downloadPersonal(workspaceId: string, skillId: string, version: number): Promise<boolean> {
      requireSkillIds(workspaceId);
      // The tag itself isn't used. The call stands here for its check of the id and version, ahead
      // of any reading.
      skillTag(skillId, version);
      return saveExport(workspaceId, async (scope) => {
        // Connected skills are looked up first and have one fixed version. They skip exportOf, so
        // their manifest isn't rewritten, and the stored skill isn't requested.
        const connected = (await ports.connectedSkills(scope)).find(({ id }) => isSameId(id, skillId));
        if (connected) {
          if (version !== CONNECTED_SKILL_VERSION) throw new Error(VERSION_CHANGED);
          return { name: connected.name, files: connectedSkillFiles(connected) };
        }
        const target = [scope.tenantId, workspaceId, skillId, scope.bearer] as const;
        const [skill, files] = await Promise.all([
          client.getSkillV1(...target),
          client.listSkillFilesV1(...target, { parseJson }),
        ]);
        // Only the owner may export a personal skill this way. Both reads have finished by now,
        // but nothing has been packed or saved.
        if (skill.layer !== "PERSONAL" || skill.ownerActorId !== scope.actorId)
          throw new Error("SKILL_DOWNLOAD_FORBIDDEN");
        return exportOf(skill, files, version);
      });
    },

    async downloadDigitalEmployee(
      workspaceId: string,
      employeeId: string,
      skillId: string,
      version: number,
    ): Promise<boolean> {
      requireSkillIds(workspaceId, employeeId);
      skillTag(skillId, version);
      return saveExport(workspaceId, async ({ tenantId, bearer }) => {
        // The skill and its files come in one reply, so the version that exportOf checks belongs
        // to these very files.
        const skill = await client.exportWorkerSkillV1(tenantId, workspaceId, employeeId, skillId, bearer, {
          parseJson,
        });
        return exportOf(skill, skill.files, version);
      });
    },
  };
}
