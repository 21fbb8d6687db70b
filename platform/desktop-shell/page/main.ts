import type { ShellPage } from "../page.ts";
import { HostRoad } from "./hostRoad.ts";
import { watchWindow } from "./window.ts";

const road = new HostRoad();
watchWindow(road.scripts);

const shellPage: ShellPage = {
  topFrame: window === window.top,
  expose: (name, api) => {
    Object.defineProperty(globalThis, name, { value: api, enumerable: true });
  },
  invoke: (channel, payload) => road.invoke(channel, payload),
  send: (channel, payload) => road.send(channel, payload),
  sendSync: (channel, payload) => road.sendSync(channel, payload),
  on: (channel, listener) => road.on(channel, listener),
  filePath: () => "",
  resolveFilePath: async () => "",
};

export default shellPage;
