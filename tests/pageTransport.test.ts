/*
 * Runs the message transport between a shell window's page and its host from end to end: the
 * snippets given to `page.run` execute in the page against its `host` object, while the handlers
 * registered on the transport answer in the test process. One window is opened before the tests
 * and serves them all, so frames, listeners and handlers that a test leaves behind outlive it, and
 * some tests reload the page to be rid of theirs. Later tests go around `host` with raw sockets,
 * embedded frames and replaced built-ins, and check what is answered, refused or seen.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { MAX_WAITING_SOCKETS } from "../platform/desktop-shell/transport/admission.ts";
import type { WebPage } from "../platform/desktop-shell/window/webPage.ts";
import { serve } from "../src/host/testing/httpServer.ts";
import { openTestWindow, type TestWindow } from "./support/shellWindow.ts";

let page: TestWindow;
/**
 * Channels of the requests that reached the handler below, in order of arrival. The intruder test
 * empties it and then compares the whole array, so a request from elsewhere would show up there.
 */
const heard: string[] = [];

beforeAll(async () => {
  page = await openTestWindow();
  // A single handler serves every `invoke`, and the channel picks how it behaves. A name without a
  // branch of its own, such as "echo", gets its payload back, which is undefined if none was sent.
  page.transport.requests.handle(async (channel, payload) => {
    heard.push(channel);
    if (channel === "fail") throw new Error("SOME_CODE");
    // This promise stays pending, so the request is still open when the test of a lost connection
    // drops the connection under it.
    if (channel === "never") return new Promise(() => undefined);
    if (channel === "fill") return new Uint8Array(payload as number).fill(7);
    if (channel === "rows")
      return Object.freeze(Array.from({ length: 1000 }, (_, row) => ({ row, payload })));
    if (channel === "sum") {
      // The length of the buffer beneath is reported beside that of the view. They differ if the
      // bytes arrive as a window on a larger buffer, which the comparison with three equal numbers
      // would catch.
      const bytes = payload as Uint8Array;
      return [bytes.byteLength, bytes.buffer.byteLength, bytes.reduce((sum, byte) => sum + byte, 0)];
    }
    return payload;
  });
  // What a listener returns is the response to `sendSync`: a payload of 1 comes back as 2.
  page.transport.requests.on("count", (payload) => (payload as number) + 1);
});
afterAll(() => page.close());

/**
 * Resolves once the page has loaded again. The listener is in place before the reload starts, so
 * the event can't come too early, and `once` takes it away afterwards.
 */
const reload = () =>
  new Promise<void>((resolve) => {
    page.window.page.once("loaded", resolve);
    page.window.page.reload();
  });

test("values reach the host and come back as they were", async () => {
  // The checks run in the page, on the values as they arrived there. Negative zero, NaN and
  // undefined are judged before `run` has to carry anything back, so the result doesn't depend on
  // how it does that.
  const shown = await page.run(`
    const value = { none: undefined, empty: null, bytes: new Uint8Array([1, 2]), list: [-0, NaN, "页"] };
    const back = await host.invoke("echo", value);
    return [Object.keys(back).join(), back.none === undefined, back.empty, [...back.bytes].join(),
      Object.is(back.list[0], -0), Number.isNaN(back.list[1]), back.list[2]];`);
  expect(shown).toEqual(["none,empty,bytes,list", true, null, "1,2", true, true, "页"]);
});

test("large buffers travel both ways, and small requests overtake them", async () => {
  const size = 3_000_001;
  // The page refills its buffer with 9 right after the call, and the host must still see the ones:
  // 3,000,001 bytes of 1 add up to 3,000,001, where nines would give 27,000,009. The order list
  // shows that the small echo, although sent second, is answered first.
  const shown = await page.run(`
    const order = [];
    const bytes = new Uint8Array(${size}).fill(1);
    const sum = host.invoke("sum", bytes).then((response) => (order.push("large"), response));
    bytes.fill(9);
    await host.invoke("echo").then(() => order.push("small"));
    const filled = await host.invoke("fill", ${size});
    return [await sum, order, filled.length, filled.every((byte) => byte === 7)];`);
  expect(shown).toEqual([[size, size, size], ["small", "large"], size, true]);
});

test("a long list that is frozen arrives whole", async () => {
  const shown = await page.run(`
    const rows = await host.invoke("rows", "页");
    return [rows.length, rows.every(({ row, payload }, index) => row === index && payload === "页")];`);
  expect(shown).toEqual([1000, true]);
});

