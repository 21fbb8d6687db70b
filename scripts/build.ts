/**
 * Makes the `dist` folder that it is given: host, host program, local control plane, agent runtime, the shell's
 * and the bridge's page scripts, and the pages. What else an application has goes beside it.
 */
import { globSync } from "node:fs";
import { copyFile, cp } from "node:fs/promises";
import path from "node:path";
import { DOCUMENT_RUNTIME_PATH } from "@corvane/client-sdk/documents/runtimeContract.ts";
import { DEVELOPMENT_COMMAND_PATH } from "@corvane/client-sdk/quickCreate/development.ts";
import { rolldown, type InputOptions, type OutputOptions } from "rolldown";
import { build as buildPages } from "vite";
import { bridgeMembers } from "../src/bridge/members.ts";
import { asciiChunks } from "./asciiSource.ts";
import { installHostProgram, writeAgentRuntimeManifest } from "./hostProgram.ts";
import { buildManagedConnectors } from "./managedConnectors.ts";
import { nodeMessageTables } from "./messageTables.ts";
import { operationData } from "./operationData.ts";
import { startupChunks } from "./startupChunks.ts";
import { buildWorkCli } from "./workCli.ts";

const root = path.dirname(import.meta.dirname);
const inRoot = (...parts: string[]) => path.join(root, ...parts);
const [, , dist] = process.argv;
if (!dist) throw new Error("Name the folder to build.");
const inDist = (...parts: string[]) => path.join(dist, ...parts);

/** Each `<name>.thread.ts` becomes a file of its own beside its program, where its thread starts. */
const threadsOf = (program: string) =>
  Object.fromEntries(
    globSync(`${program}/**/*.thread.ts`, { cwd: root }).map((file) => [
      path.basename(file, ".ts"),
      inRoot(file),
    ]),
  );

/** The desktop shell's own scripts: for the application's pages, for each of their frames, and for dialogs. */
const shellScripts = {
  "page.js": { entry: "main.ts", name: "shellPageContext" },
  "bridge.js": { entry: "bridge/main.ts", name: "shellBridge" },
  "frame.js": { entry: "frame/main.ts", name: "shellFrame" },
  "dialogs.js": { entry: "dialogs/main.ts", name: "shellDialogs" },
};

/** What the application uses of modules whose import makes Node load far more; one that is missing here fails the build. */
const lightModules: Readonly<Record<string, string>> = {
  "node:http": "Agent, createServer, request, setGlobalProxyFromEnv, STATUS_CODES",
  "node:util": "format, inspect, isDeepStrictEqual, parseArgs, promisify, stripVTControlCharacters",
};

/** An import reads all exports of Node's module, and so loads its whole network client and more, which delays the window. */
const lightNode = {
  name: "light-node",
  resolveId(id: string, _importer: string | undefined, { kind }: { readonly kind: string }) {
    if (!lightModules[id]) return undefined;
    // What a library takes from a `require` is not checked, so it gets the whole module.
    return kind === "require-call" ? { id, external: true } : `\0light-${id}`;
  },
  load(id: string) {
    const [, name = ""] = id.split("\0light-");
    return (
      lightModules[name] && `export const { ${lightModules[name]} } = process.getBuiltinModule("${name}");`
    );
  },
};

/** The host needs little of the library besides its connection pools; its index would load a second `fetch`, caches and mocks. */
const lightUndici = {
  name: "light-undici",
  resolveId: (id: string) => (id === "undici" ? "\0light-undici" : undefined),
  load: (id: string) =>
    id === "\0light-undici"
      ? `export { default as Agent } from "undici/lib/dispatcher/agent.js";
         export { default as ProxyAgent } from "undici/lib/dispatcher/proxy-agent.js";
         export { default as buildConnector } from "undici/lib/core/connect.js";
         import send from "undici/lib/api/api-request.js";
         import decompress from "undici/lib/interceptor/decompress.js";
         export const interceptors = { decompress };
         export const request = ({ origin, pathname, search }, { dispatcher, ...options }) =>
           send.call(dispatcher, { ...options, origin, path: pathname + search });`
      : undefined,
};

