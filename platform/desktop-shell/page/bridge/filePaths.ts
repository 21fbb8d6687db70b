import type { ShellScriptChannel } from "./hostTransport.ts";

/**
 * Native paths of the user's files. Only the browser's debugger can resolve them, and it can do so while the
 * page is paused, so they are already available inside the page's own `change` or `drop` handler.
 */
export class FilePaths {
  readonly #channel: ShellScriptChannel;
  readonly #paths = new WeakMap<File, string>();
  /** Files to resolve once the host is ready. */
  readonly #waiting = new Set<File>();
  #ready = false;
  #whenReady: Promise<void> | undefined;
  #becomeReady: () => void = () => undefined;

  constructor(channel: ShellScriptChannel) {
    this.#channel = channel;
    channel.on("file-paths", () => {
      this.#ready = this.#whenReady !== undefined;
      this.#becomeReady();
    });
    const listen = <Type extends keyof WindowEventMap>(
      type: Type,
      listener: (event: WindowEventMap[Type]) => unknown,
    ) => addEventListener(type, (event) => void listener(event), true);
    // A dialog or a drag comes before the files: time for the host to get ready.
    listen("click", ({ target }) => wantsPaths(target) && this.#prepare());
    listen("dragenter", ({ dataTransfer }) => dataTransfer?.types.includes("Files") && this.#prepare());
    listen("cancel", ({ target }) => wantsPaths(target) && this.#release());
    listen("dragleave", ({ relatedTarget }) => relatedTarget ?? this.#release());
    listen("change", ({ target }) => wantsPaths(target) && this.#take(target.files));
    listen("drop", ({ dataTransfer }) => this.#take(dataTransfer?.files));
    listen("paste", ({ clipboardData }) => this.#take(clipboardData?.files));
  }

  known(file: File): string {
    return this.#paths.get(file) ?? "";
  }

  async resolve(file: File): Promise<string> {
    if (!this.#paths.has(file)) await this.#lookUpSoon([file]);
    return this.known(file);
  }

  #take(list: FileList | null | undefined): void {
    const files = [...(list ?? [])];
    if (this.#ready) this.#lookUp(files);
    else if (files.length > 0) this.#lookUpSoon(files).catch(() => undefined);
  }

  async #lookUpSoon(files: readonly File[]): Promise<void> {
    for (const file of files) this.#waiting.add(file);
    await this.#prepare();
    // The first that gets here looks up all.
    if (this.#waiting.size > 0) this.#lookUp([...this.#waiting]);
  }

  #lookUp(files: readonly File[]): void {
    this.#waiting.clear();
    const folder = files.find((file) => file.webkitRelativePath !== "");
    // The files of one chosen folder need only one lookup.
    const queried = files.filter((file) => file === folder || file.webkitRelativePath === "");
    const paths = queried.length === 0 ? [] : nativePaths(queried);
    queried.forEach((file, index) => this.#paths.set(file, paths[index] ?? ""));
    this.#release();
    const root = folder && this.known(folder).slice(0, -folder.webkitRelativePath.length);
    if (!root) return;
    for (const file of files) {
      const inside = file.webkitRelativePath.replaceAll("/", root.slice(-1));
      if (inside !== "") this.#paths.set(file, root + inside);
    }
  }

  #prepare(): Promise<void> {
    this.#whenReady ??= new Promise((resolve) => {
      this.#becomeReady = resolve;
      this.#channel.send("file-paths", true);
    });
    return this.#whenReady;
  }

  #release(): void {
    if (!this.#whenReady) return;
    this.#whenReady = undefined;
    this.#ready = false;
    this.#channel.send("file-paths", false);
  }
}

/** The host reads `files` and fills `paths` while the page is paused at the `debugger` statement. */
function nativePaths(files: readonly File[]): readonly string[] {
  const paths: string[] = [];
  // oxlint-disable-next-line no-debugger
  debugger;
  return files.length === paths.length ? paths : [];
}

/**
 * The debugger's first start reads every script of the page, which freezes it noticeably. An input whose
 * files are only read avoids that with `data-contents-only`; `resolve` still finds their paths.
 */
const wantsPaths = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof HTMLInputElement && target.type === "file" && !target.hasAttribute("data-contents-only");
