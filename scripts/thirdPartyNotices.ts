import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import type { Plugin } from "vite";
import { THIRD_PARTY_NOTICES } from "../shared/client-sdk/updates/notices.ts";

const root = path.dirname(import.meta.dirname);
const NOTICE_FILE = /^(?:licen[cs]e|copying|notice|copyright)/i;

/** What reaches a build as the output of a tool. */
const TOOLS = ["node_modules/@twemoji/svg", "node_modules/tailwindcss"];

/** What a build has from no package, or under terms that its package doesn't name. */
const OTHERS = `Emoji (assets/twemoji): Twemoji, copyright Twitter, Inc and other contributors, licensed under CC-BY 4.0,
https://creativecommons.org/licenses/by/4.0/

Music, portraits and digital partners (assets/onboarding, assets/digital-companions): by the makers of Corvane.

Logos of model providers and file types (assets/provider-logos, assets/file-type-icons): trademarks of their owners.`;

interface InstalledPackage {
  readonly name?: string;
  readonly version?: string;
  readonly license?: unknown;
  readonly licenses?: unknown;
  readonly author?: unknown;
  readonly repository?: unknown;
}

/** Also those of what a package itself took from others, in the folders where that lies. */
async function noticesIn(folder: string, depth = 1): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const texts = entries.map(async (entry): Promise<string[]> => {
    const file = path.join(folder, entry.name);
    if (entry.isFile() && NOTICE_FILE.test(entry.name) && !/\.[cm]?[jt]s$/.test(entry.name))
      return [(await readFile(file, "utf8")).trim()];
    return entry.isDirectory() && entry.name !== "node_modules" && depth > 0
      ? noticesIn(file, depth - 1)
      : [];
  });
  return (await Promise.all(texts)).flat();
}

const described = (value: unknown) => (typeof value === "string" ? value : (JSON.stringify(value) ?? ""));

async function noticeOf(location: string): Promise<{ name: string; text: string } | undefined> {
  const folder = path.join(root, location);
  const manifest = await readFile(path.join(folder, "package.json"), "utf8").catch(() => undefined);
  // It is for another system.
  if (manifest === undefined) return undefined;
  const { name, version, license, licenses, author, repository } = JSON.parse(manifest) as InstalledPackage;
  const texts = await noticesIn(folder);
  const terms = [license ?? licenses, author, repository].map(described).filter(Boolean).join("\n");
  return { name: `${name} ${version}`, text: texts.length > 0 ? texts.join("\n\n") : terms };
}

/** The notices of all that a build may hold of others: those of one text stand together. */
export async function collectNotices(): Promise<string> {
  const lock = await readFile(path.join(root, "package-lock.json"), "utf8");
  const { packages } = JSON.parse(lock) as {
    packages: Readonly<Record<string, { readonly dev?: boolean; readonly link?: boolean }>>;
  };
  const shipped = Object.entries(packages).flatMap(([location, { dev, link }]) =>
    location.includes("node_modules/") && !dev && !link ? location : [],
  );
  const notices = await Promise.all([...shipped, ...TOOLS].map(noticeOf));
  const byText = Map.groupBy(
    notices.filter((notice) => notice !== undefined),
    ({ text }) => text,
  );
  const parts = [...byText].map(([text, sharers]) => {
    const names = [...new Set(sharers.map(({ name }) => name))];
    return `${names.join(", ")}\n\n${text}`;
  });
  return `${[OTHERS, ...parts].join(`\n\n${"-".repeat(80)}\n\n`)}\n`;
}

/** Ships them as one file, which the settings page shows. */
export const thirdPartyNotices: Plugin = {
  name: "third-party-notices",
  async generateBundle() {
    this.emitFile({ type: "asset", fileName: THIRD_PARTY_NOTICES, source: await collectNotices() });
  },
};
