/**
 * Makes every form of the brand mark from its drawing, `corvane-logo-light.svg`: the dark logo, the
 * transparent graphic, the application's icon for pages, and the icons in `resources/`. To be run after a change of the drawing.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { findBrowser } from "../platform/desktop-shell/browser/find.mjs";

const root = path.dirname(import.meta.dirname);
const brand = path.join(root, "shared", "product-ui", "brand");
const resources = path.join(root, "resources");

/** The two colours of the drawing, and what they are elsewhere. */
const light = ["#19282e", "#196a8d"] as const;
const dark = ["#e5ebec", "#5fb4d8"] as const;
const onAnyGround = ["#1d7ba3", "#5fb4d8"] as const;
const onTile = ["#ffffff", "#a5dcf1"] as const;

const drawing = readFileSync(path.join(brand, "corvane-logo-light.svg"), "utf8");
const inColours = ([first, second]: readonly [string, string]) =>
  drawing.replace(light[0], first).replace(light[1], second);

/** The mark on its own ground, which shows on any desktop. It takes more of the tile when that is small. */
function icon(share: number): string {
  const mark = inColours(onTile).replace(
    "<svg ",
    `<svg x="${32 - 32 * share}" y="${32 - 32 * share}" width="${64 * share}" height="${64 * share}" `,
  );
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><defs><linearGradient id="ground" x2="0" y2="1"><stop stop-color="#1d7ba3"/><stop offset="1" stop-color="#125473"/></linearGradient></defs><rect width="64" height="64" rx="14" fill="url(#ground)"/>${mark}</svg>\n`;
}

/** Lets the browser draw each picture in its size. */
function render(pictures: readonly { svg: string; size: number }[]): Buffer[] {
  const browser = findBrowser();
  if (!browser) throw new Error("There is no browser to draw the icons with");
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-brand-"));
  const page = path.join(folder, "page.html");
  const images = pictures.map(({ svg, size }) => {
    return `<img width="${size}" height="${size}" src="data:image/svg+xml,${encodeURIComponent(svg)}">`;
  });
  writeFileSync(
    page,
    `${images.join("")}<script>
      onload = () => {
        const drawn = Array.from(document.images, (image) => {
          const canvas = document.createElement("canvas");
          canvas.width = canvas.height = image.width;
          canvas.getContext("2d").drawImage(image, 0, 0, image.width, image.width);
          return canvas.toDataURL().split(",")[1];
        });
        document.documentElement.textContent = drawn.join();
      };
    </script>`,
  );
  try {
    const options = ["--headless=new", "--dump-dom", `--user-data-dir=${folder}`];
    // Its sandbox refuses to run for root.
    if (process.getuid?.() === 0) options.push("--no-sandbox");
    const dom = execFileSync(browser, [...options, page], {
      encoding: "utf8",
      maxBuffer: 64 * 1024 * 1024,
      stdio: ["ignore", "pipe", "ignore"],
    });
    return dom
      .replace(/<[^>]*>/g, "")
      .split(",")
      .map((picture) => Buffer.from(picture, "base64"));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** An .ico file: a header, a directory entry a picture, and the pictures as PNG. */
function icoFile(pictures: readonly { size: number; png: Buffer }[]): Buffer {
  const header = Buffer.alloc(6 + 16 * pictures.length);
  header.writeUInt16LE(1, 2);
  header.writeUInt16LE(pictures.length, 4);
  let offset = header.length;
  pictures.forEach(({ size, png }, index) => {
    const entry = 6 + 16 * index;
    header.writeUInt8(size % 256, entry);
    header.writeUInt8(size % 256, entry + 1);
    header.writeUInt16LE(1, entry + 4);
    header.writeUInt16LE(32, entry + 6);
    header.writeUInt32LE(png.length, entry + 8);
    header.writeUInt32LE(offset, entry + 12);
    offset += png.length;
  });
  return Buffer.concat([header, ...pictures.map(({ png }) => png)]);
}

const sizes = [16, 20, 24, 32, 40, 48, 64, 128, 256, 512];
const [transparent, ...pngs] = render([
  { size: 192, svg: inColours(onAnyGround) },
  ...sizes.map((size) => ({ size, svg: icon(size <= 32 ? 0.78 : 0.66) })),
]);
const pictures = sizes.map((size, index) => ({ size, png: pngs[index] as Buffer }));

writeFileSync(path.join(brand, "corvane-logo-dark.svg"), inColours(dark));
for (const file of ["corvane-logo-light.svg", "corvane-logo-dark.svg"]) {
  writeFileSync(path.join(root, "src/renderer/public/brand", file), readFileSync(path.join(brand, file)));
}
writeFileSync(
  path.join(root, "src/renderer/public/brand/corvane-logo-mark-transparent.png"),
  transparent as Buffer,
);
writeFileSync(path.join(brand, "corvane-icon.svg"), icon(0.78));
writeFileSync(path.join(resources, "icon.png"), pictures.at(-1)?.png as Buffer);
writeFileSync(path.join(resources, "icon.ico"), icoFile(pictures.slice(0, -1)));
