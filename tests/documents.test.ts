/*
 * Lets an agent write, print and read documents, then marks places in them as a user would and
 * checks what the agent is told about each mark. A scripted provider plays the agent's model, and
 * its replies depend on one another: the PDF has to be exported before it can be read, or serve as
 * the result of the office conversion. A second journey opens an HTML draft, whose script reports
 * what it can reach, and then asks for the same address after the draft is closed.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { sampleDocument, sampleWorkbook } from "@corvane/client-sdk/documents/testing/samples.ts";
import { expect, onTestFinished, vi } from "vitest";
import {
  startScriptedProvider,
  type ChatRequest,
  type Reply,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import { workspaceScopeOf } from "../platform/control-plane/workspaces/membership.ts";
import { openLoopbackServer } from "../src/host/network/loopbackServer.ts";
import { journey } from "./support/journey.ts";
import { openWorkbenchFolder, SCRIPTED_MODEL, until } from "./support/workbench.ts";

journey("the agent prints and looks at documents, and the user marks what to change", async ({ app }) => {
  const requested: unknown[] = [];
  // Notes the address of each request it gets. The exported page points its stylesheet and its
  // picture here, so the list staying empty proves that printing fetched neither.
  const outside = await openLoopbackServer(
    ({ url }, response) => void response.end(String(requested.push(url))),
    "BIND_FAILED",
  );
  onTestFinished(() => outside.close());
  // Each part would go wrong in a careless print. The refresh and the script would replace the
  // content, the low boxes would cut off Orders and Outlook, and the wide row and table would push
  // South and West off the paper. The menu is hidden in print, which is why Orders follows
  // Quarterly directly in the expected text.
  const html = `<meta http-equiv="refresh" content="0;url=about:blank"><link rel="stylesheet" href="${outside.baseUrl}/style">
    <h1>Quarterly</h1><img src="${outside.baseUrl}/image"><script>document.body.textContent = "scripted"</script>
    <style>@media print { nav { display: none } }</style><nav style="height: 1em; overflow: auto">Menu<br>Help</nav>
    <div style="height: 2em; overflow: hidden"><div style="height: 2em; overflow: auto">
      <p>Orders</p><p style="break-before: page">Outlook</p></div></div>
    <div style="display: flex; overflow: auto"><p style="flex: 0 0 250%">North</p><p>South</p></div>
    <div style="overflow: auto"><table style="width: 2400px"><td>East</td><td align="right">West</td></table></div>
    <div style="min-height: 100vh; overflow: auto; break-before: page">Thanks</div><p>End</p>`;
  // Taken in order, one for each streamed request. The closing text holds the three links that are
  // clicked later to open the documents.
  const replies: Reply[] = [
    { tool: "write_file", input: { path: "report.html", content: html } },
    { tool: "export_pdf", input: { source: "report.html", path: "report.pdf" } },
    { tool: "read_file", input: { path: "report.pdf" } },
    { tool: "read_file", input: { path: "sales.xlsx" } },
    { tool: "view_pages", input: { path: "report.docx", from: 2 } },
    "See [the report](report.docx), [the figures](sales.xlsx) and [the PDF](report.pdf).",
  ];
  let messages: ChatRequest["messages"] = [];
  using provider = await startScriptedProvider((request) => {
    // Requests that aren't streamed are turned away here, so they neither use up a scripted reply
    // nor replace the recorded messages.
    if (request.stream === false) return (response) => response.writeHead(503).end();
    ({ messages } = request);
    return replies.shift() ?? "Changed.";
  });
  const models = [SCRIPTED_MODEL.model];
  // The model is also listed as one that sees pictures, as view_pages is expected to hand it the
  // pages as images.
  connectTestModel(app.plane, workspaceScopeOf(app.plane, app.workspace.id), {
    baseUrl: provider.baseUrl,
    models,
    visionModels: models,
  });

  const { folder, run, untilState } = await openWorkbenchFolder(app);
  const inFolder = (name: string) => path.join(folder.directory, name);
  await writeFile(inFolder("report.docx"), await sampleDocument());
  await writeFile(inFolder("sales.xlsx"), await sampleWorkbook());
  // The control plane's office suite: it converts everything to the agent's own PDF.
  await writeFile(inFolder("office"), `#!/bin/sh\ncp '${inFolder("report.pdf")}' source.pdf`, {
    mode: 0o755,
  });
  // The script runs at conversion, by which time export_pdf has written report.pdf. The Word file
  // therefore shows the HTML report's four pages: viewing it from page 2 gives "Pages 2 to 4 of
  // 4.", and marking it finds Quarterly on page 1.
  vi.stubEnv("CORVANE_LIBREOFFICE_COMMAND", inFolder("office"));
  onTestFinished(() => void vi.unstubAllEnvs());

  const { id } = await run("Write the report");
  await untilState(id, "completed");
  // The results stand in the order of the scripted calls. In the pattern, the s flag lets the gaps
  // span lines, so Outlook, South, East and West may lie anywhere between Orders and page 3.
  expect(messages.filter(({ role }) => role === "tool").map(({ content }) => content)).toEqual([
    "report.html is written.",
    "report.pdf is written. Pictures that aren't data: URLs are left out.",
    expect.stringMatching(
      /## Page 1\n2\tQuarterly\n3\tOrders\n.*Outlook\n.*South\n.*East.*West\n.*## Page 3\n.*Thanks\n.*## Page 4\n.*End/s,
    ),
    expect.stringContaining("A3: 华东 | B3: 4120"),
    expect.stringContaining("Pages 2 to 4 of 4."),
  ]);
  // These letters are how the signature of a PNG file begins in base64, so a real picture was
  // sent.
  expect(JSON.stringify(messages.at(-1))).toContain("data:image/png;base64,iVBOR");
  expect(requested).toEqual([]);

  await app.open(`/work/${id}`);
  const pane = app.page.locator("[data-slot=preview-pane]");
  const frame = pane.locator("iframe").contentFrame();
  // Opens a linked document, switches marking on, lets the caller mark a place and sends a comment
  // on it. The messages are counted before that, because the wait below ends when a longer
  // conversation reaches the model. Calls have to follow one another, as they share the pane and
  // the session.
  async function requestChange(link: string, mark: () => Promise<void>) {
    const count = messages.length;
    await app.page.getByRole("log").getByText(link, { exact: true }).click();
    await pane.locator("[data-toggle=marking]").click();
    await mark();
    const comment = pane.locator("[data-slot=annotation-panel] input");
    await comment.fill("Reword");
    await comment.press("Enter");
    await until("the agent is asked", () => messages.length > count);
    await untilState(id, "completed");
    // The mark is JSON inside a JSON string. Dropping escaped line breaks, blanks and backslashes
    // turns a piece such as {\"page\": 1} into {"page":1}, which can be compared directly.
    return JSON.stringify(messages.at(-1)).replace(/\\+n|[\s\\]/g, "");
  }
  // A heading's box can be far wider than its word. A point near the upper left corner hits the
  // text where the middle might miss it.
  const selectQuarterly = { position: { x: 10, y: 5 } };

  expect(
    await requestChange("the report", () => frame.getByText("Quarterly").dblclick(selectQuarterly)),
  ).toMatch(
    /"path":"report.docx".*"page":1,"bounds":{.*"elementType":"text","text":"Quarterly"},"comment":"Reword"/,
  );
  const cell = (reference: string) => frame.locator(`.sheet-0 [data-cvn-cell=${reference}]`);
  // Playwright's own drag waits for a timer, which never fires in a frame without scripts.
  async function dragAcrossCells() {
    // The frame listens once it has loaded.
    await until("the range is marked", async () => {
      // The drag runs backwards, from B4 up to A3, yet the range is expected as A3:B4. Both events
      // are repeated until a mark is listed.
      await cell("B4").dispatchEvent("pointerdown");
      await cell("A3").dispatchEvent("pointerup");
      return (await pane.getByRole("listitem").count()) > 0;
    });
  }
  expect(await requestChange("the figures", dragAcrossCells)).toContain(
    '{"sheetName":"销售","rangeAddress":"A3:B4"}',
  );
  // The PDF's text is found in the pane itself, not in a frame as with the other two documents.
  expect(
    await requestChange("the PDF", () => pane.getByText("Quarterly").dblclick(selectQuarterly)),
  ).toContain('"text":"Quarterly","page":1');
});

journey(
  "an HTML draft runs its own scripts in a frame, reaches nothing, and only while it is open",
  async ({ app }) => {
    // The script writes "parent" if it can read the desktop's interface, "network" if the control
    // plane answers, and "nothing" if both attempts fail. With no-cors the request would succeed
    // wherever the network can be reached, so its failure isn't just a missing CORS header.
    const draft = `<body><script>
    let reach = "parent"; try { parent.corvaneDesktop } catch { reach = "nothing" }
    fetch("${app.plane.baseUrl()}", { mode: "no-cors" }).then(() => "network", () => reach).then((text) => document.body.append(text));
  </script>`;
    await app.open("/inbox");
    await app.page.locator("[data-guide=create]").click();
    // Expected before the click, or the chooser could open unnoticed.
    const chooser = app.page.waitForEvent("filechooser");
    await app.page.locator("[data-slot=dialog-footer] button").first().click();
    await (await chooser).setFiles({ name: "draft.html", mimeType: "text/html", buffer: Buffer.from(draft) });
    await app.page.getByTitle("draft.html", { exact: true }).click();
    const frame = app.page.getByRole("dialog").locator("iframe");
    await frame.contentFrame().getByText("nothing").waitFor();
    // The shell has mapped the address to one that the browser can load.
    const url = `cvn-file://draft-html${new URL((await frame.getAttribute("src"))!).pathname}`;
    await app.page.keyboard.press("Escape");
    // The address is valid while the draft is open, so the frame has to be gone before the address
    // is tried again.
    await frame.waitFor({ state: "detached" });

    const show = `document.body.append(Object.assign(document.createElement("iframe"), { id: "draft", src: "${url}" }))`;
    // Listens before the frame is added, so the message about its failure can't be missed.
    const refused = `new Promise((resolve) => { addEventListener("message", ({ data }) => resolve(data)); ${show} })`;
    expect(await app.page.evaluate(refused)).toEqual({ type: "corvane:preview-frame-failure", url });
    await app.page.evaluate(`document.querySelectorAll("#draft").forEach((frame) => frame.remove())`);
    await app.page.keyboard.press("Escape");
  },
);
