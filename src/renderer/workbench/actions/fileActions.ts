/*
 * Builds the workbench actions that deal with files, from attaching and previewing to saving and
 * redaction. Reading and saving first check whether a path stands for a copy on the platform,
 * which is reached by its id or URL; other files go to the bridge with workspace, directory and
 * path. Staging, discarding and speech files first resolve a local directory, which may open a
 * folder picker. The continuation cache in the context lets later actions find the same folder
 * again.
 */
import { requestKnowledgeAddition } from "@corvane/product-ui/knowledge/adding/requests.ts";
import { desensitizationFileBatchLifecycle } from "@corvane/client-sdk/desensitization/fileBatch.ts";
import { validateDesensitizationFiles } from "@corvane/client-sdk/desensitization/files.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { hasLocalGrant, type WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import type { WorkbenchActions } from "@corvane/product-ui/workbench/types.ts";
import type { StagedWorkbenchAttachment } from "../../../shared/workbench/files.ts";
import type { WorkbenchAttachmentRequest } from "../../../shared/workbench/inputs.ts";
import {
  desktopRemoteWorkbenchAttachment,
  desktopRemoteWorkbenchAttachmentUrl,
  resourceUnavailable,
  type PlatformAttachments,
} from "../attachments/platformCopies.ts";
import { loadDesktopAttachmentPreview } from "../../attachments/loadPreview.ts";
import { bytesPart } from "../attachments/previews.ts";
import {
  canStageDesktopWorkbenchImagesDirectly,
  relativePathOf,
  stageDesktopWorkbenchAttachments,
} from "../attachments/staging.ts";
import { redactionSwitch } from "../../desensitization/useSaveRedaction.ts";
import { wikiDestinations } from "../../personalWiki/wikiDestinations.ts";
import { directoryRequest, mapWorkbenchSession } from "../mapping.ts";
import type { ActionContext } from "./context.ts";
import { desktopWorkbenchContinuationDirectory } from "./run.ts";

