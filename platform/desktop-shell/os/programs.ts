import { runTool } from "@corvane/node/systemTools.ts";

/** Calls a desktop service and returns its reply in the tool's output format. */
export async function callDesktopService(
  environment: NodeJS.ProcessEnv,
  { service, object, method }: { readonly service: string; readonly object: string; readonly method: string },
  ...values: readonly string[]
): Promise<string> {
  const target = [`--dest=${service}`, object, method];
  const call = ["--session", "--print-reply=literal", ...target, ...values];
  const { code, output, stderr } = await runTool("dbus-send", call, environment);
  if (code !== 0) throw new Error(stderr.trim() || `${service} did not answer`);
  return output.trim();
}
