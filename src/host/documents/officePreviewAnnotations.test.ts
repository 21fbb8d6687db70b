/*
 * Runs the injected script in a bare VM context instead of a browser, and tells by the event types
 * it subscribes to which script a frame was given, if any.
 */
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import type { PageEvents } from "../../../platform/desktop-shell/index.ts";
import { events } from "../testing/fakeShell.ts";
import { installOfficePreviewAnnotations } from "./officePreviewAnnotations.ts";

const HOST = `https://a.test/v1/files/office/editor/f/${"a".repeat(64)}`;
const VIEWER = "https://a.test/browser/22ce52fb51/cool.html?permission=readonly";

test.each([
  [HOST, HOST, ["message"]],
  [VIEWER, VIEWER, ["message", "mousedown", "mousemove", "mouseup"]],
  [VIEWER, "https://elsewhere.test/", []],
  [VIEWER.replace("readonly", "edit"), undefined, []],
  [VIEWER.replace("22ce", "0000"), undefined, []],
  [HOST.replace("a.test", "untrusted.test"), undefined, []],
])("a frame that loaded %s and is now at %s listens for %j", (url, href, expected) => {
  const page = events<PageEvents>();
  const received: string[] = [];
  // Stands in for the page's global object, so that the script finds `location`, `parent` and
  // `addEventListener` as globals.
  const frame = {
    location: { href: href ?? url },
    parent: { postMessage() {} },
    addEventListener: (type: string) => received.push(type),
  };
  // Only addresses with "untrusted" in them are refused here. The other empty results come from
  // the viewer pattern, the permission or the address check inside the script.
  installOfficePreviewAnnotations(page, (target) => !target.includes("untrusted"));
  page.emit("frame-loaded", { url, run: async (script) => void runInNewContext(script, frame) });
  expect(received).toEqual(expected);
});
