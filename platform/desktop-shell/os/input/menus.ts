/*
 * Turns menu definitions into accelerators and context menus for the pages of windows. follow
 * registers a window's input until the window closes, and setApplicationMenu replaces the
 * accelerators and sends their names to each registered input. A pressed accelerator and a picked
 * popup entry end in the same step, which carries out the entry's role and its click.
 */
import type { MenuItem, ShellMenus, ShellWindow } from "../../interface.ts";
import { acceleratorCombination } from "./keys.ts";
import type { PageInput } from "./pageInput.ts";

type MenuEntry = Exclude<MenuItem, "separator">;

/** There is no menu bar: the application's menu lives on in its accelerators, which work in every window. */
export class Menus implements ShellMenus {
  readonly #platform: NodeJS.Platform;
  readonly #quit: () => void;
  /** The input of a window's page. */
  readonly #inputs = new Map<ShellWindow, PageInput>();
  #accelerators = new Map<string, MenuEntry>();

  constructor(platform: NodeJS.Platform, quit: () => void) {
    this.#platform = platform;
    this.#quit = quit;
  }

  follow(window: ShellWindow, input: PageInput): void {
    this.#inputs.set(window, input);
    window.once("closed", () => this.#inputs.delete(window));
    // A window that comes after the menu was set gets the current accelerators here.
    input.setAccelerators([...this.#accelerators.keys()]);
  }

  setApplicationMenu(items: readonly MenuItem[]): void {
    // When two items share a combination, the later one wins.
    this.#accelerators = new Map(this.#collect(items));
    for (const input of this.#inputs.values()) input.setAccelerators([...this.#accelerators.keys()]);
  }

  /** An accelerator was pressed in the window. */
  accelerate(window: ShellWindow, combination: string): void {
    const entry = this.#accelerators.get(combination);
    if (entry) this.#choose(window, entry);
  }

  popup(
    window: ShellWindow,
    items: readonly MenuItem[],
    { x, y }: { readonly x: number; readonly y: number },
  ) {
    // Separators become null and keep their position, so the index that comes back fits the items.
    const labels = items.map((item) => (item === "separator" ? null : (item.label ?? "")));
    const choose = async () => {
      const index = await this.#inputs.get(window)?.openMenu({ labels, x, y });
      // Without a choice the index is -1, which finds no item.
      const item = items[index ?? -1];
      if (item && item !== "separator") this.#choose(window, item);
    };
    // The page has gone with its menu.
    choose().catch(() => undefined);
  }

  #choose(window: ShellWindow, { role, click }: MenuEntry): void {
    // Roles other than "quit" are edits in the window's page. A click handler runs in addition to
    // a role.
    if (role === "quit") this.#quit();
    else if (role) this.#inputs.get(window)?.edit(role);
    click?.();
  }

  *#collect(items: readonly MenuItem[]): Generator<[string, MenuEntry]> {
    for (const item of items) {
      if (item === "separator") continue;
      if (item.accelerator) yield [acceleratorCombination(item.accelerator, this.#platform), item];
      // Submenus are walked to any depth, as only their accelerators matter here.
      yield* this.#collect(item.submenu ?? []);
    }
  }
}
