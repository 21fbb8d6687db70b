/*
 * Checks which addresses a frame may go to, first beside a remote control plane and then beside
 * one on this machine. Each row pairs the expected answer with an address, and many sit next to a
 * near miss that differs in one part, such as the port or a query key. `trusted` plays the
 * previews that the host accepts.
 */
import { expect, test } from "vitest";
import { isAllowedDesktopFrameNavigation } from "./frames.ts";

const controlPlane = "https://api.example.com/base";
/**
 * The entry with a user name is refused although it is listed, because credentials are checked
 * before trust.
 */
const trusted = new Set(["cvn-file://draft-html/1", "https://office.example.com/view", "https://u@a.com/"]);

test.each([
  [true, "about:srcdoc"],
  [false, "about:config"],
  [true, "blob:http://localhost/1"],
  [true, "cvn-file://content/any/file.pdf"],
  [true, "cvn-file://web-preview/session/page?name=a"],
  [false, "cvn-file://web-preview/session/page/more"],
  [false, "cvn-file://web-preview/session/page?other=a"],
  [true, "cvn-file://draft-html/1"],
  [false, "cvn-file://draft-html/2"],
  [false, "cvn-file://other/1"],
  [true, "https://office.example.com/view"],
  [true, "https://api.example.com/kkfileview/onlinePreview"],
  [false, "https://api.example.com/kkfileview"],
  [false, "https://api.example.com:444/kkfileview/onlinePreview"],
  [false, "https://u@a.com/"],
  [false, "https://example.com/"],
  [false, "file:///etc/passwd"],
  [false, "javascript:alert(1)"],
  [false, "no address"],
])("%s: a frame may go to %s", (allowed, url) => {
  expect(isAllowedDesktopFrameNavigation(url, controlPlane, (target) => trusted.has(target))).toBe(allowed);
});

/**
 * Rows add the `scode`, which needs at least 8 characters: 12345678 passes and 1234567 fails.
 */
const weCom =
  "https://work.weixin.qq.com/ai/qc/gen?source=corvane&state=11111111-1111-4111-8111-111111111111&scode=";
const pdfViewer = "http://localhost:8012/pdfjs/web/viewer.html?file=";

test.each([
  [true, `${weCom}12345678`],
  [false, `${weCom}1234567`],
  [false, `${weCom}12345678&redirect=a`],
  [true, "http://localhost:8012/onlinePreview?url=YQ"],
  [false, "http://localhost:8013/onlinePreview?url=YQ"],
  [true, `${pdfViewer}http://localhost:8012/a.PDF`],
  [false, `${pdfViewer}/a.pdf`],
  [false, `${pdfViewer}http://example.com/a.pdf`],
])("%s: beside a local control plane, a frame may go to %s", (allowed, url) => {
  expect(isAllowedDesktopFrameNavigation(url, "http://127.0.0.1:9000")).toBe(allowed);
  // The same local addresses are refused once the control plane is remote, since both must be on
  // this machine.
  if (url.includes("localhost")) expect(isAllowedDesktopFrameNavigation(url, controlPlane)).toBe(false);
});