test("the path of a file that the user picked is there at once, and no page can make one up", async () => {
  const picked = path.join(page.folder, "picked.txt");
  writeFileSync(picked, "picked");
  // The promise is kept on `globalThis` because the file is picked between two runs: this one sets
  // up the input, and the last one returns what its change handler found.
  await page.run(`
    const input = Object.assign(document.createElement("input"), { type: "file", id: "files" });
    document.body.append(input);
    globalThis.paths = new Promise((resolve) => {
      input.onchange = async () => {
        const [file] = input.files;
        const late = await host.resolveFilePath(file);
        const copy = new File([file], file.name);
        resolve([host.filePath(file), late, host.filePath(copy), await host.resolveFilePath(copy)]);
      };
    });
    input.dispatchEvent(new MouseEvent("click"));`);
  // A page script can't put a path into a file input, so the DevTools protocol does it in the
  // user's place: it looks up the input by its id and sets the file, which fires the change
  // handler.
  const { session } = page.target;
  const { root } = await session.send("DOM.getDocument");
  const { nodeId } = await session.send("DOM.querySelector", { nodeId: root.nodeId, selector: "#files" });
  await session.send("DOM.setFileInputFiles", { nodeId, files: [picked] });
  // The picked file yields its path both directly and through the promise. A `File` that the page
  // builds from it, with the same name and content, yields an empty string both ways.
  expect(await page.run("return paths")).toEqual([picked, picked, "", ""]);
});

test("a listener hears what the host sends until the page ends it", async () => {
  const { transport, window } = page;
  // Registered before the page runs, so its message can't be missed. The page sends "listening"
  // only once both of its listeners stand, and the host holds back the first news until then.
  const listening = new Promise<void>((resolve) => transport.requests.on("listening", () => resolve()));
  transport.requests.on("ended", () => {
    window.page.send("news", { text: "second" });
    window.page.send("last");
  });
  // Not awaited here, because the page finishes only after the host has sent its messages further
  // down. The first news ends the listener and triggers "second" and "last"; a listener that was
  // still alive would add "second" and undefined to the list before "last" resolves the promise.
  const heardInPage = page.run(`
    const heard = [];
    await new Promise((resolve) => {
      host.on("last", resolve);
      const end = host.on("news", ({ text, bytes }) => {
        heard.push(text, bytes?.length);
        end();
        host.send("ended");
      });
      host.send("listening");
    });
    return heard;`);
  await listening;
  window.page.send("news", { text: "first", bytes: new Uint8Array(100_000) });
  expect(await heardInPage).toEqual(["first", 100_000]);
});

test("a failure keeps its message, and a synchronous message its response", async () => {
  // The error crosses as text: the page gets the channel's name, followed by the name and message
  // of the error that the handler threw.
  const message = await page.run(`return host.invoke("fail").catch((error) => error.message)`);
  expect(message).toBe("Error invoking remote method 'fail': Error: SOME_CODE");
  expect(await page.run(`return host.sendSync("count", 1)`)).toBe(2);
});

test("a call that is made while the page stands still for a debugger is answered once it goes on", async () => {
  const { session } = page.target;
  await session.send("Debugger.enable");
  // The listener for the pause is set before the statement that causes it. The run isn't awaited
  // at that point, since it can't end while the page is paused.
  const paused = new Promise((resolve) => session.on("Debugger.paused", resolve));
  const running = page.run("debugger;");
  await paused;
  // The shell has the page go on by itself.
  const call = session.send("Runtime.evaluate", {
    expression: `host.invoke("echo", "late")`,
    awaitPromise: true,
  });
  expect((await call).result.value).toBe("late");
  await running;
  // The window is shared, so the debugger is switched off again for the tests that follow.
  await session.send("Debugger.disable");
});

test("a page that loses its connection hears of it and gets a new one", async () => {
  // The host ends the connection of a page whose messages it can't handle.
  page.transport.requests.on("drop", () => {
    // The listener remains registered after this test, and the last test in this group sends
    // "drop" again to lose its connection the same way.
    throw new Error("Dropped");
  });
  // The open request is rejected with HOST_GONE instead of pending forever, and the next call is
  // answered without a reload, by the same page on its new connection.
  const shown = await page.run(`
    const open = host.invoke("never").catch((error) => error.message);
    host.send("drop");
    return [await open, await host.invoke("echo", "again")];`);
  expect(shown).toEqual(["Error invoking remote method 'never': Error: HOST_GONE", "again"]);
});

