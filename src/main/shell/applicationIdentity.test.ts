/*
 * Checks how the packaging flag and executable name pick an identity, and what follows from it:
 * data folders, update source and accepted links. Identities are compared with toBe because the
 * resolver hands out one of two shared objects. Environments go in as plain objects, so the
 * variables of the machine running the tests play no part.
 */
import path from "node:path";
import { expect, test } from "vitest";
import {
  DEVELOPMENT_DESKTOP_IDENTITY as development,
  normalizeDesktopDeepLink,
  PRODUCTION_DESKTOP_IDENTITY as production,
  resolveDesktopApplicationIdentity,
  resolveDesktopUpdateSource,
  resolveDevelopmentAgenticHome,
  resolveDevelopmentUserDataPath,
} from "./applicationIdentity.ts";

// The whole file name counts, without case or extension: "Corvane Dev 2" is production, and so is
// Corvane.exe inside a folder called "Corvane Dev".
test.each([
  [true, "C:\\Programs\\CORVANE DEV.EXE", development],
  [true, "/Applications/Corvane Dev.app/Contents/MacOS/Corvane Dev", development],
  [true, "/opt/Corvane Dev 2", production],
  [true, "C:\\Corvane Dev\\Corvane.exe", production],
  [false, "/usr/bin/Corvane", development],
])("packaged %s, executable %s", (packaged, executable, identity) => {
  expect(resolveDesktopApplicationIdentity(packaged, executable)).toBe(identity);
});

// A blank root counts as none, and spaces around a real one are trimmed.
test("an instance root keeps a checkout's data apart", () => {
  expect(resolveDevelopmentUserDataPath("/data", "  ")).toBe(path.join("/data", "Corvane Dev"));
  expect(resolveDevelopmentAgenticHome("/home/li", undefined)).toBe(
    path.join("/home/li", ".corvane-agentic-dev"),
  );
  expect(resolveDevelopmentUserDataPath("/data", " /checkout ")).toBe(path.join("/checkout", "desktop"));
  expect(resolveDevelopmentAgenticHome("/home/li", "/checkout")).toBe(path.join("/checkout", "agentic"));
  expect(() => resolveDevelopmentUserDataPath("/data", "checkout")).toThrow(
    "DESKTOP_DEV_INSTANCE_ROOT_MUST_BE_ABSOLUTE",
  );
});

// Both variables are blank: production falls back to the application's origin, dropping "/work",
// while development goes without updates.
test("only a development build can be without updates", () => {
  const environment = { CORVANE_RELEASE_MANIFEST_URL: " ", CORVANE_DEV_RELEASE_MANIFEST_URL: " " };
  expect(resolveDesktopUpdateSource(production, environment, "https://app.example/work")).toEqual({
    enabled: true,
    manifestUrl: "https://app.example/api/desktop-updates/v1/manifest",
  });
  expect(resolveDesktopUpdateSource(development, environment, "https://app.example")).toEqual({
    enabled: false,
    manifestUrl: "",
  });
});

test("each build takes the links of its own scheme only", () => {
  expect(normalizeDesktopDeepLink("corvane-dev://work/1", development)).toBe("corvane://work/1");
  expect(() => normalizeDesktopDeepLink("corvane://work/1", development)).toThrow("DEEP_LINK_DENIED");
  expect(normalizeDesktopDeepLink("anything", production)).toBe("anything");
});
