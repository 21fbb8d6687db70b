/*
 * Measures how long a bare headless browser takes from its start until a page's script has run. A
 * local server hands out one page, whose script fetches "/loaded", and that request settles the
 * promise the function waits for. The server has to listen before the browser starts, because its
 * port goes into the browser's address. The caller gets the time and an async disposal that ends
 * the browser, the server and the profile folder in that order.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { findBrowser } from "../../platform/desktop-shell/browser/find.mjs";

/** The browser alone, which the application is compared with. Resolves once its window has loaded and run a page. */
export async function openEmptyWindow() {
  const profile = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
  const loaded = Promise.withResolvers<void>();
  const server = createServer((request, response) => {
    if (request.url === "/loaded") loaded.resolve();
    response.setHeader("content-type", "text/html");
    response.end(request.url === "/" ? '<script>fetch("/loaded")</script>' : "");
  });
  // Port 0 lets the system pick a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const start = performance.now();
  const browser = spawn(
    findBrowser() as string,
    [
      "--headless=new",
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      "--no-first-run",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      `--user-data-dir=${profile}`,
      `--app=http://127.0.0.1:${port}/`,
      "--remote-debugging-pipe",
    ],
    { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
  );
  await loaded.promise;
  return {
    loadedAfterMs: performance.now() - start,
    async [Symbol.asyncDispose]() {
      // The listener is attached before the pipes are closed, so the exit can't be missed.
      const ended = new Promise((resolve) => browser.on("exit", resolve));
      // With --remote-debugging-pipe the browser takes commands on descriptor 3 and answers on 4.
      // Closing them makes it exit.
      browser.stdio[3]?.destroy();
      browser.stdio[4]?.destroy();
      await ended;
      server.close();
      server.closeAllConnections();
      // Only after the exit, since a running browser still writes to its profile.
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
