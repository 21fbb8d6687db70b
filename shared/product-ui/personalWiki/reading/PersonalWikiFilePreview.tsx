/*
 * Shows a wiki file in the shared attachment preview, with a button that hands it to `onOpen`.
 */
import ExternalLink from "lucide-react/icons/external-link";
import { Button } from "../../components/buttons/Button.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AttachmentContent } from "../../workAttachments/AttachmentContent.tsx";
import { useAttachmentPreview } from "../../workAttachments/useAttachmentPreview.ts";
import type { OpenWiki } from "../context.ts";
import type { PersonalWikiEntry } from "../types.ts";

interface PersonalWikiFilePreviewProps {
  readonly entry: PersonalWikiEntry;
  readonly loader: OpenWiki["loadPreview"];
  /** With the system's application. */
  readonly onOpen: () => void;
}

/** A file of the wiki that is no note. */
export function PersonalWikiFilePreview({ entry, loader, onOpen }: PersonalWikiFilePreviewProps) {
  const t = useTranslate();
  // The entry's JSON text identifies the preview: an entry object rebuilt with equal fields gives
  // the same string, and a change in a serialized field gives another. `loader(entry)` is called
  // on each render, so it gets the current entry.
  const state = useAttachmentPreview(JSON.stringify(entry), loader(entry));
  return (
    <div className="flex min-h-0 grow flex-col">
      <AttachmentContent
        name={entry.name}
        state={state}
        download={
          <Button icon={ExternalLink} onClick={onOpen}>
            {t("personalWiki.openExternally")}
          </Button>
        }
      />
    </div>
  );
}
