import { runnerImport, type Plugin } from "vite";

/**
 * The window shows its page while the host is still starting its services, so the HTML response contains all
 * that the first paint needs: the pre-rendered loading screen and the styles. It also preloads the code that
 * the page's first script imports.
 */
export function firstPicture(screen: string): Plugin {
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
        const links = [...later]
          .filter((file) => !html.includes(file))
          .map((file) => `<link rel="modulepreload" href="./${file}">`);
        return html
          .replace("<!-- first picture -->", () => module.markup)
          .replace(/<link rel="stylesheet"[^>]*? href="\.\/([^"]+)">/, (link, file: string) => {
            const styles = bundle[file];
            if (styles?.type !== "asset") return link;
            delete bundle[file];
            return `<style>${String(styles.source)}</style>`;
          })
          .replace("</head>", (end) => links.join("") + end);
      },
    },
  };
}
