/*
 * Turns an untyped value from a step into a list of attachment cards. `filesIn` checks the entries
 * and gives them one shape, and a card opens its preview in a new tab.
 */
import { isString, isUuid, recordsIn } from "@corvane/client-sdk/validation/values.ts";
import { ATTACHMENT_GRID } from "@corvane/product-ui/workAttachments/AttachmentPreviewCard.tsx";
import { StoredAttachmentCard } from "@corvane/product-ui/workAttachments/StoredAttachmentCard.tsx";
import { useWorkAttachmentPort } from "../../attachments/workAttachmentPort.ts";
import { useNavigation } from "../../shell/context.ts";

/**
 * An entry without a UUID is dropped, since the id is the card's key. A missing or empty name
 * falls back to the id, and a size that isn't a number becomes 0: "12" gives 12, "abc" gives 0.
 */
const filesIn = (value: unknown) =>
  recordsIn(value).flatMap(({ id, name, size }) =>
    isUuid(id) ? [{ id, fileName: isString(name) && name ? name : id, length: Number(size) || 0 }] : [],
  );

/** The files that a step has taken or made. */
export function StepFiles({ files }: { readonly files: unknown }) {
  const port = useWorkAttachmentPort();
  const { openNewTab } = useNavigation();
  const shown = filesIn(files);
  // Without usable entries there is no empty list left in the page.
  if (shown.length === 0) return undefined;
  return (
    <ul className={ATTACHMENT_GRID}>
      {shown.map((file) => (
        <StoredAttachmentCard
          key={file.id}
          file={file}
          port={port}
          onOpen={(opened) => void openNewTab(port.previewHref(opened), file.fileName)}
        />
      ))}
    </ul>
  );
}
