/*
 * Shows a file of the wiki in the place where a note refers to it. The reference's target is first
 * resolved against the note that holds it, and the outcome decides what is drawn: the bare name
 * while there is no entry, a button for an entry that can't be embedded, or else the file itself.
 * Only in the last case is a preview loaded, and its kind then picks between picture, sound, video
 * and a framed attachment view.
 */
import type { Locale } from "@corvane/localization";
import { Media } from "../../components/media/Media.tsx";
import { PictureText } from "../../components/text/PictureText.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { contentUrl } from "../../preview/contentUrl.ts";
import { AttachmentContent } from "../../workAttachments/AttachmentContent.tsx";
import { useAttachmentPreview } from "../../workAttachments/useAttachmentPreview.ts";
import { useOpenWiki, type OpenWiki } from "../context.ts";
import { isWikiEmbeddableFile } from "../entries.ts";
import type { PersonalWikiEntry } from "../types.ts";

export interface WikiEmbedReference {
  readonly target: string;
  readonly displayName: string;
  /**
   * Used for pictures and videos; sound takes the full width and the framed view ignores it.
   */
  readonly displayWidth?: number | undefined;
}

interface InlineFileProps {
  readonly entry: PersonalWikiEntry;
  readonly loadPreview: OpenWiki["loadPreview"];
  readonly reference: WikiEmbedReference;
}

function InlineFile({ entry, loadPreview, reference }: InlineFileProps) {
  // The modification time is part of the first argument, so a file that is saved again counts as
  // another one. The NUL between the parts can't occur in a path, so path and time can't run
  // together.
  const state = useAttachmentPreview(`${entry.path}\0${entry.modifiedAt}`, loadPreview(entry));
  const { kind, content } = state.preview ?? {};
  const url = contentUrl(content);
  const { displayName, displayWidth } = reference;
  // Tested before the kind, so a failed load leaves the name in the text.
  if (state.errorText) return <span className="text-muted">{displayName}</span>;
  if (kind === "IMAGE")
    return url ? (
      <>
        <img src={url} alt={displayName} width={displayWidth} className="max-w-full rounded-md" />
        <PictureText alt={displayName} src={reference.target} />
      </>
    ) : null;
  const media = { key: entry.path, url, "aria-label": displayName };
  if (kind === "AUDIO") return <Media {...media} kind="audio" className="w-full" />;
  if (kind === "VIDEO") return <Media {...media} kind="video" width={displayWidth} className="max-w-full" />;
  return (
    <span className="flex h-120 flex-col overflow-hidden rounded-lg border border-line">
      <AttachmentContent name={entry.name} state={state} />
    </span>
  );
}

interface WikiInlineEmbedProps {
  readonly reference: WikiEmbedReference;
  /** The note that embeds it. */
  readonly sourcePath: string;
  readonly locale: Locale;
  readonly loader: OpenWiki["loadPreview"];
  /** Opens what a note can't show between its lines, such as another note. */
  readonly onFollow: (target: string) => void;
}

/** A file of the wiki between a note's lines. It follows renames and new files. */
export function WikiInlineEmbed(props: WikiInlineEmbedProps) {
  const { reference, sourcePath, locale, loader, onFollow } = props;
  const wiki = useOpenWiki();
  const { target, displayName } = reference;
  // The source path is in the key because the same target may lead elsewhere from another note,
  // and the revision makes the target resolve again after the wiki has changed.
  const resolved = useQuery({
    key: ["personalWiki", wiki?.repositoryId, "resolve", sourcePath, target, wiki?.revision],
    enabled: wiki !== undefined,
    keepPrevious: true,
    load: async () => (await wiki?.query({ kind: "resolve", path: sourcePath, target, locale }))?.entries[0],
  });
  const entry = resolved.data;
  if (!entry) return <span className="text-muted">{displayName}</span>;
  // The button passes on the target as the note has it, while its tooltip shows the path it
  // resolved to.
  if (!isWikiEmbeddableFile(entry))
    return (
      <button type="button" data-link title={entry.path} onClick={() => onFollow(target)}>
        {displayName}
      </button>
    );
  return <InlineFile entry={entry} loadPreview={loader} reference={reference} />;
}
