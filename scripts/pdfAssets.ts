import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Plugin } from "vite";

/** Ships what the PDF renderer fetches on demand: character maps for CJK fonts, standard fonts and image decoders. */
export const pdfAssets: Plugin = {
  name: "pdf-assets",
  generateBundle() {
    const cwd = path.join(import.meta.dirname, "../node_modules/pdfjs-dist");
    for (const file of globSync("{cmaps,standard_fonts,wasm}/*", { cwd })) {
      this.emitFile({
        type: "asset",
        fileName: `pdf/${file.replaceAll("\\", "/")}`,
        source: readFileSync(path.join(cwd, file)),
      });
    }
  },
};
