/*
 * Compares the source tree, read as text, with the hand-kept lists that wire it together, so that
 * a forgotten entry fails here and not at run time. Some tests look for declared names in list
 * modules, some check that lists are sorted, and others hold text files of known exceptions
 * against what a scan finds. Those exception lists must match exactly, so an entry that no longer
 * applies fails as well. The last test checks how start steps are ordered.
 */
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { requestTable } from "../../main/requestTable.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { orderSteps } from "./startDesktop.ts";

const root = path.join(import.meta.dirname, "../../..");
const src = path.join(root, "src");

/**
 * Paths come back relative to the root, without tests, test helpers and type declarations, so
 * these count neither as production code nor as users of it.
 */
const find = (...patterns: string[]) =>
  globSync(patterns, {
    cwd: root,
    exclude: ["**/node_modules/**", "**/testing/**", "**/*.test.{ts,tsx}", "**/*.d.ts"],
  });

/** The lines after the first, which says what they are. */
const listedIn = (file: string) =>
  readFileSync(path.join(import.meta.dirname, file), "utf8")
    .trimEnd()
    .split("\n")
    .slice(1);

/**
 * Joins the matching files into one text, so a name may stand in whichever of several list files.
 */
const sources = (pattern: string) =>
  globSync(pattern, { cwd: src, exclude: ["**/*.test.ts", "**/testing/**"] })
    .map((file) => readFileSync(path.join(src, file), "utf8"))
    .join("\n");

