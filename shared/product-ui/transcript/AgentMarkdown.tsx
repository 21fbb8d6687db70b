/*
 * Renders Markdown whose links and images may point to message attachments or local files. The
 * text is masked first and then goes to the Markdown renderer together with the link and image
 * components defined here. Those read the attachments and the base path from a context, because
 * the renderer hands them only what stands in the Markdown. A target is tried as an attachment,
 * then as a local file, and the surrounding resource scope supplies what opens it.
 */
import {
  resolveMessageAttachment,
  normalizeLocalFileReference,
} from "@corvane/client-sdk/text/linkTargets.ts";
import type { WorkbenchMessageAttachment } from "@corvane/client-sdk/workbench/history.ts";
import { messageAttachmentPath } from "@corvane/client-sdk/workbench/messageAttachments.ts";
import { isLocalWebUrl } from "@corvane/client-sdk/workbench/outputFiles.ts";
import type { MarkdownKind } from "@corvane/client-sdk/text/markdownSyntax.ts";
import { createContext, use, useCallback, useMemo, type ReactNode } from "react";
import type { Components } from "react-markdown";
import { RenderBoundary } from "../components/feedback/RenderBoundary.tsx";
import { isMailLink, MailAddress } from "../components/text/MailAddress.tsx";
import { Markdown } from "../components/text/Markdown.tsx";
import { PictureText } from "../components/text/PictureText.tsx";
import { MentionChip } from "../components/text/MentionChip.tsx";
import { WebLink } from "../components/text/WebLink.tsx";
import type { FencedCode } from "../components/text/markdownBlocks.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { FileThumbnail } from "../preview/FileThumbnail.tsx";
import { useFileOpener, useResources } from "../preview/resourceScope.tsx";
import type { FileTarget } from "../preview/types.ts";
import { renderJsonRenderCodeBlock } from "../structuredViews/renderCodeBlock.tsx";
import { useMaskedText } from "./useMaskedText.ts";

interface LinkBase {
  /** What `attachment://` links refer to. */
  readonly attachments?: readonly WorkbenchMessageAttachment[] | undefined;
  /** The file that the text comes from, for its relative links. */
  readonly basePath?: string | undefined;
}

const LinkContext = createContext<LinkBase>({});

function useLinkedFile(href: string): FileTarget | undefined {
  const { attachments, basePath } = use(LinkContext);
  const { directory } = useResources();
  // Attachments come first, so a target that matches one keeps its attachment record instead of
  // becoming a bare path.
  const attachment = resolveMessageAttachment(href, attachments ?? []);
  if (attachment) return { path: messageAttachmentPath(attachment, directory), attachment };
  const path = normalizeLocalFileReference(href, basePath);
  return path === undefined ? undefined : { path };
}

/** Only web addresses ever become an `href`. Whatever is not understood stays text. */
function Link({
  href = "",
  children,
}: {
  readonly href?: string | undefined;
  readonly children?: ReactNode;
}) {
  const { onPreview } = useResources();
  const file = useLinkedFile(href);
  const openFile = useFileOpener();
  if (/^mention:\/\//i.test(href)) return <MentionChip>{children}</MentionChip>;
  // A file without an opener leaves `open` undefined and falls through to the checks below, so a
  // relative path then ends up as plain text. Without a file, only a local web address can open,
  // in the preview.
  const open = file
    ? openFile && (() => openFile(file))
    : onPreview && isLocalWebUrl(href) && (() => onPreview({ url: href }));
  if (open) {
    return (
      <button type="button" data-link title={file?.path ?? href} onClick={open}>
        {children}
      </button>
    );
  }
  if (isMailLink(href)) return <MailAddress href={href}>{children}</MailAddress>;
  if (!/^https?:\/\//i.test(href)) return children;
  return <WebLink href={href}>{children}</WebLink>;
}

/** A remote image is never fetched: its URL could carry the conversation away. */
function Image({ src = "", alt }: { readonly src?: string | undefined; readonly alt?: string | undefined }) {
  const file = useLinkedFile(src);
  const words = <PictureText alt={alt} src={src} />;
  // Only these four inline formats are drawn directly, since their bytes are already in the text.
  // Another type, such as `data:image/svg+xml`, goes on to the link below.
  if (/^data:image\/(?:png|jpeg|gif|webp);/i.test(src))
    return (
      <>
        <img src={src} alt={alt} className="max-h-96" />
        {words}
      </>
    );
  // A file shows as a thumbnail inside the link. Anything else shows its alt text, or the address
  // itself if that is empty.
  return (
    <Link href={src}>
      {file ? (
        <FileThumbnail file={file} alt={alt} className="max-h-72" fallback={alt || file.path} below={words} />
      ) : (
        alt || src
      )}
    </Link>
  );
}

const components: Components = { a: Link, img: Image };
const keepUrl = (url: string) => url;

interface AgentMarkdownProps extends LinkBase {
  readonly text: string;
  /** Says when the text is a file's. */
  readonly kind?: MarkdownKind;
  readonly streaming?: boolean | undefined;
  /** Disables the fields and buttons of structured views. */
  readonly readOnly?: boolean;
  readonly className?: string;
}

/** What an agent wrote: Markdown with structured views, charts, mentions and, in a `ResourceScope`, file links. */
export function AgentMarkdown({
  attachments,
  basePath,
  readOnly,
  kind = "answer",
  ...given
}: AgentMarkdownProps) {
  const t = useTranslate();
  // The fallback below uses this masked text too, so a rendering error doesn't bring the given
  // text back.
  const markdown = { ...given, text: useMaskedText(given.text) };
  // Keeps the context value the same object while both parts are unchanged; a new one on each
  // render would render every link again as text streams in.
  const links = useMemo(() => ({ attachments, basePath }), [attachments, basePath]);
  const renderCodeBlock = useCallback(
    (block: FencedCode) => renderJsonRenderCodeBlock(block, t, readOnly),
    [t, readOnly],
  );
  return (
    <RenderBoundary fallback={<p className="whitespace-pre-wrap">{markdown.text}</p>}>
      <LinkContext value={links}>
        <Markdown
          {...markdown}
          kind={kind}
          components={components}
          urlTransform={keepUrl}
          renderCodeBlock={renderCodeBlock}
        />
      </LinkContext>
    </RenderBoundary>
  );
}
