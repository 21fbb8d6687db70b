import { runnerImport, type Plugin } from "vite";

/**
 * The window shows its page while the host is still busy with its services, so the page's first answer
 * holds all that the first picture needs: the waiting screen, drawn here, and the styles.
 */
export function firstPicture(screen: string): Plugin {
  return {
    name: "first-picture",
    transformIndexHtml: {
      order: "post",
      async handler(html, { bundle = {} }) {
        const { module } = await runnerImport<{ markup: string }>(screen);
        return html
          .replace("<!-- first picture -->", () => module.markup)
          .replace(/<link rel="stylesheet"[^>]*? href="\.\/([^"]+)">/, (link, file: string) => {
            const styles = bundle[file];
            if (styles?.type !== "asset") return link;
            delete bundle[file];
            return `<style>${String(styles.source)}</style>`;
          });
      },
    },
  };
}
