/*
 * Turns the proxy settings of the environment or the system into one `ProxySettings` shape.
 * `readProxySettings` asks the environment first; on macOS, Windows or Linux it then runs a system
 * tool and hands the text to the matching parser. The parsers break the text into a map of names
 * and values, let a configured script win, and otherwise build the fixed proxies and the list of
 * direct hosts.
 */
import { windowsProgram } from "@corvane/node/systemPrograms.ts";
import { executeFile } from "../processes/programs.ts";
import {
  environmentProxy,
  NO_PROXY,
  proxyAddress,
  withScript,
  type Environment,
  type ProxySettings,
} from "@corvane/web/proxyRules.ts";

/** Where the settings stand that browsers follow. A script that chooses the proxy goes before the others. */

/** The value of each name, from lines that the pattern takes apart. */
const fieldsOf = (text: string, line: RegExp) =>
  new Map([...text.matchAll(line)].map(([, name = "", value = ""]) => [name.trim(), value.trim()]));

export function parseMacProxy(text: string): ProxySettings {
  const fields = fieldsOf(text, /^ *(\w+) : (.*)$/gm);
  // `&&` can leave `false` here, which the next line turns into undefined for `withScript`.
  const script = fields.get("ProxyAutoConfigEnable") === "1" && fields.get("ProxyAutoConfigURLString");
  const automatic = withScript(script || undefined);
  if (automatic) return automatic;
  const proxy = (kind: string) =>
    fields.get(`${kind}Enable`) === "1"
      ? proxyAddress(`${fields.get(`${kind}Proxy`)}:${fields.get(`${kind}Port`)}`)
      : undefined;
  // scutil lists the exceptions as numbered entries, such as `0 : *.local`, so a name made of
  // digits marks one.
  const exceptions = [...fields].filter(([name]) => /^\d+$/.test(name)).map(([, value]) => value);
  const simpleNames = fields.get("ExcludeSimpleHostnames") === "1" ? ["<local>"] : [];
  return { http: proxy("HTTP"), https: proxy("HTTPS"), direct: [...exceptions, ...simpleNames] };
}

export function parseWindowsProxy(text: string): ProxySettings {
  const fields = fieldsOf(text, /^ +(\w+) +REG_\w+ +(.*)$/gm);
  const automatic = withScript(fields.get("AutoConfigURL"));
  if (automatic) return automatic;
  const server = fields.get("ProxyServer") ?? "";
  // The registry prints `0x1`, which `Number` reads as 1; a missing value gives NaN and so counts
  // as off.
  if (Number(fields.get("ProxyEnable")) !== 1) return NO_PROXY;
  // One for all, or one for each scheme: "http=one:80;https=two:80".
  const servers = fieldsOf(server, /(\w+)=([^;]*)/g);
  const proxy = (scheme: string) => proxyAddress(servers.size > 0 ? servers.get(scheme) : server);
  return {
    http: proxy("http"),
    https: proxy("https"),
    direct: (fields.get("ProxyOverride") ?? "").split(/[;\s]+/).filter(Boolean),
  };
}

const WINDOWS_SETTINGS = "Microsoft\\Windows\\CurrentVersion\\Internet Settings";

/** A company can have its computers use one proxy, whoever signs in. */
export async function readWindowsProxy(query: (key: string) => Promise<string>): Promise<ProxySettings> {
  // A failed query of the policy key counts as no policy, so the user's settings are read. A
  // failure of the second query does reach the caller.
  const policy = await query(`HKLM\\Software\\Policies\\${WINDOWS_SETTINGS}`).catch(() => "");
  const root = /^ +ProxySettingsPerUser +REG_DWORD +0x0\s*$/m.test(policy) ? "HKLM" : "HKCU";
  return parseWindowsProxy(await query(`${root}\\Software\\${WINDOWS_SETTINGS}`));
}

export function parseGnomeProxy(text: string): ProxySettings {
  // Top-level keys match with an empty schema part and trim to `mode`; those of a sub-schema keep
  // it, as in `http host`. Strings keep their single quotes, hence the comparison with `'auto'`.
  const fields = fieldsOf(text, /^org\.gnome\.system\.proxy\.?(\w* [\w-]+) (.*)$/gm);
  if (fields.get("mode") === "'auto'")
    return withScript(fields.get("autoconfig-url")?.replaceAll("'", "")) ?? NO_PROXY;
  if (fields.get("mode") !== "'manual'") return NO_PROXY;
  const proxy = (scheme: string) => {
    const host = fields.get(`${scheme} host`)?.replaceAll("'", "");
    return host ? proxyAddress(`${host}:${fields.get(`${scheme} port`)}`) : undefined;
  };
  const hosts = (fields.get("ignore-hosts") ?? "").matchAll(/'([^']+)'/g);
  return { http: proxy("http"), https: proxy("https"), direct: [...hosts].map(([, host = ""]) => host) };
}

const TIME_OUT_MS = 3000;

async function ask(file: string, ...values: string[]): Promise<string> {
  const { stdout } = await executeFile(file, values, { timeout: TIME_OUT_MS, windowsHide: true });
  return stdout;
}

/**
 * Holds functions rather than results, so that just the requested platform's program runs.
 */
const systemSettings = (
  environment: Environment,
): Partial<Record<NodeJS.Platform, () => Promise<ProxySettings>>> => ({
  darwin: async () => parseMacProxy(await ask("/usr/sbin/scutil", "--proxy")),
  win32: () => readWindowsProxy((key) => ask(windowsProgram("reg.exe", environment), "query", key)),
  linux: async () => parseGnomeProxy(await ask("gsettings", "list-recursively", "org.gnome.system.proxy")),
});

/** Never fails: what can't be read sets no proxy. */
export async function readProxySettings(
  environment: Environment,
  platform: NodeJS.Platform,
): Promise<ProxySettings> {
  const given = environmentProxy(environment);
  if (given) return given;
  try {
    // The `await` must stay inside the `try`, or a rejected query would escape the `catch`. A
    // platform without an entry gives undefined and so `NO_PROXY`.
    return (await systemSettings(environment)[platform]?.()) ?? NO_PROXY;
  } catch {
    return NO_PROXY;
  }
}
