import { RepositoryButton } from "@corvane/product-ui/quickCreate/RepositoryButton.tsx";
import {
  WorkItemAttachmentList,
  type WorkItemAttachmentListProps,
} from "@corvane/product-ui/workAttachments/WorkItemAttachmentList.tsx";
import { useDevelopmentInput } from "../quickCreate/useDevelopmentInput.ts";
import { useNavigation } from "../shell/context.ts";
import { useWorkAttachmentPort } from "./workAttachmentPort.ts";

export function DesktopWorkItemAttachments(props: WorkItemAttachmentListProps) {
  const { workItemId, onChanged } = props;
  const port = useWorkAttachmentPort(workItemId);
  const { openNewTab } = useNavigation();
  return (
    <WorkItemAttachmentList
      key={workItemId}
      {...props}
      port={port}
      onOpen={(file) => void openNewTab(port.previewHref(file, workItemId), file.fileName)}
      actions={
        <RepositoryButton
          tone="ghost"
          {...useDevelopmentInput(workItemId)}
          onAttached={() => void onChanged()}
        />
      }
    />
  );
}
