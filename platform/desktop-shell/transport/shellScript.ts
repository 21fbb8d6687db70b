import { builtScript } from "../builtScripts.ts";
import type { SchemeNames } from "./schemeAddresses.ts";

/**
 * The shell's script and the application's for the page's own context, in one closure: nothing that comes
 * after them can reach what the shell provides.
 */
export function pageScript(application: string, schemes: SchemeNames, linkName: string): string {
  return `(() => {
const shellSchemes = ${JSON.stringify(schemes)};
const shellLinkName = "${linkName}";
${builtScript("page")}
${application}
})();`;
}

export interface BridgeScriptOptions {
  /** The application's bridge script. */
  readonly bridge: string;
  readonly entry: string;
  readonly windowKey: string;
  readonly linkName: string;
}

/**
 * The shell's and the application's script for the bridge's own context. The browser runs it in each frame.
 *
 * It parses a function in brackets once, together with the script, which happens while the page's document is
 * still awaited. Any other function it parses a second time when it is called.
 */
export function bridgeScript({ bridge, entry, windowKey, linkName }: BridgeScriptOptions): string {
  return `if (self === top && location.origin + location.pathname === ${JSON.stringify(entry)}) (function () {
const shellWindowKey = "${windowKey}";
const shellLinkName = "${linkName}";
${builtScript("bridge")}
const { shellPage } = shellBridge;
shellBridge.run((function () {
${bridge}
}));
})();`;
}
