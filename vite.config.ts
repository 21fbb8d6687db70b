import tailwindcss from "@tailwindcss/vite";
import { defineConfig } from "vite";

export default defineConfig({
  root: "src/renderer",
  base: "./",
  plugins: [tailwindcss()],
  build: {
    outDir: "../../dist/renderer",
    emptyOutDir: true,
    target: "esnext",
    modulePreload: false,
    reportCompressedSize: false,
  },
});
