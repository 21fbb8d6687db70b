import { isTextSkillFile, skillFileExtension } from "@corvane/client-sdk/skills/files.ts";
import { splitSkillFrontMatter } from "@corvane/client-sdk/skills/manifest.ts";
import type { SkillPageFile } from "@corvane/client-sdk/skills/pageModels.ts";
import FileIcon from "lucide-react/icons/file";
import { useId } from "react";
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { HighlightedCode } from "../../components/text/code/HighlightedCode.tsx";
import { Markdown } from "../../components/text/Markdown.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { OfficeFrame } from "../../preview/documents/OfficeFrame.tsx";
import { PdfViewer } from "../../preview/viewers/viewers.ts";

/** Longer Markdown is shown as source: parsing it would hold up the page. */
const MAX_RENDERED_MARKDOWN_LENGTH = 200_000;

/** A picture as a data URL, the address of the office viewer, or the bytes of a PDF file. */
export type SkillFilePreview =
  | { readonly kind: "image" | "office"; readonly url: string }
  | { readonly kind: "pdf"; readonly content: Blob };

interface FileContentProps {
  readonly file: SkillPageFile;
  readonly loadPreview: (file: SkillPageFile) => Promise<SkillFilePreview | null>;
}

function BinaryPreview({ file, loadPreview }: FileContentProps) {
  const t = useTranslate();
  // Never from the cache: the host admits a viewer's address for a few minutes only.
  const visit = useId();
  const { data, isPending } = useQuery({
    key: ["skill-file-preview", visit, file.path, file.sha256],
    load: () => loadPreview(file),
  });
  const unavailable = <EmptyState icon={FileIcon} title={t("skills.previewUnavailable")} />;
  if (!data) return isPending ? <LoadingState /> : unavailable;
  if (data.kind === "pdf")
    return (
      // It has a bar and margins of its own.
      <div className="-my-4 -mr-6 -ml-5 flex min-h-0 grow flex-col">
        <PdfViewer
          file={file}
          name={file.path}
          preview={{ status: "ready", kind: "PDF", content: data.content }}
        />
      </div>
    );
  return data.kind === "office" ? (
    <OfficeFrame url={data.url} title={file.path} fallback={unavailable} />
  ) : (
    <img alt={file.path} src={data.url} className="max-w-full self-start rounded-md" />
  );
}

export function FileContent(props: FileContentProps) {
  const t = useTranslate();
  const { path, mediaType, content } = props.file;
  if (!isTextSkillFile(path, mediaType)) return <BinaryPreview key={path} {...props} />;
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
