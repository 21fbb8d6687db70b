import type { ShellPage } from "../page.ts";
import type { SchemeNames } from "../transport/schemeAddresses.ts";
import { FilePaths } from "./filePaths.ts";
import { HostTransport } from "./hostTransport.ts";
import { serveSchemes } from "./schemes.ts";
import { watchWindow } from "./window.ts";

declare const shellSchemes: SchemeNames;

const transport = new HostTransport();
const filePaths = new FilePaths(transport.scripts);
watchWindow(transport.scripts);
serveSchemes(shellSchemes);
transport.scripts.send("schemes", shellSchemes.secret);

const shellPage: ShellPage = {
  expose: (name, api) => {
    Object.defineProperty(globalThis, name, { value: api, enumerable: true });
  },
  invoke: (channel, payload) => transport.invoke(channel, payload),
  send: (channel, payload) => transport.send(channel, payload),
  sendSync: (channel, payload) => transport.sendSync(channel, payload),
  on: (channel, listener) => transport.on(channel, listener),
  filePath: (file) => filePaths.known(file),
  resolveFilePath: (file) => filePaths.resolve(file),
};

export default shellPage;
