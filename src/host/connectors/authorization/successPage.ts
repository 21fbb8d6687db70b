/*
 * Writes the HTML page that tells the user a WeCom authorisation is complete. It takes the
 * stylesheet and the logos from the built renderer, adds translated text and puts everything into
 * a single file, which the caller can then open by its path.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { createTranslator, matchLocale } from "@corvane/localization";
import { writeFileAtomically } from "../../files/atomicWrite.ts";

/**
 * Blocks everything but inline styles and images given as data, so a script or an outside file
 * would not load. The logos are embedded for this reason.
 */
const POLICY =
  "default-src 'none'; img-src data:; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'";

/**
 * Relies on variables from the renderer's stylesheet, which goes in just before it. If the entry
 * page has no style block, the page is still written, but these variables have no value.
 */
const PAGE_STYLE = `
body { display: grid; place-items: center; padding: 1.5rem; }
main { display: grid; justify-items: center; gap: 0.75rem; width: 100%; max-width: 480px; padding: 2.5rem; text-align: center;
  border: 1px solid var(--color-line); border-radius: var(--radius-xl); background: var(--color-surface); }
h1 { font-size: var(--text-xl); font-weight: 600; }
p { color: var(--color-muted); }`;

/** Self-contained, without any credential, and light or dark as the browser is. Returns the file's path. */
export async function writeWecomAuthorizationSuccessPage(
  directory: string,
  rendererDirectory: string,
  language: string,
): Promise<string> {
  const read = (file: string) => readFile(path.join(rendererDirectory, file));
  const logo = async (theme: string) =>
    `data:image/svg+xml;base64,${(await read(`brand/corvane-logo-${theme}.svg`)).toString("base64")}`;
  // Read together; if one of the files is missing, this rejects and no page is written.
  const [entryPage, light, dark] = await Promise.all([read("index.html"), logo("light"), logo("dark")]);
  // The build inlines the stylesheet into the entry page.
  const stylesheet = /<style>.*?<\/style>/s.exec(entryPage.toString())?.[0] ?? "";
  // The file name and the lang attribute use the matched locale, not the language as it was passed
  // in.
  const locale = matchLocale([language]);
  const t = createTranslator(locale);
  const title = escapeHtml(t("connectors.managed.wecom-mcp.authorizationComplete"));
  const description = escapeHtml(t("connectors.managed.wecom-mcp.authorizationCompleteDescription"));
  // One file per locale: showing the page again in the same language replaces the file and doesn't
  // add another.
  const file = path.join(directory, `wecom-authorization-complete-${locale}.html`);
  await writeFileAtomically(
    file,
    `<!doctype html><html lang="${locale}"><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<meta name="viewport" content="width=device-width"><title>${title} · Corvane</title>
${stylesheet}<style>${PAGE_STYLE}</style></head><body><main>
<picture><source media="(prefers-color-scheme: dark)" srcset="${dark}"><img src="${light}" width="48" height="48" alt="Corvane"></picture>
<h1>${title}</h1><p>${description}</p></main></body></html>`,
  );
  return file;
}
