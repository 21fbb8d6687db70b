import tailwindcss from "@tailwindcss/vite";
import { defineConfig } from "vite";
import { firstPicture } from "./scripts/firstPicture.ts";
import { pageMessageTables } from "./scripts/messageTables.ts";

export default defineConfig({
  root: "src/renderer",
  base: "./",
  plugins: [tailwindcss(), pageMessageTables, firstPicture("./src/renderer/firstPicture.tsx")],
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
