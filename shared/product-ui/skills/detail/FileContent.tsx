/*
 * Shows one file of a skill in the form that suits it. A file that isn't text is loaded through
 * `loadPreview`; the other forms use the content already in the props. Empty text gets a
 * placeholder, Markdown of moderate length is rendered below a table of its front matter, and
 * other text is shown as highlighted source.
 */
import { isTextSkillFile, skillFileExtension } from "@corvane/client-sdk/skills/files.ts";
import { splitSkillFrontMatter } from "@corvane/client-sdk/skills/manifest.ts";
import type { SkillPageFile } from "@corvane/client-sdk/skills/pageModels.ts";
import FileIcon from "lucide-react/icons/file";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { HighlightedCode } from "../../components/text/code/HighlightedCode.tsx";
import { VisibleText } from "../../components/text/decidedText.ts";
import { Markdown } from "../../components/text/Markdown.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AttachmentContent } from "../../workAttachments/AttachmentContent.tsx";
import type { ReadyAttachmentPreview } from "../../workAttachments/types.ts";
import { useAttachmentPreview } from "../../workAttachments/useAttachmentPreview.ts";

/** Longer Markdown is shown as source: parsing it would hold up the page. */
const MAX_RENDERED_MARKDOWN_LENGTH = 200_000;

/** Reads a file that isn't text. */
export type LoadSkillFile = (file: SkillPageFile) => Promise<ReadyAttachmentPreview>;

interface FileContentProps {
  readonly file: SkillPageFile;
  readonly loadPreview: LoadSkillFile;
}

function BinaryPreview({ file, loadPreview }: FileContentProps) {
  const t = useTranslate();
  // The preview is identified by the hash of the content, not by the path.
  const state = useAttachmentPreview(file.sha256, () =>
    loadPreview(file).catch((cause: unknown) => {
      // Whatever went wrong, the user gets one translated message; the original error stays as the
      // cause.
      throw new Error(t("skills.previewUnavailable"), { cause });
    }),
  );
  return (
    // The viewers have margins of their own.
    <div className="-my-4 -mr-6 -ml-5 flex min-h-0 grow flex-col">
      <AttachmentContent name={file.path} state={state} />
    </div>
  );
}

export function FileContent(props: FileContentProps) {
  const t = useTranslate();
  const { path, mediaType, content } = props.file;
  // The key remounts the preview for another path, so no state of the previous file carries over.
  if (!isTextSkillFile(path, mediaType)) return <BinaryPreview key={path} {...props} />;
  // Has to come before the Markdown branch, or an empty Markdown file would show as a blank page.
  if (content === "") return <EmptyState icon={FileIcon} title={t("skills.detail.fileEmpty")} />;
  // The length includes the front matter. Content of exactly 200,000 characters is still rendered;
  // one more and it is shown as source.
  if (mediaType !== "text/markdown" || content.length > MAX_RENDERED_MARKDOWN_LENGTH) {
    return <HighlightedCode code={content} language={skillFileExtension(path)} />;
  }
  // The rows are keyed by index, so a key that occurs twice causes no clash. Only `name` and
  // `description` get translated labels.
  const { rows, body } = splitSkillFrontMatter(content);
  return (
    <div className="max-w-200">
      {rows.length > 0 && (
        <DescriptionList className="mb-4 rounded-md bg-fill px-3 py-2">
          {rows.map(([key, value], index) => (
            <DescriptionItem
              key={index}
              label={key === "name" || key === "description" ? t(`common.${key}`) : key}
            >
              <span className="wrap-anywhere whitespace-pre-wrap">
                <VisibleText text={value} />
              </span>
            </DescriptionItem>
          ))}
        </DescriptionList>
      )}
      <Markdown kind="note" text={body} />
    </div>
  );
}
