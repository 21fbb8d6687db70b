/*
 * Replaces the page's fetch, XMLHttpRequest.open and the iframe's src accessors with versions that
 * translate URLs through one shared SchemeAddresses. Addresses going out become loopback ones, and
 * an iframe's src read back is turned into the application's form again. The replaced functions
 * are kept and called underneath.
 */
import { SchemeAddresses, type SchemeNames } from "../transport/schemeAddresses.ts";
import { pristine } from "./builtins.ts";

/**
 * The browser routes images and media on the application's schemes to the host. Requests and frames would
 * fail before interception, or offer to open another program, so their URLs are rewritten here.
 */
export function serveSchemes(names: SchemeNames): void {
  const addresses = new SchemeAddresses(names);
  const rewrite = (url: string | URL) => addresses.toLoopback(String(url));

  const { fetch } = globalThis;
  // A Request's URL cannot be changed, so a new one takes over its method, headers and body.
  globalThis.fetch = (input, init) =>
    fetch(input instanceof Request ? new Request(rewrite(input.url), input) : rewrite(input), init);

  const open = pristine(XMLHttpRequest, "open");
  XMLHttpRequest.prototype.open = function (
    this: XMLHttpRequest,
    method: string,
    url: string | URL,
    async?: boolean,
    ...credentials: (string | null)[]
  ) {
    // An explicit undefined for async would count as false and make the request synchronous.
    open(this, method, rewrite(url), async ?? true, ...credentials);
  };

  const frame = HTMLIFrameElement.prototype;
  const setAttribute = pristine(HTMLIFrameElement, "setAttribute");
  frame.setAttribute = function (name, value) {
    setAttribute(this, name, name.toLowerCase() === "src" ? rewrite(value) : value);
  };
  const getAttribute = pristine(HTMLIFrameElement, "getAttribute");
  frame.getAttribute = function (name) {
    const value = getAttribute(this, name);
    // A missing attribute (null) or an empty one is returned as it is.
    return value && addresses.fromLoopback(value);
  };
  const source = Object.getOwnPropertyDescriptor(frame, "src") as PropertyDescriptor;
  Object.defineProperty(frame, "src", {
    ...source,
    get(this: HTMLIFrameElement) {
      return addresses.fromLoopback(String(source.get?.call(this)));
    },
    set(this: HTMLIFrameElement, value: unknown) {
      source.set?.call(this, rewrite(String(value)));
    },
  });
}
