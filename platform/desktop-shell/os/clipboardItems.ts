import { spawn } from "node:child_process";
import { once } from "node:events";
import { outsideEnvironment } from "@corvane/node/systemTools.ts";

const TIMEOUT_MS = 10_000;

const pasteboardScript = `
ObjC.import("AppKit");
function run([format]) {
  const data = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile;
  const board = $.NSPasteboard.generalPasteboard;
  board.clearContents;
  if (Number(data.length) === 0) return;
  board.declareTypesOwner($([format]), $());
  if (!board.setDataForType(data, format)) throw new Error("The pasteboard refused the item");
}`;

function clipboardTool(
  platform: NodeJS.Platform,
  environment: NodeJS.ProcessEnv,
  format: string,
): [command: string, parameters: string[]] {
  if (platform === "darwin")
    return ["/usr/bin/osascript", ["-l", "JavaScript", "-e", pasteboardScript, format]];
  if (environment.WAYLAND_DISPLAY) return ["wl-copy", ["--type", format]];
  return ["xclip", ["-selection", "clipboard", "-target", format]];
}

/** A browser writes only the web's formats to the clipboard; the system's own take one of its tools. */
export async function writeClipboardItem(
  platform: NodeJS.Platform,
  environment: NodeJS.ProcessEnv,
  format: string,
  content: Uint8Array,
): Promise<void> {
  const [command, parameters] = clipboardTool(platform, environment, format);
  // On Linux a fork of the tool stays to serve the item, and would hold any output pipe open.
  const tool = spawn(command, parameters, {
    env: outsideEnvironment(environment),
    stdio: ["pipe", "ignore", "ignore"],
    detached: true,
    timeout: TIMEOUT_MS,
  });
  tool.stdin.on("error", () => undefined).end(content);
  const [code] = await once(tool, "exit");
  if (code !== 0) throw new Error(`${command} ended with ${code}`);
}
