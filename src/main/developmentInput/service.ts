/*
 * Turns a local repository into a file of a work item in two steps. `prepare` lets the user pick a
 * folder, has a preview made and keeps both under a new id; `upload` takes that id, exports the
 * snapshot, has it scanned and uploads the result. The preparations in memory link the two steps,
 * and each is bound to the login session and owner it was made for. Calls for the same preparation
 * share one upload, which is forgotten if it fails so that it can be tried again.
 */
import { randomUUID } from "node:crypto";
import { readFile, rm, rmdir } from "node:fs/promises";
import path from "node:path";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  DEVELOPMENT_CONTENT_SCOPE,
  DEVELOPMENT_PACKAGE_NAME,
  isCommitId,
  type DevelopmentPreparation,
  type DevelopmentPreview,
  type WorkDevelopmentInput,
} from "@corvane/client-sdk/quickCreate/development.ts";
import { isRecord, isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { DirectorySelection } from "../../shared/directories/types.ts";
import { prepareDevelopmentSourceFiles } from "../desensitization/gateway.ts";
import type { DirectoryAuthorizer } from "../directories/authorizer.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import { runWithWorkbenchAccess, type WorkbenchAccessContext } from "../identity/ownerAccess.ts";

export type DevelopmentCommand = (request: object) => Promise<unknown>;

export interface DevelopmentInputOptions {
  readonly directories: Pick<DirectoryAuthorizer, "pickAndApprove" | "authorizeDirectory">;
  readonly identity: Pick<DesktopAuthService, "loadWorkbenchIdentity">;
  readonly command: DevelopmentCommand;
  /** The contents of a package, each named and typed for the scan. */
  readonly readScanFiles: (packageFile: string) => Promise<DesensitizationFile[]>;
  readonly uploadAttachment: (
    workspaceId: string,
    workItemId: string,
    file: DesensitizationFile,
  ) => Promise<{ readonly id: string }>;
}

interface Preparation {
  /**
   * Who the preview was made for; `upload` compares the caller with it.
   */
  readonly access: WorkbenchAccessContext;
  readonly directory: DirectorySelection;
  readonly preview: DevelopmentPreview;
  /** From its start, so that a second request joins it. */
  upload?: { readonly workItemId: string; readonly reference: Promise<WorkDevelopmentInput> } | undefined;
}

const invalid = () => new Error("WORK_DEVELOPMENT_INPUT_INVALID");

/**
 * The command's answer is untyped, so the format is checked before it is kept. The single changes
 * are not looked at; here only their number matters.
 */
const isPreview = (value: unknown): value is DevelopmentPreview =>
  isRecord(value) &&
  value["schemaVersion"] === 1 &&
  value["contentScope"] === DEVELOPMENT_CONTENT_SCOPE &&
  isCommitId(value["baseCommit"]) &&
  Array.isArray(value["changes"]);

/** Makes a snapshot of a local repository one of a work item's files. Nothing leaves before `upload`. */
export function createDesktopDevelopmentInputService({
  directories,
  identity,
  command,
  readScanFiles,
  uploadAttachment,
}: DevelopmentInputOptions) {
  // An entry stays after its upload, so that a repeated call with the same id gets the same
  // reference instead of a second file.
  const preparations = new Map<string, Preparation>();

  async function accessOf(workspaceId: string): Promise<WorkbenchAccessContext> {
    const { currentWorkspaceId, workspaces, actorId, loginSessionId } =
      await identity.loadWorkbenchIdentity();
    // A known workspace is not enough: it must be the one currently open. The list is then needed
    // for the tenant, which the caller doesn't supply.
    if (currentWorkspaceId !== workspaceId) throw new Error("DESKTOP_AUTH_REQUIRED");
    const workspace = workspaces.find(({ id }) => id === workspaceId);
    if (!workspace) throw new Error("DESKTOP_QUICK_CREATE_WORKSPACE_SCOPE_DENIED");
    return { loginSessionId, owner: { tenantId: workspace.tenantId, workspaceId, actorId } };
  }

  /** The copy of the user's sources must not stay in the temporary folder. */
  async function takeScanSet(file: string): Promise<DesensitizationFile[]> {
    try {
      const contents = await readScanFiles(file);
      const bytes = await readFile(file);
      // The package goes first and its contents follow, so the scan sees both the file to be sent
      // and what is inside it.
      return [{ fileName: DEVELOPMENT_PACKAGE_NAME, mediaType: "application/json", bytes }, ...contents];
    } finally {
      // Runs after a failed read as well. `rmdir` removes the folder only if it is empty, and
      // errors are swallowed so that the clean-up never replaces the files or the first failure.
      await rm(file, { force: true })
        .then(() => rmdir(path.dirname(file)))
        .catch(() => undefined);
    }
  }

  async function send(
    { access, directory, preview }: Preparation,
    workItemId: string,
    includeUncommitted: boolean,
  ) {
    const { workspaceId } = access.owner;
    const { repositoryRef, revision, baseCommit } = preview;
    // The folder was approved during `prepare`; it is authorised again, with its bookmark, before
    // the export reads it.
    const workspaceRoot = await directories.authorizeDirectory(directory.path, directory.bookmark);
    // Hands back the revision and base commit of the preview, so the export names the state that
    // the user was shown.
    const exported = await command({
      operation: "input-export",
      workspaceRoot,
      repositoryRef,
      revision,
      baseCommit,
      includeUncommitted,
      transferAuthorized: true,
    });
    const bundlePath = valueAt(exported, "bundlePath");
    if (!isString(bundlePath)) throw invalid();
    const files = await takeScanSet(bundlePath);
    const scanned = await prepareDevelopmentSourceFiles(workspaceId, `task:${workItemId}`, files).catch(
      (cause: unknown) => {
        // Only this failure gets a code of its own, with the original as its cause; all others
        // pass through unchanged.
        const isUnscanned = failureCode(cause) === "DESENSITIZATION_FORMAT_UNSUPPORTED";
        throw isUnscanned ? new Error("WORK_DEVELOPMENT_SOURCE_SCAN_INCOMPLETE", { cause }) : cause;
      },
    );
    // Uploads what the preparation returned, not the exported package itself.
    const { id } = await uploadAttachment(workspaceId, workItemId, scanned);
    return { repositoryRef, baseCommit, inputFileId: id };
  }

  return {
    async prepare(workspaceId: string): Promise<DevelopmentPreparation | undefined> {
      const access = await accessOf(workspaceId);
      return runWithWorkbenchAccess(access, async () => {
        const directory = await directories.pickAndApprove(access.owner);
        // Without a folder nothing is stored, and the caller gets no preparation.
        if (!directory) return undefined;
        const preview = await command({
          operation: "input-preview",
          workspaceRoot: directory.path,
          repositoryRef: path.basename(directory.path),
        });
        if (!isPreview(preview)) throw invalid();
        const preparationId = randomUUID();
        // Stored only after the preview has passed its check, so `upload` never meets an
        // incomplete one.
        preparations.set(preparationId, { access, directory, preview });
        return { preparationId, preview };
      });
    },

    async upload(
      workspaceId: string,
      workItemId: string,
      preparationId: string,
      includeUncommitted: boolean,
      transferAuthorized: boolean,
    ): Promise<WorkDevelopmentInput> {
      const access = await accessOf(workspaceId);
      const preparation = preparations.get(preparationId);
      // An unknown id gives undefined here, which differs from the session id and is refused like
      // a foreign preparation. Uncommitted changes need consent: with three changes and
      // `includeUncommitted` false the upload is refused, with none either value will do.
      if (
        preparation?.access.loginSessionId !== access.loginSessionId ||
        !sameWorkbenchOwner(access.owner, preparation.access.owner) ||
        !transferAuthorized ||
        (preparation.preview.changes.length > 0 && !includeUncommitted)
      ) {
        throw invalid();
      }
      // The promise is stored before anything is awaited, so a second call that comes during the
      // upload finds it and starts no other.
      preparation.upload ??= {
        workItemId,
        reference: runWithWorkbenchAccess(access, () =>
          send(preparation, workItemId, includeUncommitted),
        ).catch((failure: unknown) => {
          // Lets the next call start afresh. It runs only after the assignment above, as a
          // promise's handlers are called later, so the cleared field isn't overwritten.
          preparation.upload = undefined;
          throw failure;
        }),
      };
      // One preparation serves one work item. If it was used for item A, a call for item B fails
      // here, and the upload for A goes on undisturbed.
      if (preparation.upload.workItemId !== workItemId) throw new Error("WORK_EXECUTION_INTENT_CONFLICT");
      return preparation.upload.reference;
    },
  };
}

export type DesktopDevelopmentInputService = ReturnType<typeof createDesktopDevelopmentInputService>;
