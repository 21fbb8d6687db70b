import { runnerImport, type Plugin } from "vite";

const MAIN_PAGE = "index.html";
const FURTHER_PAGE = "further.html";

/**
 * The window shows its page while the host is still starting its services, so the HTML response contains all
 * that the first paint needs: the pre-rendered loading screen and the styles. It also preloads the code that
 * the page's first script imports. Further windows have the same page without that: most need none of the code.
 */
export function firstPicture(screen: string): Plugin {
  let preloads = "";
  return {
    name: "first-picture",
    transformIndexHtml: {
      order: "post",
      async handler(html, { bundle = {}, chunk }) {
        const { module } = await runnerImport<{ markup: string }>(screen);
        // Which locale is needed is not known yet, and further windows are rare.
        const rare = /messages\.\w\w-\w\w|showSurface/;
        const later = new Set(chunk?.dynamicImports.filter((file) => !rare.test(file)));
        for (const file of later) {
          const needed = bundle[file];
          if (needed?.type === "chunk") for (const other of needed.imports) later.add(other);
        }
        preloads = [...later]
          .filter((file) => !html.includes(file))
          .map((file) => `<link rel="modulepreload" href="./${file}">`)
          .join("");
        return html
          .replace("<!-- first picture -->", () => module.markup)
          .replace(/<link rel="stylesheet"[^>]*? href="\.\/([^"]+)">/, (link, file: string) => {
            const styles = bundle[file];
            if (styles?.type !== "asset") return link;
            delete bundle[file];
            return `<style>${String(styles.source)}</style>`;
          })
          .replace("</head>", (end) => preloads + end);
      },
    },
    generateBundle: {
      order: "post",
      handler(_options, bundle) {
        const page = bundle[MAIN_PAGE];
        if (page?.type !== "asset") throw new Error(`${MAIN_PAGE} is missing.`);
        this.emitFile({
          type: "asset",
          fileName: FURTHER_PAGE,
          source: String(page.source).replace(preloads, ""),
        });
      },
    },
  };
}
