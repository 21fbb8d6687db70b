/*
 * Builds the bridge's one transport and shares it between file paths, exposed objects and
 * `shellPage`, through which the application's script reaches them. `run` starts that script and
 * then opens the link to the page.
 */
import type { ShellPage } from "../../page.ts";
import type { SchemeNames } from "../../transport/schemeAddresses.ts";
import { serveSchemes } from "../schemes.ts";
import { ExposedApi } from "./exposedApi.ts";
import { FilePaths } from "./filePaths.ts";
import { HostTransport } from "./hostTransport.ts";

declare const shellWindowKey: string;
declare const shellLinkName: string;

const transport = new HostTransport(shellWindowKey);
const filePaths = new FilePaths(transport.scripts);
const exposed = new ExposedApi(
  (name, value) => {
    if (name === "window") transport.scripts.send(name, value);
    if (name !== "schemes") return;
    const names = value as SchemeNames;
    serveSchemes(names);
    // Of the names, only `secret` goes on to the host.
    transport.scripts.send(name, names.secret);
  },
  (value) => transport.textOf(value),
);

const shellPage: ShellPage = {
  expose: (name, api) => exposed.add(name, api),
  invoke: (channel, payload) => transport.invoke(channel, payload),
  send: (channel, payload) => transport.send(channel, payload),
  sendSync: (channel, payload) => transport.sendSync(channel, payload),
  on: (channel, listener) => transport.on(channel, listener),
  filePath: (file) => filePaths.known(file),
  resolveFilePath: (file) => filePaths.resolve(file),
};

/** Runs the application's script, and then lets the page in. */
export function run(application: () => void): void {
  try {
    application();
  } catch (error) {
    transport.scripts.send("window", { bridgeFailure: String(error) });
  }
  // Comes last so that what the script exposes while it runs is registered before the page can
  // call it. It is reached even if the script threw.
  exposed.offer(shellLinkName);
}

export { shellPage };
