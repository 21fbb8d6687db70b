/*
 * Builds the form for picking files, a folder or a place to save, and sends the outcome to the
 * shell as "finish". Each navigation asks the shell to visit a path, then pulls that folder's
 * names in batches into the entries object shared with the list. The list reports selections and
 * openings through callbacks, which set the note, the name field and the state of the confirming
 * button. Visits can overlap, so an answer counts only while its turn is the latest. Because
 * start() sets the focus, the root must be in the document before it runs.
 */
import { isInputMethodKey, shortcutKey } from "@corvane/localization/keyboard.ts";
import type { FileContent, Folder } from "../../os/dialogs/contract.ts";
import { element, icon, type Drawing } from "./elements.ts";
import { Entries, type Entry } from "./entries.ts";
import { FileList } from "./fileList.ts";
import { invoke } from "./host.ts";
import { askName, confirmReplacement } from "./questions.ts";
import { Trail } from "./trail.ts";

/** Choosing files or a folder, or a place to save at. */
export class FileBrowser {
  readonly root: HTMLElement;
  readonly #content: FileContent;
  readonly #entries: Entries;
  readonly #list: FileList;
  readonly #places: HTMLElement;
  readonly #trail: Trail;
  readonly #state = element("p", { className: "state", role: "status" });
  readonly #note = element("span", { className: "note", role: "status" });
  readonly #name: HTMLInputElement;
  readonly #confirm: HTMLButtonElement;
  /**
   * Stands for no folder until the first visit succeeds. A folder stored later needs a path that
   * ends with its separator, because #pathOf simply appends a name.
   */
  #folder: Folder = { path: "", trail: [] };
  #selection: readonly Entry[] = [];
  /**
   * The endings of the chosen filter, without their dots; "*" stands for any.
   */
  #extensions: readonly string[];
  #hidden = false;
  /** Counts the folders gone to: what belongs to an earlier one comes too late. */
  #turn = 0;

