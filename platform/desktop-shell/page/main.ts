import type { ShellPage } from "../page.ts";
import type { SchemeNames } from "../transport/schemeAddresses.ts";
import { FilePaths } from "./filePaths.ts";
import { HostRoad } from "./hostRoad.ts";
import { serveSchemes } from "./schemes.ts";
import { watchWindow } from "./window.ts";

declare const shellSchemes: SchemeNames;

const road = new HostRoad();
const filePaths = new FilePaths(road.scripts);
watchWindow(road.scripts);
serveSchemes(shellSchemes);
road.scripts.tell("schemes", shellSchemes.secret);

const shellPage: ShellPage = {
  expose: (name, api) => {
    Object.defineProperty(globalThis, name, { value: api, enumerable: true });
  },
  invoke: (channel, payload) => road.invoke(channel, payload),
  send: (channel, payload) => road.send(channel, payload),
  sendSync: (channel, payload) => road.sendSync(channel, payload),
  on: (channel, listener) => road.on(channel, listener),
  filePath: (file) => filePaths.known(file),
  resolveFilePath: (file) => filePaths.resolve(file),
};

export default shellPage;
