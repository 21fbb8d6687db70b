import type { ShellScriptChannel } from "./hostTransport.ts";

/** Files whose paths the host reads, by lookup. Only the bridge's own context has it. */
declare global {
  var shellFiles: Map<string, readonly File[]>;
}

/**
 * Native paths of the user's files. Only the browser's debugger can resolve them. After a dialog or a drag it
 * does so while the page is paused, so they are already available inside the page's own `change` or `drop`
 * handler. Everything else is looked up beside the running page, since a paused one loses what is typed.
 */
export class FilePaths {
  readonly #channel: ShellScriptChannel;
  readonly #paths = new WeakMap<File, string>();
  readonly #lookups = new WeakMap<File, Promise<void>>();
  readonly #found = new Map<string, (paths: readonly string[]) => void>();
  #expected = false;
  #ready = false;
  #lastId = 0;

  constructor(channel: ShellScriptChannel) {
    this.#channel = channel;
    globalThis.shellFiles = new Map();
    channel.on("file-paths", () => (this.#ready = this.#expected));
    channel.on("found-file-paths", ({ id, paths }: { id: string; paths: readonly string[] }) => {
      this.#found.get(id)?.(paths);
      this.#found.delete(id);
      globalThis.shellFiles.delete(id);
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
    listen("paste", ({ clipboardData }) => this.#lookUp([...(clipboardData?.files ?? [])]));
  }

  known(file: File): string {
    return this.#paths.get(file) ?? "";
  }

  async resolve(file: File): Promise<string> {
    if (!this.#paths.has(file)) await (this.#lookups.get(file) ?? this.#lookUp([file]));
    return this.known(file);
  }

  #take(list: FileList | null | undefined): void {
    const files = [...(list ?? [])];
    if (this.#ready) {
      const queried = queriedOf(files);
      this.#keep(files, queried, queried.length === 0 ? [] : nativePaths(queried));
    } else void this.#lookUp(files);
    this.#release();
  }

  #lookUp(files: readonly File[]): Promise<void> {
    const queried = queriedOf(files);
    if (queried.length === 0) return Promise.resolve();
    const id = String(++this.#lastId);
    const lookup = new Promise<readonly string[]>((resolve) => {
      this.#found.set(id, resolve);
      globalThis.shellFiles.set(id, queried);
      this.#channel.send("find-file-paths", id);
    }).then((paths) => this.#keep(files, queried, paths));
    for (const file of files) this.#lookups.set(file, lookup);
    return lookup;
  }

  #keep(files: readonly File[], queried: readonly File[], paths: readonly string[]): void {
    queried.forEach((file, index) => this.#paths.set(file, paths[index] ?? ""));
    const folder = queried.find((file) => file.webkitRelativePath !== "");
    const root = folder && this.known(folder).slice(0, -folder.webkitRelativePath.length);
    if (!root) return;
    for (const file of files) {
      const inside = file.webkitRelativePath.replaceAll("/", root.slice(-1));
      if (inside !== "") this.#paths.set(file, root + inside);
    }
  }

  #prepare(): void {
    if (this.#expected) return;
    this.#expected = true;
    this.#channel.send("file-paths", true);
  }

  #release(): void {
    if (!this.#expected) return;
    this.#expected = false;
    this.#ready = false;
    this.#channel.send("file-paths", false);
  }
}

/** The files of one chosen folder need only one lookup. */
function queriedOf(files: readonly File[]): readonly File[] {
  const folder = files.find((file) => file.webkitRelativePath !== "");
  return files.filter((file) => file === folder || file.webkitRelativePath === "");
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
