/*
 * Previews an uploaded knowledge file: the port loads it by its file id, the hook turns that load
 * into a state, and AttachmentContent draws the state.
 */
import type { KnowledgeSource } from "@corvane/client-sdk/agents/knowledge.ts";
import { PageBody } from "@corvane/product-ui/components/layout/Page.tsx";
import { AttachmentContent } from "@corvane/product-ui/workAttachments/AttachmentContent.tsx";
import { useAttachmentPreview } from "@corvane/product-ui/workAttachments/useAttachmentPreview.ts";
import { useWorkAttachmentPort } from "../attachments/workAttachmentPort.ts";

/** A knowledge source as it was uploaded. */
export function SourceFile({ source: { fileId, displayName } }: { readonly source: KnowledgeSource }) {
  const port = useWorkAttachmentPort();
  // Handing the signal on lets the hook abort a load whose result is no longer wanted.
  const state = useAttachmentPreview(fileId, (signal) =>
    port.loadPreview({ id: fileId, fileName: displayName }, signal),
  );
  return (
    <PageBody>
      <AttachmentContent name={displayName} state={state} />
    </PageBody>
  );
}
