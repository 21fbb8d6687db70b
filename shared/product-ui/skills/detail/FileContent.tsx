import { isTextSkillFile, skillFileExtension } from "@corvane/client-sdk/skills/files.ts";
import { splitSkillFrontMatter } from "@corvane/client-sdk/skills/manifest.ts";
import type { SkillPageFile } from "@corvane/client-sdk/skills/pageModels.ts";
import FileIcon from "lucide-react/icons/file";
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { HighlightedCode } from "../../components/text/code/HighlightedCode.tsx";
import { Markdown } from "../../components/text/Markdown.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** Longer Markdown is shown as source: parsing it would hold up the page. */
const MAX_RENDERED_MARKDOWN_LENGTH = 200_000;

interface FileContentProps {
  readonly file: SkillPageFile;
  readonly loadImage: (file: SkillPageFile) => Promise<string | null>;
}

function BinaryPreview({ file, loadImage }: FileContentProps) {
  const t = useTranslate();
  const image = useQuery({
    key: ["skill-file-preview", file.mediaType, file.sha256],
    load: () => loadImage(file),
  });
  if (image.data)
    return <img alt={file.path} src={image.data} className="max-w-full self-start rounded-md" />;
  return image.isPending ? (
    <LoadingState />
  ) : (
    <EmptyState icon={FileIcon} title={t("skills.previewUnavailable")} />
  );
}

export function FileContent(props: FileContentProps) {
  const t = useTranslate();
  const { path, mediaType, content } = props.file;
  if (!isTextSkillFile(path, mediaType)) return <BinaryPreview {...props} />;
  if (content === "") return <EmptyState icon={FileIcon} title={t("skills.detail.fileEmpty")} />;
  if (mediaType !== "text/markdown" || content.length > MAX_RENDERED_MARKDOWN_LENGTH) {
    return <HighlightedCode code={content} language={skillFileExtension(path)} />;
  }
  const { rows, body } = splitSkillFrontMatter(content);
  return (
    <div className="max-w-200">
      {rows.length > 0 && (
        <DescriptionList className="mb-4 rounded-md bg-fill px-3 py-2">
          {rows.map(([key, value]) => (
            <DescriptionItem key={key} label={t("common.name")}>
              {value}
            </DescriptionItem>
          ))}
        </DescriptionList>
      )}
      <Markdown text={body} />
    </div>
  );
}
