import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Plugin } from "vite";

const SLOT =
  /(\b(?:assistant|pinnedActions|railTools|services|sidebarSections): async \(\) => \(await import\()"([^"]+)"(\)\)\.(\w+))/g;
const DOMAIN = /[\\/]src[\\/]renderer[\\/].*domain\.ts$/;
const SURFACES = "src/renderer/surfaces.ts";
const ALL_SLOTS = "all-slots";

const slotsOf = (domain: string) =>
  [...readFileSync(domain, "utf8").matchAll(SLOT)].map(([, , module = "", , name = ""]) => ({
    file: path.join(path.dirname(domain), module),
    name,
  }));

const allSlots = (root: string) =>
  globSync("src/renderer/**/domain.ts", { cwd: root }).flatMap((domain) => slotsOf(path.join(root, domain)));

/** The modules with which domains fill the main window's slots: every workspace loads all of them at once. */
export const slotModules = (root: string): string[] =>
  allSlots(root).map(({ file }) => path.relative(root, file));

/** The pages of the windows beside the main one. */
export const surfaceModules = (root: string): string[] =>
  [...readFileSync(path.join(root, SURFACES), "utf8").matchAll(/import\("([^"]+)"\)/g)].map(
    ([, module = ""]) => path.join(path.dirname(SURFACES), module),
  );

/** Has a page request them as one module, rather than each by itself. */
export const slotsTogether = (root: string): Plugin => ({
  name: "slots-together",
  enforce: "pre",
  resolveId: { filter: { id: new RegExp(`^${ALL_SLOTS}$`) }, handler: (id) => `\0${id}` },
  load: {
    filter: { id: new RegExp(`^\0${ALL_SLOTS}$`) },
    handler: () =>
      allSlots(root)
        .map(({ file, name }) => `export { ${name} } from ${JSON.stringify(file)};`)
        .join("\n"),
  },
  transform: {
    filter: { id: DOMAIN },
    handler: (code) => code.replace(SLOT, `$1"${ALL_SLOTS}"$3`),
  },
});
