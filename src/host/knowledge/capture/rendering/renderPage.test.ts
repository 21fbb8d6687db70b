/*
 * Runs renderPage in a real hidden browser opened through the desktop shell, and checks the markup
 * it returns together with the requests that came out. The helper `render` puts one request
 * handler behind the guarded fetcher, so that a test sees both the outcome and the host and path
 * of whatever was fetched. One test also runs a bare server that counts connections, to notice
 * traffic that goes around the handler. A shell is opened for each rendering unless the test
 * passes its own.
 */
import { createServer } from "node:http";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { openDesktopShell, type DesktopShell } from "../../../../../platform/desktop-shell/index.ts";
import { listen } from "../../../testing/httpServer.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { getFrom, pages } from "../testing/sites.ts";
import { renderPage } from "./renderPage.ts";

/**
 * Every shell gets a fresh user data folder, so that no profile data passes from one rendering to
 * the next.
 */
async function openShell(): Promise<DesktopShell> {
  const shell = openDesktopShell({
    name: "Test",
    folder: path.resolve(import.meta.dirname, "../../../../.."),
    environment: { ...process.env, CORVANE_HEADLESS: "1" },
  });
  shell.application.setUserDataPath(await temporaryFolder());
  return shell;
}

async function render(
  html: string,
  answers: Parameters<typeof pages>[0] = {},
  fragment = "",
  timeoutMs = 60_000,
  shell?: DesktopShell,
) {
  const handler = vi.fn(pages(answers));
  const get = await getFrom({ handler });
  const { signal } = new AbortController();
  const page = { url: `https://example.com/${fragment}`, html };
  const rendered = await renderPage(shell ?? (await openShell()), page, { signal, get, timeoutMs });
  // All hosts lead to the same local server, so only the Host header tells cdn.example/app.js from
  // example.com/app.js.
  const requests = handler.mock.calls.map(([{ url, headers }]) => `${headers.host}${url}`);
  return { ...rendered, requests };
}

const typed =
  (type: string, body: string): Parameters<typeof pages>[0][string] =>
  (_request, response) =>
    response.writeHead(200, { "Content-Type": type, "Access-Control-Allow-Origin": "*" }).end(body);

test("scripts, styles and data are served as robots rules allow", async () => {
  const { html, url, warnings, requests } = await render(
    `<link rel="stylesheet" href="/old.css"><div id="root">Loading…</div><p class="off">Hidden</p>
     <img src="/image.png"><script src="https://cdn.example/app.js"></script><script src="/denied.js"></script>`,
    {
      "/robots.txt": "User-agent: *\nDisallow: /denied.js",
      "/old.css": (_request, response) => response.writeHead(302, { Location: "/new.css" }).end(),
      "/new.css": typed("text/css", ".off { display: none }"),
      "/app.js": typed(
        "text/javascript",
        `fetch("/data").then((response) => response.text()).then((text) => {
           document.querySelector("#root").textContent = text;
           history.replaceState(null, "", "/shown#top");
         });`,
      ),
      "/data": typed("text/plain", "The content"),
    },
  );
  expect(html).toContain('<div id="root">The content</div>');
  expect(html).toContain('<p class="off" data-cvn-hidden="">');
  // The script changed the address without loading anything, and both the new path and its
  // fragment have to come back.
  expect(url).toBe("https://example.com/shown#top");
  // A denied script doesn't fail the rendering; the result only carries a warning.
  expect(warnings).toEqual(["webCapturePartialRendering"]);
  expect(requests).toEqual(expect.arrayContaining(["cdn.example/robots.txt", "cdn.example/app.js"]));
  // The pattern com\/$ stands for the page's own address, which must not be fetched a second time.
  expect(requests.filter((request) => /image|denied|favicon|com\/$/.test(request))).toEqual([]);
});

test("a page reaches nothing by itself, and stays where it is", async () => {
  const inside = createServer((_request, response) => response.end("inside"));
  let connections = 0;
  // Counting connections rather than requests also catches those that never send a complete
  // request.
  inside.on("connection", () => connections++);
  const address = await listen(inside);
  const { html, requests } = await render(`<main>Start</main><script>
    const found = [];
    const frame = document.body.appendChild(document.createElement("iframe"));
    for (const view of [window, frame.contentWindow])
      found.push(typeof view?.RTCPeerConnection, typeof view?.WebTransport);
    frame.src = "${address}/frame";
    new Image().src = "${address}/image";
    try { new WebSocket("${address.replace("http", "ws")}"); } catch {}
    navigator.sendBeacon("${address}/beacon", "a");
    window.open("${address}/window");
    const failures = ["${address}/data", "http://169.254.169.254/", "https://127.0.0.1/"].map((url) =>
      fetch(url).then(() => "reached", () => "refused"));
    Promise.all([...failures, fetch("/post", { method: "POST" }).then(() => "sent", () => "refused")])
      .then((ended) => { document.querySelector("main").textContent = [...found, ...ended].join(" "); });
    location.href = "${address}/elsewhere";
  </script>`);
  // Two windows with two types each give four times "undefined", the new frame being checked
  // because it has globals of its own. Then come the three foreign addresses and the POST to the
  // page's own site.
  expect(html).toContain(`<main>${"undefined ".repeat(4)}refused refused refused refused</main>`);
  expect(requests).toEqual([]);
  expect(connections).toBe(0);
});

// The section comes after 1500 ms, later than the 500 ms of quiet that would otherwise end the
// wait. Its id is "Two" and the fragment "two", so the comparison must also ignore case.
test("a section that the page is about to add is awaited", async () => {
  const { html } = await render(
    `<main><a href="#two">Two</a><p>First</p></main><script>
     setTimeout(() => document.querySelector("main").insertAdjacentHTML("beforeend", "<h2 id=Two>Second</h2>"), 1500);
     </script>`,
    {},
    "#two",
  );
  expect(html).toContain("Second");
});

test("a page that never gets ready ends with the capture's time, and so does its browser", async () => {
  const shell = await openShell();
  // The spy still calls the real method and keeps its promise, the test's only way to the browser
  // that renderPage opens. Waiting for `closed` below hangs if that browser stays open.
  const opened = vi.spyOn(shell, "openBrowser");
  await expect(render("<main>Loading…</main>", {}, "", 4000, shell)).rejects.toThrow("sourceTimeout");
  await (
    await opened.mock.results[0]?.value
  )?.closed;
});
