/*
 * Renders the list items for files, deleted files and folders, which share their frame, their body
 * and the text inside. A file's body is a button only where the surrounding scope provides an
 * opener; otherwise, as with the other two kinds, it is plain text. Menus and further controls
 * follow the body as siblings, so that no button ends up inside another.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { resourceDisplayName } from "@corvane/client-sdk/toolCalls/labels.ts";
import Folder from "lucide-react/icons/folder";
import type { ReactNode } from "react";
import { ProductFileTypeIcon } from "../components/files/ProductFileTypeIcon.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { FileMenu } from "../preview/FileMenu.tsx";
import { FileThumbnail, isImageName } from "../preview/FileThumbnail.tsx";
import { useFileOpener } from "../preview/resourceScope.tsx";
import type { FileTarget } from "../preview/types.ts";

const CHIP =
  "local-workbench-attachment flex h-11 max-w-72 min-w-0 items-center rounded-lg border border-line bg-surface pr-1";
const BODY = "flex h-full min-w-0 grow items-center gap-2 rounded-lg pr-2 pl-1.5 text-left";

/**
 * The second line holds one thing only: a missing file shows the request to choose it again in
 * place of its detail. The redaction symbol belongs to the detail and doesn't appear without one.
 */
function ChipText({
  picture,
  name,
  title,
  detail,
  redacted,
  missing,
}: {
  readonly picture: ReactNode;
  readonly name: string;
  /**
   * Shown on hover, for names that are cut off or shorter than the path.
   */
  readonly title: string;
  readonly detail: string | undefined;
  readonly redacted?: boolean | undefined;
  readonly missing?: boolean | undefined;
}) {
  const t = useTranslate();
  return (
    <>
      <span className="grid size-8 shrink-0 place-items-center overflow-hidden rounded-md bg-canvas">
        {picture}
      </span>
      <span className="grid min-w-0">
        <span title={visibleFileName(title)} className="local-workbench-attachment-name truncate text-sm/4.5">
          {visibleFileName(name)}
        </span>{" "}
        {missing && (
          <span className="truncate text-xs/4 text-warning-ink">
            {t("desktop.workbench.attachments.chooseAgain")}
          </span>
        )}
        {detail && !missing && (
          <span className={`truncate text-xs/4 ${redacted ? "text-success-ink" : "text-muted"}`}>
            {redacted && (
              <span aria-hidden="true" className="mr-1 rounded-xs bg-success-soft px-0.5 font-medium">
                {t("desensitization.symbol")}
              </span>
            )}
            {detail}
          </span>
        )}
      </span>
    </>
  );
}

interface FileChipProps {
  readonly file: FileTarget;
  readonly name?: string;
  readonly detail?: string | undefined;
  /** The file is a redacted copy. */
  readonly redacted?: boolean;
  /** The file has to be chosen again. */
  readonly missing?: boolean | undefined;
  /** Further controls at the end. */
  readonly children?: ReactNode;
}

/** A list item for a file: a click previews it. */
export function FileChip({ file, name: given, detail, redacted, missing, children }: FileChipProps) {
  const t = useTranslate();
  const open = useFileOpener();
  // A given name goes before the one derived from the path, and it also decides the icon and
  // whether the file counts as an image.
  const name = given ?? resourceDisplayName(file.path, t);
  // An image gets a thumbnail, with the type's icon as its fallback, and no file menu.
  const isImage = isImageName(name);
  const icon = <ProductFileTypeIcon filename={name} />;
  const picture = isImage ? (
    <FileThumbnail file={file} className="size-8 object-cover" fallback={icon} />
  ) : (
    icon
  );
  const text = (
    <ChipText
      picture={picture}
      name={name}
      title={given ?? file.path}
      detail={detail}
      redacted={redacted}
      missing={missing}
    />
  );
  // The border reacts only while the preview button is hovered, not the menu or the other
  // controls. The selector finds that button as the first child of the item, so nothing may be put
  // before it.
  return (
    <li data-kind="file" className={`${CHIP} transition-colors has-[>button:first-child:hover]:border-edge`}>
      {open ? (
        <button
          type="button"
          aria-label={t("work.attachments.preview", { name: [name, detail].filter(Boolean).join(" ") })}
          className={BODY}
          onClick={() => open(file)}
        >
          {text}
        </button>
      ) : (
        <span className={BODY}>{text}</span>
      )}
      {!isImage && <FileMenu file={file} />}
      {children}
    </li>
  );
}

/** A list item for a file that is no longer there. */
export function DeletedFileChip({ path, detail }: { readonly path: string; readonly detail: string }) {
  const name = resourceDisplayName(path, useTranslate());
  // The browser strikes through everything in a del element. That is switched off here and put
  // back on the name alone, found by the class that the shared text gives it, so the detail stays
  // readable.
  return (
    <li data-kind="deleted" className={`${CHIP} border-dashed text-muted`}>
      <del className={`${BODY} no-underline [&_.local-workbench-attachment-name]:line-through`}>
        <ChipText
          picture={<ProductFileTypeIcon filename={name} />}
          name={name}
          title={path}
          detail={detail}
        />
      </del>
    </li>
  );
}

export function FolderChip({
  name,
  count,
  missing,
  children,
}: {
  readonly name: string;
  readonly count: number;
  readonly missing?: boolean;
  readonly children?: ReactNode;
}) {
  // Used twice: as the second line and in the hover title, as in "photos · 3 files". When files
  // are missing, the second line asks for them instead, and the count remains in the title.
  const detail = useTranslate()("desktop.workbench.outputs.fileCount", { count });
  return (
    <li data-kind="folder" className={`${CHIP} local-workbench-message-attachment`}>
      <span className={BODY}>
        <ChipText
          picture={<Folder aria-hidden="true" size={16} className="text-accent-ink" />}
          name={name}
          title={`${name} · ${detail}`}
          detail={detail}
          missing={missing}
        />
      </span>
      {children}
    </li>
  );
}
