import { ResourceScope } from "../preview/resourceScope.tsx";
import type { ResourceProps } from "../preview/types.ts";
import { AttachmentList, type AttachmentListProps, type ListedAttachment } from "./AttachmentList.tsx";

/** The composer's tray. Renders nothing without attachments. */
export const ComposerAttachmentList = <Attachment extends ListedAttachment>(
  props: ResourceProps & AttachmentListProps<Attachment>,
) => (
  <ResourceScope {...props}>
    <AttachmentList {...props} />
  </ResourceScope>
);
