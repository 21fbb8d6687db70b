/*
 * Feeds sample output of scutil, reg.exe and gsettings to the parsers and compares the proxy
 * settings that come out. The builders take the switch or the mode as a parameter, so one text
 * serves for settings both on and off. Two further tests cover precedence: environment variables
 * before the system, and a Windows computer's settings before the user's. No system program runs,
 * since the text is passed in directly or returned by a query function defined here.
 */
import { expect, test } from "vitest";
import {
  parseGnomeProxy,
  parseMacProxy,
  parseWindowsProxy,
  readProxySettings,
  readWindowsProxy,
} from "./systemProxy.ts";

/**
 * `toEqual` ignores keys whose value is undefined, so this also matches a result that carries
 * `http: undefined`.
 */
const none = { direct: [] };

const mac = (isOn: 0 | 1) => `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  ExcludeSimpleHostnames : 1
  FTPPassive : 1
  HTTPEnable : 0
  HTTPSEnable : ${isOn}
  HTTPSPort : 7890
  HTTPSProxy : proxy.example.com
}
`;

/**
 * The name `User Agent` holds a space, so the parser's one-word pattern skips that line. The CRLF
 * endings check that no carriage return ends up in a value.
 */
const windows = (isOn: 0 | 1, server: string) =>
  [
    "",
    "HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings",
    "    User Agent    REG_SZ    Mozilla/4.0",
    `    ProxyEnable    REG_DWORD    0x${isOn}`,
    `    ProxyServer    REG_SZ    ${server}`,
    "    ProxyOverride    REG_SZ    10.*;*.corp.example;<local>",
    "",
  ].join("\r\n");

const gnome = (mode: string) => `org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['localhost', '10.0.0.0/8']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.ftp host ''
org.gnome.system.proxy.http authentication-user ''
org.gnome.system.proxy.http host 'proxy.example.com'
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0
`;

const script = "http://wpad.corp.example/proxy.pac";
const automatic = { direct: [], script };
const overrides = ["10.*", "*.corp.example", "<local>"];

test.each([
  [
    "macOS",
    parseMacProxy(mac(1)),
    { https: "http://proxy.example.com:7890/", direct: ["*.local", "169.254/16", "<local>"] },
  ],
  ["macOS, switched off", parseMacProxy(mac(0)), { direct: expect.anything() }],
  [
    "Windows",
    parseWindowsProxy(windows(1, "127.0.0.1:7890")),
    { http: "http://127.0.0.1:7890/", https: "http://127.0.0.1:7890/", direct: overrides },
  ],
  [
    "Windows, one for each scheme",
    parseWindowsProxy(windows(1, "http=one:80;https=two:81;socks=three:82")),
    { http: "http://one/", https: "http://two:81/", direct: overrides },
  ],
  ["Windows, switched off", parseWindowsProxy(windows(0, "127.0.0.1:7890")), none],
  [
    "GNOME",
    parseGnomeProxy(gnome("manual")),
    { http: "http://proxy.example.com:8080/", direct: ["localhost", "10.0.0.0/8"] },
  ],
  ["GNOME, switched off", parseGnomeProxy(gnome("none")), none],
  [
    "macOS, with a script",
    parseMacProxy(`${mac(1)}  ProxyAutoConfigEnable : 1\n  ProxyAutoConfigURLString : ${script}\n`),
    automatic,
  ],
  [
    "Windows, with a script",
    parseWindowsProxy(`${windows(0, "")}    AutoConfigURL    REG_SZ    ${script}\r\n`),
    automatic,
  ],
  ["GNOME, with a script", parseGnomeProxy(gnome("auto").replace("url ''", `url '${script}'`)), automatic],
  ["GNOME, with a script from nowhere", parseGnomeProxy(gnome("auto")), none],
])("the settings of %s", (_system, settings, expected) => {
  expect(settings).toEqual(expected);
});

test("the environment goes before the system, in either case and without a scheme", async () => {
  const environment = { HTTPS_PROXY: "proxy:3128", no_proxy: "example.com, .corp.example" };
  expect(await readProxySettings(environment, "linux")).toEqual({
    https: "http://proxy:3128/",
    direct: ["example.com", "*.example.com", "corp.example", "*.corp.example"],
  });
});

test("a Windows computer's proxy goes before its users' where the company says so", async () => {
  const read = (isPerUser: 0 | 1) =>
    readWindowsProxy(async (key) => {
      if (key.includes("Policies"))
        return `\r\n${key}\r\n    ProxySettingsPerUser    REG_DWORD    0x${isPerUser}\r\n`;
      // The server name tells which registry root was asked: `computer` for HKLM, `user` for the
      // other.
      return windows(1, key.startsWith("HKLM") ? "computer:80" : "user:80");
    });
  expect([(await read(0)).http, (await read(1)).http]).toEqual(["http://computer/", "http://user/"]);
});
