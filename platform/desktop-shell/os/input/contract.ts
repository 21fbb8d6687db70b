import type { ContextMenuRequest, KeyInput } from "../../interface.ts";

/** The messages exchanged with the shell's script in each frame of a page. */

export interface InputRules {
  /** Combinations that neither the page nor the browser gets. */
  readonly consumed: readonly string[];
  /** Combinations of the application menu, for which the page comes first. */
  readonly accelerators: readonly string[];
  /** Whether the page takes no input at all, because a dialog in another window waits for its answer. */
  readonly held: boolean;
}

export type InputMessage =
  | { readonly consumed: KeyInput }
  /** A link that wants a window. */
  | { readonly newWindow: string; readonly opener: string }
  /** The user turned to the page although it is held. */
  | { readonly held: true }
  /** A key for the open menu of an embedded frame, which the top frame draws. */
  | { readonly menuKey: KeyInput }
  /** The user went on in the embedded frame. */
  | { readonly menuLeft: true }
  | { readonly accelerator: string }
  /** In an embedded frame the place is one of the whole window, its frame and title included. */
  | { readonly contextMenu: ContextMenuRequest; readonly embedded: boolean };

/** Names of the entries of a context menu, or null for a line between two groups. */
export interface MenuContent {
  readonly labels: readonly (string | null)[];
  readonly x: number;
  readonly y: number;
}
