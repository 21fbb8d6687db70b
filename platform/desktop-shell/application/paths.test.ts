/*
 * Checks where the user's folders are found on Linux and on Windows. The Linux case reads a real
 * settings file from a temporary folder, while the Windows case parses the text of a registry
 * export.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { ApplicationPaths } from "./paths.ts";
import { parseWindowsFolders } from "./windowsFolders.ts";

test("folders are where the user's desktop has them", () => {
  const configuration = mkdtempSync(path.join(tmpdir(), "paths-"));
  onTestFinished(() => rmSync(configuration, { recursive: true }));
  writeFileSync(
    path.join(configuration, "user-dirs.dirs"),
    '# Written by the desktop\nXDG_DESKTOP_DIR="$HOME/桌面"\nXDG_DOWNLOAD_DIR="/data/\\"new\\""\n',
  );
  // The relative XDG_DATA_HOME is passed over for the usual folder, and `documents`, which the
  // settings file doesn't name, falls back to the one in the home folder.
  const paths = new ApplicationPaths({
    platform: "linux",
    environment: { XDG_CONFIG_HOME: configuration, XDG_DATA_HOME: "relative" },
    application: "/opt/example/resources/app",
    name: () => "Example",
  });
  expect(paths).toMatchObject({
    packaged: true,
    resources: "/opt/example/resources",
    userData: path.join(configuration, "Example"),
    sharedData: path.join(homedir(), ".local/share"),
    desktop: path.join(homedir(), "桌面"),
    documents: path.join(homedir(), "Documents"),
    downloads: '/data/"new"',
  });
});

test("Windows folders are where people and OneDrive have moved them", () => {
  // Cutting the list after nine bytes splits a two-byte UTF-16 character across the continued
  // line, so the value decodes only if the lines are joined first.
  const bytes = Buffer.from("%OneDrive%\\文档\0", "utf16le").toString("hex").match(/../g) ?? [];
  const exported = [
    "Windows Registry Editor Version 5.00",
    "",
    "[HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders]",
    '"Desktop"="D:\\\\Desk"',
    `"Personal"=hex(2):${bytes.slice(0, 9).join(",")},\\`,
    `  ${bytes.slice(9).join(",")}`,
    '"{374DE290-123F-4565-9164-39C4925E467B}"="%NOWHERE%\\\\Downloads"',
  ].join("\r\n");
  // `downloads` is missing because the unknown %NOWHERE% stays in the text, which then isn't an
  // absolute path.
  expect(parseWindowsFolders(exported, { ONEDRIVE: "C:\\Users\\Li\\OneDrive" })).toEqual({
    desktop: "D:\\Desk",
    documents: "C:\\Users\\Li\\OneDrive\\文档",
  });
});
