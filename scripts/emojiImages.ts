/*
 * Adds to the bundle each Twemoji file that is named after a single code point and for which
 * emojiImageName gives a name. Sequences such as 1f468-200d-1f469.svg don't match the pattern,
 * which allows no hyphen.
 */
import { readdirSync, readFileSync } from "node:fs";
import type { Plugin } from "vite";
import { emojiImageName } from "../shared/client-sdk/text/emoji.ts";

const folder = new URL("./", import.meta.resolve("@twemoji/svg/package.json"));

/** Ships the Twemoji graphics (CC-BY 4.0) that the composer can ask for. */
export const emojiImages: Plugin = {
  name: "emoji-images",
  generateBundle() {
    for (const file of readdirSync(folder)) {
      const code = /^([\da-f]+)\.svg$/.exec(file)?.[1];
      // For 2764.svg this asks about U+2764 followed by U+FE0F, which selects the emoji
      // presentation.
      if (!code || !emojiImageName(`${String.fromCodePoint(Number.parseInt(code, 16))}\uFE0F`)) continue;
      const source = readFileSync(new URL(file, folder));
      this.emitFile({ type: "asset", fileName: `assets/twemoji/${file}`, source });
    }
  },
};
