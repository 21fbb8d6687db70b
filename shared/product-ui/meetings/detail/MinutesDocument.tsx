/*
 * Offers a button that opens the meeting's minutes as a PDF preview in a wide sheet. The sheet is
 * mounted only while it is open, so the PDF is requested on opening and not along with the page.
 * The sheet's loader fetches one result version and turns a failure into readable text before it
 * reaches the view.
 */
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import FileText from "lucide-react/icons/file-text";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AttachmentContent } from "../../workAttachments/AttachmentContent.tsx";
import { documentPreview } from "../../workAttachments/documentPreview.ts";
import { useAttachmentPreview } from "../../workAttachments/useAttachmentPreview.ts";
import { useMeetings } from "../context.ts";
import { meetingErrorText } from "../queries.ts";

function MinutesSheet({ meeting, onClose }: { readonly meeting: Meeting; readonly onClose: () => void }) {
  const t = useTranslate();
  const { client } = useMeetings();
  const { id, title, resultVersion } = meeting;
  // The version is part of the key: meeting "m1" at version 3 gives "m1:3", so a newer result does
  // not share a key with the earlier preview.
  const state = useAttachmentPreview(`${id}:${resultVersion}`, async () => {
    try {
      return documentPreview(await client.preview(id, resultVersion, "pdf"));
    } catch (failure) {
      // The reader gets the translated text, while the original failure stays attached as the
      // cause.
      throw new Error(meetingErrorText(failure, t), { cause: failure });
    }
  });
  return (
    <Sheet size="wide" title={title} bodyClassName="flex flex-col p-0" onClose={onClose}>
      <AttachmentContent name={`${title}.pdf`} state={state} />
    </Sheet>
  );
}

/** Shows the minutes as the document that can be downloaded. */
export function MinutesDocument({ meeting }: { readonly meeting: Meeting }) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button size="compact" icon={FileText} onClick={() => setOpen(true)}>
        {t("meetingClient.minutes.document")}
      </Button>
      {isOpen && <MinutesSheet meeting={meeting} onClose={() => setOpen(false)} />}
    </>
  );
}
