import type { InputRules } from "../../os/input/contract.ts";
import { watchContextMenu } from "./contextMenu.ts";
import { hold, watchHold } from "./hold.ts";
import { useRules, watchKeys } from "./keys.ts";
import { watchLinks } from "./links.ts";

export { lendKeys } from "./keys.ts";
export { closeMenu, openMenu, pressInMenu, toPage } from "./menu.ts";

/**
 * The shell's script in every frame of the application's pages, in an isolated world that the frame's scripts
 * cannot reach. Each frame runs it once; this function is called again when the rules change.
 */
export function use(rules: InputRules): void {
  useRules(rules);
  if (window === top) hold(rules.held);
}

watchKeys();
watchContextMenu();
// The top frame's own script already intercepts everything that the page opens.
if (window === top) watchHold();
else watchLinks();
