import path from "node:path";
import type { MemoryFileSelection } from "../../main/digitalCompanion/ports.ts";
import { readDesktopDigitalCompanionMemoryFile } from "./memoryFile.ts";

interface ShownDialog {
  readonly defaultPath: string;
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[];
}

interface MemoryPickerOptions {
  readonly homeDirectory: string;
  readonly platform: NodeJS.Platform;
  /** Nothing when the user cancels. */
  readonly showDialog: (dialog: ShownDialog) => Promise<string | undefined>;
  readonly readFile?: (file: string) => Promise<string>;
}

/** Lets the user choose a memory file, and begins the next time where it was found. */
export function createMemoryFilePicker(
  options: MemoryPickerOptions,
): () => Promise<MemoryFileSelection | undefined> {
  const { homeDirectory, platform, showDialog, readFile = readDesktopDigitalCompanionMemoryFile } = options;
  const paths = platform === "win32" ? path.win32 : path.posix;
  let folder = homeDirectory;

  const isInHome = (directory: string) => {
    const relative = paths.relative(homeDirectory, directory);
    return !paths.isAbsolute(relative) && relative !== ".." && !relative.startsWith(`..${paths.sep}`);
  };

  return async () => {
    // Without its separator at the end, a dialog takes the folder for a file.
    const defaultPath = folder.endsWith(paths.sep) ? folder : `${folder}${paths.sep}`;
    const file = await showDialog({ defaultPath, filters: [{ name: "Markdown", extensions: ["md"] }] });
    if (!file) return undefined;
    const directory = paths.dirname(file);
    if (isInHome(directory)) folder = directory;
    return { fileName: paths.basename(file), read: () => readFile(file) };
  };
}