test("neither an embedded frame nor another program of this machine is answered", async () => {
  heard.length = 0;
  // Speaks to the socket directly, with a made-up key of 32 hex digits and then a request on a
  // channel that nobody else uses. The doubled backslash keeps the newline an escape sequence
  // until the frame evaluates the snippet.
  const intrude = `
    const socket = new WebSocket("ws://" + location.host + "/.shell/messages");
    new Promise((resolve) => (socket.onopen = resolve)).then(() => {
      socket.send("key  \\n0123456789abcdef0123456789abcdef");
      socket.send("request 1 intruder\\n");
    });`;
  // The frame shows the same address as the page, so it has the same origin and the page can
  // evaluate code in it. `JSON.stringify` turns the snippet into a string literal that can stand
  // inside this script.
  const shown = await page.run(`
    const frame = document.createElement("iframe");
    frame.src = location.href;
    const loaded = new Promise((resolve) => (frame.onload = resolve));
    document.body.append(frame);
    await loaded;
    await frame.contentWindow.eval(${JSON.stringify(intrude)});
    return typeof frame.contentWindow.host;`);
  expect(shown).toBe("undefined");

  const port = /127\.0\.0\.1:(\d+)/.exec(page.transport.hostRules)?.[1];
  const headers = { host: "corvane.localhost", origin: "http://corvane.localhost" };
  // A program can set whatever headers it likes, so with the right Host and Origin its socket does
  // open. The one without an Origin is refused during the handshake, and its error event tells so.
  const program = new WebSocket(`ws://127.0.0.1:${port}/.shell/messages`, { headers });
  await new Promise((resolve) => program.once("open", resolve));
  program.send("request 1 intruder\n");
  const foreign = new WebSocket(`ws://127.0.0.1:${port}/.shell/messages`, {
    headers: { host: headers.host },
  });
  const refused = await new Promise((resolve) => foreign.once("error", () => resolve(true)));
  expect(refused).toBe(true);

  // The page's own echo makes a full round trip after the intruding requests were sent. A request
  // that had been handed on would stand beside it in `heard` as "intruder".
  await page.run(`return host.invoke("echo")`);
  expect(heard).toEqual(["echo"]);
  program.terminate();
});

