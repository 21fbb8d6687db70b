/*
 * Starts the page's side of the shell: one `PageApi` carries window reports and the scheme names
 * to the bridge, and the default export lets its importer expose members as globals through the
 * same object.
 */
import type { ShellPageContext } from "../page.ts";
import type { SchemeNames } from "../transport/schemeAddresses.ts";
import { PageApi } from "./pageApi.ts";
import { serveSchemes } from "./schemes.ts";
import { watchWindow } from "./window.ts";

declare const shellSchemes: SchemeNames;
declare const shellLinkName: string;

// The page's scripts could read in it how to reach the bridge.
document.currentScript?.remove();

const api = new PageApi(shellLinkName);
watchWindow((report) => api.send("window", report));
serveSchemes(shellSchemes);
api.send("schemes", shellSchemes);

const shellPageContext: ShellPageContext = { expose: (name, members) => api.expose(name, members) };

export default shellPageContext;