  constructor(content: FileContent) {
    const { locale, select, filters, places, texts } = content;
    this.#content = content;
    this.#extensions = filters[0]?.extensions ?? [];
    this.#entries = new Entries(locale);
    this.#entries.show({ hidden: this.#hidden, extensions: this.#extensions });
    this.#list = new FileList({
      locale,
      label: content.title,
      entries: this.#entries,
      several: select === "files",
      selectable: ({ folder }) => folder || select !== "directory",
      selected: (entries) => this.#select(entries),
      opened: (entry) => this.#open(entry),
    });
    this.#trail = new Trail({
      label: texts["shell.files.path"],
      visit: (path) => void this.#visit(path),
      typed: (path) => void this.#goTo(path),
      leave: () => this.#list.root.focus(),
    });
    this.#places = element(
      "nav",
      { className: "places", ariaLabel: texts["shell.files.places"] },
      ...places.map((place) =>
        element(
          "button",
          { type: "button", value: place.path, onclick: () => void this.#visit(place.path) },
          icon(place.icon),
          element("span", {}, place.name),
        ),
      ),
    );
    this.#name = element("input", {
      name: "name",
      value: select === "save" ? content.name : "",
      ariaLabel: texts["shell.files.fileName"],
      spellcheck: false,
      autocomplete: "off",
      oninput: () => this.#update(),
    });
    const action = select === "save" ? "save" : select === "directory" ? "choose" : "open";
    this.#confirm = element(
      "button",
      { type: "submit", className: "primary", disabled: true },
      content.buttonLabel ?? texts[`shell.files.${action}`],
    );
    // #tools() and #footer() read #trail, #name and #confirm, so those fields have to be assigned
    // before the form is put together.
    this.root = element(
      "form",
      { className: "files" },
      this.#places,
      element("div", { className: "bar" }, ...this.#tools()),
      element(
        "div",
        { className: "table" },
        element(
          "div",
          { className: "columns", ariaHidden: "true" },
          ...(["name", "modified", "size"] as const).map((column) =>
            element("span", { className: column }, texts[`shell.files.${column}`]),
          ),
        ),
        this.#list.root,
        this.#state,
      ),
      this.#footer(),
    );
    this.root.addEventListener("submit", (event) => {
      event.preventDefault();
      void this.#finish();
    });
    this.root.addEventListener("keydown", (event) => this.#press(event));
  }

  async start(): Promise<void> {
    const { select, folder, name } = this.#content;
    if (select === "save") {
      this.#name.focus();
      // The name without its ending, which is rarely what the user wants to change.
      const ending = name.lastIndexOf(".");
      // For "report.txt" this selects 0 to 6, which is "report". A name with no dot, or with its
      // only dot at the start as in ".profile", is selected whole.
      this.#name.setSelectionRange(0, ending > 0 ? ending : name.length);
    } else this.#list.root.focus();
    await this.#visit(folder, name);
  }

  #tools(): Node[] {
    const tool = (drawing: Drawing, label: string, onclick: () => void) =>
      element(
        "button",
        { type: "button", className: "tool", title: label, ariaLabel: label, onclick },
        icon(drawing),
      );
    const { texts } = this.#content;
    const hidden = tool("hidden", texts["shell.files.hidden"], () => {
      this.#hidden = !this.#hidden;
      hidden.ariaPressed = String(this.#hidden);
      this.#show();
    });
    hidden.ariaPressed = "false";
    const tools = [tool("up", texts["shell.files.up"], () => this.#goUp()), this.#trail.root, hidden];
    const makes = this.#content.select === "save" || this.#content.select === "directory";
    if (makes) tools.push(tool("newFolder", texts["shell.files.newFolder"], () => void this.#makeFolder()));
    return tools;
  }

  #footer(): HTMLElement {
    const { select, filters, texts } = this.#content;
    const types = element("select", {
      ariaLabel: texts["shell.files.type"],
      onchange: () => {
        this.#extensions = filters[types.selectedIndex]?.extensions ?? [];
        this.#show();
      },
    });
    types.append(...filters.map(({ name, extensions }) => element("option", {}, typeName(name, extensions))));
    const cancel = element("button", { type: "button", onclick: () => void invoke("finish", []) });
    cancel.append(texts["shell.files.cancel"]);
    return element(
      "footer",
      {},
      ...(select === "save"
        ? [element("label", { className: "field" }, texts["shell.files.fileName"], this.#name)]
        : []),
      ...(filters.length > 0 && select !== "directory" ? [types] : []),
      this.#note,
      cancel,
      this.#confirm,
    );
  }

  async #visit(path: string, name = ""): Promise<void> {
    // Taken before the request goes out, so that a visit still under way is outdated from this
    // moment, whichever answer comes first.
    const turn = ++this.#turn;
    this.#note.textContent = "";
    let folder: Folder;
    try {
      folder = await invoke("visit", path);
    } catch {
      // Only the latest visit may report its failure; an older one would put its message beside a
      // newer folder.
      if (turn === this.#turn) this.#note.textContent = this.#content.texts["shell.files.unreadable"];
      return;
    }
    if (turn !== this.#turn) return;
    this.#folder = folder;
    // The entries go first, because clearing the list also refreshes it, and its height comes from
    // what the entries then show.
    this.#entries.clear();
    this.#list.clear();
    // The list empties its own selection without calling back, so the copy kept here is reset
    // separately. This also runs #update, now that #folder is set.
    this.#select([]);
    this.#trail.show(folder);
    for (const place of this.#places.querySelectorAll("button")) {
      place.ariaCurrent = place.value === folder.path ? "location" : null;
    }
    await this.#read(turn, name);
  }

  async #read(turn: number, name: string): Promise<void> {
    this.#state.textContent = this.#content.texts["shell.files.loading"];
    let wanted = name;
    // Each request brings the next batch of names, and an empty batch ends the folder. A failed
    // request is turned into an empty batch, so the names that have arrived stay.
    for (;;) {
      const names = await invoke("more").catch((): string[] => []);
      if (turn !== this.#turn) return;
      if (names.length === 0) break;
      this.#entries.add(names);
      this.#list.refresh();
      if (this.#entries.shown.length > 0) this.#state.textContent = "";
      // Nothing is selected when saving, because #select would write a file's name over what the
      // user may have typed in the meantime.
      if (wanted === "" || this.#content.select === "save" || !names.includes(wanted)) continue;
      this.#list.select(wanted);
      wanted = "";
    }
    this.#showState();
  }

  #showState(): void {
    this.#state.textContent = this.#entries.shown.length > 0 ? "" : this.#content.texts["shell.files.empty"];
  }

  #show(): void {
    this.#entries.show({ hidden: this.#hidden, extensions: this.#extensions });
    this.#list.refresh();
    this.#showState();
  }

  /**
   * A path to a file leads to the folder around it, with the file selected there: cutting "b.txt"
   * off "/a/b.txt" leaves "/a/".
   */
  async #goTo(typed: string): Promise<void> {
    const target = await invoke("resolve", typed);
    if (target.kind === "folder") await this.#visit(target.path);
    else if (target.kind === "file")
      await this.#visit(target.path.slice(0, -target.name.length), target.name);
    else this.#note.textContent = this.#content.texts["shell.files.unreadable"];
  }

  /**
   * The last step of the trail is the current folder, the one before it the parent. The name of
   * the folder being left goes along, so that it is selected in the parent. With a single step
   * nothing happens.
   */
  #goUp(): void {
    const { trail } = this.#folder;
    const above = trail.at(-2);
    if (above) void this.#visit(above.path, trail.at(-1)?.name);
  }

  #select(entries: readonly Entry[]): void {
    this.#selection = entries;
    const [first] = entries;
    // Picking a file takes its name into the field. Folders and an empty selection leave the typed
    // name alone.
    if (this.#content.select === "save" && first && !first.folder) this.#name.value = first.name;
    this.#note.textContent =
      entries.length > 1
        ? this.#content.texts["shell.files.selected"].replace("{count}", String(entries.length))
        : "";
    this.#update();
  }

  /** Until the first folder has been read there is nothing to choose, and no place to save at. */
  get #hasFolder(): boolean {
    return this.#folder.path !== "";
  }

  /**
   * Saving needs a name that isn't blank, and opening needs a selection. Choosing a directory
   * needs neither, since the current folder itself is then the answer.
   */
  #update(): void {
    const { select } = this.#content;
    const ready = select === "save" ? this.#name.value.trim() !== "" : this.#selection.length > 0;
    this.#confirm.disabled = !this.#hasFolder || (!ready && select !== "directory");
  }

  #open(entry: Entry): void {
    if (entry.folder) void this.#visit(this.#pathOf(entry.name));
    else if (this.#content.select !== "directory") void this.#finish();
  }

  #pathOf(name: string): string {
    return this.#folder.path + name;
  }

  /**
   * When opening, a single selected folder is entered instead of being the answer. In a mixed
   * selection the folders are left out and the files are sent; several folders alone do nothing.
   */
  async #finish(): Promise<void> {
    if (!this.#hasFolder) return;
    const { select } = this.#content;
    if (select === "save") return this.#save();
    const [first] = this.#selection;
    if (select === "directory") {
      await invoke("finish", [first ? this.#pathOf(first.name) : this.#folder.path]);
    } else if (first?.folder && this.#selection.length === 1) {
      await this.#visit(this.#pathOf(first.name));
    } else {
      const files = this.#selection.filter(({ folder }) => !folder);
      if (files.length > 0)
        await invoke(
          "finish",
          files.map(({ name }) => this.#pathOf(name)),
        );
    }
  }

  async #save(): Promise<void> {
    const typed = this.#name.value.trim();
    const [extension = "*"] = this.#extensions;
    const target = await invoke("resolve", typed, extension === "*" ? undefined : extension);
    if (target.kind === "folder") {
      // The typed text named a folder, so the field returns to the proposed name before that
      // folder is entered.
      this.#name.value = this.#content.name;
      await this.#visit(target.path);
    } else if (target.kind === "invalid") {
      this.#note.textContent = this.#content.texts["shell.files.nameInvalid"];
    } else if (target.kind === "new" || (await confirmReplacement(this.#content.texts, target.name))) {
      // Reached at once for a new file, but for an existing one only after the user agrees to
      // replace it. Declining leaves the dialog open.
      await invoke("finish", [target.path]);
    }
  }

  async #makeFolder(): Promise<void> {
    const name = await askName(this.#content.texts);
    if (name === undefined) return;
    try {
      // Built before the wait, so that it still refers to the present folder if a visit ends in
      // the meantime.
      const path = this.#pathOf(name);
      await invoke("createFolder", name);
      await this.#visit(path);
    } catch {
      this.#note.textContent = this.#content.texts["shell.files.newFolderFailed"];
    }
  }

  /**
   * Keys that the list has used stop there and don't arrive here. Backspace goes up only from the
   * list itself, because in a text field it has to delete characters.
   */
  #press(event: KeyboardEvent): void {
    if (isInputMethodKey(event)) return;
    const { altKey, ctrlKey, metaKey, target } = event;
    const key = shortcutKey(event);
    const command = ctrlKey || metaKey;
    if (key === "Escape") void invoke("finish", []);
    else if (
      (key === "ArrowUp" && (altKey || metaKey)) ||
      (key === "Backspace" && target === this.#list.root)
    )
      this.#goUp();
    else if (command && key.toLowerCase() === "l") this.#trail.edit();
    else return;
    event.preventDefault();
  }
}

/**
 * Gives, for example, "Images (*.png, *.jpg)", while a filter that includes "*" shows its bare
 * name.
 */
const typeName = (name: string, extensions: readonly string[]) =>
  extensions.includes("*") ? name : `${name} (${extensions.map((each) => `*.${each}`).join(", ")})`;
