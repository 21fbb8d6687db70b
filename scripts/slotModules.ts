import { globSync, readFileSync } from "node:fs";
import path from "node:path";

const SLOT =
  /\b(?:pinnedActions|railTools|services|sidebarSections): async \(\) => \(await import\("([^"]+)"\)\)/g;

/** The modules with which domains fill the main window's slots: every workspace loads all of them at once. */
export const slotModules = (root: string): string[] =>
  globSync("src/renderer/**/domain.ts", { cwd: root }).flatMap((domain) =>
    [...readFileSync(path.join(root, domain), "utf8").matchAll(SLOT)].map(([, module = ""]) =>
      path.join(path.dirname(domain), module),
    ),
  );
