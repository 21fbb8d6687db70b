/*
 * Sends files to the host in two steps that share a memory: `redact` has a copy prepared under a
 * draft's context id, and `upload` later names that copy by its id. Both maps are keyed by the
 * `File` object itself, so each step must be given the same object and not an equal one.
 */
import { desensitizationFileBatchLifecycle } from "@corvane/client-sdk/desensitization/fileBatch.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { uploadFilesWithRecovery } from "@corvane/client-sdk/files/uploadRecovery.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { QuickCreatePort } from "@corvane/product-ui/quickCreate/useSubmission.ts";
import { useState } from "react";
import { readAttachmentSource } from "../attachments/workAttachmentPort.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

/** Files that belong to a work item only once it exists. */
export function useDraftAttachments(): QuickCreatePort["attachments"] & {
  readonly uploadedId: (file: File) => string | undefined;
} {
  const { workItems, productSettings } = useBridge();
  const { id: workspaceId } = useWorkspace();
  /** The host's ids for the redacted copies, which belong to one draft. */
  const [prepared] = useState(() => new WeakMap<File, { readonly contextId: string; readonly id: string }>());
  // Held in state, the maps last as long as the component, and filling them renders nothing.
  const [uploaded] = useState(() => new WeakMap<File, string>());
  const { desensitization } = productSettings;
  return {
    batch: (workItemId, redacted) =>
      desensitizationFileBatchLifecycle(
        desensitization,
        workspaceId,
        "upload",
        redacted || undefined,
        `task:${workItemId}`,
      ),
    async redact(contextId, files) {
      // Without a context the copies are forgotten, so a later upload names none.
      if (contextId === undefined) return files.forEach((file) => prepared.delete(file));
      // Files prepared for this very context are skipped, so a second try sends only the rest. A
      // copy from another context does not count and is replaced.
      const outcome = await uploadFilesWithRecovery(
        files.filter((file) => prepared.get(file)?.contextId !== contextId),
        async (file, batchId) => {
          const source = await readAttachmentSource(file);
          const id = await workItems.prepareAttachment(workspaceId, contextId, source, batchId);
          prepared.set(file, { contextId, id });
        },
        desensitizationFileBatchLifecycle(desensitization, workspaceId, "prepare", true, contextId),
      );
      if (outcome.completed) return;
      const { error, failures } = outcome;
      // The name is found only if a failure holds the same error object, and is otherwise
      // undefined.
      const fileName = failures.find((failure) => failure.error === error)?.file.name;
      throw Object.assign(new Error(failureText(error), { cause: error }), { fileName });
    },
    async upload(workItemId, file, batchId) {
      const record = await workItems.uploadAttachment(
        workspaceId,
        workItemId,
        present({ ...(await readAttachmentSource(file)), preparedAttachmentId: prepared.get(file)?.id }),
        batchId,
      );
      // Set after the host has answered, so a failed upload records no id.
      uploaded.set(file, record.id);
      return record;
    },
    uploadedId: (file) => uploaded.get(file),
  };
}
