/*
 * Checks how search paths are put together, which variables children receive and how a login shell
 * is read. The platform, home and shell reader are passed in, so macOS and Windows rules can be
 * tested on other systems. The shell tests, by contrast, run real scripts.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import {
  createAgenticChildEnvironment,
  ensureAgenticToolPath,
  repairDesktopProcessPath,
} from "./childEnvironment.ts";
import { readLoginShellEnvironment } from "./loginShell.ts";
import { desktopToolLocations } from "./searchPath.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";

test("on macOS tools come first, then the login shell's path, the inherited one and the system's; where tools are is known from it, too", async () => {
  const shells: string[] = [];
  // `SHELL` is no absolute path, so macOS falls back to `/bin/zsh`. `GOPATH` is set already and
  // wins over the shell's, while `JAVA_HOME` is filled in.
  const environment: Record<string, string> = {
    SHELL: "zsh",
    GOPATH: "/own",
    VOLTA_HOME: "/volta",
    PATH: "/inherited:/login:/usr/bin/",
  };
  await repairDesktopProcessPath(environment, "darwin", "/Users/li", (shell) => {
    shells.push(shell);
    return Promise.resolve({ PATH: "/login:/opt/homebrew/bin", GOPATH: "/login/go", JAVA_HOME: "/jdk" });
  });
  const child = createAgenticChildEnvironment(environment, "/application/node", "darwin");
  expect(child).toMatchObject({ GOPATH: "/own", JAVA_HOME: "/jdk" });
  expect(shells).toEqual(["/bin/zsh"]);
  const entries = environment.PATH?.split(":") ?? [];
  expect(entries.slice(0, 2)).toEqual(["/volta/bin", "/Users/li/.local/bin"]);
  // `/opt/homebrew/bin` from the login shell is missing here because it already stands among the
  // common directories, before `/usr/local/bin`. `/login` keeps its first place and is dropped
  // from the inherited path. `/usr/bin/` and `/usr/bin` differ as text, so both stay.
  expect(entries.slice(entries.indexOf("/usr/local/bin"))).toEqual([
    "/usr/local/bin",
    "/login",
    "/inherited",
    "/usr/bin/",
    expect.stringMatching("^/Users/li/.local/share/corvane/nodejs/v24.14.0-[^/]+/bin$"),
    "/Users/li/.local/share/corvane/npm-global/bin",
    "/usr/bin",
    "/bin",
  ]);
});

test("on Windows entries that differ in letter case only are one, and PATHEXT is never blank", async () => {
  // Neither `USERPROFILE` nor `HOME` is set, so the home passed in serves for the profile's
  // directories. Without `LOCALAPPDATA` there are no managed directories.
  const environment: Record<string, string> = {
    PATH: "C:\\Tools;c:\\tools;C:\\Windows",
    PATHEXT: "  ",
    APPDATA: "C:\\Users\\li\\AppData\\Roaming",
  };
  await repairDesktopProcessPath(environment, "win32", "C:\\Users\\li");
  expect(environment.PATHEXT).toBe(".COM;.EXE;.BAT;.CMD");
  expect(environment.PATH).toBe(
    [
      "C:\\Users\\li\\AppData\\Roaming\\npm",
      "C:\\Users\\li\\.volta\\bin",
      "C:\\Users\\li\\.bun\\bin",
      "C:\\Users\\li\\.cargo\\bin",
      "C:\\Users\\li\\scoop\\shims",
      "C:\\Tools",
      "C:\\Windows",
    ].join(";"),
  );
});

test("a home that cannot stand on a search path gives no directories", () => {
  // The colon would split the home into two entries, `/odd` and `home`. With no fallback home
  // either, the path stays as it was.
  const environment = { HOME: "/odd:home", PATH: "/usr/bin" };
  ensureAgenticToolPath(environment, "darwin");
  expect(environment.PATH).toBe("/usr/bin");
  expect(desktopToolLocations(environment, "darwin")).toBeUndefined();
  expect(desktopToolLocations({ HOME: "/home/li" }, "linux")).toBeUndefined();
});

test("children get an allow-list of the environment, whatever the letter case of its names", () => {
  // The lower-case `path` is found for `PATH`, but locale variables must be in capitals, so
  // `lc_all` is dropped. The foreign Node path is overwritten by the argument.
  const source = {
    path: "/own",
    HOME: "/home/li",
    LC_ALL: "zh_CN.UTF-8",
    lc_all: "C",
    OPENAI_API_KEY: "secret",
    CORVANE_AGENTIC_NODE_PATH: "/foreign/node",
  };
  const child = createAgenticChildEnvironment(source, "/application/node", "linux");
  expect(child).toMatchObject({
    HOME: "/home/li",
    LC_ALL: "zh_CN.UTF-8",
    CORVANE_AGENTIC_NODE_PATH: "/application/node",
    CORVANE_LAUNCHED_BY: "desktop",
  });
  expect(child.PATH?.split(":")).toContain("/own");
  expect(child).not.toHaveProperty("OPENAI_API_KEY");
  expect(child).not.toHaveProperty("lc_all");
  expect(() => createAgenticChildEnvironment(source, "node", "linux")).toThrow(
    "WORKBENCH_AGENTIC_NODE_PATH_INVALID",
  );
});

test.skipIf(process.platform === "win32").each([
  [
    "banners and a program left running",
    `echo __CORVANE_LOGIN_PATH_START__; sleep 9 & eval "$2"`,
    { PATH: "/its/own", JAVA_HOME: "/a jdk", DOCKER_HOST: "unix:///docker" },
  ],
  ["a failing profile", `eval "$2"; exit 3`, undefined],
  ["a profile that hangs", "sleep 9", undefined, 50],
])(
  "the login shell's path and places are read despite %s",
  async (_, profile, expected, timeOutMs?: number) => {
    // The reader calls it with `-ilc` and the command, so `$2` in the script is the command. The
    // assignments put before `eval` are what it then prints.
    const shell = path.join(await temporaryFolder(), "shell");
    await writeFile(
      shell,
      `#!/bin/bash\n${profile.replace("eval", 'PATH=/its/own JAVA_HOME="/a jdk" DOCKER_HOST=unix:///docker eval')}\n`,
      { mode: 0o755 },
    );
    expect(await readLoginShellEnvironment(shell, timeOutMs)).toEqual(
      expected && expect.objectContaining(expected),
    );
  },
);

// The first fails with an error event; the null byte makes `spawn` itself throw.
test.each(["/nonexistent/shell", "/no\0shell"])(
  "%j starts no login shell, and gives no path",
  async (shell) => {
    expect(await readLoginShellEnvironment(shell)).toBeUndefined();
  },
);
