const SCHEMES = new Set(["http:", "https:", "file:"]);

/** Hands an address to the system's default handler. */
export interface ExternalOpener {
  open(url: string): Promise<void>;
}

function readSafeUrl(value: string | URL): URL | undefined {
  const url = URL.parse(String(value));
  return url && SCHEMES.has(url.protocol) && !url.username && !url.password ? url : undefined;
}

/** Whether an address may leave the application at all. */
export function isSafeExternalUrl(url: string | URL): boolean {
  return readSafeUrl(url) !== undefined;
}

/** The one gate through which addresses reach the rest of the system. */
export class ExternalUrlPolicy {
  readonly #opener: ExternalOpener;
  readonly #allowedHosts: readonly string[];

  /** Without hosts, every host may be opened. */
  constructor(opener: ExternalOpener, allowedHosts: readonly string[] = []) {
    this.#opener = opener;
    this.#allowedHosts = allowedHosts;
  }

  async openExternal(value: string | URL): Promise<void> {
    const url = readSafeUrl(value);
    if (!url) throw new Error("EXTERNAL_URL_DENIED");
    const limited = this.#allowedHosts.length > 0 && url.protocol !== "file:";
    if (limited && !this.#allowedHosts.includes(url.hostname.toLowerCase())) {
      throw new Error("EXTERNAL_URL_HOST_DENIED");
    }
    await this.#opener.open(url.href);
  }
}