test.each([
  [
    "request group",
    "shared/**/*.ts",
    /^export const (\w+) =\s+(?:requestGroup|exposedAs|notDerived)\(/gm,
    "shared/ipc/groups.ts",
  ],
  [
    "bridge extension",
    "bridge/**/*.ts",
    /^export const (\w+) =\s+bridgeExtension\(/gm,
    "bridge/extensions.ts",
  ],
  [
    "start step",
    "host/**/*.ts",
    /^export const (\w+): StartStep =/gm,
    "host/startup/{domains,services,steps,windowSetup}.ts",
  ],
])("every %s is listed", (_kind, files, declaration, list) => {
  const declared = [...sources(files).matchAll(declaration)].map(([, name]) => name);
  // Imports and declarations also contain the names, so they are cut out along with quoted
  // strings. For adoptWindow in windowSetup.ts, the line that declares it goes and its mention in
  // the steps array stays, which is what counts as listed.
  const listed = sources(list).replace(/^(?:import|export const \w+: StartStep) .*$|"[^"]*"/gm, "");
  // A pattern that matches nothing would let the next check pass without having compared anything.
  expect(declared).not.toEqual([]);
  expect(declared.filter((name) => !new RegExp(`\\b${name}\\b`).test(listed))).toEqual([]);
});

test.each([
  "platform/control-plane/modules.ts",
  "shared/client-sdk/controlPlane/operationTables.ts",
  "shared/localization/messages/index.ts",
  "src/bridge/extensions.ts",
  "src/host/startup/domains.ts",
  "src/main/domains.ts",
  "src/renderer/domains.ts",
  "src/shared/ipc/groups.ts",
])("%s is sorted by line, so that additions rarely collide", (list) => {
  // The first line is a heading and is left out. The trailing line break has to go, since it would
  // give an empty last entry that sorts before the others.
  const [, ...entries] = readFileSync(path.join(root, list), "utf8").trimEnd().split("\n");
  expect(entries).toEqual(entries.toSorted());
});

const ENTRY_POINTS = [
  "{src,shared,platform}/**/main.ts",
  "{src,shared,platform}/**/*.{thread,worker}.ts",
  "platform/agent-runtime/documentRuntime/runtime.ts",
  "platform/connector-stand-ins/*.ts",
  "scripts/*.{ts,mjs}",
  "src/bridge/page.ts",
  "src/host/connectors/managed/programs/*.ts",
  "src/renderer/firstPicture.tsx",
];

// Walks the imports from the entry points outwards; what the walk never adds is unreached. Both a
// new orphan and a listed file that has gained an importer make the comparison fail.
test("unreachedFiles.txt names the files that no entry point reaches", () => {
  const production = new Set(find("{src,shared,platform}/**/*.{ts,tsx}"));
  // A set also visits what is added while it is walked.
  const reached = new Set(find(...ENTRY_POINTS));
  for (const file of reached) {
    // Takes static, bare and dynamic imports, and stops before a query. The first group is a path
    // within the own packages, the second a relative one; names such as "vitest" match neither.
    const imports = readFileSync(path.join(root, file), "utf8").matchAll(
      /\b(?:from|import)\b[\s(]*"(?:@corvane\/([^"?]+)|(\.[^"?]+))/g,
    );
    for (const [, inPackage, relative = ""] of imports) {
      const imported = inPackage ? path.join("shared", inPackage) : path.join(path.dirname(file), relative);
      // A file that is already in the set is not visited again, so circular imports end.
      if (production.has(imported)) reached.add(imported);
    }
  }
  const unreached = [...production].filter((file) => !reached.has(file));
  expect(unreached.toSorted()).toEqual(listedIn("unreachedFiles.txt").map((line) => line.split(": ")[0]));
});

test("whoever keeps something for members has said what removes it, or stands in otherPlaces.txt", () => {
  const reaching = find("src/host/**/*.ts").filter((file) =>
    /\buserData\b/.test(readFileSync(path.join(root, file), "utf8")),
  );
  const listed = listedIn("../ownerData/otherPlaces.txt").map((line) => line.split(": ")[0]);
  expect(reaching.toSorted()).toEqual(listed);
});

test("every refusal by the control plane has a sentence, or its code is in unshownRefusals.txt", () => {
  // Gives the captured group where the pattern has one, and otherwise the whole match.
  const wordsIn = (pattern: RegExp, ...files: string[]) =>
    find(...files).flatMap((file) =>
      [...readFileSync(path.join(root, file), "utf8").matchAll(pattern)].map(([word, code = word]) => code),
    );
  const codes = new Set(wordsIn(/new ApiError\(\s*\d+,\s*"([A-Z\d_]+)"/g, "platform/control-plane/**/*.ts"));
  const knownToPages = new Set(
    wordsIn(
      /\b[A-Z][A-Z\d]*(?:_[A-Z\d]+)+\b/g,
      "src/renderer/**/*.{ts,tsx}",
      "shared/{client-sdk,localization,product-ui}/**/*.{ts,tsx}",
    ),
  );
  const translate = createTranslator("en-US");
  // A code is silent only if the pages mention neither it nor its form with DESKTOP_ in front, and
  // no sentence is found for it either.
  const silent = [...codes].filter(
    (code) =>
      !knownToPages.has(code) && !knownToPages.has(`DESKTOP_${code}`) && !refusalText({ code }, translate),
  );
  expect(silent.toSorted()).toEqual(listedIn("unshownRefusals.txt"));
});

test("start-up fills every service that a request row names", () => {
  const host = sources("host/**/*.ts");
  // Rows without a service add nothing, and a row that names several adds each.
  const keys = new Set(requestTable.flatMap(({ service }) => service ?? []));
  expect([...keys].filter((key) => !new RegExp(`\\bservices\\.${key} =`).test(host))).toEqual([]);
});

test("a step runs after the steps that it names, and never waits for one behind the window", () => {
  const step = (name: string, rest: Partial<StartStep> = {}) => ({ name, run: () => undefined, ...rest });
  const store = step("store");
  const engine = step("engine", { after: [store, step("part of the core")] });
  // The api step comes first but pulls engine before it, and engine pulls store; inbox names
  // nothing and follows. The step that engine names but that is not in the given array is passed
  // over without an error.
  const ordered = orderSteps([step("api", { after: [engine] }), engine, step("inbox"), store]);
  expect(ordered.map(({ name }) => name)).toEqual(["store", "engine", "api", "inbox"]);

  const late = step("late", { afterWindow: true });
  expect(() => orderSteps([step("early", { after: [late] }), late])).toThrow("START_STEP_ORDER_INVALID");
});
