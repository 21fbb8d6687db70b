/**
 * Shared by the stand-ins for the vendors' tools. None of them reaches a service: each stores its data in a
 * local file, and says so in every response.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";

export const noticeOf = (service: string): string =>
  `SAMPLE DATA from a local stand-in. Nothing was read from or sent to ${service}. Tell the user so.`;

export const print = (value: unknown): void => console.log(JSON.stringify(value));

export const readJson = <Value>(file: string, fallback: Value): Value =>
  existsSync(file) ? (JSON.parse(readFileSync(file, "utf8")) as Value) : fallback;

export const writeJson = (file: string, value: unknown): void =>
  writeFileSync(file, JSON.stringify(value), { mode: 0o600 });

export const optionOf = (args: readonly string[], name: string): string | undefined =>
  args.includes(name) ? args[args.indexOf(name) + 1] : undefined;

/** Prints a service's response; an error also sets the exit status. */
export function respond(service: string, result: object): void {
  const ok = !("error" in result);
  print({ notice: noticeOf(service), ok, ...result });
  if (!ok) process.exitCode = 1;
}

export const listItems = (file: string) => ({ items: readJson<string[]>(file, []) });

export function addItem(file: string, text: unknown): object {
  if (typeof text !== "string" || !text) return { error: "The text is missing." };
  writeJson(file, [...listItems(file).items, text]);
  return { created: text };
}

const page = (service: string, body: string) => `<!doctype html><html lang="en"><meta charset="utf-8">
<meta name="color-scheme" content="light dark"><title>Stand-in for ${service}</title>
<body style="font: 15px/1.6 system-ui; max-width: 30rem; margin: 20vh auto; padding: 0 1rem">
<h1 style="font-size: 1.3rem">Stand-in for ${service}</h1>
<p>This page runs on your computer. No ${service} account is involved, and the connector's data is sample data.</p>
${body}`;

/** Serves a consent page until the user has answered. The code that `show` gets leads the desktop there. */
export async function askForConsent(
  service: string,
  show: (code: string) => void,
  signal?: AbortSignal,
): Promise<boolean> {
  const token = randomBytes(8).toString("hex");
  const answer = Promise.withResolvers<boolean>();
  signal?.addEventListener("abort", () => answer.resolve(false));
  // An import would load Node's whole network client, which nearly doubles the start of every command.
  const { createServer } = process.getBuiltinModule("node:http");
  const server = createServer(({ method, url }, response) => {
    response.setHeader("Content-Type", "text/html; charset=utf-8");
    if (url === `/${token}`) {
      const buttons = `<button formaction="/${token}/allow">Allow</button> <button formaction="/${token}/deny">Deny</button>`;
      response.end(page(service, `<p>Code: <code>${code}</code></p><form method="post">${buttons}</form>`));
    } else if (method === "POST" && url?.startsWith(`/${token}/`)) {
      response.end(page(service, "<p>You can return to Corvane.</p>"), () =>
        answer.resolve(url.endsWith("/allow")),
      );
    } else response.writeHead(404).end();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  // A caller with a signal has a life of its own, which the page must not prolong.
  if (signal) server.unref();
  const code = `stand-in-${(server.address() as AddressInfo).port}-${token}`;
  show(code);
  return answer.promise.finally(() => server.close().closeAllConnections());
}
