/*
 * Shows a work item's attachments with the desktop's port and adds a redaction switch and a
 * repository button. The redaction state goes both to the port, where it shapes the upload batch,
 * and to the switch. Opening a file leads to a new tab at the address that the port builds.
 */
import { DesensitizationToggle } from "@corvane/product-ui/desensitization/DesensitizationToggle.tsx";
import { RepositoryButton } from "@corvane/product-ui/quickCreate/RepositoryButton.tsx";
import {
  WorkItemAttachmentList,
  type WorkItemAttachmentListProps,
} from "@corvane/product-ui/workAttachments/WorkItemAttachmentList.tsx";
import { useSaveRedaction } from "../desensitization/useSaveRedaction.ts";
import { useDevelopmentInput } from "../quickCreate/useDevelopmentInput.ts";
import { useNavigation } from "../shell/context.ts";
import { useWorkAttachmentPort } from "./workAttachmentPort.ts";

interface DesktopWorkItemAttachmentsProps extends WorkItemAttachmentListProps {
  readonly isRedacted?: boolean | undefined;
  /** Reloads the item. */
  readonly onRedactionChanged?: () => unknown;
}

export function DesktopWorkItemAttachments({
  isRedacted = false,
  onRedactionChanged,
  ...props
}: DesktopWorkItemAttachmentsProps) {
  const { workItemId, onChanged } = props;
  const port = useWorkAttachmentPort(workItemId, isRedacted);
  const saveRedaction = useSaveRedaction();
  const { openNewTab } = useNavigation();
  // The key gives each work item a fresh list, so state such as an open form doesn't move to
  // another item.
  return (
    <WorkItemAttachmentList
      key={workItemId}
      {...props}
      port={port}
      onOpen={(file) => void openNewTab(port.previewHref(file, workItemId), file.fileName)}
      actions={
        <>
          <DesensitizationToggle
            enabled={isRedacted}
            onChange={async (enabled) => {
              // Saved before the reload, so that the reloaded item shows the new state; a failed
              // save skips the reload. The `task:` key is the same context that the port gives its
              // upload batch.
              await saveRedaction(`task:${workItemId}`, enabled);
              await onRedactionChanged?.();
            }}
          />
          <RepositoryButton
            tone="ghost"
            {...useDevelopmentInput(workItemId, props.files)}
            onAttached={() => void onChanged()}
          />
        </>
      }
    />
  );
}
