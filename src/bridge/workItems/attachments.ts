/*
 * Builds the bridge methods that send a work item's attachment file to the host. Each is derived
 * from its request's shared declaration, which gives the channel and the payload, and passes both
 * to `invokeFile` with the optional batch id.
 */
import { buildPayload, type GroupMethods } from "../../shared/ipc/contract.ts";
import { workItemAttachmentRequests as group } from "../../shared/workItems/attachmentRequests.ts";
import { bridgeExtension } from "../extension.ts";

type Methods = GroupMethods<typeof group>;
type FileMethod = "prepareAttachment" | "uploadAttachment" | "stageEntryPreviewAttachment";

/** The requests that carry a file take a batch id as a further argument. */
export const workItemAttachmentsBridge = bridgeExtension("workItems", ({ frame }) => {
  function inBatch<Name extends FileMethod>(name: Name) {
    const channel = group.channel(name);
    const spec = group.requests[name];
    // The batch id is whatever follows the declared arguments: for a request that declares two, it
    // is `values[2]`, and undefined when the caller leaves it out.
    const method = (...values: unknown[]) =>
      frame.invokeFile(
        channel,
        buildPayload(spec, values) as { workspaceId: string },
        values[spec.arguments.length] as string | undefined,
      );
    return method as unknown as (
      ...values: [...Parameters<Methods[Name]>, batchId?: string | undefined]
    ) => ReturnType<Methods[Name]>;
  }
  return {
    prepareAttachment: inBatch("prepareAttachment"),
    uploadAttachment: inBatch("uploadAttachment"),
    stageEntryPreviewAttachment: inBatch("stageEntryPreviewAttachment"),
  };
});
