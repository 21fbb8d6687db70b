/*
 * Captures two web pages into the personal library and checks the documents that come of them. A
 * local server stands in for site.example through an environment variable. One page has its
 * article in the HTML and is added through the dialog; the other builds the same article with a
 * script and is captured by direct requests, so its title can be found only if the script has run.
 */
import type { CaptureJobStatus } from "@corvane/client-sdk/knowledge/capture.ts";
import { expect, test, vi } from "vitest";
import { serve } from "../src/host/testing/httpServer.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";

const content = `<h1>Growing tea</h1><p>${"Tea likes acid soil. ".repeat(20)}</p>`;
const application = `<div id="root"></div><script src="/app.js"></script>`;
/**
 * JSON.stringify turns the markup into a quoted string literal, so its own quotes can't end the
 * script's string.
 */
const script = `document.querySelector("#root").innerHTML = ${JSON.stringify(`<main>${content}</main>`)};`;

test("the application captures a page, with its scripts if it needs them", async () => {
  const origin = await serve(({ url }, response) => {
    // A path that isn't listed gives undefined, which becomes a 404 with no body.
    const body = { "/plain": `<main>${content}</main>`, "/application": application, "/app.js": script }[
      url ?? ""
    ];
    const type = url === "/app.js" ? "text/javascript" : "text/html";
    response.writeHead(body ? 200 : 404, { "Content-Type": type }).end(body);
  });
  const environment = { CORVANE_DEV_WEB_HOSTS: `site.example=${origin}` };
  await using app = await startSignedInApplication({ environment });
  const ask = (resource: string, ...body: unknown[]) =>
    app.invoke<CaptureJobStatus>("knowledgeCenter.request", app.workspace.id, resource, ...body);
  // Starts a capture, then asks for its status by id until it is no longer RUNNING. A failed job
  // ends the wait too, so the caller has to check the state.
  const capture = async (path: string) => {
    const url = `https://site.example/${path}`;
    const { id } = await ask("sources/web-captures", { url, libraryId: "personal", maintenance: false });
    await vi.waitUntil(async () => (await ask(`sources/web-captures/${id}`)).state !== "RUNNING");
    return ask(`sources/web-captures/${id}`);
  };
  const result = { title: "Growing tea", warnings: [] };

  await app.open("/knowledge/personal");
  await app.page.locator("[data-slot=page-header] [data-tone=primary]").click();
  await app.page.getByRole("menuitem", { name: "网页" }).click();
  const dialog = app.page.getByRole("dialog");
  await dialog.getByRole("textbox", { name: "网址" }).fill("site.example/plain");
  await dialog.getByRole("button", { name: "添加 1 项" }).click();
  // It opens as a document of its own.
  await app.page.getByRole("heading", { name: "Growing tea" }).first().waitFor();
  // Where there is an office suite, pages that it has laid out take the text's place.
  await app.page.getByRole("radio", { name: "文字" }).click();
  await app.page.getByText("Tea likes acid soil.").filter({ visible: true }).first().waitFor();

  // Further fields are allowed, but the empty warnings array matches only if there were no
  // warnings.
  expect(await capture("application")).toMatchObject({
    state: "READY",
    result: { ...result, renderMode: "BROWSER" },
  });
});
