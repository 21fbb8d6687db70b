import { randomBytes } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import path from "node:path";
import type { ShellWindowOptions } from "../interface.ts";
import type { PageSchemes } from "./schemes.ts";
import { pageScript } from "./shellScript.ts";

const types: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".txt": "text/plain; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".avif": "image/avif",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".wasm": "application/wasm",
  ".pdf": "application/pdf",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
};

/** The builder puts a hash of their content into the names of scripts and styles. */
const hashedName = /-[\w-]{8}\.(?:js|css)$/;

const policy = /<meta[^>]+content-security-policy[^>]+>/i;

/** The application's scripts that run before those of an entry page. */
interface EntryScripts {
  /** Read while the browser opens the window, which then waits for it. */
  readonly bridge: Promise<string>;
  readonly pageScript: string | undefined;
}

/** The folders of the application's pages, each served under its own name. */
export class PageFiles {
  readonly #origin: string;
  readonly #schemes: PageSchemes;
  readonly #folders = new Map<string, string>();
  /** By the path of the entry page. */
  readonly #entries = new Map<string, EntryScripts>();
  /** Under which a page and its bridge find each other. */
  readonly linkName = randomBytes(16).toString("hex");
  /** The browser gives a window the icon that it finds at the page's origin. */
  #icon: string | undefined;

  constructor(origin: string, schemes: PageSchemes) {
    this.#origin = origin;
    this.#schemes = schemes;
  }

  address({ page, bridge, pageScript, icon, query }: ShellWindowOptions): { entry: string; url: string } {
    const folder = path.dirname(path.resolve(page));
    const entryPath = `/${this.#name(folder)}/${encodeURIComponent(path.basename(page))}`;
    const entryScripts = { bridge: readFile(bridge, "utf8"), pageScript };
    entryScripts.bridge.catch(() => undefined);
    this.#entries.set(entryPath, entryScripts);
    this.#icon = icon;
    const entry = this.#origin + entryPath;
    const search = new URLSearchParams(query).toString();
    return { entry, url: search === "" ? entry : `${entry}?${search}` };
  }

  /** The bridge script of an entry page. */
  async bridge(entry: string): Promise<string> {
    return (await this.#entries.get(new URL(entry).pathname)?.bridge) ?? "";
  }

  /** The folder's own name, so that a page keeps its address wherever the application is installed. */
  #name(folder: string): string {
    const base = encodeURIComponent(path.basename(folder));
    for (let count = 1; ; count += 1) {
      const name = count === 1 ? base : `${base}-${count}`;
      const known = this.#folders.get(name);
      if (known === undefined) this.#folders.set(name, folder);
      if (known === undefined || known === folder) return name;
    }
  }

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(request.url ?? "", this.#origin);
    const scripts = this.#entries.get(pathname);
    const topFrame = request.headers["sec-fetch-dest"] === "document";
    // Only an entry page may become a window's document, and no service worker may respond in its place.
    const refused = topFrame ? !scripts : request.headers["service-worker"] !== undefined;
    const file = refused ? undefined : this.#file(pathname);
    const status = file === undefined ? undefined : await stat(file).catch(() => undefined);
    if (file === undefined || !status?.isFile()) {
      // The browser requests a favicon on its own, and would log an error in the page for a 404.
      response.writeHead(pathname === "/favicon.ico" ? 204 : 404).end();
      return;
    }
    response.setHeader("content-type", types[path.extname(file).toLowerCase()] ?? "application/octet-stream");
    response.setHeader("x-content-type-options", "nosniff");
    if (scripts) {
      response.setHeader("cache-control", "no-store");
      const html = await readFile(file, "utf8");
      response.end(topFrame ? await this.#withScript(html, scripts) : html);
      return;
    }
    const version = `"${status.size}-${status.mtimeMs}"`;
    response.setHeader("etag", version);
    response.setHeader("cache-control", hashedName.test(file) ? "max-age=31536000, immutable" : "no-cache");
    if (request.headers["if-none-match"] === version) response.writeHead(304).end();
    else response.end(await readFile(file));
  }

  async #withScript(html: string, scripts: EntryScripts): Promise<string> {
    const application = scripts.pageScript === undefined ? "" : await readFile(scripts.pageScript, "utf8");
    const script = pageScript(application, this.#schemes.namesForPage(), this.linkName);
    // These can occur only in a script's strings and regular expressions, where escaping them is harmless.
    const text = script.replaceAll(/<(?=\/script|!--)/gi, "\\x3c");
    const widened = html.replace(policy, (tag) => this.#schemes.addresses.widenPolicy(tag));
    // Before everything else in the head: the page's own policy and scripts come after it.
    const start = (/^.*?<head[^>]*>/is.exec(widened)?.[0] ?? "").length;
    return `${widened.slice(0, start)}<script>${text}</script>${widened.slice(start)}`;
  }

  #file(pathname: string): string | undefined {
    if (pathname === "/favicon.ico") return this.#icon;
    const [, name = "", ...rest] = pathname.split("/");
    const folder = this.#folders.get(name);
    if (folder === undefined) return undefined;
    const file = path.join(folder, decodeURIComponent(rest.join("/")));
    return file.startsWith(folder + path.sep) && !file.includes("\0") ? file : undefined;
  }
}