const forNode = {
  platform: "node",
  // The PDF renderer loads its character maps, fonts and native canvas from its own package.
  external: [/^node:(?!(?:http|util)$)/, /^pdfjs-dist\//, "@napi-rs/canvas"],
  plugins: [lightNode, nodeMessageTables, asciiChunks],
} satisfies InputOptions;

/** The page's script knows the bridge's methods before the bridge is there. */
const bridgeMembersModule = {
  name: "bridge-members",
  resolveId: (id: string) => (id === "bridge-members" ? "\0bridge-members" : undefined),
  load: (id: string) =>
    id === "\0bridge-members" ? `export default ${JSON.stringify(bridgeMembers())};` : undefined,
};

/** For who starts the application, a warning has to mean that something is wrong with the build. */
const checks = { ineffectiveDynamicImport: false, bundlerTimings: false };

async function bundle(input: InputOptions, output: OutputOptions): Promise<void> {
  const made = await rolldown({ cwd: root, logLevel: "warn", checks, ...input });
  await made.write({ minify: false, sourcemap: true, ...output });
  await made.close();
}

/** The runtime's files, and a manifest that identifies this build of it. */
async function buildAgentRuntime(): Promise<void> {
  const folder = inDist("agentic-cli");
  await bundle(
    {
      input: {
        index: inRoot("platform/agent-runtime/main.ts"),
        "mcp/builtin-server": inRoot("platform/agent-runtime/mcp/builtin/main.ts"),
        ...threadsOf("platform/agent-runtime"),
        ...threadsOf("shared/office"),
      },
      ...forNode,
    },
    { dir: path.join(folder, "dist"), format: "esm", chunkFileNames: "[name].js" },
  );
  await bundle(
    { input: inRoot("platform/agent-runtime/documentRuntime/runtime.ts"), ...forNode },
    { file: path.join(folder, DOCUMENT_RUNTIME_PATH), format: "esm", sourcemap: false },
  );
  await bundle(
    { input: inRoot("platform/agent-runtime/worktree/main.ts"), ...forNode },
    { file: path.join(folder, "dist", DEVELOPMENT_COMMAND_PATH), format: "esm", sourcemap: false },
  );
  await writeAgentRuntimeManifest(folder);
}

async function buildHost(): Promise<void> {
  const output = { dir: inDist("host"), format: "esm" } as const;
  const groups = startupChunks({
    launch: ["src/host/startup/entry.ts", "platform/desktop-shell/index.ts"],
    "window-setup": ["src/host/startup/windowSetup.ts"],
    "start-steps": ["src/host/startup/services.ts"],
  });
  await Promise.all([
    bundle(
      {
        input: { main: inRoot("src/host/main.ts") },
        ...forNode,
        plugins: [lightUndici, operationData, ...forNode.plugins],
      },
      { ...output, chunkFileNames: "[name].js", codeSplitting: { groups } },
    ),
    // Apart from the host, or a thread would load all of start-up for a few shared functions.
    bundle({ input: threadsOf("src/host"), ...forNode }, { ...output, chunkFileNames: "thread-[name].js" }),
  ]);
}

async function buildHostProgram(): Promise<void> {
  const input = inRoot("platform/host-program/main.ts");
  await using made = await rolldown({ cwd: root, logLevel: "warn", checks, input, ...forNode });
  const { output } = await made.generate({ format: "esm", codeSplitting: false });
  await installHostProgram(inDist(), output[0].code);
}

await Promise.all([
  buildAgentRuntime(),
  buildHostProgram(),
  buildManagedConnectors(inDist("managed-connectors")),
  buildHost(),
  buildWorkCli(inDist("office-platform")),
  bundle(
    {
      input: {
        main: inRoot("platform/control-plane/main.ts"),
        ...threadsOf("platform/control-plane"),
        ...threadsOf("shared/office"),
      },
      ...forNode,
    },
    { dir: inDist("control-plane"), format: "esm", chunkFileNames: "[name].js" },
  ),
  ...["main", "page"].map((name) =>
    bundle(
      { input: inRoot("src/bridge", `${name}.ts`), platform: "browser", plugins: [bridgeMembersModule] },
      // The browser parses them while it waits for the first picture.
      { file: inDist("bridge", `${name}.js`), format: "iife", sourcemap: false, minify: true },
    ),
  ),
  ...Object.entries(shellScripts).map(([file, { entry, name }]) =>
    bundle(
      {
        input: inRoot("platform/desktop-shell/page", entry),
        platform: "browser",
        moduleTypes: { ".css": "text" },
      },
      { file: inDist("desktop-shell", file), format: "iife", name, sourcemap: false },
    ),
  ),
  bundle(
    { input: inRoot("src/renderer/wordPages/main.ts"), platform: "browser" },
    { file: inDist("host/word-pages.js"), format: "iife", sourcemap: false, minify: true },
  ),
  buildPages({
    configFile: inRoot("vite.config.ts"),
    configLoader: "native",
    logLevel: "warn",
    build: { outDir: inDist("renderer"), emptyOutDir: true },
  }),
  copyFile(inRoot("package.json"), inDist("../package.json")),
  cp(inRoot("resources"), inDist("../resources"), { recursive: true }),
]);
