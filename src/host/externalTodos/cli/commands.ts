import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { OstrelCliInstallationFailure } from "../../../main/externalTodos/cliInstallation.ts";
import {
  CLI_PACKAGE,
  cliCommand,
  isFile,
  nodeExecutable,
  npmEntry,
  toolLocations,
  type OstrelCliOptions,
} from "./layout.ts";
import { npmRunner } from "./npm.ts";
import { isEntryOf, resolveInstalledOstrelCli } from "./resolve.ts";
import { runStep } from "./steps.ts";
import { publishOstrelUserPath, removeManagedPowerShellShim } from "./userPath.ts";

/** Installations from before the user's terminals knew the tool get its command now. */
async function publishCommands(
  options: OstrelCliOptions,
  prefix: string,
  commands: string,
  { node, nodeBin }: { readonly node: string; readonly nodeBin: string },
): Promise<void> {
  const published = [commands];
  const [executable, npm] = [nodeExecutable(options, nodeBin), npmEntry(options, node)];
  if ((await isFile(executable)) && (await isFile(npm))) {
    if (commands !== nodeBin) published.push(nodeBin);
    if (!(await isFile(cliCommand(options, commands)))) {
      const flags = ["--offline", "--ignore-scripts", "--bin-links"];
      const rebuild = ["rebuild", "--global", "--prefix", prefix, ...flags, CLI_PACKAGE];
      await runStep("npm rebuild", () => npmRunner(options, executable, [npm])(rebuild));
    }
    await removeManagedPowerShellShim(options, nodeBin, "npm");
  }
  await removeManagedPowerShellShim(options, commands, CLI_PACKAGE);
  await publishOstrelUserPath(options, published);
}

/** Finds the tool for the engine. */
export function createOstrelCliResolver(options: OstrelCliOptions) {
  let memo: { readonly entry: string; readonly publication: Promise<void> } | undefined;

  async function publish(entry: string): Promise<void> {
    const locations = toolLocations(options);
    if (!locations) return;
    const { npmPrefix, npmBin, node, nodeBin } = locations;
    if (await isEntryOf(options, npmPrefix, entry))
      await publishCommands(options, npmPrefix, npmBin, locations);
    else if (await isEntryOf(options, node, entry)) await publishCommands(options, node, nodeBin, locations);
  }

  return async function resolveUsableOstrelCli(): Promise<string> {
    const entry = await resolveInstalledOstrelCli(options);
    if (memo?.entry !== entry) memo = { entry, publication: publish(entry) };
    const current = memo;
    await current.publication.catch((failure: unknown) => {
      if (memo !== current) return;
      memo = undefined;
      const reason = failure instanceof OstrelCliInstallationFailure ? failure.reason : failureCode(failure);
      console.warn("[ostrel-cli] 用户命令路径配置失败", reason ?? "OSTREL_KELT_CLI_INSTALLATION_FAILED");
    });
    return entry;
  };
}
