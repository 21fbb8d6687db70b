/*
 * Picks a picture for a file by the extension in its name, never by its content. The table is
 * flattened once, when the module loads, into a map from extension to type, where the component
 * looks it up. A type with an asset becomes an image, one without a glyph in its accent colour,
 * and an unknown extension a plain muted file.
 */
import File from "lucide-react/icons/file";
import FileArchive from "lucide-react/icons/file-archive";
import FileCode from "lucide-react/icons/file-code";
import FileImage from "lucide-react/icons/file-image";
import FileMusic from "lucide-react/icons/file-music";
import FilePlay from "lucide-react/icons/file-play";
import FileSpreadsheet from "lucide-react/icons/file-spreadsheet";
import FileText from "lucide-react/icons/file-text";
import { assetPath } from "../assetPath.ts";
import { cn } from "../cn.ts";

interface FileType {
  /**
   * Lower case, without dots and parted by single spaces, since the list is split on a space and
   * looked up with a lower-cased extension.
   */
  readonly extensions: string;
  /**
   * Wins over `icon` and `accent`, which are then not used.
   */
  readonly asset?: string;
  readonly icon?: typeof File;
  readonly accent?: string;
}

const FILE_TYPES: readonly FileType[] = [
  { extensions: "doc docx docm dotx dotm odt rtf wps", asset: "word.svg" },
  { extensions: "xls xlsx xlsm xlsb xltx xltm ods et", asset: "excel.svg" },
  { extensions: "ppt pptx pptm ppsx ppsm potx potm odp dps", asset: "powerpoint.svg" },
  { extensions: "pdf", icon: FileText, accent: "text-danger-ink" },
  { extensions: "csv tsv", icon: FileSpreadsheet, accent: "text-success-ink" },
  { extensions: "md markdown txt log", icon: FileText },
  {
    extensions: "png jpg jpeg gif webp svg bmp avif heic ico tif tiff",
    icon: FileImage,
    accent: "text-success-ink",
  },
  { extensions: "mp3 wav m4a aac flac ogg opus", icon: FileMusic, accent: "text-warning-ink" },
  { extensions: "mp4 mov webm mkv avi m4v", icon: FilePlay, accent: "text-danger-ink" },
  { extensions: "zip rar 7z tar gz tgz bz2 xz", icon: FileArchive, accent: "text-warning-ink" },
  {
    extensions:
      "html htm css js jsx mjs ts tsx json xml yaml yml toml py java go rs c h cpp cs rb php sh ps1 sql vue",
    icon: FileCode,
    accent: "text-accent-ink",
  },
];

/**
 * `doc` and `docx` lead to the same type object. An extension listed twice would get the later
 * entry.
 */
const typesByExtension = new Map(
  FILE_TYPES.flatMap((type) => type.extensions.split(" ").map((extension) => [extension, type] as const)),
);

interface ProductFileTypeIconProps {
  readonly filename: string;
  readonly size?: number;
  readonly className?: string;
}

export function ProductFileTypeIcon({ filename, size = 16, className }: ProductFileTypeIconProps) {
  // Takes what follows the last dot: `Report.final.PDF` gives `pdf` and `a.tar.gz` gives `gz`.
  // Without a dot, or with one at the end, it is empty and finds no type.
  const extension = /\.([^.]+)$/.exec(filename)?.[1]?.toLowerCase() ?? "";
  // The defaults serve both an unknown extension and a type that leaves a field out: `md` has a
  // glyph but no accent, so it is muted.
  const { asset, icon: Glyph = File, accent = "text-muted" } = typesByExtension.get(extension) ?? {};
  if (!asset) return <Glyph aria-hidden="true" size={size} className={cn("shrink-0", accent, className)} />;
  return (
    <img
      alt=""
      aria-hidden="true"
      data-file-type-asset="true"
      draggable={false}
      src={assetPath(`file-type-icons/${asset}`)}
      width={size}
      height={size}
      className={cn("shrink-0", className)}
    />
  );
}
