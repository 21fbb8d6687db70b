import tailwindcss from "@tailwindcss/vite";
import { defineConfig } from "vite";
import { emojiImages } from "./scripts/emojiImages.ts";
import { firstPicture } from "./scripts/firstPicture.ts";
import { pageMessageTables } from "./scripts/messageTables.ts";
import { pdfAssets } from "./scripts/pdfAssets.ts";

export default defineConfig({
  root: "src/renderer",
  base: "./",
  plugins: [
    tailwindcss(),
    pageMessageTables,
    emojiImages,
    pdfAssets,
    firstPicture("./src/renderer/firstPicture.tsx"),
  ],
  worker: { format: "es" },
  build: {
    outDir: "../../dist/renderer",
    emptyOutDir: true,
    target: "esnext",
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    // Libraries mark what a server may not run, which means nothing here.
    rolldownOptions: { checks: { moduleLevelDirective: false } },
  },
});
