/*
 * Wraps its children in an area that takes dropped files and folders and shows an overlay while
 * files are dragged over it. A drop is read at once into plain entries, then folders are walked
 * recursively, and the caller gets a promise of the flat list. Unless it asks for the originals,
 * the files pass through a copying step first.
 */
import { isForeignFolder } from "@corvane/client-sdk/files/foreignFolders.ts";
import type { Translate } from "@corvane/localization";
import FileUp from "lucide-react/icons/file-up";
import { useState, type ComponentProps, type DragEvent } from "react";
import { copyFiles } from "../attachments/copyFiles.tsx";
import { reportLeftOut } from "../attachments/foreignFolders.ts";
import { withRelativePath } from "../attachments/relativePath.ts";
import { cn } from "../components/cn.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

const MAX_DROPPED_FILES = 2000;

/** Adds the names of the folders that are left out. */
async function* filesIn(folder: FileSystemDirectoryEntry, leftOut: Set<string>): AsyncGenerator<File> {
  const reader = folder.createReader();
  // Each call yields at most a hundred entries.
  const readBatch = () =>
    new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject));
  // An empty batch is the only sign of the end: 250 entries may come as 100, 100, 50 and then
  // none.
  for (let batch = await readBatch(); batch.length > 0; batch = await readBatch()) {
    for (const entry of batch) {
      // Such a folder is noted but never opened. Only entries within a folder are tested, so one
      // that the user drops itself is still read.
      if (entry.isDirectory && isForeignFolder(entry.name)) leftOut.add(entry.name);
      else if (entry.isDirectory) yield* filesIn(entry as FileSystemDirectoryEntry, leftOut);
      else {
        const file = await new Promise<File>((resolve, reject) =>
          (entry as FileSystemFileEntry).file(resolve, reject),
        );
        // An entry's path begins with a slash: "/docs/a.txt" becomes "docs/a.txt".
        yield withRelativePath(file, entry.fullPath.slice(1));
      }
    }
  }
}

async function readDroppedFiles({ items }: DataTransfer, t: Translate): Promise<File[]> {
  // The items are gone after the first await.
  const dropped = Array.from(items, (item) => ({ entry: item.webkitGetAsEntry(), file: item.getAsFile() }));
  const files: File[] = [];
  const leftOut = new Set<string>();
  for (const { entry, file } of dropped) {
    if (entry?.isDirectory) {
      for await (const each of filesIn(entry as FileSystemDirectoryEntry, leftOut)) {
        // Push returns the new length, so file 2001 stops the walk and rejects the promise that
        // the caller holds.
        if (files.push(each) > MAX_DROPPED_FILES) throw new Error("WORKBENCH_ATTACHMENT_TOTAL_TOO_LARGE");
      }
    } else if (file) files.push(file);
  }
  // Reached only when all folders were read; a drop that fails reports nothing here.
  reportLeftOut(leftOut, t);
  return files;
}

interface FileDropZoneProps extends ComponentProps<"div"> {
  /** A promise, because folders take time to read. Their files carry `webkitRelativePath`. */
  readonly onFiles: ((files: Promise<File[]>) => void) | undefined;
  /** For a page that hands them to the host at once, which may read them from the disk. */
  readonly givesOriginals?: boolean;
}

export function FileDropZone({
  onFiles,
  givesOriginals = false,
  className,
  children,
  ...rest
}: FileDropZoneProps) {
  const t = useTranslate();
  const [over, setOver] = useState(false);
  // Events that carry no files, such as dragged text, keep their default behaviour, as do all
  // while there is no receiver.
  const withFiles = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!onFiles || !event.dataTransfer.types.includes("Files")) return;
    // Without this on dragover, the browser would refuse the drop, and on drop it might open the
    // file itself.
    event.preventDefault();
    handle(event);
  };
  return (
    <div
      className={cn("relative", className)}
      onDragOver={withFiles(() => setOver(true))}
      onDragLeave={withFiles(({ currentTarget, relatedTarget }) =>
        setOver(currentTarget.contains(relatedTarget as Node | null)),
      )}
      onDrop={withFiles(({ dataTransfer }) => {
        // A drop is not followed by a dragleave, so the overlay has to be cleared here.
        setOver(false);
        // Must be called within the event, while the transfer's items can still be read.
        const files = readDroppedFiles(dataTransfer, t);
        onFiles?.(givesOriginals ? files : files.then((dropped) => copyFiles(dropped)));
      })}
      {...rest}
    >
      {children}
      {over && (
        <div className="pointer-events-none absolute inset-2 z-30 flex flex-col items-center justify-center gap-2 rounded-xl border-2 border-dashed border-accent-ink bg-accent-soft/90 font-medium text-accent-ink animate-fade">
          <FileUp aria-hidden="true" className="size-7" />
          {t("desktop.workbench.composer.drop")}
        </div>
      )}
    </div>
  );
}