test("before admission a program can send only a few bytes, on a bounded number of sockets", async () => {
  const port = /127\.0\.0\.1:(\d+)/.exec(page.transport.hostRules)?.[1];
  const headers = { host: "corvane.localhost", origin: "http://corvane.localhost" };
  async function connect() {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/.shell/messages`, { headers });
    await once(socket, "open");
    // `closed` settles on an error as well as on a close, whichever comes first. It is wrapped in
    // an object because an async function that returned the promise itself would wait for it.
    return { socket, closed: new Promise((resolve) => socket.on("error", resolve).on("close", resolve)) };
  }
  const oldest = await connect();
  const flood = await connect();
  // With `fin: false` the message stays unfinished, so the limit has to count bytes as they arrive
  // and can't wait for a whole message. The older socket, which sent nothing, must survive this.
  flood.socket.send(Buffer.alloc(4096), { fin: false });
  await flood.closed;
  expect(oldest.socket.readyState).toBe(WebSocket.OPEN);

  // Together with `oldest` these are one more than MAX_WAITING_SOCKETS. The oldest has to give
  // way, and all the newcomers stay open.
  const idle = await Promise.all(Array.from({ length: MAX_WAITING_SOCKETS }, connect));
  await oldest.closed;
  expect(idle.every(({ socket }) => socket.readyState === WebSocket.OPEN)).toBe(true);
  await reload();
  // The page is admitted while the idle sockets are still waiting. Once admitted it may send 4096
  // characters, although as many bytes ended the flooding socket.
  expect(await page.run(`return host.invoke("echo", "x".repeat(4096))`)).toHaveLength(4096);
  for (const { socket } of idle) socket.terminate();
});

test("an embedded frame cannot load the page anew with a query of its own", async () => {
  const { page: webPage } = page.window;
  const { url } = webPage;
  const refused = Promise.withResolvers<string>();
  // The bound original is kept before the spy replaces it, so the spy can pass each call on
  // without calling itself. The verdict is only observed, never changed.
  const mayLoad = (webPage as WebPage).mayLoad.bind(webPage);
  const spy = vi.spyOn(webPage as WebPage, "mayLoad").mockImplementation(async (frameId, address) => {
    const verdict = await mayLoad(frameId, address);
    if (address.endsWith("?forged")) refused.resolve(verdict ? "allowed" : "refused");
    return verdict;
  });
  // The sandbox explicitly permits the frame to navigate the top page. The refusal therefore has
  // to come from `mayLoad` and not from the browser's sandbox rules.
  await page.run(`
    const frame = document.createElement("iframe");
    frame.sandbox = "allow-scripts allow-top-navigation";
    frame.srcdoc = "<script>top.location = '${url}?forged'</" + "script>";
    document.body.append(frame);`);
  expect(await refused.promise).toBe("refused");
  spy.mockRestore();
  await reload();
  expect(webPage.url).toBe(url);
});

test("only an address that the policy embeds may be framed against its X-Frame-Options", async () => {
  // Each response forbids foreign framing, with the header spelled in unusual case, since header
  // names are case-insensitive. A frame whose content does load posts its path to the page.
  const origin = await serve((request, response) => {
    response.writeHead(200, { "content-type": "text/html", "X-Frame-OPTIONS": "SAMEORIGIN" });
    response.end(`<script>parent.postMessage("${request.url}", "*")</script>`);
  });
  const { page: webPage } = page.window;
  const ignore = () => undefined;
  const embeds = (url: string) => url.endsWith("/leased");
  webPage.setNavigationPolicy({ newWindow: ignore, leave: ignore, frame: () => true, embeds });
  // The frames load one after the other, and `heard` keeps only the first message. If "other" were
  // shown against its header, "/other" would arrive first and the comparison would fail.
  const first = await page.run(`
    const heard = new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data)));
    for (const name of ["other", "leased"]) {
      const frame = Object.assign(document.createElement("iframe"), { src: "${origin}/" + name });
      await new Promise((resolve) => (document.body.appendChild(frame).onload = resolve));
    }
    return heard;`);
  expect(first).toBe("/leased");
  await reload();
});

/** Replaces every method and getter that a page can reach with one that looks at what it is given. */
const spyOnEverything = `
  const { apply } = Reflect;
  const { getOwnPropertyDescriptors, defineProperty } = Object;
  const { WebSocket, WebSocketStream } = globalThis;
  const isKey = apply(Function.prototype.bind, RegExp.prototype.test, [/[0-9a-f]{32}/]);
  const caught = new Set();
  const add = apply(Function.prototype.bind, Set.prototype.add, [caught]);
  let looking = false;
  const look = (value, name, depth = 0) => {
    if (value instanceof WebSocket || value instanceof WebSocketStream) add(name);
    else if (typeof value === "string" && isKey(value)) add(name);
    else if (typeof value === "object" && value !== null && depth < 2) {
      const fields = getOwnPropertyDescriptors(value);
      for (const field in fields) look(fields[field].value, name, depth + 1);
    }
  };
  const spy = (method, name) =>
    function (...values) {
      if (!looking) {
        looking = true;
        look(this, name);
        look(values, name);
        looking = false;
      }
      return new.target ? Reflect.construct(method, values, new.target) : apply(method, this, values);
    };
  const owners = Object.getOwnPropertyNames(globalThis)
    .map((name) => [name, getOwnPropertyDescriptors(globalThis)[name].value?.prototype])
    .filter(([, prototype]) => prototype);
  for (const [owner, prototype] of owners) {
    const fields = getOwnPropertyDescriptors(prototype);
    for (const field of Reflect.ownKeys(fields)) {
      const { value, get, configurable } = fields[field];
      const name = owner + "." + String(field);
      if (!configurable || field === "constructor") continue;
      if (typeof value === "function") defineProperty(prototype, field, { value: spy(value, name) });
      else if (get) defineProperty(prototype, field, { get: spy(get, name) });
    }
  }
  for (const field of ["protocols", "signal", "toJSON"]) {
    defineProperty(Object.prototype, field, { configurable: true, get: spy(() => undefined, field) });
  }`;

test("a page finds nothing that leads to the bridge, and calls only what is exposed", async () => {
  // Searches for a run of 32 hex digits in whatever text the page can get at: its markup, the
  // source of `host.invoke`, the global names and the addresses of loaded resources.
  // `host.constructor.constructor` is a `Function` constructor, whose code runs in global scope,
  // where `shellPage` must not exist.
  const found = await page.run(`
    const resources = performance.getEntries().map(({ name }) => name);
    const source = document.documentElement.outerHTML + host.invoke + Object.getOwnPropertyNames(globalThis);
    const called = [typeof host.transport, host.constructor.constructor("return typeof shellPage")()];
    return [/[0-9a-f]{32}/.test(source + resources), Object.isFrozen(host), ...called];`);
  expect(found).toEqual([false, true, "undefined", "undefined"]);
});

test("no function that a page replaces sees a socket or the key to one", async () => {
  // Goes through small and large messages in both directions, a synchronous one and a lost
  // connection. The final echo may fail with the old connection and is then repeated, so setting
  // up the new one happens under the spies too.
  const use = `
    await host.invoke("echo", { text: "x" });
    await host.invoke("sum", new Uint8Array(100_000));
    await host.invoke("fill", 100_000);
    host.sendSync("count", 1);
    host.send("drop");
    await host.invoke("echo").catch(() => host.invoke("echo"));`;
  // The spies are installed before any of the calls run. They record a method's name when its
  // `this` or its arguments hold a socket or 32 hex digits, up to two levels of fields deep, and
  // the `looking` flag keeps them from reporting their own inspection.
  const caught = await page.run(`${spyOnEverything}
    ${use}
    const bait = new WebSocket("ws://" + location.host + "/.shell/messages");
    bait.close();
    return [...caught];`);
  // What the page itself opens is seen, so the spies work.
  expect(caught).toEqual(["WebSocket.close"]);
});
