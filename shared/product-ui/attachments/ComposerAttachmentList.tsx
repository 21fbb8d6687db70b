import { ResourceScope } from "../preview/resourceScope.tsx";
import type { ResourceProps } from "../preview/types.ts";
import { AttachmentList, type AttachmentListProps } from "./AttachmentList.tsx";

/** The composer's tray. Renders nothing without attachments. */
export const ComposerAttachmentList = (props: ResourceProps & AttachmentListProps) => (
  <ResourceScope {...props}>
    <AttachmentList {...props} />
  </ResourceScope>
);
