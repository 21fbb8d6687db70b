/** The URL of a file that the page ships. The page is never served from the root of its origin. */
export const pageFilePath = (file: string): string => new URL(`./${file}`, document.baseURI).href;

export const assetPath = (file: string): string => pageFilePath(`assets/${file}`);
