/*
 * Shows message boxes and file choosers by handing content to showDialog and turning what comes
 * back into the answer that callers expect. A file dialog first gets its start folder, places and
 * texts, and a FolderReader serves its page while it is open. The last folder used is kept between
 * file dialogs and is the first fallback for the next start. Fatal errors go to the function given
 * in the options.
 */
import path from "node:path";
import type { Locale } from "@corvane/localization";
import type { FileDialog, MessageBox, ShellDialogs, ShellPaths } from "../../interface.ts";
import type { FileContent } from "./contract.ts";
import { showDialog, type DialogOptions } from "./dialogWindow.ts";
import { FolderReader, startingPoint } from "./folders.ts";
import { findPlaces } from "./places.ts";

export interface DialogsOptions extends Pick<DialogOptions, "open" | "icon"> {
  readonly paths: Pick<ShellPaths, "home" | "desktop" | "documents" | "downloads">;
  /** The language of the dialogs' own words. */
  readonly locale: () => Locale;
  readonly fatalError: ShellDialogs["fatalError"];
}

const messageSize = { width: 440, height: 180 };
const filesSize = { width: 860, height: 560 };

/** Message and file dialogs as windows of the shell's own, the same on every system. */
export class Dialogs implements ShellDialogs {
  readonly #options: DialogsOptions;
  /** The last folder used, for the next dialog without a default path. */
  #lastFolder: string | undefined;

  constructor(options: DialogsOptions) {
    this.#options = options;
  }

  async message({ parent, signal, ...box }: MessageBox): Promise<number> {
    const options = { ...this.#options, parent, signal, size: messageSize };
    const content = { ...box, dialog: "message", locale: this.#options.locale() } as const;
    const result = await showDialog(options, content);
    // Closing the window or withdrawing the question yields no number, which counts as a press of
    // the cancel button.
    return typeof result === "number" ? result : box.cancelButton;
  }

  fatalError(box: Pick<MessageBox, "title" | "message" | "detail">): Promise<void> {
    return this.#options.fatalError(box);
  }

  open(dialog: FileDialog & { readonly select: "file" | "files" | "directory" }): Promise<readonly string[]> {
    return this.#choose(dialog, dialog.select);
  }

  async save(dialog: FileDialog): Promise<string | undefined> {
    // An empty choice leaves the file undefined.
    const [file] = await this.#choose(dialog, "save");
    return file;
  }

  async #choose(
    {
      parent,
      title,
      buttonLabel,
      defaultPath = "",
      filters = [],
      locale = this.#options.locale(),
    }: FileDialog,
    select: FileContent["select"],
  ): Promise<readonly string[]> {
    const { paths } = this.#options;
    // No start waits for the catalogues.
    const { textsOf } = await import("./texts.ts");
    const texts = textsOf(locale);
    // The first of these that exists is used, and only if the default path gives no folder. The
    // home folder comes last, as the one most likely to be there.
    const fallbacks = [this.#lastFolder, select === "save" ? paths.downloads : paths.documents, paths.home];
    const start = await startingPoint(defaultPath, fallbacks);
    const folders = new FolderReader(paths.home);
    const options = { ...this.#options, parent, size: filesSize, requests: folders.requests };
    try {
      const result = await showDialog(options, {
        dialog: "files",
        title: title ?? texts[`shell.files.title.${select}`],
        locale,
        select,
        buttonLabel,
        ...start,
        filters,
        places: await findPlaces(paths, texts),
        texts,
      });
      // A dialog closed without a result gives undefined, which counts as no choice; the last
      // folder then stays as it was.
      if (!Array.isArray(result) || result.length === 0) return [];
      // This is the folder visited last, which needn't hold the chosen files: a typed path may
      // lead elsewhere.
      this.#lastFolder = folders.folder;
      return result.map((file) => path.resolve(file));
    } finally {
      // Lets go of the directory handle, which stays open after the last visit, also when the
      // dialog failed.
      folders.close();
    }
  }
}
