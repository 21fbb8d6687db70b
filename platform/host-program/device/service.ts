/**
 * The daemon as a service of its user, which the system starts at each login: a systemd unit or a launchd
 * agent. Neither needs an administrator.
 */
import { execFile } from "node:child_process";
import { hash } from "node:crypto";
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { promisify } from "node:util";
import { TOOL_PLACE_KEYS } from "@corvane/client-sdk/agentRuntime/agenticEnvironment.ts";
import { PROGRAM_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";

const COMMAND_TIMEOUT_MS = 30_000;
const ENDING_CHECK_MS = 200;
const RESTART_DELAY_S = 5;

const INHERITED = [
  ...Object.values(PROGRAM_VARIABLES),
  "CORVANE_RUNNER_WORKSPACES",
  "PATH",
  "LANG",
  "TZ",
  ...["HTTP_PROXY", "HTTPS_PROXY", "ALL_PROXY", "NO_PROXY"].flatMap((name) => [name, name.toLowerCase()]),
  "NODE_EXTRA_CA_CERTS",
  "SSL_CERT_FILE",
  "SSL_CERT_DIR",
  ...TOOL_PLACE_KEYS,
];

/** No secrets, so neither a proxy's password: the system keeps these in a file. */
const environment = () =>
  INHERITED.flatMap((name) => {
    const value = process.env[name];
    return value && !/\/\/[^/]*@/.test(value) ? [[name, value] as const] : [];
  });

interface Service {
  readonly file: string;
  /** Exists while the system starts the service. */
  readonly enabledBy: string;
  readonly definition: (command: readonly string[]) => string;
  readonly enable: readonly (readonly string[])[];
  readonly disable: readonly (readonly string[])[];
  /** Succeeds as long as a stopped service is still ending, and can't be started anew. */
  readonly isEnding?: readonly string[];
}

/** What JSON escapes, systemd reads in the same way; a percent sign would begin a specifier. */
const unitText = (text: string) => JSON.stringify(text).replaceAll("%", "%%");

function systemdService(id: string): Service {
  const unit = `corvane-daemon-${id}.service`;
  const folder = path.join(process.env["XDG_CONFIG_HOME"] || path.join(homedir(), ".config"), "systemd/user");
  const systemctl = (...words: string[]) => ["systemctl", "--user", ...words];
  return {
    file: path.join(folder, unit),
    enabledBy: path.join(folder, "default.target.wants", unit),
    // The colon keeps dollar signs as they are. The worker ends its agents itself.
    definition: (command) => `[Unit]
Description=Corvane daemon

[Service]
ExecStart=:${command.map(unitText).join(" ")}
${environment()
  .map((variable) => `Environment=${unitText(variable.join("="))}\n`)
  .join("")}KillMode=mixed
Restart=on-failure
RestartSec=${RESTART_DELAY_S}

[Install]
WantedBy=default.target
`,
    enable: [systemctl("daemon-reload"), systemctl("enable", unit), systemctl("restart", unit)],
    disable: [systemctl("disable", "--now", unit)],
  };
}

const XML_ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };
const xml = (text: string) => text.replace(/[&<>]/g, (character) => XML_ENTITIES[character] ?? "");

function launchdService(id: string): Service {
  const label = `com.corvane.daemon.${id}`;
  const file = path.join(homedir(), "Library/LaunchAgents", `${label}.plist`);
  const domain = `gui/${process.getuid?.()}`;
  const service = `${domain}/${label}`;
  return {
    file,
    enabledBy: file,
    // Agents build and search for somebody who waits: other services get little of the processor and the disk.
    definition: (command) => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
<key>Label</key><string>${label}</string>
<key>ProgramArguments</key><array>${command.map((word) => `<string>${xml(word)}</string>`).join("")}</array>
<key>EnvironmentVariables</key><dict>${environment()
      .map(([name, value]) => `<key>${name}</key><string>${xml(value)}</string>`)
      .join("")}</dict>
<key>ProcessType</key><string>Interactive</string>
<key>RunAtLoad</key><true/>
<key>KeepAlive</key><dict><key>SuccessfulExit</key><false/></dict>
</dict></plist>
`,
    // People can switch it off in the system's settings.
    enable: [
      ["launchctl", "enable", service],
      ["launchctl", "bootstrap", domain, file],
    ],
    disable: [["launchctl", "bootout", service]],
    isEnding: ["launchctl", "print", service],
  };
}

/** One for each configuration directory, which is the working directory. */
function findService(): Service | undefined {
  const id = hash("sha256", process.cwd()).slice(0, 12);
  if (process.platform === "linux") return systemdService(id);
  return process.platform === "darwin" ? launchdService(id) : undefined;
}

async function run(commands: readonly (readonly string[])[]): Promise<void> {
  for (const [program = "", ...words] of commands)
    await promisify(execFile)(program, words, { timeout: COMMAND_TIMEOUT_MS });
}

/** A service manager that doesn't answer runs nothing. */
async function stopService({ disable, isEnding }: Service): Promise<void> {
  const succeeds = (commands: readonly (readonly string[])[]) =>
    run(commands).then(
      () => true,
      () => false,
    );
  await succeeds(disable);
  for (
    const end = Date.now() + COMMAND_TIMEOUT_MS;
    isEnding && Date.now() < end;
    await delay(ENDING_CHECK_MS)
  )
    if (!(await succeeds([isEnding]))) return;
}

export function isServiceInstalled(): boolean {
  const service = findService();
  return service !== undefined && existsSync(service.enabledBy);
}

/** Installs and starts it, or starts it anew. */
export async function installService(command: readonly string[]): Promise<void> {
  const service = findService();
  if (!service) throw new Error("CLI_COMMAND_UNSUPPORTED");
  const isNew = !existsSync(service.enabledBy);
  if (process.platform === "darwin") await stopService(service);
  mkdirSync(path.dirname(service.file), { recursive: true });
  writeFileSync(service.file, service.definition(command), { mode: 0o600 });
  try {
    await run(service.enable);
  } catch {
    if (isNew) await removeService();
    throw new Error("CLI_SERVICE_MANAGER_UNAVAILABLE");
  }
}

/** Stops it, too. */
export async function removeService(): Promise<void> {
  const service = findService();
  if (!service) return;
  await stopService(service);
  for (const file of [service.enabledBy, service.file]) rmSync(file, { force: true });
}