export function createFileActions({
  bridge,
  workspaceId,
  desktopOs,
  navigate,
  t,
  continuations,
  previews,
}: ActionContext) {
  const { workbench, directories, modelProviders, orchestrations, personalWiki, workItems } = bridge;
  const platform: PlatformAttachments = {
    async loadPreview(...values) {
      const result = await loadDesktopAttachmentPreview(workItems, ...values);
      if (result.status === "pending") return result;
      const { textPreview: _chunks, ...preview } = result;
      return preview;
    },
    saveAttachment: (...values) => workItems.saveAttachment(...values),
    openHtmlAttachment: (...values) => workItems.openHtmlAttachment(...values),
  };
  const resource = (directory: WorkbenchDirectory, path: string) => ({
    ...directoryRequest(workspaceId, directory),
    path,
  });

  // Both ways of attaching files pass through here. The directory is resolved first because the
  // request must name a local folder; if the user cancels that choice, the resolver throws and
  // nothing is staged.
  async function stageIn(
    directory: WorkbenchDirectory,
    desensitizationEnabled: boolean | undefined,
    desensitizationContextId: string | undefined,
    stage: (request: WorkbenchAttachmentRequest) => Promise<readonly StagedWorkbenchAttachment[]>,
  ) {
    const local = await desktopWorkbenchContinuationDirectory(directories, continuations, directory);
    const staged = await stage(
      present({ ...directoryRequest(workspaceId, local), desensitizationEnabled, desensitizationContextId }),
    );
    // The preview store gets both the directory that was asked for and the local one, as the two
    // differ for a remote session.
    previews.remember(workspaceId, directory, local, staged);
    return staged;
  }

  const { desensitization: redaction } = bridge.productSettings;
  const saveRedaction = redactionSwitch(redaction, workspaceId);

  /** A job numbers its files from 1, in their order. */
  async function withOutcome(jobId: string, position: number, staged: readonly StagedWorkbenchAttachment[]) {
    // Pages hold 100 files, counted from 1: position 100 gives page 1 and position 101 gives page
    // 2.
    const page = { section: "files", page: Math.ceil(position / 100), pageSize: 100 } as const;
    // A failed lookup counts as no outcome. The attachments are then reported without a redaction
    // summary, and the staging itself does not fail.
    const files = await redaction.fileResults(workspaceId, jobId, page).catch(() => undefined);
    const outcome = files?.files.find(({ id }) => id === String(position));
    if (!outcome) return staged;
    const { state, matchedCount, checkCount, notices } = outcome;
    const summary = present({ state, matchedCount, checkCount, notices });
    // All attachments from one staging call carry the summary of the same file.
    return staged.map((attachment) => ({ ...attachment, redaction: summary }));
  }

  const readResource: NonNullable<WorkbenchActions["readResource"]> = async (directory, path, signal) => {
    const copy = desktopRemoteWorkbenchAttachment(directory, path);
    if (copy) {
      // The signal goes into the fetch, so an abort ends the request itself.
      const response = await fetch(desktopRemoteWorkbenchAttachmentUrl(workspaceId, copy), { signal });
      return response.ok ? new File([await response.blob()], copy.name) : resourceUnavailable();
    }
    const { bytes, name, mediaType } = await workbench.readResource(resource(directory, path));
    // The bridge call takes no signal, so an abort during it takes effect only here, once the
    // bytes have arrived.
    signal?.throwIfAborted();
    return new File([bytesPart(bytes)], name, { type: mediaType });
  };

  return {
    pickAttachments: (directory, enabled, contextId) =>
      stageIn(directory, enabled, contextId, workbench.pickAttachments),
    // Where the workspace's policy turns redaction on, the batch makes the same check.
    async validateAttachments(_directory, files, enabled) {
      if (enabled) validateDesensitizationFiles(files);
    },
    async stageAttachments(directory, files, enabled, contextId, progress) {
      let jobId: string | undefined;
      let position = 0;
      // Wraps each staging call to count it and tell progress about it. A null result is passed on
      // uncounted: if three calls give files, null and files, the positions are 1 and 2. The
      // numbers match those of the job as long as the calls settle in file order. The caller gets
      // its result only after the outcome has been looked up and reported.
      async function report<Staged extends readonly StagedWorkbenchAttachment[] | null>(
        staging: Promise<Staged>,
      ): Promise<Staged> {
        const staged = await staging;
        if (staged) position += 1;
        // Without a job there is no outcome to look up, so progress hears nothing, but the staged
        // files are still returned.
        if (staged && jobId) progress?.onStaged(await withOutcome(jobId, position, staged));
        return staged;
      }
      // A single file that passes the direct image check is staged without a batch, so no job
      // begins and no progress is reported. Two files, or one that fails the check, get the batch
      // lifecycle. Files sent as bytes and native files use different bridge calls, but both go
      // through report, so they share one count.
      return stageIn(directory, enabled, contextId, (request) =>
        stageDesktopWorkbenchAttachments(
          files,
          workbench.sourcePath,
          (byteFiles, batchId) =>
            report(workbench.stageAttachments({ ...request, files: byteFiles }, batchId)),
          files.length === 1 && canStageDesktopWorkbenchImagesDirectly(files, enabled)
            ? undefined
            : desensitizationFileBatchLifecycle(
                {
                  async beginFileBatch(...batch) {
                    // The id is caught on its way to the lifecycle because report needs it for its
                    // lookups. If none comes back, neither onJob nor onStaged is called.
                    jobId = await redaction.beginFileBatch(...batch);
                    if (jobId) progress?.onJob(jobId);
                    return jobId;
                  },
                  finishFileBatch: redaction.finishFileBatch,
                },
                workspaceId,
                "prepare",
                enabled,
                contextId,
              ),
          (file, batchId) =>
            report(workbench.stageNativeAttachment(request, file, batchId, relativePathOf(file))),
        ),
      );
    },
    async discardAttachments(directory, attachmentIds) {
      // The attachments lie in the folder they were staged in, which for a remote session is not
      // the one passed in. Resolving through the same cache leads back to it.
      const local = await desktopWorkbenchContinuationDirectory(directories, continuations, directory);
      await workbench.discardAttachments({ ...directoryRequest(workspaceId, local), attachmentIds });
    },
    async missingAttachments(directory, attachmentIds, desensitizationEnabled, desensitizationContextId) {
      // Unlike discarding, this check never resolves a folder. Without a local grant it reports
      // nothing as missing, so a mere check cannot open a picker.
      if (!hasLocalGrant(directory)) return [];
      const redacted = present({ desensitizationEnabled, desensitizationContextId });
      return workbench.missingAttachments({
        ...directoryRequest(workspaceId, directory),
        ...redacted,
        attachmentIds,
      });
    },
    speechFiles: {
      async start(directory, attachmentId, desensitizationEnabled) {
        // The file has to be prepared from the folder that holds the attachment, so the directory
        // is resolved before the job starts.
        const local = await desktopWorkbenchContinuationDirectory(directories, continuations, directory);
        const [fileId, ...others] = await orchestrations.prepareWorkbenchOrchestrationAttachments(
          workspaceId,
          present({
            workspaceDirectory: local.path,
            directoryBookmark: local.authorizationId,
            attachmentIds: [attachmentId],
            desensitizationEnabled,
          }),
        );
        // One attachment went in, so exactly one file id must come back; none, or two and more,
        // end in this error.
        if (fileId === undefined || others.length > 0) throw new Error("SPEECH_FILE_FAILED");
        return modelProviders.speechFile(workspaceId, { action: "start", fileId });
      },
      read: (jobId) => modelProviders.speechFile(workspaceId, { action: "read", jobId }),
      retry: (jobId) => modelProviders.speechFile(workspaceId, { action: "retry", jobId }),
    },
    saveRedaction,
    async updateRedaction(sessionId, enabled) {
      // The setting is stored under the session's key first. If that fails, the update of the
      // session is not sent.
      await saveRedaction(`session:${sessionId}`, enabled);
      return mapWorkbenchSession(await workbench.updateDesensitizationEnabled(sessionId, enabled));
    },

    previewResource: previews.create(workspaceId, workbench, platform, t),
    resourceVersion: (directory, path) => workbench.resourceVersion(resource(directory, path)),
    openResource: previews.createOpen(workspaceId, workbench, platform),
    openMarkdownResource: (directory, path) => personalWiki.openWorkbenchMarkdown(resource(directory, path)),
    copyResource: (directory, path) => workbench.copyResource(resource(directory, path)),
    revealResource: (directory, path) => workbench.revealResource(resource(directory, path)),
    resourceRevealTarget:
      desktopOs === "macos" ? "finder" : desktopOs === "windows" ? "explorer" : "file-manager",
    wikiSave: {
      ...wikiDestinations(personalWiki, workspaceId, navigate),
      async saveAttachment(directory, { path, attachment }, name, destination) {
        // A platform copy is saved by its id and takes the destination whole. A local file is
        // named by directory, grant and path, with the destination split into repository and
        // parent path.
        const copy = desktopRemoteWorkbenchAttachment(directory, path, attachment);
        if (copy) return personalWiki.favorite(workspaceId, copy.id, name, destination);
        const { repositoryId, parentPath } = destination;
        return personalWiki.addFileToRepository(workspaceId, repositoryId, {
          directory: directory.path,
          directoryBookmark: directory.authorizationId,
          path,
          parentPath,
          name,
        });
      },
      // An attachment without a path is left out, and without a directory all of them are, because
      // the empty array adds nothing in flatMap. The note itself is still saved.
      saveReply: (directory, { attachments, ...note }, { repositoryId, parentPath }) =>
        personalWiki.addReplyToRepository(workspaceId, repositoryId, {
          ...note,
          parentPath,
          attachments: attachments.flatMap(({ mediaType, name, path }) =>
            directory && path !== undefined
              ? {
                  directory: directory.path,
                  directoryBookmark: directory.authorizationId,
                  mediaType,
                  name,
                  path,
                }
              : [],
          ),
        }),
    },
    readResource,
    // Nothing is read yet: the request gets a function that reads the file when called. It goes
    // through readResource, so platform copies work as well as local files.
    saveToKnowledge: (directory, path, name) =>
      requestKnowledgeAddition({ files: [{ name, read: () => readResource(directory, path) }] }),
    async saveResource(directory, path) {
      const copy = desktopRemoteWorkbenchAttachment(directory, path);
      return copy
        ? (platform.saveAttachment ?? resourceUnavailable)(workspaceId, copy.id, copy.name)
        : workbench.saveResource(resource(directory, path));
    },
  } satisfies Partial<WorkbenchActions>;
}
